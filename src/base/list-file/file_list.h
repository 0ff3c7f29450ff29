// A doubly linked list of fixed-size records in one file, changed in place.
//
// Entries are known by their slot number for life; their order is in the links. Changes between begin and
// commit reach the file together or not at all, also when the program is killed. Beside the list lie its log,
// while a commit is being written, and its trace, from which a lost list can be rebuilt.
#pragma once

#include "base/core/cstr.h"
#include "base/core/file_io.h"

#include <cstdint>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

using file_list_pos_t = std::int32_t; // a slot; the first is 1, 0 is none

// The head and the entry headers as they lie in the file, little-endian.
struct file_list_head_t {
    std::int32_t head_version = 2;
    std::int32_t entry_version = 1;
    std::int32_t head_size = 48;
    std::int32_t head_data_size = 0;
    std::int32_t entry_start = 48;
    std::int32_t entry_size = 24;
    std::int32_t data_size = 0;
    std::int32_t used = 0;
    std::int32_t count = 0;
    std::int32_t free = 0;
    std::int32_t first = 0;
    std::int32_t last = 0;
    bool operator==(const file_list_head_t &) const = default;
};
static_assert(sizeof(file_list_head_t) == 48);

enum : std::int32_t { FILE_LIST_DELETED = 1 };

struct file_list_entry_t {
    std::int32_t pos = 0;
    std::int32_t size = 0;
    std::int32_t flag = 0;
    std::int32_t free = 0;
    std::int32_t next = 0;
    std::int32_t prev = 0;
};
static_assert(sizeof(file_list_entry_t) == 24);

// One write of a transaction, in memory.
enum : std::uint32_t {
    LOG_START = 1,
    LOG_END = 2,
    LOG_WRITE_HEAD = 101,
    LOG_WRITE_ENTRY = 102,
    LOG_WRITE_DATA = 103
};
struct tvk_log_entry_t {
    std::uint32_t typ = 0;
    std::int64_t offs = 0;
    std::string data;
};

struct file_list_t;
// Called for every entry that a walk newly reaches: the slot before it (0 for the first) and its own.
using file_list_nth_func_t =
    std::function<void(file_list_t &list, file_list_pos_t previous, file_list_pos_t slot)>;

struct file_list_cursor_t {
    int nth = 0; // a place in list order, from 1; 0 none
    file_list_pos_t pos = 0;
};

// What was read since the list file was opened.
struct file_list_cache_t {
    std::optional<file_list_head_t> head;
    std::vector<std::vector<file_list_entry_t>> blocks; // headers of 2^block_shift neighbouring slots
    int block_shift = 0;
    std::string last_block; // whole, as its data is often read next
    std::int64_t last_block_offset = 0;
    int single_reads = 0;
};

// Changes with every commit.
struct file_list_stamp_t {
    file_list_head_t head;
    std::int64_t trace_size = -1; // without a trace
    bool operator==(const file_list_stamp_t &) const = default;
};

// An opened list, for one thread at a time. Dropping it drops the writes of an open transaction.
struct file_list_t {
    explicit file_list_t(cstr name);

    std::string list;
    std::string log;
    std::string trace;
    file_list_head_t head; // as last read
    bool logging = false;  // a transaction is open
    bool read_deleted = false;
    bool verbose = false;

    std::vector<tvk_log_entry_t> log_list;                   // the collected writes, in order
    std::unordered_map<std::int64_t, std::size_t> log_index; // offset to collected write
    std::optional<file_list_stamp_t> stamp;                  // at the transaction's first read

    file_list_cursor_t nth;
    std::vector<file_list_pos_t> pos_array; // slots by place, valid up to the cursor
    file_list_nth_func_t nth_func;

    ktl::unique_fd fd_list; // open during an operation or a transaction only
    int open_depth = 0;     // public calls that are running
    file_list_cache_t cache;
};

// Lists as files. Null, -1 or 1 stand for failure, with a log line.
std::unique_ptr<file_list_t> file_list_create(cstr name, int head_data_size, int data_size);
std::unique_ptr<file_list_t> file_list_open(cstr name); // finishes an interrupted commit first
[[nodiscard]] int file_list_copy(cstr from, cstr to);
[[nodiscard]] int file_list_rename(cstr from, cstr to);
[[nodiscard]] int file_list_backup(cstr name, bool copy); // under the name, the time and "-bak"
int file_list_unlink(cstr name);
int file_list_exist(cstr name);
int file_list_read_write(cstr name);

