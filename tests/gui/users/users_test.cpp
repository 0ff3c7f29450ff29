/*
 * Works the dialogs for users, rights and login as a person would and checks what reaches the list
 * files. A test usually writes a user list with manage(), arranges handlers with when_shown and
 * then sends a signal or calls a function that runs the dialog. That call blocks, so handlers run
 * inside it, often nested, and must be arranged before the click that opens their window. Many
 * tests change the same files while a dialog is open, as a colleague would, so that a save has to
 * merge three states: the one read, the one edited and the one now on disk.
 */
#include "common/global_prop.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/register.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"
#include "gui/users/login.h"
#include "gui/users/user_commands.h"
#include "gui/users/user_edit.h"
#include "gui/users/user_management.h"
#include "test-gui/gui_test.h"

#include <filesystem>

using namespace ktl::test;

namespace {

// Replaces the whole text of the field without key presses, so it works whatever has the focus.
void type(GtkWidget *dialog, cstr field, cstr text) {
    gtk_entry_set_text(GTK_ENTRY(find(dialog, field)), text.c_str());
}

// Only arranges the closing of the next box of that name; the box must still be caused afterwards.
// A given string has to live until then, and it is filled before the box and its labels are gone.
void confirm_box(std::string *text = nullptr, const char *name = "TvkMsg") {
    when_shown(name, [text](GtkWidget *box) {
        if (text)
            *text = visible_texts(box);
        close_window(box);
    });
}

// Fills in the editor that "New" opens. The click is the last step because the editor runs inside
// it. The mode serves directly as the id of the entry in the group box.
void add_user(GtkWidget *list, const char *name, mask_t mode, const char *password) {
    when_shown("TvkUserEdit", [=](GtkWidget *editor) {
        type(editor, "user", name);
        tvk_dialog_combo_set_entry_by_id(find(editor, "group"), int(mode));
        type(editor, "password", password);
        type(editor, "retyped-password", password);
        keep_screenshot(editor, "user-edit");
        click(editor, "Ok");
    });
    click(list, "New");
}

// The row is a tree path counted from 0, so "1" is the second user. Setting the cursor also
// selects the row, which is what the buttons act on.
void select_row(GtkWidget *dialog, const char *row) {
    GtkTreePath *path = gtk_tree_path_new_from_string(row);
    gtk_tree_view_set_cursor(GTK_TREE_VIEW(find(dialog, "list")), path, nullptr, FALSE);
    gtk_tree_path_free(path);
}

} // namespace

// Sets up user management with the signals and commands that the dialogs hang on, and takes the
// modes down again afterwards. Exit only ends the main loops here, and a step that the commands
// want run is run at once.
class Users : public gui_test {
protected:
    Users() {
        ktl::register_signals();
        modes_enable_user_management(true);
        modes_reinit();
        ktl::register_user_commands(
            top(), [] { ktl::end_main_loops(); }, [](auto step) { step(); });
    }
    ~Users() {
        modes_deinit();
        modes_enable_user_management(false);
    }
    // Adds the users to the list on disk, switches management on and takes over the group given as
    // logged_in, where 0 stands for nobody. The mode is set last, after modes_reinit. Users
    // already in the file remain, so a test that calls this repeatedly must remove the file first.
    void manage(std::vector<user_t> users, mask_t logged_in) {
        auto list = ktl_cfg_new(file(), 0);
        ktl_cfg_id_set_int(&list->item, "UserList.enable", 1);
        for (const user_t &user : users)
            user_file_put(*list, user);
        ASSERT_EQ(ktl_cfg_write(list.get()), 0);
        modes_reinit();
        modes_set_mode(logged_in);
    }
    static std::string file() { return KTL_ENV->file_dst_user_list; }
    // By a supervisor at another workstation.
    static void elsewhere(const std::function<void(ktl_cfg_t &)> &change) {
        auto list = ktl_cfg_new(file(), 0);
        change(*list);
        ASSERT_EQ(ktl_cfg_write(list.get()), 0);
    }
};

