#include "gui/signals/lua_ktl.h"

#include "base/core/ascii.h"
#include "base/core/flags.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "base/process/call_guard.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/main_thread.h"

#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>
#include <thread>

namespace {

using namespace std::chrono_literals;

// After a stop a script has a million instructions, or a hundred signals, to notice it and to tidy up.
constexpr int hook_period = 1000;
constexpr int grace_periods = 1000, periods_per_signal = 10;

struct lua_thread_t {
    lua_State *state = nullptr;
    ktl::busy_flag active;                // from the file chooser to the end of the script
    ktl::stop_flag closing;               // the interpreter is about to go
    std::optional<ktl::call_guard> calls; // what the script has started; replaced between two runs only
    std::jthread thread;
    std::string path; // the folder of the last script

    // Of the script's thread.
    bool asks_for_stop = false;
    int periods_since_stop = 0;
};
// Never destroyed: a program that exits on the spot must not wait for a script that waits for its main loop.
lua_thread_t &lua_thread = *new lua_thread_t;

bool is_ending() {
    return global_prop.ktl_exit || lua_thread.closing.is_set();
}

// From now on at every instruction, so that a pcall around a loop does not hold the error up.
void abort_script(lua_State *L, lua_Debug * = nullptr) {
    lua_sethook(L, abort_script, LUA_MASKCOUNT, 1);
    luaL_error(L, "stopped");
}

void check_stop(lua_State *L, int periods) {
    if (is_ending() || (global_prop.lua_stop && (lua_thread.periods_since_stop += periods) > grace_periods))
        abort_script(L);
}

int answer(lua_State *L, int value) {
    lua_pushinteger(L, value);
    return 1;
}

// After a stop only a script that watches for it may go on acting.
int send(lua_State *L, const char *function, cstr signal, cstr msg = nullptr, void *user_data = nullptr) {
    std::printf("INFO: %s\n", function);
    check_stop(L, lua_thread.asks_for_stop ? periods_per_signal : grace_periods + 1);
    return ktl_script_signal_send_thread(signal, msg, {.user_data = user_data});
}

int l_select_scanner(lua_State *L) {
    std::string msg = ktl::build_message({{"ScannerId", luaL_checkstring(L, 1)}, {"connect", "yes"}});
    return answer(L, send(L, __func__, "signal-ktl-scanner-select", msg));
}

int l_signal_send(lua_State *L) {
    const char *signal = luaL_checkstring(L, 1);
    return answer(L, send(L, __func__, signal, luaL_checkstring(L, 2)));
}

int l_first_image(lua_State *L) {
    return answer(L, send(L, __func__, "signal-img-mng-goto-first-image"));
}

int l_next_image(lua_State *L) {
    int result = 0;
    send(L, __func__, "signal-img-mng-goto-next-image", nullptr, &result);
    return answer(L, result);
}

int l_get_stop(lua_State *L) {
    std::printf("INFO: %s\n", __func__);
    lua_thread.asks_for_stop = true;
    return answer(L, global_prop.lua_stop != 0);
}

int l_rotate(lua_State *L) {
    double degrees = luaL_checknumber(L, 1);
    if (!(degrees > 0 && degrees <= 360))
        return answer(L, 1);
    int mult = global_prop.rotation_mult;
    std::string msg = ktl::format("rotate=%d&rotate_mult=%d", int(mult * degrees), mult);
    std::string trace = ktl::format("%s: degree=%.2lf msg=>%s<", __func__, degrees, msg.c_str());
    int result = send(L, trace.c_str(), "signal-img-mng-cmd", msg);
    while (ktl_script_signal_get_current_state() == SCRIPT_SIGNAL_STATE_SCAN_ACTIVE && !global_prop.lua_stop
           && !is_ending())
        lua_thread.closing.wait_for(100ms);
    return answer(L, result);
}

int l_restore_orginal_image(lua_State *L) {
    return answer(L, send(L, __func__, "signal-ktl-virtual-rescan-undo-all"));
}

// os.execute and io.popen, of which this is called with the original: what they start must not outlive the
// program, since the script waits for it.
int l_call(lua_State *L) {
    check_stop(L, 0);
    if (lua_isstring(L, 1)) {
        luaL_gsub(L, lua_tostring(L, 1), "'", "'\\''");
        lua_pushfstring(L, "exec env %s sh -c '%s'", lua_thread.calls->mark().c_str(), lua_tostring(L, -1));
        lua_replace(L, 1);
        lua_pop(L, 1);
    }
    lua_pushvalue(L, lua_upvalueindex(1));
    lua_insert(L, 1);
    lua_call(L, lua_gettop(L) - 1, LUA_MULTRET);
    return lua_gettop(L);
}

void guard_calls(lua_State *L, const char *library, const char *function) {
    lua_getglobal(L, library);
    lua_getfield(L, -1, function);
    lua_pushcclosure(L, l_call, 1);
    lua_setfield(L, -2, function);
    lua_pop(L, 1);
}

// Without the folders of the script, so that the reason is in sight.
void tell_fault(std::string fault) {
    if (const std::size_t line = fault.find(':'); line < fault.size() - 1 && ktl::is_digit(fault[line + 1]))
        fault.erase(0, fault.rfind('/', line) + 1);
    tvk_status_put(nullptr, fault,
                   TVK_STATUS_DISPLAY | (global_prop.lua_stop ? TVK_STATUS_WARNING : TVK_STATUS_ERROR));
}

void lua_lib_init(lua_State *L) {
    constexpr luaL_Reg functions[] = {{"lua_select_scanner", l_select_scanner},
                                      {"lua_signal_send", l_signal_send},
                                      {"lua_first_image", l_first_image},
                                      {"lua_next_image", l_next_image},
                                      {"lua_get_stop", l_get_stop},
                                      {"lua_rotate", l_rotate},
                                      {"lua_restore_orginal_image", l_restore_orginal_image}};
    std::printf("%s: entry\n", __func__);
    for (auto [name, function] : functions)
        lua_register(L, name, function);
    std::printf("%s: exit\n", __func__);
}

void lua_thread_main(const std::string &file) {
    pthread_setname_np(pthread_self(), "lua-thread");
    std::printf("%s: start >%s<\n", __func__, file.c_str());
    lua_State *L = lua_thread.state;
    lua_thread.asks_for_stop = false;
    lua_thread.periods_since_stop = 0;
    lua_sethook(
        L, [](lua_State *running, lua_Debug *) { check_stop(running, 1); }, LUA_MASKCOUNT, hook_period);
    lua_pushstring(L, KTL_ENV ? KTL_ENV->path_lua_ktl_lib.c_str() : "");
    lua_setglobal(L, "ktl_lib");
    bool failed = luaL_dofile(L, file.c_str());
    if (failed) {
        const std::string fault = cstr(lua_tostring(L, -1)).not_empty().value_or(file);
        ktl::report("error running >%s< : >%s<\n", file.c_str(), fault.c_str());
        while (global_flags.flags & ~GLOBAL_HOTKEY && !is_ending()) // a scan has the status line for itself
            lua_thread.closing.wait_for(50ms);
        if (!is_ending())
            tell_fault(fault);
    }
    lua_settop(L, 0);
    lua_thread.calls->let_go();
    std::printf("%s: end error=%d >%s<\n", __func__, failed, file.c_str());
    lua_thread.active.release();
}

} // namespace

