#include "lost_display.h"

#include <X11/Xlibint.h>
#include <dlfcn.h>
#include <gdk/gdkx.h>
#include <poll.h>

// GDK calls these three in place of Xlib's, which make it wait forever for a server that has gone.

// GDK looks for the window below the pointer in the last one found, until there is none. Without an answer
// Xlib leaves `child` as it was.
extern "C" Bool XQueryPointer(Display *display, Window window, Window *root, Window *child, int *root_x,
                              int *root_y, int *x, int *y, unsigned *mask) {
    static const auto ask = reinterpret_cast<decltype(&XQueryPointer)>(::dlsym(RTLD_NEXT, "XQueryPointer"));
    if (ask(display, window, root, child, root_x, root_y, x, y, mask))
        return True;
    *child = None;
    return False;
}

// The icons of a new window are more than Xlib can keep: it waits until the server has taken some.
extern "C" int XChangeProperty(Display *display, Window window, Atom property, Atom type, int format,
                               int mode, const unsigned char *data, int count) {
    static const auto change =
        reinterpret_cast<decltype(&XChangeProperty)>(::dlsym(RTLD_NEXT, "XChangeProperty"));
    pollfd connection{ConnectionNumber(display), POLLRDHUP, 0}; // Xlib may not have noticed yet
    return display->flags & XlibDisplayIOError || ::poll(&connection, 1, 0) > 0
           || change(display, window, property, type, format, mode, data, count);
}

// GDK asks for the time in this way, as when a selected text goes.
extern "C" int XIfEvent(Display *display, XEvent *event, Bool (*is_it)(Display *, XEvent *, XPointer),
                        XPointer data) {
    while (!XCheckIfEvent(display, event, is_it, data) && !(display->flags & XlibDisplayIOError)) {
        pollfd connection{ConnectionNumber(display), POLLIN, 0};
        ::poll(&connection, 1, 10); // another thread may read the event first, into Xlib's queue
    }
    return 0;
}

namespace ktl {

namespace {

void (*tell)();

// Xlib keeps them for a server that takes no more, until the next one finds no room and is a null pointer.
int forget_requests(Display *display) {
    display->bufptr = display->last_req = display->buffer;
    *display->last_req = 0; // no kind to which it would add
    return 0;
}

void go_on(Display *display, void *) {
    forget_requests(display);
    display->synchandler = forget_requests; // after each request
    tell();
}

} // namespace

void survive_display(void (*lost)()) {
    tell = lost;
    XSetIOErrorHandler([](Display *) { return 0; });
    XSetIOErrorExitHandler(GDK_DISPLAY_XDISPLAY(gdk_display_get_default()), go_on, nullptr);
}

} // namespace ktl
