/*
 * Checks the list of scanner settings that a window or a script shows: which rows appear and in
 * what order, what search, locks and user rights do to them, and that a control writes to the set
 * it is bound to. The fixture builds a small set, open() puts it into a window and rows() reads
 * back what is visible, so that a test can compare one string. A window observes its set through
 * update_list, which has to be empty again once the window has gone or has taken another set.
 * Where real input matters, xdotool sends it and the test waits for the effect.
 */
#include "gui/parameters/register.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/script/exec.h"
#include "gui/script/register.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"
#include "par_fixture.h"

using namespace ktl::test;

namespace {

class ParBox : public par_fixture {
protected:
    ParBox() {
        par = described({"dpi: 300 [enum] 200 300", "bright: 5 [range] 0 9",
                         "mirror: off [enum] off horizontal", "private: 0 [range] 0 1"});
        // The plain list leaves dpi out because of this; a flag, an order or a search brings it
        // in. The entry private, with its flags of 8, is in none of the expected lists, not even
        // where an order names it.
        entry("dpi").implemented = 1;
        entry("private").flags = 8;
    }

    // The set comes last, so that order and native mode are in place when there are settings to
    // show.
    GtkWidget *open(std::uint32_t flags, cstr order = nullptr, bool native = false) {
        GtkWidget *window = tvk_parbox_top_new(flags);
        tvk_parbox_top_set_order(window, order);
        tvk_parbox_top_set_native(window, native);
        tvk_parbox_top_set(window, par);
        gtk_widget_show_all(window);
        return window;
    }

