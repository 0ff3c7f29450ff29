/*
 * Makes folders level by level, lists their entries and finds where a folder lies once links are
 * followed. cre_dir() cuts a path into a start that is taken as given and steps that make_level()
 * makes and tests in turn; the first failure ends the walk, and levels made before it stay.
 * make_shared_folder() builds on that and gives the new levels another group. tvk_lies_in()
 * compares what tvk_real_folder() yields. Nothing is kept between calls except the time in a
 * folder_watch.
 */
#include "base/files/dir.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <string_view>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Results of cre_dir(). 1 to 3 come from the text of the path, before anything is made; 8 and 10
// come from a single level, when those above it may already be new.
enum : int {
    CRE_DIR_NO_SERVER = 1,
    CRE_DIR_NO_SERVER_END = 2,
    CRE_DIR_NO_SHARE = 3,
    CRE_DIR_FAILED = 8,
    CRE_DIR_NO_WRITE_ACCESS = 10
};

// A path that starts with two separators names a server and a share, which only exist together.
int check_network_path(std::string_view path) {
    // In "//srv/share" this finds 5, the end of the server. In "///x" it finds 2, so the server
    // has no name.
    std::size_t server_end = path.find_first_of(ktl::path_separators, 2);
    if (path.size() == 2 || server_end == 2)
        return CRE_DIR_NO_SERVER;
    if (server_end == std::string_view::npos)
        return CRE_DIR_NO_SERVER_END;
    if (server_end + 1 == path.size() || ktl::is_path_separator(path[server_end + 1]))
        return CRE_DIR_NO_SHARE;
    return 0;
}

// Makes one folder below `parent`, which is there; no parent is the place where the path starts.
int make_level(const std::string &parent, const std::string &level) {
    LogPrint(1, "cre_dir dir buf >%s< check existence\n", level.c_str());
    if (tvk_exists(level)) {
        // Missing rights on a folder that exists are logged but are no error; they matter when a
        // level below it has to be made.
        if (tvk_access(level, W_OK) != 0)
            LogPrint(1, "cre_dir dir     ->%s<- INFO 10 no write access\n", level.c_str());
        if (tvk_access(level, R_OK) != 0)
            LogPrint(1, "cre_dir dir     ->%s<- INFO 11 no read  access\n", level.c_str());
    } else if (!parent.empty() && tvk_access(parent, W_OK) != 0) {
        LogPrint(1, "cre_dir dir     ->%s<- ERROR 9.%d no write access\n", parent.c_str(),
                 ktl::is_path_separator(parent.back()) ? 1 : 2);
        return CRE_DIR_NO_WRITE_ACCESS;
    } else {
        // May fail because another program was faster. What counts is that the folder is there.
        tvk_mkdir(level, 0774);
    }
    struct stat status {};
    // Follows links, so a link to a folder passes, while a plain file of that name ends here.
    if (tvk_stat(level, status) != 0 || !S_ISDIR(status.st_mode)) {
        LogPrint(1, "cre_dir dir: ERROR 8 (UNIX)\n");
        return CRE_DIR_FAILED;
    }
    return 0;
}

} // namespace

int cre_dir(cstr base, cstr path) {
    if (path.empty()) {
        LogPrint(1, "cre_dir dir: dir null %s\n", path.none() ? "ptr" : "len");
        return 0;
    }
    std::string_view rest = path.view();
    std::string level;
    std::string parent;
    if (!base.empty()) {
        LogPrint(1, "cre_dir dir: dir >%s<:>%s<\n", base.c_str(), path.c_str());
        // The base is not made here. As the first parent it must be writable if the first step is
        // missing, so a missing base ends in CRE_DIR_NO_WRITE_ACCESS.
        level = base.str();
        if (!ktl::is_path_separator(level.back()))
            level += '/';
        parent = level;
        LogPrint(1, "cre_dir dir: wd  >%s<\n", level.c_str());
    } else {
        LogPrint(1, "cre_dir dir: dir >%s<\n", path.c_str());
        std::size_t start = ktl::is_path_separator(rest[0]) ? 1 : 0;
        if (rest.size() > 1 && ktl::is_path_separator(rest[0]) && ktl::is_path_separator(rest[1])) {
            if (int error = check_network_path(rest)) {
                LogPrint(1, "cre_dir dir: ERROR %d >%s<\n", error, path.c_str());
                return error;
            }
            // For "//srv/share/a" the start is "//srv/" and "share" becomes the first step: a
            // server cannot be made or tested like a folder.
            start = rest.find_first_of(ktl::path_separators, 2) + 1;
        } else if (rest.size() > 1 && rest[1] == ':'
                   && (rest.size() == 2 || ktl::is_path_separator(rest[2]))) {
            // "C:/a" starts with "C:/" and "C:" with itself, hence the minimum. "C:a" does not
            // come here and is taken as a relative name.
            start = std::min<std::size_t>(rest.size(), 3);
        }
        level = rest.substr(0, start);
        rest.remove_prefix(start);
    }

    // Backslashes at the end go too, or they would become part of the last folder's name.
    rest = rest.substr(0, rest.find_last_not_of(ktl::path_separators) + 1); // npos + 1 is 0
    while (!rest.empty()) {
        // Only "/" divides: the caller hands this path to the system, where a backslash is part of a name.
        std::string_view step = rest.substr(0, rest.find('/', rest.find_first_not_of('/')));
        // A step carries the slashes before it: "a/b//c" is walked as "a", "/b" and "//c".
        level += step;
        rest.remove_prefix(step.size());
        if (int error = make_level(parent, level))
            return error;
        parent = level;
    }
    LogPrint(1, "cre_dir dir: exit OK\n");
    return 0;
}

