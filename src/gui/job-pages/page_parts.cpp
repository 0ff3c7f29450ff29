/*
 * Helpers that the job pages build on: the frame of large dialogs and headed sections, safe table
 * lookup, a message that blocks a change, a lookup of use marks, and list buttons doubled as menu
 * items. The free functions keep no state of their own between calls; list_actions gathers its
 * button row and its menu in step.
 */
#include "gui/job-pages/page_parts.h"

#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg.h"
#include "common/global_prop.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"

namespace ktl {

GtkWidget *prepare_large_dialog(TvkDialog *dialog, cstr title, int width, int height) {
    tvk_dialog_set_title(dialog, title);
    gtk_window_set_resizable(GTK_WINDOW(dialog), TRUE);
    GtkWidget *area = tvk_dialog_get_user_area(dialog);
    gtk_box_set_homogeneous(GTK_BOX(area), FALSE);
    gtk_widget_set_size_request(area, width, height);
    return area;
}

GtkWidget *section(cstr title, GtkWidget *content) {
    return column({label(title, "heading"), grow(content)}, 3);
}

std::string text_of_row(std::span<const lingo_text> table, int row) {
    // The cast turns a negative row such as -1 into a huge number, so one comparison rejects both
    // ends.
    return std::size_t(row) < table.size() ? table[row].str() : "";
}

bool is_maker_mode() {
    return global_prop.tvk_mode & 0x40;
}

bool script_takes_change(GtkWidget *parent, const std::string &objections) {
    constexpr std::size_t most_shown = 1000;
    if (!objections.empty())
        tvk_status_msg(parent, icon_get("dlg_error"),
                       lingo_get_string("job", "With this change the job's script would not compile.")
                           + ("\n\n" + tvk_str_trim(objections.substr(0, most_shown))));
    return objections.empty();
}

std::function<bool(const std::string &)> read_used_marks(GtkWidget *parent, cstr dir) {
    std::string file = gen_path({dir, "used-var"});
    std::shared_ptr<ktl_cfg_t> marks = ktl_cfg_open_read(file);
    if ((!marks || marks->error) && check_file_exist_read(file) != 1)
        tvk_status_msg(parent, icon_get("dlg_error"),
                       lingo_get_string("job", "ERROR: open used var list file"));
    // The closure shares ownership of the configuration, which therefore lives as long as the
    // returned function. If nothing was opened, every name counts as unused.
    return [marks](const std::string &name) {
        return marks && ktl_cfg_id_get_int(&marks->item, "UsedVariables." + name + ".used", 0) != 0;
    };
}

void forget_entry(index_list_t *list, cstr id) {
    if (list)
        std::erase_if(list->list, [&](const index_list_entry_t &entry) {
            // Built-in entries stay, even under the same name.
            return entry.id == id.view() && entry.typ != INDEX_TYP_BUILTIN;
        });
}

list_actions::list_actions(gpointer page) : owner(page), buttons(row({}, 2)) {}

GtkWidget *list_actions::add(const char *label, std::function<void()> action) {
    GtkWidget *button = tvk_box_add_button(buttons, label, nullptr, {});
    // The button takes a copy of the action; it has to come before the move into the menu, which
    // leaves `action` empty.
    connect(button, "clicked", owner, action);
    menu.push_back({label, button, std::move(action)});
    return button;
}

} // namespace ktl
