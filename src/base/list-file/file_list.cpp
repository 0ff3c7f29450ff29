// Entries of a list file: reading, linking and changing them.
#include "base/list-file/file_list_parts.h"

#include "base/core/log.h"

#include <algorithm>

using namespace ktl::list_file;

namespace {

bool is_slot(file_list_pos_t slot, const char *operation) {
    if (slot >= 1)
        return true;
    LogPrint(1, "%s: ERROR: entry 0 never exist\n", operation);
    return false;
}

// Also where deleted entries may be read, none is ever linked again.
std::optional<file_list_entry_t> read_linked(file_list_t &list, file_list_pos_t slot) {
    std::optional<file_list_entry_t> entry = read_entry(list, slot);
    return entry && (entry->flag & FILE_LIST_DELETED) ? std::nullopt : entry;
}

// An entry about to be linked: a deleted slot, else a fresh one. Only in memory so far.
std::optional<file_list_entry_t> make_entry(file_list_t &list, std::string_view &data) {
    file_list_head_t &head = list.head;
    if (data.size() > std::size_t(head.data_size)) {
        LogPrint(1, "file_list_append: WARNING set size %zu to %d\n", data.size(), head.data_size);
        data = data.substr(0, std::size_t(head.data_size));
    }
    file_list_entry_t entry;
    if (head.free) {
        std::optional<file_list_entry_t> deleted = read_any_entry(list, head.free);
        if (deleted && (deleted->flag & FILE_LIST_DELETED)) {
            entry.pos = head.free;
            entry.flag = deleted->flag & ~FILE_LIST_DELETED;
            head.free = deleted->free >= 0 && deleted->free <= head.count ? deleted->free : 0;
        } else {
            // Following a damaged chain would overwrite live entries.
            LogPrint(1, "file_list_append: ERROR: entry %d is not free\n", head.free);
            head.free = 0;
        }
    }
    if (!entry.pos) {
        if (!slot_fits(list, head.count + 1)) {
            LogPrint(1, "file_list_append: ERROR: the list is full\n");
            return std::nullopt;
        }
        entry.pos = ++head.count;
    }
    entry.size = std::int32_t(data.size());
    head.used++;
    return entry;
}

struct neighbours_t {
    std::optional<file_list_entry_t> previous; // none at the start of the list
    std::optional<file_list_entry_t> next;     // none at its end
};

// Those of a place before or after an entry.
std::optional<neighbours_t> read_neighbours(file_list_t &list, file_list_pos_t target, bool before) {
    std::optional<file_list_entry_t> entry = read_linked(list, target);
    if (!entry) {
        LogPrint(1, "_file_list_insert: ERROR: no entry at pos %d\n", target);
        return std::nullopt;
    }
    std::optional<file_list_entry_t> other;
    if (file_list_pos_t slot = before ? entry->prev : entry->next) {
        other = read_entry(list, slot);
        if (!other) {
            LogPrint(1, "_file_list_insert: SYSTEM_ERROR: no next entry at pos %d\n", slot);
            return std::nullopt;
        }
    }
    return before ? neighbours_t{other, entry} : neighbours_t{entry, other};
}

bool write_neighbours(file_list_t &list, const neighbours_t &beside) {
    return (!beside.previous || write_entry(list, beside.previous->pos, *beside.previous))
           && (!beside.next || write_entry(list, beside.next->pos, *beside.next));
}

void link_entry(file_list_t &list, file_list_entry_t &entry, neighbours_t &beside) {
    entry.prev = beside.previous ? beside.previous->pos : 0;
    entry.next = beside.next ? beside.next->pos : 0;
    (beside.previous ? beside.previous->next : list.head.first) = entry.pos;
    (beside.next ? beside.next->prev : list.head.last) = entry.pos;
}

// Closes the gap that an entry leaves; the head changes in memory only.
bool unlink_entry(file_list_t &list, const file_list_entry_t &entry) {
    neighbours_t beside;
    if ((entry.prev && !(beside.previous = read_entry(list, entry.prev)))
        || (entry.next && !(beside.next = read_entry(list, entry.next)))) {
        LogPrint(1, "_file_list_unlink: ERROR: no entry\n");
        return false;
    }
    (beside.previous ? beside.previous->next : list.head.first) = entry.next;
    (beside.next ? beside.next->prev : list.head.last) = entry.prev;
    return write_neighbours(list, beside);
}

// Before the first entry or behind the last one.
file_list_pos_t add_at_end(file_list_t &list, bool at_start, std::string_view data) {
    neighbours_t beside;
    if (file_list_pos_t slot = at_start ? list.head.first : list.head.last) {
        std::optional<file_list_entry_t> &neighbour = at_start ? beside.next : beside.previous;
        neighbour = read_entry(list, slot);
        if (!neighbour) {
            LogPrint(1, "_file_list_append: ERROR: no entry at pos %d\n", slot);
            return -1;
        }
    }
    std::optional<file_list_entry_t> entry = make_entry(list, data);
    if (!entry)
        return -1;
    link_entry(list, *entry, beside);
    bool written = write_neighbours(list, beside) && write_head(list) && write_entry(list, entry->pos, *entry)
                   && write_data(list, entry->pos, data);
    return written ? entry->pos : -1;
}

// The new slot or -1, with a log line.
file_list_pos_t checked(file_list_pos_t slot, const char *failure) {
    if (slot < 0)
        LogPrint(1, "%s %d\n", failure, slot);
    return slot;
}

} // namespace

