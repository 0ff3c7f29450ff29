/*
 * Runs two dialogs over configuration files that others may write at the same time: one with a
 * page of users and a page of rights, one with the rights alone. Each page has its own
 * edited_file, which holds the file twice, as it was read and as it was changed here. Edits go
 * into the second copy, and the list is filled from it. Save puts the difference between the two
 * into a newly read copy, so that what others did stays, and afterwards names what could not be
 * brought together. A page must be created before it is used or saved.
 */
#include "gui/users/user_management.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/list_view.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/users/user_edit.h"

#include <algorithm>
#include <set>

namespace {

// A file that others may change while this window shows it. A save brings only what was changed here into
// what is there by then.
class edited_file {
public:
    // Does so, and gives the names of what somebody else has changed since it was as `before`.
    using merge = std::set<std::string>(ktl_cfg_t &now, ktl_cfg_t &before, ktl_cfg_t &changed);

    // When it cannot be read whole or may not be changed, it is empty after a message, and so is its page.
    void open(TvkDialog *dialog, cstr src, cstr dst) {
        dialog_ = dialog;
        path_ = dst.str();
        // The lambda keeps its own copies of both names, because the file is opened anew for each
        // read and each save. Without a `src`, as in tvk_modes_dialog_run(), the file is opened as
        // it is and nothing is merged in.
        open_ = [src = src.optional(), path = path_](int mode) {
            return src ? ktl_cfg_new_merge_files_if_new(src, path, mode) : ktl_cfg_new(path, mode);
        };
        read();
        if (shown_ && !shown_->error)
            return;
        shown_ = nullptr;
        LogPrint(1, "tvk_user_list_set_file: ERROR open >%s<\n", path_.c_str());
        tvk_error_box(dialog_,
                      lingo_get_string("user-list", "The file could not be opened:") + ("\n" + path_));
    }

    explicit operator bool() const { return bool(shown_); }
    ktl_cfg_t &shown() const { return *shown_; }

    // False after a message. `problem` tells the operator why the file must not become like this, if
    // anything. `fill` shows what it says now.
    bool save(merge *merge_changes, const std::function<void()> &fill,
              const std::function<const char *(ktl_cfg_t &file)> &problem = {}) {
        // True, because there is nothing to save: a page without a file must not keep the dialog
        // marked as changed when the other page was saved.
        if (!shown_)
            return true;
        const char *refusal = nullptr;
        std::set<std::string> left_out;
        std::shared_ptr<ktl_cfg_t> fresh;
        // The callback reads the file again in the mode it is given and merges into that copy, not
        // into shown_. So the edits are still in the window if the save fails.
        const int error = ktl::update_shared_cfg([&](int mode) {
            fresh = open_(mode);
            if (!fresh->error)
                left_out = merge_changes(*fresh, *before_, *shown_);
            // Asked after the merge, because only the result counts: two changes that are fine
            // alone can together leave a file that must not be.
            refusal = problem && !fresh->error ? problem(*fresh) : nullptr;
            // On a refusal the merged copy is not handed over; the file as it stands, opened
            // again, goes in its place.
            return refusal ? open_(0) : fresh;
        });
        if (refusal)
            tvk_error_box(dialog_, refusal);
        else if (error)
            tvk_error_box(dialog_,
                          lingo_get_string("user-list", "The file could not be saved:") + ("\n" + path_));
        // before_ and shown_ are not read again here, so the next Save finds the same differences
        // and tries them once more.
        if (refusal || error)
            return false;
        fresh = nullptr; // with its lock
        // The baseline has to move as well. With the old before_, the next Save would take the
        // changes just saved for new ones and hold them against what somebody else has done since.
        read();
        fill();
        if (!left_out.empty())
            ktl::tell_changed_meanwhile(dialog_, {left_out.begin(), left_out.end()});
        return true;
    }

private:
    // Two separate objects of the same file. Edits go into shown_ alone and are found by comparing
    // it with before_; with one object for both, there would be no difference to save.
    void read() {
        before_ = open_(0);
        shown_ = open_(0);
    }

