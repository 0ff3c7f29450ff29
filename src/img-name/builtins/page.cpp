// Built-ins that leave something for a page: messages, data files, and entries in the lists that the script's
// owner reads after the run.
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "img-name/builtins/builtin.h"
#include "img-name/img_msg.h"
#include "img-name/index/index_list.h"
#include "img-name/page_path.h"
#include "img-name/predefined.h"

#include <fcntl.h>

namespace {

// A text that begins so stands for "no file".
constexpr std::string_view no_data = "<NoMetaDataSet></NoMetaDataSet>";

// The number is whatever the script has set by the time of the call; without one it is 0.
int page_number(const name_t &name) {
    return name_sym_get_int(name, "page_number").value_or(0);
}

// Messages

builtin_result do_image_msg(const builtin_call &call) {
    name_t &name = call.name;
    // A result other than zero means that the message was not stored. Then the count and the
    // new_msg mark stay as they are, but the log line is still written and the script still gets
    // 0, so only the report shows the failure.
    if (img_msg_create(name.capture_path, name.image_src, call.text(1), call.number(2), call.text(3),
                       call.text(4))) {
        name.pr_error("image_msg: ERROR(2) create msg file\n");
    } else {
        name.msg_count++;
        name.new_msg = 1;
    }
    if (name.log)
        tvk_log_print(name.log, "Image pos %d: %s: %s\n", name.image_pos, name.image_src.c_str(),
                      call.text(3).c_str());
    return 0;
}

builtin_result do_image_msg_clear_group(const builtin_call &call) {
    name_t &name = call.name;
    // On failure it returns before the marks are touched, so they go on describing the messages
    // that are still there.
    if (img_msg_delete(name.capture_path, name.image_src, call.text(1))) {
        if (name.log)
            tvk_log_print(name.log, "Error create msg >%s<\n", call.text(1).c_str());
        return -1;
    }
    name.new_msg = 1;
    name.msg_count = 0;
    return 0;
}

// Data files

struct data_file_t {
    std::string path;     // empty when it cannot be formed
    bool is_real = false; // else the run is for the screen only, and there is no folder
};

// Works out the place of the current page's data file without touching the disk. There are three
// outcomes: no path when the folder or the id is missing, a path that is only a name when either
// holds its "none" value, and a real path otherwise.
data_file_t data_file(const name_t &name, const std::string &postfix) {
    const std::string folder = name_sym_get_str(name, "capture_path_tmp").value_or("");
    const std::string id = name_sym_get_str(name, "file_id").value_or("");
    if (folder.empty() || id.empty())
        return {};
    // With the id "0042" and the postfix "xmp", page_path is given the file name "0042.xmp".
    return {page_path(folder, page_file::info, id + "." + postfix),
            folder != NAME_NO_CAPTURE_PATH_TMP && id != PAGE_ID_NONE};
}

// data_folder remembers the last folder that was made, so cre_dir runs only when the folder
// changes. A failure is remembered as an empty string, which differs from any real folder, so the
// next call tries again.
bool make_data_folder(name_t &name, const std::string &file) {
    const std::string folder = tvk_split_path(file).value_or("");
    if (folder != name.data_folder)
        name.data_folder = cre_dir(nullptr, folder) == 0 ? folder : "";
    return !name.data_folder.empty();
}

void write_data_file(name_t &name, const std::string &path, const std::string &text, bool append) {
    const bool has_folder = make_data_folder(name, path);
    // The old file goes before anything else is decided. A text that stands for "no file", or a
    // folder that cannot be made, therefore leaves no data of an earlier run behind. When
    // appending, the old content is kept.
    if (!append)
        tvk_unlink(path);
    if (text.starts_with(no_data))
        return;
    // A negative result from the writer counts as failure, and so does a missing folder, for which
    // no write is tried. Both end in the clean-up below.
    if (has_folder
        && tvk_write_mem_to_file(path, text, O_WRONLY | O_CREAT | (append ? O_APPEND : O_TRUNC),
                                 ktl::own_file_mode())
               >= 0)
        return;
    tvk_unlink(path); // a cut one might end up in the output
    // The script is not told through a result; this mark and the report carry the failure.
    // Clearing data_folder makes the next write create its folder again instead of relying on the
    // remembered one.
    name.lost_data_file = true;
    name.data_folder.clear();
    name_error_printf(name, "ERROR: _do_printf_meta_data_file write >%s<\n", path.c_str());
}

// Formats the arguments from `arg` on, "[append,] format, ...", into the file. The text; none after a report.
std::optional<std::string> print_data_file(const builtin_call &call, int arg, const data_file_t &file,
                                           cstr path_variable) {
    // The append number is optional. With (1, "%s", x) arg moves on to the format and the text is
    // added; with ("%s", x) arg stays and the file is replaced.
    bool append = false;
    if (call.is(arg, NAME_SYM_TYP_INT))
        append = call.number(arg++) != 0;
    if (!call.is(arg, NAME_SYM_TYP_STR)) {
        call.name.pr_error("ERROR: _do_printf_meta_data_file par 1 string expected\n");
        return std::nullopt;
    }
    std::string text = name_print(call, arg);
    // The variable is set for a screen run as well, so the script sees a path there although no
    // file is written.
    if (!file.path.empty())
        name_sym_put_val(call.name, path_variable, file.path);
    if (file.is_real)
        write_data_file(call.name, file.path, text, append);
    // The text comes back even when the write failed or was skipped; nullopt means only that the
    // format was no string.
    return text;
}

// The three names are captured by value, but data_file runs at each call and not when the table is
// built, because the folder and the id are variables that the script may change between calls.
auto print_fixed_data_file(const char *postfix, const char *path_variable, const char *text_variable) {
    return [=](const builtin_call &call) -> builtin_result {
        std::optional<std::string> text =
            print_data_file(call, 1, data_file(call.name, postfix), path_variable);
        if (!text)
            return -1;
        name_sym_put_val(call.name, text_variable, std::move(*text));
        return 1;
    };
}

builtin_result do_printf_info_data_file(const builtin_call &call) {
    // Parameter 1 names both the file's extension and the variables: "csv" leads to the path
    // variable "csv_data_file", after tvk_index_trim_var, and to "csv_data_file_content". The
    // optional append number and the format start at parameter 2.
    const std::string postfix = call.text(1);
    const data_file_t file = data_file(call.name, postfix);
    if (!print_data_file(call, 2, file, tvk_index_trim_var(postfix + "_data_file", 256)))
        return -1;
    // The content is read back from the file and not taken from the formatted text, because after
    // an append the file holds more: "a" and then "b" gives "ab". Without a readable file the
    // content variable keeps its earlier value.
    if (file.is_real && tvk_access(file.path, R_OK) == 0) {
        if (std::optional<std::string> content = tvk_read_file_to_mem(file.path))
            name_sym_put_val(call.name, postfix + "_data_file_content", std::move(*content));
    }
    return 1;
}

builtin_result do_remove_info_data_file(const builtin_call &call) {
    // For a screen run or a missing id nothing is removed, and the result is 1 all the same.
    if (const data_file_t file = data_file(call.name, call.text(1)); file.is_real)
        tvk_unlink(file.path);
    return 1;
}

// Lists

builtin_t appending_to(const char *name, const std::string &who, std::vector<std::string> name_t::*list) {
    // The list is a pointer to a member, resolved against call.name at each call, so one function
    // serves several lists and the table is not tied to one run.
    auto run = [list](const builtin_call &call) -> builtin_result {
        // The variable that was passed loses its extension too.
        if (list == &name_t::display_list && !global_prop.display_image_extensions)
            call.text(1) = tvk_del_file_ext(call.text(1));
        (call.name.*list).push_back(call.text(1));
        return {};
    };
    return {name,
            run,
            builtin_rule::takes(1, 1, who),
            {{1, NAME_SYM_TYP_STR, "ERROR: " + who + " expected string\n", -1}}};
}

// Parameter 2 is a format and not a plain text: (file, "Page %d", 3) hands "Page 3" to add. The
// result of add is dropped, so the script gets 1 in either case.
builtin_t multi_page_adder(const char *name, const std::string &who, int (*add)(name_t &, cstr, cstr, int)) {
    auto run = [add](const builtin_call &call) -> builtin_result {
        add(call.name, call.text(1), name_print(call, 2), page_number(call.name));
        return 1;
    };
    return {name, run, builtin_rule::at_least(2, "do_" + who), {builtin_rule::string_arg(1, who, -1)}};
}

builtin_result do_pdftk_mpage_prefix(const builtin_call &call) {
    // Only the four settings are replaced. Entries already in the list stay.
    pdftk_mpage_t &collector = call.name.pdftk_mpage;
    collector.prg_prefix = call.text(1);
    collector.tmp = call.text(2);
    collector.dst = call.text(3);
    collector.data_file = call.text(4);
    return {};
}

builtin_result do_pdftk_mpage_entry(const builtin_call &call) {
    // The second parameter is optional; without it the scan is the script's image_src_org, or an
    // empty text if that is not set.
    std::string scan =
        call.count() == 2 ? call.text(2) : name_sym_get_str(call.name, "image_src_org").value_or("");
    // The page number is read now, so page_number has to be set before the entry is added.
    call.name.pdftk_mpage.list.push_back({page_number(call.name), call.text(1), std::move(scan)});
    return {};
}

builtin_result do_pdftk_mpage_postfix(const builtin_call &call) {
    // This overwrites the data_file that do_pdftk_mpage_prefix sets, so the later of the two calls
    // decides.
    call.name.pdftk_mpage.data_file = call.text(1);
    return {};
}

} // namespace

