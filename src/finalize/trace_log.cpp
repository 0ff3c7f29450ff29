/*
 * Builds the trace log as numbered text pieces that a single call in the command file later joins.
 * name_file() settles the target path, which start() puts into that call, so it must run first.
 * start() also sets the folder for the pieces that add_page() and end() write. add_page() computes
 * the pieces of a page while the script still holds its values, and end() sorts the pages and
 * writes the groups. When the pages cannot fill one group, only the frame pieces are written.
 */
#include "finalize/trace_log.h"

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "finalize/status.h"

#include <algorithm>
#include <fcntl.h>

namespace ktl::finalize {

namespace {

constexpr const char *list_id = "trace-log-file";
constexpr int last_position = 99999999;
// By the number of the piece; the script has a function and a variable of each name.
constexpr const char *piece_names[] = {"", "prefix", "entry_prefix", "entry", "entry_postfix", "postfix"};

// At least 1, because end() divides the number of pages by it.
int pages_per_entry(const job_script &script) {
    return std::max(1, script.number("__var_trace_log_schema__"));
}

// 0 means no groups: entries are then written without a prefix or postfix around them, and
// only_schema_ stays false for any real page count.
int entries_per_group(const job_script &script) {
    return std::max(0, script.number("__var_trace_log_entry_schema__"));
}

} // namespace

// With 2 pages per entry and 10 entries per group, 15 images give 20 > 15, so only the frame is
// written. The product is taken in 64 bits because both factors come from the script.
trace_log::trace_log(job_script &script, const job_log &log, int images)
    : script_(script),
      log_(log),
      only_schema_(std::int64_t(pages_per_entry(script)) * entries_per_group(script) > images) {}

void trace_log::name_file(const std::string &image_path) {
    const name_page_t first{.images = script_.number("images")};
    log_.line("Execute function: trace path");
    if (!script_.run("__func_trace_log_path__", first))
        log_.line("WARNING: Create trace log path");
    log_.line("Execute function: trace file");
    if (!script_.run("__func_trace_log_file__", first))
        log_.fail(FINALIZE_ERR_NO_TRACE_NAME, "ERROR(25): Create trace log filename");
    // A failed path function costs only a warning, since an empty variable falls back to the
    // destination folder here. A failed filename function has already ended the job.
    folder_ = cstr(script_.text("__var_trace_log_path__")).not_empty().value_or(image_path);
    const std::string name =
        cstr(script_.text("__var_trace_log_file__")).not_empty().value_or("trace-log.idx");
    file_ = gen_path({folder_, name});
    if (file_.size() > 1023)
        log_.fail(FINALIZE_ERR_TRACE_NAME_LENGTH, "ERROR(26): Trace log filename to long >%s<",
                  file_.c_str());
    // Checks the name alone, while the length limit above applies to folder and name together.
    if (!tvk_is_path_valid('/' + name))
        log_.fail(FINALIZE_ERR_TRACE_NAME, "ERROR(27): Invalid trace log filename >%s<", file_.c_str());
    script_->file_check_list.push_back(file_);
}

std::optional<trace_log::text_piece> trace_log::compute(piece which, int pos) {
    const std::string function = format("__func_trace_log_%s__", piece_names[which]);
    // The variables are read only after the function has run, as that call is what fills them for
    // this page. A missing function counts like a failing one, but only a missing entry is logged.
    if (script_.has(function) && script_.run(function, {.pos = pos, .images = script_.number("images")}))
        return text_piece{script_.text("file_id"),
                          script_.text(format("__var_trace_log_%s__", piece_names[which]))};
    if (which == entry)
        log_.line("trace_log_file_entry: Error execute >%s<", function.c_str());
    return std::nullopt;
}

void trace_log::write(piece which, int position, const std::optional<text_piece> &text) {
    if (!text)
        return;
    std::string name = format("%s-%02d", text->file_id.c_str(), which);
    std::string path = gen_path({parts_folder_, name});
    // Remembers the last folder made, so that cre_dir() is not called for every piece. A failure
    // is not remembered, and the next piece tries again.
    if (std::string folder = *tvk_split_path(path); folder != made_folder_ && cre_dir(nullptr, folder) == 0)
        made_folder_ = folder;
    if (tvk_write_mem_to_file(path, text->text + '\n', O_WRONLY | O_CREAT | O_TRUNC, 0666) < 0)
        log_.fail(FINALIZE_ERR_WRITE, "trace_write: Error open >%s<", path.c_str());
    // The kind is the last digit of the sort number: entry 3 at position 12 gives 123, between its
    // group's prefix at 122 and postfix at 124. The clamp keeps the largest at 999999995, which
    // fits an int and stays below the closing quote of end().
    name_multi_page_list_append(*script_, list_id, name, std::clamp(position, 0, last_position) * 10 + which);
    has_prefix_ |= which == prefix;
}

void trace_log::start() {
    parts_folder_ = gen_path({script_.text("capture_path_tmp"), "trace-log"});
    // The quote before file-join stays open here. The pieces are listed inside it, and end()
    // appends the quote that closes it.
    std::string call = format(R"(call unicode 0 0 "%s" "file-join -src-path \"%s\" -dst-file \"%s\" )",
                              file_.c_str(), parts_folder_.c_str(), file_.c_str());
    name_multi_page_list_prepend(*script_, list_id, call, 0);
    for (piece which : {prefix, entry_prefix})
        if (only_schema_)
            write(which, 0, compute(which, 0));
}

void trace_log::add_page(int pos, bool is_last_page) {
    if (only_schema_)
        return;
    // Taking off the offset makes the first page number 0, whatever number the job starts with.
    const int number = script_.number("page_number") - script_.number("numbering_offset");
    pages_.push_back({number, {}});
    // All three kinds are stored, even as empty results, so the at() calls in end() find their
    // key.
    for (piece which : {entry_prefix, entry, entry_postfix})
        pages_.back().pieces[which] = compute(which, pos);
    // The page that is numbered first may be a placeholder.
    if ((number == 0 || is_last_page) && !has_prefix_)
        write(prefix, 0, compute(prefix, pos));
    if (is_last_page)
        write(postfix, last_position, compute(postfix, pos));
}

void trace_log::end() {
    // A numbering order may leave gaps, so only the order of the numbers tells which pages belong together.
    std::ranges::stable_sort(pages_, {}, &page_pieces::number);
    const int pages = pages_per_entry(script_), entries = entries_per_group(script_);
    const int count = int(pages_.size()) / pages;
    for (int position = 0; position < count; position++) {
        // The last page of each entry supplies its text. With 2 pages per entry and 5 pages,
        // entries 0 and 1 take the sorted pages 1 and 3, and the fifth page gets no entry.
        const auto &pieces = pages_[std::size_t(position + 1) * pages - 1].pieces;
        if (entries && position % entries == 0)
            write(entry_prefix, position, pieces.at(entry_prefix));
        write(entry, position, pieces.at(entry));
        // The last entry closes its group even when the group is not full.
        if (entries && (position == count - 1 || (position + 1) % entries == 0))
            write(entry_postfix, position, pieces.at(entry_postfix));
    }
    // In this mode add_page() has stored nothing, so the loop above did not run and the frame is
    // closed here.
    for (piece which : {entry_postfix, postfix})
        if (only_schema_)
            write(which, last_position, compute(which, last_position));
    name_multi_page_list_append(*script_, list_id, "\"", 999999999);
}

} // namespace ktl::finalize
