// List, log and trace files as text.
#include "base/list-file/file_list_parts.h"

#include "base/core/log.h"

#include <cstring>

using namespace ktl::list_file;

namespace {

// Writes list heads, entries and the records of log and trace files as text. The two list dumps
// open the list file for the length of the call and go through it by slot number or along the
// links. The two log dumps read records from a path with record_reader and leave the list file
// itself alone. Both log dumps turn record bytes into structs with decode; a record too short for
// its struct keeps its heading but shows no fields.
constexpr const char *indent = "            ";

// Shared by the list dumps and the log dump of a list. The two version fields are not among these
// lines; tvk_log_file_print shows them.
void print_head(const file_list_head_t &head, std::FILE *stream) {
    std::fprintf(stream, "\n");
    std::fprintf(stream, "%shead->head_size:      %10d\n", indent, head.head_size);
    std::fprintf(stream, "%shead->head_data_size: %10d\n", indent, head.head_data_size);
    std::fprintf(stream, "%shead->entry_size:     %10d\n", indent, head.entry_size);
    std::fprintf(stream, "%shead->data_size:      %10d\n", indent, head.data_size);
    std::fprintf(stream, "%shead->entry_start:    %10d\n", indent, head.entry_start);
    std::fprintf(stream, "%shead->first:          %10d\n", indent, head.first);
    std::fprintf(stream, "%shead->last:           %10d\n", indent, head.last);
    std::fprintf(stream, "%shead->count:          %10d\n", indent, head.count);
    std::fprintf(stream, "%shead->used:           %10d\n", indent, head.used);
    std::fprintf(stream, "%shead->free:           %10d\n", indent, head.free);
}

void print_entry(const file_list_entry_t &entry, std::FILE *stream) {
    std::fprintf(stream, "\n");
    // Tests the one bit, so other bits set in the flag do not show. Both words are seven
    // characters wide to keep the output aligned.
    std::fprintf(stream, "%sentry->flag: %s\n", indent,
                 entry.flag & FILE_LIST_DELETED ? "DELETED" : "USED   ");
    std::fprintf(stream, "%sentry->size: %10d\n", indent, entry.size);
    std::fprintf(stream, "%sentry->pos:  %10d --\n", indent, entry.pos);
    std::fprintf(stream, "%sentry->next: %10d ->\n", indent, entry.next);
    std::fprintf(stream, "%sentry->prev: %10d <-\n", indent, entry.prev);
    std::fprintf(stream, "%sentry->free: %10d\n", indent, entry.free);
}

// The record that the data holds, or nothing when it is too short for it.
template <typename Record>
std::optional<Record> decode(const std::string &data) {
    // Longer data is accepted and its tail ignored: for a 64-bit time, 8 or more bytes decode and
    // 7 give nothing.
    if (data.size() < sizeof(Record))
        return std::nullopt;
    Record record;
    // Copied rather than cast, because the bytes of a string need not be aligned for the struct.
    // Record must be a plain struct with the layout that was written to the file.
    std::memcpy(&record, data.data(), sizeof record);
    return record;
}

} // namespace

// Prints the head as it stands in memory without opening the file, so the figures are as old as
// the last read of the head.
int file_list_print_head(const file_list_t &list, std::FILE *stream) {
    const file_list_head_t &head = list.head;
    auto line = [&](const char *name, std::int32_t value) {
        std::fprintf(stream, "file_list->head->%-16s %d\n", name, value);
        // Flushed line by line, so what was printed is out even if the process ends abruptly
        // afterwards.
        std::fflush(stream);
    };
    line("head_size:", head.head_size);
    line("head_data_size:", head.head_data_size);
    line("entry_size:", head.entry_size);
    line("data_size:", head.data_size);
    line("free:", head.free);
    line("first:", head.first);
    line("last:", head.last);
    line("count:", head.count);
    line("used:", head.used);
    return 0;
}

// Goes by slot number instead of by links, so it shows deleted entries too, and also entries that
// broken links no longer reach.
int file_list_debug_list(file_list_t &list, std::FILE *stream) {
    opened file(list, __func__);
    if (!file)
        return 1;
    std::fprintf(stream, "file_list_debug_list_entrys: >>\n");
    print_head(list.head, stream);
    int entries = 0;
    // Slots count from 1, and the first one that yields no entry ends the dump. With three
    // readable slots the loop asks for 1 to 4 and reports 3 elements.
    while (std::optional<file_list_entry_t> entry = read_any_entry(list, entries + 1)) {
        print_entry(*entry, stream);
        entries++;
    }
    std::fprintf(stream, "file_list_debug_list_entrys: %d elements <<\n", entries);
    return 0;
}

// Shows live entries in list order, or from the last one back along prev. On a sound list both
// directions give the same entries in opposite order, so comparing the two runs helps to find a
// damaged link.
int file_list_debug_links(file_list_t &list, std::FILE *stream, bool reverse) {
    opened file(list, __func__);
    if (!file)
        return 1;
    std::fprintf(stream, "file_list_debug_list_entrys: >>\n");
    print_head(list.head, stream);
    int entries = 0;
    file_list_pos_t slot = reverse ? list.head.last : list.head.first;
    // Slot 0 is the end of the chain. The limit by head.count stops links that run in a circle.
    while (slot && entries < list.head.count) {
        std::optional<file_list_entry_t> entry = read_entry(list, slot);
        // An entry that cannot be read ends the dump early but still returns 0; the number of
        // elements printed below tells how far it got.
        if (!entry)
            break;
        print_entry(*entry, stream);
        entries++;
        slot = reverse ? entry->prev : entry->next;
    }
    std::fprintf(stream, "file_list_debug_links: %d elements <<\n", entries);
    return 0;
}