    // The settings that have a visible row, from top to bottom, page after page.
    static std::string rows(GtkWidget *widget) {
        // A hidden page or box ends the descent, because the rows below it may still carry a
        // visible flag of their own.
        if (!gtk_widget_get_visible(widget) || !GTK_IS_CONTAINER(widget))
            return "";
        // A row adds its name and a space, "row-dpi" gives "dpi ", and nothing inside it is looked
        // at.
        if (std::string name = gtk_widget_get_name(widget); name.starts_with("row-"))
            return name.substr(4) + ' ';
        std::string found;
        g_autoptr(GList) children = gtk_container_get_children(GTK_CONTAINER(widget));
        for (GList *child = children; child; child = child->next)
            found += rows(GTK_WIDGET(child->data));
        return found;
    }
};

TEST_F(ParBox, FollowsItsOrder) {
    // Names in an order match in any case and may repeat, each time with a row of its own; unknown
    // ones are skipped. With all_settings the unlisted ones follow: mirror is listed, halt ends
    // the order before bright, then dpi and bright come in the order of the set. In the notebook,
    // page_other gets bright and mirror because page A lists dpi, and page_all repeats all three.
    // A page without a notebook drops what follows it.
    const struct {
        std::uint32_t flags;
        const char *order, *rows;
    } cases[] = {
        {0, nullptr, "bright mirror "},
        {TVK_PARBOX_ALL_ON, nullptr, "dpi bright mirror "},
        {TVK_PARBOX_ONLY_LISTED, nullptr, ""},
        {0, "display_list setting mirror separator setting \"DPI\" setting mirror", "mirror dpi mirror "},
        {TVK_PARBOX_ONLY_LISTED, "setting private setting unknown setting 5 setting dpi", "dpi "},
        {0, "all_settings setting mirror halt setting bright", "mirror dpi bright "},
        {TVK_PARBOX_ONLY_LISTED, "notebook page_other Rest page A setting dpi page_all All",
         "bright mirror dpi dpi bright mirror "},
        {TVK_PARBOX_ALL, "setting mirror page Lost setting dpi", "mirror "},
    };
    for (const auto &each : cases) {
        GtkWidget *window = open(each.flags, each.order);
        EXPECT_EQ(rows(window), each.rows) << (each.order ? each.order : "");
        gtk_widget_destroy(window);
        // An observer left behind would be called for a destroyed window at the next change.
        EXPECT_TRUE(par->update_list.empty());
    }
}

TEST_F(ParBox, SearchesLabelsNamesAndValues) {
    GtkWidget *window = open(0);
    // Mode 0 looks at labels and names, 1 at values, 2 at both. "RESOL" finds dpi by its label
    // Resolution, although the plain list does not show it. "ri" is in the name bright and in the
    // value horizontal; it is also in private, which stays out.
    const struct {
        const char *text;
        int search_in;
        const char *rows;
    } cases[] = {{"RESOL", 0, "dpi "},       {"dpi", 0, "dpi "}, {"horiz", 0, ""},
                 {"horiz", 1, "mirror "},    {"bright", 1, ""},  {"z", 2, "mirror "},
                 {"ri", 2, "bright mirror "}};
    for (const auto &each : cases) {
        gtk_entry_set_text(GTK_ENTRY(find(window, "search")), each.text);
        gtk_combo_box_set_active(GTK_COMBO_BOX(find(window, "search-in")), each.search_in);
        update();
        // Rows that do not match must stay away even when a caller shows the whole window again.
        gtk_widget_show_all(window);
        EXPECT_EQ(rows(window), each.rows) << each.text;
    }
    click(window, "Clear search string");
    EXPECT_EQ(rows(window), "bright mirror ");
    click(window, "All settings");
    // With this mode bright is no longer for the current user, so that even the list of all
    // settings drops it.
    entry("bright").modes = 2;
    update();
    EXPECT_EQ(rows(window), "dpi mirror ");
    EXPECT_FALSE(find(window, "Select") || find(window, "Info") || find(window, "Lock"));
}

TEST_F(ParBox, LocksSettingsForThoseWhoMay) {
    GtkWidget *window = open(TVK_PARBOX_LOCK_COLUMN), *row = find(window, "row-mirror");
    click(row, "Lock setting");
    // Level 2 is the one that the lock button sets; the string holds the locked settings with the
    // values they are locked to.
    EXPECT_EQ(skv_par_gen_str_fixed(par.get(), 2), "mirror:off");
    EXPECT_TRUE(entry("mirror").visible); // or even those who may pass the lock could not change it
    EXPECT_FALSE(gtk_widget_is_sensitive(combo_in(row)));
    click(row, "Locked by selected numbering script");
    EXPECT_EQ(skv_par_gen_str_fixed(par.get(), 2), "");
    EXPECT_TRUE(gtk_widget_is_sensitive(combo_in(row)));

    log_in(worker);
    EXPECT_FALSE(gtk_widget_is_sensitive(combo_in(row)));
    // Ignoring the modes gives the worker the control back, but not the right to lock.
    tvk_parbox_top_set_ignore_modes(window, true);
    EXPECT_TRUE(gtk_widget_is_sensitive(combo_in(row)));
    EXPECT_FALSE(gtk_widget_is_sensitive(find(row, "Lock setting")));
}

TEST_F(ParBox, AWindowKeepsItsSetAndLeavesNoObserverBehind) {
    GtkWidget *window = open(0);
    auto other = described({"gamma: 1 [range] 0 9"});
    script_module_set_skv_par(other, SCRIPT_SLOT_KTL);
    // The signal announces a new set in the slot, but a window that was given its set directly
    // does not follow it.
    ktl_script_signal_send("signal-script-settings-init");
    EXPECT_EQ(rows(window), "bright mirror ");
    tvk_parbox_top_set(window, other);
    EXPECT_EQ(rows(window), "gamma ");
    // Taking another set has to end the observation of the first one at once, not only when the
    // window closes.
    EXPECT_TRUE(par->update_list.empty());
    click(window, "Close");
    EXPECT_TRUE(other->update_list.empty());
}

TEST_F(ParBox, ShowsAWholeScannerAndAnUpdateRebuildsNothing) {
    skv_srv scanner;
    par = settings_of(scanner);
    for (bool native : {false, true}) {
        ktl::weak window =
            open(native ? TVK_PARBOX_ALL_ON : TVK_PARBOX_ALL | TVK_PARBOX_LOCK_COLUMN, nullptr, native);
        update();
        keep_screenshot(window.get(), native ? "parbox-native" : "parbox");
        // Refilling the model of docsize would insert rows. A change of bright must not cause
        // that, or an open list would change under the pointer.
        bool rebuilt = false;
        ktl::connect(gtk_combo_box_get_model(GTK_COMBO_BOX(combo_in(find(window.get(), "row-docsize")))),
                     "row-inserted", window.get(), [&] { rebuilt = true; });
        // The second round writes 201 instead of 200, so that its check cannot pass on the value
        // left by the first.
        gtk_adjustment_set_value(slider_in(find(window.get(), "row-bright")), 200 + native);
        EXPECT_EQ(value("bright"), native ? "201" : "200");
        EXPECT_FALSE(rebuilt);

        settle();
        auto words = pointer_to(window.get(), 5, 5);
        words.insert(words.end(), {"key", "Escape"});
        xdotool(words);
        // The weak pointer turns null when Escape has destroyed the window.
        ASSERT_TRUE(wait_until([&] { return !window; }));
    }
}

TEST_F(ParBox, TheWheelScrollsTheListAndChangesNoSetting) {
    // Forty more rows make the list longer than its window, or there would be nothing to scroll.
    for (int i = 0; i < 40; i++)
        skv_par_add_entry_from_str(par.get(), "more" + std::to_string(i) + ": 0 [range] 0 1", 1);
    GtkWidget *window = open(TVK_PARBOX_ALL);
    GtkAdjustment *scrolled = gtk_scrolled_window_get_vadjustment(
        GTK_SCROLLED_WINDOW(child_of_type(window, GTK_TYPE_SCROLLED_WINDOW)));
    for (GtkWidget *control :
         {combo_in(find(window, "row-mirror")), child_of_type(find(window, "row-bright"), GTK_TYPE_SCALE)}) {
        // Back to the top for each control, so that a position above 0 comes from this turn of the
        // wheel. Button 5 is the wheel turned down.
        gtk_adjustment_set_value(scrolled, 0);
        settle();
        auto words = pointer_to(control, 60, 8);
        words.insert(words.end(), {"click", "5"});
        xdotool(words);
        ASSERT_TRUE(wait_until([&] { return gtk_adjustment_get_value(scrolled) > 0; }));
    }
    // The two values are joined: "off" and "5" are what the set began with.
    EXPECT_EQ(value("mirror") + value("bright"), "off5");
    gtk_widget_destroy(window);
}

TEST_F(ParBox, ScriptElementsAreBoundToSlotAndVariable) {
    ktl::register_script();
    ktl::register_parameters();
    // The set dpi and the list take their settings from slot 1, which is still empty, while bright
    // takes them from the script variable par. With mode 1 and div 10 its value of 5 is shown as
    // 0.5.
    auto script = ktl_script_load_from_mem(R"(item vbox all {
        item barbox { item barbox_box { name = "Top";
            item hbox line { item set dpi { setting = "dpi"; signal_init = 1; slot = 1; hide_parent = "line"; } } } }
        item setbox { var_skv_par = "par"; item set bright { setting = "bright"; mode = 1; div = 10.0; } }
        item parbox list { slot = 1; order = "display_list setting mirror"; } })");
    ASSERT_TRUE(script);
    ktl_script_var_add(*script, "skv-par-t", "par");
    ktl_script_var_set(script.get(), "skv-par-t", "par", par.get());
    GtkWidget *box = ktl::column({});
    ASSERT_TRUE(ktl_script_exec(*script, "all", box));
    show(box);
    auto widget = [&](const char *id) { return ktl_script_search_widget_by_id(*script, id); };
    EXPECT_EQ(gtk_adjustment_get_value(slider_in(widget("bright"))), 0.5);
    // Without settings in its slot dpi hides the whole line named by hide_parent.
    EXPECT_FALSE(gtk_widget_get_visible(widget("line")));

    script_module_set_skv_par(par, SCRIPT_SLOT_PAD);
    // Filling the slot alone is not enough here; the signal makes the bound elements look at it
    // again.
    ktl_script_signal_send("signal-script-settings-init");
    EXPECT_EQ(tvk_par_combo_get_active_par(combo_in(widget("line"))), "300");
    EXPECT_EQ(rows(widget("list")), "mirror ");

    click(box, "Close Top");
    // Showing everything must not open a box that was closed.
    gtk_widget_show_all(top());
    EXPECT_FALSE(gtk_widget_get_mapped(widget("dpi")));
    click(box, "Open  Top");
    EXPECT_TRUE(gtk_widget_get_mapped(widget("dpi")));
    gtk_widget_destroy(box);
}

} // namespace
