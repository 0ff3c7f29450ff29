/*
 * Turns the layout text into a flat list of commands, in the order in which they stand. One loop
 * takes a token as the command, decides from its id whether a name or a size must follow, and if
 * so takes the next token as the argument. Nothing is laid out here: the parameter list walks the
 * result later.
 */
#include "gui/parameters/parbox_order.h"

#include "base/text/tvk_lex.h"

#include <cstdio>

std::vector<parbox_order_t> parbox_parse_order(cstr order) {
    static const tvk_keytab_t keywords = {
        {"setting", PARBOX_SETTING},
        {"separator", PARBOX_SEPARATOR},
        {"notebook", PARBOX_NOTEBOOK},
        {"page", PARBOX_PAGE},
        {"page_other", PARBOX_PAGE_OTHER},
        {"page_all", PARBOX_PAGE_ALL},
        {"label_size", PARBOX_LABEL_SIZE},
        {"settings_size", PARBOX_SETTINGS_SIZE},
        {"fixed_size", PARBOX_FIXED_SIZE},
        {"frame", PARBOX_FRAME},
        {"all_settings", PARBOX_ALL_SETTINGS},
        {"display_only_list", PARBOX_DISPLAY_ONLY_LIST},
        {"display_list", PARBOX_DISPLAY_ONLY_LIST},
        {"halt", PARBOX_HALT},
        {"nop", PARBOX_NOP},
    };
    static constexpr const char *size_names[] = {"label_size", "setting_size", "fixed_size"};

    auto lex = tvk_lex_new(&keywords, LEX_ONE_NUMBER | LEX_ESCAPES | LEX_SKIP_LF);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(order.view()));
    std::vector<parbox_order_t> commands;
    for (int cmd; (cmd = tvk_next_token(*lex).id) != LEX_EOF && cmd != PARBOX_HALT;) {
        // Both tests are ranges over the ids, so the order of the enum matters: a command put
        // between PARBOX_PAGE and PARBOX_PAGE_ALL would want a name.
        bool takes_name = cmd == PARBOX_SETTING || (cmd >= PARBOX_PAGE && cmd <= PARBOX_PAGE_ALL);
        bool takes_size = cmd >= PARBOX_LABEL_SIZE && cmd <= PARBOX_FIXED_SIZE;
        if (!takes_name && !takes_size) {
            commands.push_back({cmd});
            continue;
        }
        const tvk_token_t &argument = tvk_next_token(*lex);
        // A quoted string suits both kinds. A setting called like a keyword must be quoted, since
        // the bare word comes with that keyword's id.
        if (argument.id == LEX_STRING || argument.id == (takes_name ? LEX_NAME : LEX_NUMBER))
            commands.push_back({cmd, argument.lexeme});
        else if (takes_name)
            std::printf("parbox_parse_order: ERROR: %s >%s<\n", cmd == PARBOX_SETTING ? "setting" : "page",
                        argument.lexeme.c_str());
        else
            std::printf("parbox_parse_order: ERROR: %s\n", size_names[cmd - PARBOX_LABEL_SIZE]);
    }
    return commands;
}
