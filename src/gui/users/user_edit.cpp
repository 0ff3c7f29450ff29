/*
 * Shows one user in a dialog and gives back the edited record, or none when it was not confirmed.
 * tvk_user_edit_run stores the request in the object, and build then makes the fields that policy
 * and role call for. Ok and Return in an entry both lead to confirm, which lets take_input test
 * the fields and form the new record. A problem is shown in the status line and the dialog stays
 * open; otherwise the record replaces the old one and the dialog quits. The user file is not
 * touched here, that is left to the caller.
 */
#include "gui/users/user_edit.h"

#include "base/core/ascii.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_status_line.h"

struct TvkUserEdit {
    TvkDialog parent;
    struct {
        unsigned policy;
        bool by_supervisor;
        user_t user; // as it was, until OK is taken
        std::function<const char *(const user_t &)> problem;
        GtkWidget *entry_user, *check_enabled, *combo_mode, *status_line;
        GtkWidget *entry_passwd0, *entry_passwd1,
            *entry_passwd2; // old, new, and once more; null when not asked
    } m;
};

// There is no init function, because the fields depend on a policy that is known only after the
// object has been made.
GType tvk_user_edit_get_type() {
    return ktl::widget_type<TvkUserEdit>(TVK_TYPE_DIALOG, "TvkUserEdit");
}

namespace {

// Counted in bytes after trimming, so a single "ä" in UTF-8 already makes two.
constexpr std::size_t min_user = 2;

// A field that is not asked for is null and reads as empty text.
std::string text_of(GtkWidget *entry) {
    return entry ? gtk_entry_get_text(GTK_ENTRY(entry)) : "";
}

// Returns null when the input has been taken into m.user, else the text that says what is wrong
// with it.
const char *take_input(TvkUserEdit *self) {
    auto &m = self->m;
    // Work goes on in a copy. A refused input leaves m.user untouched, and the old password can
    // still be checked against it after the copy has got a new hash.
    user_t user = m.user;
    if (m.policy == TVK_USER_EDIT_NEW) {
        user.name = tvk_str_trim(text_of(m.entry_user));
        if (user.name.size() < min_user)
            return lingo_get_string("user-edit", "User name too short");
    }
    // The retyped field exists only together with the first one, so both can be read here.
    if (m.entry_passwd2) {
        const std::string password = text_of(m.entry_passwd1);
        if (const char *problem = user_password_problem(password, text_of(m.entry_passwd2)))
            return problem;
        // Two blank fields are no error: they keep the password that the record came with.
        if (!password.empty())
            user.passwd = user_password_hash(password);
    }
    // Group and switch are read for a supervisor alone. Others must prove the password instead: in
    // the old-password field when there is one, else in the single password field that
    // TVK_USER_EDIT_USER shows them.
    if (m.by_supervisor) {
        user.mode = mask_t(tvk_dialog_combo_get_id(m.combo_mode));
        user.enabled = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(m.check_enabled));
    } else if (!user_password_matches(m.user, text_of(m.entry_passwd0 ? m.entry_passwd0 : m.entry_passwd1))) {
        return lingo_get_string("user-edit", "Password dosn't match");
    }
    // Asked last, so that the caller judges the very record he would get back.
    if (const char *problem = m.problem(user))
        return problem;
    m.user = user;
    return nullptr;
}

void confirm(TvkUserEdit *self) {
    if (const char *problem = take_input(self))
        tvk_status_line_set_text(TVK_STATUS_LINE(self->m.status_line), STATUS_LINE_ERROR, problem);
    else
        tvk_dialog_quit(&self->parent, TVK_DIALOG_OK);
}

void make_fields(TvkUserEdit *self) {
    auto &m = self->m;
    m.entry_user = gtk_entry_new();
    gtk_widget_set_name(m.entry_user, "user");
    gtk_entry_set_text(GTK_ENTRY(m.entry_user), ktl::valid_utf8(m.user.name).c_str());
    gtk_widget_set_sensitive(m.entry_user, m.policy == TVK_USER_EDIT_NEW);

    // The protected entry needs both the exact supervisor mode and the name, in whatever case:
    // "SuperVisor", as user_file.cpp creates it, counts too.
    const bool is_protected =
        m.user.mode == USER_SUPERVISOR && ktl::equal_ignoring_case(m.user.name, "Supervisor");
    m.check_enabled = gtk_check_button_new_with_label(lingo_get_string("user-edit", "Enable user"));
    // The protected user is shown as enabled even if the file says otherwise, and a supervisor's
    // Ok then returns him enabled.
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(m.check_enabled), m.user.enabled || is_protected);
    gtk_widget_set_sensitive(m.check_enabled, m.by_supervisor && !is_protected);

    m.combo_mode = tvk_dialog_combo_new();
    gtk_widget_set_name(m.combo_mode, "group");
    // The id of a row is the mode itself, which is why take_input can use it without a table.
    for (mask_t mode : {USER_SUPERVISOR, USER_OFFICER, USER_OPERATOR})
        tvk_dialog_combo_add_entry(m.combo_mode, user_group_text(mode), nullptr, nullptr, int(mode));
    // Not the first one for a group that it does not know.
    tvk_dialog_combo_set_entry_by_id(
        m.combo_mode, m.user.mode == USER_SUPERVISOR || m.user.mode == USER_OFFICER ? int(m.user.mode)
                                                                                    : int(USER_OPERATOR));
    gtk_widget_set_sensitive(m.combo_mode, m.by_supervisor);

    // A new user gets the password and its repetition. A supervisor who edits sees no password
    // field, and another user sees one. For a password change a supervisor gets two fields, and
    // another user gets three, with the old password first.
    if (m.policy == TVK_USER_EDIT_PASSWD && !m.by_supervisor)
        m.entry_passwd0 = password_entry_new("old-password");
    if (m.policy != TVK_USER_EDIT_USER || !m.by_supervisor)
        m.entry_passwd1 = password_entry_new("password");
    if (m.policy != TVK_USER_EDIT_USER)
        m.entry_passwd2 = password_entry_new("retyped-password");
    m.status_line = tvk_status_line_new();
}

