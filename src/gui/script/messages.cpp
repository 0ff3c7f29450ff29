#include "gui/script/messages.h"

#include "base/core/ascii.h"

#include <bit>

namespace {

std::string take_until(std::string_view &cursor, char end) {
    std::string text(cursor.substr(0, cursor.find(end)));
    cursor.remove_prefix(text.size());
    return text;
}

} // namespace

int script_signal_check_on_off(cstr msg) {
    std::string word = ktl::to_lower(msg.view());
    return word == "1" || word == "on" || word == "state=on";
}

int script_msg_get_next(std::string_view &cursor, std::string &key, std::string &val) {
    cursor.remove_prefix(cursor.starts_with('&'));
    key = take_until(cursor, '=');
    cursor.remove_prefix(cursor.starts_with('='));
    bool found = !cursor.empty();
    val = take_until(cursor, '&');
    return found;
}

const char *ktl_script_app_id_to_str(unsigned app) {
    static constexpr const char *names[] = {"Intern", "All",      "Common",      "Focus",   "KTL",    "PAD",
                                            "TOOL",   "Finalize", "KTL Classic", "KtlView", "Command"};
    auto index = std::size_t(std::bit_width(app));
    return std::popcount(app) <= 1 && index < std::size(names) ? names[index] : "Unknown";
}
