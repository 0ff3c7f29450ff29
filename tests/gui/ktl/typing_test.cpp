// What an operator types, with keys that scan, turn pages and leave the job in the middle of a word.
#include "test-ktl/workstation.h"

#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/job-pages/variables/index_form.h"
#include "gui/signals/register.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "img-list/page_info.h"
#include "job/job_definition.h"
#include "job/job_files.h"
#include "test-gui/gui_test.h"
#include "test-gui/list_rows.h"
#include "test-images/images.h"
#include "test-pages/capture_folder.h"

#include <gmock/gmock.h>

using namespace ktl::test;

namespace {

class Typing : public gui_test {
protected:
    // The form is written into the book template and its definition generated before the station
    // starts, so the program begins with both fields in place. The checks are EXPECT because
    // ASSERT returns from the function, which a constructor does not allow.
    Typing() {
        // Books have a chapter, which begins on a page, and a leaf number, which is the page's own.
        const std::string book = ktl::job_template_path("book").value();
        const index_variable_t chapter{
            .storage_class = INDEX_STORAGE_PERSISTENT, .label = "Chapter", .var = "chapter"},
            leaf{.element = INDEX_ELEMENT_SPIN,
                 .data_typ = INDEX_DATA_INT,
                 .storage_class = INDEX_STORAGE_LOCAL,
                 .label = "Leaf",
                 .var = "leaf",
                 .max = 900};
        EXPECT_TRUE(index_form_write(
            {index_field_of_variable(chapter, INDEX_TYP_PAGE), index_field_of_variable(leaf, INDEX_TYP_PAGE)},
            book + "/page-index-script", INDEX_TYP_PAGE));
        EXPECT_EQ(job_definition_generate(book), 0);
        station.emplace(env.home.path());
        for (GtkWidget *cell : m().cells)
            click(cell, "Open/Close");
        settle();
    }
    // The station goes before the environment and the base fixture. It is an optional for this
    // reason: as a plain member it would be destroyed only after TearDown.
    void TearDown() override {
        station.reset();
        ktl_env_deinit();
        gui_test::TearDown();
    }

    decltype(TvkImgMng::m) &m() { return ktl::img_mng::manager(station->ktl->m.img_mng).m; }

    // Of the current page: the entry in the form behind that label.
    GtkWidget *field(const char *type) {
        return find(
            find(ktl::img_mng::current_cell(ktl::img_mng::manager(station->ktl->m.img_mng)), "TvkImgCmd"),
            type);
    }
    // ctrl+a selects the old content so that the text replaces it. Keys arrive through the X
    // server some time after xdotool sends them, hence the wait for the whole text.
    void type_into(GtkWidget *entry, const char *text) {
        real_click(entry);
        xdotool({"key", "ctrl+a"});
        xdotool({"type", text});
        EXPECT_TRUE(wait_until([&] { return cstr(gtk_entry_get_text(GTK_ENTRY(entry))) == text; })) << text;
    }
    void press(const char *key) { xdotool({"key", key}); }
    // The scan has ended, and the key that started it is done.
    bool is_idle() {
        return wait_until([] { return !global_flags.flags && !signal_hotkey_running(); });
    }

    // What the pages have, with a blank between them; "-" for nothing.
    std::string values(const std::string &var) {
        // The files are read only once names has caught up with every page, for which it gets at
        // most 20 seconds.
        EXPECT_TRUE(m().names->catch_up(m().store->count(), std::chrono::seconds(20)));
        std::string all;
        for (int place = 1; place <= m().store->count(); place++)
            all += (place > 1 ? " " : "") + value_in(m().store->file(place, IMG_DATA_PAGE_INDEX), var);
        return all;
    }
    // A stored integer 12 and a stored string "12" both give "12". A missing file, a missing item
    // and an empty string all give "-". With "local.leaf" as var, the item looked up is
    // "book.local.leaf".
    static std::string value_in(const std::string &file, const std::string &var) {
        const auto cfg = ktl_cfg_open_read(file);
        ktl_cfg_handle_t item = cfg ? ktl_cfg_search_item(&cfg->item, "book." + var) : nullptr;
        if (!item)
            return "-";
        const auto *number = std::get_if<std::int64_t>(&item->data);
        const std::string text = number ? std::to_string(*number) : std::get<std::string>(item->data);
        return text.empty() ? "-" : text;
    }

