// What all requests of the service share.
#pragma once

#include "settings.h"

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>

namespace srv {

// A captured image that is prepared anew whenever something that shows in the result has changed.
struct captured_image {
    std::string file;
    std::uint64_t changes = 0;  // counts what asks for a new preparation
    std::uint64_t prepared = 0; // the count that the files below were made for
    std::string prepared_image, prepared_preview;

    bool set_changed() const { return changes != prepared; }
    // Without a file there is nothing to prepare.
    void prepare_anew() { changes += !file.empty(); }
};

struct service_state {
    // From the command line; some can be changed by service options.
    std::string port = ":8080";
    std::string session_par_file;
    std::int64_t session_timeout = 120; // seconds
    std::int64_t idle_timeout = 60;     // seconds that a connection may stay without a request
    std::int64_t session_major = 6, session_minor = 30;
    std::int64_t session_api_major = 2, session_api_minor = 2;
    std::int64_t session_device_type = 0, session_sub_device_type = 0, session_device_class = 0;
    bool session_check = false;
    bool session_dpi_mode = false;
    bool session_only_preview = false;
    bool session_old_crop = false;
    captured_image image_front, image_back;
    std::string path_job_tmp = "C:/tmp";
    std::string image_magick_exe = "magick";
    bool image_enhancement = false; // deliver prepared images instead of fixed files
    bool no_image_enhancement = false;

    bool session_active = false;
    std::string session_id = "0";
    std::int64_t session_count = 0;
    // Long ago: the first check finds the time-out passed.
    std::chrono::steady_clock::time_point session_start =
        std::chrono::steady_clock::now() - std::chrono::hours(24 * 365);

    bool startbutton = false;
    bool session_wait = false; // a scan needs the start button
    bool session_continuous = false;
    int continuous_test = 0;  // scans until the simulated feed is empty, plus one
    int splitt_auto_test = 0; // which part of an automatically split page is next; 0 is off

    settings_t settings;
    std::string image_extension = ".tif";

    void close_session();
};

// The state as it is now.
service_state current_state();

// Access to the state itself, for as long as this object lives. Never keep it during a wait, a program run or
// a transfer. A thread may hold several. It needs a name, so that its end is seen.
class state_lock {
public:
    state_lock();
    service_state *operator->() &;
    service_state &operator*() &;

private:
    std::unique_lock<std::recursive_mutex> lock_;
};

} // namespace srv
