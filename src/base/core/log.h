// The process log: one text file a program, every line complete on disk before the call returns.
//
// Any thread may write. Until LogOpen and after LogClose every call does nothing. errno stays as it was.
#pragma once

#include "base/core/cstr.h"

#include <atomic>
#include <cstdarg>
#include <cstddef>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

enum : int {
    LOG_OPEN_APPEND = 1, // keep what the file holds
    LOG_OPEN_NEW = 2,    // move an existing log to its name with ".old" appended and start anew
    LOG_OPEN_STDOUT = 4, // mirror every line to standard output
    LOG_OPEN_STDERR = 8  // mirror every line to standard error
};

enum : int {
    SPEED_ENTRY = 0,
    SPEED_EXIT = 1,
    SPEED_CYCLE_START = 2,
    SPEED_CYCLE_END = 3,
    SPEED_URL = 4,
    SPEED_ERROR = 5
};

// Opens the log; without a file it only mirrors. While it is open a second call notes that in the log and
// changes nothing. A file that cannot be opened leaves the mirrors. Always 0.
int LogOpen(cstr file, int flags, cstr version);
// Writes the closing line and, to the file, the end mark that LogCheckCrash looks for. Always 0.
int LogClose();

// One line, or a piece of one: the caller writes the line feed. With `stamp` the time and the thread stand
// before it. Always 0.
[[gnu::format(printf, 2, 3)]] int LogPrint(int stamp, const char *format, ...);
[[gnu::format(printf, 2, 0)]] int vfLogPrint(int stamp, const char *format, va_list args);
// The text as it is, stamped.
int l_print(cstr text);
// Bytes as hexadecimal lines of 16.
int LogPrintData(int stamp, const void *data, int length);
// Raw bytes without stamp. Always 1.
int LogWrite(const void *data, std::size_t size, std::size_t count);
// A timing mark: the kind's word, a time in milliseconds, the text in quotes.
void LogSpeed(int kind, cstr text);

// A word of flags kept for callers; the log itself never reads it.
void LogSetFlags(unsigned bits);
void LogClrFlags(unsigned bits);
int LogGetFlags();

std::optional<std::string> LogGetFile();
// For long reports printed straight into the log; null without a file.
std::FILE *LogGetFd();

// After each header line also name the operating system. Set before LogOpen; off at start.
void LogSetSystemLine(bool on);

// 1 when `file` is the log of a run that ended without LogClose, else 0; a run that goes on has not ended.
int LogCheckCrash(cstr file);

// The current time ("hh:mm:ss:uuuuuu") and date ("yyyy-mm-dd") to a stream; the characters written.
int fprint_time(std::FILE *stream);
int fprint_date(std::FILE *stream);

// Debug lines on standard output, off at start.
extern std::atomic<int> __dbg_printf_on__;
void dbg_printf_on(int on);
[[gnu::format(printf, 1, 2)]] int dbg_printf(const char *format, ...);

// A log file of its own, such as that of one job; written by one thread at a time.
enum : unsigned long { TVK_LOG_TIME = 1, TVK_LOG_THREAD = 2, TVK_LOG_HEADER = 4 };

struct tvk_log_t {
    unsigned long flags = 0;
    std::string file;
    std::FILE *fp = nullptr;

    tvk_log_t() = default;
    tvk_log_t(const tvk_log_t &) = delete;
    ~tvk_log_t(); // flushes and closes
};

// Moves an existing file to its name with ".old" appended. Null without a file name or when it cannot be
// made.
std::unique_ptr<tvk_log_t> tvk_log_open(cstr file, cstr version, unsigned long flags);
[[gnu::format(printf, 2, 3)]] void tvk_log_print(tvk_log_t *log, const char *format, ...);
void tvk_log_puts(tvk_log_t *log, cstr text);
