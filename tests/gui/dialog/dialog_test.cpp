// The dialog base class, its rows, and dialogs that come from scripts.
#include "common/global_prop.h"
#include "gui/dialog/cfg_dialog.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/register.h"
#include "gui/script/exec.h"
#include "gui/script/register.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/main_thread.h"
#include "test-gui/gui_test.h"

#include <gdk/gdkkeysyms.h>

using namespace ktl::test;

namespace {

// A run blocks in a main loop of its own, so these tests hand their actions to when_shown() first
// and then start the run; the actions take place once a window of that type appears. The types
// have to be registered before a dialog or script is made.
class Dialog : public gui_test {
protected:
    Dialog() {
        ktl::register_signals();
        ktl::register_script();
        ktl::register_dialog();
    }
    // Handlers in these tests refer to local variables of the test, so none may be left for the
    // next one.
    ~Dialog() override { ktl_script_signal_all_free(); }

    static TvkDialog *new_dialog() { return TVK_DIALOG(tvk_dialog_new()); }
    // Starts the key binding of the window directly. No event passes through the widget with the
    // focus; tests that depend on this use xdotool instead.
    static void press(GtkWidget *window, guint key) {
        gtk_bindings_activate(GTK_OBJECT(window), key, GdkModifierType(0));
    }
    // Has to be called before the action that raises the question, because that action returns
    // only after the answer.
    static void answer_discard(const char *button) {
        when_shown("TvkYesNo", [button](GtkWidget *box) { click(box, button); });
    }
};

TEST_F(Dialog, KeysAndTheCloseButtonFollowThePolicy) {
    // A response that no key gives. It comes out when the key left the dialog running: Escape
    // under TVK_DIALOG_NO_ESCAPE does nothing, so the quit behind it ends the run with 7.
    constexpr int STAYS = 7;
    constexpr guint CLOSE_BUTTON = 0;
    const struct {
        unsigned policy;
        guint key;
        const char *discard; // the answer; null when nothing was edited, empty when it must not be asked
        int response;
    } cases[] = {
        {TVK_DIALOG_NO_RETURN, GDK_Return, nullptr, STAYS},
        {0, GDK_Return, nullptr, TVK_DIALOG_OK},
        {0, GDK_Escape, nullptr, TVK_DIALOG_CANCEL},
        {TVK_DIALOG_NO_ESCAPE, GDK_Escape, nullptr, STAYS},
        {0, GDK_Escape, "No", STAYS},
        {0, GDK_Escape, "Yes", TVK_DIALOG_CANCEL},
        {0, CLOSE_BUTTON, "", TVK_DIALOG_CANCEL},
        {TVK_DIALOG_ASK_ON_DELETE, CLOSE_BUTTON, "No", STAYS},
        {TVK_DIALOG_ASK_ON_DELETE, CLOSE_BUTTON, "Yes", TVK_DIALOG_CANCEL},
    };
    for (const auto &c : cases) {
        TvkDialog *dialog = new_dialog();
        // A new dialog may have a policy already; clearing all bits leaves just those of the row.
        tvk_dialog_clr_policy(dialog, ~0u);
        tvk_dialog_set_policy(dialog, c.policy);
        GtkWidget *entry = tvk_dialog_add_entry(dialog, nullptr, "Name").field;
        when_shown("TvkDialog", [&](GtkWidget *window) {
            if (c.discard)
                gtk_entry_set_text(GTK_ENTRY(entry), "edited");
            // With an empty text the field is edited but nobody waits for the question, so a
            // question that came up after all would stay unanswered.
            if (!cstr(c.discard).empty())
                answer_discard(c.discard);
            c.key == CLOSE_BUTTON ? close_window(window) : press(window, c.key);
            tvk_dialog_quit(dialog, STAYS); // counts only when it still runs
        });
        EXPECT_EQ(tvk_dialog_run_with_toplevel(dialog, top(), true), c.response) << &c - cases;
    }
}

TEST_F(Dialog, ReturnPressesTheButtonThatHasTheFocus) {
    for (bool confirms : {false, true}) {
        TvkDialog *dialog = new_dialog();
        // Clearing 0 changes nothing, so the first round runs with the policy a new dialog has and
        // the second lets Return confirm. Either way the focused button must win with 7 over
        // TVK_DIALOG_OK.
        tvk_dialog_clr_policy(dialog, confirms ? TVK_DIALOG_NO_RETURN : 0u);
        GtkWidget *button =
            tvk_dialog_add_button(dialog, nullptr, "Skip", nullptr, [dialog] { tvk_dialog_quit(dialog, 7); });
        when_shown("TvkDialog", [&](GtkWidget *window) {
            gtk_widget_grab_focus(button);
            press(window, GDK_Return);
            // A button pressed by key acts a moment later, so the main loop has to run before the
            // result is looked at. The quit behind it keeps a failing test from hanging.
            EXPECT_TRUE(wait_until([&] { return dialog->m.response == 7; }));
            tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL); // counts only when it still runs
        });
        EXPECT_EQ(tvk_dialog_run_with_toplevel(dialog, top(), true), 7);
    }
}

