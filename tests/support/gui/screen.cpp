/*
 * Gives the test process its own X server and, on request, a window manager, both as child
 * processes that the kernel ends with it. The server picks a free display number and reports it
 * through a pipe, and start_screen puts it into DISPLAY, which has to happen before GTK is
 * initialised. xdotool then sends real input to that display.
 */
#include "test-gui/screen.h"

#include "base/core/file_io.h"
#include "base/process/child.h"
#include "test-gui/gui_test.h"
#include "test-gui/x_server.h"

#include <csignal>
#include <fcntl.h>
#include <stdexcept>
#include <sys/prctl.h>

namespace ktl::test {

namespace {

// A program that lives as long as this process does, also when that is killed. `shared` stays open in it.
pid_t start_companion(std::vector<const char *> args, int shared = -1) {
    // execvp needs a null pointer at the end of the list.
    args.push_back(nullptr);
    // The parent returns here, with -1 if the fork failed; the rest runs in the child.
    if (const pid_t companion = ::fork(); companion != 0)
        return companion;
    ::prctl(PR_SET_PDEATHSIG, SIGTERM);
    ::fcntl(shared, F_SETFD, 0);
    int nowhere = ::open("/dev/null", O_RDWR);
    for (int stream = 0; stream < 3; stream++)
        ::dup2(nowhere, stream);
    ::execvp(args[0], const_cast<char **>(args.data()));
    ::_exit(127);
}

// A window manager that follows the EWMH standard sets this property on the root window.
bool has_window_manager() {
    guchar *data = nullptr;
    bool found = gdk_property_get(gdk_get_default_root_window(), gdk_atom_intern("_NET_SUPPORTED", FALSE),
                                  GDK_NONE, 0, 4, FALSE, nullptr, nullptr, nullptr, &data);
    g_free(data);
    return found;
}

} // namespace

x_server start_x_server() {
    // It ends at once when it chose the number of one that is just ending: then it tries again.
    for (int attempt = 0; attempt < 10; attempt++) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            break;
        // Both ends close on exec; start_companion lifts that for the writing end alone.
        unique_fd from_server(ends[0]), to_us(ends[1]);
        x_server server{":"};
        server.pid = start_companion({"Xvfb", "-displayfd", std::to_string(to_us.get()).c_str(), "-screen",
                                      "0", "1366x768x24", "-dpi", "96", "-nolisten", "tcp", "-noreset",
                                      "-extension", "GLX"},
                                     to_us.get());
        // With our copy closed, the read below ends when the server dies without an answer.
        // Otherwise it would wait forever.
        to_us.reset();
        // From "7\n" the display becomes ":7": the line break returns before it is appended.
        for (char digit; read_all(from_server.get(), &digit, 1) == 1; server.display += digit)
            if (digit == '\n')
                return server;
    }
    throw std::runtime_error("Xvfb does not start");
}

void start_screen() {
    static bool started = false;
    if (std::exchange(started, true))
        return;
    ::setenv("DISPLAY", start_x_server().display.c_str(), 1);
    ::setenv("LANGUAGE", "en", 1); // in which the tests look for GTK's own buttons
    ::setenv("GTK2_RC_FILES", "", 1);
    ::setenv("GIO_USE_VFS", "local", 1);
    ::unsetenv("GTK_MODULES");
}

void start_window_manager() {
    if (has_window_manager())
        return;
    start_companion({"jwm"});
    // jwm needs time to set up, and a test that went on at once could run without it.
    ASSERT_TRUE(wait_until(has_window_manager));
}

void xdotool(std::vector<std::string> words) {
    words.insert(words.begin(), "xdotool");
    std::string output;
    child_result result = run_child(words, [&](std::string_view bytes, child_stream) { output += bytes; });
    EXPECT_TRUE(!result.error && result.status == 0) << output;
}

} // namespace ktl::test
