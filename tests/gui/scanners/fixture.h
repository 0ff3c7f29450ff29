// What the tests of the scanner dialogs share.
#pragma once

#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/scanners/device_finder.h"
#include "gui/scanners/register.h"
#include "gui/scanners/skv_connect.h"
#include "gui/scanners/skv_get_par.h"
#include "gui/script/register.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/register.h"
#include "test-gui/list_rows.h"
#include "test-support/scripted_scanner.h"
#include "test-support/skv_srv.h"

#include <gmock/gmock.h>

namespace ktl::test {

using testing::Contains, testing::ElementsAre, testing::HasSubstr, testing::Not;

// SILENCE leaves the caller waiting for a reply, while RESET breaks the connection off.
inline const scripted_reply OK = text_reply("Status: OK\n"), SILENCE = {.end = scripted_reply::dawdle},
                            RESET = {.end = scripted_reply::reset};

// Each line must bring its own newline: hostname: short becomes two lines, the second being
// Status: OK.
inline scripted_reply info_reply(const std::string &lines) {
    return text_reply(lines + "Status: OK\n");
}

inline std::string absent_host() {
    return "127.0.0.1:" + std::to_string(free_port());
}

// Polls, because texts can change after a click. A false result comes only once the wait has run
// out, so this suits texts that are expected to appear.
inline bool shows(GtkWidget *window, cstr text) {
    return wait_until([&] { return visible_texts(window).find(text.view()) != std::string::npos; });
}

// Gives each test a scripted scanner that answers as a working one. A test replaces a reply by
// calling on again with the same path.
class scanner_test : public gui_test {
protected:
    scanner_test() {
        register_toolkit();
        register_script();
        register_scanners();
        scanner.on("/cgi/skvopen", text_reply("ID: 1\nStatus: OK\n"));
        scanner.on("/cgi/skvclose", OK);
        scanner.on("/cgi/skvinfo", info_reply("hostname: BOOK-0a1b2c3d4e5f\n"));
        scanner.on("/cgi/get", text_reply("dpi: 300 [range] 100 600\nStatus: OK\n"));
    }
    // These caches, signals and flags belong to the process, so they would carry over into the
    // next test.
    ~scanner_test() override {
        ktl_connect_clear_cache();
        ktl_script_signal_all_free();
        tvk_device_finder_set_standalone(false);
        tvk_skv_connect_set_standalone(false);
        tvk_skv_connect_set_auto_close(false);
    }

    static void define(ktl_scanner_cfg_t definition) {
        ASSERT_EQ(ktl_scanner_cfg_write_file(definition, nullptr, nullptr), 0);
    }
    static ktl_scanner_cfg_t defined(cstr id) { return ktl_scanner_cfg_read_file(nullptr, id); }

    scripted_scanner scanner;
};

} // namespace ktl::test
