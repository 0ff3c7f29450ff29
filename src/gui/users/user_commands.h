// The commands that log in and out and open the user management.
#pragma once

#include <functional>
#include <gtk/gtk.h>

namespace ktl {

// Handles "signal-ktl-login", "signal-ktl-login-temp", "signal-ktl-logout" and "signal-ktl-user-list" for as
// long as `main_window` lives. `exit` ends the program, when the operator leaves the login that way;
// ktl_exit_quick is set. `when_free` runs a step once no command is at work that belongs to whoever gave it,
// such as a finalize.
void register_user_commands(GtkWidget *main_window, std::function<void()> exit,
                            std::function<void(std::function<void()> step)> when_free);

} // namespace ktl
