// A session with a scanner that answers as the test tells it.
#pragma once

#include "skv-client/session/skv.h"
#include "test-support/scripted_scanner.h"

#include <gtest/gtest.h>

namespace ktl::test {

inline const scripted_reply OK = text_reply("Status: OK\r\n");
inline const scripted_reply FORGOTTEN = text_reply("  Status: ERROR 02: Invalid Session ID\r\n");

class SkvSession : public testing::Test {
protected:
    SkvSession() {
        skv_init("Test Agent/1");
        skv_set_host(s, scanner.host());
    }

    void open(const char *id = "1") {
        skv_set_id(s, id);
        s->open = 1;
    }

    scripted_scanner scanner;
    std::shared_ptr<tvk_skv_t> session = skv_new_req();
    tvk_skv_t *s = session.get();
};

} // namespace ktl::test
