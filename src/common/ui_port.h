// The way from code without windows to the person at the screen.
//
// A windowed program fills the table at its start, before other threads run. As long as it has not, every
// function leaves a line in the log and answers with its default.
#pragma once

#include "base/core/cstr.h"
#include "common/color.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

// How a text is shown; a status line without any of these only shows it.
enum : unsigned {
    TVK_STATUS_DISPLAY = 0x1,
    TVK_STATUS_POPUP_YES_NO = 0x2, // also ask, and wait for the answer
    TVK_STATUS_POPUP_OK = 0x4,     // also wait until it is confirmed
    TVK_STATUS_NONE = 0x8,         // from here on, its kind and so its colour
    TVK_STATUS_IDLE = 0x10,
    TVK_STATUS_WORK = 0x20,
    TVK_STATUS_INFO = 0x40,
    TVK_STATUS_WARNING = 0x80,
    TVK_STATUS_ERROR = 0x100,
    TVK_STATUS_QUESTION = 0x200,
    TVK_STATUS_ANIMATE_ON = 0x400, // start and stop the sign that work goes on
    TVK_STATUS_ANIMATE_OFF = 0x800
};

enum : int { TVK_ANSWER_YES = 2, TVK_ANSWER_NO = 3 };

namespace ktl {

struct ui_answer {
    std::string label;
    int id;
};

struct ui_port_t {
    // Shows a text and waits until it is confirmed. Without a window it goes to standard error.
    std::function<void(cstr text, unsigned flags)> message;
    // The id of the answer chosen; `otherwise` when the question was closed without one.
    std::function<int(cstr text, const std::vector<ui_answer> &answers, int otherwise)> question;
    // Puts a text into the status line of the program. The answer of a yes/no question, no by default; else
    // 0.
    std::function<int(cstr text, unsigned flags)> status;
    // Sends a named signal to the windows and gives the result of its handlers, by default 0.
    std::function<int(cstr name, cstr message)> signal;
    // Where to save a file, by default nowhere. `name` is the name proposed, `pattern` such as "*.log".
    std::function<std::optional<std::string>(cstr title, cstr name, cstr pattern)> save_file;

    // Lets a new user set the program up; returns when that is done.
    std::function<void()> first_setup;
    // Listens for other programs that control this one.
    std::function<void(int port)> start_remote_ctrl;
    // Reads what the users may do.
    std::function<void()> init_modes;
    // Of a button at rest.
    std::function<rgb()> button_color;
    // The window system knows more names than parse_color; by default none, and no line in the log.
    std::function<std::optional<rgb>(cstr name)> color_by_name = [](cstr) { return std::nullopt; };
};

extern ui_port_t ui_port;

} // namespace ktl
