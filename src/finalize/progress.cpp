/*
 * Keeps two records of a run: the position file, which save updates as statements complete, and
 * the safe position in the ticket, which save raises only after a flush to disk. read has to come
 * first, since it derives done_ and reached_ from both. begin_outputs then ties the ticket to this
 * start of the machine, and step_back lowers whatever claims too much. The flush covers the file
 * systems of folders that went through make_folder.
 */
#include "finalize/progress.h"

#include "base/core/host.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "finalize/command_file.h"
#include "finalize/queue_owner.h"
#include "finalize/status.h"

#include <algorithm>
#include <cstring>
#include <fcntl.h>

namespace ktl::finalize {

namespace {

// So much work is done again at most after a power cut, beside that of one statement.
constexpr std::chrono::minutes between_syncs{5};

} // namespace

void progress::read() {
    unique_fd file(tvk_open(position_file_path(run_folder_), O_RDONLY));
    std::int32_t position = -1;
    if (!file)
        log_.line("finalize_exec_read_pos: no pos file");
    else if (read_all(file.get(), &position, sizeof position) != sizeof position)
        log_.line("ERROR(131): read pos file");
    else if (position != -1)
        log_.line("crash pos %d", position);
    noted_ = position;
    next_sync_ = std::chrono::steady_clock::now() + between_syncs;
    // A safe position of 0 counts as none.
    const int safe = ticket_.safe_position ? ticket_.safe_position : -1;
    reached_ = std::max(position, safe);
    const std::string machine = boot_id();
    // With 40 in the position file and a safe position of 25, the same start of the machine gives
    // 40 for both values. After a restart reached_ is still 40, but done_ is 25. An unknown boot
    // id counts as a restart.
    done_ = position >= 0 && !machine.empty() && machine == ticket_.machine ? position : safe;
    if (done_ < reached_)
        log_.line("Another start or machine: all outputs behind %d are made again", done_);
}

void progress::write(int position) {
    if (position == noted_)
        return;
    // Without O_TRUNC the old position stays readable until the new one overwrites it in place.
    unique_fd file(tvk_open(position_file_path(run_folder_), O_RDWR | O_CREAT, own_file_mode()));
    if (!file && errno == ENOENT) // the job has deleted its own folder
        return;
    if (!file)
        log_.fail(FINALIZE_ERR_OPEN_POS, "ERROR(129): open pos file (write)");
    const std::int32_t value = position;
    if (!write_all(file.get(), &value, sizeof value))
        log_.fail(FINALIZE_ERR_WRITE_POS, "ERROR(130): write pos file");
    noted_ = position;
}

void progress::save(int position) {
    // Until outputs begin, passing over early statements must not lower the file: with reached_ 40
    // and done_ 25, save(10) writes 40. Afterwards done_ is the floor, so save(26) writes 26.
    write(std::max(position, writes_ ? done_ : reached_));
    if (std::chrono::steady_clock::now() > next_sync_)
        make_safe(position);
}

// What is done before that statement outlasts a power cut, and the ticket says so.
void progress::make_safe(int position) {
    sync();
    next_sync_ = std::chrono::steady_clock::now() + between_syncs;
    // Taken after the flush, so that the ticket does not promise work that is still in memory. The
    // statement at position itself is left out.
    const int safe = std::min(noted_, position - 1);
    if (safe > ticket_.safe_position && finalize_queue_is_own()
        && try_to_note({{FINALIZE_KEY_SAFE_POSITION, safe}}))
        ticket_.safe_position = safe;
}

void progress::end_in_order(int position) {
    make_safe(position);
    // When the position file claims no more than the safe position, the boot id is not needed.
    // With it cleared, read goes by the safe position on any machine.
    if (writes_ && noted_ == ticket_.safe_position)
        try_to_note({{FINALIZE_KEY_MACHINE, ""}});
}

void progress::begin_outputs(int position, bool has_cleared) {
    if (std::exchange(writes_, true))
        return;
    const std::string machine = boot_id();
    if (!has_cleared && !machine.empty() && machine == ticket_.machine)
        return;
    if (has_cleared)
        sync();
    ticket_.machine = machine;
    // With done_ at 25, a start of outputs at 30 gives 29, and one at 20 gives 25.
    ticket_.safe_position = std::max(done_, position - 1);
    write(ticket_.safe_position); // first, since it would count for work of another machine
    note({{FINALIZE_KEY_IMAGE_FOLDER, ticket_.image_folder},
          {FINALIZE_KEY_MACHINE, machine},
          {FINALIZE_KEY_SAFE_POSITION, ticket_.safe_position}});
}

void progress::step_back(int position) {
    write(position - 1);
    // Stepping back to 12 leaves 11 in the position file. A safe position of 20 also drops to 11,
    // while one of 8 stays.
    if (ticket_.safe_position < position)
        return;
    note({{FINALIZE_KEY_SAFE_POSITION, position - 1}});
    ticket_.safe_position = position - 1;
}

bool progress::make_folder(const std::string &folder) {
    struct stat status {};
    if (tvk_stat(folder, status) != 0 && (make_shared_folder(folder) != 0 || tvk_stat(folder, status) != 0))
        return false;
    // One open folder for each device is enough, since syncfs flushes the whole file system.
    if (!unsynced_.contains(status.st_dev))
        unsynced_.emplace(status.st_dev, tvk_open(folder, O_RDONLY));
    return S_ISDIR(status.st_mode);
}

void progress::sync() {
    for (const auto &[device, folder] : unsynced_)
        if (!folder) // a drop box, which can be written but not opened
            ::sync();
        else if (::syncfs(folder.get()) != 0)
            log_.fail(FINALIZE_ERR_WRITE, "ERROR: write to disk: %s", std::strerror(errno));
    unsynced_.clear();
}

void progress::note(finalize_notes_t notes) const {
    if (!finalize_note_in_ticket(jobid_, notes))
        log_.fail(FINALIZE_ERR_OPEN_TICKET, "ERROR: write finalize job file");
}

bool progress::try_to_note(finalize_notes_t notes) const {
    const bool is_noted = finalize_note_in_ticket(jobid_, notes);
    if (!is_noted)
        log_.line("WARNING: write finalize job file");
    return is_noted;
}

} // namespace ktl::finalize