// Uses real key events, as the focus decides who gets Return. A field with a handler of its own
// keeps the key, a field without one passes it to the default button.
TEST_F(Dialog, ReturnInAFieldPressesTheDefaultButton) {
    TvkDialog *dialog = new_dialog();
    std::string done;
    GtkWidget *own = tvk_dialog_add_entry(dialog, nullptr, "Search").field;
    tvk_dialog_add_entry(dialog, nullptr, "Name");
    GtkWidget *ok = tvk_dialog_add_default_button(dialog, "_Ok", nullptr, [&] { done += "ok "; });
    ktl::connect(own, "activate", own, [&] { done += "search "; });
    gtk_widget_show_all(GTK_WIDGET(dialog));
    real_click(own);
    xdotool({"key", "Return", "Tab", "Return"});
    // The first keys must have been handled before the button is disabled, or the second Return
    // would find it insensitive.
    ASSERT_TRUE(wait_until([&] { return done.ends_with("ok "); }));
    gtk_widget_set_sensitive(ok, FALSE);
    // Return in "Name" now adds nothing. After shift+Tab the focus is back in "Search", whose
    // handler does not depend on the button.
    xdotool({"key", "Return", "shift+Tab", "Return"});
    ASSERT_TRUE(wait_until([&] { return done.ends_with("search "); }));
    EXPECT_EQ(done, "search ok search ");
}

TEST_F(Dialog, ReturnInACheckBoxPressesTheDefaultButtonAndSpaceChangesTheBox) {
    TvkDialog *dialog = new_dialog();
    int pressed = 0;
    GtkWidget *box =
        tvk_dialog_add_check_button(dialog, tvk_dialog_get_user_area(dialog), "Finalize", nullptr).field;
    GtkWidget *ok = tvk_dialog_add_default_button(dialog, "_Ok", nullptr, [&] { pressed++; });
    auto is_on = [box] { return gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(box)) != 0; };
    gtk_widget_show_all(GTK_WIDGET(dialog));
    real_click(box);
    ASSERT_TRUE(wait_until(is_on));
    xdotool({"key", "Return"});
    EXPECT_TRUE(wait_until([&] { return pressed == 1; }));
    EXPECT_TRUE(is_on());
    // The box changes when space is released, so this Return arrives while the old value still
    // stands. It must not press the button, which would then act on that value; the count of 1 at
    // the end proves it.
    xdotool(
        {"keydown", "space", "key", "Return", "keyup", "space"}); // typed fast: the box has not changed yet
    EXPECT_TRUE(wait_until([&] { return !is_on(); }));
    gtk_widget_set_sensitive(ok, FALSE);
    xdotool({"key", "Return", "space"});
    EXPECT_TRUE(wait_until(is_on));
    // Gives a late press the time to arrive before the count is checked.
    settle();
    EXPECT_EQ(pressed, 1);
}

