// For tests of the bars and their command words.
#pragma once

#include "../parameters/par_fixture.h"
#include "gui/signals/hotkey.h"

namespace ktl::test {

class bar_fixture : public par_fixture {
protected:
    // What the command word prints for this rest of a statement.
    static std::string say(int (*word)(hotkey_t &, GtkWidget *), GtkWidget *bar, const std::string &text) {
        std::string printed;
        auto hotkey = hotkey_new();
        hotkey->print_func = [&](cstr piece) { printed += piece.view(); };
        tvk_lex_set_buf(*hotkey->lex, tvk_lex_buf_mem_new(text));
        word(*hotkey, bar);
        return printed;
    }
};

} // namespace ktl::test
