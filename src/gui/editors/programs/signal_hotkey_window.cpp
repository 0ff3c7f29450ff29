/*
 * Edits a whole hotkey list in a dialog, keeps it in source files and exports it as sidebar, page
 * or hotkey file. Snapshots of the pages do the bookkeeping: one tells whether edits would be
 * lost, the others whether a file was changed by someone else since the operator saw it. An export
 * first writes the list as the sidebar's source of the active view, and a generator then makes the
 * output from that file. Boxes and choosers let the window close meanwhile, so the code tests for
 * that after them or holds a reference.
 */
#include "gui/editors/programs/signal_hotkey_window.h"

#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "gui/editors/parts.h"
#include "gui/editors/programs/program_panes.h"
#include "gui/editors/programs/signal_file.h"
#include "gui/editors/programs/signal_list.h"
#include "gui/signals/hotkey_chooser.h"
#include "gui/signals/hotkey_generate.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

using namespace ktl::editors;

struct TvkSignalHotkey {
    TvkDialog parent;
    struct {
        // The vectors below are compared with the pages of this list. That comparison ignores link
        // numbers and the selected key, so merely selecting another key is not an edit.
        program_panes panes;
        std::optional<std::string> file_hotkey;             // that the operator loaded or saved
        std::vector<ktl::hotkey_source_page> file_pages;    // as he knows that file
        std::vector<ktl::hotkey_source_page> sidebar_pages; // as last read or exported
        std::string sidebar_view;                           // the view that they are of
        std::vector<ktl::hotkey_source_page> kept_pages;    // as last read from or written to any file
        GtkWidget *button_all;
        bool display_all;
    } m;
};

