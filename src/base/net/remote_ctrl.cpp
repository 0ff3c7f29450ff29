/*
 * Runs one TCP endpoint on a thread of its own, as the listening or the calling side, and offers
 * the functions that set it up, start it, stop it and send through it. A start launches serve() or
 * call(); both hand a connection to talk(), which has its statements read until it ends.
 * Statements reach objects through two dispatchers, by default set_entry() and get_entry().
 * control_mutex covers starting and stopping, send_mutex the connection, and obj_mutex the object
 * list. The installed functions have no lock of their own, so they must be in place before the
 * start.
 */
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/net/remote_ctrl_impl.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"

#include <algorithm>
#include <cstdio>
#include <system_error>
#include <utility>

using namespace std::chrono_literals;

// The lock lasts as long as this object: enter runs here and leave in the destructor, so an early
// return still gives it back.
ktl::remote_call::remote_call(remote_ctrl_t &rc) : rc_(rc) {
    if (rc_.enter)
        rc_.enter();
    else
        dbg_printf("remote_ctrl: enter\n");
}

ktl::remote_call::~remote_call() {
    if (rc_.leave)
        rc_.leave();
    else
        dbg_printf("remote_ctrl: leave\n");
}

// Callers must not hold send_mutex, because the error function may itself call remote_ctrl_send().
void ktl::remote_report_error(remote_ctrl_t &rc, int code, cstr text) {
    remote_call lock(rc);
    if (rc.error_func)
        rc.error_func(code, text);
    else
        dbg_printf("remote_ctrl: error %d >%s<\n", code, text.c_str());
}

// The keyword error, the text lamp and code 4 give: error "lamp" 4; which is the form that
// peer_error() reads on the other side.
std::string ktl::remote_error_text(const char *keyword, cstr text, int code) {
    return ktl::format("%s \"%s\" %d;", keyword, lex_esc_str(text).c_str(), code);
}

