// Drives the list file engine from a command line.
#include "base/list-file/file_list.h"

#include "base/core/log.h"
#include "base/process/argv.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <thread>

namespace {

// Works through the words of a command line from left to right with one settings_t, which options
// change and commands read. run finds each word in the commands table, and the row's function
// takes its own arguments off the rest. An option therefore acts only on what stands after it, and
// the list name carries over from one command to the next. Commands that work on a list open it
// anew. The exceptions wrong_words and no_list break off the run, but what earlier commands did
// stays done.
struct settings_t {
    // Used until -file or a command with a name of its own replaces it.
    std::string name = "test.file-list";
    // This and commit matter only to commands that go through change.
    bool transaction = false;
    bool commit = true;
    // For insert and move: whether the entry goes before the given slot instead of after it.
    bool before = false;
    bool verbose = false;
    bool timing = false;
};

// Both end the run, which is never a failure.
struct wrong_words {};
struct no_list {};

void print_usage() {
    std::fputs("Usage:\n"
               "---------------------------------------------------------\n"
               "options:\n"
               "---------------------------------------------------------\n"
               "list options                  prepend                    data\n"
               "list options [-before|-after] insert         pos         data\n"
               "list options                  append         pos         data\n"
               "list options                  del            pos\n"
               "list options [-before|-after] move       old_pos new_pos\n"
               "list options [-verbose]\n"
               "-create [options] list-name\t\t- create file list\n"
               "-create-from-trace [options] path/file-list-trace path/file-list\t-\tcreate filer-list from "
               "file-list-trace\n"
               "\n"
               "debug functions\n"
               "---------------------------------------------------------\n"
               "list options testdata count\n"
               "-debug-list  [options] list-name  - print file list entrys from file list (follwing links)\n"
               "-debug-links [options] trace-file  - print file list entrys from file list\n"
               "-debug-log  [options] list-name  - print log file entrys from file list\n"
               "-debug-trace [options] trace-file  - print log file entrys from trace file\n"
               "\n",
               stdout);
}

std::string take_text(argv_t &args) {
    std::string text;
    if (argv_get_str(args, text) != ARGV_OK)
        throw wrong_words{};
    return text;
}

// Refuses 0, which stands for no slot. Negative numbers pass and are left to the engine.
int take_slot(argv_t &args) {
    int slot = 0;
    if (argv_get_int(args, slot) != ARGV_OK || slot == 0)
        throw wrong_words{};
    return slot;
}

// Takes the list and hands it back, so callers may use the result without a null test. The message
// goes out before the throw because the handler prints nothing.
std::unique_ptr<file_list_t> or_end(std::unique_ptr<file_list_t> list, const char *doing, cstr name) {
    if (!list) {
        std::fprintf(stderr, "ERROR: %s file_list file %s\n", doing, name.c_str());
        throw no_list{};
    }
    return list;
}

std::unique_ptr<file_list_t> open_list(const settings_t &set, const char *doing = "opening") {
    return or_end(file_list_open(set.name), doing, set.name);
}

std::time_t this_second() {
    return std::chrono::system_clock::to_time_t(std::chrono::system_clock::now());
}

void wait_for_next_second() {
    using namespace std::chrono;
    // Rounds the present time up: at 12.3 it sleeps until 13, and exactly on a second it does not
    // wait.
    std::this_thread::sleep_until(ceil<seconds>(system_clock::now()));
}

template <typename Command>
void timed(const settings_t &set, Command command) {
    // The clock is read in whole seconds, so the start is put on a boundary. Otherwise a run of
    // 0.2 seconds begun at 10.9 could count as 1.
    if (set.timing)
        wait_for_next_second();
    std::time_t start = this_second();
    // When the command throws, no runtime is printed.
    command();
    if (set.timing)
        dbg_printf("runtime %li\n", long(this_second() - start));
}

// `change` tells whether it went well.
template <typename Change>
void change(const settings_t &set, Change change, const char *doing = "opening") {
    // The list lives just as long as this call. A change that returns false is not committed, and
    // with -nocommit none is.
    std::unique_ptr<file_list_t> list = open_list(set, doing);
    // Must come before the change, so that the change becomes part of the transaction.
    if (set.transaction)
        file_list_begin(*list);
    // Dropping the list drops the changes of a transaction.
    if (change(*list) && set.commit && file_list_commit(*list) != 0)
        std::fprintf(stderr, "ERROR: writing file_list file %s\n", set.name.c_str());
}

void print_list(const settings_t &set) {
    std::unique_ptr<file_list_t> list = open_list(set);
    std::printf("file_list_print: ----------------------------------------\n");
    file_list_print_head(*list, stdout);
    int entries = 0;
    // A slot of 0 or below ends the loop, and the limit by head.count stops links that run in a
    // circle.
    for (file_list_pos_t slot = file_list_first(*list); slot > 0 && entries < list->head.count;
         slot = file_list_next(*list, slot), entries++) {
        if (set.verbose) {
            std::printf("entry -------------------\n");
            if (auto entry = file_list_read_entry(*list, slot))
                std::printf("entry->pos:   %u --\nentry->next:  %u ->\nentry->prev:  %u <-\n"
                            "entry->size:  %u\n",
                            unsigned(entry->pos), unsigned(entry->next), unsigned(entry->prev),
                            unsigned(entry->size));
        }
        // Data that cannot be read leaves out the line, yet the entry still counts. The text is
        // printed up to its first zero byte.
        if (auto data = file_list_get_data(*list, slot))
            std::printf("entry->data:  ->%s<\n", data->c_str());
        std::fflush(stdout);
    }
    std::printf("\nfile->list %d elements\n\n", entries);
    std::fflush(stdout);
}

void append_test_data(const settings_t &set, int count) {
    // With -time, timed has waited already, and a second wait would be counted as runtime.
    if (!set.timing)
        wait_for_next_second();
    change(
        set,
        [&](file_list_t &list) {
            for (int i = 0; i < count; i++) {
                char data[32];
                // Entry 7 becomes "testdat 000000007", 17 characters. Even a ten-digit number fits
                // the buffer easily.
                std::snprintf(data, sizeof data, "testdat %09d", i);
                if (set.verbose)
                    std::printf("insert %s\n", data);
                // The first failure ends the loop and returns false, so change does not commit; in
                // a transaction the entries appended before it are dropped too.
                if (file_list_append(list, data) < 0)
                    return false;
            }
            return true;
        },
        "creating");
    // With -time the line stays open, because timed adds the runtime and the line end.
    dbg_printf("testdata write entrys %d%s", count, set.timing ? "" : "\n");
}

// A row of the command table. The function is a plain pointer, so the lambdas in the table cannot
// capture; all they need comes through set and args. args arrives without the command word, and
// the function must take off just its own arguments, since whatever is left is read as the next
// command.
struct command_t {
    const char *word;
    void (*run)(settings_t &set, argv_t &args);
};

void create_from_trace(settings_t &set, argv_t &args) {
    std::string trace = take_text(args);
    // Kept in the settings, so commands later in the line work on the new list.
    set.name = take_text(args);
    if (tvk_file_list_re_construct(trace, set.name) != 0)
        std::fprintf(stderr, "ERROR: creating file_list file %s\n", set.name.c_str());
}

// The direction is a template argument because a table row holds a plain function and has no room
// for a parameter.
template <bool reverse>
void debug_links(settings_t &set, argv_t &args) {
    set.name = take_text(args);
    // The temporary list lives until the end of the full expression, thus through the whole dump.
    timed(set, [&] { file_list_debug_links(*open_list(set), stdout, reverse); });
}

// Words are compared whole and exactly, with their dash if they have one.
const command_t commands[] = {
    {"-file", [](settings_t &set, argv_t &args) { argv_get_str(args, set.name); }},
    {"-log-file",
     [](settings_t &, argv_t &args) {
         std::string file;
         argv_get_str(args, file);
         tvk_log_file_print(file, stdout);
     }},
    {"-verbose", [](settings_t &set, argv_t &) { set.verbose = true; }},
    {"-before", [](settings_t &set, argv_t &) { set.before = true; }},
    {"-after", [](settings_t &set, argv_t &) { set.before = false; }},
    {"-nocommit", [](settings_t &set, argv_t &) { set.commit = false; }},
    {"-commit", [](settings_t &set, argv_t &) { set.commit = true; }},
    {"-nolog", [](settings_t &set, argv_t &) { set.transaction = false; }},
    {"-log", [](settings_t &set, argv_t &) { set.transaction = true; }},
    {"-time", [](settings_t &set, argv_t &) { set.timing = true; }},
    {"-build", create_from_trace},
    {"repair", [](settings_t &set, argv_t &) { open_list(set, "creating"); }}, // opening mends it
    {"insert",
     [](settings_t &set, argv_t &args) {
         // Arguments are taken in separate statements, as their order on the command line matters.
         // The number is a slot, not a place in list order as nth takes it.
         int slot = take_slot(args);
         std::string data = take_text(args);
         // Insert, prepend and append report success with a number above 0, while del and move
         // report it with 0. Each lambda turns its result into the bool that change expects.
         change(set, [&](file_list_t &list) { return file_list_insert(list, slot, set.before, data) > 0; });
     }},
    {"testdata",
     [](settings_t &set, argv_t &args) {
         int count = 0;
         if (argv_get_int(args, count) != ARGV_OK)
             throw wrong_words{};
         timed(set, [&] { append_test_data(set, count); });
     }},
    {"prepend",
     [](settings_t &set, argv_t &args) {
         std::string data = take_text(args);
         change(set, [&](file_list_t &list) { return file_list_prepend(list, data) > 0; });
     }},
    {"append",
     [](settings_t &set, argv_t &args) {
         std::string data = take_text(args);
         change(set, [&](file_list_t &list) { return file_list_append(list, data) > 0; });
     }},
    {"-create",
     [](settings_t &set, argv_t &args) {
         set.name = take_text(args);
         // Only the check for failure is needed; the list is dropped at once, and later commands
         // open it by set.name.
         or_end(file_list_create(set.name, 0, 32), "creating", set.name);
     }},
    {"-create-from-trace", create_from_trace},
    {"-debug-links", debug_links<false>},
    {"-debug-links-reverse", debug_links<true>},
    {"-debug-list",
     [](settings_t &set, argv_t &args) {
         set.name = take_text(args);
         timed(set, [&] { file_list_debug_list(*open_list(set), stdout); });
     }},
    {"-debug-log",
     [](settings_t &set, argv_t &args) {
         set.name = take_text(args);
         // Not opened, which would finish and remove the log.
         timed(set, [&] {
             // Serves only to hand over the path of the log.
             file_list_t list(set.name);
             file_list_debug_print_log(list, stdout);
         });
     }},
    {"-debug-trace",
     [](settings_t &set, argv_t &args) {
         std::string trace = take_text(args);
         timed(set, [&] { tvk_log_file_print(trace, stdout); });
     }},
    {"-list",
     [](settings_t &set, argv_t &args) {
         set.name = take_text(args);
         timed(set, [&] { print_list(set); });
     }},
    {"-patch",
     [](settings_t &set, argv_t &) {
         auto list = open_list(set, "creating");
         dbg_printf("patch entry\n");
         file_list_patch_entry(*list);
         dbg_printf("patch exit\n");
     }},
    {"del",
     [](settings_t &set, argv_t &args) {
         int slot = take_slot(args);
         change(set, [&](file_list_t &list) { return file_list_del(list, slot) == 0; });
     }},
    {"move",
     [](settings_t &set, argv_t &args) {
         int slot = take_slot(args);
         int target = take_slot(args);
         // With "move 5 2" slot 5 goes behind slot 2, or in front of it after -before.
         change(set, [&](file_list_t &list) { return file_list_move(list, slot, target, set.before) == 0; });
     }},
    {"nth",
     [](settings_t &set, argv_t &args) {
         int place = 0;
         argv_get_int(args, place);
         // The slot found is not printed; with -time the runtime is what shows.
         timed(set, [&] { file_list_nth(*open_list(set), place); });
         if (!set.timing)
             dbg_printf("\n");
     }},
    {"test",
     [](settings_t &set, argv_t &) {
         timed(set, [&] { dbg_printf("file list test count %d  ", file_list_test(*open_list(set))); });
         // With -time the runtime text has ended the line already.
         if (!set.timing)
             dbg_printf("\n");
     }},
};

// For "-file a insert 3 x", the first round takes "-file" and "a", the second "insert", "3" and
// "x", and then nothing is left. An unknown word is noticed only when its turn comes, after the
// commands before it have run.
void run(argv_t args) {
    settings_t set;
    while (!args.empty()) {
        auto command = std::find_if(std::begin(commands), std::end(commands),
                                    [&](const command_t &row) { return cstr(row.word) == args.front(); });
        if (command == std::end(commands))
            throw wrong_words{};
        // Taken off before the call, so that the command sees its arguments first and the loop
        // always moves on.
        args = args.subspan(1);
        command->run(set, args);
    }
}

} // namespace

int main_file_list(int argc, char **argv) {
    // Without words only the usage is shown, and no log file is opened.
    if (argc < 2) {
        print_usage();
        return 0;
    }
    LogOpen("list.log", LOG_OPEN_NEW | LOG_OPEN_STDOUT, "0.1");
    try {
        // Leaves out the program name: an argc of 4 gives 3 words.
        run(argv_t(argv + 1, std::size_t(argc - 1)));
    } catch (wrong_words) {
        print_usage();
    } catch (no_list) {
        // said already
    }
    // Reached after wrong words or a missing list as well, since both exceptions are caught above.
    LogClose();
    return 0;
}
