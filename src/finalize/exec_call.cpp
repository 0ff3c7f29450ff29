// The statements that run outside programs.
#include "base/core/format.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/argv.h"
#include "base/process/child.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "finalize/queue_owner.h"
#include "finalize/run.h"
#include "image/whole_file.h"
#include "img-name/img_msg.h"
#include "img-name/multi_page.h"
#include "img-name/page_path.h"

#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sstream>

namespace ktl::finalize {

namespace {

namespace fs = std::filesystem;

constexpr const char *bash = "/bin/bash";

bool diagnostics_on() {
    return global_prop.tvk_mode & 0x800;
}

bool is_ocr_program(cstr program) {
    return tvk_split_file_part(program).value_or("").starts_with("tesseract");
}

// The programs of the shipped formats do that to the files of a page; others may work in place.
bool only_reads(const callpar_t &call) {
    const std::vector<std::string> args = gen_argv(call.prg);
    const cstr program = args.empty() ? "" : args[0].c_str();
    return tvk_split_file_part(program) == "ktl-copy" || is_ocr_program(program)
           || conversion_of(args, call.dstfile);
}

// How many pages come together in the PDF file that a command makes of others: it joins them, or gives the
// joined ones in `folder` their title. 0 for every other command.
int pages_to_join(const std::vector<std::string> &args, const std::string &folder) {
    if (args.size() == 2 && args[0] == "bash" && args[1].starts_with(folder + '/'))
        return pages_of_pdf(gen_path({folder, joined_pages_name})).value_or(0);
    if (args.size() < 4 || *(args.end() - 2) != "output")
        return 0;
    int pages = 0;
    for (auto file = args.begin() + 1; file != args.end() - 2; file++) {
        const std::optional<int> added = pages_of_pdf(*file);
        if (!added) // the program is asked for something else
            return 0;
        pages += *added;
    }
    return pages;
}

// What the OCR tools need beyond the environment of this program.
std::vector<std::string> variables_for(cstr program) {
    std::string name = tvk_split_file_part(program).value_or("");
    // Its threads wait for each other in a loop, which takes many times as long on a busy machine.
    if (is_ocr_program(program) && !std::getenv("OMP_THREAD_LIMIT"))
        return {"OMP_THREAD_LIMIT=1"};
    // Without UTF-8 it does not find files with letters beyond ASCII.
    if (name.starts_with("pdftk"))
        return {"LC_ALL=C.UTF-8"};
    return {};
}

} // namespace

void run::call(callpar_t call) {
    log_.line("finalize_exec_call(1) >%s<>%s<", call.prg.c_str(), call.dstfile.c_str());
    output_.clear();
    int result = FINALIZE_OK;
    // Before what removes the file of a failed call: it may be another job's.
    const bool has_folder = !call.dstfile.empty() && make_folder_for(call.dstfile);
    bool has_begun = false;
    try {
        if (call.dstfile.empty())
            log_.fail(FINALIZE_ERR_MISSING_PARAMETER, "ERROR(157): dstfile null ptr");
        if (skip_output("move", call.dstfile))
            return;
        check_queue();
        delivery_.keep_old(call.dstfile);
        has_begun = true;
        if (call.prg.empty())
            log_.fail(FINALIZE_ERR_MISSING_PARAMETER, "ERROR(155): prg null ptr");
        if (!has_folder)
            log_.fail(FINALIZE_ERR_CREATE_DIR, "ERROR(123): create dir >%s<",
                      cstr(tvk_split_path(call.dstfile)).c_str());
        if (!srcid_.empty() && !only_reads(call))
            lend_page(call);
        prepare_call(call);
        result = attempt_call(call);
        delivery_.check_folder(); // else the output lies in the empty folder where a disk was mounted
    } catch (const failure &failed) {
        result = failed.code;
    }
    if (result != FINALIZE_OK) {
        if (has_begun && finalize_queue_is_own()) { // else what stands there may be all that is left
            remove_made(call.dstfile);
            delivery_.restore_old(call.dstfile);
        }
        end_if_interrupted();
        delivery_.check_folder();
    }

    if (call.log && collect_errors_ && result != FINALIZE_OK && !srcid_.empty()) {
        log_.line("finalize_exec_call error-collection-mode");
        if (!output_.empty()) {
            log_.line("finalize_exec_call img_msg_create");
            img_msg_create(capture_path_, srcid_, "FinalizeExec", 6, "finalize_exec_call", output_);
        }
    }
    if (call.log && (result != FINALIZE_OK || collect_errors_ || diagnostics_on())) {
        quote_output("call", output_);
        log_.line("finalize_exec_call ERROR(124) execute shell script %d", result);
    } else { // the file is there, but may not be all that was asked for
        std::istringstream lines(output_);
        for (std::string line; std::getline(lines, line);)
            if (line.find("WARNING") != line.npos)
                log_.line("%s", line.c_str());
    }
    if (result == FINALIZE_OK)
        save_pos();
    else if (collect_errors_)
        errors_++;
    else
        throw failure{result};
}

// Puts copies of the page's files in place of them into the command.
void run::lend_page(callpar_t &call) {
    for (page_file kind : {page_file::image, page_file::preview, page_file::thumbnail, page_file::special}) {
        const std::string image = page_path(capture_path_, kind, srcid_);
        std::string copy;
        for (std::string *text : {&call.prg, &call.parameter, &call.parfilecontent})
            for (std::size_t at = 0; (at = text->find(image, at)) != text->npos; at += copy.size()) {
                if (text->substr(at + image.size()).starts_with('-')) { // one of its earlier versions
                    at += image.size();
                    continue;
                }
                if (copy.empty())
                    copy = lend(image);
                text->replace(at, image.size(), copy);
            }
    }
}

// A copy under the same name, until the run has done with the page: the operator's own programs may work in
// place, and the job has no other scan.
std::string run::lend(const std::string &image) {
    const fs::path name(image), id = name.parent_path().filename() / name.filename();
    // After a kill the first counts as the job's own. The other is not that of the home's disk.
    for (const std::string &parent : {gen_path({capture_path_, "tmp"}), std::string(P_tmpdir)}) {
        const std::string copy = gen_path({lent_.emplace_back(parent).path(), id.string()});
        if (cre_dir(nullptr, tvk_split_path(copy)) == 0 && tvk_copy_file(image, copy, COPY_LAZY) == 0)
            return copy;
        lent_.pop_back(); // that disk is full
    }
    log_.fail(FINALIZE_ERR_COPY, "ERROR: copy for the script >%s<", image.c_str());
}

void run::prepare_call(callpar_t &call) {
    if (!call.parfile.empty()) {
        log_.line("finalize_exec_call(1.1) >%s<", call.parfile.c_str());
        call.parfile = tvk_path_to_unix(call.parfile);
        if (tvk_copy_mem_to_file(call.parfilecontent, call.parfile, COPY_LAZY) != 0)
            log_.fail(FINALIZE_ERR_PARFILE, "finalize_exec_call ERROR(145): create parfile >%s<",
                      call.parfile.c_str());
    }
    if (call.log && call.logfile.empty())
        call.logfile = gen_path({capture_path_, "log", "call-sh.log"});
    if (tvk_same_file(call.srcfile, call.withext)) // to remove the copy would remove the source
        call.withext.clear();
    if (!call.withext.empty() && tvk_copy_file(call.srcfile, call.withext, COPY_LAZY) != 0) {
        tvk_unlink(call.withext);
        log_.fail(FINALIZE_ERR_COPY, "finalize_exec_call ERROR(149) copy file >%s<->%s<",
                  call.srcfile.c_str(), call.withext.c_str());
    }
}

int run::attempt_call(const callpar_t &call) {
    std::string command = call.parameter.empty() ? call.prg : call.prg + ' ' + call.parameter;
    log_.line("finalize_exec_call(2) >%s<", command.c_str());
    std::vector<std::string> args = gen_argv(command);
    if (!args.empty() && args.back() == call.dstfile) // its folder is there, or must not be made again
        std::erase(args, "-create-dir");
    const int pages = pages_to_join(args, job_tmp_path());
    int result = FINALIZE_OK;
    for (int retries = call.retry;; retries--) {
        check_queue();
        delivery_.check_folder();
        remove_made(call.dstfile);
        result = make_file(args, call);
        // Converters may end with 0 after a failed write, and OCR after an image that it could not read.
        if (std::string made = cstr(call.tmpfile).not_empty().value_or(call.dstfile);
            result == FINALIZE_OK && is_damaged_as(made, call.dstfile, !srcid_.empty())) {
            output_ += "ERROR: no whole image or PDF " + made;
            result = FINALIZE_ERR_OUTSIDE_PROGRAM;
        } else if (const auto found = pages ? pages_of_pdf(made) : std::nullopt; found && *found < pages) {
            output_ += format("ERROR: %d of %d pages in ", *found, pages) + made;
            result = FINALIZE_ERR_OUTSIDE_PROGRAM;
        }
        if (result == FINALIZE_OK || (interrupt_ && interrupt_->is_set()))
            break;
        log_.line("finalize_exec_call ret=%d retry call cmd >%s<", result, command.c_str());
        if (retries < 1)
            break;
    }
    delivery_.check_folder(); // before a copy replaces what stands there now
    if (result == FINALIZE_OK && !call.tmpfile.empty()
        && tvk_copy_file(call.tmpfile, call.dstfile, COPY_SHARED | COPY_LAZY) != 0) {
        log_.line("finalize_exec_call ERROR copy file >%s<->%s<", call.tmpfile.c_str(), call.dstfile.c_str());
        result = FINALIZE_ERR_COPY;
    }
    if (result == FINALIZE_OK && !tvk_exists(call.dstfile)) {
        log_.line("finalize_exec_call ERROR(125) call cmd >%s<", command.c_str());
        log_.line("finalize_exec_call ERROR(126)      dst >%s< does't exist", call.dstfile.c_str());
        result = FINALIZE_ERR_COPY;
    }
    if (!call.withext.empty())
        tvk_unlink(call.withext);
    if (result == FINALIZE_OK)
        last_conversion_ = {conversion_of(args, call.dstfile), call.dstfile};
    return result;
}

int run::make_file(std::vector<std::string> args, const callpar_t &call) {
    const std::string &file = call.dstfile, folder = job_tmp_path();
    const std::optional<conversion_t> conversion = conversion_of(args, file);
    // The result of a conversion may be there already: the page itself, or what the program before has made
    // of it for another format.
    if (const auto &[last, made] = last_conversion_;
        conversion && (conversion->keeps_source() || conversion == last)) {
        const std::string &picture = conversion->keeps_source() ? conversion->source() : made;
        log_.line("finalize_exec_call copy >%s<->%s<", picture.c_str(), file.c_str());
        if (tvk_copy_file(picture, file, COPY_SHARED | COPY_LAZY) == 0)
            return FINALIZE_OK;
    }
    const std::string page = args.size() > 3 && is_ocr_program(args[0]) ? args[1] + ".pdf" : "";
    struct stat here {
    }, there{};
    std::string passing; // two programs cannot write every file in its place
    int result = FINALIZE_OK;
    if (!page.empty() && tvk_exists(page)) { // it was too large: only the text comes from its smaller copy
        passing = gen_path({folder, "passing.pdf"});
        args.insert(args.begin() + 3, {"-c", "textonly_pdf=1"});
        result = run_program(args, call.logfile);
        if (result == FINALIZE_OK)
            result = run_program({"qpdf", file, "--underlay", page, "--", passing}, call.logfile);
    } else if (conversion && conversion->format.starts_with("tif") && tvk_stat(folder, here) == 0
               && tvk_stat(tvk_split_path(file), there) == 0 && here.st_dev != there.st_dev) {
        // ImageMagick goes back in a TIFF file, where the clients of some shares only write on.
        passing = gen_path({folder, "passing.tif"});
        args.back().replace(args.back().size() - file.size(), file.size(), passing);
        result = run_program(args, call.logfile);
    } else {
        return run_program(args, call.logfile);
    }
    delivery_.check_folder();
    if (result == FINALIZE_OK && tvk_copy_file(passing, file, COPY_SHARED | COPY_LAZY) != 0)
        result = FINALIZE_ERR_COPY;
    tvk_unlink(passing);
    return result;
}

int run::run_program(const std::vector<std::string> &args, cstr logfile) {
    output_.clear();
    last_conversion_ = {};
    auto collect = [this](std::string_view bytes, child_stream) { keep_last_lines(output_, bytes); };
    child_result child = run_child(args, collect, interrupt_, variables_for(args.empty() ? "" : args[0]));
    if (child.error) {
        output_ = (args.empty() ? "" : args[0] + ": ") + std::strerror(child.error);
        log_.line("finalize_exec_call_sh_unix: ERROR(143) spawning %s", output_.c_str());
    }
    if (child.left_running)
        note_left_running(child.left_running);
    if (!output_.empty() && !output_.ends_with('\n'))
        output_ += '\n';
    if (!child.ok() && !child.error && !child.stopped) {
        const std::string end =
            format("%s ended with status %d%s", args[0].c_str(), child.status,
                   child.status > 128 ? format(" (%s)", ::strsignal(child.status - 128)).c_str() : "");
        log_.line("finalize_exec_call_sh_unix: ERROR %s", end.c_str());
        output_ += end + '\n';
    }
    if (!logfile.empty() && tvk_write_mem_to_file(logfile, output_, O_WRONLY | O_CREAT | O_TRUNC, 0666) < 0)
        log_.line("finalize_exec_call_sh_unix: WARNING write >%s<", logfile.c_str());
    return child.ok()                   ? FINALIZE_OK
           : !tvk_exists(capture_path_) ? FINALIZE_ERR_NO_CAPTURES // which explains the rest
           : child.error                ? FINALIZE_ERR_EXECUTE
                                        : FINALIZE_ERR_PROGRAM_FAILED;
}

void run::quote_output(const char *operation, const std::string &text) {
    log_.line("finalize_exec_%s script error text start", operation);
    tvk_log_puts(log_.get(), text + '\n');
    log_.line("finalize_exec_%s script error text end", operation);
}

void run::batch(const statement_t &statement) {
    std::string image = image_in_slot(statement.number, 103);
    std::string src = tvk_path_to_unix(gen_path({capture_path_, statement.texts[0], image}));
    std::string dst = tvk_path_to_unix(gen_path({head_.image_path, statement.texts[1]}));
    log_.line("finalize_exec_batch copy  src_file >%s<", src.c_str());
    log_.line("finalize_exec_batch copy  dst_file >%s<", dst.c_str());
    std::string dst_folder = tvk_split_path(dst).value_or("");
    const bool is_made = delivery_.is_in_step(dst); // by the page's format, for the script to go on with
    if (!make_folder_for(dst))
        log_.fail(FINALIZE_ERR_CREATE_DIR, "ERROR(104): create dir >%s<>%s<", head_.image_path->c_str(),
                  dst_folder.c_str());
    if (skip_recovered("batch"))
        return;

    std::string call_sh = gen_path({KTL_ENV->path_bin, "ktl-call.sh"});
    std::string script = tvk_path_to_unix(head_.batch_file), log_dir = tvk_path_to_unix(head_.tmp_dir);
    bool complete = true;
    for (int error = 105; const std::string &path : {std::string(bash), call_sh, src, script, log_dir}) {
        if (!tvk_exists(path)) {
            log_.line("ERROR(%d): missing >%s<", error, path.c_str());
            complete = false;
        }
        error++;
    }
    if (!complete)
        log_.fail(FINALIZE_ERR_MISSING_FILES, "finalize_exec_batch ERROR(110) missing files");

    if (!is_made) {
        check_queue();
        delivery_.keep_old(dst);
    }
    const bool is_last = statement.number == last_page_;
    const std::vector<std::string> others = is_last ? delivery_.files_there() : std::vector<std::string>();
    std::string batch_log = gen_path({log_dir, "finalize-batch.log"});
    progress_.make_folder(job_tmp_path());
    int result = run_program({bash, call_sh, script, lend(src), dst, log_dir, batch_log,
                              tvk_path_to_unix(capture_path_), tvk_path_to_unix(head_.image_path), image,
                              head_.job_name.value_or("UnknownJobName"), dst_folder,
                              tvk_del_file_ext(tvk_split_file_part(dst)),
                              tvk_path_to_unix(gen_path({job_tmp_path(), "finalize-batch-tmp-file"}))},
                             nullptr);
    if (result == FINALIZE_OK && is_damaged_as(dst, dst, true)) {
        output_ += "ERROR: no whole image or PDF " + dst + '\n';
        result = FINALIZE_ERR_OUTSIDE_PROGRAM;
    }
    if (result != FINALIZE_OK) {
        check_queue();
        remove_made(dst);
        end_if_interrupted();
    }
    if (result != FINALIZE_OK || diagnostics_on()) {
        const std::string rule = std::string(60, '-') + '\n';
        log_.line("finalize_exec_batch ERROR(111) script returns %d", result);
        quote_output("batch", rule + tvk_read_file_to_mem(batch_log).value_or("") + output_ + rule);
    }
    if (result != FINALIZE_OK)
        throw failure{result};
    delivery_.allow_to_miss(others, scripts_run());
    if (!is_made && !tvk_exists(dst)) // the script makes other files
        delivery_.restore_old(dst);
    log_.line("finalize_exec_batch execute returns (%d) >%s<", result, script.c_str());
    save_pos();
    log_.line("finalize_exec_batch ready >%s<->%s<", src.c_str(), dst.c_str());
}

} // namespace ktl::finalize
