#include "finalize/create.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/process/aside.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/ktl_env.h"
#include "common/ktl_home.h"
#include "common/work_folder.h"
#include "finalize/answers.h"
#include "finalize/command_file.h"
#include "finalize/finalize_path.h"
#include "finalize/page_conversion.h"
#include "finalize/removal_list.h"
#include "finalize/selection.h"
#include "finalize/ticket.h"
#include "finalize/trace_log.h"
#include "image/tvk_img_check.h"
#include "image/whole_file.h"
#include "img-list/page_index.h"
#include "img-name/image_info.h"
#include "img-name/img_msg.h"
#include "img-name/page_path.h"
#include "job/job_files.h"

#include <fcntl.h>
#include <filesystem>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace ktl::finalize {

namespace {

namespace fs = std::filesystem;

std::string head_entry(const char *keyword, cstr text) {
    return "  " + statement_line(keyword, {text});
}

// The builder puts nothing after the word, so a file that was cut short does not end with it.
bool is_complete(cstr command_file) {
    unique_fd file(tvk_open(command_file, O_RDONLY));
    char end[3];
    return file && ::lseek(file.get(), -3, SEEK_END) >= 0 && read_all(file.get(), end, 3) == 3
           && std::string_view(end, 3) == "eof";
}

// Whether the request was made in another home, of which this one is a copy, so that it would be carried out
// twice. The answers in it hold there, and the pages are the other's too.
bool came_with_copied_home(const finalize_ticket_t &ticket) {
    const std::string own_file = job_file_path(ticket.jobid);
    if (ticket.ktl_job_file == own_file || !tvk_exists(own_file) || !tvk_exists(ticket.ktl_job_file))
        return false;
    const fs::path other_home = fs::path(ticket.ktl_job_file).parent_path().parent_path();
    const work_folder made_here; // shows there too when that is only another path of this home
    return !tvk_exists((other_home / fs::path(made_here.path()).lexically_relative(KTL_ENV->home)).string());
}

// The same whatever leads to a file or folder: its number. What is not there yet has a name in the folder
// above, however a disk that ignores case spells it.
std::string id_of(const fs::path &path) {
    struct stat status {};
    return tvk_stat(path.string(), status) == 0 || !path.has_relative_path()
               ? std::to_string(status.st_dev) + ' ' + std::to_string(status.st_ino)
               : id_of(path.parent_path()) + '/' + to_lower(path.filename().string());
}

using file_ids = std::unordered_set<std::string>; // of files and their folders

bool delivers_any(cstr capture_path, const file_ids &ids) {
    fs::path folder;
    bool is_known = false; // spares a look at every file of the other jobs
    return std::ranges::any_of(read_removal_list(capture_path).files, [&](const removal_list::file &file) {
        const fs::path path(file.path);
        if (path.parent_path() != folder)
            is_known = ids.contains(id_of(folder = path.parent_path()));
        return is_known && ids.contains(id_of(path));
    });
}

void check_ticket(ktl_cfg_t &marker, const job_log &log) {
    const std::pair<const char *, int> required[] = {{"FinalizeJob.KtlJobFile", 46},
                                                     {"FinalizeJob.DeleteJob", 6},
                                                     {"FinalizeJob.FinalizeUser", 7},
                                                     {"FinalizeJob.KtlFinalizeUser", 8}};
    for (auto [key, error] : required)
        if (!ktl_cfg_search_item(&marker.item, key))
            log.fail(FINALIZE_ERR_READ_TICKET, "ERROR(%d):  Read finalize job file", error);
}

// Without what was typed the files would get default names, in a default folder.
std::shared_ptr<ktl_cfg_t> read_typed(const std::string &file, const job_log &log) {
    std::shared_ptr<ktl_cfg_t> values = ktl_cfg_open_read(file);
    if (!values || values->error)
        log.fail(FINALIZE_ERR_TYPED_VALUES, "ERROR: Unable to read what was typed ->%s<-", file.c_str());
    return values;
}

// The script prints names as they are into quoted texts, where a backslash begins an escape.
void check_name(cstr file, const job_log &log) {
    if (!tvk_path_fits_command(file))
        log.fail(FINALIZE_ERR_IMAGE_NAME,
                 "ERROR: A quotation mark, backslash or line end cannot stand in a file name: >%s<",
                 file.c_str());
}

class builder {
public:
    builder(cstr jobid, ktl_cfg_t &marker, const finalize_stop_test_t &stop_test, const stop_flag *interrupt)
        : marker_(marker),
          ticket_(finalize_read_ticket(marker)),
          capture_(ticket_.capture_path),
          jobid_(jobid.str()),
          run_folder_(finalize_run_folder(jobid, ticket_)),
          stop_test_(stop_test),
          interrupt_(interrupt) {}
    int build();

private:
    void build_deletion();
    void build_outputs();
    void load_script();
    void check_pages();
    void write_head();
    void write_ticket();
    void check_destination();
    void write_pages();
    void write_page(img_list_page_t page, int pos);
    void describe_page(const img_list_entry_t &entry);
    void make_ocr_copy(const std::string &id);
    void make_pdf(const std::string &id);
    void write_image(const img_list_page_t &page, int pos);
    std::string text_file_statement(const name_page_t &page);
    void check_names() const;
    void list_outputs(removal_list previous);
    void check_outputs() const;
    bool ask_about(const finalize_ticket_t &job, std::function<bool()> look);
    void check_built_jobs();
    void mark_replaced_jobs();
    void write_deletion(bool has_list);
    void sync_script_files();
    void install(const std::string &head);

