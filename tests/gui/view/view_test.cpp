/*
 * Drives a live view widget with pointer and key input and checks what it shows, reports and
 * generates. The fixture writes a small preview and a large image of the same page, builds the
 * view and keeps its canvas. Loading and gestures finish later than the calls that start them, so
 * tests wait for a visible state before they check anything. The last test needs no widget: it
 * turns an area into scan parameters.
 */
#include "gui/toolkit/msg.h"
#include "gui/toolkit/widget.h"
#include "gui/view/draw.h"
#include "gui/view/user_format.h"
#include "gui/view/view.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"

#include <thread>

using namespace ktl::test;

class View : public gui_test {
protected:
    void SetUp() override {
        // The preview is a third of the image in both directions, so either file shows the same
        // page in the same proportions.
        write_jpeg(preview, {.width = 600, .height = 400});
        write_tiff(image, {.width = 1800, .height = 1200});
        view = tvk_view_new("TestView", 0);
        tvk_view_create_toolbar_top(view, VIEW_APP_KTL);
        tvk_view_create_toolbox(view);
        tvk_view_set_popup_menu(view);
        // The callback keeps the latest text in the fixture and returns 0. It holds this, so the
        // view must not report anything after the fixture is gone.
        tvk_view_set_status_func(view, [this](cstr text, unsigned) { return reported = text.str(), 0; });
        show(view, 760, 520);
        // The cast checks nothing; it relies on the widget found as "canvas" being a TvkDraw.
        canvas = reinterpret_cast<TvkDraw *>(find(view, "canvas"));
    }
    // A failed ASSERT leaves only this helper, and the calling test carries on.
    void load(const view_page_t &page) {
        tvk_view_show(view, page);
        ASSERT_TRUE(wait_until([&] { return !tvk_view_busy(view); }));
        settle();
    }
    // In shares of the page, which is fitted.
    void move_to(double x, double y, std::vector<std::string> then) {
        // Works from the middle of the canvas, where the middle of the fitted page lies. At a zoom
        // of 0.4, for example, x = 0.1 is (0.1 - 0.5) * 1800 * 0.4 = 288 pixels to the left of it.
        // The factors are the size of the large image, so another page size would put the pointer
        // elsewhere.
        const GtkAllocation &room = GTK_WIDGET(canvas)->allocation;
        auto words = pointer_to(GTK_WIDGET(canvas), int(room.width / 2 + (x - 0.5) * 1800 * canvas->m.zoom),
                                int(room.height / 2 + (y - 0.5) * 1200 * canvas->m.zoom));
        // The extra words follow the move in the same command, so a button is pressed or released
        // only at the new place.
        words.insert(words.end(), then.begin(), then.end());
        xdotool(words);
        settle();
    }
    void drag(double x0, double y0, double x1, double y1) {
        move_to(x0, y0, {"mousedown", "1"});
        // The press has to arrive before the pointer moves on, and the release before the caller
        // looks at the model; otherwise a check could see a half-finished gesture.
        ASSERT_TRUE(wait_until([&] { return tools().is_dragging(); }));
        move_to(x1, y1, {"mouseup", "1"});
        ASSERT_TRUE(wait_until([&] { return !tools().is_dragging(); }));
    }
    tool_root_t &tools() { return tvk_view_get_tool_root(view); }

    std::string preview = env.home / "preview", image = env.home / "image", reported;
    GtkWidget *view = nullptr;
    TvkDraw *canvas = nullptr;
};

TEST_F(View, LoadsTheImageOnlyWhenTheZoomNeedsIt) {
    load({preview, image});
    EXPECT_EQ(canvas->m.picture.width(), 600);
    EXPECT_TRUE(find(view, "1800 × 1200 px"));
    // At full size the 600 pixels of the preview no longer suffice, so the image is loaded now,
    // and the wider picture arrives some time later.
    click(view, "Original size");
    EXPECT_TRUE(wait_until([&] { return canvas->m.picture.width() == 1800; }));
    keep_screenshot(view, "view-zoomed");
    double before = canvas->m.across->value;
    tvk_view_move_right(view, 2);
    EXPECT_GT(canvas->m.across->value, before);
}

TEST_F(View, TheNewestPageWins) {
    write_png(env.home / "small");
    // The main thread is blocked in join, so its main loop can handle neither page before both
    // have been sent. The second one must then replace the first, whichever takes longer to load.
    std::jthread([&] {
        for (const TvkViewImage &page :
             {TvkViewImage{.file = image}, {.name = "last", .file = env.home / "small"}})
            thread_signal_emit(view, "put_image", std::make_shared<TvkViewImage>(page));
    }).join();
    EXPECT_TRUE(wait_until([&] { return find(view, "61 × 47 px") && find(view, "last"); }));
    tvk_view_show(view, {.image = image});
    gtk_widget_destroy(view); // while it loads
}

TEST_F(View, SaysWhatIsWrongWithAPage) {
    // A missing preview is no error as long as the image itself can be shown.
    load({env.home / "no preview", image});
    EXPECT_TRUE(tvk_view_if_image_present(view));
    load({.image = env.home / "moved away"});
    EXPECT_FALSE(tvk_view_if_image_present(view));
    EXPECT_EQ(reported, "");

    // With the page size given, the preview can stand in for the image, and the loss is noticed
    // only when the zoom asks for the full picture.
    load({preview, env.home / "lost", 1800, 1200});
    tvk_view_zoom_org(view);
    EXPECT_TRUE(wait_until([&] { return reported == "The image file is missing"; }));
    // Without this, the old message would end the next wait at once.
    reported.clear();

    write_file(image, "hello");
    load({preview, image, 1800, 1200});
    tvk_view_zoom_org(view);
    EXPECT_TRUE(wait_until([&] { return !reported.empty(); }));
    // A file that cannot be read as an image does not take the preview off the canvas.
    EXPECT_TRUE(tvk_view_if_image_present(view));
    load({.image = image});
    keep_screenshot(view, "view-error");
}

