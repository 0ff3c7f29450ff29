// What the sources of the list file engine share; for nobody else.
#pragma once

#include "base/list-file/file_list.h"

namespace ktl::list_file {

// Opens the list file for one public call and reads its head. The outermost call closes the file again; in a
// transaction its end does. False, with a log line, when there is no sound list.
class opened {
public:
    opened(file_list_t &list, const char *operation, cstr what);
    opened(file_list_t &list, const char *operation) : opened(list, operation, list.list) {}
    ~opened();
    opened(const opened &) = delete;

    explicit operator bool() const { return ok_; }

private:
    file_list_t &list_;
    bool ok_;
};

// Bytes of an open list, as its transaction sees them. Failures are logged.
bool read_head(file_list_t &list);
std::optional<file_list_entry_t> read_entry(file_list_t &list, file_list_pos_t slot);     // live ones only
std::optional<file_list_entry_t> read_any_entry(file_list_t &list, file_list_pos_t slot); // deleted ones too
std::optional<std::string> read_data(file_list_t &list, file_list_pos_t slot, std::int32_t size);
std::optional<std::string> read_head_data(file_list_t &list);

bool write_head(file_list_t &list);
bool write_entry(file_list_t &list, file_list_pos_t slot, const file_list_entry_t &entry);
bool write_data(file_list_t &list, file_list_pos_t slot, std::string_view data);  // of a new entry
bool change_data(file_list_t &list, file_list_pos_t slot, std::string_view data); // its first bytes
bool write_head_data(file_list_t &list, std::string_view data);

// Whether a slot of this number still lies below 2 GiB, where the offsets of these files end.
bool slot_fits(const file_list_t &list, file_list_pos_t slot);

// Closes the file when no call is running, and forgets what was read from it.
void close_file(file_list_t &list);

// Of the list as it lies on disk; ask while no commit can run.
file_list_stamp_t read_stamp(const file_list_t &list, int fd);

enum class leftover { none, finished, stuck };

// A list file that nobody else commits to, and whose log nobody else touches, as long as this lives.
class locked_list {
public:
    explicit locked_list(cstr name); // waits for its turn

    explicit operator bool() const { return bool(fd_); } // false when the file cannot be opened
    int fd() const { return fd_.get(); }

    // Finishes a commit that was interrupted after its log was complete; drops the log of one that never got
    // so far. When that is not possible now the list must not be used.
    [[nodiscard]] leftover finish_commit();

private:
    std::string name_;
    unique_fd fd_;
};

// Reads the records of a log or trace file one after another.
class record_reader {
public:
    explicit record_reader(cstr path);

    explicit operator bool() const { return stream_ != nullptr; }
    // False at the end of the file and at anything that is no whole record.
    bool next(tvk_log_entry_t &record);
    // The next complete transaction from START to END, with sound writes only; else nothing.
    std::vector<tvk_log_entry_t> next_transaction();
    std::int64_t offset() const { return offset_; } // behind the last record
    bool failed() const;                            // the file could not be read, rather than ended

private:
    unique_file stream_;
    std::int64_t size_ = 0;
    std::int64_t offset_ = 0;
};

} // namespace ktl::list_file