TEST_F(Users, ASupervisorSetsUpAnOperatorWhoMayNotFinalize) {
    std::string refusal;
    confirm_box();
    when_shown("TvkUserListDialog", [&](GtkWidget *dialog) {
        // The list is still empty, so switching management on is refused; the text is kept for the
        // check at the end. It works only after boss has been added.
        confirm_box(&refusal);
        click(dialog, "Enable User Management");
        auto usable = [dialog](const char *button) { return gtk_widget_is_sensitive(find(dialog, button)); };
        // Without a row there is nothing to edit or delete, so only "New" can be used.
        EXPECT_TRUE(usable("New") && !usable("Passwd") && !usable("Edit") && !usable("Delete"));
        add_user(dialog, "boss", USER_SUPERVISOR, "secret");
        add_user(dialog, "j.doe", USER_OPERATOR, "");
        EXPECT_TRUE(usable("Passwd") && usable("Edit") && usable("Delete"));
        click(dialog, "Enable User Management");
        keep_screenshot(dialog, "users");

        GtkNotebook *pages = GTK_NOTEBOOK(find(dialog, "GtkNotebook"));
        gtk_notebook_set_current_page(pages, 1);
        EXPECT_FALSE(gtk_widget_is_sensitive(find(dialog, "New")));
        GtkTreeView *rights = GTK_TREE_VIEW(find(gtk_notebook_get_nth_page(pages, 1), "list"));
        // Column 1 belongs to the supervisors and 3 to the operators. Row "6" holds
        // EnableFinalize, as the checks at the end show: the operator loses it and the supervisor
        // keeps it.
        for (int column : {1, 3}) { // the supervisor's own cannot be changed
            // The list is a copy that must be freed, while its cells stay with the column.
            // Emitting "toggled" with the row does what a click on the check box would.
            g_autoptr(GList) cells =
                gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(gtk_tree_view_get_column(rights, column)));
            g_signal_emit_by_name(cells->data, "toggled", "6");
        }
        keep_screenshot(dialog, "rights");
        click(dialog, "Save");
        click(dialog, "Close");
    });
    when_shown("TvkLogin", [](GtkWidget *login) {
        global_prop.tvk_mode = -1;
        // The first user offered is boss, whose password is missing here. The login stays open,
        // and j.doe, the second entry, gets in with an empty one.
        click(login, "Ok");
        EXPECT_TRUE(find(login, "Password dosn't match"));
        keep_screenshot(login, "login");
        tvk_dialog_combo_set_entry_by_id(find(login, "user"), 1);
        click(login, "Ok");
    });
    ktl_script_signal_send("signal-ktl-user-list");
    EXPECT_NE(refusal.find("needs an enabled supervisor"), refusal.npos);
    EXPECT_EQ(modes_get_user(), "j.doe");
    EXPECT_FALSE(modes_check("EnableFinalize"));
    // The password must not stand in the file in readable form.
    EXPECT_EQ(read_file(file()).find("secret"), std::string::npos);

    when_shown("TvkLogin", [](GtkWidget *login) {
        // boss is offered first again, so the password alone is enough.
        type(login, "password", "secret");
        click(login, "Ok");
    });
    ktl_script_signal_send("signal-ktl-logout");
    EXPECT_TRUE(modes_check("EnableFinalize"));
}