// Reading. 0 is no slot.
int file_list_used(const file_list_t &list);
file_list_pos_t file_list_first(file_list_t &list);
file_list_pos_t file_list_last(file_list_t &list);
file_list_pos_t file_list_next(file_list_t &list, file_list_pos_t slot); // of slot 0: the first
file_list_pos_t file_list_prev(file_list_t &list, file_list_pos_t slot);
std::optional<file_list_entry_t> file_list_read_entry(file_list_t &list, file_list_pos_t slot);
std::optional<std::string> file_list_get_data(file_list_t &list, file_list_pos_t slot);
std::optional<std::string> file_list_get_head_data(file_list_t &list);
int file_list_test(file_list_t &list);

// Changing. New slots, or -1; data beyond the list's sizes is cut.
file_list_pos_t file_list_append(file_list_t &list, std::string_view data);
file_list_pos_t file_list_prepend(file_list_t &list, std::string_view data);
file_list_pos_t file_list_insert(file_list_t &list, file_list_pos_t slot, bool before, std::string_view data);
[[nodiscard]] int file_list_del(file_list_t &list, file_list_pos_t slot); // 0 or -1
[[nodiscard]] int file_list_move(file_list_t &list, file_list_pos_t slot, file_list_pos_t target,
                                 bool before);
// Bytes written, 0 on failure. An entry keeps the size it was made with.
int file_list_set_data(file_list_t &list, file_list_pos_t slot, std::string_view data);
int file_list_set_head_data(file_list_t &list, std::string_view data);
int file_list_write_entry(file_list_t &list, file_list_pos_t slot, const file_list_entry_t &entry);
int file_list_write_head(file_list_t &list);

// Transactions.
int file_list_begin(file_list_t &list);
// 0; else nothing reached the list, and the transaction is dropped. So it is when another object committed
// since this transaction's first read.
[[nodiscard]] int file_list_commit(file_list_t &list);
int file_list_abort(file_list_t &list);

// Places in list order, from 1. What a walk passed is remembered.
file_list_pos_t file_list_nth(file_list_t &list,
                              int n); // 0 when there is none, -1 when the file cannot be opened
file_list_pos_t file_list_calc_nth(file_list_t &list); // walks everything; the last slot
// From place n (0 the first) to the end; a non-zero result of `func` stops with -1.
int file_list_foreach(file_list_t &list, int n,
                      const std::function<int(file_list_t &, file_list_pos_t)> &func);
void file_list_set_nth_func(file_list_t &list, file_list_nth_func_t func);
void file_list_clr_nth(file_list_t &list);
void file_list_set_nth_by_pos(file_list_t &list, file_list_pos_t slot); // walk this entry anew
void file_list_pos_array_print(const file_list_t &list, std::FILE *stream, int n);

// Log and trace files.
// A complete transaction; without one the file is removed and the result empty.
std::vector<tvk_log_entry_t> tvk_log_file_read(cstr path);
[[nodiscard]] int tvk_log_file_write(cstr list_path, const std::vector<tvk_log_entry_t> &records); // 0 or -1
// A list rebuilt from every whole transaction of its trace. 0, 1, or FILE_LIST_TRACE_DAMAGED when more than a
// torn last one cannot be read. Unless it is 0, the list stays as it was.
enum : int { FILE_LIST_TRACE_DAMAGED = 2 };
[[nodiscard]] int tvk_file_list_re_construct(cstr trace_path, cstr list_path);
int tvk_log_file_print(cstr path, std::FILE *stream,
                       const std::function<void(std::FILE *, std::string_view)> &data_func = {});

// For people.
int file_list_print_head(const file_list_t &list, std::FILE *stream);
int file_list_debug_list(file_list_t &list, std::FILE *stream);
int file_list_debug_links(file_list_t &list, std::FILE *stream, bool reverse);
int file_list_debug_print_log(file_list_t &list, std::FILE *stream);
int file_list_patch_entry(file_list_t &list); // switched off

// The command-line tool; args[0] is its command word.
int main_file_list(int argc, char **argv);
