/*
 * Runs a job's script over twenty imagined pages and collects the names and texts that it makes.
 * One full run is done for "jpeg" scans; further runs with other extensions only look for paths
 * that two files would share. Each run compiles the script, gives it the values of "job-index" and
 * then walks through the job: what it has once comes first, then page after page. All steps work
 * on one name_t, whose variables and file_check_list build up on the way, so their order matters.
 * The collected paths are compared at the end.
 */
#include "job/index_test.h"

#include "base/core/report.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "img-name/name.h"

#include <ctime>
#include <filesystem>
#include <set>
#include <utility>

namespace {

// The script is told this number as the count of images, and the last page closes its trace group
// even when that group is not full.
constexpr int max_images = 20;

// Serves one run only. It holds references to the script and the result, so both must outlive it.
class dry_run {
public:
    // `extension` is that of the scans.
    dry_run(name_t &script, cstr dir, cstr extension, index_test_t &result)
        : script_(script),
          page_values_(ktl_cfg_open_read(gen_path({dir, "page-index"}))),
          extension_(extension.str()),
          result_(result) {}

    void run() {
        begin_job();
        begin_trace_log();
        begin_text_files();
        // Asked while page_ is still empty, so the script runs here without NAME_EXEC_PAGE.
        if (call("__func_generate_multi_page_names__", "INFO: no multi page file names"))
            append_paths(script_.mpage_display_list, result_.mpage_names);
        for (int pos = 0; pos < max_images; pos++) {
            page_ = {.pos = pos,
                     .dst = "user index_test",
                     .scan_time = int(std::time(nullptr)),
                     .images = max_images};
            // Comes before the names, trace and texts of the page, because these may use the
            // values that are set and stepped here.
            count_page(pos);
            name_page();
            if (tracing_)
                trace_page(pos);
            if (writing_texts_)
                write_text();
        }
        // The postfix belongs to the whole job, so call must no longer pass a page.
        page_.reset();
        result_.trace += piece("trace_log_postfix", "WARNING: generate trace log postfix").value_or("");
        check_file_names();
    }

private:
    // True only when the function exists and its run returns 0. A function that is absent and one
    // that fails look the same to the caller, and both print `failure`.
    bool call(const std::string &function, const char *failure) {
        bool done = name_has_function(script_, function)
                    && !name_exec_script(&script_, page_ ? NAME_EXEC_PAGE : 0, function,
                                         page_.value_or(name_page_t()));
        if (!done)
            std::puts(failure);
        return done;
    }

    // The text of one of the job's index strings.
    std::optional<std::string> piece(const std::string &stem, const char *failure) {
        // Runs the function and then reads the variable that it leaves behind: "text_file" runs
        // __func_text_file__ and reads __var_text_file__. An empty string is a result like any
        // other; only a failure or an absent variable gives none.
        return call("__func_" + stem + "__", failure) ? name_sym_get_str(script_, "__var_" + stem + "__")
                                                      : std::nullopt;
    }

    // An empty text counts as no folder here. The fallback is image_path, so begin_job must have
    // set that before.
    std::string folder(const std::string &stem, const char *failure) {
        return cstr(piece(stem, failure)).not_empty().value_or(result_.image_path);
    }

    int number(cstr variable) const { return name_sym_get_int(script_, variable).value_or(0); }

    // Turns the script's names into whole paths below image_path, which must be known by then.
    void append_paths(const std::vector<std::string> &names, std::string &lines) const {
        for (const std::string &name : names)
            lines += gen_path({result_.image_path, tvk_path_to_unix(name)}) + '\n';
    }

    void begin_job() {
        if (std::string path = ktl_env_get(nullptr, "DEFAULT_FINALIZED_IMAGES_PATH"); !path.empty())
            name_sym_put_val(script_, "image_path", path);
        // Set before the script runs anything, so that init_script and the path functions already
        // find the extension of the scans.
        for (const char *extension : {"image_ext", "image_ext_org", "preview_ext"})
            name_sym_put_val(script_, extension, extension_);
        result_.trace_on = number("__var_trace_log_on__");
        result_.text_on = number("__var_text_file_on__");
        // A size of 0 means no groups, and trace_page then writes neither group prefix nor group
        // postfix.
        group_size_ = result_.trace_on ? number("__var_trace_log_entry_schema__") : 0;
        std::printf("trace_log_schema %d\n", group_size_);
        call("init_script", "WARNING: init script not found ");
        if (call("__func_image_path__", "ERROR: generate image path"))
            result_.image_path =
                cstr(name_sym_get_str(script_, "image_path")).not_empty().value_or("unknown-image-path");
        // Must follow the image path, which folder falls back on.
        result_.text_path = folder("text_path", "WARNING: generate text path, use image path");
    }

    void begin_trace_log() {
        std::string file = piece("trace_log_file", "WARNING: generate trace log file").value_or("");
        // The name decides whether a text is collected, not the job's switch: with a name and
        // trace_on false the trace is still made, but its path takes no part in the comparison of
        // file names.
        result_.active_trace = tracing_ = !file.empty();
        if (!tracing_)
            return;
        result_.trace_file =
            gen_path({folder("trace_log_path", "WARNING: generate trace log path, use image path"), file});
        if (result_.trace_on)
            script_.file_check_list.push_back(result_.trace_file);
        if (auto head = piece("trace_log_prefix", "INFO: no trace log prefix"))
            result_.trace += *head + '\n';
    }

    void begin_text_files() {
        // Run once without a page, just to learn whether the job names text files at all. The real
        // names are made for each page in write_text.
        result_.active_text = writing_texts_ = !cstr(piece("text_file", "INFO: no text file")).empty();
    }