// Needs the list only for the path of its log. The list file is not opened here.
int file_list_debug_print_log(file_list_t &list, std::FILE *stream) {
    std::fprintf(stream, "file_list_debug_print_log: entry\n");
    record_reader log(list.log);
    tvk_log_entry_t record;
    // A log that cannot be opened leaves just the entry and exit lines. Otherwise printing stops
    // at the first thing that is no whole record.
    while (log && log.next(record)) {
        const char *name = record.typ == LOG_START         ? "START"
                           : record.typ == LOG_END         ? "END"
                           : record.typ == LOG_WRITE_HEAD  ? "WRITE_HEAD  "
                           : record.typ == LOG_WRITE_ENTRY ? "WRITE_ENTRY "
                           : record.typ == LOG_WRITE_DATA  ? "WRITE_DATA  "
                                                           : nullptr;
        if (name)
            std::fprintf(stream, "%s", name);
        else
            std::fprintf(stream, "ERROR unknown type %u", record.typ);
        // The offset is hexadecimal, the length decimal: offset 256 with 32 bytes reads "offs
        // 0000000000000100 len 000000032".
        std::fprintf(stream, "offs %016lx len %09u ", (unsigned long)record.offs,
                     unsigned(record.data.size()));
        if (record.typ == LOG_WRITE_DATA) {
            std::fputs("->", stream);
            // Written by length, since the data may hold zero bytes that would end a %s early. The
            // arrows on both sides make blanks at its ends visible.
            std::fwrite(record.data.data(), 1, record.data.size(), stream);
            std::fputs("->", stream);
        }
        if (record.typ == LOG_WRITE_HEAD)
            if (auto head = decode<file_list_head_t>(record.data))
                print_head(*head, stream);
        if (record.typ == LOG_WRITE_ENTRY)
            if (auto entry = decode<file_list_entry_t>(record.data))
                print_entry(*entry, stream);
        std::fprintf(stream, "\n");
    }
    std::fprintf(stream, "file_list_debug_print_log: exit\n");
    return 0;
}

int file_list_patch_entry(file_list_t &) {
    for (int i = 0; i < 8; i++)
        dbg_printf("Ausgeschaltet Ausgeschaltet Ausgeschaltet Ausgeschaltet\n");
    return 0;
}

int tvk_log_file_print(cstr path, std::FILE *stream,
                       const std::function<void(std::FILE *, std::string_view)> &data_func) {
    std::fprintf(stream, "tvk_log_file_print: entry\n");
    record_reader log(path);
    // Unlike the log dump of a list, a file that cannot be opened is reported here.
    if (!log) {
        std::fprintf(stream, "tvk_log_file_print: ERROR open log file %s\n", path.c_str());
        return 1;
    }
    tvk_log_entry_t record;
    // Captures record by reference, so it describes whichever record next read last.
    auto heading = [&](const char *kind) {
        std::fprintf(stream, "  %s\n    offs: %llu\n    len:  %u\n", kind, (unsigned long long)record.offs,
                     unsigned(record.data.size()));
    };
    while (log.next(record)) {
        if (record.typ == LOG_START) {
            // The time is optional: a START record with fewer than 8 bytes prints the bare word.
            if (auto time = decode<std::int64_t>(record.data))
                std::fprintf(stream, "START time %lu\n", (unsigned long)*time);
            else
                std::fprintf(stream, "START\n");
        } else if (record.typ == LOG_END) {
            std::fprintf(stream, "END\n");
        } else if (record.typ == LOG_WRITE_DATA) {
            heading("DATA");
            // The caller decides how data is shown; without a function only its offset and length
            // appear.
            if (data_func)
                data_func(stream, record.data);
        } else if (record.typ == LOG_WRITE_HEAD) {
            heading("HEAD");
            if (auto head = decode<file_list_head_t>(record.data)) {
                std::fprintf(stream, "      head_version : %i\n", head->head_version);
                std::fprintf(stream, "      entry_version: %i\n", head->entry_version);
                std::fprintf(stream, "      head_size    : %i\n", head->head_size);
                std::fprintf(stream, "      data_size    : %i\n", head->data_size);
                std::fprintf(stream, "      entry_size   : %i\n", head->entry_size);
                std::fprintf(stream, "      used         : %i\n", head->used);
                std::fprintf(stream, "      count        : %i\n", head->count);
                std::fprintf(stream, "      free         : %i\n", head->free);
                std::fprintf(stream, "      first        : %i\n", head->first);
                std::fprintf(stream, "      last         : %i\n", head->last);
            }
        } else if (record.typ == LOG_WRITE_ENTRY) {
            heading("ENTRY");
            if (auto entry = decode<file_list_entry_t>(record.data)) {
                // Converted to unsigned, so a link of -1 reads 4294967295 here, while print_entry
                // shows it as -1.
                std::fprintf(stream, "      pos   : %u\n", unsigned(entry->pos));
                std::fprintf(stream, "      size  : %u\n", unsigned(entry->size));
                std::fprintf(stream, "      flag  : %u\n", unsigned(entry->flag));
                std::fprintf(stream, "      free  : %u\n", unsigned(entry->free));
                std::fprintf(stream, "      next  : %u\n", unsigned(entry->next));
                std::fprintf(stream, "      prev  : %u\n", unsigned(entry->prev));
            }
        }
    }
    std::fprintf(stream, "tvk_log_file_print: exit(1)\n");
    return 1;
}
