// Lets another program, or a script on a scanner's panel, press this program's buttons over TCP.
//
// A program registers its controls as objects and starts an endpoint, server or client, which runs its own
// thread. Set, get, stop and error functions are called on that thread. Install them before the start. The
// endpoint ends with its last reference, which therefore none of them may drop.
#pragma once

#include "base/core/cstr.h"
#include "base/core/flags.h"

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>

// Kinds of object.
enum : int {
    REMOTE_ENTRY = 1,
    REMOTE_RANGE = 2,
    REMOTE_COMBO = 3,
    REMOTE_BUTTON = 4,
    REMOTE_TOGGLE = 5,
    REMOTE_CHECKMARK = 6,
    REMOTE_RADIO = 7,
    REMOTE_EVENT = 8
};

// What is asked of an object.
enum : int {
    REMOTE_SET_VALUE = 0,
    REMOTE_SET_UP = 1,
    REMOTE_SET_DOWN = 2,
    REMOTE_SET_ON = 3,
    REMOTE_SET_OFF = 4,
    REMOTE_SET_CLICK = 5,
    REMOTE_SET_STOP = 6,
    REMOTE_GET_VALUE = 6,
    REMOTE_GET_LIST = 7,
    REMOTE_GET_MINMAX = 8,
    REMOTE_GET_STATE = 9
};

// Errors told to the error function, and to the peer.
enum : int {
    REMOTE_ERR_VALUE_NOT_SET = 1,
    REMOTE_ERR_VALUE_NOT_FOUND = 2,
    REMOTE_ERR_NO_FUNCTION = 3,
    REMOTE_ERR_ID_NOT_FOUND = 4,
    REMOTE_ERR_CONNECTION_LOST = 5,
    REMOTE_ERR_SEND = 6
};

// Both return a text for the peer, or none.
using remote_ctrl_set_func = std::function<std::optional<std::string>(void *obj, int akt, cstr value)>;
using remote_ctrl_get_func = std::function<std::optional<std::string>(void *obj, int akt)>;

struct remote_ctrl_entry_t {
    std::string id;
    std::optional<std::string> val; // lets a value choose between entries of one id
    int typ = 0;
    void *obj = nullptr;
    remote_ctrl_set_func set;
    remote_ctrl_get_func get;
    std::atomic<bool> removed{false}; // test it again in the thread that uses `obj`
};

class remote_ctrl_t;
// Where an endpoint sends its calls: straight to the entry, unless a program hands them to another thread.
using remote_ctrl_set_dispatch = std::function<std::optional<std::string>(
    remote_ctrl_t &rc, const std::shared_ptr<remote_ctrl_entry_t> &entry, int akt, cstr value)>;
using remote_ctrl_get_dispatch = std::function<std::optional<std::string>(
    remote_ctrl_t &rc, const std::shared_ptr<remote_ctrl_entry_t> &entry, int akt)>;

std::shared_ptr<remote_ctrl_t> remote_ctrl_server_new(int port);
std::shared_ptr<remote_ctrl_t> remote_ctrl_client_new(cstr host, int port);

void remote_ctrl_set_port(remote_ctrl_t &rc, int port); // for the next start
// The port that a running server is bound to; 0 before it listens.
int remote_ctrl_get_port(const remote_ctrl_t &rc);
void remote_ctrl_set_verbose(remote_ctrl_t &rc, bool on);
// 0; 1 when no thread could be made; 4 when it runs already.
int remote_ctrl_start(remote_ctrl_t &rc);
// Returns when the thread has ended.
int remote_ctrl_stop(remote_ctrl_t &rc);
// The flag that ends the endpoint's waits; whoever waits on its behalf gives up on it too.
const ktl::stop_flag &remote_ctrl_stop_flag(const remote_ctrl_t &rc);
// 0 sent, 1 no connection, 7 sending failed, after the error function was called from here. From any thread.
[[nodiscard]] int remote_ctrl_send(remote_ctrl_t &rc, cstr text);
int remote_ctrl_active(const remote_ctrl_t &rc);
int remote_ctrl_is_server(const remote_ctrl_t &rc);
const char *remote_ctrl_get_err_str(int code);

void remote_ctrl_add_stop(remote_ctrl_t &rc, void *obj, remote_ctrl_set_func func);
void remote_ctrl_add_error_func(remote_ctrl_t &rc, std::function<void(int code, cstr text)> func);
void remote_ctrl_add_enter_leave(remote_ctrl_t &rc, std::function<void()> enter, std::function<void()> leave);
void remote_ctrl_add_set_get(remote_ctrl_t &rc, remote_ctrl_set_dispatch set, remote_ctrl_get_dispatch get);
// Which peers a server serves, by dotted address; all when none is set.
void remote_ctrl_set_peer_test(remote_ctrl_t &rc, std::function<bool(const std::string &ip)> allowed);

// Objects come and go from any thread while statements arrive.
void remote_ctrl_add_obj(remote_ctrl_t &rc, cstr id, int typ, void *obj, remote_ctrl_set_func set,
                         remote_ctrl_get_func get, cstr val = nullptr);
int remote_ctrl_rem_obj(remote_ctrl_t &rc, void *obj); // the first entry of the object; 1 when there is none
void remote_ctrl_rem_obj_all(remote_ctrl_t &rc, void *obj);

// A server with three test objects, until it is stopped.
int remote_ctrl_main();
