/*
 * Builds three small editing widgets out of GTK parts. The first keeps a number and a column of
 * check boxes in step: a box that is toggled rewrites the number, and a number that is typed sets
 * the boxes, with a lock that keeps the two directions from answering each other. The other two
 * are dialogs whose rows and buttons are laid out once, when the instance is set up; of their
 * fields only the variable name is corrected while it is typed.
 */
#include "gui/job-pages/functions/small_editors.h"

#include "base/core/ascii.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/page_parts.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"

// The parent must stay the first member, since GTK casts the same pointer to GtkVBox and to this
// type.
struct TvkWiseEdit {
    GtkVBox parent;
    struct {
        GtkEntry *wise_entry;
        GtkWidget *rows;
        // Each box with the bits it stands for, in the order in which they were added.
        std::vector<std::pair<GtkToggleButton *, index_wise_t>> list;
        bool lock = false; // while the boxes follow the number
    } m;
};

namespace {

// From the lowest bit on.
constexpr const char *wise_names[] = {"INDEX_FOR_IMAGE_PATH",
                                      "INDEX_FOR_IMAGE_NAME",
                                      "INDEX_FOR_TRACE_PATH",
                                      "INDEX_FOR_TRACE_FILE",
                                      "INDEX_FOR_TRACE_ENTRY",
                                      "INDEX_FOR_TRACE_PREFIX",
                                      "INDEX_FOR_TRACE_POSTFIX",
                                      "INDEX_FOR_INDEX_PATH",
                                      "INDEX_FOR_CAPTURE_PATH",
                                      "INDEX_FOR_FINALIZE_BATCH",
                                      "INDEX_FOR_TEXT_PATH",
                                      "INDEX_FOR_TEXT_FILE",
                                      "INDEX_FOR_TEXT_ENTRY",
                                      "INDEX_FOR_FOLPDF",
                                      "INDEX_FOR_MPAGE_NAME",
                                      "INDEX_FOR_TRACE_ENTRY_PREFIX",
                                      "INDEX_FOR_TRACE_ENTRY_POSTFIX",
                                      "INDEX_COMBO_PDF_META_DATA_SET",
                                      "INDEX_FOR_JOB_INDEX",
                                      "INDEX_FOR_PAGE_INDEX",
                                      "INDEX_COMBO_NUMBERING_ORDER",
                                      "INDEX_FOR_META_DATA_SET",
                                      "INDEX_FOR_NUMBERING_ORDER",
                                      "INDEX_FOR_JOB_NAME",
                                      "INDEX_COMBO_TIF_META_DATA_SET",
                                      "INDEX_FOR_DATE_TIME",
                                      "INDEX_COMBO_TESS_META_DATA_SET",
                                      "INDEX_COMBO_TESS_MPAGE_META_DATA_SET"};

// With the first and the third box checked this gives 1 | 4 = 5.
index_wise_t checked_mask(TvkWiseEdit *self) {
    index_wise_t mask = 0;
    for (auto [check, bit] : self->m.list)
        if (gtk_toggle_button_get_active(check))
            mask |= bit;
    return mask;
}

void show_mask(TvkWiseEdit *self) {
    // An empty mask is shown as an empty entry, not as 0. While the lock is on nothing is written,
    // or each box that take_number() sets would replace the typed number by a half-finished sum.
    if (index_wise_t mask = checked_mask(self); !self->m.lock)
        gtk_entry_set_text(self->m.wise_entry, mask ? std::to_string(mask).c_str() : "");
}

void take_number(TvkWiseEdit *self) {
    auto &m = self->m;
    const index_wise_t before = checked_mask(self);
    // Reading stops at the first character that is no digit, and empty text gives 0, which clears
    // all boxes.
    const auto typed = index_wise_t(std::strtoull(gtk_entry_get_text(m.wise_entry), nullptr, 10));
    m.lock = true;
    for (auto [check, bit] : m.list)
        gtk_toggle_button_set_active(check, (typed & bit) != 0);
    m.lock = false;
    // The entry is rewritten only if the boxes have changed. Typing 268435461, which is 5 plus a
    // bit that has no box here, checks the boxes for 5 and turns the entry into 5. Text that
    // leaves the boxes as they were stays as typed, and this also ends the round when show_mask()
    // itself has set the entry.
    if (checked_mask(self) != before)
        show_mask(self);
}

} // namespace

static void tvk_wise_edit_init(TvkWiseEdit *self) {
    auto &m = self->m;
    m.wise_entry = GTK_ENTRY(g_object_new(GTK_TYPE_ENTRY, "name", "mask", nullptr));
    // Must exist before the loop below, because tvk_wise_edit_add() packs each box into it.
    m.rows = ktl::column({}, 0);
    ktl::connect(m.wise_entry, "changed", self, [self] { take_number(self); });
    ktl::pack(GTK_WIDGET(self), {GTK_WIDGET(m.wise_entry), m.rows});
    // The position in the list is the bit: the first name gets 1, the second 2, the fourth 8. A
    // name put in between would shift the meaning of all numbers that follow it, so new ones
    // belong at the end.
    for (int bit = 0; const char *name : wise_names)
        tvk_wise_edit_add(GTK_WIDGET(self), name, 1U << bit++);
    // Brings the entry back to the sum of the boxes when typed text, such as 05 for 5, was left
    // standing.
    tvk_box_add_button(GTK_WIDGET(self), "Refresh", nullptr, [self] { show_mask(self); });
}