// After an edit Return asks first, and "No" lets the dialog go on. Nothing of that Return may
// remain: the "Yes" to Escape has to end with TVK_DIALOG_CANCEL, not with the TVK_DIALOG_OK that
// Return stands for.
TEST_F(Dialog, DiscardedEditsAreNotSavedAfterADeclinedReturn) {
    TvkDialog *dialog = new_dialog();
    tvk_dialog_clr_policy(dialog, TVK_DIALOG_NO_RETURN);
    tvk_dialog_set_changed(dialog, true);
    when_shown("TvkDialog", [](GtkWidget *window) {
        answer_discard("No");
        press(window, GDK_Return);
        answer_discard("Yes");
        press(window, GDK_Escape);
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(dialog, top(), true), TVK_DIALOG_CANCEL);
}

TEST_F(Dialog, WithoutARunEscapeDestroysIt) {
    // The weak pointer turns false once the widget is destroyed, so it can be tested where a plain
    // pointer would dangle.
    ktl::weak dialog(tvk_dialog_new());
    gtk_widget_show_all(dialog.get());
    press(dialog.get(), GDK_Return);
    ASSERT_TRUE(dialog);
    press(dialog.get(), GDK_Escape);
    EXPECT_FALSE(dialog);
}

// Twelve rounds: shown by the caller or by the run, ended directly or during the question, and
// ended by the loss of the parent (0), of the window itself (1) or by the end of the main loops
// (2). The run has to return TVK_DIALOG_CANCEL in all of them.
TEST_F(Dialog, ARunEndsWithItsParentItselfAndTheProgramAlsoDuringTheDiscardQuestion) {
    for (bool shown_by_caller : {false, true})
        for (bool asking : {false, true})
            for (int way = 0; way < 3; way++) {
                GtkWidget *parent = gtk_window_new(GTK_WINDOW_TOPLEVEL), *window = tvk_dialog_new();
                gtk_widget_show(parent);
                TvkDialog *dialog = TVK_DIALOG(window);
                tvk_dialog_set_changed(dialog, true);
                ktl::weak alive(window);
                auto end = [&](GtkWidget *) {
                    way == 2 ? ktl::end_main_loops() : gtk_widget_destroy(way ? window : parent);
                };
                when_shown("TvkDialog", [&](GtkWidget *) {
                    if (!asking)
                        return end(window);
                    // The waiting for the question must be set up before the cancel, which raises
                    // it because the dialog is marked as changed, and which does not return until
                    // it is gone.
                    when_shown("TvkYesNo", end);
                    tvk_dialog_cancel(dialog);
                });
                if (shown_by_caller) {
                    tvk_dialog_set_transient_parent(dialog, parent, true);
                    gtk_widget_show_all(window);
                }
                // With false as its last argument the run leaves the window to the caller. It is
                // thus still alive unless the round destroyed it itself, and has to be destroyed
                // here.
                EXPECT_EQ(shown_by_caller ? tvk_dialog_run(dialog)
                                          : tvk_dialog_run_with_toplevel(dialog, parent, false),
                          TVK_DIALOG_CANCEL);
                EXPECT_EQ(bool(alive), way != 1);
                if (alive)
                    gtk_widget_destroy(window);
                // Undoes end_main_loops(), so that the run of the next round does not end at once.
                ktl::reopen_main_loops();
            }
}

TEST_F(Dialog, OpensCentredAndThenWhereItWasLast) {
    auto open = [&](auto act) {
        TvkDialog *dialog = new_dialog();
        gtk_window_set_resizable(GTK_WINDOW(dialog), TRUE);
        when_shown("TvkDialog", [&](GtkWidget *window) {
            settle();
            // Left, top, width and height.
            std::array<int, 4> place;
            gtk_window_get_position(GTK_WINDOW(window), &place[0], &place[1]);
            gtk_window_get_size(GTK_WINDOW(window), &place[2], &place[3]);
            act(GTK_WINDOW(window), place);
            close_window(window);
        });
        tvk_dialog_run_with_toplevel(dialog, top(), true);
    };
    open([](GtkWindow *window, std::array<int, 4> place) {
        // The middle is at 283 + 800 / 2 = 683 and 84 + 600 / 2 = 384.
        EXPECT_EQ(place, (std::array{283, 84, 800, 600}));
        gtk_window_move(window, 50, 60);
        // The key with "size_x" in its name holds the left edge, 50 after the move. It is written
        // some time after the move, so closing must wait for it.
        EXPECT_TRUE(wait_until([] { return ktl_env_cfg_get_int(nullptr, "TvkDialog.size_x", 0) == 50; }));
    });
    open([](GtkWindow *, std::array<int, 4> place) { EXPECT_EQ(place, (std::array{50, 60, 800, 600})); });
}

TEST_F(Dialog, RowsLineUpAtTheScaleAndMarkItChanged) {
    // Set before the dialog is made, so that its rows are built at this scale. The widths expected
    // below are 240, 380 and 120 times 1.25: 300, 475 and 150.
    global_prop.dialog_scale = 1.25;
    TvkDialog *dialog = new_dialog();
    GtkWidget *area = tvk_dialog_get_user_area(dialog);
    tvk_dialog_set_icon(dialog, icon_get("dlg_info"));
    tvk_dialog_add_label(dialog, nullptr, "Job", "Atlas of 1742");
    dialog_row_t name = tvk_dialog_add_entry(dialog, nullptr, "Name");
    GtkWidget *pattern = tvk_dialog_add_index_entry(dialog, nullptr, "File name", 0).field;
    GtkWidget *combo = tvk_dialog_add_combo_box(dialog, nullptr, "Format").field;
    tvk_dialog_combo_add_entry(combo, "TIFF", "tif", nullptr, 1);
    GtkWidget *spin = tvk_dialog_add_spin_button(dialog, area, "First page", 1, 0, 99, 0).field;
    GtkWidget *check = tvk_dialog_add_check_button(dialog, area, "Keep scans", "tip").field;
    GtkWidget *ok =
        tvk_dialog_add_button(dialog, nullptr, "_Ok", nullptr, [=] { tvk_dialog_quit(dialog, 5); });
    GtkWidget *wordy =
        tvk_dialog_add_button(dialog, nullptr, "A label that is longer than the button", nullptr, {});

    when_shown("TvkDialog", [&](GtkWidget *window) {
        // One edit for each kind of field. Each must set the mark by itself, so the mark is taken
        // back after every edit and checked to be clear before the next; the first check also
        // shows that building the rows does not count as an edit.
        const std::function<void()> edits[] = {
            [&] { gtk_entry_set_text(GTK_ENTRY(name.field), "Preface"); },
            [&] { gtk_entry_set_text(GTK_ENTRY(pattern), "%04d(page_number)"); },
            [&] { tvk_dialog_combo_set_entry_by_id(combo, 1); },
            [&] { gtk_spin_button_set_value(GTK_SPIN_BUTTON(spin), 2); },
            [&] { gtk_button_clicked(GTK_BUTTON(check)); }};
        for (const auto &edit : edits) {
            EXPECT_FALSE(dialog->m.changed);
            edit();
            EXPECT_TRUE(std::exchange(dialog->m.changed, false));
        }
        keep_screenshot(window, "dialog");
        EXPECT_EQ(
            (std::array{name.label->allocation.width, name.field->allocation.width, ok->allocation.width}),
            (std::array{300, 475, 150}));
        // The scaled width is a minimum: a longer label widens its button.
        EXPECT_GT(wordy->allocation.width, 150);
        real_click(ok);
    });
    EXPECT_EQ(tvk_dialog_run_with_toplevel(dialog, top(), true), 5);
}

TEST_F(Dialog, ComboFiltersItsRows) {
    GtkWidget *combo = show(tvk_dialog_combo_new());
    EXPECT_EQ(tvk_dialog_combo_get_id(combo), -1);
    EXPECT_EQ(tvk_dialog_combo_get_string(combo), std::nullopt);
    // The last number is the filter of the row. 0 shows it under any filter, otherwise it must
    // share a bit with the one set.
    tvk_dialog_combo_add_entry(combo, "always", nullptr, "", 10, 0);
    tvk_dialog_combo_add_entry(combo, "one", "1", "first", 11, 1);
    tvk_dialog_combo_set_entry_by_id(combo, 11);
    EXPECT_EQ(tvk_dialog_combo_get_help(combo), "first");

    // Filter 2 hides the rows with 1 and 4 and shows the one with 3, as 3 & 2 is 2. Rows added
    // later are filtered too.
    tvk_dialog_combo_box_refilter(combo, 2);
    tvk_dialog_combo_add_entry(combo, "four", "4", nullptr, 14, 4);
    tvk_dialog_combo_add_entry(combo, "three", "3", nullptr, 13, 3, this);
    // A value that is hidden or unknown ends at row 10, the first one visible, and not without a
    // selection. Only "3" finds its own row.
    for (auto [value, id] : {std::pair("1", 10), {"4", 10}, {"none", 10}, {"3", 13}}) {
        tvk_dialog_combo_set_entry_by_string(combo, value);
        EXPECT_EQ(tvk_dialog_combo_get_id(combo), id) << value;
    }
    EXPECT_EQ(tvk_dialog_combo_get_display_string(combo), "three");
    EXPECT_EQ(tvk_dialog_combo_get_data(combo), this);
    // Clearing removes the rows, so an id that was valid before selects nothing.
    tvk_dialog_combo_clr(combo);
    tvk_dialog_combo_set_entry_by_id(combo, 13);
    EXPECT_EQ(tvk_dialog_combo_get_id(combo), -1);
}

// A field as the real ones are: it reads and stores on signals, and uses its script to the last.
GtkWidget *build_field(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *entry = gtk_entry_new();
    gtk_widget_set_name(entry, "field");
    // Looks the configuration up at every use, since it is not fixed when the field is built. The
    // lambda refers to the script itself, not to the parameter, so the handlers may use it after
    // this function has returned, as long as the script lives.
    auto cfg = [&] { return static_cast<ktl_cfg_t *>(ktl_script_var_get(&script, "ktl-cfg-t", "cfg-sign")); };
    ktl_script_signal_add(entry, "signal-sign-get-cfg", [=] {
        gtk_entry_set_text(GTK_ENTRY(entry), ktl_cfg_id_get_str(&cfg()->item, "key", "").c_str());
    });
    ktl_script_signal_add(entry, "signal-sign-set-cfg", [=] {
        ktl_cfg_id_set_str(&cfg()->item, "key", gtk_entry_get_text(GTK_ENTRY(entry)));
        // A result other than 0 reports a failure. The word "unwritable" plays one: the value is
        // set in memory, but the file is not written.
        return cstr(gtk_entry_get_text(GTK_ENTRY(entry))) == "unwritable" ? 1 : ktl_cfg_write(cfg());
    });
    // This also fires when the loading handler sets the text, yet the dialog must not count as
    // edited after loading.
    ktl::connect(entry, "changed", entry, [] { ktl_script_signal_send("signal-sign-changed"); });
    // Reads the item while the widget goes, so a dialog that frees its script before its fields
    // would be caught here.
    ktl::connect(entry, "destroy", entry, [&item] { EXPECT_EQ(item.id, "script-sign"); });
    return ktl_script_attach(script, item, parent, entry, "field");
}

TEST_F(Dialog, AConfigurationDialogLoadsAndStoresItsFields) {
    ktl_script_register_element("field", build_field);
    const char *script = R"(variable "ktl-cfg-t" "cfg-sign"; item field "script-sign" {})";
    std::string shown;
    // The first round stores "first" and the second must read it back, which is what is left in
    // `shown` after the loop.
    for (const char *text : {"first", "second"}) {
        TvkDialog *dialog = TVK_DIALOG(tvk_dialog_new_from_cfg_script_data(script, "sign"));
        tvk_dialog_set_cfg_file(dialog, env.home / "sign.ktl-cfg");
        when_shown("TvkDialog", [&](GtkWidget *window) {
            GtkEntry *entry = GTK_ENTRY(find(window, "field"));
            shown = gtk_entry_get_text(entry);
            EXPECT_FALSE(dialog->m.changed);
            gtk_entry_set_text(entry, "unwritable");
            // Storing fails, so the dialog has to stay open with Ok still usable. The "No" to the
            // question then keeps it open after Cancel, and the second Ok stores the new text and
            // ends the run.
            click(window, "Ok");
            gtk_entry_set_text(entry, text);
            answer_discard("No");
            click(window, "Cancel");
            click(window, "Ok");
        });
        EXPECT_EQ(tvk_dialog_run_with_toplevel(dialog, top(), true), TVK_DIALOG_OK);
    }
    EXPECT_EQ(shown, "first");
}

TEST_F(Dialog, ABrokenScriptOrFileIsToldAndStoresNothing) {
    // A script that cannot be parsed still yields a window, so the caller has something to show
    // and close.
    GtkWidget *window = tvk_dialog_new_from_cfg_script_data("item {{", nullptr);
    write_file(env.home / "bad.ktl-cfg", "group { int = ");
    // The message comes up inside tvk_dialog_set_cfg_file(), hence the answer is prepared before
    // that call.
    when_shown("TvkMsg", [](GtkWidget *box) {
        EXPECT_TRUE(find(box, "ERROR: open cfg file"));
        click(box, "Ok");
    });
    tvk_dialog_set_cfg_file(TVK_DIALOG(window), env.home / "bad.ktl-cfg");
    gtk_widget_show_all(window);
    // With Ok disabled the damaged file cannot be overwritten from this dialog.
    EXPECT_FALSE(gtk_widget_is_sensitive(find(window, "Ok")));
}

TEST_F(Dialog, ScriptsBuildDialogsAndAssistants) {
    ignore_leaks(); // GTK's assistant keeps the labels of its pages
    auto script = ktl_script_load_from_mem(R"(
        item assistant "steps" { item assistant_page { title = "Start"; type = 1; } item assistant_page { type = 7; } }
        item vbox "stray" { top = 1; item assistant_page {} }
        item dialog "ask" { title = "Ask"; allow_grow = 0; item vbox "a" {} item vbox "b" {} })");
    GtkAssistant *steps = GTK_ASSISTANT(ktl_script_exec(*script, "steps", nullptr));
    // Type 1 is GTK's number for an introduction. 7 is none of its page types, and such a page
    // becomes ordinary content.
    EXPECT_EQ(gtk_assistant_get_page_type(steps, gtk_assistant_get_nth_page(steps, 0)),
              GTK_ASSISTANT_PAGE_INTRO);
    EXPECT_EQ(gtk_assistant_get_page_type(steps, gtk_assistant_get_nth_page(steps, 1)),
              GTK_ASSISTANT_PAGE_CONTENT);
    gtk_widget_destroy(GTK_WIDGET(steps));

    // A page outside an assistant does not stop the script: the box is still built, and the reason
    // is the last entry in the list of errors. The box stands in no window, so a reference is held
    // while it is destroyed.
    gtk_widget_destroy(ktl::ref(ktl_script_exec(*script, "stray", nullptr)).get());
    EXPECT_NE(script->error_list.back().find("parent must be a GTK_ASSISTANT"), std::string::npos);

    GtkWidget *dialog = ktl_script_exec(*script, "ask", nullptr);
    EXPECT_STREQ(gtk_window_get_title(GTK_WINDOW(dialog)), "Ask");
    // Items directly below a dialog go into its user area, the second as well as the first.
    EXPECT_EQ(gtk_widget_get_parent(ktl_script_search_widget_by_id(*script, "b")),
              TVK_DIALOG(dialog)->m.user_area);
    gtk_widget_destroy(dialog);
}

TEST_F(Dialog, APauseGoesOnAbortsOrEndsWithItsProgram) {
    // "Continue" lets the next command of the program send its signal. "Abort" skips that and
    // sends the stop signal instead, while a stop from elsewhere closes the pause and sends
    // neither.
    const struct {
        const char *button; // null: it is stopped from elsewhere
        int after, stops;
    } cases[] = {{"Continue", 1, 0}, {"Abort", 0, 1}, {nullptr, 0, 0}};
    for (const auto &c : cases) {
        int after = 0, stops = 0;
        // The label is never shown; it only carries the handlers, and destroying it at the end of
        // a round keeps them from counting in the next.
        ktl::ref owner(gtk_label_new(""));
        ktl_script_signal_add(owner.get(), "signal-after", [&] { after++; });
        ktl_script_signal_add(owner.get(), "signal-stop", [&] { stops++; });
        std::optional<ktl::weak<>> pause;
        when_shown("HotkeyPause", [&](GtkWidget *window) {
            pause = window;
            keep_screenshot(window, "pause");
            EXPECT_TRUE(find(window, "Turn the book"));
            c.button ? click(window, c.button) : signal_hotkey_set_stop();
        });
        ASSERT_EQ(signal_hotkey_execute_str(R"(pause "Turn the book"; signal "signal-after";)"), 0);
        // The start returns while the program is still running. The pause must have appeared, its
        // window must be gone and the program over; testing only the last would not show that the
        // window was closed.
        ASSERT_TRUE(wait_until([&] { return pause && !*pause && !signal_hotkey_running(); }));
        // Lets a signal that is still on its way arrive, so that one too many is counted.
        settle();
        EXPECT_EQ(std::pair(after, stops), std::pair(c.after, c.stops));
        gtk_widget_destroy(owner.get());
    }
}

} // namespace
