/*
 * Lets the terminal act on the shared service state by single words. The loop blocks on standard
 * input and so needs a thread of its own; it holds the state lock only while a command runs, never
 * while it waits for input.
 */
#include "console.h"

#include "state.h"
#include "trace.h"

#include <iostream>
#include <string>
#include <unistd.h>

namespace srv {

namespace {

void usage() {
    trace("Usage\n"
          "-----------------------------------------\n"
          "skv-srv.exe [command line parameter]\n\n"
          "\n\n"
          "command line parameter\n"
          "-----------------------------------------\n"
          "-port :portnumber\t- Select tcpip port. z.B -port :80\n\n"
          "-major version\t\t- Firmware Major number\n\n"
          "-minor version\t\t- Firmware Minor number\n\n"
          "-device number\t\t- Device Type\n\n"
          "-sub_device number\t- SubDevice Type\n\n"
          "-class  number\t\t- Device Class\n\n"
          "-image_file_front  file\t- Image file front\n\n"
          "-image_file_back   file\t- Image file back\n\n"
          "-path_job_tmp      path\t- Path job tmp\n\n"
          "Programm commands\n"
          "-----------------------------------------\n"
          "q\t-\tQuit programm\n"
          "r\t-\tReset session id\n"
          "s\t-\tPress start button");
}

} // namespace

void keystroke_thread() {
    std::string word;
    // Words are split at white space and compared whole: "r s" on one line runs both commands,
    // while "quit" prints the help.
    while (std::cin >> word) {
        // _exit runs no destructors or exit handlers, which could pull shared objects from under
        // threads still working.
        if (word == "q") {
            ::_exit(1);
        } else if (word == "r") {
            state_lock state;
            state->close_session();
            trace("Reset session id");
        } else if (word == "s") {
            state_lock state;
            state->startbutton = true;
            trace("Start button pressed");
        } else {
            usage();
        }
    }
    // Only this function ends here, not the process.
    trace("ERROR: read char -> exit %s", std::cin.eof() ? "EOF" : "read error");
}

} // namespace srv
