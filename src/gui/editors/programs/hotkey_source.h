// Hotkey lists as plain records: pages of keys, each with a program. Their files, and programs as text; no
// GTK.
#pragma once

#include "base/core/cstr.h"
#include "gui/signals/signal_hotkey.h"

#include <vector>

namespace ktl {

struct hotkey_step {
    int cmd = SIGNAL_HOTKEY_CMD_SIGNAL;
    std::string signal; // or the word of the statement
    std::string msg;

    bool operator==(const hotkey_step &) const = default;
};
using hotkey_steps = std::vector<hotkey_step>;

// None when the compiler refuses the text.
std::optional<hotkey_steps> read_hotkey_program(cstr text);
// A statement a line.
std::string hotkey_program_text(const hotkey_steps &steps);
// For each step the number of blanks that shows in how many blocks it lies.
std::vector<int> hotkey_indents(const hotkey_steps &steps);

struct hotkey_source_key {
    std::string group, text; // of its name
    int link = 0;            // a number that no other key of the list has
    unsigned state = 0;
    int key = 0;
    std::string button_id;
    hotkey_steps steps;

    bool operator==(const hotkey_source_key &other) const; // whatever their numbers
};

struct hotkey_source_page {
    std::string group, text;
    int link = 0;
    int key_focus = 0; // the key that was selected last
    std::vector<hotkey_source_key> keys;

    bool operator==(const hotkey_source_page &other) const; // whatever their numbers and selections
};

struct hotkey_source {
    int page_focus = 0;
    std::vector<hotkey_source_page> pages;
};

// Pages and keys are numbered anew from 1. None when the file cannot be read.
std::optional<hotkey_source> read_hotkey_source(cstr file);
// Both: 0; 1, logged, when it failed, and the old file stays.
[[nodiscard]] int write_hotkey_source(const hotkey_source &source, cstr file);
[[nodiscard]] int write_hotkey_program(const hotkey_steps &steps, cstr file);

} // namespace ktl