namespace {

// Keeps a port that cannot be bound, or a peer that does not answer, from making the loops spin.
constexpr auto RETRY_PAUSE = 1s;

// Fills the place of a missing set function, so that entry->set can be called without a test. The
// peer gets code 3.
std::optional<std::string> set_nothing(void *, int, cstr value) {
    return ktl::remote_error_text("ERROR", value, REMOTE_ERR_NO_FUNCTION);
}

std::optional<std::string> get_nothing(void *, int) {
    return ktl::remote_error_text("ERROR", "no function", REMOTE_ERR_NO_FUNCTION);
}

std::optional<std::string> set_entry(remote_ctrl_t &rc, const std::shared_ptr<remote_ctrl_entry_t> &entry,
                                     int akt, cstr value) {
    // The lock comes before the test of removed. A program that removes an object while holding
    // this same lock then knows that no handler starts on obj afterwards, even if the parser had
    // already found the entry. The shared pointer keeps the entry itself alive after it has left
    // the list.
    ktl::remote_call lock(rc);
    return entry->removed ? std::nullopt : entry->set(entry->obj, akt, value);
}

std::optional<std::string> get_entry(remote_ctrl_t &rc, const std::shared_ptr<remote_ctrl_entry_t> &entry,
                                     int akt) {
    ktl::remote_call lock(rc);
    return entry->removed ? std::nullopt : entry->get(entry->obj, akt);
}

// From the first statement of a connection until it is closed.
void talk(remote_ctrl_t &rc) {
    {
        std::lock_guard lock(rc.send_mutex);
        rc.connected = true;
    }
    ktl::remote_read_statements(rc);
    // Held to the end of the function, so that for a sender clearing the flag and closing the
    // socket are one step. Otherwise it could see connected as true and write to a closed socket.
    std::lock_guard lock(rc.send_mutex);
    rc.connected = false;
    tvk_inet_close_data(rc.inet);
}

void print_and_log(const char *text) {
    std::printf("%s\n", text);
    // Shows the line at once even when the output goes to a pipe or a file and is buffered.
    std::fflush(stdout);
    LogPrint(1, "%s\n", text);
}

// False sends serve() out of its inner loop, to close the listening socket. A stop is no error, so
// the message is left out then.
bool accept_caller(remote_ctrl_t &rc) {
    LogPrint(1, "remote_ctrl_server_thread_main: start accept\n");
    if (tvk_inet_accept(rc.inet, true) == INET_OK)
        return true;
    if (!rc.inet.stop->is_set())
        print_and_log("remote_ctrl_server_thread_main: error accept: ");
    return false;
}

void serve(remote_ctrl_t &rc) {
    print_and_log("remote_ctrl_server_thread_main: start");
    // The inner loop serves callers one after another on one listening socket; this outer one
    // opens the socket again after a failure.
    while (!rc.inet.stop->is_set()) {
        LogPrint(1, "remote_ctrl_server_thread_main: start listen\n");
        if (tvk_inet_listen(rc.inet, rc.inet.port) == INET_OK) {
            rc.bound_port = rc.inet.listen_port;
            // A second caller waits in the listening socket, which therefore stays open between connections.
            while (accept_caller(rc)) {
                if (rc.allowed && !rc.allowed(rc.inet.peer_ip)) {
                    LogPrint(1, "remote_ctrl_server_thread_main: refused %s\n", rc.inet.peer_ip.c_str());
                    // connected is not set yet, so nothing that other threads send can reach a
                    // refused caller.
                    tvk_inet_close_data(rc.inet);
                    continue;
                }
                print_and_log("remote_ctrl_server_thread_main: running: ");
                talk(rc);
                if (!rc.inet.stop->is_set())
                    LogPrint(1, "remote_ctrl_server_thread_main: parse exit: \n");
            }
            // Cleared before the socket closes, so that remote_ctrl_get_port() does not name a
            // port that no longer listens.
            rc.bound_port = 0;
            tvk_inet_close(rc.inet);
        } else {
            LogPrint(1, "remote_ctrl_server_thread_main: error listen: \n");
        }
        // Reached after a failed listen as well as after a failed accept.
        rc.inet.stop->wait_for(RETRY_PAUSE);
    }
    print_and_log("remote_ctrl_server_thread_main: exit");
}

void call(remote_ctrl_t &rc) {
    dbg_printf("remote_ctrl_client_thread_main: start\n");
    LogPrint(1, "remote_ctrl_client_thread_main: start\n");
    while (!rc.inet.stop->is_set()) {
        if (tvk_inet_connect(rc.inet) != INET_OK) {
            dbg_printf("remote_ctrl_client_thread_main: error connect:\n");
            LogPrint(1, "remote_ctrl_client_thread_main: error connect:\n");
            rc.inet.stop->wait_for(RETRY_PAUSE);
            continue;
        }
        LogPrint(1, "remote_ctrl_client_thread_main: running: \n");
        talk(rc);
        // Only an end that nobody asked for counts as a lost connection.
        if (!rc.inet.stop->is_set()) {
            LogPrint(1, "remote_ctrl_client_thread_main: parse exit: \n");
            rc.inet.stop->set(); // a client does not call again by itself
            // running is still taken here, so an error function that calls remote_ctrl_start()
            // gets 4. A new start has to wait until this function has returned.
            ktl::remote_report_error(rc, REMOTE_ERR_CONNECTION_LOST, nullptr);
        }
    }
    LogPrint(1, "remote_ctrl_client_thread_main: exit\n");
}

std::shared_ptr<remote_ctrl_t> new_endpoint(cstr host, int port, bool server) {
    dbg_printf("remote_ctrl_server_new: entry server=%d\n", server);
    LogPrint(1, "remote_ctrl_server_new: entry server=%d\n", server);
    auto rc = std::make_shared<remote_ctrl_t>(host, port, server);
    // Two nulls install the direct dispatchers, so the parser can call rc.set and rc.get without
    // testing them.
    remote_ctrl_add_set_get(*rc, nullptr, nullptr);
    LogPrint(1, "remote_ctrl_server_new: exit %p\n", static_cast<void *>(rc.get()));
    return rc;
}

} // namespace

std::shared_ptr<remote_ctrl_t> remote_ctrl_server_new(int port) {
    return new_endpoint(nullptr, port, true);
}

std::shared_ptr<remote_ctrl_t> remote_ctrl_client_new(cstr host, int port) {
    return new_endpoint(host, port, false);
}

void remote_ctrl_set_port(remote_ctrl_t &rc, int port) {
    rc.port = port;
}

int remote_ctrl_get_port(const remote_ctrl_t &rc) {
    // Also 0 while a server pauses between two listens, and for a client.
    return rc.bound_port;
}

void remote_ctrl_set_verbose(remote_ctrl_t &rc, bool on) {
    rc.verbose = on;
}