    TvkDialog *dialog_ = nullptr;
    std::string path_;
    std::function<std::shared_ptr<ktl_cfg_t>(int mode)> open_;
    std::shared_ptr<ktl_cfg_t> before_, shown_;
};

// A row for each function, with a check box for each group.
class rights_page {
public:
    // The callbacks of the list hold `this`, so the page must neither move nor go away while the
    // dialog can still call them.
    GtkWidget *create(TvkDialog *dialog, cstr src, cstr dst) {
        file.open(dialog, src, dst);
        GtkWidget *table = list_.create(dialog, COLUMNS), *help = ktl::label("", "dim");
        gtk_label_set_ellipsize(GTK_LABEL(help), PANGO_ELLIPSIZE_END);
        list_.add_text_column(lingo_get_string("modes-list", "Function"), LABEL);
        const char *titles[] = {lingo_get_string("common", "Supervisior"),
                                lingo_get_string("common", "Officer"),
                                lingo_get_string("common", "Operator")};
        for (int bit = 0; bit < 3; bit++)
            list_.add_flag_column(titles[bit], FIRST_GROUP + bit,
                                  [this, dialog, bit](ktl::list_view::row at) { toggled(dialog, at, bit); });
        list_.on_selection([this, help] {
            auto at = list_.first_selected();
            gtk_label_set_text(GTK_LABEL(help), at ? ktl::valid_utf8(list_.text(*at, HELP)).c_str() : "");
        });
        fill();
        gtk_widget_set_size_request(table, 620, 340);
        return ktl::column({ktl::grow(table), help});
    }

    bool save() {
        return file.save(merge_rights, [this] { fill(); });
    }

private:
    // NAME and HELP are kept in the row without a column on the screen: toggled() finds the right
    // by NAME, and the line under the table shows HELP. The groups follow in the order of their
    // mask bits, so bit 2 is column 3 + 2 = 5.
    enum { LABEL, NAME, HELP, FIRST_GROUP, COLUMNS = FIRST_GROUP + 3 };

    static ktl_cfg_handle_t right_in(ktl_cfg_t &rights, cstr name) {
        return ktl_cfg_search_child(ktl_cfg_search_item(&rights.item, "UserMode"), name);
    }

    // Carries over single bits, so that two people can change different groups of one right. With
    // mask 1 before and 3 here, `toggled` is 2; if the file says 5 by now, the result is (5 & ~2)
    // | (3 & 2) = 7, and the other one's 4 stays. Rights that only the file has by now are not
    // visited.
    static std::set<std::string> merge_rights(ktl_cfg_t &now, ktl_cfg_t &before, ktl_cfg_t &changed) {
        std::set<std::string> left_out;
        ktl_cfg_group_foreach(&changed.item, "UserMode", [&](ktl_cfg_handle_t right) {
            const std::uint32_t toggled = ktl_cfg_id_get_uint(right, "mask", 1)
                                          ^ ktl_cfg_id_get_uint(right_in(before, right->id), "mask", 1);
            ktl_cfg_handle_t there = right_in(now, right->id);
            // A right that is gone from the file is not made again, and it is reported only if it
            // was changed here. One that is there without a mask gets one even when nothing was
            // changed: with `toggled` 0, that is the 1 it was read as.
            if (toggled && !there)
                left_out.insert(right->id);
            else if (toggled || (there && !ktl_cfg_search_item(there, "mask"))) // without one, all have it
                ktl_cfg_id_set_uint(there, "mask",
                                    (ktl_cfg_id_get_uint(there, "mask", 1) & ~toggled)
                                        | (ktl_cfg_id_get_uint(right, "mask", 1) & toggled));
        });
        return left_out;
    }

    void fill() {
        list_.clear();
        if (file)
            ktl_cfg_group_foreach(&file.shown().item, "UserMode",
                                  [this](ktl_cfg_handle_t right) { append(right); });
    }