namespace {

std::string in_view(const char *folder, const char *name) {
    // Built anew at each call, because the active view can change while the window is open, even
    // within one export.
    return gen_path({ktl_env_get_member(nullptr, &ktl_env_t::path_view_active), folder, name});
}

std::string view_name() {
    return tvk_split_file_part(KTL_ENV->path_view_active).value_or("");
}

std::string sidebar_source() {
    return in_view("scripte-src", "ktl-sidebar.hotkey-src");
}

ktl::hotkey_source edited(TvkSignalHotkey *self) {
    return tvk_hotkey_list_get_source(self->m.panes.hotkey_list.get());
}

// False when the operator wants to keep edits that are in no file, or the window has gone meanwhile.
bool may_discard(TvkSignalHotkey *self) {
    const auto pages = edited(self).pages;
    // An empty list has nothing to lose and asks nothing. The flag of the dialog is set just for
    // the question and cleared after it, so that no stale value makes the dialog ask later.
    self->parent.m.changed = !pages.empty() && pages != self->m.kept_pages;
    const bool agreed = tvk_dialog_check_discard(&self->parent);
    self->parent.m.changed = false;
    return agreed && self->m.panes.is_open();
}

void close_checked(TvkSignalHotkey *self, int response) {
    // The question may end with the window destroyed. The reference keeps `self` readable until
    // this function returns.
    const ktl::ref keep(self);
    if (!may_discard(self))
        return;
    // A dialog run modally ends its loop with the response and is left to whoever runs it; one
    // that stands alone is destroyed here.
    if (self->parent.m.loop.is_running())
        tvk_dialog_quit(&self->parent, response);
    else
        gtk_widget_destroy(GTK_WIDGET(self));
}

void follow_sidebar(TvkSignalHotkey *self) {
    auto &m = self->m;
    // The list follows the sidebar while the operator has no file of his own and no edits. At the
    // first showing the list and the snapshot are both empty, hence equal, and the source is read.
    if (m.file_hotkey || edited(self).pages != m.sidebar_pages)
        return;
    m.sidebar_view = view_name();
    // Equal pages are not set again, which spares the operator's selection. A source that cannot
    // be read leaves the list as it is.
    if (auto source = ktl::read_hotkey_source(sidebar_source()); source && source->pages != m.sidebar_pages) {
        tvk_hotkey_list_set_source(m.panes.hotkey_list.get(), *source);
        m.kept_pages = m.sidebar_pages = source->pages;
    }
}

void load(TvkSignalHotkey *self) {
    program_panes &panes = self->m.panes;
    auto file = hotkey_get_read_file_name(panes.window(), HOTKEY_FILE_SOURCE,
                                          lingo_get_string("hotkey", "Load hotkey src file"));
    if (!file || !panes.is_open())
        return;
    // The file is read before the question about unsaved edits, so a bad file does not make the
    // operator give up his list for nothing.
    auto source = ktl::read_hotkey_source(file);
    if (!source)
        return tell_not_read(panes.window(), file);
    if (!may_discard(self))
        return;
    tvk_hotkey_list_set_source(panes.hotkey_list.get(), *source);
    // The snapshots are taken back from the list and not from `source`, so later comparisons are
    // with what the list itself hands out.
    self->m.kept_pages = self->m.file_pages = edited(self).pages;
    self->m.file_hotkey = file;
}

// Asks for a file when there is none.
void save(TvkSignalHotkey *self, std::optional<std::string> file) {
    program_panes &panes = self->m.panes;
    if (!file)
        file = hotkey_get_write_file_name(panes.window(), HOTKEY_FILE_SOURCE,
                                          lingo_get_string("hotkey", "Save hotkey src file"));
    if (!file || !panes.is_open())
        return;
    // Just the file that the window already knows is compared; another one picked in the chooser
    // is not. The first attempt stops with a message, and as the snapshot now holds the new
    // contents, a second one writes. A file that cannot be read, or is not there, does not stop
    // the save.
    if (const auto now = ktl::read_hotkey_source(file);
        now && file == self->m.file_hotkey && now->pages != self->m.file_pages) {
        self->m.file_pages = now->pages; // who has read that can save over it
        return ktl::tell_changed_meanwhile(self, {*file});
    }
    if (ktl::write_hotkey_source(edited(self), file) != 0)
        return tell_not_written(panes.window(), file);
    // Reached only after a successful write. After a failed one the edits still count as unsaved
    // and the window keeps its old file.
    self->m.kept_pages = self->m.file_pages = edited(self).pages;
    self->m.file_hotkey = file;
}

// The installed views are not the operator's to change: he gets a copy, which is found before them.
bool make_view_own() {
    const std::string view = KTL_ENV->path_view_active, name = tvk_split_file_part(view).value_or("");
    // With the installed views in "/s" and the active one "/s/main", the parent folder matches and
    // the copy goes to "/c/main" if "/c" is the custom folder. A view in any other folder is left
    // alone.
    if (tvk_split_path(view) != KTL_ENV->path_view_system)
        return true;
    const std::string own = gen_path({KTL_ENV->path_view_custom, name});
    // A copy from an earlier time is used as it is and not written over. The && and || keep
    // copying from starting when the folder exists or could not be made.
    if (!g_file_test(own.c_str(), G_FILE_TEST_EXISTS)
        && (cre_dir(nullptr, own) != 0 || copy_dir(view, own, 0) != 0)) {
        del_dir(own); // half a copy would hide the installed view from then on
        return false;
    }
    // Choosing the view again by its name makes the copy the active one, so paths built from now
    // on lead into it.
    ktl_env_choose_view(name);
    return true;
}

// By way of the sidebar's source, into a file of the view, or without a name into one of the operator's
// choice. The file; none when he chose none, or was told what failed.
std::optional<std::string> export_list(TvkSignalHotkey *self, int (*generate)(cstr, cstr), const char *name) {
    // Tells the operator and returns none in one go, so that each failing step can end with a
    // single return.
    auto failed = [self](cstr file) {
        tell_not_written(GTK_WIDGET(self), file);
        return std::nullopt;
    };
    // Taken once, and the same pages are checked, written and remembered, even if the list changes
    // while a chooser is open.
    const ktl::hotkey_source source = edited(self);
    // The programs are checked before a file is asked for or written, so a refused one leaves the
    // disk untouched. The message names page and key, as in "Page: Key".
    for (const ktl::hotkey_source_page &page : source.pages)
        for (const ktl::hotkey_source_key &key : page.keys)
            if (!ktl::read_hotkey_program(ktl::hotkey_program_text(key.steps))) { // it would do nothing
                self->m.panes.tell_refused(page.text + ": " + key.text);
                return std::nullopt;
            }
    std::optional<std::string> chosen;
    // The operator is asked before the view is copied, so cancelling does not leave him with a
    // copy of his own.
    if (!name) {
        chosen = file_sel_write_ext(GTK_WIDGET(self), lingo_get_string("hotkey", "Save hotkey file"), nullptr,
                                    nullptr, "ktl-hotkeys");
        if (!chosen || !self->m.panes.is_open())
            return std::nullopt;
    }
    if (!make_view_own())
        return failed(KTL_ENV->path_view_custom);
    // Both paths have to be built after make_view_own, which may have switched the active view.
    // Built earlier, they could point into the installed one.
    const std::string list_file = sidebar_source(), output = chosen ? *chosen : in_view("scripte", name);
    // The snapshot says something about its own view alone, so for another view the comparison is
    // left out. Names are compared and not paths, so a copy just made by make_view_own still
    // counts as the same view. As in save, the first attempt stops and the next one replaces.
    if (const auto now = ktl::read_hotkey_source(list_file);
        now && view_name() == self->m.sidebar_view && now->pages != self->m.sidebar_pages) {
        self->m.sidebar_pages = now->pages; // who has read that can replace them
        ktl::tell_changed_meanwhile(self, {list_file});
        return std::nullopt;
    }
    if (cre_dir(nullptr, tvk_split_path(list_file)) != 0 || ktl::write_hotkey_source(source, list_file) != 0)
        return failed(list_file);
    // Set as soon as the source is written and before the generator runs. If that fails, the edits
    // are still in a file and closing need not ask about them.
    self->m.kept_pages = self->m.sidebar_pages = source.pages;
    self->m.sidebar_view = view_name();
    // The generator reads the source file that was just written, not the list in memory, so the
    // order of the two writes is fixed.
    if (cre_dir(nullptr, tvk_split_path(output)) != 0 || generate(list_file, output) != 0)
        return failed(output);
    return output;
}

void export_sidebar(TvkSignalHotkey *self) {
    // The window may be closed during the export, and its widget is still passed as the sender of
    // the signal below.
    const ktl::ref keep(self);
    const int answer = tvk_status_yes_no(
        GTK_WIDGET(self), icon_get("dlg_ask"),
        lingo_get_string("hotkey", "Replace the buttons of the sidebar by those of this list?"));
    // This window listens to the same signal. Its list then equals the snapshot and the file, so
    // follow_sidebar leaves it and the selection alone.
    if (answer == TVK_ANSWER_YES && self->m.panes.is_open()
        && export_list(self, tvk_hotkey_sidebar_generate, "ktl-sidebar.ktl-scr"))
        ktl_script_signal_send("signal-ktl-load-user-view", nullptr, {.src = GTK_WIDGET(self)});
}

void export_page(TvkSignalHotkey *self) {
    // None needs no message here, since the operator either cancelled or has been told.
    if (const auto page = export_list(self, tvk_hotkey_html_generate, "ktl-hotkey.html"))
        tvk_status_msg(GTK_WIDGET(self), tvk_status_get_icon(TVK_STATUS_INFO),
                       ktl::valid_utf8(lingo_get_string("hotkey", "The page was written:") + ('\n' + *page)));
}

void choose_signals(program_panes &panes) {
    auto file = choose_signal_file(panes.window(), panes.file);
    // A cancelled chooser is silent. After a failed load the signals shown before remain.
    if (file && panes.is_open() && !panes.load_signals(file))
        tell_not_read(panes.window(), file);
}

void toggle_display_all(TvkSignalHotkey *self) {
    auto &m = self->m;
    m.display_all = !m.display_all;
    // All bits set lets through signals with any flag; otherwise the mask is SIGNAL_FLAG_RECORD
    // alone. The label names what the next click will do, not what is shown now.
    tvk_signal_list_set_policy(m.panes.signal_list, m.display_all ? ~mask_t() : SIGNAL_FLAG_RECORD);
    gtk_button_set_label(GTK_BUTTON(m.button_all), m.display_all
                                                       ? lingo_get_string("hotkey-editor", "Display User")
                                                       : lingo_get_string("hotkey-editor", "Display all"));
}

void add_file_buttons(TvkSignalHotkey *self) {
    program_panes &panes = self->m.panes;
    auto add = [&](const char *label, const char *tooltip, std::function<void()> clicked) {
        panes.add_button(self->parent.m.button_area, label, tooltip, std::move(clicked));
    };
    add(lingo_get_string("common", "_Close"), lingo_get_string("common", "Close"),
        [self] { close_checked(self, TVK_DIALOG_OK); });
    add(lingo_get_string("common", "_Load"), lingo_get_string("common", "Load"), [self] { load(self); });
    // The known file is looked up at the click, not when the button is made. "Save as" passes none
    // instead, which makes save ask for a name.
    add(lingo_get_string("common", "_Save"), lingo_get_string("common", "Save"),
        [self] { save(self, self->m.file_hotkey); });
    add(lingo_get_string("common", "_Save as"), lingo_get_string("common", "Save as"),
        [self] { save(self, std::nullopt); });
    add(lingo_get_string("common", "_Clear"), lingo_get_string("common", "Clear all"),
        [&panes] { tvk_hotkey_list_clear(panes.hotkey_list.get()); });
    add(lingo_get_string("common", "Load signal script"), nullptr, [&panes] { panes.load_program(); });
    add(lingo_get_string("common", "Save signal script"), nullptr, [&panes] { panes.save_program(); });
    add(lingo_get_string("common", "Execute"), nullptr, [&panes] {
        if (signal_hotkey_execute_str(panes.program_text()) != 0)
            panes.tell_refused();
    });
    add(lingo_get_string("common", "Sidebar"), nullptr, [self] { export_sidebar(self); });
    add(lingo_get_string("common", "Html"), nullptr, [self] { export_page(self); });
    // Without a name export_list asks for the output file, but it still writes the source of the
    // sidebar on the way.
    add(lingo_get_string("common", "Hotkey"), nullptr,
        [self] { export_list(self, tvk_hotkey_generate, nullptr); });
}

void add_tool_buttons(TvkSignalHotkey *self) {
    program_panes &panes = self->m.panes;
    GtkWidget *row = self->parent.m.button_area2;
    panes.add_button(row, lingo_get_string("hotkey", "Copy to clipboard"), nullptr,
                     [&panes] { panes.copy_program(); });
    panes.add_button(row, lingo_get_string("hotkey-editor", "Execute hotkey file"), nullptr, [&panes] {
        // The text has already passed the compiler in choose_program, which also reports what went
        // wrong.
        if (auto text = panes.choose_program(lingo_get_string("hotkey", "Execute ktl hotkey file")))
            signal_hotkey_execute_str(text);
    });
    panes.add_button(row, lingo_get_string("hotkey-editor", "Load list"), nullptr,
                     [&panes] { choose_signals(panes); });
    self->m.button_all = panes.add_button(row, lingo_get_string("hotkey-editor", "Display all"), nullptr,
                                          [self] { toggle_display_all(self); });
}

} // namespace

