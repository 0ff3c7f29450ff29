// Lua scripts that drive the workstation by signals, one at a time, on a thread of their own. Their global
// variables last from one run to the next. For the GTK thread.
//
// global_prop.lua_stop asks a script to end. It sees that through lua_get_stop() and has time to tidy up; one
// that goes on regardless is ended with an error.
#pragma once

#include <gtk/gtk.h>

enum : int { LUA_KTL_OK = 0, LUA_KTL_BUSY = 2, LUA_KTL_FAILED = 3 };

// Makes the interpreter, unless it exists. 0; 1 when that failed.
int lua_ktl_init();
// Ends a running script with all that it has called, waits for it and closes the interpreter. Not from a
// handler that the script called.
void lua_ktl_deinit();

// Lets the operator choose a script and starts it; LUA_KTL_OK also when cancelled. The script's errors go to
// the status line, standard output and the log.
int lua_ktl_load(GtkWidget *parent);
bool lua_ktl_running();
