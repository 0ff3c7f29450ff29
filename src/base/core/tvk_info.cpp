#include "base/core/tvk_info.h"

#include "base/core/log.h"

#include <mutex>
#include <utility>

namespace {

std::string text_or_unknown(cstr text) {
    return text.none() ? "unknown" : text.str();
}

int message_to_log(int, cstr text) {
    return l_print(text.view().ends_with('\n') ? text.str() : text.str() + "\n");
}

std::mutex callback_mutex;
tvk_info_msg_func message_callback = message_to_log;

} // namespace

tvk_info_t::~tvk_info_t() {
    if (!list.empty())
        tvk_info_log_print(*this);
}

void tvk_info_add_entry(tvk_info_t &info, tvk_info_entry_t entry) {
    const tvk_info_entry_t &added = info.list.emplace_back(std::move(entry));
    if (added.typ > info.typ) {
        info.typ = added.typ;
        info.code = added.code;
        info.entry = &added;
    }
}

void tvk_info_add(tvk_info_t &info, int typ, int code, cstr modul, cstr activity, cstr msg, cstr o_activity,
                  cstr o_msg) {
    tvk_info_add_entry(info, {typ, code, text_or_unknown(modul), text_or_unknown(activity),
                              text_or_unknown(msg), text_or_unknown(o_activity), text_or_unknown(o_msg)});
}

void tvk_info_cleanup(tvk_info_t &info) {
    info.entry = nullptr;
    info.typ = 0;
    info.code = 0;
    info.list.clear();
}

int tvk_info_fprint(std::FILE *stream, const tvk_info_t &info) {
    for (const tvk_info_entry_t &entry : info.list)
        std::fprintf(stream, "activity: %s\nmodul   : %s\nmsg     : %s\n\n\n", entry.activity.c_str(),
                     entry.modul.c_str(), entry.msg.c_str());
    return 0;
}

int tvk_info_log_print(const tvk_info_t &info) {
    LogPrint(1, "tvk_info_log_print: start ----------------\n");
    for (const tvk_info_entry_t &entry : info.list) {
        LogPrint(1, "modul     : %s\n", entry.modul.c_str());
        LogPrint(1, "activity  : %s\n", entry.activity.c_str());
        LogPrint(1, "msg       : %s\n", entry.msg.c_str());
        LogPrint(1, "o_activity: %s\n", entry.o_activity.c_str());
        LogPrint(1, "o_msg     : %s\n", entry.o_msg.c_str());
        LogPrint(1, "\n\n");
    }
    LogPrint(1, "tvk_info_log_print: end   ----------------\n");
    return 0;
}

void tvk_info_set_internal_msg_cb(tvk_info_msg_func callback) {
    std::lock_guard lock(callback_mutex);
    message_callback = callback ? std::move(callback) : message_to_log;
}

int tvk_info_msg(int typ, cstr text) {
    // Called without the lock: a callback may itself report a message.
    std::unique_lock lock(callback_mutex);
    tvk_info_msg_func callback = message_callback;
    lock.unlock();
    return callback(typ, text);
}