void build(TvkUserEdit *self) {
    auto &m = self->m;
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, m.policy == TVK_USER_EDIT_NEW ? lingo_get_string("user-edit", "New User")
                                 : m.policy == TVK_USER_EDIT_USER
                                     ? lingo_get_string("user-edit", "Edit User")
                                     : lingo_get_string("user-edit", "Changed Password"));
    // Has to come first: the form, the focus and the handlers below use the widgets it makes, or
    // find null for those not asked for.
    make_fields(self);
    GtkWidget *fields = ktl::form({{lingo_get_string("user-edit", "User"), m.entry_user},
                                   {"", m.check_enabled},
                                   {lingo_get_string("user-edit", "Group"), m.combo_mode},
                                   {lingo_get_string("user-edit", "Old password"), m.entry_passwd0},
                                   {lingo_get_string("user-edit", "Password"), m.entry_passwd1},
                                   {lingo_get_string("user-edit", "Retype password"), m.entry_passwd2}});
    ktl::set_min_width(fields, 380);
    ktl::pack(dialog->m.user_area, {ktl::column({fields, m.status_line}, 12)});

    // Connected after make_fields has filled in the values, so that the filling itself does not
    // count as a change by the user.
    for (GtkWidget *field :
         {m.entry_user, m.check_enabled, m.combo_mode, m.entry_passwd0, m.entry_passwd1, m.entry_passwd2}) {
        if (!field)
            continue;
        // A check button tells of its change by "toggled"; the combo and the entries do so by
        // "changed".
        ktl::connect(field, field == m.check_enabled ? "toggled" : "changed", self, [self] {
            tvk_dialog_set_changed(&self->parent, true);
            tvk_status_line_set_text(TVK_STATUS_LINE(self->m.status_line), STATUS_LINE_NONE, "");
        });
        if (GTK_IS_ENTRY(field))
            ktl::connect(field, "activate", self, [self] { confirm(self); });
    }
    if (m.policy == TVK_USER_EDIT_PASSWD) // a blank typed on the switch would disable the user
        ktl::connect(self, "show", self,
                     [&m] { gtk_widget_grab_focus(m.entry_passwd0 ? m.entry_passwd0 : m.entry_passwd1); });
    tvk_dialog_add_default_button(dialog, lingo_get_string("common", "_Ok"), lingo_get_string("common", "Ok"),
                                  [self] { confirm(self); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"),
                          lingo_get_string("common", "Close this window"),
                          [dialog] { tvk_dialog_cancel(dialog); });
}

} // namespace

std::optional<user_t> tvk_user_edit_run(GtkWidget *parent, unsigned policy, const user_t &user,
                                        bool by_supervisor,
                                        const std::function<const char *(const user_t &)> &problem) {
    // Holds the object beyond the run of the dialog, since the result is read from it afterwards.
    ktl::ref self(static_cast<TvkUserEdit *>(g_object_new(tvk_user_edit_get_type(), nullptr)));
    // The members not named here become null, and make_fields relies on that for the password
    // entries it leaves out.
    self->m = {policy, by_supervisor, user, problem};
    build(self.get());
    // Any other end than Ok counts as cancelled, whatever was typed.
    if (tvk_dialog_run_with_toplevel(&self->parent, parent, true) != TVK_DIALOG_OK)
        return std::nullopt;
    return self->m.user;
}

// An unknown mode reads as Operator, which matches the row that make_fields chooses for it.
const char *user_group_text(mask_t mode) {
    return mode == USER_SUPERVISOR ? lingo_get_string("common", "Supervisor")
           : mode == USER_OFFICER  ? lingo_get_string("common", "Officer")
                                   : lingo_get_string("common", "Operator");
}

GtkWidget *password_entry_new(const char *name) {
    GtkWidget *entry = gtk_entry_new();
    gtk_widget_set_name(entry, name);
    // The values pass through a variable argument list without conversion: "invisible-char" is
    // read as a guint, and the null pointer ends the list.
    g_object_set(entry, "visibility", FALSE, "invisible-char", guint('*'), nullptr);
    return entry;
}
