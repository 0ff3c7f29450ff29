/*
 * An entry field that tidies and checks an index string. Text passes through the same path
 * conversion when it is set and when it is read, and reading also trims it. Both checks split the
 * text as read and look for the first error: one uses the entry's own list and remembers the
 * outcome, the other uses the caller's list and returns a message. With the check policy on and
 * the lock off, each change of the text starts the first of them.
 */
#include "gui/dialog/tvk_index_entry.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"
#include "img-name/index/index_string.h"

namespace {

// With the path policy "scan\a" becomes "scan/a"; without it the text passes unchanged.
std::string in_entry_form(const TvkIndexEntry *self, cstr text) {
    return self->m.policy & TVK_INDEX_ENTRY_PATH ? tvk_path_to_unix(text) : text.str();
}

void log_text(const char *call, cstr text) {
    // The format for an empty text has one conversion less; printf formats ignore the surplus
    // argument.
    LogPrint(1, text.empty() ? "%s: null\n" : "%s: >%s<\n", call, text.c_str());
}

std::string first_error(TvkIndexEntry *self, index_list_t *list, index_wise_t wise, unsigned flags) {
    return index_select_first_error(
        tvk_index_string_split(list, tvk_index_entry_get_text(self), wise, flags));
}

} // namespace

static void tvk_index_entry_init(TvkIndexEntry *self) {
    // GTK emits this for text set by the program too, so tvk_index_entry_set_text leads to a check
    // just as typing does.
    ktl::connect(self, "changed", self, [self] {
        if ((self->m.policy & TVK_INDEX_ENTRY_CHECK) && !self->m.lock)
            tvk_index_entry_check_error(self);
    });
}

GType tvk_index_entry_get_type() {
    return ktl::widget_type<TvkIndexEntry, tvk_index_entry_init>(GTK_TYPE_ENTRY, "TvkIndexEntry");
}

GtkWidget *tvk_index_entry_new() {
    return GTK_WIDGET(g_object_new(tvk_index_entry_get_type(), nullptr));
}

// Adds to the bits already set: PATH and then CHECK gives 3, and clearing PATH afterwards leaves
// 2. To replace a policy, clear the old bits as well.
void tvk_index_entry_set_policy(TvkIndexEntry *entry, unsigned policy) {
    entry->m.policy |= policy;
}

void tvk_index_entry_clr_policy(TvkIndexEntry *entry, unsigned policy) {
    entry->m.policy &= ~policy;
}

void tvk_index_entry_set_index_list(TvkIndexEntry *entry, std::shared_ptr<index_list_t> index_list) {
    entry->m.index_list = std::move(index_list);
}

void tvk_index_entry_set_text(TvkIndexEntry *entry, cstr text) {
    log_text("tvk_index_entry_set_text", text);
    gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(in_entry_form(entry, text)).c_str());
}

std::optional<std::string> tvk_index_entry_get_text(TvkIndexEntry *entry) {
    std::string text = in_entry_form(entry, tvk_str_trim(gtk_entry_get_text(GTK_ENTRY(entry))));
    log_text("tvk_index_entry_get_text", text);
    return cstr(text).not_empty();
}

bool tvk_index_entry_check_error(TvkIndexEntry *entry) {
    // The single "=" is meant: the outcome is kept in m.error and returned at once.
    return entry->m.error = !first_error(entry, entry->m.index_list.get(), INDEX_FOR_IMAGE_NAME, 0).empty();
}

// Works on the caller's list and leaves m.error as the entry's own check set it.
std::optional<std::string> tvk_index_entry_changed(TvkIndexEntry *entry, index_list_t *index_list,
                                                   index_wise_t wise, cstr msg, unsigned flags) {
    std::string error = first_error(entry, index_list, wise, flags);
    return error.empty() ? std::nullopt : std::optional(msg.str() + ": " + error);
}

void tvk_index_entry_get_entry(index_list_t &index_list, TvkIndexEntry *entry, int call_typ, cstr function,
                               cstr variable, cstr def, cstr str_prepend, cstr str_append) {
    tvk_index_entry_gen_entry(index_list, tvk_index_entry_get_text(entry), call_typ, function, variable, def,
                              str_prepend, str_append);
}
