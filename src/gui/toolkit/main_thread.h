// The one way from another thread to the widgets, and the main thread's way to wait and to end.
#pragma once

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <optional>
#include <type_traits>
#include <variant>

namespace ktl {

// The thread that the program started on owns all widgets.
bool is_main_thread();

// Runs `f` from the main loop, in the order of posting, also while an earlier one waits in a loop of its own.
// Dropped once the program is ending.
void post_to_main_thread(std::function<void()> f);

// Runs `f` on the main thread and waits for its result; there it is simply called. Empty when the program
// ended before its turn came: it then never runs, so it may refer to the caller's variables.
template <class F>
auto on_main_thread(F f) {
    if constexpr (std::is_void_v<decltype(f())>) {
        return on_main_thread([&f] {
            f();
            return std::monostate();
        });
    } else {
        using result = decltype(f());
        if (is_main_thread())
            return std::optional<result>(f());
        auto task = std::make_shared<std::packaged_task<result()>>(std::ref(f));
        std::future<result> answer = task->get_future();
        post_to_main_thread([task = std::move(task)] { (*task)(); });
        try {
            return std::optional<result>(answer.get());
        } catch (const std::future_error &) {
            return std::optional<result>();
        }
    }
}

// The main thread's wait: the windows go on working and no processor time is burnt. False when `limit` is
// over first. Anything may have been destroyed meanwhile.
bool iterate_until(const std::function<bool()> &done,
                   std::chrono::milliseconds limit = std::chrono::hours(24 * 365));

// The program ends, from the main thread: sets `ktl_exit`, drops what was posted, which wakes every waiting
// thread, cancels the modal windows and leaves every gtk_main. Call it before threads are joined.
void end_main_loops();
// Undoes that, for tests, which end the program more than once in a process.
void reopen_main_loops();

} // namespace ktl