TEST_F(View, AreasAreDrawnAndChangedWithThePointer) {
    load({preview, image});
    click(view, "Draw the area to keep");
    // The width is (0.4 - 0.1) * 1800 = 540. The pointer stops only at whole screen pixels, each
    // of which covers several page pixels when fitted, hence the tolerance.
    drag(0.1, 0.1, 0.4, 0.5);
    ASSERT_EQ(tools().model().areas.size(), 1u);
    EXPECT_NEAR(tools().selected()->w, 540, 8);
    // Starts on the right edge and halfway down it, away from the corners: 0.05 * 1800 = 90 more
    // makes 630.
    drag(0.4, 0.3, 0.45, 0.3); // its right side
    EXPECT_NEAR(tools().selected()->w, 630, 8);
    // The area starts at 180 and is pulled 360 to the left. It stops at 0 and must keep its width
    // instead of being cut off.
    drag(0.2, 0.2, 0.0, 0.2); // as a whole, against the edge
    EXPECT_EQ(tools().selected()->x, 0);
    EXPECT_NEAR(tools().selected()->w, 630, 8);
    gtk_entry_set_text(GTK_ENTRY(find(view, "area-name")), "plate");
    tools().duplicate(true);
    keep_screenshot(view, "view-areas");
    auto lines = tvk_view_gen_parlist(view, false, 0, "", 1);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_NE(lines[1].find("plate"), std::string::npos);

    drag(0.9, 0.9, 0.9, 0.9); // a mere click draws nothing
    click(view, "Remove all areas");
    // Without areas there is no save string at all, rather than an empty one.
    EXPECT_FALSE(tvk_view_get_save_str(view));
    tools().undo();
    // Equal lines show both that undo restores the areas with their names and that the click above
    // added none.
    EXPECT_EQ(tvk_view_gen_parlist(view, false, 0, "", 1), lines);

    tvk_view_destroy_tools(view);
    click(view, "Split into left and right");
    // The split ends up where the button is released, at 0.5 * 1800 = 900, not where it was
    // pressed.
    drag(0.3, 0.5, 0.5, 0.6);
    auto pages = tool_model_pages(tools().model());
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_NEAR(pages[1].x, 900, 8);
}

TEST_F(View, AreasFollowThePageSizeWithoutDrifting) {
    // On the 600 pixel page, x becomes 101 / 3 = 33.7, rounded to 34. Scaling that back would give
    // 102, so 101 at the end shows that the rounded value is not the source of the next one.
    tvk_view_set_save_str(view, "width=1800 height=1200\nkind=128 x=101 y=101 w=500 h=500", 0);
    load({.image = preview});
    EXPECT_EQ(tools().model().areas.at(0).x, 34);
    load({.image = image});
    EXPECT_EQ(tools().model().areas.at(0).x, 101);
}

TEST_F(View, ANarrowOneKeepsApplyAndUndo) {
    // Within reach means found, mapped and with the right edge inside the view; only the
    // horizontal position counts.
    auto is_within_reach = [&](const char *name) {
        GtkWidget *button = find(view, name);
        int right = 0, top = 0;
        return button && gtk_widget_get_mapped(button)
               && gtk_widget_translate_coordinates(button, view, button->allocation.width, 0, &right, &top)
               && right <= view->allocation.width;
    };
    for (int width : {330, 760}) {
        // A window cannot be made smaller than its size request, so the request has to change
        // along with the size.
        gtk_widget_set_size_request(top(), width, 300);
        gtk_window_resize(GTK_WINDOW(top()), width, 300);
        ASSERT_TRUE(wait_until([&] { return view->allocation.width == width; }));
        settle();
        EXPECT_TRUE(is_within_reach("Fit to window")
                    && is_within_reach("Back to the page as it was scanned"));
        // This button is the one that gives way: it must be out of reach at 330 and back at 760.
        EXPECT_EQ(is_within_reach("Full screen"), width == 760);
    }
}

TEST_F(View, ComesBackFromTheFullScreen) {
    load({preview, image});
    click(view, "Full screen");
    ASSERT_TRUE(wait_until([&] { return GTK_WIDGET(canvas)->allocation.width > 1300; }));
    // The middle of the page is the middle of the canvas at any zoom, so the position holds in the
    // full screen too.
    move_to(0.5, 0.5, {"key", "Escape"});
    EXPECT_TRUE(wait_until([&] { return find(view, "canvas"); }));
    tvk_view_set_fullscreen(view); // and the view's end takes that window along
    gtk_widget_destroy(view);
}

TEST(UserFormat, LiesOnTheBedWhateverTheRotation) {
    auto par = std::make_shared<skv_par_t>();
    // Unit and document size start with other values than the result needs, so both must be
    // switched for the measures to count.
    for (const char *line : {"user_unit: mil [enum] mm mil", "docsize: maxl [enum] maxl user",
                             "rotation: 90 [enum] 0 90", "user_x: 0 [range] 0 999", "user_y: 0 [range] 0 999",
                             "user_w: 0 [range] 0 999", "user_h: 0 [range] 0 999"})
        skv_par_add_entry_from_str(par.get(), line, 1);
    // The bed's top left corner is the image's top right one.
    tool_write_user_format(*par, {2000, 3000}, {TOOL_FORMAT, 1500, 0, 500, 1000}, 254);
    EXPECT_EQ(skv_par_gen_str(par.get()),
              "user_unit:mm+docsize:user+rotation:90+user_x:0+user_y:0+user_w:100+user_h:50");
}
