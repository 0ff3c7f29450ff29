/*
 * Shows the place and count of the current page and lets the operator edit its two texts and its
 * mark. tvk_img_status_set copies the page into the widget and fills the entries; edits travel
 * back through the callbacks from tvk_img_status_on_edit. An entry is compared with the text last
 * stored for it, which tells typing from what the page already has. Flush before setting another
 * place, because a new place overwrites unreported typing.
 */
#include "gui/img-mng/img_status.h"

#include "base/core/format.h"
#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/dialog/key_entries.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

namespace {

struct text_field {
    const char *key;
    GtkWidget *entry;
    std::string stored; // what the page has

    // There is no flag to reset: with "map" stored, "maps" in the entry is an edit, and taking the
    // s away again ends it.
    bool is_edited() const { return stored != gtk_entry_get_text(GTK_ENTRY(entry)); }
};

} // namespace

struct TvkImgStatus {
    GtkHBox parent;
    struct {
        GtkWidget *place, *fields, *mark;
        text_field user_name, masking_name;
        img_status_t page;
        img_status_edits_t edits;
    } m;
};

namespace {

auto &state(GtkWidget *status) {
    return G_TYPE_CHECK_INSTANCE_CAST(status, tvk_img_status_get_type(), TvkImgStatus)->m;
}

GtkWidget *text_row(GtkWidget *status, text_field &field, const char *key, cstr label, cstr tooltip,
                    int characters) {
    field = {key, tvk_name_entry_new()};
    gtk_widget_set_name(field.entry, key);
    gtk_entry_set_width_chars(GTK_ENTRY(field.entry), characters);
    // Returning false lets GTK's own focus-out handling go on after the flush.
    ktl::connect(field.entry, "focus-out-event", status,
                 [status] { return tvk_img_status_flush(status), false; });
    GtkWidget *row = ktl::row({ktl::label(label, "dim"), field.entry});
    gtk_widget_set_tooltip_text(row, tooltip.c_str());
    return row;
}

void show_text(text_field &field, const std::string &text, bool is_same_page) {
    // Must be worked out before stored changes. With "a" stored, "ab" typed and "c" arriving for
    // the same place, the entry keeps "ab", stored becomes "c", and the next flush still reports
    // "ab".
    const bool is_typing = is_same_page && field.is_edited();
    // GTK entries hold UTF-8, so a comparison with unconverted text could show an edit that nobody
    // made.
    field.stored = ktl::valid_utf8(text);
    if (!is_typing && field.is_edited())
        gtk_entry_set_text(GTK_ENTRY(field.entry), field.stored.c_str());
}

} // namespace

static void tvk_img_status_init(TvkImgStatus *self) {
    auto &m = self->m;
    GtkWidget *status = GTK_WIDGET(self);
    m.place = ktl::label("");
    m.mark = gtk_check_button_new_with_label(lingo_get_string("img_mng", "Marked"));
    gtk_button_set_focus_on_click(GTK_BUTTON(m.mark), FALSE);
    ktl::connect(m.mark, "toggled", self, [&m] {
        const bool marked = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.mark));
        // A change is reported when it differs from the page's own state. tvk_img_status_set
        // stores the page before it sets the button, so the two are equal then and nothing is
        // reported.
        if (std::exchange(m.page.marked, marked) != marked && m.edits.mark)
            m.edits.mark(marked);
    });
    m.fields = ktl::row(
        {text_row(
             status, m.user_name, "user_name", lingo_get_string("img_mng", "Name"),
             lingo_get_string(
                 "img_mng",
                 "Your own name for the page, such as the title of a map. The names of files can contain it."),
             22),
         text_row(
             status, m.masking_name, "masking_name", lingo_get_string("img_mng", "Mask"),
             lingo_get_string(
                 "img_mng",
                 "The name of the area that the page was cut from. You can change it, and the names of files can contain it."),
             12),
         m.mark},
        18);
    gtk_box_set_spacing(GTK_BOX(self), 18);
    ktl::pack(status,
              {ktl::row({ktl::label(lingo_get_string("img_mng", "Page"), "dim"), m.place}), m.fields});
    if (global_prop.tvk_mode & MODE_SIGNAL_TEST) {
        GtkWidget *debug = gtk_button_new_with_label("Debug");
        ktl::connect(debug, "clicked", self, [status] { ktl_debug_dialog(gtk_widget_get_toplevel(status)); });
        ktl::pack(status, {debug});
    }
    tvk_img_status_set(status, {});
}

GType tvk_img_status_get_type() {
    return ktl::widget_type<TvkImgStatus, tvk_img_status_init>(GTK_TYPE_HBOX, "TvkImgStatus");
}

GtkWidget *tvk_img_status_new() {
    return GTK_WIDGET(g_object_new(tvk_img_status_get_type(), nullptr));
}

void tvk_img_status_set(GtkWidget *status, const img_status_t &page) {
    auto &m = state(status);
    // Has to be read before m.page is overwritten.
    const bool is_same_page = page.place == m.page.place;
    m.page = page;
    // The digits of the count set the width: for 120 pages it is 2 * 3 + 1 = 7, enough for
    // "120/120", and "5/120" takes the same room.
    const std::string count = std::to_string(page.count);
    gtk_label_set_text(GTK_LABEL(m.place), ktl::format("%d/%s", page.place, count.c_str()).c_str());
    // As wide as for the last page, so that the fields stand still while pages are turned.
    gtk_label_set_width_chars(GTK_LABEL(m.place), 2 * int(count.size()) + 1);
    show_text(m.user_name, page.user_name, is_same_page);
    show_text(m.masking_name, page.masking_name, is_same_page);
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.mark), page.marked);
    gtk_widget_set_sensitive(m.fields, page.place);
}

void tvk_img_status_on_edit(GtkWidget *status, img_status_edits_t edits) {
    state(status).edits = std::move(edits);
}

void tvk_img_status_flush(GtkWidget *status) {
    auto &m = state(status);
    for (text_field *field : {&m.user_name, &m.masking_name})
        if (field->is_edited()) {
            // Stored is brought up to date before the callback, so that a second flush, such as
            // the focus-out after an explicit one, reports nothing twice.
            field->stored = gtk_entry_get_text(GTK_ENTRY(field->entry));
            if (m.edits.text)
                m.edits.text(field->key, ktl::line_in(field->entry));
        }
}
