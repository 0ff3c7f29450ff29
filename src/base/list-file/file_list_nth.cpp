// Places in list order: the cursor and the slots that it passed.
#include "base/list-file/file_list_parts.h"

#include "base/core/log.h"
#include "base/core/tvk_time.h"

#include <algorithm>

using namespace ktl::list_file;

namespace {

// Turns a place in list order, counted from 1, into a slot by following the next links from the
// head and keeping each slot passed in pos_array. The cursor list.nth holds the last place reached
// and its slot: places up to it come from the array, later ones from walking on. Code that changes
// the order must therefore pull the cursor back, since the array is not compared with the file
// again.
constexpr std::size_t growth = 512;

void remember(file_list_t &list, int place, file_list_pos_t slot) {
    // One step of growth is enough because walk raises the place by one each time: place 512 in an
    // array of 512 brings it to 1024.
    if (std::size_t(place) >= list.pos_array.size())
        list.pos_array.resize(list.pos_array.size() + growth);
    list.pos_array[std::size_t(place)] = slot;
}

// From the cursor on to place n, or 0 when the chain ends before.
file_list_pos_t walk(file_list_t &list, file_list_cursor_t from, int n) {
    while (from.nth < n) {
        file_list_pos_t previous = from.pos;
        if (from.nth == 0) {
            from.pos = list.head.first;
        } else {
            std::optional<file_list_entry_t> entry = read_entry(list, previous);
            from.pos = entry ? entry->next : 0;
        }
        // The cursor stays at the last place reached, as it was set one round earlier.
        if (from.pos < 1)
            return 0;
        from.nth++;
        remember(list, from.nth, from.pos);
        // Before the call, which may itself ask for the places passed.
        list.nth = from;
        if (list.nth_func)
            list.nth_func(list, previous, from.pos);
    }
    // Set once more because the last nth_func call gets the list and may have moved the cursor.
    list.nth = from;
    return from.pos;
}

file_list_pos_t find_nth(file_list_t &list, int n) {
    if (n < 1 || n > list.head.used)
        return 0;
    if (list.nth.nth >= n)
        return list.pos_array[std::size_t(n)];
    tvk_time_t time;
    // From a cursor at place 3, place 5 costs two entry reads; from the head it costs four.
    file_list_pos_t slot = list.nth.nth > 0 ? walk(list, list.nth, n) : 0;
    if (!slot)
        slot = walk(list, {}, n);
    // Neither walk got there, so the places passed on the way must not answer later calls.
    if (!slot)
        file_list_clr_nth(list);
    if (list.verbose)
        LogPrint(1, " _file_list_nth: runtime %12.3lfms\n", time.runtime_msec());
    return slot;
}

} // namespace

file_list_pos_t file_list_nth(file_list_t &list, int n) {
    // Places already passed need neither the file nor a new walk.
    if (n >= 1 && n <= list.nth.nth)
        return list.pos_array[std::size_t(n)];
    opened file(list, "file_list_nth_pos");
    return file ? find_nth(list, n) : -1;
}

file_list_pos_t file_list_calc_nth(file_list_t &list) {
    // Starting from nothing makes the walk pass all places again, so nth_func hears of each one.
    file_list_clr_nth(list);
    opened file(list, __func__);
    return file ? find_nth(list, list.head.used) : -1;
}

int file_list_foreach(file_list_t &list, int n,
                      const std::function<int(file_list_t &, file_list_pos_t)> &func) {
    opened file(list, __func__);
    if (!file)
        return -1;
    file_list_pos_t slot = n == 0 ? list.head.first : find_nth(list, n);
    for (int steps = 0; slot > 0 && steps < list.head.count; steps++) {
        // Read before the call, which may delete the entry.
        std::optional<file_list_entry_t> entry = read_entry(list, slot);
        // Also ends here when the function deleted the following entry, as only live ones are
        // read.
        if (!entry)
            return -1;
        if (func(list, slot) != 0) {
            LogPrint(1, "file_list_foreach: ERROR: function call\n");
            return -1;
        }
        slot = entry->next;
    }
    if (slot == 0)
        return 0;
    // Links that run in a circle visit as many entries as there are, but some twice and others never.
    LogPrint(1, "file_list_foreach: ERROR: damaged links in %s\n", list.list.c_str());
    return -1;
}

void file_list_set_nth_func(file_list_t &list, file_list_nth_func_t func) {
    list.nth_func = std::move(func);
}

void file_list_clr_nth(file_list_t &list) {
    list.nth = {};
}

void file_list_set_nth_by_pos(file_list_t &list, file_list_pos_t slot) {
    if (slot < 1 || list.head.used < 1) {
        file_list_clr_nth(list);
        return;
    }
    // Slots beyond the cursor are leftovers of earlier walks and must not be searched.
    auto passed_end = list.pos_array.begin() + std::min(list.nth.nth, list.head.used) + 1;
    auto found = std::find(list.pos_array.begin() + 1, passed_end, slot);
    if (found != passed_end) {
        int place = int(found - list.pos_array.begin());
        // Steps back to the place before the slot: found at place 3, the cursor goes to place 2,
        // and place 3 is read anew.
        list.nth = {place - 1, place > 1 ? found[-1] : 0};
    } else if (list.nth.nth >= list.head.used) {
        file_list_clr_nth(list); // every place was passed, so the entry is none of this order
    }
}

void file_list_pos_array_print(const file_list_t &list, std::FILE *stream, int n) {
    std::FILE *out = stream ? stream : stdout;
    std::fprintf(out, "TEST PosArray Start size %zu\n", list.pos_array.size());
    std::fprintf(out, "TEST PosArray Start used %d\n", list.head.used);
    std::fprintf(out, "TEST PosArray Start nth  %d:%d\n", list.nth.nth, n);
    for (std::size_t place = 0; place <= std::size_t(list.head.used); place++)
        std::fprintf(out, "TEST PosArray %04zu----%04d\n", place,
                     place < list.pos_array.size() ? list.pos_array[place] : 0);
    std::fprintf(out, "TEST PosArray End\n");
}
