// Boxes and choosers: their answers, and that every one of them ends when its ground is taken away.
#include "base/core/log.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/register.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/widget.h"
#include "test-gui/gui_test.h"

#include <algorithm>
#include <gdk/gdkkeysyms.h>
#include <thread>

using namespace ktl::test;

namespace {

using MessageBox = gui_test;

// Returns at once; the press happens when the window appears. A null button closes the window
// instead of pressing anything.
void press_when_shown(const char *window, const char *button) {
    when_shown(window, [button](GtkWidget *box) { button ? click(box, button) : close_window(box); });
}

TEST_F(MessageBox, GivesTheAnswerThatWasPressed) {
    const struct {
        const char *button;
        // The expected result of each of the three calls below. Closing the window counts as "No"
        // for the first two, while the third gives -1, which is none of the values offered.
        int status_yes_no, yes_no, ask;
    } cases[] = {{"Yes", TVK_ANSWER_YES, 1, 5}, {"No", TVK_ANSWER_NO, 0, 9}, {nullptr, TVK_ANSWER_NO, 0, -1}};
    for (const auto &c : cases) {
        press_when_shown("TvkYesNo", c.button);
        EXPECT_EQ(tvk_status_yes_no(top(), nullptr, "Sure?"), c.status_yes_no);
        // The window behind tvk_yes_no is a "TvkEdit", not a "TvkYesNo".
        press_when_shown("TvkEdit", c.button);
        EXPECT_EQ(tvk_yes_no(top(), "Sure?"), c.yes_no);
        press_when_shown("TvkAsk", c.button);
        EXPECT_EQ(tvk_status_ask(nullptr, nullptr, "Sure?", {{"Yes", 5}, {"No", 9}}), c.ask);
    }
}

TEST_F(MessageBox, TakesARealClickAndShowsALongBrokenText) {
    when_shown("TvkYesNo", [](GtkWidget *box) {
        keep_screenshot(box, "yes-no");
        settle();
        GtkWidget *label = TVK_POPUP(box)->m.label;
        int drawn_width = 0;
        pango_layout_get_pixel_size(gtk_label_get_layout(GTK_LABEL(label)), &drawn_width, nullptr);
        // Text drawn wider than its label would be cut off. The 300 letters without a space must
        // be wrapped, or the box would also exceed the limit of 900 pixels.
        EXPECT_LE(drawn_width, label->allocation.width);
        EXPECT_LT(box->allocation.width, 900);
        real_click(find(box, "Yes"));
    });
    // The byte \xff is never valid in UTF-8, which GTK requires for its labels, so the text has to
    // be repaired before it is shown.
    std::string text = "The folder \xff /" + std::string(300, 'x') + " is not empty. Delete it?";
    EXPECT_EQ(tvk_status_yes_no(top(), tvk_status_get_icon(TVK_STATUS_WARNING), text), TVK_ANSWER_YES);
}

TEST_F(MessageBox, WithoutAParentItStaysOpenAndReportsOnce) {
    std::vector<int> answers;
    // Without a parent the call returns the open box and the answer arrives later through the
    // callback. With a parent the same call blocks and returns null, as the table of modal calls
    // below expects.
    GtkWidget *box = tvk_status_yes_no_box(nullptr, nullptr, "Sure?", [&](int a) { answers.push_back(a); });
    // Escape has no effect on a question, so it cannot be left unanswered by accident; the plain
    // message further down does close on it.
    EXPECT_FALSE(gtk_bindings_activate(GTK_OBJECT(box), GDK_Escape, GdkModifierType(0)));
    EXPECT_TRUE(answers.empty());
    click(box, "Yes");
    EXPECT_EQ(answers, std::vector<int>{TVK_ANSWER_YES});

    int closed = 0;
    box = tvk_status_msg_box(nullptr, TVK_STATUS_INFO, "Done", [&] { closed++; });
    gtk_bindings_activate(GTK_OBJECT(box), GDK_Escape, GdkModifierType(0));
    EXPECT_EQ(closed, 1);
}

TEST_F(MessageBox, TheSharedOnesOpenOnlyOnce) {
    GtkWidget *first = tvk_msg_box(top(), "first");
    // While the first box is open, a second call returns that box and its text is dropped.
    EXPECT_EQ(tvk_msg_box(top(), "second"), first);
    EXPECT_EQ(visible_texts(first), "first\nOk\n");
    click(first, "Ok");
    // Pressing "Ok" ended the first box, so this call opens a new one. A null text shows "Info".
    GtkWidget *next = tvk_msg_box(nullptr, nullptr);
    EXPECT_EQ(visible_texts(next), "Info\nOk\n");
    click(next, "Ok");

    when_shown("TvkEdit", [this](GtkWidget *box) {
        // The outer question is still open, so the inner call gives 0 at once and opens no window
        // that would need an answer.
        EXPECT_EQ(tvk_yes_no(top(), "inner"), 0);
        click(box, "Yes");
    });
    EXPECT_EQ(tvk_yes_no(top(), "outer"), 1);
}

TEST_F(MessageBox, NamesTheMissingOcrPrograms) {
    ignore_leaks(); // of GTK's stock icons
    // With false as the second argument no window opens and the result is 0; with true, further
    // down, the box appears and the result is 1.
    EXPECT_EQ(check_tesseract_options(top(), false, OPTION_TESSERACT), 0);
    when_shown("GtkDialog", [](GtkWidget *box) {
        keep_screenshot(box, "ocr");
        EXPECT_TRUE(find(box, "INFO: Please install PDFtk"));
        EXPECT_FALSE(find(box, "INFO: Please install tesseract"));
        click(box, "OK");
    });
    EXPECT_EQ(check_tesseract_options(top(), true, OPTION_TESSERACT), 1);
}

TEST_F(MessageBox, AnotherThreadAsksThroughThePort) {
    ktl::register_toolkit();
    // Both answers are arranged before the thread starts, since its first box may come up as soon
    // as this thread runs the main loop.
    press_when_shown("TvkMsg", "Ok");
    press_when_shown("TvkAsk", nullptr);
    // Zero means no answer yet, which works because the question can only give 2 or 7.
    std::atomic<int> answer = 0;
    std::jthread worker([&] {
        ktl::ui_port.message("Disk full", TVK_STATUS_ERROR);
        answer = ktl::ui_port.question("Again?", {{"Yes", 2}}, 7);
    });
    // The worker is blocked until the main thread has shown its boxes, so this thread has to keep
    // the main loop running. Joining the worker here instead would leave both waiting for each
    // other.
    EXPECT_TRUE(wait_until([&] { return answer != 0; }));
    // The question was closed without a press, so it gives the fallback 7 and not the 2 of its
    // only button.
    EXPECT_EQ(answer, 7);
    EXPECT_EQ(ktl::ui_port.button_color(), ktl::parse_color("#ffffff"));
    EXPECT_EQ(ktl::parse_color("Dark Orange"), ktl::parse_color("#ff8c00"));
    EXPECT_FALSE(ktl::parse_color("no colour"));
}

// Each call is true when it gave the answer of a window that was closed.
const struct {
    const char *window;
    bool (*run)(GtkWidget *parent);
} modal_calls[] = {
    {"TvkMsg", [](GtkWidget *p) { return tvk_status_msg_box(p, TVK_STATUS_ERROR, "x") == nullptr; }},
    {"TvkYesNo", [](GtkWidget *p) { return tvk_status_yes_no(p, nullptr, "x") == TVK_ANSWER_NO; }},
    {"TvkYesNo",
     [](GtkWidget *p) {
         int answer = 0;
         // With a parent the box runs to its end inside the call. The left side is evaluated
         // first, so the answer has already been reported when the right side compares it.
         return !tvk_status_yes_no_box(p, nullptr, "x", [&](int a) { answer += a; })
                && answer == TVK_ANSWER_NO;
     }},
    {"TvkAsk",
     [](GtkWidget *p) {
         return tvk_status_ask(p, nullptr, "x", {{"A", 5}}) == -1;
     }},
    {"TvkEdit", [](GtkWidget *p) { return tvk_yes_no(p, "x") == 0; }},
    {"GtkDialog", [](GtkWidget *p) { return check_tesseract_options(p, true, 0) == 1; }},
    {"GtkFileChooserDialog", [](GtkWidget *p) { return !file_sel_write(p, "x", nullptr, "name"); }},
};

TEST_F(MessageBox, EveryModalWindowEndsWithItsParentItselfAndTheProgram) {
    skip_window_checks();
    ignore_leaks();
    for (const auto &call : modal_calls)
        for (int way = 0; way < 3; way++) {
            // Way 0 destroys the parent, way 1 ends the window itself, and way 2 ends all main
            // loops, as when the program quits.
            SCOPED_TRACE(call.window + std::to_string(way));
            // The calls get the button and not its window, so they must also cope with a parent
            // that is only a child widget.
            GtkWidget *parent = gtk_window_new(GTK_WINDOW_TOPLEVEL), *button = gtk_button_new();
            gtk_container_add(GTK_CONTAINER(parent), button);
            gtk_widget_show_all(parent);
            // Becomes null when the widget is destroyed, so the check after the call can tell a
            // window that is gone from one that is still there.
            ktl::weak<> box;
            when_shown(call.window, [&](GtkWidget *shown) {
                box = shown;
                if (way == 2)
                    ktl::end_main_loops();
                else if (way == 1 && GTK_IS_FILE_CHOOSER(shown))
                    close_window(shown); // GTK's chooser does not survive a sudden end
                else
                    gtk_widget_destroy(way ? shown : parent);
            });
            EXPECT_TRUE(call.run(button));
            EXPECT_FALSE(box && gtk_widget_get_visible(box.get()));
            if (way == 2) {
                EXPECT_TRUE(call.run(button)) << "and none opens afterwards";
            }
            // Without this no window would open in the rounds that follow a way 2.
            ktl::reopen_main_loops();
        }
}

class FileChooser : public gui_test {
protected:
    FileChooser() { ignore_leaks(); }

