// A window's table of keys that are bound to commands, and the files that keep it. For the GTK thread.
#pragma once

#include "base/core/cstr.h"
#include "base/net/remote_ctrl.h"
#include "gui/signals/convert_hotkey.h"
#include "gui/signals/signal_hotkey.h"

#include <cstdint>
#include <functional>
#include <gtk/gtk.h>
#include <memory>
#include <optional>
#include <string>
#include <vector>

enum : int { HOTKEY_MSG_CONFIRM = 0, HOTKEY_MSG_HINT = 1 };

struct hotkey_key_t {
    unsigned key = 0;   // GDK key value
    unsigned state = 0; // as it was recorded; key_press.h tells which press it means
    std::optional<std::string> name;
    std::optional<std::string> remote_ctrl_id;
    std::string str;                                // the command
    std::shared_ptr<signal_hotkey_t> signal_hotkey; // compiled at its first run
    std::string unknown;                            // what it then left out
};

// Dropping the last reference unbinds it from its window and its endpoint.
struct hotkey_t : std::enable_shared_from_this<hotkey_t> {
    int version = 0; // of the file read last
    int app = HOTKEY_APP_NONE;
    int count = 0;               // of "hotkey" entries read
    GtkWidget *widget = nullptr; // null again when it is destroyed
    std::vector<std::shared_ptr<hotkey_key_t>> list_key;
    // Bindings that are made from now on and have an id become buttons of this endpoint.
    std::shared_ptr<remote_ctrl_t> remote_ctrl;

    // The owner assigns those that it wants.
    std::function<void(int typ, cstr text)> msg_func; // a HOTKEY_MSG_ for the operator
    std::function<void(cstr text)> print_func;
    std::function<void(cstr text)> debug_print_func;
    std::uint32_t debug_flags = 0;
    std::function<void()> start_func;
    std::function<void()> esc_func;          // Escape was pressed; "signal-stop" follows
    std::function<void(bool on)> title_func; // around the start of a command

    ~hotkey_t();
};

// A table that watches the key presses of a widget; one without, for reading and writing files.
std::shared_ptr<hotkey_t> hotkey_init(GtkWidget *widget);
std::shared_ptr<hotkey_t> hotkey_new();

// Appends a binding; line ends in the command become blanks.
void hotkey_set_key(hotkey_t &hotkey, unsigned key, unsigned state, cstr str, cstr name, cstr remote_ctrl_id);
// When one of them has ever run, this stops the running hotkey program.
void hotkey_free_key_list(hotkey_t &hotkey);
void hotkey_set_remote_ctrl(hotkey_t &hotkey, std::shared_ptr<remote_ctrl_t> ctrl);

// Starts the binding's command as a hotkey program, in place of a running one. 0; 1 when it has none.
int hotkey_execute(hotkey_t &hotkey, hotkey_key_t &key);
// signal_hotkey_acts_now of its program.
bool hotkey_acts_now(const hotkey_t &hotkey, hotkey_key_t &key);

// The guard of commands that must not run beside a scan or a hotkey program, unless `flags` says that the
// program itself sent them. True, after telling the operator why, when the command is refused.
bool misc_check_scan_hotkey_active(GtkWidget *status, bool scan, std::uint32_t flags);

// Taken while a press is turned into a program, which may mean waiting for a scan to stop.
[[nodiscard]] bool hotkey_trylock();
void hotkey_unlock();

// Through the owner's functions, where it has set them.
[[gnu::format(printf, 2, 3)]] void hotkey_printf(hotkey_t &hotkey, const char *format, ...);
[[gnu::format(printf, 3, 4)]] void hotkey_debug_printf(hotkey_t &hotkey, std::uint32_t mask,
                                                       const char *format, ...);
void hotkey_start(hotkey_t &hotkey);
void hotkey_title(hotkey_t &hotkey, bool on);

// "Ctrl+Shift+F5", and "ktl-hotkey-Ctrl+Shift+F5". Peers know the second by the state as it was recorded.
std::string hotkey_gen_text(unsigned state, unsigned key);
std::string hotkey_gen_remote_ctrl_id(int app, unsigned state, unsigned key);

// Adds the bindings of a file, with `free_keys` in place of the old ones. 0; 1 when it cannot be read, and
// nothing changes.
int hotkey_read_file(hotkey_t &hotkey, cstr file, bool free_keys);
// 0; 1 when it failed, and the old file stays.
[[nodiscard]] int hotkey_write_file(const hotkey_t &hotkey, cstr file);
// The HOTKEY_APP_ code that a file names; HOTKEY_APP_KTL when it cannot be read.
int hotkey_check_app(cstr file, int *version = nullptr);
