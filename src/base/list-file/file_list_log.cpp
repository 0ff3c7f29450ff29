// Transactions on disk: the log of a commit, the trace of all of them, and what is made good from both.
//
// A commit is decided when its log is complete on disk. Killed before that, it never was; killed after it,
// the next one to use the list finishes it. The log goes last, when list and trace are on disk.
#include "base/list-file/file_list_parts.h"

#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/text/tvk_text.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <sys/file.h>

using namespace ktl::list_file;

namespace {

static_assert(std::endian::native == std::endian::little);

struct [[gnu::packed]] record_header_t {
    std::uint32_t typ;
    std::int64_t offs;
    std::int32_t len;
};
static_assert(sizeof(record_header_t) == 16);

void append_record(std::string &out, std::uint32_t typ, std::int64_t offs = 0, std::string_view data = {}) {
    record_header_t header{typ, offs, std::int32_t(data.size())};
    out.append(reinterpret_cast<const char *>(&header), sizeof header);
    out.append(data);
}

bool is_write(const tvk_log_entry_t &record) {
    return record.typ != LOG_START && record.typ != LOG_END;
}

std::string start_record() {
    std::string bytes;
    append_record(bytes, LOG_START);
    return bytes;
}

// In a trace START tells the time.
std::string start_record(std::int64_t time) {
    std::string bytes;
    append_record(bytes, LOG_START, 0, {reinterpret_cast<const char *>(&time), sizeof time});
    return bytes;
}

// What follows START, in the log and in the trace.
std::string records_to_end(const std::vector<tvk_log_entry_t> &records) {
    std::size_t size = sizeof(record_header_t);
    for (const tvk_log_entry_t &record : records)
        size += sizeof(record_header_t) + record.data.size();
    std::string bytes;
    bytes.reserve(size);
    for (const tvk_log_entry_t &record : records)
        if (is_write(record))
            append_record(bytes, record.typ, record.offs, record.data);
    append_record(bytes, LOG_END);
    return bytes;
}

bool write_log(cstr path, const std::string &records) {
    ktl::unique_fd fd(tvk_open(path, O_RDWR | O_CREAT | O_TRUNC, ktl::own_file_mode()));
    if (!fd || !ktl::write_all(fd.get(), start_record() + records) || !ktl::sync_file(fd.get()))
        return false;
    ktl::sync_folder(path);
    return true;
}

bool holds(int fd, const std::string &bytes, std::int64_t offset) {
    std::string read(bytes.size(), '\0');
    return ktl::read_all_at(fd, read.data(), read.size(), offset) == ssize_t(read.size()) && read == bytes;
}

enum class outcome { done, nothing_changed, half_done };

// Writes a transaction into a list file and has `to_disk` finish the work. When that fails, the old bytes are
// put back.
template <typename Sync>
outcome apply(int fd, const std::vector<tvk_log_entry_t> &records, Sync to_disk) {
    struct old_bytes_t {
        std::int64_t offset;
        std::string bytes;
    };
    std::vector<const tvk_log_entry_t *> writes;
    for (const tvk_log_entry_t &record : records)
        if (is_write(record) && !record.data.empty())
            writes.push_back(&record);
    std::stable_sort(writes.begin(), writes.end(), [](auto *a, auto *b) { return a->offs < b->offs; });

    struct stat before {};
    bool written = ::fstat(fd, &before) == 0;
    std::vector<old_bytes_t> old;
    std::string block;
    for (auto next = writes.begin(); written && next != writes.end();) {
        // Writes close to each other go out as one, with the bytes between them as they are.
        constexpr std::int64_t gap = 4096, enough = 256 * 1024;
        std::int64_t start = (*next)->offs, end = start;
        auto first = next;
        for (; next != writes.end() && (*next)->offs <= end + gap && end < start + enough; ++next)
            end = std::max(end, (*next)->offs + std::int64_t((*next)->data.size()));
        block.assign(std::size_t(end - start), '\0');
        ssize_t count = ktl::read_all_at(fd, block.data(), block.size(), start);
        written = count >= 0;
        if (!written)
            break;
        old.push_back({start, block.substr(0, std::size_t(count))});
        for (; first != next; ++first)
            std::memcpy(&block[std::size_t((*first)->offs - start)], (*first)->data.data(),
                        (*first)->data.size());
        written = ktl::write_all_at(fd, block.data(), block.size(), start);
    }
    if (written && to_disk())
        return outcome::done;
    LogPrint(1, "_tvk_log_file_write: ERROR: write file %i\n", errno);

    bool restored = true;
    for (const old_bytes_t &piece : old)
        if (!ktl::write_all_at(fd, piece.bytes.data(), piece.bytes.size(), piece.offset))
            restored = restored && holds(fd, piece.bytes, piece.offset); // perhaps it was never changed
    restored = (old.empty() || ::ftruncate(fd, before.st_size) == 0) && restored;
    return restored ? outcome::nothing_changed : outcome::half_done;
}

// The end of a trace, where transactions are added.
class trace_end {
public:
    explicit trace_end(cstr path) : path_(path.str()), fd_(tvk_open(path, O_RDWR | O_APPEND)) {
        missing_ = !fd_ && errno == ENOENT;
        struct stat st {};
        if (fd_ && ::fstat(fd_.get(), &st) == 0)
            size_ = st.st_size;
    }