GType tvk_wise_edit_get_type() {
    return ktl::widget_type<TvkWiseEdit, tvk_wise_edit_init>(GTK_TYPE_VBOX, "TvkWiseEdit");
}

GtkWidget *tvk_wise_edit_new() {
    return GTK_WIDGET(g_object_new(tvk_wise_edit_get_type(), "spacing", 2, nullptr));
}

void tvk_wise_edit_add(GtkWidget *editor, cstr wise, index_wise_t mask) {
    auto *self = G_TYPE_CHECK_INSTANCE_CAST(editor, tvk_wise_edit_get_type(), TvkWiseEdit);
    GtkWidget *check = gtk_check_button_new_with_label(wise.c_str());
    // A mask may have several bits. One of them in the typed number is enough to check the box,
    // but the box then counts with all of them: with mask 6, typing 2 gives 6.
    self->m.list.emplace_back(GTK_TOGGLE_BUTTON(check), mask);
    // Connected after the box is in the list, so that checked_mask() knows it as soon as it can be
    // toggled.
    ktl::connect(check, "toggled", self, [self] { show_mask(self); });
    ktl::pack(self->m.rows, {check});
}

static void tvk_date_edit_init(TvkDialog *self) {
    tvk_dialog_set_title(self, lingo_get_string("date-edit", "Date String Edit"));
    tvk_dialog_add_entry(self, nullptr, lingo_get_string("date-edit", "Function Name"));
    tvk_dialog_add_entry(self, nullptr, lingo_get_string("date-edit", "Help"));
    GtkEntry *variable =
        GTK_ENTRY(tvk_dialog_add_entry(self, nullptr, lingo_get_string("date-edit", "Variable")).field);
    tvk_dialog_add_entry(self, nullptr, lingo_get_string("date-edit", "Date string"));
    gtk_widget_set_name(GTK_WIDGET(variable), "variable");
    // Typed digits would go on before the "_" that the next handler puts in front of them.
    ktl::connect(variable, "insert-text", self, [variable](const char *text, int, int *position) {
        // This runs before the entry inserts the text itself. The "_" goes in at 0 and moves the
        // position to 1, so typing 7 gives _7. The inner call comes through here again, but "_" is
        // no digit and it ends there.
        if (*position == 0 && ktl::is_digit(*text))
            gtk_editable_insert_text(GTK_EDITABLE(variable), "_", 1, position);
    });
    ktl::connect(variable, "changed", self, [variable] {
        // An empty answer leaves the text alone. Otherwise setting it fires this signal once more,
        // for the name already trimmed. The entry takes only valid UTF-8, so the name is put right
        // before it is set.
        if (std::string name = tvk_index_trim_var(gtk_entry_get_text(variable), 1024); !name.empty())
            gtk_entry_set_text(variable, ktl::valid_utf8(name).c_str());
    });
    tvk_dialog_add_default_button(self, lingo_get_string("common", "_Save"),
                                  lingo_get_string("common", "Save"),
                                  [self] { tvk_dialog_set_changed(self, false); });
    tvk_dialog_add_button(self, nullptr, lingo_get_string("common", "_Close"),
                          lingo_get_string("common", "Close this window"),
                          [self] { tvk_dialog_cancel(self); });
}

// Adds no fields of its own: the instance is a plain TvkDialog, and only the set-up differs. The
// external program editor is made the same way.
GType tvk_date_edit_get_type() {
    return ktl::widget_type<TvkDialog, tvk_date_edit_init>(TVK_TYPE_DIALOG, "TvkDateEdit");
}

GtkWidget *tvk_date_edit_new() {
    return GTK_WIDGET(g_object_new(tvk_date_edit_get_type(), nullptr));
}

static void tvk_external_edit_init(TvkDialog *self) {
    GtkWidget *area =
        ktl::prepare_large_dialog(self, lingo_get_string("external-edit", "External Program Editor"), -1, -1);
    tvk_dialog_add_entry(self, nullptr, lingo_get_string("external-edit", "Name"));
    tvk_box_add_button(tvk_dialog_add_entry(self, nullptr, lingo_get_string("external-edit", "Programm")).row,
                       lingo_get_string("external-edit", "_Browse"),
                       lingo_get_string("external-edit", "Browse executable"), {});
    tvk_dialog_add_entry(self, nullptr, lingo_get_string("external-edit", "Variable prefix"));
    tvk_dialog_add_entry(self, nullptr, lingo_get_string("external-edit", "Image file name"));
    // These go into the dialog's area instead of a row, to stand apart from the entries.
    ktl::pack(area, {gtk_hseparator_new(), tvk_status_line_new()});
    // Both buttons only end the dialog, each with its own code, by which the caller can tell
    // whether the entries are to be used.
    tvk_dialog_add_default_button(self, lingo_get_string("external-edit", "_Ok"),
                                  lingo_get_string("external-edit", "Ok"),
                                  [self] { tvk_dialog_quit(self, TVK_DIALOG_OK); });
    tvk_dialog_add_button(self, nullptr, lingo_get_string("external-edit", "_Cancel"),
                          lingo_get_string("external-edit", "Close this window"),
                          [self] { tvk_dialog_quit(self, TVK_DIALOG_CANCEL); });
}

GType tvk_external_edit_get_type() {
    return ktl::widget_type<TvkDialog, tvk_external_edit_init>(TVK_TYPE_DIALOG, "TvkExternalEdit");
}

GtkWidget *tvk_external_edit_new() {
    return GTK_WIDGET(g_object_new(tvk_external_edit_get_type(), nullptr));
}
