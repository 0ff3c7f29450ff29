#include "gui/users/login.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/modes.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"
#include "gui/users/user_edit.h"

struct TvkLogin {
    TvkDialog parent;
    struct {
        std::vector<user_t> users; // a row's id is its place here
        GtkWidget *combo_user, *entry_passwd, *status_line;
    } m;
};
struct TvkLoginClass {
    TvkDialogClass parent;
};
G_DEFINE_TYPE(TvkLogin, tvk_login, TVK_TYPE_DIALOG)

namespace {

void say(TvkLogin *self, cstr problem) {
    tvk_status_line_set_text(TVK_STATUS_LINE(self->m.status_line),
                             problem.empty() ? STATUS_LINE_NONE : STATUS_LINE_ERROR, problem);
}

void log_in(TvkLogin *self) {
    auto &m = self->m;
    const int row = tvk_dialog_combo_get_id(m.combo_user);
    if (row < 0) {
        LogPrint(1, "tvk_login_ok_cb: System Error can't get handle\n");
        return say(self, lingo_get_string("login", "The user list has nobody who may log in"));
    }
    const user_t &user = m.users[row];
    if (!user_password_matches(user, gtk_entry_get_text(GTK_ENTRY(m.entry_passwd)))) {
        LogPrint(1, "tvk_login_ok_cb: Password dosn't match\n");
        gtk_widget_grab_focus(m.entry_passwd);
        return say(self, lingo_get_string("login", "Password dosn't match"));
    }
    modes_set_mode(user.mode);
    modes_set_user(user.name);
    LogPrint(1, "tvk_login_ok_cb(%d): user >%s< mode = %u\n", user.passwd.empty() ? 3 : 2, user.name.c_str(),
             user.mode);
    tvk_dialog_quit(&self->parent, TVK_LOGIN_OK);
}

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
                if (tvk_yes_no(GTK_WIDGET(dialog), lingo_get_string("common", "Exit Y/N ?")))
                    tvk_dialog_quit(dialog, TVK_LOGIN_EXIT);
            });
}

} // namespace

static void tvk_login_class_init(TvkLoginClass *klass) {
    ktl::class_state<TvkLogin>(klass);
}

static void tvk_login_init(TvkLogin *self) {
    ktl::init_state(self);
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
    for (GtkWidget *field : {m.combo_user, m.entry_passwd})
        ktl::connect(field, "changed", self, [self] { say(self, ""); });
    ktl::connect(m.entry_passwd, "activate", self, [self] { log_in(self); });
    ktl::set_decorations(GTK_WIDGET(self), GdkWMDecoration(GDK_DECOR_BORDER | GDK_DECOR_TITLE));
}

int tvk_login_run(GtkWidget *parent, cstr file, unsigned policy) {
    ktl::ref self(static_cast<TvkLogin *>(g_object_new(tvk_login_get_type(), nullptr)));
    auto &m = self->m;
    m.users = user_file_login_candidates(file);
    for (std::size_t row = 0; row < m.users.size(); row++)
        tvk_dialog_combo_add_entry(m.combo_user, ktl::valid_utf8(m.users[row].name), nullptr, nullptr,
                                   int(row));
    tvk_dialog_combo_set_entry_by_id(m.combo_user, 0);
    add_buttons(self.get(), policy);
    return tvk_dialog_run_with_toplevel(&self->parent, parent, true);
}