int file_list_used(const file_list_t &list) {
    return list.head.used;
}

file_list_pos_t file_list_first(file_list_t &list) {
    opened file(list, __func__);
    return file ? list.head.first : 0;
}

file_list_pos_t file_list_last(file_list_t &list) {
    opened file(list, __func__);
    return file ? list.head.last : 0;
}

file_list_pos_t file_list_next(file_list_t &list, file_list_pos_t slot) {
    opened file(list, __func__);
    if (!file)
        return 0;
    if (slot < 1)
        return list.head.first;
    std::optional<file_list_entry_t> entry = read_entry(list, slot);
    return entry ? entry->next : 0;
}

file_list_pos_t file_list_prev(file_list_t &list, file_list_pos_t slot) {
    if (!is_slot(slot, __func__))
        return 0;
    opened file(list, __func__);
    std::optional<file_list_entry_t> entry = file ? read_entry(list, slot) : std::nullopt;
    return entry ? entry->prev : 0;
}

std::optional<file_list_entry_t> file_list_read_entry(file_list_t &list, file_list_pos_t slot) {
    if (!is_slot(slot, __func__))
        return std::nullopt;
    opened file(list, __func__);
    return file ? read_entry(list, slot) : std::nullopt;
}

std::optional<std::string> file_list_get_data(file_list_t &list, file_list_pos_t slot) {
    if (!is_slot(slot, __func__))
        return std::nullopt;
    opened file(list, __func__);
    if (!file)
        return std::nullopt;
    std::optional<file_list_entry_t> entry = read_entry(list, slot);
    if (!entry || entry->size < 0 || entry->size > list.head.data_size) {
        LogPrint(1, "_file_list_get_data: ERROR: read entry pos=%d\n", slot);
        return std::nullopt;
    }
    if (entry->size == 0)
        return std::nullopt;
    std::optional<std::string> data = read_data(list, slot, entry->size);
    if (!data)
        LogPrint(1, "_file_list_get_data: ERROR(%d): read data pos=%d\n", entry->size, slot);
    return data;
}

std::optional<std::string> file_list_get_head_data(file_list_t &list) {
    opened file(list, __func__);
    if (!file || list.head.head_data_size == 0)
        return std::nullopt;
    std::optional<std::string> data = read_head_data(list);
    if (!data)
        LogPrint(1, "file_list_get_head_data: ERROR: read data\n");
    return data;
}

int file_list_test(file_list_t &list) {
    opened file(list, __func__, "file list");
    if (!file)
        return 0;
    int entries = 0;
    for (file_list_pos_t slot = 1; slot && entries < list.head.count; entries++) {
        std::optional<file_list_entry_t> entry = read_entry(list, slot);
        if (!entry)
            break;
        slot = entry->next;
    }
    return entries;
}

file_list_pos_t file_list_append(file_list_t &list, std::string_view data) {
    opened file(list, __func__);
    return checked(file ? add_at_end(list, false, data) : -1, "file_list_append: ERROR: append");
}

file_list_pos_t file_list_prepend(file_list_t &list, std::string_view data) {
    file_list_clr_nth(list);
    opened file(list, __func__);
    return checked(file ? add_at_end(list, true, data) : -1, "file_list_prepend: ERROR: prepend");
}

file_list_pos_t file_list_insert(file_list_t &list, file_list_pos_t slot, bool before,
                                 std::string_view data) {
    if (slot < 0) {
        LogPrint(1, "file_list_insert: ERROR: entry < 0 never exist\n");
        return -1;
    }
    file_list_clr_nth(list);
    opened file(list, __func__);
    if (!file)
        return -1;
    if (slot == 0)
        LogPrint(1, "file_list_insert: entry == 0 prepend\n");
    if (slot == 0 || !list.head.first)
        return checked(add_at_end(list, slot == 0, data), "file_list_insert: ERROR: abort append");

    const char *failure = "file_list_insert: ERROR: abort insert";
    std::optional<neighbours_t> beside = read_neighbours(list, slot, before);
    std::optional<file_list_entry_t> entry = beside ? make_entry(list, data) : std::nullopt;
    if (!entry)
        return checked(-1, failure);
    link_entry(list, *entry, *beside);
    bool written = write_head(list) && write_neighbours(list, *beside)
                   && write_entry(list, entry->pos, *entry) && write_data(list, entry->pos, data);
    return checked(written ? entry->pos : -1, failure);
}