    void append(ktl_cfg_handle_t right) {
        // An empty text is not looked up in the translations but stays empty, so that the id can
        // step in for a missing label below.
        auto text = [&](const char *item) {
            std::string english = ktl_cfg_id_get_str(right, item, "");
            return english.empty() ? english : std::string(lingo_get_string("modes-list", english.c_str()));
        };
        const std::string label = text("label");
        auto at = list_.append(
            {{LABEL, label.empty() ? right->id : label}, {NAME, right->id}, {HELP, text("help")}});
        // The shift binds tighter than the `&`: mask 5 sets the boxes 0 and 2. A right without a
        // mask reads as 1 and shows the first box alone.
        for (int bit = 0; bit < 3; bit++)
            list_.set_flag(at, FIRST_GROUP + bit, ktl_cfg_id_get_uint(right, "mask", 1) >> bit & 1);
    }

    // In the supervisor's column the flag is flipped once more and the mask stays as it is.
    // Elsewhere one bit of the shown copy flips: mask 1 and bit 2 give 1 ^ 4 = 5. A second click
    // brings the old mask back, and the merge then finds nothing to carry over.
    void toggled(TvkDialog *dialog, ktl::list_view::row at, int bit) {
        if (bit == MODES_STORAGE_SUPERVISOR) // only shown
            return list_.set_flag(at, FIRST_GROUP + bit, !list_.flag(at, FIRST_GROUP + bit));
        ktl_cfg_handle_t right = right_in(file.shown(), list_.text(at, NAME));
        ktl_cfg_id_set_uint(right, "mask", ktl_cfg_id_get_uint(right, "mask", 1) ^ 1U << bit);
        tvk_dialog_set_changed(dialog, true);
    }

    edited_file file;
    ktl::list_view list_;
};

// The users, and the switch that makes them log in.
class users_page {
public:
    GtkWidget *create(TvkDialog *dialog, cstr src, cstr dst) {
        dialog_ = dialog;
        file.open(dialog, src, dst);
        // As it is now: switching the checks on must not take the dialog from the one who does it.
        by_supervisor_ = !modes_check_enabled() || modes_is_supervisor();
        GtkWidget *table = list.create(dialog, COLUMNS);
        list.add_text_column(lingo_get_string("user-list", "User name"), NAME);
        list.add_text_column(lingo_get_string("user-list", "Group"), GROUP);
        list.add_text_column(lingo_get_string("user-list", "Status"), STATUS);
        list.on_activation([this] { edit(TVK_USER_EDIT_USER); });
        check_enable_ =
            gtk_check_button_new_with_label(lingo_get_string("user-list", "Enable User Management"));
        gtk_widget_set_sensitive(check_enable_, bool(file) && by_supervisor_);
        ktl::connect(check_enable_, "toggled", dialog, [this] { switch_management(); });
        fill();
        return ktl::column({ktl::label(lingo_get_string("user-list", "User list"), "heading"),
                            ktl::grow(table), check_enable_});
    }

    // add_user_buttons() does not look at who is working here, so the New button may be pressed by
    // anybody and the check has to be made here.
    void add() {
        if (file && by_supervisor_)
            run_editor(TVK_USER_EDIT_NEW, {});
    }

    void edit(unsigned policy) {
        if (std::optional<user_t> user = selected())
            run_editor(policy, *user);
    }

    void remove() {
        const std::optional<user_t> user = selected();
        if (!user || !by_supervisor_)
            return;
        // For the question whether a supervisor is left, a disabled user is as good as a removed
        // one, so lock_out() can answer it for both. It comes before the confirmation, so that
        // nobody agrees to a deletion that is then refused.
        if (const char *problem = lock_out({.name = user->name, .enabled = 0}))
            return tvk_error_box(dialog_, problem);
        constexpr int yes = 5, no = 6;
        const std::string word = lingo_get_string("common", "Delete");
        if (tvk_status_ask(GTK_WIDGET(dialog_), tvk_status_get_icon(TVK_STATUS_QUESTION),
                           word + " " + ktl::valid_utf8(user->name),
                           {{word, yes}, {lingo_get_string("common", "Cancel"), no}}, no)
            != yes)
            return;
        change(user, std::nullopt);
    }

