// List files as a whole: making, opening, copying, moving and removing them.
#include "base/list-file/file_list_parts.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"

#include <cerrno>
#include <climits>
#include <ctime>
#include <fcntl.h>

using namespace ktl::list_file;

namespace {

bool both_named(cstr from, cstr to, const char *operation) {
    if (from.empty())
        LogPrint(1, "%s ERROR: no old name\n", operation);
    else if (to.empty())
        LogPrint(1, "%s ERROR: no new name\n", operation);
    return !from.empty() && !to.empty();
}

// A list can do without one.
bool lost_trace(const file_list_t &list) {
    // Relies on errno as the check just left it. A trace that is there but cannot be looked at
    // does not count as lost, so the callers still try to copy or move it and report the failure.
    return !tvk_exists(list.trace) && errno == ENOENT;
}

// A log at the target would be taken for that of the list which comes to lie there. Its own list may still be
// needed when the copy fails.
void settle_target(const file_list_t &to) {
    // The lock is held until this returns. A finished commit has already removed its log, so the
    // unlink is left for a place without a list that can be opened, and for a commit that cannot
    // be finished.
    locked_list old(to.list);
    if (!old || old.finish_commit() == leftover::stuck)
        tvk_unlink(to.log);
}

} // namespace

file_list_t::file_list_t(cstr name)
    : list(name.str()), log(list + "-log"), trace(list + "-trace"), pos_array(512) {}

std::unique_ptr<file_list_t> file_list_create(cstr name, int head_data_size, int data_size) {
    auto list = std::make_unique<file_list_t>(name);
    // Summed in 64 bits, as two large sizes would overflow 32. With 100 bytes of head data and
    // 1000 of data the first slot ends at 48 + 100 + 24 + 1000 = 1172, and entry_start becomes
    // 148.
    std::int64_t first_end = std::int64_t(sizeof(file_list_head_t)) + head_data_size
                             + std::int64_t(sizeof(file_list_entry_t)) + data_size;
    if (name.empty() || head_data_size < 0 || data_size < 0 || first_end > INT32_MAX) {
        LogPrint(1, "file_list_create: ERROR: create file list\n");
        return nullptr;
    }
    list->head.head_data_size = head_data_size;
    list->head.entry_start += head_data_size;
    list->head.data_size = data_size;
    file_list_unlink(name);
    // The descriptor is closed again at once. A commit opens the trace without creating it, so the
    // file has to be there before the first one.
    if (!ktl::unique_fd(tvk_open(list->trace, O_RDWR | O_CREAT | O_TRUNC, ktl::own_file_mode()))) {
        LogPrint(1, "file_list_create: ERROR: create file list trace file\n");
        return nullptr;
    }
    // Whoever finds the list, also after a kill, finds it with a head and a trace.
    atomic_file file(name, ktl::own_file_mode());
    bool created =
        file.stream() && std::fwrite(&list->head, sizeof list->head, 1, file.stream()) == 1 && !file.commit();
    if (created) {
        // The head is already in the file; this writes it again so that the trace begins with it.
        // Without that record the trace alone could not rebuild the list.
        file_list_begin(*list);
        write_head(*list);
        created = file_list_commit(*list) == 0;
    }
    if (!created) {
        LogPrint(1, "file_list_create: ERROR: create file list\n");
        file_list_unlink(name);
        return nullptr;
    }
    return list;
}

std::unique_ptr<file_list_t> file_list_open(cstr name) {
    locked_list file(name);
    if (!file) {
        LogPrint(1, "file_list_open: ERROR: open file list\n");
        return nullptr;
    }
    // Done under the lock and before the head is read, as the log may hold a newer head than the
    // file.
    if (file.finish_commit() == leftover::stuck)
        return nullptr;
    auto list = std::make_unique<file_list_t>(name);
    // Proves that the head can be read, then closes the file when it goes out of scope. The object
    // lives on the heap, so the reference kept here stays good while the pointer is moved out.
    opened readable(*list, __func__, "file list");
    return readable ? std::move(list) : nullptr;
}