int lua_ktl_init() {
    if (!lua_thread.state && (lua_thread.state = luaL_newstate())) {
        luaL_openlibs(lua_thread.state);
        guard_calls(lua_thread.state, "os", "execute");
        guard_calls(lua_thread.state, "io", "popen");
        lua_lib_init(lua_thread.state);
    }
    return lua_thread.state ? 0 : 1;
}

void lua_ktl_deinit() {
    if (lua_thread.thread.joinable()) {
        lua_thread.closing.set();
        lua_thread.calls->end();
        // The script may be waiting for the main loop.
        ktl::iterate_until([] { return !lua_ktl_running(); });
        lua_thread.thread = {};
        lua_thread.calls.reset();
        lua_thread.closing.clear();
    }
    if (lua_thread.state)
        lua_close(std::exchange(lua_thread.state, nullptr));
    lua_thread.path.clear();
}

int lua_ktl_load(GtkWidget *parent) {
    if (!lua_thread.active.try_take()) {
        dbg_printf("lua_ktl_load: thread ist running\n");
        LogPrint(1, "lua_ktl_load: thread ist running\n");
        return LUA_KTL_BUSY;
    }
    lua_thread.thread = {};
    const std::optional<std::string> file =
        file_sel_read(parent, lingo_get_string("lua", "Select lua file"), lua_thread.path, nullptr, "*.lua");
    if (!file || lua_ktl_init() != 0) {
        lua_thread.active.release();
        return file ? LUA_KTL_FAILED : LUA_KTL_OK;
    }
    lua_thread.path = tvk_split_path(file).value_or("");
    lua_thread.calls.emplace();
    global_prop.lua_stop = 0;
    lua_thread.thread = std::jthread(lua_thread_main, *file);
    return LUA_KTL_OK;
}

bool lua_ktl_running() {
    return lua_thread.active.is_taken();
}
