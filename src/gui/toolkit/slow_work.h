// Work on files that the operator has to wait for.
#pragma once

#include "base/core/cstr.h"
#include "base/process/aside.h"

#include <functional>
#include <gtk/gtk.h>

namespace ktl {

// Runs `work` on another thread and waits for it. The windows go on drawing but take no input; signals still
// come, so anything may be destroyed afterwards.
void run_beside_main_loop(const std::function<void()> &work);

// Waits in the same way; false when `limit` is over first.
bool wait_beside_main_loop(const std::function<bool()> &done, std::chrono::milliseconds limit);

// Waits as long as the operator lets it: a box over the window of `parent` shows `text` and offers to cancel.
// False when he did.
bool wait_with_box(GtkWidget *parent, cstr text, const std::function<bool()> &done);

// For a look at a share, whose server may not answer: there is no result then after a few seconds. `work`
// has to own all that it uses.
template <class F>
std::optional<std::invoke_result_t<F>> ask_beside_main_loop(F work) {
    auto answer = run_aside(std::move(work));
    if (is_done(answer, std::chrono::milliseconds(20)) // as a rule, and then no other window moves
        || wait_beside_main_loop([&] { return is_done(answer); }, patience))
        return answer.get();
    return std::nullopt;
}

} // namespace ktl