TEST_F(Users, AnOperatorGetsOnlyTheEditorOfHisOwnPassword) {
    manage({{"boss", USER_SUPERVISOR}, {"anna", USER_OPERATOR, 1, user_password_hash("old one")}},
           USER_OPERATOR);
    modes_set_user("anna");
    // Reads the file anew at each call, so each check sees what is on disk at that moment.
    auto users = [] {
        std::map<std::string, user_t> by_name;
        for (const user_t &user : user_file_read(*ktl_cfg_new(file(), 0), {}))
            by_name[user.name] = user;
        return by_name;
    };
    when_shown("TvkUserEdit", [](GtkWidget *editor) {
        EXPECT_FALSE(gtk_widget_is_sensitive(find(editor, "group")));
        type(editor, "old-password", "guessed");
        type(editor, "password", "new one");
        type(editor, "retyped-password", "new one");
        click(editor, "Ok");
        EXPECT_TRUE(find(editor, "Password dosn't match"));
        // The refused try left the editor open with both new passwords still in it, so only the
        // old one is typed again.
        type(editor, "old-password", "old one");

        auto meanwhile = ktl_cfg_new(file(), 0); // by the supervisor, at another workstation
        // The supervisor promotes anna while her editor is open. Her save may bring in only the
        // new password: the group must stay USER_OFFICER, and carl must remain, which makes three
        // users.
        user_file_put(*meanwhile, {"anna", USER_OFFICER});
        user_file_put(*meanwhile, {"carl", USER_OPERATOR});
        ASSERT_EQ(ktl_cfg_write(meanwhile.get()), 0);
        click(editor, "Ok");
    });
    ktl_script_signal_send("signal-ktl-user-list");
    EXPECT_TRUE(user_password_matches(users()["anna"], "new one"));
    EXPECT_FALSE(user_password_matches(users()["anna"], "old one"));
    EXPECT_EQ(users()["anna"].mode, USER_OFFICER);
    EXPECT_EQ(users().size(), 3u);

    std::string refusal;
    // With nobody logged in there is no password to change, so the signal leads to a request to
    // log in instead of an editor.
    modes_set_user("None");
    confirm_box(&refusal, "TvkEdit");
    ktl_script_signal_send("signal-ktl-user-list");
    ASSERT_TRUE(wait_until([&] { return refusal.find("Please login") != refusal.npos; }));
}

TEST_F(Users, ASaveKeepsWhatOthersChangedMeanwhile) {
    manage({{"boss", USER_SUPERVISOR}, {"anna", USER_OPERATOR}, {"carl", USER_SUPERVISOR}}, USER_SUPERVISOR);
    auto users = [] {
        std::map<std::string, int> enabled;
        for (const user_t &user : user_file_read(*ktl_cfg_new(file(), 0), {}))
            enabled[user.name] = user.enabled;
        return enabled;
    };
    std::string refusal;
    when_shown("TvkUserListDialog", [&](GtkWidget *dialog) {
        add_user(dialog, "dora", USER_OPERATOR, "");
        // Written after dora was added in the dialog but before the save. The save must add dora
        // without dropping emil or bringing anna back.
        elsewhere([](ktl_cfg_t &list) {
            user_file_put(list, {"emil", USER_OPERATOR});
            user_file_remove(list, "anna");
        });
        click(dialog, "Save");
        EXPECT_EQ(users(), (std::map<std::string, int>{{"boss", 1}, {"carl", 1}, {"dora", 1}, {"emil", 1}}));

        // Each takes away the supervisor that the other one counts on.
        select_row(dialog, "0");
        when_shown("TvkUserEdit", [](GtkWidget *editor) {
            click(editor, "Enable user");
            click(editor, "Ok");
        });
        click(dialog, "Edit");
        elsewhere([](ktl_cfg_t &list) { user_file_remove(list, "carl"); });
        confirm_box(&refusal);
        click(dialog, "Save");
        EXPECT_EQ(users()["boss"], 1);
        // The refused save leaves the change pending, so closing asks about it.
        when_shown("TvkYesNo", [](GtkWidget *box) { click(box, "Yes"); }); // to discard
        click(dialog, "Close");
    });
    tvk_user_list_dialog_run(top());
    EXPECT_NE(refusal.find("needs an enabled supervisor"), refusal.npos);
}

