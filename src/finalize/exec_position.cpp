// How far a run has come, and what becomes of the step at hand when it is broken off.
#include "base/core/host.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "finalize/queue_owner.h"
#include "finalize/run.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>

namespace ktl::finalize {

namespace {

// So much work is done again at most after a power cut, beside that of one statement.
constexpr std::chrono::minutes between_syncs{5};

// ".NAME.old" beside the file. Of a name that is too long the end stays, in which the pages of a book differ.
std::string aside_path(const std::string &file) {
    constexpr std::size_t longest = NAME_MAX - std::string_view("..old").size();
    const std::size_t start = file.rfind('/') + 1; // npos + 1 is 0
    std::string name = file.substr(start);
    while (name.size() > longest || (name[0] & 0xc0) == 0x80) // the rest of a letter
        name.erase(0, 1);
    return file.substr(0, start) + '.' + name + ".old";
}

} // namespace

void run::read_pos() {
    unique_fd file(tvk_open(position_file_path(place_), O_RDONLY));
    std::int32_t position = -1;
    if (!file)
        log_.line("finalize_exec_read_pos: no pos file");
    else if (read_all(file.get(), &position, sizeof position) != sizeof position)
        log_.line("ERROR(131): read pos file");
    else if (position != -1)
        log_.line("crash pos %d", position);
    noted_pos_ = position;
    next_sync_ = std::chrono::steady_clock::now() + between_syncs;
    const int safe = ticket_.safe_position ? ticket_.safe_position : -1;
    reached_pos_ = std::max(position, safe);
    const std::string machine = boot_id();
    done_pos_ = position >= 0 && !machine.empty() && machine == ticket_.machine ? position : safe;
    owns_all_ = resumes_ && !ticket_.machine.empty();
    if (done_pos_ < reached_pos_)
        log_.line("Another start or machine: all outputs behind %d are made again", done_pos_);
    if (done_pos_ >= 0)
        find_taken_files();
}

// Steps on the way, which later statements have moved or deleted: those need not be made again.
void run::find_taken_files() {
    const job_log no_log;
    command_reader reader(command_file_path(place_), no_log);
    reader.read_head();
    for (statement_t done; (done = reader.next()).id != KEY_EOF && done.position <= done_pos_;)
        for (int takes : {KEY_MOVE, KEY_MOVE_FILE, KEY_MOVE_FILE_DST, KEY_DELETE_FILE})
            if (done.id == takes)
                taken_[source_of(done)] = done.position;
}

void run::note_pos(int position) {
    if (position == noted_pos_)
        return;
    unique_fd file(tvk_open(position_file_path(place_), O_RDWR | O_CREAT, own_file_mode()));
    if (!file && errno == ENOENT) // the job has deleted its own folder
        return;
    if (!file)
        log_.fail(FINALIZE_ERR_OPEN_POS, "ERROR(129): open pos file (write)");
    const std::int32_t value = position;
    if (!write_all(file.get(), &value, sizeof value))
        log_.fail(FINALIZE_ERR_WRITE_POS, "ERROR(130): write pos file");
    noted_pos_ = position;
}

// After each statement that is done. Where one has failed before it, the next run tries that and all behind
// it.
void run::save_pos() {
    if (recovered() || (!in_step() && errors_ == 0)) {
        check_destination(); // an outside program may have made the folder anew
        note_pos(std::max(cur_pos_, writes_ ? done_pos_ : reached_pos_));
        if (std::chrono::steady_clock::now() > next_sync_)
            make_safe();
    }
    if (in_step())
        return;
    const bool may_go = scripts_run();
    for (const std::string &file : step_) {
        tvk_unlink(aside_path(file)); // also that of another job, which would come back later
        const auto made = outputs_.find(file);
        if (struct stat status{}; made != outputs_.end() && tvk_stat(file, status) == 0) {
            made->second.is_there |= !may_go;
            made->second.is_filled = status.st_size > 0;
        }
    }
    step_.clear();
    aside_.clear();
}

// What is done up to here outlasts a power cut, and the ticket says so.
void run::make_safe() {
    sync_written();
    next_sync_ = std::chrono::steady_clock::now() + between_syncs;
    const int position = std::min(noted_pos_, cur_pos_ - 1);
    if (position > ticket_.safe_position && finalize_queue_is_own() && !note_safe_pos(position))
        log_.line("WARNING: write finalize job file");
}

// Whoever resumes then knows what the run has made, on any machine.
void run::end_in_order() {
    make_safe();
    if (writes_ && noted_pos_ == ticket_.safe_position && !note_in_ticket([](ktl_cfg_handle_t ticket) {
            return ktl_cfg_id_set_str(ticket, FINALIZE_KEY_MACHINE, "");
        }))
        log_.line("WARNING: write finalize job file");
}

bool run::note_safe_pos(int position) {
    const bool is_noted = note_in_ticket([&](ktl_cfg_handle_t ticket) {
        return ktl_cfg_id_set_int(ticket, FINALIZE_KEY_SAFE_POSITION, position);
    });
    if (is_noted)
        ticket_.safe_position = position;
    return is_noted;
}

// What cleared the way must never be done again from here on, and the position counts for this machine.
void run::begin_outputs() {
    if (std::exchange(writes_, true))
        return;
    const std::string machine = boot_id();
    if (!has_cleared_ && !machine.empty() && machine == ticket_.machine)
        return;
    if (has_cleared_)
        sync_written();
    ticket_.machine = machine;
    ticket_.safe_position = std::max(done_pos_, cur_pos_ - 1);
    note_pos(ticket_.safe_position); // first, since it would count for work of another machine
    if (!note_in_ticket([&](ktl_cfg_handle_t ticket) {
            return ktl_cfg_id_set_str(ticket, FINALIZE_KEY_IMAGE_FOLDER, ticket_.image_folder)
                   + ktl_cfg_id_set_str(ticket, FINALIZE_KEY_MACHINE, machine)
                   + ktl_cfg_id_set_int(ticket, FINALIZE_KEY_SAFE_POSITION, ticket_.safe_position);
        }))
        log_.fail(FINALIZE_ERR_OPEN_TICKET, "ERROR: write finalize job file");
}

// True when an earlier run completed the statement and what it did `is_done` still.
bool run::skip_recovered(const char *operation, bool is_done) {
    if (!recovered() || !is_done)
        return false;
    log_.line("RECOVERY finalize_exec_%s o=%d:n%d", operation, done_pos_, cur_pos_);
    if (!in_step())
        step_.clear();
    return true;
}

// The same for one that makes a file. If that has gone, the positions step back until it is made again: after
// a kill half of it must not be taken for the whole.
bool run::skip_output(const char *operation, const std::string &file) {
    // A batch script may have carried it off.
    const bool is_made = tvk_exists(file)
                         || (!cstr(head_.batch_file).empty() && final_outputs_.contains(file))
                         || (taken_.contains(file) && taken_[file] > cur_pos_);
    if (recovered() && !is_made)
        step_back(cur_pos_);
    if (!skip_recovered(operation, is_made))
        return false;
    tvk_unlink(aside_path(file)); // the run was killed before it could
    return true;
}

// The statement there, and all behind it, has to be done again.
void run::step_back(int position) {
    note_pos(position - 1);
    if (ticket_.safe_position >= position && !note_safe_pos(position - 1))
        log_.fail(FINALIZE_ERR_OPEN_TICKET, "ERROR: write finalize job file");
}

// Before an outside program makes a file. It may destroy the one that stands there, and then fail.
void run::set_aside(const std::string &file) {
    check_queue();
    if (final_outputs_.contains(file) && answers_.must_be_new(file)) { // half of one that was its own
        tvk_unlink(file);
        return;
    }
    struct stat status {};
    const std::string place = aside_path(file);
    // One that waits there already is what a killed run has put there: in its place stands half a file.
    if (::lstat(place.c_str(), &status) != 0) {
        if (::lstat(file.c_str(), &status) != 0 || S_ISDIR(status.st_mode))
            return;
        if (tvk_rename(file, place) != 0)
            log_.fail(FINALIZE_ERR_MOVE, "ERROR: move file >%s<->%s<", file.c_str(), place.c_str());
    }
    aside_.push_back(file);
}

void run::put_back(const std::string &file) {
    outputs_.erase(file); // what stands there is not this run's
    step_.erase(file);
    if (std::erase(aside_, file) && tvk_rename(aside_path(file), file) != 0)
        log_.line("WARNING: move file back >%s<", file.c_str());
}

} // namespace ktl::finalize

void finalize_put_back(cstr capture_path) {
    for (const auto &file : ktl::finalize::read_removal_list(capture_path).files)
        if (const std::string place = ktl::finalize::aside_path(file.path);
            tvk_exists(place) && tvk_rename(place, file.path) != 0)
            LogPrint(1, "finalize_put_back: ERROR move back >%s<\n", file.path.c_str());
}