    std::optional<workstation> station;
};

TEST_F(Typing, EveryWayToLeaveAPageTakesTheNumberThatIsBeingTyped) {
    for (const char *key : {"F5", "F7", "alt+Left", "ctrl+j"}) {
        // A new job for each key, so that a 12 from the round before cannot satisfy the check.
        station->new_job();
        station->scan(1);
        station->scan(2);
        settle();
        // The path is taken before the key is pressed, so the check reads this page's file
        // whatever page or job the key leads to.
        const std::string file = m().store->file(2, IMG_DATA_PAGE_INDEX);
        type_into(field("GtkSpinButton"), "12");
        if (cstr(key) == "ctrl+e")
            when_shown("TvkJob", [](GtkWidget *window) {
                settle();
                click(window, "Cancel");
            });
        press(key);
        EXPECT_TRUE(wait_until([&] { return value_in(file, "local.leaf") == "12"; })) << key;
        EXPECT_TRUE(is_idle());
    }
}

// The chapter is typed right after F5, without waiting for the scan, and must end up in the entry
// of the new page, where it replaces the value carried over from the page before. The last round
// makes pages 4 and 5: page 4 gets no typing and keeps Europe, page 5 gets Egypt.
TEST_F(Typing, WhatFollowsF5IsForTheNewPage) {
    station->scan(1);
    settle();
    type_into(field("GtkEntry"), "Asia");
    for (const char *chapter : {"Africa", "Europe"}) {
        const int pages = station->page_count();
        press("F5");
        xdotool({"type", chapter});
        EXPECT_TRUE(wait_until([&] { return station->page_count() > pages; }) && is_idle());
        settle();
        EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(field("GtkEntry"))), chapter);
    }
    // The second one is pressed during the first scan.
    xdotool({"key", "F5", "F5"});
    xdotool({"type", "Egypt"});
    EXPECT_TRUE(wait_until([&] { return station->page_count() == 5; }) && is_idle());
    settle();
    EXPECT_EQ(values("persistent.chapter"), "Asia Africa Europe Europe Egypt");
    keep_screenshot(station->window, "typing");
}

TEST_F(Typing, AFieldShowsWhatIsStoredWhenTheDiskIsFull) {
    station->scan(1);
    settle();
    type_into(field("GtkEntry"), "Asia");
    // The answer is set up before the key that brings up the message. The typed "n" would make
    // "Asian", which cannot be stored, so the entry has to go back to "Asia" to agree with the
    // file.
    const auto said = answer_when_shown("TvkMsg", "Ok");
    {
        const full_disk full(0);
        xdotool({"type", "n"});
        EXPECT_TRUE(wait_until([&] { return !said->empty(); }));
    }
    EXPECT_STREQ(gtk_entry_get_text(GTK_ENTRY(field("GtkEntry"))), "Asia");
    EXPECT_EQ(values("persistent.chapter"), "Asia");
}

TEST_F(Typing, PagesOfABatchAndAnImportLeaveTheWindowWhereSomebodyIsTyping) {
    station->scan(1);
    settle();
    real_click(field("GtkEntry"));
    station->start_batch(1);
    // One letter for each round of new pages, so that pages keep arriving in the middle of the
    // word. The keys reach the entry of page 1 only if no new page takes over the window.
    for (const char letter : std::string("Asia")) {
        const int pages = station->page_count();
        xdotool({"type", std::string(1, letter)});
        EXPECT_TRUE(wait_until([&] { return station->page_count() > pages; }));
    }
    ktl_script_signal_send("signal-batch-stop");
    ASSERT_TRUE(is_idle());
    EXPECT_EQ(m().current, 1);
    // Page 2 was there before the last letter was typed, so a full "Asia" on it shows that later
    // letters reach it too. Only page 1 counts as typed. StartsWith is used because the batch may
    // have scanned more pages.
    EXPECT_THAT(values("persistent.chapter"), testing::StartsWith("Asia Asia Asia"));
    EXPECT_THAT(values("typed.chapter"), testing::StartsWith("1 - -"));

    std::vector<std::string> files(4);
    for (std::size_t i = 0; i < files.size(); i++)
        write_png(files[i] = env.home / std::to_string(i), {.width = 90});
    const int pages = station->page_count();
    real_click(find(station->window, "user_name"));
    ASSERT_EQ(ktl::img_mng::import_files(ktl::img_mng::manager(station->ktl->m.img_mng), files), 0);
    for (int i = 1; i <= 4; i++) {
        xdotool({"type", "x"});
        // At least, not exactly: more than one imported page may have arrived since the last
        // letter.
        EXPECT_TRUE(wait_until([&] { return station->page_count() >= pages + i; }));
    }
    press("F5");
    // Four imported pages and the one scanned by F5. What was typed belongs to page 1, and the
    // first imported page must have none of it.
    ASSERT_TRUE(wait_until([&] { return station->page_count() == pages + 5; }) && is_idle());
    EXPECT_EQ(page_info_get(m().store->file(1, IMG_DATA_INFO), "user_name"), "xxxx");
    EXPECT_EQ(page_info_get(m().store->file(pages + 1, IMG_DATA_INFO), "user_name"), "");
}

} // namespace