    void put(const std::string &text) { std::fputs(text.c_str(), body_.get()); }
    void put(const char *keyword, std::initializer_list<cstr> texts) { put(statement_line(keyword, texts)); }
    void put_call(const std::string &made, const std::string &command) {
        put("call unicode 0 0", {made, command});
    }
    bool run(const char *title, cstr function);
    void run_if_defined(const char *title, cstr function);
    void index_pages();
    bool uses_special(const img_list_entry_t &entry) const {
        return entry.flag & IMG_FLAG_SPECIAL && !ignore_special_;
    }
    std::string in_capture(cstr name) const { return gen_path({capture_, name}); }
    std::string job_tmp_path() const { return gen_path({KTL_ENV->path_tmp, jobid_}); }

    ktl_cfg_t &marker_;
    finalize_ticket_t ticket_;
    const std::string capture_, jobid_, run_folder_;
    const finalize_stop_test_t &stop_test_;
    const stop_flag *const interrupt_;
    job_log log_;
    std::string head_;
    unique_file body_; // the script writes to it too

    std::string active_template_, job_files_path_, job_name_;
    selection_t selection_;
    job_script script_;
    std::optional<trace_log> trace_;
    std::string image_path_, text_path_;
    std::vector<std::string> batch_files_; // that the page script is to make
    answers answers_;
    removal_list outputs_; // and what earlier runs have made besides
    std::shared_ptr<const file_ids> own_files_;
    std::set<std::string> silent_; // servers of other jobs
    bool has_batch_ = false, has_text_files_ = false, ignore_special_ = false, has_ocr_ = false;
    int images_processed_ = 0;
};

int builder::build() {
    if (ticket_.jobid.empty())
        return FINALIZE_ERR_READ_TICKET;
    if (capture_.empty())
        return FINALIZE_ERR_NO_CAPTURE_PATH;
    if (tvk_real_folder(capture_) == "/")
        return FINALIZE_ERR_CAPTURE_PATH;
    // On a disk that is off the next book would come to lie below it, and be hidden when it returns.
    if (!ticket_.output_complete
        && (!tvk_exists(capture_) || job_extent_of(jobid_, capture_) == job_extent::away))
        return FINALIZE_ERR_NO_CAPTURES;
    if (came_with_copied_home(ticket_))
        return FINALIZE_ERR_OTHER_HOME;
    if (cre_dir(nullptr, job_tmp_path()) != 0 || !log_.open(run_folder_, "create.log", TVK_LOG_TIME))
        return FINALIZE_ERR_OPEN_LOG;
    std::string command_file = command_file_path(run_folder_),
                body_file = gen_path({run_folder_, "finalize-cmd.job-tmp"});
    int result = FINALIZE_OK;
    try {
        check_ticket(marker_, log_);
        if (!ticket_.output_complete && is_complete(command_file)) {
            log_.line("finalize job file check OK");
            log_.line("Ready");
            return FINALIZE_OK;
        }
        const std::unique_ptr<tvk_lock_t> lock = lock_job(capture_, log_);
        if (!ticket_.output_complete && tvk_exists(command_file))
            log_.line("finalize job file check FAILED");
        tvk_unlink(command_file);
        // It would make the new file skip statements.
        if (!remove_position_files(run_folder_))
            log_.fail(FINALIZE_ERR_OPEN_POS, "ERROR: Unable to remove the pos file");
        body_.reset(tvk_fopen(body_file, "w+b"));
        if (!body_)
            log_.fail(FINALIZE_ERR_OPEN_BODY, "ERROR((12): Unable to open ->%s<-", body_file.c_str());
        if (ticket_.only_deletes())
            build_deletion();
        else
            build_outputs();
        log_.line("Ready");
    } catch (const failure &failed) {
        result = failed.code;
        tvk_unlink(command_file);
        log_.line("finalize_create_job_exit: Job stopped");
    }
    tvk_unlink(body_file);
    log_.line("Exit code %d", result);
    return result;
}

// Also for a job whose deletion was interrupted: it has nothing left to make its outputs from.
void builder::build_deletion() {
    write_deletion(false);
    install("/* !!!!!! WARNING !!!!!! do not edit */\nfinalize_job_file_version 1\nhead {\n  delete_only\n"
            + head_entry("capture_path", capture_) + head_entry("image_path", capture_)
            + head_entry("ktl_tmp_dir", KTL_ENV->path_tmp) + "}\n");
    log_.line("Exit delete only");
}

void builder::build_outputs() {
    std::optional<std::string> active_template = ktl_cfg_get_active_template(capture_);
    if (!active_template)
        log_.line("finalize_create_job_file: Warning: no active template");
    active_template_ = active_template.value_or("default");
    job_files_path_ = ktl_cfg_gen_job_files_path(capture_).value_or("");
    if (job_files_path_.empty())
        log_.fail(FINALIZE_ERR_NO_CAPTURES, "ERROR(5):  Create job files path");
    selection_ = select_pages(capture_, ticket_.selection, log_);
    // The list keeps the name that the job began with.
    if (auto job = ktl_cfg_open_read(gen_path({job_files_path_, "job"})))
        job_name_ = ktl_cfg_id_get_str(&job->item, cfg_key::job_name, "");
    if (job_name_.empty())
        job_name_ = selection_.head.job.str();
    for (const std::string &missing :
         file_list_check_files_presence(*selection_.list, capture_, IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW))
        log_.line("%s", missing.c_str());
    load_script();
    check_pages();
    write_head();
    if (!script_.has_formats()
        && (ticket_.delete_job == FINALIZE_THEN_DELETE || !(has_batch_ || trace_ || has_text_files_)))
        log_.fail(FINALIZE_ERR_NO_FORMAT, "ERROR: No output format is switched on");

    put("start", {selection_list_name});
    if (ticket_.del_dst_dir)
        put(statement_line("delete_dst_dir", {image_path_}) + statement_line("create_dir", {image_path_}));
    write_pages();
    if (script_->lost_data_file) // the tools would go on without the metadata
        log_.fail(FINALIZE_ERR_WRITE, "ERROR: Unable to write the metadata of a page");
    if (script_->msg_count)
        log_.fail(FINALIZE_ERR_LIMIT_CHECK, "ERROR(41): Limit check failed");
    if (auto add_ons = trace_ ? ktl_cfg_open_read(gen_path({job_files_path_, "add-ons-list"})) : nullptr)
        if (std::string name = ktl_cfg_id_get_str(&add_ons->item, "TestAddOnsList.AddOnDir", "");
            !name.empty())
            put("copy_dir", {gen_path({KTL_ENV->path_add_ons, name}), trace_->folder()});
    const std::string list_path = removal_list_path(capture_);
    removal_list previous = read_removal_list(capture_);
    check_names();
    list_outputs(previous);
    check_built_jobs(); // first, since what one has delivered is in the way too
    check_outputs();
    if (ticket_.delete_job == FINALIZE_THEN_DELETE)
        write_deletion(true);
    else
        put("finish", {selection_.list->list});

    if (ticket_.delete_previous && tvk_exists(list_path)) {
        if (tvk_access(list_path, R_OK) != 0)
            log_.fail(FINALIZE_ERR_OPEN_REMOVAL_LIST, "ERROR((12): Unable to open ->%s<-", list_path.c_str());
        for (auto *files : {&previous.files, &previous.leftovers})
            std::erase_if(*files, [](const removal_list::file &file) { // another job's by now
                return !file.stamp.empty() && !is_as_delivered(file);
            });
        head_ += previous.statements();
    }
    sync_script_files();
    // First, since a run tells by it what has to be there in the end.
    if (tvk_copy_mem_to_file(outputs_.statements(), list_path, 0) != 0)
        log_.fail(FINALIZE_ERR_WRITE, "ERROR: Unable to write ->%s<-", list_path.c_str());
    mark_replaced_jobs();
    install(head_);
}

bool builder::run(const char *title, cstr function) {
    log_.line("Execute function: %s", title);
    return script_.has(function) && script_.run(function, {.images = int(selection_.pages.size())});
}

// After one that broke off an output would be missing or wrong, and nothing else would tell.
void builder::run_if_defined(const char *title, cstr function) {
    if (!run(title, function) && script_.has(function))
        log_.fail(FINALIZE_ERR_EXECUTE, "ERROR(31): Execute %s", function.c_str());
}

void builder::load_script() {
    const std::string job_index = gen_path({job_files_path_, "job-index"});
    if (!ktl_cfg_search_item(&read_typed(job_index, log_)->item, "finalize_path"))
        log_.fail(FINALIZE_ERR_TYPED_VALUES, "ERROR: The values of the job are lost ->%s<-",
                  job_index.c_str());
    // With its password in it, such a file may belong to another account; the PDF would stay unsigned.
    for (const char *signer : {"portable-signer", "jsign-pdf"})
        if (const std::string file = gen_path({job_files_path_, signer}); tvk_exists(file)) {
            if (tvk_access(file, R_OK) != 0)
                log_.fail(FINALIZE_ERR_SIGNER, "ERROR: Unable to read ->%s<-", file.c_str());
            read_typed(file, log_);
        }
    std::optional<std::string> chosen = ktl_gen_num_script_path(capture_);
    log_.line("%s", chosen ? "use user selected num_script" : "use head num_script");
    std::string file = chosen.value_or(gen_path({capture_, "script", selection_.head.script.str()}));
    auto print = [this](const std::string &text) { tvk_log_print(log_.get(), "%s", text.c_str()); };
    if (!script_.load(file, job_name_, capture_, active_template_, print))
        log_.fail(FINALIZE_ERR_NUM_SCRIPT, "ERROR(18): Unable to init numbering script >%s<", file.c_str());

    img_mng_set_scan_counter_vars(selection_.head, *script_);
    script_->finalize_active = 1;
    script_->stop = interrupt_;
    script_->log = log_.get();
    trace_.emplace(script_, log_, selection_.images);
    script_.set("__finalize__", 1);
    script_.set("__var_finalize_cmd_fp__", body_.get());
    script_.set("images", int(selection_.pages.size()));
    name_get_job_values(*script_, job_index, in_capture("job/job-info"));
    name_set_users(*script_, ticket_.user, ticket_.ktl_user);
    ignore_special_ = script_.number("__finalize_ignore_special__");
    run_if_defined("init script", "init_script");
    script_.set("finalize_flags", ticket_.flags);
    run_if_defined("init finalize", "init_finalize");
    name_note_job_values(*script_);
    has_ocr_ =
        script_.has("__func_check_options__") && script_.run("__func_check_options__")
        && (script_.number("__var_tesseract_check__") || script_.number("__var_tesseract_mpage_check__"));
    if (!script_.number("__var_trace_log_on__"))
        trace_.reset();
    has_text_files_ = script_.number("__var_text_file_on__") && script_.has("__func_text_file__");
    log_.line("trace_log %d, text_file %d", trace_.has_value(), has_text_files_);
}

// Before anything else: the run may begin with removing an earlier delivery, which can be the last copy.
void builder::check_pages() {
    for (const auto &[slot, entry] : selection_.pages) {
        script_.check_stop();
        const std::string id = entry.image.str();
        auto check_image = [&](page_file kind) {
            if (std::string image = page_path(capture_, kind, id); !is_whole_scan(image))
                log_.fail(
                    FINALIZE_ERR_DAMAGED_IMAGE, "ERROR: The image of page %d is missing or damaged: >%s<",
                    int(std::ranges::find(selection_.book, id) - selection_.book.begin()) + 1, image.c_str());
        };
        if (entry.flag & IMG_FLAG_IMAGE)
            check_image(page_file::image);
        if (uses_special(entry))
            check_image(page_file::special);
        if (std::string values = page_path(capture_, page_file::cmd, id); tvk_exists(values))
            read_typed(values, log_);
    }
}

void builder::write_head() {
    head_ = "finalize_job_file_version 1\nhead {\n" + head_entry("job_name", job_name_)
            + head_entry("capture_path", capture_) + format("  images %d\n", int(selection_.book.size()));
    if (std::optional<int> programs = name_sym_get_int(*script_, "__var_active_finalize_programs__"))
        head_ += format("  active_finalize_programs %d\n", *programs);

    if (!run("image path", "__func_image_path__"))
        log_.fail(FINALIZE_ERR_NO_IMAGE_PATH, "ERROR(22): No image path");
    image_path_ = script_.text("image_path");
    if (image_path_.empty())
        log_.fail(FINALIZE_ERR_NO_IMAGE_PATH, "ERROR(23): No finalize path");
    head_ += head_entry("image_path", image_path_);
    log_.line("Image path: >%s<", image_path_.c_str());
    if (trace_) {
        trace_->name_file(image_path_);
        if (finalize_check_finalize_path(capture_, trace_->folder()) != 0)
            log_.fail(FINALIZE_ERR_TRACE_NAME, "ERROR(27): Invalid trace log path >%s<",
                      trace_->folder().c_str());
        head_ += head_entry("index_file", trace_->file());
    }

    text_path_ = image_path_;
    if (!run("text file path", "__func_text_path__")) {
        log_.line("WARNING: No text file path");
    } else if (std::string path = script_.text("__var_text_path__"); !path.empty()) {
        text_path_ = path;
        if (has_text_files_ && finalize_check_finalize_path(capture_, text_path_) != 0)
            log_.fail(FINALIZE_ERR_TEXT_NAME, "ERROR(36): Invalid text path >%s<", text_path_.c_str());
        head_ += head_entry("text_path", path);
    }
    write_ticket();
    check_destination();

    std::string tmp_dir = in_capture("tmp"), status_file = in_capture("tmp/multi-page.stat");
    head_ += head_entry("tmp_dir", tmp_dir) + head_entry("multi_page_status_file", status_file)
             + head_entry("ktl_tmp_dir", KTL_ENV->path_tmp);
    script_.set("__var_capture_tmp_dir__", tmp_dir);
    script_.set("multi_page_status_file", status_file);
    script_.set("capture_path", capture_);
    script_.set("capture_path_tmp", job_tmp_path());

    std::string settings_file = gen_path({job_files_path_, "ktl-finalize"});
    std::shared_ptr<ktl_cfg_t> settings = ktl_cfg_open_read(settings_file);
    if (!settings || settings->error)
        log_.fail(FINALIZE_ERR_OPEN_SETTINGS, "ERROR(10): Unable to open ->%s<-", settings_file.c_str());
    std::string batch_file = ktl_cfg_id_get_str(&settings->item, "Finalize.FinalizeBatch", "");
    has_batch_ = !batch_file.empty();
    if (has_batch_)
        head_ += head_entry("batch_file", batch_file);
    head_ += "}\n";
}

// What the operator has answered holds for the folders that he was shown. A date in their names may have made
// others of them since, and there nothing may be replaced.
void builder::write_ticket() {
    const finalize_shown_t &shown = ticket_.shown;
    const bool images_moved = !shown.images.empty() && shown.images != image_path_,
               texts_moved = shown.texts.empty() ? images_moved : shown.texts != text_path_;
    ticket_.merge_only(images_moved || ticket_.must_be_new(false), texts_moved || ticket_.must_be_new(true));
    if (images_moved) {
        log_.line("INFO: The question was about >%s<. No file is replaced", shown.images.c_str());
        ticket_.del_dst_dir = 0;
    }
    ktl_cfg_id_set_str(&marker_.item, FINALIZE_KEY_IMAGE_PATH, image_path_);
    ktl_cfg_id_set_int(&marker_.item, "FinalizeJob.DelDstDir", ticket_.del_dst_dir);
    ktl_cfg_id_set_int(&marker_.item, "FinalizeJob.Merge", ticket_.merge);
    answers_ = answers(ticket_, image_path_, text_path_, trace_ ? trace_->file() : "");
    // No run of the new command file has begun.
    ktl_cfg_id_set_str(&marker_.item, FINALIZE_KEY_IMAGE_FOLDER, "");
    ktl_cfg_id_set_str(&marker_.item, FINALIZE_KEY_MACHINE, "");
    ktl_cfg_id_set_int(&marker_.item, FINALIZE_KEY_SAFE_POSITION, 0);
    if (ktl_cfg_write(&marker_) != 0)
        log_.fail(FINALIZE_ERR_WRITE, "ERROR: Write finalize job file");
}

// The destination may be emptied and the capture folder deleted: neither must take the other with it.
void builder::check_destination() {
    log_.line("Capture path >%s<", capture_.c_str());
    log_.line("Finalize path >%s<", image_path_.c_str());
    std::string destination = tvk_real_folder(image_path_), capture = tvk_real_folder(capture_);
    if (finalize_check_finalize_path(capture_, image_path_) != 0 || destination.starts_with(capture)
        || capture.starts_with(destination))
        log_.fail(FINALIZE_ERR_IMAGE_PATH, "ERROR(28): Invalid finalize path >%s<", image_path_.c_str());
    if (ticket_.del_dst_dir && finalize_holds_all_books(capture_, image_path_))
        log_.fail(FINALIZE_ERR_IMAGE_PATH, "ERROR: >%s< holds the books of other jobs, and is not emptied",
                  image_path_.c_str());
}

// Along the whole book, whichever of its pages are selected. They would be named by stale values when this
// fails.
void builder::index_pages() {
    script_.set("images", int(selection_.book.size()));
    std::string previous;
    for (int place = 1; const std::string &id : selection_.book) {
        if (!page_index_step(*script_, previous, id, place++)) {
            script_.check_stop();
            if (script_->error)
                log_.fail(FINALIZE_ERR_EXECUTE, "ERROR(31): Execute page index");
            log_.fail(FINALIZE_ERR_WRITE, "ERROR: Unable to write the page index");
        }
        previous = id;
    }
    script_.set("images", int(selection_.pages.size()));
}

void builder::write_pages() {
    if (trace_)
        trace_->start();
    script_.set("page_number", 0);
    script_.set("file_id", "multi-page");
    run_if_defined("generate multi page names", "__func_generate_multi_page_names__");
    index_pages();

    put("multi\n");
    for (int pos = 0; const img_list_page_t &page : selection_.pages) {
        write_page(page, pos++);
        if (stop_test_ && stop_test_(int(selection_.book.size()), pos))
            log_.fail(FINALIZE_STOPPED, "INFO: Stop pressed");
    }
    put("srcid", {"null"});
    if (trace_)
        trace_->end();

    script_.set("page_number", 1000000000);
    name_multi_page_list_sort(script_->multi_page_list);
    run_if_defined("generate multi page prefixe", "__func_generate_multi_page_prefixe__");
    run_if_defined("generate multi page postfixe", "__func_generate_multi_page_postfixe__");
    put("single\n");
    name_multi_page_list_print(body_.get(), script_->multi_page_list);
    check_name(script_->pdftk_mpage.dst, log_);
    if (pdftk_mpage_print(script_->pdftk_mpage, body_.get()) != 0)
        log_.fail(FINALIZE_ERR_IMAGE_PATH, "ERROR(28): Invalid finalize path >%s<",
                  script_->pdftk_mpage.dst.c_str());
}

void builder::write_page(img_list_page_t page, int pos) {
    img_list_entry_t &entry = page.entry;
    put("srcid", {entry.image.str()});
    script_->new_msg = 0;
    describe_page(entry);
    if (entry.flag & IMG_FLAG_IMAGE) {
        write_image(page, pos);
    } else if (!(entry.flag & IMG_FLAG_PLACEHOLDER)) {
        log_.line("finalize_job_process_list: ERROR(37): missing src image >%s<", entry.image.str().c_str());
        log_.fail(FINALIZE_ERR_MISSING_IMAGE,
                  "finalize_job_process_list: ERROR(39): missing src image. Position in job near %d",
                  pos + 1);
    }
    if (script_->new_msg && !(entry.flag & IMG_FLAG_MESSAGE)
        && img_msg_present(capture_, entry.image.str())) {
        entry.flag |= IMG_FLAG_MESSAGE;
        file_list_begin(*selection_.list);
        if (!img_list_set_entry(*selection_.list, page.slot, entry)
            || file_list_commit(*selection_.list) != 0)
            log_.fail(FINALIZE_ERR_WRITE, "ERROR: Unable to write ->%s<-", selection_.list->list.c_str());
    }
}

// Gives the script all that is known of a page.
void builder::describe_page(const img_list_entry_t &entry) {
    const std::string id = entry.image.str();
    name_set_image_src(*script_, id);
    if (name_get_image_info(*script_, id, jobid_) != 0)
        log_.fail(FINALIZE_ERR_READ_INFO, "ERROR(30): Unable to read info file >%s<", id.c_str());
    script_.set("file_id", id);
    page_indexe_read_result(*script_, active_template_, id);
    script_.set("usr_msg_history", tvk_usr_msg_read_history(capture_, id).value_or("no-img-msg-available"));
    script_.set("xml_usr_msg_history",
                tvk_usr_msg_read_history_xml(capture_, id).value_or("  <usr_msg_history></usr_msg_history>"));

    auto path = [&](page_file kind) { return page_path(capture_, kind, id); };
    auto extension = [&](page_file kind) { // a placeholder has no files, and a page need not have a preview
        return tvk_get_img_ext(tvk_exists(path(kind)) ? tvk_read_img_format(path(kind)) : -1);
    };
    const page_file source = uses_special(entry) ? page_file::special : page_file::image;
    script_.set("image_src", path(source));
    script_.set("image_src_org", path(page_file::image));
    if (has_ocr_ && entry.flag & IMG_FLAG_IMAGE)
        make_ocr_copy(id);
    script_.set("preview_src", path(page_file::preview));
    script_.set("thumbnail_src", path(page_file::thumbnail));
    script_.set("info_src", path(page_file::info));
    script_.set("image_ext", extension(source));
    script_.set("image_ext_org", extension(page_file::image));
    script_.set("preview_ext", extension(page_file::preview));
    script_.set("__vr_tmp_path__", gen_path({job_tmp_path(), "recover", id}));
    script_.set("__vr_recover__", int((entry.flag & IMG_FLAG_VIRTUAL_RESCAN) != 0));
    if (!(entry.flag & IMG_FLAG_VIRTUAL_RESCAN))
        return;

    rescan_recovery_t recovery = rescan_recovery(
        entry.image_version ? page_version_path(capture_, page_file::info, id, 0) : path(page_file::info),
        path(source),
        entry.image_version ? page_version_path(capture_, page_file::image, id, 0) : path(page_file::image));
    script_.set("__vr_recover_options__", recovery.options);
    if (recovery.extension.empty())
        return log_.line("finalize_create_vr_recover_options: ERROR, read info file");
    log_.line("sym_vr_recover_options >%s<", recovery.options.c_str());
    if (recovery.extension == "pdf" && !ignore_special_)
        return make_pdf(id);
    if (recovery.extension == "pdf")
        recovery.extension = "tif";
    for (const char *variable : {"image_ext", "image_ext_org"})
        script_.set(variable, recovery.extension);
}

void builder::make_ocr_copy(const std::string &id) {
    const std::string image = page_path(capture_, page_file::image, id),
                      copy = gen_path({job_tmp_path(), "plain", id}) + ".tif";
    const std::optional<ocr_conversion_t> conversion =
        ocr_conversion(image, page_path(capture_, page_file::info, id));
    if (!conversion)
        return;
    put_call(copy, format("convert -define filename:literal=true \"%s[0]\" %s -compress none \"tif:%s\"",
                          image.c_str(), conversion->options.c_str(), copy.c_str()));
    if (conversion->is_reduced) // the searchable PDF shows the page itself
        put_call(copy + ".pdf", format("folpdf -images images -info info -capturepath \"%s\" -tmp-path \"%s\""
                                       " -outfile \"%s.pdf\" \"%s\"",
                                       capture_.c_str(), job_tmp_path().c_str(), copy.c_str(), id.c_str()));
    script_.set("image_src_org", copy);
    if (conversion->dpi)
        script_.set("image_ppi", conversion->dpi); // which the script tells the program
}

// Of a changed page that was scanned as one. The script's converter may not write PDF files: it finds the
// page ready to be copied, and the tools find it as a TIFF file in the coding of the scan.
void builder::make_pdf(const std::string &id) {
    const std::string tiff = script_.text("__vr_tmp_path__"), pdf = gen_path({job_tmp_path(), "special", id});
    auto quoted = [](const std::string &path) { return " \"" + path + "\" "; };
    put_call(tiff, "convert" + quoted(script_.text("image_src")) + script_.text("__vr_recover_options__")
                       + quoted("tif:" + tiff));
    put_call(pdf, "folpdf -tmp-path" + quoted(job_tmp_path()) + "-outfile" + quoted(pdf) + quoted(tiff));
    script_.set("__vr_recover__", 0);
    script_.set("__vr_tmp_path__", pdf + ".old"); // which the script removes
    script_.set("image_src", pdf);
    script_.set("image_ext", "pdf");
}

void builder::write_image(const img_list_page_t &page, int pos) {
    const img_list_entry_t &entry = page.entry;
    const name_page_t about{.pos = pos,
                            .split_page = entry.split_page,
                            .split_count = entry.split_count,
                            .split_group = entry.split_group,
                            .dst = entry.dst.str(),
                            .scan_time = int(entry.scan_time),
                            .images = int(selection_.pages.size()),
                            .version = selection_.list->head.head_version};
    const std::string position = format("position %d\n", images_processed_++);
    put(position);
    log_.line("Execute function: generate_finalize_cmds");
    if (!script_.run("__func_generate_finalize_cmds__", about, NAME_EXEC_PAGE))
        log_.fail(FINALIZE_ERR_EXECUTE, "ERROR(31): Execute generate_finalize_cmds");
    const std::string name = script_.text("image_name");
    if (trace_)
        trace_->add_page(pos, images_processed_ == selection_.scans);
    std::string text_file = has_text_files_ ? text_file_statement(about) : "";
    if (has_batch_) {
        if (!name.empty())
            batch_files_.push_back(gen_path({image_path_, name}));
        const auto &folder = uses_special(entry) ? selection_.head.special_dir : selection_.head.image_dir;
        std::string call = statement_line("finalize_batch", {folder.str(), name});
        put(call.insert(call.size() - 1, format(" %d", page.slot)));
    }
    put(position + text_file);
}

// Empty when the page has no text file.
std::string builder::text_file_statement(const name_page_t &page) {
    log_.line("Execute function: text file");
    if (!script_.run("__func_text_file__", page, NAME_EXEC_PAGE))
        log_.fail(FINALIZE_ERR_EXECUTE, "ERROR(31): Execute __func_text_file__");
    std::string name = script_.text("__var_text_file__");
    if (name.empty())
        return "";
    std::string path = gen_path({text_path_, name});
    if (name.size() + image_path_.size() > 1023)
        log_.fail(FINALIZE_ERR_TEXT_NAME_LENGTH, "ERROR(35): Finalize + Image name to long >%s<>%s<",
                  image_path_.c_str(), name.c_str());
    if (!tvk_is_path_valid('/' + name))
        log_.fail(FINALIZE_ERR_TEXT_NAME, "ERROR(36): Invalid text filename >%s<", path.c_str());
    script_->file_check_list.push_back(path);

    log_.line("Execute function: text entry");
    std::string text = "Missing text entry in numbering script.";
    if (script_.run("__func_text_entry__", page, NAME_EXEC_PAGE))
        text = script_.text("__var_text_entry__");
    else if (script_.has("__func_text_entry__"))
        log_.fail(FINALIZE_ERR_EXECUTE, "ERROR(31): Execute __func_text_entry__");
    std::string lines;
    for (std::size_t start = 0, end; start < text.size(); start = end) {
        end = std::min(text.find('\n', start), text.size() - 1) + 1;
        lines += statement_line(" ", {text.substr(start, end - start)});
    }
    return lines.empty() ? "" : statement_line("text_file", {path}) + lines;
}

void builder::check_names() const {
    const std::string capture = tvk_real_folder(capture_);
    std::string checked_folder;
    std::unordered_set<std::string> names;
    bool clash = false;
    for (const std::string &file : script_->file_check_list) {
        check_name(file, log_);
        std::string folder = tvk_split_path(file).value_or(".");
        if (folder != checked_folder && tvk_real_folder(folder).starts_with(capture))
            log_.fail(FINALIZE_ERR_IMAGE_PATH, "ERROR(28): Invalid finalize path >%s<", file.c_str());
        checked_folder = folder;
        if (!names.insert(fs::path(file).lexically_normal()).second) {
            log_.line("ERROR(44): Dublicate filename: >%s<>%s<", file.c_str(), file.c_str());
            clash = true;
        }
    }
    if (clash)
        log_.fail(FINALIZE_ERR_DOUBLE_NAME, "ERROR(42): Doublette found");
}

void builder::list_outputs(removal_list previous) {
    previous.files.insert(previous.files.end(), previous.leftovers.begin(), previous.leftovers.end());
    std::unordered_map<std::string, std::string> stamps;
    for (const removal_list::file &file : previous.files)
        stamps.emplace(file.path, file.stamp);
    std::unordered_set<std::string> names;
    for (const auto *files :
         {&script_->file_check_list, &batch_files_}) // the script may go on with a page's file
        for (const std::string &file : *files)
            if (names.insert(file).second) {
                const auto known = stamps.extract(file);
                // One that is new will be another file than the last of that name.
                outputs_.files.push_back({file, known && !answers_.must_be_new(file) ? known.mapped() : ""});
            }
    outputs_.folders = {image_path_, text_path_};
    std::ranges::copy(
        finalize_ways_elsewhere(outputs_.files, {image_path_, text_path_, trace_ ? trace_->folder() : ""}),
        std::back_inserter(outputs_.folders));
    std::ranges::copy_if(previous.files, std::back_inserter(outputs_.leftovers),
                         [&](const removal_list::file &file) { return stamps.contains(file.path); });
}

void builder::check_outputs() const {
    bool clash = false;
    for (const removal_list::file &file : outputs_.files)
        if (answers_.must_be_new(file.path) && tvk_exists(file.path)) {
            log_.line("ERROR(45): File >%s< exist", file.path.c_str());
            clash = true;
        }
    if (clash)
        throw failure{FINALIZE_ERR_DOUBLE_NAME};
    answers_.check(outputs_, log_);
    if (ticket_.del_dst_dir)
        answers_.check_folder(log_);
}

// What `look` finds out about another job, whose servers may not answer: then nothing, and they are not asked
// again.
bool builder::ask_about(const finalize_ticket_t &job, std::function<bool()> look) {
    const std::string servers =
        cstr(tvk_split_path(job.capture_path)).str() + '\n' + cstr(tvk_split_path(job.image_path)).str();
    const std::optional<bool> answer = silent_.contains(servers) ? false : ask_aside(std::move(look));
    if (!answer)
        silent_.insert(servers);
    return answer.value_or(false);
}

// One that is paused or was overtaken may be yet to write the same files. One that is not built will look for
// these.
void builder::check_built_jobs() {
    file_ids own;
    for (const removal_list::file &file : outputs_.files)
        own.insert({id_of(file.path), id_of(fs::path(file.path).parent_path())});
    own_files_ = std::make_shared<const file_ids>(std::move(own));
    for (finalize_marker marker : {finalize_marker::job, finalize_marker::paused})
        for (const std::string &jobid : finalize_marked_jobs(marker))
            if (const auto job = finalize_read_ticket(jobid, marker);
                job && jobid != jobid_ && !job->only_deletes()
                && ask_about(*job, [capture = job->capture_path, own = own_files_] {
                       return is_complete(command_file_path(capture)) && delivers_any(capture, *own);
                   }))
                log_.fail(FINALIZE_ERR_EARLIER_JOB, "ERROR: Job %s, which is not finished, writes to >%s<",
                          jobid.c_str(), job->image_path.c_str());
}

// A finalized job whose files this run takes has its book in the captures only. Who deletes finalized jobs
// must not be offered that.
void builder::mark_replaced_jobs() {
    if (ticket_.merge == FINALIZE_MERGE_ALL)
        return;
    const std::string emptied = ticket_.del_dst_dir ? image_path_ : "";
    for (const std::string &jobid : finalize_marked_jobs(finalize_marker::ready))
        if (const auto job = finalize_read_ticket(jobid, finalize_marker::ready);
            job && ask_about(*job, [job, emptied, own = own_files_] {
                return (!emptied.empty() && tvk_lies_in(job->image_path, emptied))
                       || delivers_any(job->capture_path, *own);
            }))
            finalize_mark_modified(jobid);
}

void builder::write_deletion(bool has_list) {
    if (ktl_job_split_job_id(ticket_.ktl_job_file) != jobid_)
        log_.fail(FINALIZE_ERR_READ_TICKET, "ERROR: Job file of another job >%s<",
                  ticket_.ktl_job_file.c_str());
    if (has_list)
        put("abort_lock\n");
    for (cstr folder : {"previews", "thumbnails", "info", "cmd", "tmp", "script", "images", "special"})
        put("delete_dir", {in_capture(folder)});
    if (has_list)
        put("finish", {selection_.list->list});
    put("move_log_files_tmp\n");
    put("delete_dir", {in_capture("log")});
    put("delete_dir", {capture_});
    for (const char *extension : {"ktl-job", "skv-ktl-job"}) // the second is that of older versions
        put("delete_file", {tvk_del_cmp_file_ext(ticket_.ktl_job_file, extension) + '.' + extension});
    put(ticket_.delete_job == FINALIZE_ONLY_DELETE ? "deleted\n" : "finalized_deleted\n");
}

// The pieces of the trace log and the metadata of the pages. A run that resumes after a power cut would find
// them empty, and make its outputs from that without a complaint.
void builder::sync_script_files() {
    unique_fd folder(tvk_open(job_tmp_path(), O_RDONLY));
    if (!folder || ::syncfs(folder.get()) != 0)
        log_.fail(FINALIZE_ERR_WRITE, "ERROR: Unable to write ->%s<-", job_tmp_path().c_str());
}

// The command file appears whole and on disk, or not at all.
void builder::install(const std::string &head) {
    std::string path = command_file_path(run_folder_);
    atomic_file file(path);
    if (!file.stream())
        log_.fail(FINALIZE_ERR_OPEN_CMD_FILE, "ERROR((12.4): Unable to open ->%s<-", path.c_str());
    put("eof");
    std::FILE *body = body_.get();
    if (std::fflush(body) != 0 || std::ferror(body) || !write_all(file.fd(), head)
        || !copy_fd_range(::fileno(body), 0, ::ftello(body), file.fd()) || file.commit())
        log_.fail(FINALIZE_ERR_WRITE, "tvk_copy_file: ERROR, write dst file");
}

} // namespace

} // namespace ktl::finalize

int finalize_create_job_file(cstr jobid, const finalize_stop_test_t &stop_test,
                             const ktl::stop_flag *interrupt) {
    if (jobid.empty())
        return FINALIZE_ERR_NO_JOBID;
    std::shared_ptr<ktl_cfg_t> marker = ktl_cfg_open(finalize_marker_path(jobid, finalize_marker::job), 255);
    if (!marker || marker->error)
        return FINALIZE_ERR_OPEN_TICKET;
    return ktl::finalize::builder(jobid, *marker, stop_test, interrupt).build();
}