    // Whole or not at all. A list that lost its trace goes on without: a new one would lack the beginning.
    bool append(const std::string &records) {
        if (size_ >= 0 && ktl::write_all(fd_.get(), start_record(std::time(nullptr)) + records))
            return true;
        LogPrint(1, "file_list_commit: ERROR write fd_trace entry\n");
        cut();
        return missing_;
    }

    // Brings both to disk. The bytes of the trace are sent ahead, so that the file system records the new
    // lengths of both files in one step.
    bool sync_with(int list_fd) {
        if (fd_)
            ::sync_file_range(fd_.get(), size_, 0, SYNC_FILE_RANGE_WRITE);
        return ktl::sync_file(list_fd) && (!fd_ || ktl::sync_file(fd_.get()));
    }

    // Takes back what was appended.
    void cut() {
        if (size_ >= 0 && ::ftruncate(fd_.get(), size_) != 0)
            LogPrint(1, "file_list_commit: ERROR cut fd_trace (%d)\n", errno);
    }

    // Adds a transaction that a killed commit left out or wrote in part.
    bool complete(const std::string &records) {
        std::int64_t start = size_ - std::int64_t(records.size());
        if (start >= 0 && holds(fd_.get(), records, start))
            return true;
        if (size_ > 0) {
            record_reader trace(path_);
            std::int64_t whole = 0;
            while (!trace.next_transaction().empty())
                whole = trace.offset();
            if (trace.failed())
                return false;
            // A longer rest is no torn part of this transaction but older damage, with good pages behind it.
            if (size_ - whole < std::int64_t(start_record(0).size() + records.size())) {
                size_ = whole;
                cut();
            }
        }
        return append(records);
    }

private:
    std::string path_;
    ktl::unique_fd fd_;
    std::int64_t size_ = -1;
    bool missing_ = false;
};

bool commit(file_list_t &list) {
    locked_list target(list.list);
    if (!target || (list.fd_list && !ktl::is_still_at(list.fd_list.get(), list.list))) {
        LogPrint(1, "file_list_commit: ERROR: open %s\n", list.list.c_str());
        return false;
    }
    if ((tvk_exists(list.log) && target.finish_commit() != leftover::none)
        || (list.stamp && *list.stamp != read_stamp(list, target.fd()))) {
        LogPrint(1, "file_list_commit: ERROR: the list has changed since the transaction began\n");
        return false;
    }
    std::string records = records_to_end(list.log_list);
    if (!write_log(list.log, records)) {
        LogPrint(1, "file_list_commit: ERROR write fd_log entry\n");
        tvk_unlink(list.log);
        return false;
    }
    trace_end trace(list.trace);
    if (!trace.append(records)) {
        tvk_unlink(list.log);
        return false;
    }
    outcome result = apply(target.fd(), list.log_list, [&] { return trace.sync_with(target.fd()); });
    if (result != outcome::done)
        LogPrint(1, "file_list_commit: ERROR write log list\n");
    if (result == outcome::half_done)
        return false; // the log stays, so that the next one to use the list finishes the commit
    if (result == outcome::nothing_changed)
        trace.cut();
    tvk_unlink(list.log);
    return result == outcome::done;
}

void end_transaction(file_list_t &list, bool written) {
    list.logging = false;
    list.log_list.clear();
    list.log_index.clear();
    list.stamp.reset();
    list.cache = {};
    if (!written)
        file_list_clr_nth(list);
    if (list.fd_list)
        read_head(list); // the object's copy shows dropped changes
    close_file(list);
}

// Whether these records are all of `size` bytes of a trace: nothing was passed over or taken apart.
bool is_one_transaction(const std::vector<tvk_log_entry_t> &records, std::int64_t size) {
    for (const tvk_log_entry_t &record : records)
        size -= std::int64_t(sizeof(record_header_t) + record.data.size());
    return size == 0 && records.front().typ == LOG_START;
}

// Whether the trace from `offset` on is at most the beginning of one transaction. A damaged length looks like
// a cut too, so the bytes are searched for what only follows a finished one.
bool is_torn_end(cstr path, std::int64_t offset) {
    std::optional<std::string> trace = tvk_read_file_to_mem(path);
    if (!trace || std::int64_t(trace->size()) < offset)
        return false;
    std::string_view rest = std::string_view(*trace).substr(std::size_t(offset));
    std::string start = start_record(0).substr(0, sizeof(record_header_t));
    return rest.find(start, 1) == rest.npos && !rest.ends_with(records_to_end({}));
}

} // namespace