static void tvk_signal_hotkey_init(TvkSignalHotkey *self) {
    // This comes first, since the buttons need the dialog that it stores in the panes.
    self->m.panes.create(&self->parent, 1280);
    add_file_buttons(self);
    add_tool_buttons(self);
    ktl::connect(self, "event", self, [self](GdkEvent *event) { // before a dialog's own "delete-event"
        // True ends the handling of the event and the window stays open. The type is tested first,
        // so other events do not bring up the question.
        return event->type == GDK_DELETE && !may_discard(self);
    });
    ktl::connect(self, "show", self, [self] { follow_sidebar(self); });
    // Another view may have been loaded, or the sidebar replaced, while the window stays open;
    // showing it is not the only time to look.
    ktl_script_signal_add(self, "signal-ktl-load-user-view", [self] { follow_sidebar(self); });
}

GType tvk_signal_hotkey_get_type() {
    return ktl::widget_type<TvkSignalHotkey, tvk_signal_hotkey_init>(
        TVK_TYPE_DIALOG, "TvkSignalHotkey", [](gpointer klass) {
            // The dialog's own way of closing is led through the same check as the button, but
            // with the response for cancel. The cast holds because the dialog is the first member
            // of TvkSignalHotkey.
            TVK_DIALOG_CLASS(klass)->close = [](TvkDialog *dialog) {
                close_checked(reinterpret_cast<TvkSignalHotkey *>(dialog), TVK_DIALOG_CANCEL);
            };
        });
}

GtkWidget *tvk_signal_hotkey_new() {
    return GTK_WIDGET(g_object_new(tvk_signal_hotkey_get_type(), nullptr));
}
