/*
 * Lays out what the browser dialogs have in common, a resizable list with its Select and Cancel
 * buttons, and reads the folders they show. The readers turn failure into an empty result: no
 * names, a null file or an empty state. A browser can keep the state string of a folder beside its
 * row and compare it later, to see whether the folder has changed since it was read.
 */
#include "gui/templates/folder_browser.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/toolkit/layout.h"

#include <algorithm>
#include <filesystem>

namespace ktl {

// The same callback serves an activated row and the button. The caller keeps the returned button
// to make it sensitive once something is selected.
GtkWidget *set_up_folder_browser(TvkDialog *dialog, list_view &list, int columns,
                                 const std::function<void()> &choose) {
    gtk_window_set_resizable(GTK_WINDOW(dialog), TRUE);
    gtk_box_set_homogeneous(GTK_BOX(dialog->m.button_area), FALSE);
    GtkWidget *pane = list.create(dialog, columns);
    gtk_widget_set_size_request(pane, 600, 240);
    pack(dialog->m.user_area, {grow(pane)});
    list.on_activation(choose);
    GtkWidget *button = tvk_dialog_add_button(dialog, nullptr, lingo_get_string("job-browser", "_Select"),
                                              lingo_get_string("job-browser", "Select job template"), choose);
    gtk_widget_set_sensitive(button, FALSE);
    return button;
}

// The handler keeps the pointer and not the text, so log_line must live as long as the dialog, as
// a string literal does.
void add_browser_cancel_button(TvkDialog *dialog, const char *log_line) {
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("job-browser", "_Cancel"),
                          lingo_get_string("job-browser", "Close this window"), [dialog, log_line] {
                              LogPrint(1, "%s\n", log_line);
                              tvk_dialog_cancel(dialog);
                          });
}

std::vector<std::string> folders_in(cstr dir) {
    std::vector<std::string> names = dir_list(dir).value_or(std::vector<std::string>());
    std::erase_if(names, [&dir](const std::string &name) {
        return !g_file_test(gen_path({dir, name}).c_str(), G_FILE_TEST_IS_DIR);
    });
    std::ranges::sort(names);
    return names;
}

// A file with a parse error counts as missing, so callers need one null test.
std::shared_ptr<ktl_cfg_t> read_folder_file(cstr folder, cstr name) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(gen_path({folder, name}));
    return cfg && !cfg->error ? cfg : nullptr;
}

// The folder's own modification time in clock ticks, of use for comparing only. It moves when an
// entry is created, renamed or deleted in the folder.
std::string folder_state(cstr folder) {
    std::error_code missing;
    const auto time = std::filesystem::last_write_time(folder.str(), missing);
    return missing ? "" : std::to_string(time.time_since_epoch().count());
}

// A folder that vanishes after the listing stays in the map with an empty state.
folder_states folder_states_in(cstr dir) {
    folder_states states;
    for (const std::string &name : folders_in(dir))
        states[name] = folder_state(gen_path({dir, name}));
    return states;
}

} // namespace ktl
