// What is known of a named signal before anybody handles it: its program, icon, key, the states in which it
// may be used. For the GTK thread.
#pragma once

#include "base/core/cstr.h"

#include <cstdint>
#include <cstdio>
#include <span>

// The program is in exactly one of these states.
enum : std::uint32_t {
    SCRIPT_SIGNAL_STATE_NONE = 1,
    SCRIPT_SIGNAL_STATE_TEST = 2,
    SCRIPT_SIGNAL_STATE_SCAN_READY = 4,
    SCRIPT_SIGNAL_STATE_SCAN_ACTIVE = 8,
    SCRIPT_SIGNAL_STATE_JOB_MODE = 16,
    SCRIPT_SIGNAL_STATE_VIEWER = 32,
    SCRIPT_SIGNAL_STATE_HOTKEY = 64,
    SCRIPT_SIGNAL_STATE_ALL = 0xffffffff
};

enum : int {
    SIGNAL_APP_INTERNAL = 0, // never offered to the operator
    SIGNAL_APP_ALL = 1,
    SIGNAL_APP_COMMON = 2, // of all programs that scan
    SIGNAL_APP_KTL = 8,
    SIGNAL_APP_PAD = 16,
    SIGNAL_APP_TOOL = 32,
    SIGNAL_APP_FINALIZE = 64
};

enum : int { SIGNAL_TYP_NONE = 0, SIGNAL_TYP_ACTION = 1, SIGNAL_TYP_TOGGLE = 2, SIGNAL_TYP_RADIO = 3 };

enum : std::uint32_t {
    SIGNAL_FLAG_ONE_HANDLER = 1,
    SIGNAL_FLAG_RANDOM_TEST = 2,     // the random test may send it
    SIGNAL_FLAG_RECORD = 4,          // it is recorded
    SIGNAL_FLAG_WHILE_RECORDING = 8, // it is not, but stays usable meanwhile
    SIGNAL_FLAG_USER = 16,           // the editors offer it
    SIGNAL_FLAG_WAIT = 32            // recorded with "wait scan_ready" after it
};

// "message_editable" in a signal file: the dialog in which the editors change the message of a signal.
enum : int {
    SIGNAL_EDITOR_NONE = 0,
    SIGNAL_EDITOR_FIELDS = 1, // those of the GUI script in "messages"
    SIGNAL_EDITOR_SETTINGS = 2,
    SIGNAL_EDITOR_SCANNER_ID = 3,
    SIGNAL_EDITOR_JOB_TEMPLATE = 4,
    SIGNAL_EDITOR_TEXT = 5 // and any other value
};

struct script_signal_properties_t {
    const char *signal = nullptr;
    const char *icon = nullptr;
    int app = SIGNAL_APP_INTERNAL;
    int since_version = 0; // times 100
    std::uint32_t default_active = 1;
    std::uint32_t active = 1; // bit 1: its widgets are shown
    int default_sensitive = 1;
    int typ = SIGNAL_TYP_ACTION;
    std::uint32_t states = SCRIPT_SIGNAL_STATE_ALL;
    std::uint32_t key = 0; // GDK key value, 0 for none
    int modifier = 0;      // GDK modifier mask
    std::uint32_t flags = 0;
    const char *label = nullptr; // English; translated in the group "ktl-signals"
};

// The first row of the name in the table, else the one added at run time, else the row
// "SignalDummyProperties", which is usable in no state and not active.
const script_signal_properties_t &script_signal_get_properties(cstr name);
// False when the name gets that last row.
bool script_signal_has_properties(cstr name);
// Whether it takes pages from the scanner.
bool script_signal_starts_scan(cstr name);
std::span<const script_signal_properties_t> script_signal_get_properties_table();

// Gives a name that has no row a copy of this one, and returns the row that the name has now. The name is
// copied too; icon and label have to be constants.
const script_signal_properties_t &
ktl_script_signal_properties_list_add(const script_signal_properties_t &row);
// Only among the rows added at run time; null when there is none.
const script_signal_properties_t *ktl_script_signal_properties_list_search(cstr name);
// Forgets those rows, and the recording.
void ktl_script_signal_properties_list_deinit();

// Merges the table into an existing signal file, by way of FILE.tmp, which stays. 0; 1 when it failed.
[[nodiscard]] int script_signal_cfg_write(cstr file);
// 0 when the file reads as a configuration file, else 1. A missing one is created.
int script_signal_cfg_read(cstr file);
// Switches signals on and off by the group "signal-check" of a scanner model's file; none restores the
// defaults. Their widgets follow. Always 0.
int ktl_script_signal_check_config_file(cstr file);
// Every name of the table with its default key.
int ktl_script_print_signal_list(std::FILE *stream);