TEST_F(Users, OfTwoSupervisorsNeitherUndoesWhatTheOtherDid) {
    const std::string hash = user_password_hash("new one");
    const user_t anna{"anna", USER_OPERATOR}, another{"anna", USER_OPERATOR, 1, hash};
    auto choose_officer = [](GtkWidget *editor) {
        tvk_dialog_combo_set_entry_by_id(find(editor, "group"), USER_OFFICER);
        click(editor, "Ok");
    };
    auto type_password = [](GtkWidget *editor) {
        // A supervisor needs no old password, so the new one has the focus.
        EXPECT_EQ(gtk_window_get_focus(GTK_WINDOW(editor)), find(editor, "password"));
        type(editor, "password", "new one");
        type(editor, "retyped-password", "new one");
        click(editor, "Ok");
    };
    // One conflict over anna each: what the colleague makes of her, the button pressed here with
    // its editor, what must be on disk afterwards, and whether a box names her. An empty theirs
    // means removed, an empty mine that no editor opens. Different fields are merged, as with
    // disabled there and USER_OFFICER here. Where the colleague set a password, his entry wins and
    // a box says so. A user removed there stays removed, and if this side deleted her too, nothing
    // is said.
    const struct {
        std::optional<user_t> theirs;
        const char *button;
        std::function<void(GtkWidget *)> mine;
        std::optional<user_t> after;
        bool is_told;
    } cases[] = {
        {user_t{"anna", USER_OPERATOR, 0}, "Edit", choose_officer, user_t{"anna", USER_OFFICER, 0}, false},
        {user_t{"anna", USER_OFFICER, 0}, "Passwd", type_password, user_t{"anna", USER_OFFICER, 0, hash},
         false},
        {another, "Edit", choose_officer, another, true},
        {another, "Delete", {}, another, true},
        {std::nullopt, "Passwd", type_password, std::nullopt, true},
        {std::nullopt, "Delete", {}, std::nullopt, false},
    };
    for (const auto &each : cases) {
        // manage() adds to the list on disk, so without this the result of the previous case would
        // leak in.
        std::filesystem::remove(file());
        manage({{"boss", USER_SUPERVISOR}, anna}, USER_SUPERVISOR);
        std::string told;
        when_shown("TvkUserListDialog", [&](GtkWidget *dialog) {
            select_row(dialog, "1");
            if (each.mine)
                when_shown("TvkUserEdit", each.mine);
            else
                when_shown("TvkAsk", [](GtkWidget *question) { click(question, "Delete"); });
            click(dialog, each.button);
            // Comes after the edit and before the save, so the dialog works from an older entry.
            // Removing first makes theirs replace anna whole, or leaves her out when it is empty.
            elsewhere([&](ktl_cfg_t &list) {
                user_file_remove(list, "anna");
                if (each.theirs)
                    user_file_put(list, *each.theirs);
            });
            if (each.is_told)
                confirm_box(&told);
            click(dialog, "Save");
            click(dialog, "Close");
        });
        tvk_user_list_dialog_run(top());
        std::optional<user_t> now;
        for (const user_t &user : user_file_read(*ktl_cfg_new(file(), 0), {}))
            if (user.name == "anna")
                now = user;
        EXPECT_EQ(now, each.after) << each.button;
        // The box must name the user exactly in the cases where somebody's work was set aside.
        EXPECT_EQ(told.find("anna") != told.npos, each.is_told) << each.button;
    }
}