    // As for pages that are scanned without a touch to their values.
    void count_page(int pos) {
        // The form's values are put into the script again for each page, but NAME_SYM_EVOLVING is
        // passed for page 0 only. This has to precede __func_page_indexe__, whose code works on
        // these variables.
        if (page_values_)
            for (const auto &group : page_values_->item.items)
                ktl_cfg_values_to_symtab(page_values_.get(), group->id, script_,
                                         NAME_SYM_PERSISTENT | NAME_SYM_LOCAL
                                             | (pos == 0 ? std::uint32_t(NAME_SYM_EVOLVING) : 0));
        call("__func_page_indexe__", "INFO: no page index");
    }

    void name_page() {
        // Without display names the page adds nothing to image_names, and its check list function
        // is not run either.
        if (!call("__func_generate_display_names__", "ERROR: generate image name"))
            return;
        append_paths(script_.display_list, result_.image_names);
        call("__func_generate_file_check_list__", "ERROR: generate image name");
    }

    // An empty string has no function, and finalize writes nothing for it.
    void trace_group_line(const std::string &stem, const char *failure, const char *placeholder) {
        // Tested first because piece would report the absent function as an error and the
        // placeholder would get into the trace.
        if (name_has_function(script_, "__func_" + stem + "__"))
            result_.trace += piece(stem, failure).value_or(placeholder) + '\n';
    }

    void trace_page(int pos) {
        // With a group size of 8 the prefix comes before pages 0, 8 and 16, and the postfix after
        // pages 7, 15 and 19, the last one through the test for max_images.
        if (group_size_ > 0 && pos % group_size_ == 0)
            trace_group_line("trace_log_entry_prefix", "ERROR: generate trace entry log prefix",
                             "unknown-trace-entry-prefix");
        std::optional<std::string> entry = piece("trace_log_entry", "ERROR: generate trace log entry");
        // A failed entry still leaves its placeholder for this page, then ends the tracing of the
        // pages that follow. An empty entry adds no line but lets the tracing go on.
        tracing_ = entry.has_value();
        if (entry != "")
            result_.trace += entry.value_or("unknown-trace-entry") + '\n';
        if (group_size_ > 0 && ((pos + 1) % group_size_ == 0 || pos + 1 == max_images))
            trace_group_line("trace_log_entry_postfix", "ERROR: generate trace log entry postfix",
                             "unknown-trace-entry-postfix");
    }

    void write_text() {
        std::optional<std::string> file = piece("text_file", "ERROR: generate text file");
        std::optional<std::string> entry = piece("text_entry", "ERROR: generate text entry(1)");
        std::string path = gen_path({result_.text_path, file.value_or("unknown-text-file")});
        // As with the trace log, the path is compared with the others only if the job really
        // writes text files.
        if (result_.text_on)
            script_.file_check_list.push_back(path);
        result_.texts += path + '\n' + entry.value_or("unknown-text-entry") + '\n';
        // If either piece fails, this page is the last with a text, and it shows the placeholder
        // of what failed.
        writing_texts_ = file && entry;
        if (!writing_texts_)
            result_.text_path = "";
    }

    void check_file_names() {
        std::set<std::filesystem::path> seen;
        // Paths are compared as text after normalizing, without a look at the disk: "a/./b.jpg"
        // and "a/b.jpg" are the same file here. The first path met twice ends the search.
        for (const std::string &file : script_.file_check_list)
            if (!seen.insert(std::filesystem::path(file).lexically_normal()).second) {
                ktl::report("index_test: ERROR: Double filename: >%s<>%s<\n", file.c_str(), file.c_str());
                result_.double_name = file;
                return;
            }
        std::puts("index_test: all filenames ready");
    }

    name_t &script_;
    std::shared_ptr<ktl_cfg_t> page_values_; // may be null
    std::string extension_;
    index_test_t &result_;
    std::optional<name_page_t> page_; // none for what the job has once
    int group_size_ = 0;
    bool tracing_ = false, writing_texts_ = false;
};

// A script without instructions counts as not compiled, and compile_error is then set even when
// there were no messages.
index_test_t test_with(cstr dir, cstr extension) {
    std::string messages;
    std::shared_ptr<name_t> script;
    // Without a capture folder it reads and makes no variable files.
    if (name_init_script(gen_path({dir, "num-script"}), "job_index_test", nullptr, nullptr, script,
                         [&](const std::string &line) { messages += line; })
        || script->program.instr.empty())
        return {.compile_error = messages};

    // The finalize path stays a placeholder: a job's own functions may write files there.
    if (std::shared_ptr<ktl_cfg_t> values = ktl_cfg_open_read(gen_path({dir, "job-index"})))
        for (const auto &item : values->item.items)
            if (item->id != "finalize_path")
                name_get_ktl_cfg_vars_foreach(*script, *item);

    index_test_t result;
    // The old value is put back by hand after the run, so a return added in between would leave
    // the switch changed for the whole program.
    const int display_extensions = std::exchange(global_prop.display_image_extensions, 1);
    dry_run(*script, dir, extension, result).run();
    global_prop.display_image_extensions = display_extensions;
    return result;
}

} // namespace

index_test_t job_index_test(cstr dir) {
    index_test_t result = test_with(dir, "jpeg");
    // Names may collide only for scans of another format, and finalize would refuse them.
    for (const char *extension : {"jpg", "tif", "png", "pdf", "jp2", "bmp"})
        if (!result.compile_error && !result.double_name) {
            // Of these runs only the double name is kept; all other results stay those for "jpeg".
            // The first extension with a collision ends the search, and a collision found for
            // "jpeg" itself leaves double_for empty.
            result.double_name = test_with(dir, extension).double_name;
            result.double_for = result.double_name ? extension : "";
        }
    return result;
}