    // Somebody else may have taken away the supervisor that this window counted on.
    bool save() {
        return file.save(
            merge_users, [this] { fill(); },
            [](ktl_cfg_t &users) {
                // Reading also adds to the merged copy what its users lack, so it has an effect
                // even while the management is off. With the management off, a file without a
                // supervisor may be saved.
                const bool can_manage = has_enabled_supervisor(users_in(users));
                return can_manage || !is_on(users) ? nullptr : needs_supervisor();
            });
    }

    ktl::list_view list;

private:
    enum { NAME, GROUP, STATUS, COLUMNS };

    // A user whose entry does not say so counts as disabled here, unlike in a plain user_t. All
    // copies are read by this one rule, so that a missing entry does not look like a change.
    static std::vector<user_t> users_in(ktl_cfg_t &file) { return user_file_read(file, {.enabled = 0}); }
    static int is_on(ktl_cfg_t &file) { return ktl_cfg_id_get_int(&file.item, "UserList.enable", 0); }

    // Goes by name, each user as a whole. A name that only `before` has was deleted here, one that
    // only `changed` has is new, and one that differs was edited. Users who are the same in both
    // are not touched, so what others did to them stays.
    static std::set<std::string> merge_users(ktl_cfg_t &now, ktl_cfg_t &before, ktl_cfg_t &changed) {
        std::set<std::string> left_out;
        auto find = [](const std::vector<user_t> &users, const user_t &user) {
            auto found = std::ranges::find(users, user.name, &user_t::name);
            return found == users.end() ? std::nullopt : std::optional(*found);
        };
        const std::vector<user_t> old_users = users_in(before), new_users = users_in(changed);
        auto merge_user = [&](const user_t &user) {
            const auto shown = find(old_users, user), typed = find(new_users, user);
            if (shown != typed && !user_file_change(now, shown, typed))
                left_out.insert(user.name);
        };
        for (const user_t &user : old_users)
            merge_user(user);
        // The names done above are skipped: a second time, they would be held against a file that
        // already has their change in it.
        for (const user_t &user : new_users)
            if (!find(old_users, user))
                merge_user(user);
        // Written only when the switch was turned here, so that a turn made by somebody else
        // outlives this save.
        if (is_on(changed) != is_on(before))
            ktl_cfg_id_set_int(&now.item, "UserList.enable", is_on(changed));
        return left_out;
    }

    std::vector<user_t> users() const { return file ? users_in(file.shown()) : std::vector<user_t>(); }
    bool is_managed() const { return file && is_on(file.shown()); }

    // The rows hold texts only, so the name leads back to the user in the shown copy. The result
    // is a copy, since users() builds a new vector for each call. It is empty without a selection
    // or without an open file.
    std::optional<user_t> selected() const {
        if (auto at = list.first_selected())
            for (const user_t &user : users())
                if (user.name == list.text(*at, NAME))
                    return user;
        return std::nullopt;
    }

    void fill() {
        list.clear();
        for (const user_t &user : users())
            list.append({{NAME, user.name},
                         {GROUP, user_group_text(user.mode)},
                         {STATUS, user.enabled ? lingo_get_string("common", "Enabled")
                                               : lingo_get_string("common", "Disbled")}});
        // When this changes the button, it emits "toggled" and so runs switch_management(), which
        // returns at once because the button then agrees with the file.
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(check_enable_), is_managed());
    }

    // `shown` is empty for a new user and `changed` for a deleted one. When both are equal, as
    // after an editor left with everything as it was, the dialog is not marked as changed.
    void change(const std::optional<user_t> &shown, const std::optional<user_t> &changed) {
        if (shown == changed)
            return;
        user_file_change(file.shown(), shown, changed);
        tvk_dialog_set_changed(dialog_, true);
        fill();
    }

    static const char *needs_supervisor() {
        return lingo_get_string("user-list", "User management needs an enabled supervisor");
    }

