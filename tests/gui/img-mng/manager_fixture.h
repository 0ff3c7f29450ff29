// An image manager in a window, on a job of real pages.
#pragma once

#include "gui/img-mng/img_mng_parts.h"
#include "gui/img-mng/img_view.h"
#include "gui/script/module.h"
#include "gui/view/view.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"
#include "test-pages/capture_folder.h"

#include <sstream>

namespace ktl::test {

// A test calls show_manager() and open(), or start_with() for both and some pages, then drives the
// manager by its functions or by send(). Work in the background and the loading of pictures end
// later, so work_done() or drawn() must come before their results are read.
class manager_fixture : public gui_test {
protected:
    manager_fixture() { ktl_script_change_state("state-scan-ready"); }
    void TearDown() override {
        // The capture path is kept outside the fixture and would otherwise still name this test's
        // folder in the next one.
        gui_test::TearDown();
        script_module_set_job_capture_path(nullptr, 0);
    }

    void show_manager(int x = 2, int y = 1) {
        manager = tvk_img_mng_new(x, y);
        // The latest text replaces the one before, while texts that ask for a box are also
        // collected in order.
        tvk_img_mng_set_status_func(manager, [this](cstr text, unsigned flags) {
            said = text.str();
            if (flags & TVK_STATUS_POPUP_OK)
                boxes.push_back(said);
            return 0;
        });
        show(manager, 1366, 594);
    }

    bool open(cstr capture) {
        // The listener writes its result through the pointer. Starting at -1 makes a signal that
        // nobody answers count as a failure.
        int opened = -1;
        script_module_set_job_capture_path(capture, 0);
        ktl_script_signal_send("signal-ktl-job-changed", nullptr, {.user_data = &opened});
        return opened == 1;
    }

    static int send(const std::string &name, cstr msg = nullptr) {
        return ktl_script_signal_send("signal-img-mng-" + name, msg);
    }

    // A sheet with a page for each word, which its settings are.
    void scan(const std::string &sheet, bool of_scan = false) {
        // A failed ASSERT leaves this helper, not the test that called it.
        ASSERT_TRUE(tvk_img_mng_begin(manager));
        std::istringstream words(sheet);
        for (std::string word; words >> word;) {
            const std::string image = job.file("");
            write_jpeg(image, {.width = 248, .height = 350});
            ASSERT_TRUE(tvk_img_mng_new_image(manager, IMG_TYPE_JFIF));
            // Image and information are moved, not copied, into the job. The information comes
            // from a page made for the word, so words() can read the word back as its settings.
            for (auto [file, typ] :
                 {std::pair(image, IMG_DATA_IMAGE), {*job.page(word)[2].file, IMG_DATA_INFO}})
                ASSERT_TRUE(tvk_img_mng_put_data(manager, {file, typ, IMG_ACTION_MOVE, IMG_TYPE_JFIF}));
        }
        ASSERT_TRUE(tvk_img_mng_commit(manager, of_scan));
    }
    void start_with(std::initializer_list<const char *> words) {
        show_manager();
        ASSERT_TRUE(open(job.capture));
        for (const char *word : words)
            scan(word);
    }

    TvkImgMng &self() { return img_mng::manager(manager); }
    img_store &store() { return *self().m.store; }
    int place() { return self().m.current; }
    GtkWidget *view(std::size_t index) { return tvk_img_view_get_view(self().m.cells.at(index)); }
    // The settings of all pages; "?" for one without.
    std::string words() {
        std::string all;
        for (int i = 1; i <= store().count(); i++) {
            // Pages count from 1. An information file without settings gives an empty text, but a
            // missing value throws at value() and fails the test.
            const std::string word = page_info_get(store().file(i, IMG_DATA_INFO), "settings").value();
            all += (i > 1 ? " " : "") + (word.empty() ? "?" : word);
        }
        return all;
    }
    [[nodiscard]] bool work_done() {
        const bool done = wait_until([&] { return !self().m.work.is_running(); });
        // Lets the main loop handle what the finished work has left for it.
        settle();
        return done;
    }
    [[nodiscard]] bool drawn() {
        // Looks at the visible cells alone; pages outside them are not waited for.
        return wait_until([&] {
            return std::ranges::none_of(
                self().m.cells, [](GtkWidget *cell) { return tvk_view_busy(tvk_img_view_get_view(cell)); });
        });
    }

    capture_folder job;
    GtkWidget *manager = nullptr;
    std::string said;
    std::vector<std::string> boxes;
};

} // namespace ktl::test