namespace ktl::list_file {

locked_list::locked_list(cstr name) : name_(name.str()) {
    constexpr int max_tries = 1000; // on a failing disk the name may never lead back to the opened file
    for (int tries = 0; tries < max_tries; tries++) {
        fd_.reset(tvk_open(name, O_RDWR));
        // Where the file system knows no locks, going on without one beats losing the list.
        while (fd_ && ::flock(fd_.get(), LOCK_EX) != 0 && errno == EINTR) {
        }
        // While this waited, another file may have taken the name.
        if (!fd_ || is_still_at(fd_.get(), name))
            return;
    }
    LogPrint(1, "file_list_open: ERROR: stat %s\n", name_.c_str());
    fd_.reset();
}

leftover locked_list::finish_commit() {
    std::string log = name_ + "-log";
    std::vector<tvk_log_entry_t> records = tvk_log_file_read(log);
    if (records.empty())
        return tvk_exists(log) ? leftover::stuck : leftover::none;
    LogPrint(1, "file_list_open: Write  log file\n");
    trace_end trace(name_ + "-trace");
    if (!trace.complete(records_to_end(records))
        || apply(fd(), records, [&] { return trace.sync_with(fd()); }) != outcome::done) {
        LogPrint(1, "file_list_open: ERROR: write log file\n");
        return leftover::stuck;
    }
    tvk_unlink(log);
    return leftover::finished;
}

record_reader::record_reader(cstr path) : stream_(tvk_fopen(path, "r")) {
    struct stat st {};
    if (stream_ && ::fstat(::fileno(stream_.get()), &st) == 0)
        size_ = st.st_size;
}

bool record_reader::next(tvk_log_entry_t &record) {
    record_header_t header{};
    std::size_t count = stream_ ? std::fread(&header, 1, sizeof header, stream_.get()) : 0;
    std::int64_t left = size_ - offset_ - std::int64_t(sizeof header);
    bool whole = count == sizeof header && header.len >= 0 && header.len <= left;
    if (whole) {
        record = {header.typ, header.offs, std::string(std::size_t(header.len), '\0')};
        whole = std::fread(record.data.data(), 1, record.data.size(), stream_.get()) == record.data.size();
    }
    if (!whole) {
        LogPrint(1, "_log_entry_read:ERROR reading %s\n",
                 count < offsetof(record_header_t, offs)  ? "typ"
                 : count < offsetof(record_header_t, len) ? "offs"
                                                          : "len");
        return false;
    }
    offset_ += std::int64_t(sizeof header) + header.len;
    return true;
}

std::vector<tvk_log_entry_t> record_reader::next_transaction() {
    std::vector<tvk_log_entry_t> records;
    tvk_log_entry_t record;
    while (next(record)) {
        if (record.typ == LOG_START)
            records.clear(); // what stands before it was never finished
        else if (record.typ != LOG_END
                 && (record.typ < LOG_WRITE_HEAD || record.typ > LOG_WRITE_DATA || record.offs < 0
                     || record.offs > INT32_MAX - std::int64_t(record.data.size())))
            break;
        records.push_back(std::move(record));
        if (records.back().typ == LOG_END)
            return records;
    }
    return {};
}

bool record_reader::failed() const {
    return !stream_ || std::ferror(stream_.get());
}

} // namespace ktl::list_file

