/*
 * Runs small trials of single functions from the command line and prints what they do to standard
 * output. Each entry finds its own word in args[0], so its arguments begin at args[1], and several
 * ignore them and work on fixed file names in the current folder. The result is the exit status: 1
 * for a file that cannot be used or for missing or unusable arguments, though some entries only
 * print their errors and still give 0. The helpers at the top serve the signal, folder and trace
 * entries and the reporting of files.
 */
#include "entries.h"

#include "base/core/numbers.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "folpdf/tvk_tiff2jpeg.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/widget.h"
#include "img-list/img_list.h"
#include "skv-client/session/http_req.h"
#include "skv-client/session/skv.h"

#include <filesystem>

namespace ktl::harness {

namespace {

// Gives the exit status for a failure, so that an entry can report and return in one step.
int report_unusable(cstr file) {
    std::printf("ERROR open >%s<\n", file.c_str());
    return 1;
}

// It removes itself, and may send the next signal.
void add_one_time_handler(const char *signal, const char *next) {
    // The handler keeps copies of the two pointers, not of the texts, so the names must outlive
    // it, as literals do. It goes before it sends the next signal, and a null `next` ends the
    // chain.
    ktl_script_signal_add(nullptr, signal, [=] {
        std::printf("        %s\n", signal);
        ktl_script_signal_rem(nullptr, signal);
        if (next)
            ktl_script_signal_send_thread(next);
    });
}

void print_registry(const char *heading) {
    const std::string line(62, '-');
    std::printf("%s\n%s\n", heading, line.c_str());
    ktl_script_signal_send("signal-script-print-added-signals");
    std::printf("%s\n", line.c_str());
}

// Prints a name before what lies in it. A folder that cannot be read counts as empty and does not
// stop the listing.
void print_tree(const std::string &folder) {
    for (const std::string &name : dir_list(folder).value_or(std::vector<std::string>())) {
        const std::string path = folder + "/" + name;
        // With an error code the query does not throw. A name that has vanished meanwhile is then
        // listed as a file.
        std::error_code unreadable;
        const bool is_folder =
            is_directory(std::filesystem::symlink_status(path, unreadable)); // a link may lead back
        // Each name gives two lines, first one marked "void" and then one with its kind.
        for (const char *kind : {"void", is_folder ? "dir " : "file"})
            std::printf("dir_list %s %p >%s<\n", kind, static_cast<const void *>(path.c_str()), path.c_str());
        if (is_folder)
            print_tree(path);
    }
}

// The lines of entry `k` of `count`, of which `per_group` lie between a prefix and a postfix.
void print_trace_entry(int k, int count, int per_group, long number) {
    auto print = [number](const char *text) { std::printf("%s%04ld\n", text, number); };
    // With 5 entries in groups of 4, entry 0 begins a group, 3 fills it, and 4 both begins the
    // next and is the last. `per_group` must not be 0, which the caller sees to.
    const bool begins = k % per_group == 0, fills = (k + 1) % per_group == 0, is_last = k == count - 1;
    if (begins)
        print(k == 0 ? "    prefix  first >>>>>>> " : "    prefix  >>>>>>   ");
    // The order of the cases decides when several hold: entry 4 of that example is given as 4 for
    // beginning a group, not as 2 for being the last.
    std::printf("            entry(%d) %04ld\n",
                k == 0    ? 1
                : begins  ? 4
                : is_last ? 2
                : fills   ? 3
                          : 5,
                number);
    // The last group is closed even when it is not full. Only a single entry in a group of one
    // gets the plain postfix instead.
    if (is_last && !(k == 0 && fills))
        print("    postfix last <<<<<<< ");
    else if (fills)
        print("    postfix >>>>>>   ");
}

} // namespace

int copy_variables(argv_t) {
    const auto src = ktl_cfg_new("src.cfg", 0), dst = ktl_cfg_new("dst.cfg", 0);
    if (src->error)
        return report_unusable("src.cfg");
    ktl_cfg_copy_var_list(src.get(), dst.get(), nullptr, {"user_name", "masking_name", "var3"});
    // Nothing is written when the target already has an error; a result other than 0 from the
    // write is a failure too.
    return dst->error || ktl_cfg_write(dst.get()) ? report_unusable("dst.cfg") : 0;
}

int merge_rights(argv_t) {
    const auto merged = ktl_cfg_new_merge_files("./test-modes-list", "./test-user-modes-list", 0);
    if (merged->error)
        return report_unusable("./test-user-modes-list");
    return replace_cfg_file(*merged, "./tmp-modes-list") ? report_unusable("./tmp-modes-list") : 0;
}

int signal_registry(argv_t) {
    const std::time_t start = std::time(nullptr);
    std::printf("Send signal test loop %d\n\n", 0);
    add_one_time_handler("signal-test-01", "signal-test-02");
    add_one_time_handler("signal-test-02", "signal-test-03");
    add_one_time_handler("signal-test-03", nullptr);
    // The two widgets are never shown. They only serve as owners of handlers, and the references
    // keep them alive until the end of the function.
    const ref<GtkWidget> dummies[] = {ref(gtk_hseparator_new()), ref(gtk_hseparator_new())};
    for (const auto &dummy : dummies) {
        ktl_script_signal_add(dummy.get(), "signal-test-04-01",
                              [] { std::puts("        signal-test-04-01"); });
        ktl_script_signal_add_widget(dummy.get(), "signal-test-04-01");
    }
    ktl_script_signal_add(dummies[0].get(), "signal-test-04-02",
                          [] { std::puts("        signal-test-04-02"); });

    std::puts("Send signal start------------------------------");
    // More signals are sent than there are handlers: the first goes out twice, and the chain sends
    // the second and third as well. A repeated one may find its handler already gone.
    for (const char *signal : {"signal-test-01", "signal-test-01", "signal-test-02", "signal-test-03"})
        ktl_script_signal_send_thread(signal);
    std::puts("Send signal end--------------------------------");
    std::printf("loops = %d time = %ld\n", 1, long(std::time(nullptr) - start));

    // The registry is printed after each step of the removal, so that two neighbouring lists show
    // what that step took away.
    print_registry("Added Signals");
    for (const auto &dummy : dummies)
        ktl_script_signal_rem_dst(dummy.get());
    print_registry("Remove Dst");
    ktl_script_signal_rem_widget(dummies[0].get(), "signal-test-04-01");
    print_registry("Remove Widgets src_01");
    ktl_script_signal_rem_widget(dummies[1].get(), "signal-test-04-01");
    print_registry("Remove Widgets src_02");
    return 0;
}

int tiff_to_jpeg(argv_t args) {
    // The word itself counts, so three are needed for a source and a target.
    if (args.size() >= 3)
        return tvk_tiff2jpeg(args[1], args[2]);
    std::puts("ktl-test tiff2jpeg src-image dst-image");
    return 1;
}

int list_folder(argv_t) {
    print_tree(".");
    return 0;
}

int trace_log_calc(argv_t args) {
    // A missing argument and one that is not a decimal number both give the default.
    auto number = [&](std::size_t at, int otherwise) {
        return at < args.size() ? read_c_int(args[at], 10).value_or(otherwise) : otherwise;
    };
    const int offset = number(1, 1), images = number(2, 17), schema = number(3, 3),
              entry_schema = number(4, 4);
    std::printf("trace_log_calc: numbering_offset=%d images=%d schema=%d entry_schema=%d\n", offset, images,
                schema, entry_schema);
    // The number of images is divided by this below.
    if (schema < 1)
        return 1;
    // Images that do not fill a schema are dropped: 17 in threes give 5 entries, and the last two
    // images have none.
    const int count = images / schema;
    for (int k = 0; k < count; k++) {
        // The last image of the schema. With the defaults these are 3, 6, 9, 12 and 15, with a
        // prefix before 3 and 15 and a postfix after 12 and 15.
        const long image = long(offset) + (k + 1) * schema - 1;
        // 0 stands for no groups at all, and must not reach the remainder in print_trace_entry().
        if (entry_schema == 0)
            std::printf("Schema %04ld\n", image);
        else
            print_trace_entry(k, count, entry_schema, image);
    }
    return 0;
}

int check_file_list(argv_t args) {
    if (args.size() < 2)
        return 0;
    const auto list = file_list_open(args[1]);
    if (!list)
        return report_unusable(args[1]);
    std::printf("check start >%s<\n", args[1]);
    // A list that is named without a folder is checked against the current one.
    const std::string folder = cstr(tvk_split_path(args[1])).not_empty().value_or(".");
    for (const std::string &text :
         file_list_check_files_presence(*list, folder, IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW | IMG_FLAG_SPECIAL))
        std::printf("check >%s<\n", text.c_str());
    std::puts("check end");
    return 0;
}

int encode_query(argv_t) {
    std::puts("TEST encode querry start");
    // Covers a plain value, one with a blank in it, and a name without a value.
    const std::string query = skv_encode_querry("var1", "val1") + ";" + skv_encode_querry("var2", "val2 val2")
                              + ";" + skv_encode_querry("ende", nullptr);
    std::printf("TEST encode querry >%s<\n", query.c_str());
    return 0;
}

int scan_on_this_machine(argv_t) {
    const auto session = skv_new_req();
    skv_set_host(session.get(), "127.0.0.1");
    // All three are tried in this order even after an error, so a scan that fails is still
    // followed by the close. Errors are printed but do not change the exit status.
    for (auto request : {skv_open, skv_scan, skv_close})
        if (const int error = request(session.get()))
            std::printf("ERROR %d %s\n", error, cstr(skv_err_str(error)).c_str());
    return 0;
}

} // namespace ktl::harness