int file_list_copy(cstr from, cstr to) {
    if (!both_named(from, to, __func__))
        return 1;
    // With equal names the steps below would remove the source's own trace.
    if (tvk_same_file(from, to))
        return 0;
    file_list_t source(from), target(to);
    // The target's lock is released before the source's is taken. Two copies in opposite
    // directions therefore never wait for each other.
    settle_target(target);
    locked_list file(from);
    if ((file && file.finish_commit() == leftover::stuck)
        || tvk_copy_file(source.list, target.list, 0) != 0) {
        LogPrint(1, "file_list_copy ERROR: copy(1)(%s, %s)\n", source.list.c_str(), target.list.c_str());
        return 1;
    }
    tvk_unlink(target.trace); // it told of the list that was here before
    // The source stays locked up to here, so no other commit falls between the two copies. If the
    // trace cannot be copied, the new list goes too.
    if (!lost_trace(source) && tvk_copy_file(source.trace, target.trace, 0) != 0) {
        LogPrint(1, "file_list_copy ERROR: copy(2)(%s, %s)\n", source.trace.c_str(), target.trace.c_str());
        tvk_unlink(target.list);
        return 1;
    }
    return 0;
}

int file_list_rename(cstr from, cstr to) {
    if (!both_named(from, to, __func__))
        return 1;
    if (tvk_same_file(from, to))
        return 0;
    file_list_t source(from), target(to);
    settle_target(target);
    locked_list file(from);
    if ((file && file.finish_commit() == leftover::stuck) || tvk_rename(source.list, target.list) != 0) {
        LogPrint(1, "file_list_rename ERROR: rename(1)(%s, %s)\n", source.list.c_str(), target.list.c_str());
        return 1;
    }
    // Without a trace of its own the moved list must not inherit the target's old one: later
    // commits would be appended to the history of another list.
    if ((lost_trace(source) ? tvk_unlink(target.trace) : tvk_rename(source.trace, target.trace)) != 0) {
        LogPrint(1, "file_list_rename ERROR: rename(2)(%s, %s)\n", source.trace.c_str(),
                 target.trace.c_str());
        if (tvk_rename(target.list, source.list) != 0)
            LogPrint(1, "file_list_rename ERROR: the list stays at %s\n", target.list.c_str());
        return 1;
    }
    return 0;
}

int file_list_backup(cstr name, bool copy) {
    // Empty at first, so that the loop makes at least one name. If the one ending in 12-00-05-bak
    // is taken, 12-00-06-bak is tried next, and the name may run ahead of the clock.
    std::string backup;
    // Two backups in one second: the first must not be replaced.
    for (std::time_t time = std::time(nullptr); backup.empty() || file_list_exist(backup); time++)
        backup = ktl::format("%s-%s-bak", name.c_str(), sprintf_date("%Y-%m-%d-%H-%M-%S", time).c_str());
    return copy ? file_list_copy(name, backup) : file_list_rename(name, backup);
}

int file_list_unlink(cstr name) {
    file_list_t files(name);
    // The log last: without its list it does no harm.
    bool failed = tvk_unlink(files.list) != 0;
    // The results are joined with |= and not ||, so that a failure does not keep the remaining
    // files from being removed.
    failed |= tvk_unlink(files.trace) != 0;
    failed |= tvk_unlink(files.log) != 0;
    return failed ? 1 : 0;
}

int file_list_exist(cstr name) {
    struct stat st {};
    return tvk_stat(name, st) == 0 && S_ISREG(st.st_mode) ? 1 : 0;
}

int file_list_read_write(cstr name) {
    struct stat st {};
    return tvk_stat(name, st) == 0 && (st.st_mode & 0600) ? 1 : 0;
}
