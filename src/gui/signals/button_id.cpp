/*
 * Keeps a table from ids to buttons, and presses one by emitting its "clicked" signal. The table
 * holds weak references, so it keeps no button alive; adding and pressing first sweep out the
 * entries whose button is gone. It has no lock, and a press from another thread is run on the main
 * thread.
 */
#include "gui/signals/button_id.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/widget.h"

#include <ctime>
#include <map>

namespace {

std::map<std::string, ktl::weak<>> buttons;

void forget_destroyed() {
    std::erase_if(buttons, [](const auto &entry) { return !entry.second; });
}

} // namespace

int ktl_script_button_id_add(cstr id, GtkWidget *button) {
    forget_destroyed();
    // emplace leaves an existing entry untouched, so a living button keeps its id.
    if (buttons.emplace(id.str(), button).second)
        return 0;
    std::printf("INFO_BUTTON_ID: %s >%s< id exist \n", __func__, id.c_str());
    return 1;
}

int ktl_script_button_id_rem(cstr id) {
    return buttons.erase(id.str()) ? 0 : 1;
}

int ktl_script_rem_button_id_call(cstr id) {
    forget_destroyed();
    auto found = buttons.find(id.str());
    if (found == buttons.end()) {
        LogPrint(1, "%s: ERROR: Button id >%s< not found\n", __func__, id.c_str());
        return 0;
    }
    LogPrint(1, "%s: Call Button id >%s<\n", __func__, id.c_str());
    std::printf("INFO_BUTTON_ID: scr_button_call >%s<\n", id.c_str());
    g_signal_emit_by_name(found->second.get(), "clicked");
    return 0;
}

int ktl_script_script_remote_thread(cstr id) {
    if (!ktl::on_main_thread([&] { ktl_script_rem_button_id_call(id); }))
        LogPrint(1, "%s: ktl_exit=1\n", __func__);
    return 0;
}

std::string ktl_script_gen_button_id() {
    static std::uint16_t counter = 0;
    return ktl::format("id-%08x-%02x", unsigned(std::time(nullptr)), ++counter);
}