int remote_ctrl_start(remote_ctrl_t &rc) {
    const char *name = rc.server ? "remote_ctrl_server_start" : "remote_ctrl_client_start";
    std::lock_guard lock(rc.control_mutex);
    // Taken before anything is changed, so a second start leaves the live thread alone. A handler
    // that calls this on the endpoint's own thread gets 4 as well, and never comes to the join
    // below, where it would wait for itself.
    if (!rc.running.try_take()) {
        LogPrint(1, "%s: thread ist running\n", name);
        return 4;
    }
    LogPrint(1, "%s: entry %p\n", name, static_cast<void *>(&rc));
    // The thread gives running back just before it ends, so it can still be joinable here.
    // Assigning to a joinable std::thread would terminate the program.
    if (rc.thread.joinable()) // the last one, at its end
        rc.thread.join();
    // The flag may still be set from the last stop, or by call() itself, and would end the new
    // loops at once. control_mutex keeps a stop from falling between the take above and this line,
    // where it would be lost.
    rc.inet.stop->clear();
    rc.inet.port = rc.port;
    try {
        // The reference stays valid because the destructor of rc stops and joins the thread.
        // Releasing running comes last, since it lets a waiting remote_ctrl_stop() go on.
        rc.thread = std::thread([&rc] {
            rc.server ? serve(rc) : call(rc);
            rc.running.release();
        });
    } catch (const std::system_error &) {
        LogPrint(1, "%s: create thread FAILED\n", name);
        // No thread exists that could release it, and every later start would return 4.
        rc.running.release();
        return 1;
    }
    LogPrint(1, "%s: create thread OK\n", name);
    LogPrint(1, "%s: exit\n", name);
    return 0;
}

int remote_ctrl_stop(remote_ctrl_t &rc) {
    LogPrint(1, "remote_ctrl_stop: entry %p\n", static_cast<void *>(&rc));
    {
        std::lock_guard lock(rc.control_mutex);
        if (!rc.running.is_taken()) {
            LogPrint(1, "remote_ctrl_top: thread not active, return\n");
            return 0;
        }
        tvk_inet_stop(rc.inet);
        if (rc.thread.get_id() == std::this_thread::get_id())
            return 0; // called by a handler, after which the thread ends
    }
    LogPrint(1, "remote_ctrl_stop: wait for exit\n");
    // Waits without control_mutex, so a start in the meantime returns 4 instead of blocking. The
    // caller should not hold the lock that enter takes: the thread may need it for a last handler,
    // and then neither could go on.
    while (!rc.running.wait_free(1s))
        ;
    LogPrint(1, "remote_ctrl_stop: exit\n");
    return 0;
}

const ktl::stop_flag &remote_ctrl_stop_flag(const remote_ctrl_t &rc) {
    return *rc.inet.stop;
}

int remote_ctrl_send(remote_ctrl_t &rc, cstr text) {
    // No text counts as not sent, an empty one as sent; neither touches the socket.
    if (text.none())
        return 1;
    if (text.empty()) {
        LogPrint(1, "remote_ctrl_send: WARNING null length\n");
        return 0;
    }
    dbg_printf(rc.server ? "remote_ctrl_server_send: entry >%s<\n" : "remote_ctrl_client_send: >%s<\n",
               text.c_str());
    {
        // Covers the whole write, so that texts from several threads and the parser's replies do
        // not mix.
        std::lock_guard lock(rc.send_mutex);
        if (!rc.connected)
            return 1;
        if (tvk_inet_snd(rc.inet, text.view()) >= 0) {
            if (rc.server)
                dbg_printf("remote_ctrl_server_send: exit >%s<\n", text.c_str());
            return 0;
        }
    }
    LogPrint(1,
             rc.server ? "remote_ctrl_server_send: ERRORR sending >%s<\n"
                       : "remote_ctrl_client_send: ERROR sending ->%s<\n",
             text.c_str());
    // send_mutex is free again here. A handler that sends already runs inside enter, and a failure
    // calls enter once more on the same thread, so the lock behind it must allow nesting.
    ktl::remote_report_error(rc, REMOTE_ERR_SEND, nullptr);
    return 7;
}

int remote_ctrl_active(const remote_ctrl_t &rc) {
    // Also true while a client is still trying to connect, so it does not tell whether a peer is
    // there.
    return rc.running.is_taken();
}

int remote_ctrl_is_server(const remote_ctrl_t &rc) {
    return rc.server;
}

