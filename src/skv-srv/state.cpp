#include "state.h"

namespace srv {

namespace {

std::recursive_mutex state_mutex;

service_state &state() {
    static service_state the_state;
    return the_state;
}

} // namespace

void service_state::close_session() {
    session_active = false;
    session_id = std::string("0");
}

service_state current_state() {
    state_lock state;
    return *state;
}

state_lock::state_lock() : lock_(state_mutex) {}

service_state *state_lock::operator->() & {
    return &state();
}

service_state &state_lock::operator*() & {
    return state();
}

} // namespace srv
