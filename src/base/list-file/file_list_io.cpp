// Opening a list file, and reading and writing it with the open transaction in between.
#include "base/list-file/file_list_parts.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <climits>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

namespace {

std::int64_t slot_bytes(const file_list_head_t &head) {
    return std::int64_t(head.entry_size) + head.data_size;
}

// Slots count from 1. With entry_start 148 and 1024 bytes a slot, slot 3 begins at 148 + 2 * 1024
// = 2196.
std::int64_t entry_offset(const file_list_t &list, file_list_pos_t slot) {
    return list.head.entry_start + (slot - 1) * slot_bytes(list.head);
}

std::int64_t data_offset(const file_list_t &list, file_list_pos_t slot) {
    return entry_offset(list, slot) + list.head.entry_size;
}

// The order matters: entry_size and data_size are checked before slot_bytes is used, which makes
// it at least 24, and so a valid divisor in holds_slots. The product of count and slot size is
// formed in 64 bits and cannot overflow. Links may be 0, for none.
bool is_sound(const file_list_head_t &head) {
    auto is_slot = [&](file_list_pos_t slot) { return slot >= 0 && slot <= head.count; };
    return head.head_size == sizeof(file_list_head_t) && head.entry_size == sizeof(file_list_entry_t)
           && head.head_data_size >= 0 && head.data_size >= 0 && head.count >= 0
           && head.entry_start == std::int64_t(head.head_size) + head.head_data_size
           && head.entry_start + head.count * slot_bytes(head) <= INT32_MAX && is_slot(head.used)
           && is_slot(head.free) && is_slot(head.first) && is_slot(head.last);
}

std::int64_t bytes_from(int fd, std::int64_t offset) {
    struct stat st {};
    return ::fstat(fd, &st) == 0 ? std::max<std::int64_t>(st.st_size - offset, 0) : 0;
}

// Whether a file of this head holds its slots; the last one may be short, and one more not written yet. It
// keeps walks along damaged links from going on for minutes.
bool holds_slots(int fd, const file_list_head_t &head) {
    // Ten slots of 124 bytes, the last with its header only, take 9 * 124 + 24 = 1140 bytes. The
    // division gives 9, so a count of up to 11 passes.
    return head.count <= bytes_from(fd, head.entry_start) / slot_bytes(head) + 2;
}

// Finds a write by its exact first byte; an offset inside a collected write is not found. That is
// why header and data of a slot are collected as separate writes. The pointer goes into log_list
// and is good until the next write is collected.
const tvk_log_entry_t *collected_write(const file_list_t &list, std::int64_t offset) {
    if (!list.logging)
        return nullptr;
    auto found = list.log_index.find(offset);
    return found == list.log_index.end() ? nullptr : &list.log_list[found->second];
}

void log_short_read(int fd, std::int64_t count, std::int64_t size) {
    LogPrint(1, "_file_list_read: ERROR: read file list %d:%d:%d\n", fd, int(count),
             int(size - std::max<std::int64_t>(count, 0)));
}

// The number of bytes read; all or a failure.
ssize_t read_bytes(file_list_t &list, void *data, std::size_t size, std::int64_t offset) {
    // Must come before the lookup. With a data size of 0 the data of slot 1 begins where the
    // header of slot 2 does, and a collected header there would be taken for data of the wrong
    // size.
    if (size == 0)
        return 0;
    if (const tvk_log_entry_t *written = collected_write(list, offset)) {
        if (written->data.size() != size) {
            LogPrint(1, "_file_list_read: ERROR: offs %d size %d != %d\n", int(offset), int(size),
                     int(written->data.size()));
            return -1;
        }
        std::memcpy(data, written->data.data(), size);
        return ssize_t(size);
    }
    // Serves a read from the block when it lies in it completely; otherwise the file is asked for
    // the whole range.
    std::int64_t in_block = offset - list.cache.last_block_offset;
    if (in_block >= 0 && in_block + std::int64_t(size) <= std::int64_t(list.cache.last_block.size())) {
        std::memcpy(data, &list.cache.last_block[std::size_t(in_block)], size);
        return ssize_t(size);
    }
    int fd = list.fd_list.get();
    ssize_t count = ktl::read_all_at(fd, data, size, offset);
    if (count < 0)
        LogPrint(1, "_file_list_read: ERROR: read file list %d:%s\n", fd, std::strerror(errno));
    if (count != ssize_t(size))
        log_short_read(fd, count, std::int64_t(size));
    return count;
}

std::optional<std::string> read_text(file_list_t &list, std::int32_t size, std::int64_t offset) {
    // A damaged size takes no memory.
    std::int64_t left = collected_write(list, offset) ? size : bytes_from(list.fd_list.get(), offset);
    // A size of 2000000000 with 500 bytes left in the file ends here, before the string is made.
    // For a collected write the file's length says nothing, as a new slot may lie behind its end;
    // read_bytes compares the sizes then.
    if (left < size) {
        log_short_read(list.fd_list.get(), left, size);
        return std::nullopt;
    }
    std::string data(std::size_t(size), '\0');
    if (read_bytes(list, data.data(), data.size(), offset) != size)
        return std::nullopt;
    return data;
}

// Every change ends here.
bool write_bytes(file_list_t &list, std::uint32_t typ, std::int64_t offset, std::string_view bytes) {
    // Nothing to write, and in a transaction it would take the place of the header that begins here.
    if (bytes.empty())
        return true;
    if (list.logging) {
        // A second write to the same offset replaces the first and keeps its place in log_list.
        // Three appends in one transaction thus leave one record of the head, the latest.
        auto [found, is_new] = list.log_index.try_emplace(offset, list.log_list.size());
        if (is_new)
            list.log_list.emplace_back();
        tvk_log_entry_t &record = list.log_list[found->second];
        record.typ = typ;
        record.offs = offset;
        // Copies the bytes, so callers may pass views of local records.
        record.data = bytes;
        return true;
    }
    // Dropped before the write, so that nothing old is served even when it fails halfway. A
    // collected write leaves the cache alone: the file has not changed, and reads look among the
    // collected writes first.
    list.cache = {};
    if (ktl::write_all_at(list.fd_list.get(), bytes.data(), bytes.size(), offset))
        return true;
    LogPrint(1, "_file_list_write: ERROR: write file list %d\n", errno);
    return false;
}

// The rest of a longer collected write stays, as it would in the file.
bool overwrite_bytes(file_list_t &list, std::int64_t offset, std::string_view bytes) {
    const tvk_log_entry_t *written = collected_write(list, offset);
    if (!written || bytes.empty())
        return write_bytes(list, LOG_WRITE_DATA, offset, bytes);
    // With "abcdefghij" collected, writing "XYZ" gives "XYZdefghij". The copy is made first
    // because write_bytes assigns to the very record it was read from.
    return write_bytes(list, LOG_WRITE_DATA, offset,
                       std::string(written->data).replace(0, bytes.size(), bytes));
}

template <typename Record>
std::string_view bytes_of(const Record &record) {
    // A view of the record itself, which has to outlive it. Head and entry consist of 32-bit
    // fields without gaps, so these are exactly the bytes of the file.
    return {reinterpret_cast<const char *>(&record), sizeof record};
}

// Reads the headers of neighbouring slots together: a walk would spend nearly all its time on single reads.
const file_list_entry_t *read_in_block(file_list_t &list, file_list_pos_t slot) {
    constexpr std::uint32_t block_bytes = 256 * 1024;
    file_list_cache_t &cache = list.cache;
    std::uint32_t stride = std::uint32_t(slot_bytes(list.head));
    // The number of slots in a block is rounded down to a power of two. At 124 bytes a slot, 2114
    // fit into 256 KiB, so the shift is 11 and a block has 2048. Slot 5000 then lies in block 2,
    // which starts behind slot 4096, at place 903. Slots larger than a block give shift 0, one for
    // each block.
    if (cache.blocks.empty())
        cache.block_shift = std::bit_width(std::max(block_bytes / stride, 1u)) - 1;
    std::size_t index = std::size_t(slot - 1) >> cache.block_shift;
    std::size_t first = index << cache.block_shift;
    if (index >= cache.blocks.size())
        cache.blocks.resize(index + 1);
    std::vector<file_list_entry_t> &block = cache.blocks[index];
    // Empty means not read yet, or that no header was found there; such a block is read again when
    // it is next asked for.
    if (block.empty()) {
        int fd = list.fd_list.get();
        // Reads straight into last_block, where read_bytes then finds the data of these slots.
        std::string &bytes = cache.last_block;
        cache.last_block_offset = entry_offset(list, file_list_pos_t(first + 1));
        // In a damaged head the slots may be of any size.
        bytes.resize(std::min(std::size_t(stride) << cache.block_shift,
                              std::size_t(bytes_from(fd, cache.last_block_offset))));
        ssize_t count = ktl::read_all_at(fd, bytes.data(), bytes.size(), cache.last_block_offset);
        bytes.resize(std::size_t(std::max<ssize_t>(count, 0)));
        // One more than the whole slots, as a slot cut off in its data still yields its header:
        // 1140 bytes at 124 each give ten.
        block.reserve(bytes.size() / stride + 1);
        for (std::size_t at = 0; at + sizeof(file_list_entry_t) <= bytes.size(); at += stride)
            std::memcpy(&block.emplace_back(), &bytes[at], sizeof(file_list_entry_t));
    }
    std::size_t place = std::size_t(slot - 1) - first;
    return place < block.size() ? &block[place] : nullptr;
}

} // namespace

