/*
 * Builds the body that the hotkey dialogs share and moves programs between its list, files and the
 * clipboard. create has to run first, since the other methods use the dialog and the two list
 * widgets it sets. A program travels as text: on the way in it is compiled to steps before the
 * list sees it, on the way out the steps are turned back into text. Methods that open a chooser
 * test is_open before they go on, because the dialog may have been closed meanwhile.
 */
#include "gui/editors/programs/program_panes.h"

#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "gui/editors/parts.h"
#include "gui/editors/programs/signal_file.h"
#include "gui/editors/programs/signal_list.h"
#include "gui/signals/hotkey_chooser.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

namespace ktl::editors {

void program_panes::create(TvkDialog *owner, int width) {
    dialog = owner;
    tvk_dialog_set_title(dialog, lingo_get_string("hotkey-editor", "Hotkey Editor"));
    gtk_window_set_resizable(GTK_WINDOW(dialog), TRUE);
    dialog->m.geometry.size_w = width;
    dialog->m.geometry.size_h = 660;
    for (GtkWidget *buttons : {dialog->m.button_area, dialog->m.button_area2})
        gtk_box_set_homogeneous(GTK_BOX(buttons), FALSE);

    hotkey_list = ref(tvk_hotkey_list_new());
    signal_list = tvk_signal_list_new();
    gtk_widget_set_size_request(signal_list, 420, -1);
    // Makes a handler from a function of the hotkey list: it takes the step picked in the signal
    // list and does nothing when there is none. The same handlers serve the lists' own signals and
    // the buttons, so both ways behave alike.
    auto taking = [this](auto add) {
        return [this, add] {
            if (auto step = tvk_signal_list_get(signal_list))
                add(hotkey_list.get(), *step);
        };
    };
    auto insert = taking(tvk_hotkey_list_insert), append = taking(tvk_hotkey_list_append);
    auto remove = [this] { tvk_hotkey_list_remove_main(hotkey_list.get()); };
    connect(signal_list, "signal-insert", dialog, insert);
    connect(signal_list, "signal-append", dialog, append);
    connect(hotkey_list.get(), "signal-remove", dialog, remove);
    GtkWidget *edits = column({button(dialog, lingo_get_string("hotkey-editor", "Insert"), nullptr, insert),
                               button(dialog, lingo_get_string("hotkey-editor", "Append"), nullptr, append),
                               button(dialog, lingo_get_string("hotkey-editor", "Remove"), nullptr, remove)});
    GtkWidget *middle = own_height(edits);
    set_min_width(middle, 120);
    pack(dialog->m.user_area, {grow(row({grow(hotkey_list.get()), middle, signal_list}, 12))});
    gtk_widget_show_all(dialog->m.user_area);

    // Each showing tries the installed file again, and when it can be read it takes the place of
    // one chosen earlier. When it cannot, the signals of an earlier file stay; the signal list is
    // loaded with null only if there never was one.
    connect(dialog, "show", dialog, [this] {
        if (!load_signals(default_signal_file()) && file.empty())
            tvk_signal_list_load(signal_list, nullptr);
    });
}

bool program_panes::load_signals(cstr path) {
    auto signals = ktl_cfg_open_read(path);
    if (!signals || signals->error)
        return false;
    // Nothing is assigned before the file has been read without error, which is what lets a failed
    // call leave the old signals in place. From here both lists get the same configuration, so
    // they agree on the signals they know.
    file = path.str();
    tvk_signal_list_load(signal_list, signals.get());
    tvk_hotkey_list_set_ktl_cfg(hotkey_list.get(), signals);
    return true;
}

GtkWidget *program_panes::add_button(GtkWidget *row, cstr label, cstr tooltip,
                                     std::function<void()> clicked) const {
    GtkWidget *widget = button(dialog, label, tooltip, std::move(clicked));
    pack(row, {widget});
    // create shows the user area alone, so a button packed into another row later has to be shown
    // by itself.
    gtk_widget_show(widget);
    return widget;
}

std::string program_panes::program_text() const {
    return hotkey_program_text(tvk_hotkey_list_get_hotkey(hotkey_list.get()));
}

int program_panes::set_program_text(cstr text) const {
    // No text, as after a cancelled chooser, is no failure: it gives 0 and the list stays.
    if (text.none())
        return 0;
    std::optional<hotkey_steps> steps = read_hotkey_program(text);
    if (!steps)
        return 1;
    tvk_hotkey_list_set_hotkey(hotkey_list.get(), *steps);
    signal_hotkey_set_stop();
    return 0;
}

std::optional<std::string> program_panes::choose_program(cstr title) const {
    auto path = hotkey_get_read_file_name(window(), HOTKEY_FILE_SIGNAL, title);
    if (!path || !is_open())
        return std::nullopt;
    // What is returned is the text as it stands in the file, not one made again from the steps.
    // Compiling it here is just a check, and the operator has been told of a failure before none
    // is returned.
    auto text = tvk_read_file_to_mem(path);
    if (!text)
        tell_not_read(window(), path);
    else if (!read_hotkey_program(text))
        tell_refused();
    else
        return text;
    return std::nullopt;
}

void program_panes::tell_refused(cstr key_name) const {
    tvk_status_msg(
        window(), icon_get("dlg_error"),
        lingo_get_string("hotkey", "ERROR: An \"until\" has no \"repeat\", or blocks lie too deep.")
            + (key_name.empty() ? "" : '\n' + key_name.str()));
}

void program_panes::load_program() const {
    // The result can be dropped: a refused text was reported by choose_program and never gets
    // here, and none is taken as nothing to do.
    set_program_text(choose_program(lingo_get_string("hotkey", "Load ktl hotkey file")));
}

void program_panes::save_program() const {
    // The list can hold steps whose text does not compile, such as an "until" without its
    // "repeat". This is tested before a file name is asked for.
    if (!read_hotkey_program(program_text())) // its file could not be loaded again
        return tell_refused();
    auto path = hotkey_get_write_file_name(window(), HOTKEY_FILE_SIGNAL,
                                           lingo_get_string("hotkey", "Save ktl hotkey file"));
    // The steps are fetched after the chooser has closed, so the file gets what the list holds at
    // that moment.
    if (path && is_open() && write_hotkey_program(tvk_hotkey_list_get_hotkey(hotkey_list.get()), path) != 0)
        tell_not_written(window(), path);
}

void program_panes::copy_program() const {
    // GTK expects UTF-8 in the clipboard; -1 lets it measure the text up to its terminating zero.
    gtk_clipboard_set_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), valid_utf8(program_text()).c_str(),
                           -1);
}

} // namespace ktl::editors
