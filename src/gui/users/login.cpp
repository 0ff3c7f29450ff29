/*
 * Asks for a user and his password and makes that user the current one in the mode settings.
 * tvk_login_run builds the dialog, fills the list of users and adds the buttons that the policy
 * asks for; its result is the code with which the dialog was quit. While the window is open, a
 * timer has the user file looked at on the side, and show_users brings a changed list into the
 * combo while keeping the choice. log_in reads the file once more before it checks the password,
 * so it does not depend on how fresh the list on the screen is.
 */
#include "gui/users/login.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/text/lingo.h"
#include "common/modes.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/slow_work.h"
#include "gui/toolkit/tvk_status_line.h"
#include "gui/users/user_edit.h"

#include <algorithm>

// GObject wants the parent instance as the first member, since a pointer to the one is cast to the
// other.
struct TvkLogin {
    TvkDialog parent;
    struct {
        std::string file;
        std::vector<user_t> users; // a row's id is its place here
        ktl::timer timer;
        std::future<std::vector<user_t>> look; // at the file, whose server may not answer
        std::shared_ptr<ktl::folder_watch> watch = std::make_shared<ktl::folder_watch>(); // a file's time too
        GtkWidget *combo_user, *entry_passwd, *status_line;
    } m;
};

namespace {

void say(TvkLogin *self, cstr problem) {
    tvk_status_line_set_text(TVK_STATUS_LINE(self->m.status_line),
                             problem.empty() ? STATUS_LINE_NONE : STATUS_LINE_ERROR, problem);
}

// Nobody takes the place of a chosen user who is gone: that one might need no password.
void show_users(TvkLogin *self, std::vector<user_t> users) {
    auto &m = self->m;
    // An empty list means no news or a file that could not be read, so what is shown stays.
    if (users == m.users || users.empty())
        return;
    // The row has to become a name before m.users is replaced, for it counts in the old list. With
    // A, B, C shown and B chosen, row 1 gives the name B, and a new list A, C, B then gets row 2.
    // At the first filling the first user is taken.
    const int row = tvk_dialog_combo_get_id(m.combo_user);
    const std::string chosen = m.users.empty() ? users.front().name : row < 0 ? "" : m.users[row].name;
    m.users = std::move(users);
    tvk_dialog_combo_clr(m.combo_user);
    for (const user_t &user : m.users)
        tvk_dialog_combo_add_entry(m.combo_user, ktl::valid_utf8(user.name), nullptr, nullptr,
                                   int(&user - m.users.data()));
    if (const auto at = std::ranges::find(m.users, chosen, &user_t::name); at != m.users.end())
        tvk_dialog_combo_set_entry_by_id(m.combo_user, int(at - m.users.begin()));
    else
        say(self, lingo_get_string("login", "This user may no longer log in"));
}

// The window may wait over night, and the users change meanwhile.
void follow_file(TvkLogin *self) {
    // One look at a time: while the last one still waits for the server, a tick does nothing.
    auto &look = self->m.look;
    if (self->parent.m.destroyed || (look.valid() && !ktl::is_done(look)))
        return;
    // get() would block on an unfinished look, which the test above rules out. What a look finds
    // is shown by a later tick, not by the one that started it.
    if (look.valid())
        show_users(self, look.get());
    // The worker has its own copy of the path and a share in the watch. It touches nothing of the
    // dialog, which may be closed before the file answers.
    look = ktl::run_aside([file = self->m.file, watch = self->m.watch] {
        return watch->changed(file) ? user_file_enabled(file) : std::vector<user_t>();
    });
}

void log_in(TvkLogin *self) {
    auto &m = self->m;
    // The window can be closed while the file is being read, so destroyed is tested before any
    // widget is used again.
    auto users = ktl::ask_beside_main_loop([file = m.file] { return user_file_enabled(file); });
    if (self->parent.m.destroyed)
        return;
    if (!users || users->empty()) {
        LogPrint(1, "tvk_login_ok_cb: System Error can't get handle\n");
        return say(self, lingo_get_string("login", "The user list has nobody who may log in"));
    }
    // The fresh list goes in first and the row is asked for afterwards, so the password is checked
    // against what the file holds now, not against what it held when the window opened.
    show_users(self, std::move(*users));
    const int row = tvk_dialog_combo_get_id(m.combo_user);
    if (row < 0)
        return say(self, lingo_get_string("login", "This user may no longer log in"));
    const user_t &user = m.users[row];
    if (!user_password_matches(user, gtk_entry_get_text(GTK_ENTRY(m.entry_passwd)))) {
        LogPrint(1, "tvk_login_ok_cb: Password dosn't match\n");
        gtk_widget_grab_focus(m.entry_passwd);
        return say(self, lingo_get_string("login", "Password dosn't match"));
    }
    // Set before the dialog quits, as login_loop looks at the mode once tvk_login_run has
    // returned.
    modes_set_mode(user.mode);
    modes_set_user(user.name);
    // Logs 3 for a user without a password and 2 for one who has typed his.
    LogPrint(1, "tvk_login_ok_cb(%d): user >%s< mode = %u\n", user.passwd.empty() ? 3 : 2, user.name.c_str(),
             user.mode);
    tvk_dialog_quit(&self->parent, TVK_LOGIN_OK);
}

// The policy is a set of bits: 1 adds Exit, 2 adds Cancel, 3 adds both. Ok is there in any case
// and has the focus at first, so Return is enough for a user without a password.
void add_buttons(TvkLogin *self, unsigned policy) {
    TvkDialog *dialog = &self->parent;
    gtk_widget_grab_focus(tvk_dialog_add_default_button(dialog, lingo_get_string("dialog-template", "_Ok"),
                                                        lingo_get_string("dialog-template", "Ok"),
                                                        [self] { log_in(self); }));
    if (policy & TVK_LOGIN_WITH_CANCEL)
        tvk_dialog_add_button(dialog, nullptr, lingo_get_string("dialog-template", "_Cancel"),
                              lingo_get_string("dialog-template", "Cancel and close window"), [dialog] {
                                  LogPrint(1, "tvk_login_cancel_cb:\n");
                                  tvk_dialog_quit(dialog, TVK_LOGIN_CANCEL);
                              });
    if (policy & TVK_LOGIN_WITH_EXIT)
        tvk_dialog_add_button(
            dialog, nullptr, lingo_get_string("dialog-template", "_Exit"),
            lingo_get_string("dialog-template", "Exit programm"), [dialog] {
                LogPrint(1, "tvk_login_exit_cb:\n");
                // After a No the login stays open.
                if (tvk_yes_no(GTK_WIDGET(dialog), lingo_get_string("common", "Exit Y/N ?")))
                    tvk_dialog_quit(dialog, TVK_LOGIN_EXIT);
            });
}

} // namespace

