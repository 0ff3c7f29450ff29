/*
 * Holds the answers given as long as no window is there to ask: each function set here writes to
 * the log and returns at once, so that code below the windows can call it without a test.
 * color_by_name is not named here and keeps the initialiser from its declaration.
 */
#include "common/ui_port.h"

#include "base/core/log.h"

#include <cstdio>

namespace ktl {

ui_port_t ui_port = {
    .message =
        [](cstr text, unsigned) {
            std::fprintf(stderr, "%s\n", text.c_str());
            LogPrint(1, "ui_port: no window for message >%s<\n", text.c_str());
        },
    .question =
        [](cstr text, const std::vector<ui_answer> &, int otherwise) {
            LogPrint(1, "ui_port: no window for question >%s<, answer %d\n", text.c_str(), otherwise);
            return otherwise;
        },
    .status =
        [](cstr text, unsigned flags) {
            LogPrint(1, "ui_port: no window for status >%s<\n", text.c_str());
            // With 0x82, a warning that also asks, the answer is TVK_ANSWER_NO; with 0x80 alone it
            // is 0.
            return flags & TVK_STATUS_POPUP_YES_NO ? TVK_ANSWER_NO : 0;
        },
    .signal =
        [](cstr name, cstr message) {
            LogPrint(1, "ui_port: no window for signal >%s<>%s<\n", name.c_str(), message.c_str());
            return 0;
        },
    .save_file =
        [](cstr title, cstr name, cstr) {
            LogPrint(1, "ui_port: no window for >%s<, >%s< not saved\n", title.c_str(), name.c_str());
            return std::nullopt;
        },
    .first_setup = [] { LogPrint(1, "ui_port: no window for the first set-up\n"); },
    .start_remote_ctrl = [](int port) { LogPrint(1, "ui_port: no remote control on port %d\n", port); },
    .init_modes = [] { LogPrint(1, "ui_port: no user rights\n"); },
    .button_color =
        [] {
            LogPrint(1, "ui_port: no button to take a colour from\n");
            // The result is dereferenced without a test, so the text must stay one that
            // parse_color can read.
            return *parse_color("#d6d6d6");
        },
};

} // namespace ktl