std::vector<builtin_t> name_page_builtins() {
    using namespace builtin_rule;
    const char *data = "_do_printf_meta_data_file", *prefix = "pdftk_mpage_prefix",
               *entry = "pdftk_mpage_entry";
    // The meta and tag rows make no type demand on parameter 1, since it may be the append number
    // or the format; print_data_file sorts that out. The info row demands a string there, because
    // its parameter 1 is the postfix.
    return {
        appending_to("__append_display_list__", "do_append_display_list", &name_t::display_list),
        appending_to("__append_mpage_display_list__", "do_append_mpage_display_list",
                     &name_t::mpage_display_list),
        appending_to("__append_file_check_list__", "do_append_file_check_list", &name_t::file_check_list),
        multi_page_adder("__append_multi_page_list__", "append_multi_page_list", name_multi_page_list_append),
        multi_page_adder("__prepend_multi_page_list__", "prepend_multi_page_list",
                         name_multi_page_list_prepend),
        {"__pdftk_mpage_prefix__",
         do_pdftk_mpage_prefix,
         takes(4, 4, prefix),
         {string_arg(4, prefix), string_arg(3, prefix), string_arg(2, prefix), string_arg(1, prefix)}},
        {"__pdftk_mpage_entry__",
         do_pdftk_mpage_entry,
         takes(1, 2, entry),
         {string_arg(2, entry, -1), string_arg(1, entry, -1)}},
        {"__pdftk_mpage_postfix__",
         do_pdftk_mpage_postfix,
         takes(1, 1, "pdftk_mpage_postfix"),
         {string_arg(1, "pdftk_mpage_postfix")}},
        {"__func_printf_meta_data_file__", print_fixed_data_file("xmp", "meta_data_file", "meta_data_string"),
         at_least(1, data)},
        {"__func_printf_tag_data_file__", print_fixed_data_file("tag", "tag_data_file", "tag_data_string"),
         at_least(1, data)},
        {"__func_printf_info_data_file__",
         do_printf_info_data_file,
         at_least(1, data),
         {string_arg(1, data, -1)}},
        {"__func_remove_info_data_file__",
         do_remove_info_data_file,
         at_least(1, "do_remove_info_data_file"),
         {string_arg(1, "remove_info_data_file", -1)}},
        {"__func_image_msg__",
         do_image_msg,
         traced(takes(4, 4, "image_msg", -4)),
         {{4, NAME_SYM_TYP_STR, "image_msg: ERROR(4) expected string\n", 1},
          {3, NAME_SYM_TYP_STR, "image_msg: ERROR(3) expected string\n", 1},
          {2, NAME_SYM_TYP_INT, "image_msg: ERROR(2) expected int\n", 1},
          {1, NAME_SYM_TYP_STR, "image_msg: ERROR(1) expected string\n", 1}}},
        {"__func_image_msg_clear_group__",
         do_image_msg_clear_group,
         traced(takes(1, 1, "image_msg", -4)),
         {{1, NAME_SYM_TYP_STR, "image_msg: ERROR expected string\n", 1}}},
    };
}