const char *remote_ctrl_get_err_str(int code) {
    switch (code) {
    case REMOTE_ERR_VALUE_NOT_SET:
        return lingo_get_string("remote_ctrl", "value not set");
    case REMOTE_ERR_VALUE_NOT_FOUND:
        return lingo_get_string("remote_ctrl", "value not found");
    case REMOTE_ERR_NO_FUNCTION:
        return lingo_get_string("remote_ctrl", "no function defined");
    case REMOTE_ERR_ID_NOT_FOUND:
        return lingo_get_string("remote_ctrl", "id not found");
    case REMOTE_ERR_CONNECTION_LOST:
        return lingo_get_string("remote_ctrl", "connection lost");
    case REMOTE_ERR_SEND:
        return lingo_get_string("remote_ctrl", "send command");
    // Can be reached, since the code in a peer's error statement may be any integer.
    default:
        return "Unknown error code";
    }
}

void remote_ctrl_add_stop(remote_ctrl_t &rc, void *obj, remote_ctrl_set_func func) {
    // The endpoint's thread reads both without a lock, so changing them during a run would be a
    // data race.
    rc.stop_obj = obj;
    rc.stop_func = std::move(func);
}

void remote_ctrl_add_error_func(remote_ctrl_t &rc, std::function<void(int code, cstr text)> func) {
    rc.error_func = std::move(func);
}

void remote_ctrl_add_enter_leave(remote_ctrl_t &rc, std::function<void()> enter,
                                 std::function<void()> leave) {
    rc.enter = std::move(enter);
    rc.leave = std::move(leave);
}

void remote_ctrl_add_set_get(remote_ctrl_t &rc, remote_ctrl_set_dispatch set, remote_ctrl_get_dispatch get) {
    // What a dispatcher returns is sent to the peer, so one that passes the call to another thread
    // has to wait there for the answer if the peer is to get it.
    rc.set = set ? std::move(set) : set_entry;
    rc.get = get ? std::move(get) : get_entry;
}

void remote_ctrl_set_peer_test(remote_ctrl_t &rc, std::function<bool(const std::string &ip)> allowed) {
    rc.allowed = std::move(allowed);
}

void remote_ctrl_add_obj(remote_ctrl_t &rc, cstr id, int typ, void *obj, remote_ctrl_set_func set,
                         remote_ctrl_get_func get, cstr val) {
    auto entry = std::make_shared<remote_ctrl_entry_t>();
    entry->id = id.str();
    // None and empty differ: an entry without a val is found by its id alone, while one with a val
    // can also be picked by the value sent.
    entry->val = val.optional();
    entry->typ = typ;
    entry->obj = obj;
    entry->set = set ? std::move(set) : set_nothing;
    entry->get = get ? std::move(get) : get_nothing;
    if (rc.verbose)
        LogPrint(1, "%s: add %p\n", val.none() ? "remote_ctrl_add_obj" : "remote_ctrl_add_obj_ext", obj);
    // The entry is complete by now, so the parser never finds a half-filled one. Equal ids are not
    // refused; a search by id gives the oldest.
    std::lock_guard lock(rc.obj_mutex);
    rc.obj_list.push_back(std::move(entry));
}

int remote_ctrl_rem_obj(remote_ctrl_t &rc, void *obj) {
    std::lock_guard lock(rc.obj_mutex);
    const auto found = std::ranges::find(rc.obj_list, obj, [](const auto &entry) { return entry->obj; });
    if (found == rc.obj_list.end())
        return 1;
    if (rc.verbose)
        LogPrint(1, "remote_ctrl_rem_obj: remove %p\n", obj);
    (*found)->removed = true;
    // Marked before the erase, after which found is no longer valid. The parser may hold this
    // entry already, and the mark is what keeps it from using obj.
    rc.obj_list.erase(found);
    return 0;
}

void remote_ctrl_rem_obj_all(remote_ctrl_t &rc, void *obj) {
    while (remote_ctrl_rem_obj(rc, obj) == 0)
        ;
}

int remote_ctrl_main() {
    auto rc = remote_ctrl_server_new(8117);
    remote_ctrl_set_verbose(*rc, true);
    std::string entry = "Object entry", toggle = "Object toggle", range = "Object range";
    // None of the three has functions, so a set or get that reaches them is answered with code 3.
    remote_ctrl_add_obj(*rc, "test-entry-1", REMOTE_ENTRY, &entry, nullptr, nullptr);
    remote_ctrl_add_obj(*rc, "test-toggle-1", REMOTE_TOGGLE, &toggle, nullptr, nullptr);
    remote_ctrl_add_obj(*rc, "test-range-1", REMOTE_RANGE, &range, nullptr, nullptr);
    remote_ctrl_start(*rc);
    // The objects are locals, so the function must not return while the thread runs. After a
    // failed start running is free and the wait is over at once.
    while (!rc->running.wait_free(1s))
        ;
    return 0;
}