// Runs when the object is made, before the file and the policy are known; tvk_login_run adds what
// depends on them.
static void tvk_login_init(TvkLogin *self) {
    auto &m = self->m;
    tvk_dialog_set_title(&self->parent, lingo_get_string("login", "Login"));
    tvk_dialog_set_policy(&self->parent, TVK_DIALOG_CENTER | TVK_DIALOG_NO_ESCAPE);
    m.combo_user = tvk_dialog_combo_new();
    gtk_widget_set_name(m.combo_user, "user");
    m.entry_passwd = password_entry_new("password");
    m.status_line = tvk_status_line_new();
    GtkWidget *fields = ktl::form({{lingo_get_string("login", "User name"), m.combo_user},
                                   {lingo_get_string("login", "Password"), m.entry_passwd}});
    ktl::set_min_width(fields, 340);
    ktl::pack(self->parent.m.user_area, {ktl::column({fields, m.status_line}, 12)});
    // A complaint is about the input as it was, so it goes when either field changes.
    for (GtkWidget *field : {m.combo_user, m.entry_passwd})
        ktl::connect(field, "changed", self, [self] { say(self, ""); });
    ktl::connect(m.entry_passwd, "activate", self, [self] { log_in(self); });
    // Whoever types before he has looked where the focus is types his password.
    ktl::connect(self, "key-press-event", self, [self, entry = m.entry_passwd](GdkEventKey *key) {
        // Text is what lies above the blank, with no modifier but Shift. So "a" and "A" count,
        // while Return, Tab, the blank and Ctrl+C keep their meaning for the widget that has the
        // focus.
        const bool is_text = gdk_keyval_to_unicode(key->keyval) > ' '
                             && !(key->state & gtk_accelerator_get_default_mod_mask() & ~GDK_SHIFT_MASK);
        if (is_text && gtk_window_get_focus(GTK_WINDOW(self)) != entry) {
            gtk_widget_grab_focus(entry);
            gtk_editable_set_position(GTK_EDITABLE(entry), -1); // not in place of what is there
        }
        // Lets the key go on to its usual handling, which brings it to the entry; true would
        // swallow the first letter.
        return false;
    });
    ktl::set_decorations(GTK_WIDGET(self), GdkWMDecoration(GDK_DECOR_BORDER | GDK_DECOR_TITLE));
}

GType tvk_login_get_type() {
    return ktl::widget_type<TvkLogin, tvk_login_init>(TVK_TYPE_DIALOG, "TvkLogin");
}

int tvk_login_run(GtkWidget *parent, cstr file, unsigned policy) {
    // This reference keeps the object, and m in it, until the result is returned, even when the
    // window is destroyed sooner.
    ktl::ref self(static_cast<TvkLogin *>(g_object_new(tvk_login_get_type(), nullptr)));
    auto &m = self->m;
    m.file = file.str();
    // Read at once, so that the window opens with its users; a missing file is created here, not
    // by the ticks.
    show_users(self.get(), user_file_login_candidates(file));
    m.timer.start(1000, [self = self.get()] {
        follow_file(self);
        return true;
    });
    add_buttons(self.get(), policy);
    return tvk_dialog_run_with_toplevel(&self->parent, parent, true);
}
