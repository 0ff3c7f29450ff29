// The program's one remote-control endpoint. The functions of its objects run on the main thread, and a stop
// statement sends "signal-stop" there.
//
// For the main thread. Without an endpoint a call does nothing, and gives 1 where it has a result.
#pragma once

#include "base/net/remote_ctrl.h"

extern std::shared_ptr<remote_ctrl_t> remote_ctrl; // null while there is none

// Make the endpoint unless there is one; it is not started. A server listens to this machine and to the
// defined scanners only.
void ktl_remote_ctrl_server_init(int port);
void ktl_remote_ctrl_client_init(cstr host, int port);
int ktl_remote_ctrl_start();
int ktl_remote_ctrl_stop(); // also while a request waits for the main loop
int ktl_remote_ctrl_set_port(int port);
void ktl_remote_ctrl_free(); // stops it too

// `typ` is a REMOTE_ kind; `set` or `get` may be null. A function without an answer gives "RET default OK;".
int ktl_remote_ctrl_add_obj(cstr id, int typ, void *obj, remote_ctrl_set_func set, remote_ctrl_get_func get);
int ktl_remote_ctrl_rem_obj(void *obj); // its first entry
int ktl_remote_ctrl_rem_obj_all(void *obj);

// Sends statements to the peer: 0, or as remote_ctrl_send.
int remote_send(cstr text);
