// How widgets are written: their C++ state, references, handlers and timers. All for the main thread.
#pragma once

#include <functional>
#include <gtk/gtk.h>
#include <initializer_list>
#include <memory>
#include <type_traits>
#include <utility>

namespace ktl {

// Widgets of our own classes that were made and not yet finalized. The leak checker cannot see them.
extern int live_widgets;

// For a class whose instance is its parent's followed by one member `m`. First in the instance init.
template <class W>
void init_state(W *self) {
    new (&self->m) decltype(self->m){};
    live_widgets++;
}

// In the class init: finalize destroys `m`, so it outlasts "destroy" as long as someone holds a reference.
template <class W>
void class_state(gpointer klass) {
    static GObjectClass *parent = G_OBJECT_CLASS(g_type_class_peek_parent(klass));
    G_OBJECT_CLASS(klass)->finalize = [](GObject *object) {
        std::destroy_at(&reinterpret_cast<W *>(object)->m);
        live_widgets--;
        parent->finalize(object);
    };
}

// In the class init too: signals of its own. A key may emit them, and their handlers get the argument, if
// any.
void add_signals(gpointer klass, std::initializer_list<const char *> names, GType argument = G_TYPE_NONE);

namespace detail {

GType add_type(const GTypeQuery &parent, const char *name, std::size_t size, GInstanceInitFunc init,
               GClassInitFunc init_class, gconstpointer class_data);

template <class W>
void leave_as_made(W *) {}

} // namespace detail

// The type of such a class, or of one that shares its parent's struct. `init` fills a new widget, whose `m`
// is there; `init_class` adds signals or replaces functions of the parent's.
template <class W, void (*init)(W *) = detail::leave_as_made<W>>
GType widget_type(GType parent, const char *name, void (*init_class)(gpointer klass) = nullptr) {
    static const GTypeQuery above = [parent] {
        GTypeQuery query;
        g_type_query(parent, &query);
        return query;
    }();
    static const bool has_own_state = above.instance_size < sizeof(W);
    static const GType type = detail::add_type(
        above, name, sizeof(W),
        [](GTypeInstance *instance, gpointer) {
            auto *self = reinterpret_cast<W *>(instance);
            if (has_own_state)
                init_state(self);
            init(self);
        },
        [](gpointer klass, gpointer more) {
            if (has_own_state)
                class_state<W>(klass);
            if (more)
                reinterpret_cast<void (*)(gpointer)>(more)(klass);
        },
        reinterpret_cast<gconstpointer>(init_class));
    return type;
}

// Owns one reference of a GObject.
template <class T>
class ref {
public:
    ref() = default;
    // Adds a reference, or takes the floating one.
    explicit ref(T *object) : object_(object) {
        if (object)
            g_object_ref_sink(object);
    }
    // Takes over the reference that a _new call gave: of a pixbuf, a list store.
    static ref adopt(T *object) {
        ref owner;
        owner.object_ = object;
        return owner;
    }
    ref(const ref &other) : ref(other.object_) {}
    ref(ref &&other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ref &operator=(ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }
    ~ref() {
        if (object_)
            g_object_unref(object_);
    }

    T *get() const { return object_; }
    T *operator->() const { return object_; }
    explicit operator bool() const { return object_; }

private:
    T *object_ = nullptr;
};

namespace detail {

gulong connect(gpointer source, const char *signal, gpointer owner, GClosure *closure, unsigned arguments,
               bool has_result, bool after);

template <class F, class R, class... Args>
gulong connect(gpointer source, const char *signal, gpointer owner, F f, bool after,
               std::function<R(Args...)> *) {
    using result = std::conditional_t<std::is_same_v<R, bool>, gboolean, R>;
    auto call = +[](F *handler, Args... args) -> result { return (*handler)(args...); };
    auto release = +[](gpointer handler, GClosure *) { delete static_cast<F *>(handler); };
    GClosure *closure = g_cclosure_new_swap(G_CALLBACK(call), new F(std::move(f)), release);
    return connect(source, signal, owner, closure, sizeof...(Args), !std::is_void_v<R>, after);
}

// The cell turns null when the widget is destroyed.
std::shared_ptr<gpointer> watch(gpointer widget);

} // namespace detail

// Calls `f` until source or owner is destroyed, then frees it. `f` takes the signal's arguments without the
// source, may leave out the last ones, and returns bool for an event. The owner, any GObject or null, is held
// while `f` runs.
template <class F>
gulong connect(gpointer source, const char *signal, gpointer owner, F f, bool after = false) {
    decltype(std::function(f)) *signature = nullptr;
    return detail::connect(source, signal, owner, std::move(f), after, signature);
}

// Points to a widget until that is destroyed. Any thread may copy and drop it.
template <class T = GtkWidget>
class weak {
public:
    weak(T *widget = nullptr) : cell_(detail::watch(widget)) {}

    T *get() const { return cell_ ? static_cast<T *>(*cell_) : nullptr; }
    T *operator->() const { return get(); }
    explicit operator bool() const { return get(); }

private:
    std::shared_ptr<gpointer> cell_;
};

// Calls a function from the main loop, again and again while it answers true. Ends with its owner.
class timer {
public:
    timer() = default;
    timer(const timer &) = delete;
    ~timer() { stop(); }

    // Takes the place of the one that runs. With 0 ms it comes as soon as the loop has nothing else to do.
    void start(unsigned milliseconds, std::function<bool()> tick);
    void stop();
    bool is_running() const { return source_ && !g_source_is_destroyed(source_); }

private:
    GSource *source_ = nullptr;
};

// Waits for a window's answer while the main loop goes on. Afterwards the window may be destroyed: hold a
// `ref`, read `m`, touch no child.
class modal_loop {
public:
    // Shows the window over that of `parent`, if there is one. Closing it, destroying it or a window that it
    // is over, and the end of the program give `cancelled`. A "delete-event" handler of the window's own
    // comes first.
    int run(GtkWidget *window, GtkWidget *parent, int cancelled);
    // The same for a window that the caller has shown, as modal as it is and over the window that it is over.
    int run_shown(GtkWidget *window, int cancelled);
    // The first response counts. Nothing happens while it does not run.
    void quit(int response);
    bool is_running() const { return loop_; }
    // False for a window that shows work, and tells by itself when it comes to need the operator.
    bool needs_operator = true;
    static int running(); // how many there are, one over the other

    // At the end of the program. None opens while it ends, or is to end without a question.
    static void cancel_all();

private:
    int wait(GtkWidget *window, GtkWindow *parent, int cancelled, void (*show)(GtkWidget *));

    GMainLoop *loop_ = nullptr;
    int response_ = 0;
};

} // namespace ktl