std::optional<std::vector<std::string>> dir_list(cstr dir, cstr suffix) {
    std::vector<std::string> names;
    std::error_code error;
    fs::directory_iterator entry(dir.c_str(), error), end;
    for (; !error && entry != end; entry.increment(error)) {
        std::string name = entry->path().filename().string();
        if (name.ends_with(suffix.view()))
            names.push_back(std::move(name));
    }
    // A failed increment also makes the iterator the end, so the error has to be tested after the
    // loop. Names found until then are dropped, not returned as a full list.
    if (error) {
        LogPrint(1, "dir_list entry  exit(1) %d ->%s<-\n", error.value(), dir.c_str());
        return std::nullopt;
    }
    return names;
}

std::optional<std::vector<std::string>> dir_list_stored(cstr dir, cstr suffix) {
    std::optional<std::vector<std::string>> names = dir_list(dir, suffix);
    if (names)
        std::erase_if(*names, tvk_is_lock_or_temp_file);
    return names;
}

bool tvk_is_lock_or_temp_file(cstr name) {
    std::string_view text = name.view();
    return text.ends_with("-lock") || text.ends_with("-lock-ctrl")
           || (text.starts_with('.') && text.ends_with(".tmp"));
}

// The first entry decides, and a folder counts as one. A folder that cannot be read gives 0 like
// an empty one.
int if_files_in_dir(cstr dir) {
    std::error_code error;
    fs::directory_iterator entry(dir.c_str(), error);
    if (error)
        LogPrint(1, "if_files_in_dir exit(1) %d ->%s<-\n", error.value(), dir.c_str());
    return !error && entry != fs::directory_iterator();
}

std::string tvk_real_folder(cstr path) {
    std::error_code error;
    fs::path real = fs::weakly_canonical(fs::absolute(tvk_path_to_unix(path), error), error);
    // Joining with "" adds the final "/" unless it is there. It keeps "/data2/" from seeming to
    // lie in "/data/". On an error the path is returned as given, not resolved.
    return ((error ? fs::path(path.str()) : real) / "").string();
}

bool tvk_lies_in(cstr folder, cstr outer) {
    const std::string inner = tvk_real_folder(folder), outer_folder = tvk_real_folder(outer);
    if (inner.starts_with(outer_folder))
        return true;
    // The final "/" makes the first parent_path() the folder itself. Levels that do not exist
    // match nothing, and the walk goes on to those that do. The root is not compared, as the text
    // test above has dealt with it.
    for (fs::path above = fs::path(inner).parent_path(); above != above.parent_path();
         above = above.parent_path())
        if (tvk_same_file(above.string(), outer_folder))
            return true;
    return false;
}

int ktl::make_shared_folder(cstr folder) {
    std::vector<std::string> made;
    fs::path above = folder.str();
    // Has to run before cre_dir(), after which new and old levels look the same. With "/srv"
    // there, "/srv/q/in" notes "/srv/q/in" and "/srv/q" and leaves `above` at "/srv".
    for (; above.has_relative_path() && !tvk_exists(above.string()); above = above.parent_path())
        made.push_back(above.string());
    if (int error = cre_dir(nullptr, folder))
        return error;
    if (struct stat status{}; tvk_stat(above.string(), status) == 0)
        for (const std::string &level : made)
            if (::chown(level.c_str(), uid_t(-1), status.st_gid) != 0)
                LogPrint(1, "make_shared_folder: INFO >%s< keeps the account's own group\n", level.c_str());
    return 0;
}

bool ktl::folder_watch::changed(cstr folder) {
    std::error_code missing;
    auto time = fs::last_write_time(folder.c_str(), missing);
    bool same = time == seen_;
    // File systems round their times: a further change may yet get the same one.
    bool settled = missing || fs::file_time_type::clock::now() - time > std::chrono::seconds(2);
    // A time less than about two seconds old is not kept, so the next call reports a change again.
    // For a change at second 10, calls at 11 and 13 give true and one at 14 gives false. A missing
    // folder has a fixed time and is reported once.
    seen_ = settled ? std::optional(time) : std::nullopt;
    return !same;
}