TEST_F(Users, WhatWasChangedAndChangedBackStaysAsAColleagueHasSetIt) {
    auto mask = [](cstr right) {
        return ktl_cfg_id_get_uint(&ktl_cfg_new(KTL_ENV->file_dst_modes_list, 0)->item,
                                   "UserMode." + right.str() + ".mask", 0);
    };
    std::filesystem::create_directories(std::filesystem::path(KTL_ENV->file_dst_modes_list).parent_path());
    // Both masks start at 3. Here the operators' bit, 4, is toggled twice for edit and once for
    // delete, while the colleague writes 7 and 1. Edit counts as untouched and stays 7; for delete
    // only the toggled bit is carried over, so 1 becomes 1 + 4 = 5.
    write_file(KTL_ENV->file_dst_modes_list,
               "group UserMode { group edit { uint mask 3 } group delete { uint mask 3 } }");
    when_shown("TvkModesDialog", [&](GtkWidget *dialog) {
        auto toggle = [&](const char *row) { // of the operators
            g_autoptr(GList) cells = gtk_cell_layout_get_cells(
                GTK_CELL_LAYOUT(gtk_tree_view_get_column(GTK_TREE_VIEW(find(dialog, "list")), 3)));
            g_signal_emit_by_name(cells->data, "toggled", row);
        };
        toggle("0");
        toggle("0");
        toggle("1");
        write_file(KTL_ENV->file_dst_modes_list,
                   "group UserMode { group edit { uint mask 7 } group delete { uint mask 1 } }");
        click(dialog, "Save");
    });
    tvk_modes_dialog_run(top(), KTL_ENV->file_dst_modes_list);
    EXPECT_EQ(mask("edit"), 7u);
    EXPECT_EQ(mask("delete"), 5u);
}

TEST_F(Users, ARightWithoutAMaskBecomesWhatTheTableShowsAndNothingElseIsWritten) {
    const std::string file = KTL_ENV->file_dst_modes_list;
    std::filesystem::create_directories(std::filesystem::path(file).parent_path());
    auto save = [&] {
        when_shown("TvkModesDialog", [](GtkWidget *dialog) { click(dialog, "Save"); });
        tvk_modes_dialog_run(top(), file);
        return read_file(file);
    };
    const std::string complete = "group UserMode { group edit { uint mask 3 } }";
    write_file(file, complete);
    // Every right has its mask and nothing was toggled, so the file must come back byte for byte,
    // spacing included.
    EXPECT_EQ(save(), complete);
    write_file(file, "group UserMode { group edit { string label \"Edit\" } }");
    // For a right without a mask the table shows a value of its own. Saving writes that down as 1,
    // even though nobody touched it.
    save();
    EXPECT_EQ(ktl_cfg_id_get_uint(&ktl_cfg_open_read(file)->item, "UserMode.edit.mask", 0), 1u);
}

TEST_F(Users, UsersAreSavedAlsoWhenTheRightsCannotBe) {
    manage({{"boss", USER_SUPERVISOR}}, USER_SUPERVISOR);
    std::string told;
    when_shown("TvkUserListDialog", [&](GtkWidget *dialog) {
        add_user(dialog, "anna", USER_OFFICER, "");
        // A directory that is not empty takes the place of the rights file, so it can be neither
        // written nor replaced. The user list is a separate file and has to be saved all the same.
        std::filesystem::remove(KTL_ENV->file_dst_modes_list);
        std::filesystem::create_directories(KTL_ENV->file_dst_modes_list + "/in the way");
        confirm_box(&told);
        click(dialog, "Save");
        when_shown("TvkYesNo", [](GtkWidget *discard) { click(discard, "Yes"); }); // the rights
        click(dialog, "Close");
    });
    tvk_user_list_dialog_run(top());
    // The message must name the file that could not be written, so that it is clear which half was
    // lost.
    EXPECT_NE(told.find(KTL_ENV->file_dst_modes_list), told.npos);
    EXPECT_EQ(user_file_read(*ktl_cfg_new(file(), 0), {}).size(), 2u);
}

TEST_F(Users, ANewUserHasNotThePasswordOfTheDeletedOneOfThatName) {
    manage({{"boss", USER_SUPERVISOR}, {"anna", USER_OPERATOR, 1, user_password_hash("secret")}},
           USER_SUPERVISOR);
    when_shown("TvkUserListDialog", [&](GtkWidget *dialog) {
        select_row(dialog, "1");
        when_shown("TvkAsk", [](GtkWidget *question) { click(question, "Delete"); });
        click(dialog, "Delete");
        // Deleted and added again before one save, anna could pass for an edited user and inherit
        // the old hash. The comparison below expects an entry with name and group only.
        add_user(dialog, "anna", USER_OFFICER, "");
        click(dialog, "Save");
        click(dialog, "Close");
    });
    tvk_user_list_dialog_run(top());
    EXPECT_EQ(user_file_read(*ktl_cfg_new(file(), 0), {}).at(1), (user_t{"anna", USER_OFFICER}));
}