namespace ktl::list_file {

opened::opened(file_list_t &list, const char *operation, cstr what) : list_(list) {
    // Counted even when opening fails, since the destructor counts down in either case.
    list.open_depth++;
    if (!list.fd_list)
        list.fd_list.reset(tvk_open(list.list, O_RDWR));
    // Taken once in a transaction; commit compares it with the file to notice changes by others.
    // The shared lock waits for a commit that holds the exclusive one.
    if (list.fd_list && list.logging && !list.stamp) {
        ::flock(list.fd_list.get(), LOCK_SH); // not in the middle of another's commit
        list.stamp = read_stamp(list, list.fd_list.get());
        ::flock(list.fd_list.get(), LOCK_UN);
        // Blocks cached before the stamp may be older than it, and commit could not tell.
        list.cache = {};
    }
    ok_ = list.fd_list && read_head(list);
    if (!ok_)
        LogPrint(1, "%s: ERROR: open %s\n", operation, what.c_str());
}

opened::~opened() {
    list_.open_depth--;
    // In a transaction the file stays open, so that later reads see the file the stamp belongs to.
    if (!list_.logging)
        close_file(list_);
}

file_list_stamp_t read_stamp(const file_list_t &list, int fd) {
    file_list_stamp_t stamp;
    read_all_at(fd, &stamp.head, sizeof stamp.head, 0);
    // The size of the trace reveals commits that left the head as it was, such as a change of data
    // alone.
    if (struct stat st{}; tvk_stat(list.trace, st) == 0)
        stamp.trace_size = st.st_size;
    return stamp;
}

void close_file(file_list_t &list) {
    // A public call may run inside another one, which still needs the descriptor.
    if (list.open_depth > 0)
        return;
    list.fd_list.reset();
    list.cache = {};
}

bool slot_fits(const file_list_t &list, file_list_pos_t slot) {
    // Offsets beyond this range are refused when a log or trace is read back, so a slot must end
    // within it.
    return entry_offset(list, slot) + slot_bytes(list.head) <= INT32_MAX;
}

bool read_head(file_list_t &list) {
    // A collected head goes before the cached one and is not cached itself, as the cache tells
    // what is in the file. It also skips holds_slots: it may count slots that are still waiting in
    // log_list.
    bool changed = collected_write(list, 0);
    if (!changed && list.cache.head) {
        list.head = *list.cache.head;
        return true;
    }
    file_list_head_t head;
    if (read_bytes(list, &head, sizeof head, 0) != sizeof head)
        return false;
    if (!is_sound(head) || (!changed && !holds_slots(list.fd_list.get(), head))) {
        LogPrint(1, "_file_list_read_head: ERROR: damaged head in %s\n", list.list.c_str());
        return false;
    }
    // Set after the checks, so a damaged head leaves the last sound one in place.
    list.head = head;
    if (!changed)
        list.cache.head = head;
    return true;
}

std::optional<file_list_entry_t> read_any_entry(file_list_t &list, file_list_pos_t slot) {
    if (slot < 1 || !slot_fits(list, slot))
        return std::nullopt;
    std::int64_t offset = entry_offset(list, slot);
    // The first four entries are read singly, which is cheaper for a short operation; from the
    // fifth on, whole blocks are read. Collected entries do not count. When the block does not
    // reach the slot, the single read below follows and reports the failure.
    if (!collected_write(list, offset) && ++list.cache.single_reads > 4)
        if (const file_list_entry_t *entry = read_in_block(list, slot))
            return *entry;
    file_list_entry_t entry;
    ssize_t count = read_bytes(list, &entry, sizeof entry, offset);
    if (count == sizeof entry)
        return entry;
    LogPrint(1, "_file_list_read_entry: ERROR: read entry %d:%d:%d\n", int(count), list.head.entry_size,
             slot);
    return std::nullopt;
}

std::optional<file_list_entry_t> read_entry(file_list_t &list, file_list_pos_t slot) {
    std::optional<file_list_entry_t> entry = read_any_entry(list, slot);
    // Deleted entries stay readable through read_any_entry, or here with read_deleted set.
    if (entry && (entry->flag & FILE_LIST_DELETED) && !list.read_deleted) {
        LogPrint(1, "_file_list_read_entry: ERROR: deleted entry found\n");
        entry.reset();
    }
    if (entry)
        entry->pos = slot; // whatever a damaged header says: it is written back by this number
    return entry;
}

std::optional<std::string> read_data(file_list_t &list, file_list_pos_t slot, std::int32_t size) {
    return read_text(list, size, data_offset(list, slot));
}

std::optional<std::string> read_head_data(file_list_t &list) {
    return read_text(list, list.head.head_data_size, list.head.head_size);
}

bool write_head(file_list_t &list) {
    // Writes list.head as it is now, so callers change that copy first.
    return write_bytes(list, LOG_WRITE_HEAD, 0, bytes_of(list.head));
}

bool write_entry(file_list_t &list, file_list_pos_t slot, const file_list_entry_t &entry) {
    return write_bytes(list, LOG_WRITE_ENTRY, entry_offset(list, slot), bytes_of(entry));
}

bool write_data(file_list_t &list, file_list_pos_t slot, std::string_view data) {
    // Replaces a collected write of this slot's data completely, unlike change_data, which keeps
    // the part behind the new bytes.
    return write_bytes(list, LOG_WRITE_DATA, data_offset(list, slot), data);
}

bool change_data(file_list_t &list, file_list_pos_t slot, std::string_view data) {
    return overwrite_bytes(list, data_offset(list, slot), data);
}

bool write_head_data(file_list_t &list, std::string_view data) {
    return overwrite_bytes(list, list.head.head_size, data);
}

} // namespace ktl::list_file
