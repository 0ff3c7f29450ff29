// Work that a dead server may hold for ever. A thread that looks at its share hangs in the system, and so
// does whoever waits for that thread.
#pragma once

#include <chrono>
#include <cstdlib>
#include <future>
#include <memory>
#include <optional>
#include <thread>
#include <type_traits>

namespace ktl {

// How long people wait for a look at a folder.
inline constexpr std::chrono::seconds patience{5};

// Lives in each thread that nobody waits for.
std::shared_ptr<void> count_aside();

// Runs `work` on a thread of its own, also after its caller has gone: it has to own all that it uses.
template <class F>
std::future<std::invoke_result_t<F>> run_aside(F work) {
    std::packaged_task<std::invoke_result_t<F>()> task(std::move(work));
    std::future<std::invoke_result_t<F>> result = task.get_future();
    std::thread([task = std::move(task), counted = count_aside()]() mutable { task(); }).detach();
    return result;
}

template <class T>
bool is_done(const std::future<T> &result, std::chrono::milliseconds wait = {}) {
    return result.wait_for(wait) == std::future_status::ready;
}

// Asks the file system, but not for ever: without an answer there is no result. Where windows are open, use
// ask_beside_main_loop.
template <class F>
std::optional<std::invoke_result_t<F>> ask_aside(F work) {
    auto answer = run_aside(std::move(work));
    return is_done(answer, patience) ? std::optional(answer.get()) : std::nullopt;
}

// For the last moment of a program, when all is saved. A thread that hangs in the system keeps its process,
// and with it the locks on files and the windows. These are given back by hand, and the program ends. Returns
// when no thread hangs.
void end_despite_hanging_threads(int status = EXIT_SUCCESS);
// The same whoever hangs.
[[noreturn]] void end_at_once(int status = EXIT_SUCCESS);

} // namespace ktl
