/*
 * Exercises toolkit helpers on real GTK widgets: handlers bound to an owner, modal loops, work
 * handed to the main thread, hidden widgets and the icon table. Several tests end something, be it
 * a widget, a parent or the main loops, and then check that nothing of it lives on or keeps
 * waiting. What has to happen during a blocking call is arranged beforehand, as a handler for the
 * window's appearance.
 */
#include "common/global_prop.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"
#include "test-gui/gui_test.h"

#include <thread>

using namespace ktl::test;

using Widget = gui_test;

TEST_F(Widget, AHandlerEndsWithItsSourceOrItsOwner) {
    // Both refs keep the memory alive after gtk_widget_destroy, so the second click still reaches
    // a valid button. The use count of 1 shows that the closure itself was freed, not merely
    // disconnected.
    for (bool owner_first : {true, false}) {
        ktl::ref button(gtk_button_new()), owner(gtk_label_new(""));
        auto calls = std::make_shared<int>();
        ktl::connect(button.get(), "clicked", owner.get(), [calls] { ++*calls; });
        gtk_button_clicked(GTK_BUTTON(button.get()));
        gtk_widget_destroy(owner_first ? owner.get() : button.get());
        gtk_button_clicked(GTK_BUTTON(button.get()));
        EXPECT_EQ(*calls, 1);
        EXPECT_EQ(calls.use_count(), 1);
    }
}

TEST_F(Widget, AnOwnerHearsOfItsOwnEnd) {
    ktl::ref button(gtk_button_new());
    // Has to go empty at destruction, although the ref above still holds the button.
    ktl::weak<> seen = button.get();
    int ends = 0;
    ktl::connect(button.get(), "clicked", button.get(), [] {});
    ktl::connect(button.get(), "destroy", button.get(), [&] { ends++; });
    gtk_widget_destroy(button.get());
    EXPECT_EQ(ends, 1);
    EXPECT_FALSE(seen);
}

TEST_F(Widget, AModalWindowIsCancelledByEveryWayOut) {
    GtkWidget *parent = nullptr;
    const std::function<void(GtkWidget *)> ways[] = {
        close_window,
        gtk_widget_destroy,
        [&](GtkWidget *) { gtk_widget_destroy(parent); },
        [](GtkWidget *) { ktl::end_main_loops(); },
    };
    for (const auto &way : ways) {
        parent = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        GtkWidget *window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
        gtk_widget_set_name(window, "modal");
        // run() blocks until the window is gone, so the way out is arranged first. Each must yield
        // 7, the answer passed in for a cancel.
        when_shown("modal", way);
        EXPECT_EQ(ktl::modal_loop().run(window, parent, 7), 7);
    }
}

TEST_F(Widget, ThreadsAreAnsweredInOrderAndAlsoAtTheEnd) {
    std::vector<int> order;
    std::optional<int> late = 0;
    std::jthread worker([&] {
        ktl::post_to_main_thread([&] { order.push_back(1); });
        ktl::on_main_thread([&] { order.push_back(2); });
        while (!global_prop.ktl_exit)
            std::this_thread::yield();
        // The main thread is on its way into join() and runs no loop, so a call that waited for
        // its answer would hang both. It returns empty instead, and the 0 in late makes that
        // visible.
        late = ktl::on_main_thread([] { return 3; });
    });
    ASSERT_TRUE(wait_until([&] { return order.size() == 2; }));
    ktl::end_main_loops();
    worker.join();
    EXPECT_EQ(order, (std::vector{1, 2}));
    EXPECT_FALSE(late);
}

TEST_F(Widget, WhatIsSwitchedOffStaysHidden) {
    GtkWidget *off = gtk_button_new_with_label("off");
    ktl::set_shown(off, false);
    show(ktl::row({off}));
    EXPECT_FALSE(find(top(), "off"));
    ktl::set_shown(off, true);
    EXPECT_EQ(find(top(), "off"), off);
}

TEST_F(Widget, EveryIconHasAThemeFileAndABuiltInPicture) {
    GtkWidget *sheet = gtk_table_new(1, 1, TRUE);
    int place = 0;
    for (const icon_t &icon : icon_table()) {
        EXPECT_TRUE(file_exists(KTL_ENV->path_icon_active + "/" + icon.file + ".svg")) << icon.file;
        // Seven icons a row: place 9 lands in column 2 of row 1.
        gtk_table_attach_defaults(GTK_TABLE(sheet), ktl::row({icon_get(icon.name), ktl::label(icon.name)}),
                                  place % 7, place % 7 + 1, place / 7, place / 7 + 1);
        place++;
    }
    keep_screenshot(show(sheet, 1300, 500), "icons");

    // A theme with one file, and that one broken.
    icon_de_init();
    KTL_ENV->path_icon_active = env.home.path();
    write_file(env.home / "ICON_exit.svg", "<svg");
    // The built-in pictures are 24 wide, so with 36 asked for the width tells where a picture came
    // from.
    global_prop.icon_w = global_prop.icon_h = 36;
    for (const icon_t &icon : icon_table())
        EXPECT_EQ(gdk_pixbuf_get_width(icon_get_pixbuf(icon.name)), 24) << icon.name;
    for (const char *name :
         {"dlg_ask", "job-delete", "job-edit", "properties", "restore-template-settings",
          "finalize-and-delete", "insert-scan", "replace-scan", "undo_all_changes", "duplex_view"})
        EXPECT_TRUE(icon_get_pixbuf(name)) << name;
    EXPECT_FALSE(icon_get("no such icon"));
    icon_de_init();

    for (int cursor = -1; cursor <= KTL_MAX_CURSOR; cursor++)
        cursor_set(top(), cursor);
    // Panels shrink any other shape to a smear.
    for (GList *logo = ktl_get_logo_list(); logo; logo = logo->next)
        EXPECT_EQ(gdk_pixbuf_get_width(GDK_PIXBUF(logo->data)),
                  gdk_pixbuf_get_height(GDK_PIXBUF(logo->data)));
}