TEST_F(Users, ALoginThatWaitedOverNightKnowsTheUsersOfTheMorning) {
    manage({{"boss", USER_SUPERVISOR}, {"anna", USER_OPERATOR, 1, user_password_hash("old one")}}, 0);
    std::filesystem::create_directories(std::filesystem::path(KTL_ENV->file_dst_modes_list).parent_path());
    when_shown("TvkLogin", [](GtkWidget *login) {
        GtkWidget *user = find(login, "user");
        // boss was on offer when the login opened and is disabled now. The login must check the
        // file again rather than its own list, and must not let in whoever has moved up to first
        // place.
        elsewhere([](ktl_cfg_t &list) { user_file_put(list, {"boss", USER_SUPERVISOR, 0}); });
        click(login, "Ok"); // not as the one who is first now
        EXPECT_TRUE(find(login, "This user may no longer log in"));
        EXPECT_EQ(modes_get_mode(), 0u);
        // Entry 0 is anna now, because the disabled boss has left the list.
        tvk_dialog_combo_set_entry_by_id(user, 0);
        elsewhere([](ktl_cfg_t &list) {
            user_file_remove(list, "boss");
            user_file_put(list, {"anna", USER_OPERATOR, 1, user_password_hash("new one")});
            user_file_put(list, {"carl", USER_OFFICER});
        });
        // Her password was changed a moment ago, and the box may still show the older users. The
        // old password has to fail already.
        type(login, "password", "old one");
        click(login, "Ok"); // at once, before the list follows
        EXPECT_TRUE(find(login, "Password dosn't match"));
        elsewhere([](ktl_cfg_t &list) { user_file_put(list, {"dora", USER_OFFICER}); });
        // anna, carl and dora make three. Refilling the box must not lose the choice of anna,
        // which the next check confirms.
        EXPECT_TRUE(wait_until([&] {
            return gtk_tree_model_iter_n_children(gtk_combo_box_get_model(GTK_COMBO_BOX(user)), nullptr) == 3;
        }));
        EXPECT_EQ(tvk_dialog_combo_get_display_string(user), "anna");
        GtkEntry *password = GTK_ENTRY(find(login, "password"));
        // A half-typed password with the focus elsewhere: keys pressed now must go to the password
        // field and be added at its end. If they replaced the text, "one" alone would remain.
        gtk_entry_set_text(password, "new ");
        gtk_widget_grab_focus(find(login, "Ok")); // as at the start
        // The pointer is moved over the login first, so that the keys typed next land there.
        xdotool(pointer_to(login, 5, 5));
        xdotool({"type", "one"});
        EXPECT_TRUE(wait_until([&] { return gtk_entry_get_text(password) == std::string("new one"); }));
        // The rights change while the login is still open. A mask of 3 lacks the operators' bit 4,
        // so anna may not delete jobs; Scanner is not in this file and stays allowed.
        write_file(KTL_ENV->file_dst_modes_list, "group UserMode { group DeleteJob { uint mask 3 } }");
        click(login, "Ok");
    });
    ktl_script_signal_send("signal-ktl-login");
    EXPECT_EQ(modes_get_user(), "anna");
    EXPECT_FALSE(modes_check("DeleteJob"));
    EXPECT_TRUE(modes_check("Scanner"));
}

