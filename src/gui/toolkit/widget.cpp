/*
 * Holds the parts of the widget helpers that need no template: it registers types and signals,
 * ties handlers to an owner, keeps the cells behind weak pointers, and runs timers and modal
 * loops. A handler is checked against its signal, linked to the life of its owner and then
 * connected. Modal loops use such handlers to notice that a window closes, and share a stack of
 * running loops through which the end of the program can stop them.
 */
#include "gui/toolkit/widget.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/window_habits.h"

#include <cstring>
#include <vector>

namespace ktl {

int live_widgets = 0;

namespace {

std::vector<GMainLoop *> running_loops;

// A misspelt signal or a wrong signature ends the program when connecting, not at some later
// emission. A handler may take fewer arguments than the signal has, but must return a value
// exactly when the signal does.
void check_handler(gpointer source, const char *signal, unsigned arguments, bool has_result) {
    guint id = 0;
    GQuark detail = 0;
    if (!g_signal_parse_name(signal, G_OBJECT_TYPE(source), &id, &detail, FALSE))
        g_error("%s has no signal \"%s\"", G_OBJECT_TYPE_NAME(source), signal);
    GSignalQuery query;
    g_signal_query(id, &query);
    if (arguments > query.n_params || has_result != (query.return_type != G_TYPE_NONE))
        g_error("the handler does not fit \"%s\" of %s", signal, G_OBJECT_TYPE_NAME(source));
}

// Before the owner's children go. Whichever of the two ends first takes the link between them along.
void invalidate_on_destroy(GClosure *closure, gpointer owner) {
    g_signal_connect_swapped(owner, "destroy", G_CALLBACK(g_closure_invalidate), closure);
    // If the closure ends first, the owner's "destroy" must no longer reach it, as it may be freed
    // by then.
    g_closure_add_invalidate_notifier(closure, owner, [](gpointer object, GClosure *ended) {
        g_signal_handlers_disconnect_by_data(object, ended);
    });
}

} // namespace

void add_signals(gpointer klass, std::initializer_list<const char *> names, GType argument) {
    // Without an argument the parameter count is 0, and the type after it is not read.
    for (const char *name : names)
        g_signal_new(name, G_TYPE_FROM_CLASS(klass), GSignalFlags(G_SIGNAL_RUN_FIRST | G_SIGNAL_ACTION), 0,
                     nullptr, nullptr, nullptr, G_TYPE_NONE, argument != G_TYPE_NONE, argument);
}

GType detail::add_type(const GTypeQuery &parent, const char *name, std::size_t size, GInstanceInitFunc init,
                       GClassInitFunc init_class, gconstpointer class_data) {
    // The class struct is the parent's, so such a type adds no class fields. The instance size
    // must fit in 16 bits.
    const GTypeInfo info = {.class_size = guint16(parent.class_size),
                            .class_init = init_class,
                            .class_data = class_data,
                            .instance_size = guint16(size),
                            .instance_init = init};
    return g_type_register_static(parent.type, name, &info, GTypeFlags(0));
}

gulong detail::connect(gpointer source, const char *signal, gpointer owner, GClosure *closure,
                       unsigned arguments, bool has_result, bool after) {
    check_handler(source, signal, arguments, has_result);
    if (owner) {
        g_object_watch_closure(G_OBJECT(owner), closure);
        // The invalidating handler is connected first and would run first, so a widget's handler
        // for its own "destroy" would be silenced before its turn. Such a closure is left to the
        // watch above, which ends it when the owner is finalized.
        bool is_last_word = owner == source && std::strcmp(signal, "destroy") == 0;
        if (GTK_IS_OBJECT(owner) && !is_last_word)
            invalidate_on_destroy(closure, owner);
    }
    return g_signal_connect_closure(source, signal, closure, after);
}

std::shared_ptr<gpointer> detail::watch(gpointer widget) {
    using cell = std::shared_ptr<gpointer>;
    if (!widget)
        return nullptr;
    // One cell serves all weak pointers to a widget. After "destroy" it stays attached and null
    // for as long as the widget is still referenced.
    if (auto *known = static_cast<cell *>(g_object_get_data(G_OBJECT(widget), "ktl-weak")))
        return *known;
    cell fresh = std::make_shared<gpointer>(widget);
    g_object_set_data_full(G_OBJECT(widget), "ktl-weak", new cell(fresh), [](gpointer kept) {
        **std::unique_ptr<cell>(static_cast<cell *>(kept)) = nullptr;
    });
    // The address stays valid because the widget's own data shares the cell until finalization.
    g_signal_connect_swapped(widget, "destroy", G_CALLBACK(g_nullify_pointer), fresh.get());
    return fresh;
}

void timer::start(unsigned milliseconds, std::function<bool()> tick) {
    using function = std::function<bool()>;
    stop();
    // The reference from creation is kept, so is_running() can still ask the source after a tick
    // has answered false and ended it.
    source_ = milliseconds ? g_timeout_source_new(milliseconds) : g_idle_source_new();
    g_source_set_callback(
        source_, [](gpointer f) -> gboolean { return (*static_cast<function *>(f))(); },
        new function(std::move(tick)), [](gpointer f) { delete static_cast<function *>(f); });
    g_source_attach(source_, nullptr);
}

void timer::stop() {
    // Cleared first, since destroying the source may delete the function and whatever it holds.
    // Within a tick, GLib keeps the function until the tick returns.
    if (GSource *source = std::exchange(source_, nullptr)) {
        g_source_destroy(source);
        g_source_unref(source);
    }
}

int modal_loop::run(GtkWidget *window, GtkWidget *parent, int cancelled) {
    put_over(window, parent);
    gtk_window_set_modal(GTK_WINDOW(window), TRUE);
    return wait(window, window_of(parent), cancelled, gtk_widget_show_all);
}

int modal_loop::run_shown(GtkWidget *window, int cancelled) {
    return wait(window, gtk_window_get_transient_for(GTK_WINDOW(window)), cancelled, gtk_widget_show);
}

int modal_loop::wait(GtkWidget *window, GtkWindow *parent, int cancelled, void (*show)(GtkWidget *)) {
    if (loop_ || global_prop.ktl_exit || global_prop.ktl_exit_quick)
        return cancelled;
    ref held_window(window);
    ref held_parent(parent);
    // Owns the handlers below. Declared last of the three, it goes first on return and takes them
    // along while both windows are still held.
    auto listener = ref<GObject>::adopt(G_OBJECT(g_object_new(G_TYPE_OBJECT, nullptr)));
    auto cancel = [this, cancelled] { quit(cancelled); };
    ktl::connect(window, "destroy", listener.get(), cancel);
    ktl::connect(window, "delete-event", listener.get(), [cancel] {
        cancel();
        // True keeps GTK from destroying the window; that is left to the caller.
        return true;
    });
    // A question of a dialog has to end when that dialog's own parent goes, or the dialog's run cannot.
    for (GtkWindow *above = parent; above; above = gtk_window_get_transient_for(above))
        ktl::connect(above, "destroy", listener.get(), cancel);

    if (on_message && needs_operator && !TVK_IS_POPUP(window)) // whose text was told when it was made
        on_message(lingo_sym_get_str({{"WINDOW", cstr(gtk_window_get_title(GTK_WINDOW(window))).str()}},
                                     "common", "The window \"%WINDOW%\" waits for an operator"),
                   TVK_STATUS_QUESTION);
    // Stays the result when cancel_all() stops the loop, as that passes no response.
    response_ = cancelled;
    loop_ = g_main_loop_new(nullptr, TRUE); // showing the window may already answer
    running_loops.push_back(loop_);
    show(window);
    // g_main_loop_run would mark a loop that has been quit as running again, and wait for an
    // answer already given.
    if (g_main_loop_is_running(loop_))
        g_main_loop_run(loop_);
    running_loops.pop_back();
    g_main_loop_unref(std::exchange(loop_, nullptr));
    return response_;
}

void modal_loop::quit(int response) {
    // A button that answers 1 and then destroys its window calls this twice; the loop has stopped
    // by the second call, so `cancelled` does not replace the 1.
    if (!loop_ || !g_main_loop_is_running(loop_))
        return;
    response_ = response;
    g_main_loop_quit(loop_);
}

int modal_loop::running() {
    return int(running_loops.size());
}

void modal_loop::cancel_all() {
    // The loops return from the innermost outwards, each taking itself off the stack.
    for (GMainLoop *loop : running_loops)
        g_main_loop_quit(loop);
    // GTK's file chooser runs error boxes of its own.
    g_autoptr(GList) windows = gtk_window_list_toplevels();
    for (GList *window = windows; window; window = window->next)
        if (GTK_IS_MESSAGE_DIALOG(window->data))
            gtk_widget_hide(GTK_WIDGET(window->data));
}

} // namespace ktl
