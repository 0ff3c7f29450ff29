// The statements that move, copy, write and delete files.
#include "base/core/host.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "common/copy_dir.h"
#include "finalize/run.h"
#include "job/job_files.h"

#include <algorithm>
#include <fcntl.h>
#include <thread>

namespace ktl::finalize {

namespace {

// How a statement that moves or copies one file speaks in the log.
constexpr struct transfer_kind {
    int id;
    bool copies;
    const char *operation;
    int folder_error, error;
} transfer_kinds[] = {
    {key("copy"), true, "move", 66, 67},        {key("move"), false, "move", 66, 69},
    {key("copy_image"), true, "image", 87, 88}, {key("move_image"), false, "image", 87, 90},
    {key("move_file"), false, "file", 78, 81},  {key("move_file_dst"), false, "file_dst", 72, 75},
};

constexpr struct removal_kind {
    int id;
    const char *operation, *error;
    int result;
    int (*remove)(cstr path);
} removal_kinds[] = {
    {key("delete_dir"), "delete_dir", "ERROR(117): delete dir", FINALIZE_ERR_DELETE_DIR, del_dir},
    {key("delete_empty_dir"), "delete_empty_dir", "ERROR(117): delete empty_dir", FINALIZE_ERR_DELETE_DIR,
     del_dir_empty},
    {key("delete_dst_dir"), "delete_dst_dir", "ERROR(116): delete dst dir", FINALIZE_ERR_DELETE_DIR,
     [](cstr path) { return del_dir_ext(path, DEL_DIR_WARN); }},
    {key("delete_list"), "delete_list", "ERROR(113): unlink list", FINALIZE_ERR_UNLINK, file_list_unlink},
    {key("delete_file"), "delete_file", "ERROR(114): unlink file", FINALIZE_ERR_UNLINK, file_list_unlink},
};

std::string folder_of(const std::string &file) {
    std::string folder = tvk_split_path(file).value_or(".");
    return folder.empty() ? "/" : folder;
}

// For a folder that is missing, the one above it tells.
bool may_write_to(std::string folder) {
    while (!tvk_exists(folder) && folder != "/" && folder != ".")
        folder = folder_of(folder);
    return tvk_access(folder, W_OK) == 0;
}

} // namespace

bool run::make_folder_for(const std::string &file) {
    const std::string folder = folder_of(file);
    if ((folder + '/').starts_with(*head_.image_path + '/') && !may_write_to(folder))
        log_.fail(FINALIZE_ERR_NO_ACCESS, "ERROR: %s may not write to >%s<", user_name().c_str(),
                  folder.c_str());
    delivery_.begin(file, cur_pos_, !srcid_.empty());
    progress_.begin_outputs(cur_pos_, has_cleared_);
    const bool is_made = progress_.make_folder(folder);
    output_folder_.reset(tvk_open(folder, O_PATH | O_DIRECTORY));
    timespec now{};
    ::clock_gettime(CLOCK_REALTIME_COARSE, &now); // which gives the files their times
    output_begun_ = now.tv_sec * std::int64_t(1'000'000'000) + now.tv_nsec;
    return is_made;
}

// What a program has left under that name. On a disk or server that has come back meanwhile stands a page of
// an earlier delivery.
void run::remove_made(const std::string &file) const {
    if (is_still_at(output_folder_.get(), folder_of(file)) || finalize_change_time(file) >= output_begun_)
        tvk_unlink(file);
}

std::string run::source_of(const statement_t &statement) {
    const int id = statement.id;
    const std::string &name = statement.texts[0];
    return id == key("copy_image") || id == key("move_image")
               ? gen_path({capture_path_, name, image_in_slot(statement.number, 84)})
           : id == key("move_file")     ? gen_path({capture_path_, name})
           : id == key("move_file_dst") ? gen_path({head_.image_path, name})
                                        : name;
}

bool run::transfer(const statement_t &statement) {
    const auto kind = std::ranges::find(transfer_kinds, statement.id, &transfer_kind::id);
    if (kind == std::end(transfer_kinds))
        return false;
    std::string src = source_of(statement), dst = statement.texts[1];
    if (kind->id != key("copy") && kind->id != key("move"))
        dst = gen_path({head_.image_path, dst});
    const char *verb = kind->copies ? "copy" : "move";
    log_.line("finalize_exec_%s %s >%s<->%s<", kind->operation, verb, src.c_str(), dst.c_str());

    if (!make_folder_for(dst))
        log_.fail(FINALIZE_ERR_CREATE_DIR, "finalize_exec_%s ERROR(%d): create dir >%s<", kind->operation,
                  kind->folder_error, folder_of(dst).c_str());
    if (skip_output(kind->operation, dst))
        return true;
    struct stat source {};
    bool has_source = tvk_stat(src, source) == 0;
    // By an earlier run, whose position was lost or does not count.
    bool moved_already = !kind->copies && delivery_.resumes() && !has_source && tvk_exists(dst);
    bool done =
        moved_already
        || (has_source && !S_ISDIR(source.st_mode)
            && (kind->copies ? tvk_copy_file(src, dst, COPY_SHARED | COPY_LAZY) : tvk_move_file(src, dst))
                   == 0);
    if (!done)
        log_.fail(kind->copies ? FINALIZE_ERR_COPY : FINALIZE_ERR_MOVE,
                  "finalize_exec_%s ERROR(%d) %s file >%s<->%s<", kind->operation, kind->error, verb,
                  src.c_str(), dst.c_str());
    save_pos();
    log_.line("finalize_exec_%s %s ready >%s<->%s<", kind->operation, verb, src.c_str(), dst.c_str());
    return true;
}

// For additions to the output: the run does not depend on them.
void run::copy_folder(const std::string &src, const std::string &dst) {
    log_.line("finalize_exec_copy_dir >%s<->%s<", src.c_str(), dst.c_str());
    if (!progress_.make_folder(dst) || copy_dir(src, dst, COPY_SHARED, interrupt_) != 0)
        log_.line("finalize_exec_copy_dir WARNING incomplete copy");
    end_if_interrupted();
}

void run::create_dir(const std::string &folder) {
    log_.line("finalize_exec_create_dir >%s<", folder.c_str());
    if (skip_recovered("create_dir", tvk_exists(folder)))
        return;
    if (!progress_.make_folder(folder))
        log_.fail(FINALIZE_ERR_CREATE_DIR, "ERROR(115): create dst dir %s", folder.c_str());
    save_pos();
}

void run::remove(const statement_t &statement) {
    const int keyword = statement.id;
    const auto kind = std::ranges::find(removal_kinds, keyword, &removal_kind::id);
    if (kind == std::end(removal_kinds))
        return;
    std::string path = statement.texts[0];
    if (keyword == key("delete_list") && !path.empty())
        path = gen_path({capture_path_, path});
    log_.line("finalize_exec_%s >%s<", kind->operation, path.c_str());
    // These clear the way for the outputs; repeated, they would take what has been made since.
    bool clears_the_way =
        !deletes_
        && (keyword == key("delete_dst_dir")
            || ((keyword == key("delete_file") || keyword == key("delete_empty_dir")) && !list_));
    bool is_there = tvk_exists(path);
    if (skip_recovered(kind->operation, !is_there) || (clears_the_way && cur_pos_ <= progress_.reached()))
        return;
    if (path.empty())
        log_.line("finalize_exec_%s WARNING no file", kind->operation);
    if (clears_the_way) {
        check_queue();
        if (keyword == key("delete_dst_dir")) {
            delivery_.answered().check_folder(log_);
            delivery_.check_folder(); // that look has taken its time
        }
        has_cleared_ = true;
    }
    if (is_there && keyword == key("delete_dir")) {
        if (!owns_captures_ && tvk_lies_in(path, capture_path_))
            return log_.line("INFO: the folder is not named after the job, and stays");
        progress_.sync();
        // On a network share a folder with an open file cannot be removed.
        if (lock_ && lock_->file.starts_with(path + '/'))
            lock_.reset();
    }
    if (path == ticket_.ktl_job_file && was_found_elsewhere(path, capture_path_))
        return log_.line("INFO: the job has been found elsewhere, and stays in the list");
    if (is_there && kind->remove(path) != 0)
        log_.fail(kind->result, "%s %s", kind->error, path.c_str());
    if (is_there && deletes_) // else it could come back after a power cut, when the job counts as deleted
        progress_.make_folder(folder_of(path));
    save_pos();
}

void run::text_file(const std::string &path, const std::string &text) {
    log_.line("finalize_exec_text_file >%s<", path.c_str());
    if (!tvk_split_path(path) || !tvk_split_file_part(path))
        log_.fail(FINALIZE_ERR_WRITE_TEXT, "ERROR(118): split file >%s<", path.c_str());
    if (!make_folder_for(path))
        log_.fail(FINALIZE_ERR_WRITE_TEXT, "ERROR(119): create dir >%s<", folder_of(path).c_str());
    if (skip_output("text_file", path))
        return;
    if (tvk_copy_mem_to_file(text, path, COPY_LAZY) != 0)
        log_.fail(FINALIZE_ERR_WRITE_TEXT, "ERROR: write text file >%s<", path.c_str());
    save_pos();
}

// How much of the text is in the file already: a run that was killed, or whose disk ran full, may have
// appended all or some of it without saving its position. Else notes where the text is going to stand. The
// notes stay as long as the positions, since after a power cut many statements are done again.
std::size_t run::begin_append(std::string_view text, const std::string &path) {
    struct note {
        std::int64_t position, file_size;
    };
    const std::string notes_path = append_note_path(run_folder_);
    unique_fd notes(tvk_open(notes_path, O_RDWR | O_CREAT, own_file_mode()));
    if (!notes && errno == ENOENT) // the job has deleted its own folder
        return 0;
    std::int64_t end = 0;
    std::optional<note> last;
    for (note found{}; read_all_at(notes.get(), &found, sizeof found, end) == sizeof found;
         end += sizeof found)
        if (found.position == cur_pos_)
            last = found;
    if (last) {
        std::string found(text.size(), '\0');
        unique_fd file(tvk_open(path, O_RDONLY));
        ssize_t length = read_all_at(file.get(), found.data(), found.size(), last->file_size);
        if (length > 0 && text.starts_with(std::string_view(found).substr(0, length)))
            return length;
    }
    struct stat status {};
    last = {cur_pos_, tvk_stat(path, status) == 0 ? status.st_size : 0};
    if (!write_all_at(notes.get(), &*last, sizeof *last, end) || !sync_file(notes.get()))
        log_.fail(FINALIZE_ERR_WRITE_POS, "ERROR(130): write pos file");
    return 0;
}

void run::echo(const std::string &text, const std::string &path, bool append) {
    if (tvk_exists(folder_of(path)))
        make_folder_for(path); // only to note it
    if (skip_recovered("echo"))
        return;
    unique_fd file;
    for (int attempt = 0; !file && attempt <= 10; attempt++) { // a reader on a network share may hold it
        log_.line("finalize_exec_echo open file >%s<%s", path.c_str(), attempt ? "  timeout" : "");
        if (attempt)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        file.reset(tvk_open(path, O_WRONLY | O_CREAT | (append ? O_APPEND : O_TRUNC), 0666));
    }
    if (!file)
        log_.fail(FINALIZE_ERR_OPEN_FILE, "finalize_exec_start: ERROR(122) open file >%s<", path.c_str());
    std::string_view missing = std::string_view(text).substr(append ? begin_append(text, path) : 0);
    if (!write_all(file.get(), missing) || ::close(file.release()) != 0)
        log_.fail(FINALIZE_ERR_WRITE, "finalize_exec_echo: ERROR write file >%s<", path.c_str());
    save_pos();
}

} // namespace ktl::finalize