int file_list_begin(file_list_t &list) {
    list.logging = true;
    return 0;
}

int file_list_commit(file_list_t &list) {
    if (!list.logging)
        return 0;
    bool written = commit(list);
    end_transaction(list, written);
    return written ? 0 : 1;
}

int file_list_abort(file_list_t &list) {
    if (list.logging)
        end_transaction(list, false);
    return 0;
}

std::vector<tvk_log_entry_t> tvk_log_file_read(cstr path) {
    LogPrint(1, "tvk_log_file_read: entry\n");
    record_reader log(path);
    if (!log) {
        LogPrint(1, "tvk_log_file_read: ERROR/INFO open log file %s\n", path.c_str());
        return {};
    }
    std::vector<tvk_log_entry_t> records = log.next_transaction();
    if (records.empty()) {
        LogPrint(1, "tvk_log_file_read: ERROR exit(1)\n");
        if (!log.failed())
            tvk_unlink(path);
    } else {
        LogPrint(1, "tvk_log_file_read: exit OK\n");
    }
    return records;
}

int tvk_log_file_write(cstr list_path, const std::vector<tvk_log_entry_t> &records) {
    ktl::unique_fd fd(tvk_open(list_path, O_RDWR));
    if (!fd) {
        LogPrint(1, "tvk_log_file_write: ERROR open file %s\n", list_path.c_str());
        return -1;
    }
    return apply(fd.get(), records, [&] { return ktl::sync_file(fd.get()); }) == outcome::done ? 0 : -1;
}

int tvk_file_list_re_construct(cstr trace_path, cstr list_path) {
    dbg_printf("trace-log-file  ->%s<-\n", trace_path.c_str());
    dbg_printf("file-list-file  ->%s<-\n", list_path.c_str());
    record_reader trace(trace_path);
    if (!trace) {
        LogPrint(1, "tvk_file_list_re_construct: ERROR open trace log file %s\n", trace_path.c_str());
        return 1;
    }
    // The old list stays in place until the new one is complete.
    locked_list old(list_path);
    atomic_file list(list_path, ktl::own_file_mode());
    if (!list.stream() || (old && !ktl::copy_fd(old.fd(), list.fd()))) {
        LogPrint(1, "tvk_file_list_re_construct: ERROR open file list file %s\n", list_path.c_str());
        return 1;
    }
    std::int64_t done = 0; // bytes of the trace
    for (;; done = trace.offset()) {
        std::vector<tvk_log_entry_t> records = trace.next_transaction();
        if (records.empty() || !is_one_transaction(records, trace.offset() - done))
            break;
        for (const tvk_log_entry_t &record : records) {
            if (record.typ == LOG_START)
                dbg_printf("log_start: skip\n");
            else if (record.typ == LOG_END)
                dbg_printf("log_end: skip\n");
            else
                dbg_printf("log_entry: write typ %u\noffs %lld\nlen  %zu\n", record.typ,
                           (long long)record.offs, record.data.size());
        }
        if (apply(list.fd(), records, [] { return true; }) != outcome::done) {
            LogPrint(1, "tvk_file_list_re_construct: write entry exit\n");
            return 1;
        }
    }
    LogPrint(1, "tvk_file_list_re_construct: read entry exit\n");
    if (trace.failed())
        return 1;
    if (!is_torn_end(trace_path, done)) {
        LogPrint(1, "tvk_file_list_re_construct: ERROR damaged trace behind byte %lld\n", (long long)done);
        return FILE_LIST_TRACE_DAMAGED;
    }
    if (done == 0)
        return 1;
    // A log at this place belongs to the list whose trace this is, or to one that is replaced now.
    std::string own_trace = list_path.str() + "-trace";
    if (trace_path != own_trace)
        tvk_unlink(list_path.str() + "-log");
    return list.commit() ? 1 : 0;
}