    // Why a user must not become like this.
    const char *lock_out(const user_t &changed) const {
        // Plays the change through on a copy of the list. It is refused only if it takes away the
        // last enabled supervisor while the management is on. Where there was none before, changes
        // go through, so that the list can still be put right. A new name replaces nobody and is
        // not refused here.
        std::vector<user_t> after = users();
        std::ranges::replace_if(
            after, [&](const user_t &user) { return user.name == changed.name; }, changed);
        return is_managed() && has_enabled_supervisor(users()) && !has_enabled_supervisor(after)
                   ? needs_supervisor()
                   : nullptr;
    }

    void run_editor(unsigned policy, const user_t &user) {
        auto problem = [this, policy](const user_t &typed) {
            // Makes the group if the file has none yet, so that there is something to search for
            // the name.
            bool is_taken =
                policy == TVK_USER_EDIT_NEW
                && ktl_cfg_search_child(ktl_cfg_get_add_group(&file.shown().item, "UserList"), typed.name);
            return is_taken ? lingo_get_string("user-edit", "This name is taken") : lock_out(typed);
        };
        if (auto edited = tvk_user_edit_run(GTK_WIDGET(dialog_), policy, user, by_supervisor_, problem)) {
            change(policy == TVK_USER_EDIT_NEW ? std::nullopt : std::optional(user), edited);
            // change() may have filled the list anew, so the row is looked up by name instead of
            // being remembered.
            if (auto at = list.find(NAME, edited->name))
                list.select(*at);
        }
    }

    void switch_management() {
        const bool on = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(check_enable_));
        if (on == is_managed())
            return;
        // Setting the button back runs this method a second time. That call ends at the comparison
        // above, because the file still says off, and only then does the message appear.
        if (on && !has_enabled_supervisor(users())) {
            gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(check_enable_), FALSE);
            return tvk_error_box(dialog_, needs_supervisor());
        }
        ktl_cfg_id_set_int(&file.shown().item, "UserList.enable", on);
        modes_set_enable_modes(on);
        LogPrint(1, "enable_user_list_toggled_cb: enable=%d\n", on);
        tvk_dialog_set_changed(dialog_, true);
    }

    edited_file file;
    TvkDialog *dialog_ = nullptr;
    GtkWidget *check_enable_ = nullptr;
    bool by_supervisor_ = false;
};

// Its place on the screen is kept under the name of its class.
ktl::ref<TvkDialog> new_dialog(const char *type_name, cstr title) {
    // GObject takes a type name only once in a process, so a second opening must find the type of
    // the first. The type adds nothing to TvkDialog, which is why it has the sizes of its parent.
    GType type = g_type_from_name(type_name);
    if (!type)
        type = g_type_register_static_simple(TVK_TYPE_DIALOG, type_name, sizeof(TvkDialogClass), nullptr,
                                             sizeof(TvkDialog), nullptr, GTypeFlags(0));
    ktl::ref dialog(TVK_DIALOG(g_object_new(type, nullptr)));
    tvk_dialog_set_title(dialog.get(), title);
    tvk_dialog_set_policy(dialog.get(), TVK_DIALOG_ASK_ON_DELETE);
    gtk_window_set_resizable(GTK_WINDOW(dialog.get()), TRUE);
    return dialog;
}

void add_user_buttons(TvkDialog *dialog, GtkWidget *notebook, users_page &users) {
    const struct {
        const char *label, *tooltip, *in_menu;
        std::function<void()> action;
        bool needs_user = true;
    } actions[] = {
        {lingo_get_string("user-list", "_New"), lingo_get_string("user-list", "Create a new user"),
         lingo_get_string("user-list", "Add user"), [&users] { users.add(); }, false},
        {lingo_get_string("user-list", "_Passwd"), lingo_get_string("user-list", "Change password"),
         lingo_get_string("user-list", "Change passwd"), [&users] { users.edit(TVK_USER_EDIT_PASSWD); }},
        {lingo_get_string("user-list", "_Edit"), lingo_get_string("user-list", "Edit user settings"),
         lingo_get_string("user-list", "Edit user"), [&users] { users.edit(TVK_USER_EDIT_USER); }},
        {lingo_get_string("user-list", "_Delete"), lingo_get_string("user-list", "Delete user"),
         lingo_get_string("user-list", "Delete user"), [&users] { users.remove(); }},
    };
    std::vector<ktl::list_view::menu_item> menu;
    for (const auto &[label, tooltip, in_menu, action, needs_user] : actions) {
        GtkWidget *button = tvk_dialog_add_button(dialog, nullptr, label, tooltip, action);
        // `actions` is gone when this function returns, so the flag is copied. `users` is held by
        // reference and has to outlive the dialog.
        auto follow = [button, &users, needs_user = needs_user](int page) {
            gtk_widget_set_sensitive(button, page == 0 && (!needs_user || users.list.first_selected()));
        };
        follow(0);
        // The page is taken from the signal, because gtk_notebook_get_current_page() still gives
        // the page being left while it is emitted.
        ktl::connect(notebook, "switch-page", dialog, [follow](gpointer, guint page) { follow(int(page)); });
        users.list.on_selection(
            [follow, notebook] { follow(gtk_notebook_get_current_page(GTK_NOTEBOOK(notebook))); });
        menu.push_back({in_menu, button, action});
    }
    users.list.set_menu(std::move(menu));
}

} // namespace

