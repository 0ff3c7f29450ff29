// Messages for the operator, collected by operations that can fail in several ways.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <deque>
#include <functional>
#include <string>

struct tvk_info_entry_t {
    int typ = 0; // severity; larger is more severe
    int code = 0;
    std::string modul;
    std::string activity;
    std::string msg;
    std::string o_activity; // untranslated
    std::string o_msg;
};

struct tvk_info_t {
    int typ = 0; // of the most severe entry so far
    int code = 0;
    const tvk_info_entry_t *entry = nullptr; // that entry; the first of several
    std::deque<tvk_info_entry_t> list;

    tvk_info_t() = default;
    ~tvk_info_t(); // logs what it still holds: no message gets lost because nobody showed it
    tvk_info_t(const tvk_info_t &) = delete; // `entry` points into `list`
};

void tvk_info_add_entry(tvk_info_t &info, tvk_info_entry_t entry);
// A none text is stored as "unknown".
void tvk_info_add(tvk_info_t &info, int typ, int code, cstr modul, cstr activity, cstr msg, cstr o_activity,
                  cstr o_msg);
void tvk_info_cleanup(tvk_info_t &info);
int tvk_info_fprint(std::FILE *stream, const tvk_info_t &info);
int tvk_info_log_print(const tvk_info_t &info);

// Where internal messages go: the log, until a program sets its own.
using tvk_info_msg_func = std::function<int(int typ, cstr text)>;
void tvk_info_set_internal_msg_cb(tvk_info_msg_func callback);
int tvk_info_msg(int typ, cstr text);