TEST_F(Users, ARunningProgramFollowsAColleagueWhoSwitchesTheManagement) {
    manage({{"boss", USER_SUPERVISOR}}, USER_SUPERVISOR);
    auto log_out_after = [](int on) {
        elsewhere([on](ktl_cfg_t &list) { ktl_cfg_id_set_int(&list.item, "UserList.enable", on); });
        ktl_script_signal_send("signal-ktl-logout");
    };
    // No login is arranged for this one: with management switched off on disk, logging out must
    // not ask for a user.
    log_out_after(0);
    EXPECT_FALSE(modes_check_enabled());
    modes_set_user("None");
    // The program started this step with management off, so a login that appears proves that it
    // has read the file again. boss is the only user and has no password.
    when_shown("TvkLogin", [](GtkWidget *login) { click(login, "Ok"); });
    log_out_after(1);
    EXPECT_EQ(modes_get_user(), "boss");
}

TEST_F(Users, TheLoginComesBackUntilSomebodyIsIn) {
    manage({{"gone", USER_SUPERVISOR, 0}}, 0);
    when_shown("TvkLogin", [](GtkWidget *login) {
        click(login, "Ok"); // a disabled user is not offered
        // Arranged before the first login is closed, since the next one comes up as a result of
        // that. This time it is left through "Exit" and its question, which ends the main loops.
        when_shown("TvkLogin", [](GtkWidget *again) {
            when_shown("TvkEdit", [](GtkWidget *question) { click(question, "Yes"); });
            click(again, "Exit");
        });
        close_window(login);
    });
    ktl_script_signal_send("signal-ktl-login");
    EXPECT_EQ(modes_get_mode(), 0u);
    EXPECT_TRUE(global_prop.ktl_exit);
}

TEST_F(Users, OnlyAMissingListLetsASupervisorIn) {
    // Cut off in the middle of a string. A list that exists but cannot be read offers nobody,
    // whereas a missing one offers a single supervisor who can set up the others.
    write_file(file(), "version=0\ngroup \"UserList\" { group \"boss\" { uint mode 1\n string passwd \"k7");
    EXPECT_TRUE(user_file_login_candidates(file()).empty());
    std::filesystem::remove(file());
    auto users = user_file_login_candidates(file());
    ASSERT_EQ(users.size(), 1u);
    EXPECT_EQ(users[0].mode, USER_SUPERVISOR);
}

TEST_F(Users, TheLastSupervisorStays) {
    manage({{"boss", USER_SUPERVISOR}, {"anna"}}, USER_SUPERVISOR);
    when_shown("TvkUserListDialog", [](GtkWidget *dialog) {
        select_row(dialog, "0");
        // Deleting the only supervisor brings a plain message instead of the usual question, so a
        // box is arranged here and not "TvkAsk".
        confirm_box();
        click(dialog, "Delete");
        when_shown("TvkUserEdit", [](GtkWidget *editor) {
            click(editor, "Enable user");
            click(editor, "Ok");
            // Disabling is refused within the editor itself, which stays open and has to be closed
            // by hand.
            EXPECT_TRUE(find(editor, "User management needs an enabled supervisor"));
            close_window(editor);
        });
        click(dialog, "Edit");
        select_row(dialog, "1");
        // anna is no supervisor, so deleting her works as usual, and boss alone is left to log in.
        when_shown("TvkAsk", [](GtkWidget *question) { click(question, "Delete"); });
        click(dialog, "Delete");
        click(dialog, "Save");
        click(dialog, "Close");
    });
    tvk_user_list_dialog_run(top());
    auto users = user_file_login_candidates(file());
    ASSERT_EQ(users.size(), 1u);
    EXPECT_EQ(users[0].name, "boss");
}

TEST_F(Users, AFailedSaveStaysUnsaved) {
    manage({{"boss", USER_SUPERVISOR}}, USER_SUPERVISOR);
    when_shown("TvkUserListDialog", [](GtkWidget *dialog) {
        add_user(dialog, "anna", USER_OFFICER, "");
        // The list becomes a directory with something in it, which a file cannot replace, so the
        // save has to fail.
        std::filesystem::remove(file());
        std::filesystem::create_directories(file() + "/in the way");
        confirm_box();
        click(dialog, "Save");
        // The question on closing is the point: a failed save must not count as done, or the new
        // user would vanish without a word.
        when_shown("TvkYesNo", [](GtkWidget *discard) { click(discard, "Yes"); });
        click(dialog, "Close");
    });
    tvk_user_list_dialog_run(top());
}