void tvk_user_list_dialog_run(GtkWidget *parent) {
    // Both pages are declared before the dialog and so destroyed after `held`, since the callbacks
    // of its widgets point at them.
    users_page users;
    rights_page rights;
    const ktl::ref<TvkDialog> held =
        new_dialog("TvkUserListDialog", lingo_get_string("user-list", "User management"));
    TvkDialog *dialog = held.get();
    GtkWidget *notebook = gtk_notebook_new();
    g_object_set(notebook, "homogeneous", TRUE, "scrollable", TRUE, nullptr);
    auto add_page = [notebook](GtkWidget *page, const char *title) {
        gtk_notebook_append_page(GTK_NOTEBOOK(notebook), ktl::padded(page, 12, 12), gtk_label_new(title));
    };
    // Must be added first: add_user_buttons() takes page 0 for the users.
    add_page(users.create(dialog, KTL_ENV->file_src_user_list, KTL_ENV->file_dst_user_list),
             lingo_get_string("user-list", "User"));
    add_page(rights.create(dialog, KTL_ENV->file_src_modes_list, KTL_ENV->file_dst_modes_list),
             lingo_get_string("user-list", "Groups"));
    ktl::pack(dialog->m.user_area, {ktl::grow(notebook)});

    add_user_buttons(dialog, notebook, users);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("user-list", "S_ave"),
                          lingo_get_string("user-list", "Save changes"), [&] {
                              // Kept in a variable so that users.save() runs even if this one
                              // fails. The dialog stays marked as changed until both have
                              // succeeded.
                              const bool rights_saved = rights.save(); // the users do not depend on it
                              if (users.save() && rights_saved)
                                  tvk_dialog_set_changed(dialog, false);
                          });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("user-list", "C_lose"),
                          lingo_get_string("user-list", "Close this window"),
                          [dialog] { tvk_dialog_cancel(dialog); });
    tvk_dialog_run_with_toplevel(dialog, parent, true);
    // Runs however the window was closed. The switch may have called modes_set_enable_modes()
    // without a Save, and that must not last longer than the dialog.
    modes_reinit();
}

int tvk_modes_dialog_run(GtkWidget *parent, cstr file) {
    rights_page rights;
    const ktl::ref<TvkDialog> held =
        new_dialog("TvkModesDialog", lingo_get_string("dialog-template", "Dialog Template"));
    TvkDialog *dialog = held.get();
    ktl::pack(dialog->m.user_area, {ktl::grow(rights.create(dialog, nullptr, file))});
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("dialog-template", "_Save"),
                          lingo_get_string("dialog-template", "Ok"), [&] {
                              // When the save fails, the dialog stays open with the edits in it.
                              if (rights.save())
                                  tvk_dialog_quit(dialog, TVK_DIALOG_OK);
                          });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("dialog-template", "_Cancel"),
                          lingo_get_string("dialog-template", "Close this window"),
                          [dialog] { tvk_dialog_cancel(dialog); });
    return tvk_dialog_run_with_toplevel(dialog, parent, true);
}