    // The chooser reads its folder in the background.
    static void accept_when_it_offers(const std::string &file, const char *button) {
        // Captures by value, because the handler runs after this function has returned.
        when_shown("GtkFileChooserDialog", [=](GtkWidget *chooser) {
            // Pressing the button before the chooser has picked up the proposed file would accept
            // nothing or something else, so the press waits until the name matches.
            EXPECT_TRUE(wait_until([&] {
                g_autofree char *name = gtk_file_chooser_get_filename(GTK_FILE_CHOOSER(chooser));
                return cstr(name) == file;
            }));
            keep_screenshot(chooser, "chooser");
            click(chooser, button);
        });
    }

    temp_dir dir;
};

TEST_F(FileChooser, ProposesAFileInAFolderWrittenWithBackslashes) {
    write_file(dir / "page.tif", "x");
    std::string folder = dir.path();
    std::ranges::replace(folder, '/', '\\');
    accept_when_it_offers(dir / "page.tif", "Open");
    EXPECT_EQ(file_sel_read(top(), "Open it", folder, "page.tif"), dir / "page.tif");
}

TEST_F(FileChooser, SavesInTheHomeFolderWhenItIsGivenNoneThatExists) {
    const std::string offered = std::string(g_get_home_dir()) + "/no such page.tif";
    for (const std::string &folder : {std::string(), dir / "gone"}) {
        accept_when_it_offers(offered, "Save");
        EXPECT_EQ(file_sel_write(top(), "Keep it", folder, "no such page.tif"), offered);
    }
}

TEST_F(FileChooser, AsksBeforeReplacingAndThatQuestionEndsWithTheProgram) {
    write_file(dir / "old.log", "x");
    accept_when_it_offers(dir / "old.log", "Save");
    // Ending the loops counts as a refusal: the result below is empty, so the caller gets no name
    // under which to replace the old file.
    when_shown("TvkAsk", [](GtkWidget *) { ktl::end_main_loops(); });
    EXPECT_EQ(file_sel_write(top(), "Keep it", dir.path(), "old.log"), std::nullopt);
}

TEST_F(FileChooser, NamesTheFileToReplaceAndStaysOpenAfterARefusal) {
    write_file(dir / "old.log", "x");
    accept_when_it_offers(dir / "old.log", "Save");
    bool agreed = false;
    when_shown("TvkAsk", [&](GtkWidget *question) {
        keep_screenshot(question, "replace");
        EXPECT_NE(visible_texts(question).find(dir / "old.log"), std::string::npos);
        // The question is transient for the chooser, which is how the handler gets hold of it. The
        // reference is weak because the chooser may be gone when the posted click runs.
        ktl::weak chooser(GTK_WIDGET(gtk_window_get_transient_for(GTK_WINDOW(question))));
        click(question, "Cancel");
        when_shown("TvkAsk", [&](GtkWidget *again) {
            agreed = true;
            click(again, "Overwrite");
        });
        // Posted, not called directly, so that this handler can return and the cancelled question
        // can finish before "Save" is pressed again.
        ktl::post_to_main_thread([chooser] { click(chooser.get(), "Save"); });
    });
    EXPECT_EQ(file_sel_write(top(), "Keep it", dir.path(), "old.log"), dir / "old.log");
    EXPECT_TRUE(agreed);
}

TEST_F(FileChooser, ListsSeveralFilesOfThePatterns) {
    for (const char *name : {"a.tif", "b.jpg", "c.txt"})
        write_file(dir / name, "x");
    when_shown("GtkFileChooserDialog", [](GtkWidget *widget) {
        GtkFileChooser *chooser = GTK_FILE_CHOOSER(widget);
        // The selection is repeated because files that are read later are not covered by an
        // earlier one. The filter hides "c.txt", so two files are the full set.
        EXPECT_TRUE(wait_until([&] {
            gtk_file_chooser_select_all(chooser);
            return g_slist_length(gtk_file_chooser_get_filenames(chooser)) >= 2;
        }));
        click(widget, "Open");
    });
    // Patterns are separated by "::".
    EXPECT_EQ(file_sel_multiple_unix(top(), "Import", dir.path(), "*.tif::*.jpg"),
              (std::vector{dir / "a.tif", dir / "b.jpg"}));
}

TEST_F(FileChooser, AnErrorBoxSavesTheLog) {
    LogOpen(dir / "run.log", LOG_OPEN_NEW, "1");
    when_shown("TvkMsg", [&](GtkWidget *box) {
        keep_screenshot(box, "error");
        choose_when_asked(dir / "copy.log");
        // Saving the log does not close the box, so "Ok" is still needed to end the call below.
        click(box, "Save log file");
        click(box, "Ok");
    });
    tvk_status_msg_box(top(), TVK_STATUS_ERROR, "The scanner does not answer.");
    LogClose();
    // The copy was made while the box was open, so the message must have been logged before the
    // user could press a button.
    EXPECT_NE(read_file(dir / "copy.log").find("The scanner does not answer."), std::string::npos);
}

} // namespace