TEST_F(Users, ABrokenRightsFileIsNamedAndLeftAlone) {
    manage({{"boss", USER_SUPERVISOR}}, USER_SUPERVISOR);
    // Breaks off within a name, so no right can be read from it.
    const std::string broken = "group \"UserMode\" { group \"DeleteJob";
    write_file(KTL_ENV->file_dst_modes_list, broken);
    std::string said;
    confirm_box(&said);
    when_shown("TvkUserListDialog", [](GtkWidget *dialog) {
        // Saving must leave the broken text as it is. Writing the rights shown in the table would
        // destroy what somebody could still repair.
        click(dialog, "Save");
        click(dialog, "Close");
    });
    tvk_user_list_dialog_run(top());
    EXPECT_NE(said.find("modes-list"), said.npos);
    EXPECT_EQ(read_file(KTL_ENV->file_dst_modes_list), broken);
}

TEST_F(Users, ALoginFromAMenuBelongsToTheMenusWindow) {
    manage({{"boss", USER_SUPERVISOR}}, 0);
    // An item in an open menu lives in a popup window of the menu's own. Taking the toplevel of
    // the sender would make that popup the parent, so the login has to follow the menu back to the
    // bar and its window.
    GtkWidget *bar = gtk_menu_bar_new(), *title = gtk_menu_item_new(), *menu = gtk_menu_new(),
              *command = gtk_menu_item_new();
    gtk_container_add(GTK_CONTAINER(bar), title);
    gtk_menu_item_set_submenu(GTK_MENU_ITEM(title), menu);
    gtk_container_add(GTK_CONTAINER(menu), command);
    show(bar);
    when_shown("TvkLogin", [this](GtkWidget *login) {
        EXPECT_EQ(gtk_window_get_transient_for(GTK_WINDOW(login)), GTK_WINDOW(top()));
        click(login, "Ok");
    });
    ktl_script_signal_send("signal-ktl-login", nullptr, {.src = command});
    EXPECT_EQ(modes_get_user(), "boss");
}

TEST_F(Users, AnOperatorChangesNothingButHisPassword) {
    when_shown("TvkUserEdit", [](GtkWidget *editor) {
        // Set from code, which works even where the user could not do it. The result must still
        // say USER_OPERATOR, so the group has to be ignored and not just greyed out.
        tvk_dialog_combo_set_entry_by_id(find(editor, "group"), USER_SUPERVISOR);
        // Old password, new one, its repetition and the message expected. The first four are
        // refused and leave the editor open for the next try; the null in the last one stands for
        // success, which ends the dialog.
        const char *tries[][4] = {{"old", "a", "a", "Password to short"},
                                  {"old", "abc", "", "Type in both password's"},
                                  {"old", "abc", "abd", "Password dosn't match"},
                                  {"wrong", "abc", "abc", "Password dosn't match"},
                                  {"old", "abc", "abc", nullptr}};
        for (auto [old, first, second, problem] : tries) {
            type(editor, "old-password", old);
            type(editor, "password", first);
            type(editor, "retyped-password", second);
            click(editor, "Ok");
            // The message is printed only on failure, and a null problem cannot fail, so null is
            // never streamed.
            EXPECT_TRUE(!problem || find(editor, problem)) << problem;
        }
    });
    // Returns the edited user and writes no file here. The callback may object to the result with
    // a text; its null lets it pass.
    auto user =
        tvk_user_edit_run(top(), TVK_USER_EDIT_PASSWD, {"anna", USER_OPERATOR, 1, user_password_hash("old")},
                          false, [](const user_t &) -> const char * { return nullptr; });
    ASSERT_TRUE(user);
    EXPECT_EQ(user->mode, USER_OPERATOR);
    EXPECT_TRUE(user_password_matches(*user, "abc"));
}