int file_list_del(file_list_t &list, file_list_pos_t slot) {
    if (!is_slot(slot, __func__))
        return -1;
    file_list_clr_nth(list);
    opened file(list, __func__);
    if (!file)
        return -1;
    std::optional<file_list_entry_t> entry = read_entry(list, slot);
    if (!entry) {
        LogPrint(1, "file_list_del: ERROR: no entry\n");
        return -1;
    }
    if (entry->flag & FILE_LIST_DELETED) {
        LogPrint(1, "file_list_del: ERROR: entry is already marked as deleted\n");
        return -1;
    }
    if (!unlink_entry(list, *entry))
        return -1;
    list.head.used = std::max(list.head.used - 1, 0);
    entry->free = list.head.free;
    list.head.free = slot;
    entry->flag |= FILE_LIST_DELETED;
    entry->next = entry->prev = 0;
    return write_head(list) && write_entry(list, slot, *entry) ? 0 : -1;
}

int file_list_move(file_list_t &list, file_list_pos_t slot, file_list_pos_t target, bool before) {
    if (!is_slot(slot, __func__) || !is_slot(target, __func__))
        return -1;
    file_list_clr_nth(list);
    opened file(list, __func__);
    if (!file)
        return -1;
    std::optional<file_list_entry_t> entry = read_linked(list, slot);
    if (!entry)
        LogPrint(1, "_file_list_unlink: ERROR: no entry\n");
    if (entry && slot == target)
        return 0;
    // Both places are read before anything changes: an entry must not be left outside the list.
    if (entry && !read_neighbours(list, target, before)) {
        LogPrint(1, "file_list_move: ERROR: insert\n");
        return -1;
    }
    if (!entry || !unlink_entry(list, *entry) || !write_entry(list, slot, *entry) || !write_head(list)) {
        LogPrint(1, "file_list_move: ERROR: unlink\n");
        return -1;
    }
    std::optional<neighbours_t> beside = read_neighbours(list, target, before);
    if (beside)
        link_entry(list, *entry, *beside);
    if (!beside || !write_head(list) || !write_neighbours(list, *beside)
        || !write_entry(list, slot, *entry)) {
        LogPrint(1, "file_list_move: ERROR: insert\n");
        return -1;
    }
    return 0;
}

int file_list_set_data(file_list_t &list, file_list_pos_t slot, std::string_view data) {
    if (!is_slot(slot, __func__))
        return 0;
    opened file(list, __func__);
    if (!file)
        return 0;
    if (!read_entry(list, slot)) {
        LogPrint(1, "_file_list_set_data: ERROR: read entry pos=%d\n", slot);
        return 0;
    }
    if (data.size() > std::size_t(list.head.data_size)) {
        LogPrint(1, "_file_list_set_data: WARNING: entry data size %d given %zu\n", list.head.data_size,
                 data.size());
        data = data.substr(0, std::size_t(list.head.data_size));
    }
    if (!change_data(list, slot, data)) {
        LogPrint(1, "_file_list_set_data: ERROR: write entry pos=%d\n", slot);
        return 0;
    }
    return int(data.size());
}

int file_list_set_head_data(file_list_t &list, std::string_view data) {
    opened file(list, __func__);
    if (!file)
        return 0;
    if (data.size() > std::size_t(list.head.head_data_size)) {
        LogPrint(1, "file_list_set_data_data: WARNING: head data size %zu must %d\n", data.size(),
                 list.head.head_data_size);
        data = data.substr(0, std::size_t(list.head.head_data_size));
    }
    if (!write_head_data(list, data)) {
        LogPrint(1, "file_list_set_data_data: ERROR: write entry\n");
        return 0;
    }
    return int(data.size());
}

int file_list_write_entry(file_list_t &list, file_list_pos_t slot, const file_list_entry_t &entry) {
    if (!is_slot(slot, __func__))
        return 0;
    opened file(list, __func__);
    if (!file)
        return 0;
    return slot_fits(list, slot) && write_entry(list, slot, entry) ? int(sizeof entry) : -1;
}

int file_list_write_head(file_list_t &list) {
    file_list_head_t head = list.head;
    opened file(list, __func__);
    if (!file)
        return 0;
    list.head = head;
    return write_head(list) ? int(sizeof head) : -1;
}
