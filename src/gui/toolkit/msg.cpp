/*
 * Brings calls from other threads to the main loop, where widgets and remote objects are used.
 * Both functions pack what the call needs into a closure and post it. thread_signal_emit then
 * returns at once, while msg_remote_send waits for a future that the posted task fills.
 */
#include "gui/toolkit/msg.h"

#include "base/core/log.h"
#include "common/global_prop.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <future>

using namespace std::chrono_literals;

void thread_signal_emit(GtkWidget *widget, cstr signal, std::shared_ptr<void> data) {
    if (!widget) {
        LogPrint(1, "thread_signal_emit: ERROR no widget pointer\n");
        return;
    }
    // Read before `data` is moved into the message, so that the last log line can still print it.
    void *address = data.get();
    LogPrint(1, "thread_signal_emit: entry %p signal ->%s<- data %p\n", static_cast<void *>(widget),
             signal.c_str(), address);
    // The message holds the only copy of this reference, so the main thread is the one to drop it.
    std::shared_ptr<GtkWidget> held(static_cast<GtkWidget *>(g_object_ref(widget)), g_object_unref);
    ktl::post_to_main_thread([held = std::move(held), name = signal.str(), data = std::move(data)] {
        if (gtk_widget_get_realized(held.get()))
            g_signal_emit_by_name(held.get(), name.c_str(), data.get());
        else
            LogPrint(1, "msg_dispatch: ERROR widget not realize %p signal ->%s<- data %p\n",
                     static_cast<void *>(held.get()), name.c_str(), data.get());
    });
    LogPrint(1, "thread_signal_emit: exit  %p signal ->%s<- data %p\n", static_cast<void *>(widget),
             signal.c_str(), address);
}

std::optional<std::string> msg_remote_send(const std::shared_ptr<remote_ctrl_entry_t> &entry, int akt,
                                           cstr value, bool set, const ktl::stop_flag &stop) {
    using answer_t = std::optional<std::string>;
    // The waiting thread may give up before the task runs, so the task captures by value and
    // refers to no local of this function.
    auto request = std::make_shared<std::packaged_task<answer_t()>>(
        [entry, akt, set, value = value.optional()]() -> answer_t {
            // Checked at delivery, since the object may go while the request is queued.
            if (entry->removed)
                return std::nullopt;
            answer_t answer = set ? entry->set(entry->obj, akt, value) : entry->get(entry->obj, akt);
            // A function that gives no answer is reported as success; nullopt is kept for an
            // object that is gone.
            return answer.value_or("RET default OK;");
        });
    std::future<answer_t> answer = request->get_future();
    // This thread keeps the request too: one that is dropped at the program's end is then only late.
    ktl::post_to_main_thread([request] { (*request)(); });
    // Looks at the stop conditions about every 20 ms. Never call this on the main thread: the loop
    // that has to run the task would be stuck here.
    while (answer.wait_for(20ms) != std::future_status::ready)
        if (stop.is_set() || global_prop.ktl_exit)
            return std::nullopt;
    return answer.get();
}
