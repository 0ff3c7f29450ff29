/*
 * Reads and changes the users kept under "UserList" in a configuration file, and hashes and checks
 * their passwords. The login takes its users from user_file_enabled, which answers a failed
 * reading with an empty list. Edits go through user_file_change, which compares the record once
 * shown with the one now in the file before it writes into the opened configuration. Saving that
 * configuration is left to the caller.
 */
#include "gui/users/user_file.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/formats/ktl_crypt.h"
#include "base/text/lingo.h"
#include "common/shared_files.h"

#include <algorithm>
#include <unistd.h>

namespace {

constexpr const char *salt = "k7"; // stored hashes depend on it
constexpr std::size_t min_passwd = 2;

void create_with_supervisor(cstr path) {
    auto file = ktl_cfg_new(path, 0);
    for (const char *item : {"enabled", "fixed", "mode"})
        ktl_cfg_id_set_int(&file->item, std::string("UserList.SuperVisor.") + item, 1);
    ktl_cfg_id_set_str(&file->item, "UserList.SuperVisor.passwd", "");
    // A failure is logged and no more: the reading that follows finds no usable file and gives an
    // empty list.
    if (ktl_cfg_write(file.get()) != 0)
        LogPrint(1, "tvk_login_set_file: ERROR create >%s<\n", path.c_str());
}

} // namespace

// `otherwise` supplies mode and enabled where an entry lacks them, so each caller decides what a
// gap means.
std::vector<user_t> user_file_read(ktl_cfg_t &file, const user_t &otherwise) {
    std::vector<user_t> users;
    ktl_cfg_group_foreach(&file.item, "UserList", [&](ktl_cfg_handle_t item) {
        // The values stand in the order of the members of user_t.
        users.push_back({item->id, ktl_cfg_id_get_uint(item, "mode", otherwise.mode),
                         ktl_cfg_id_get_int(item, "enabled", otherwise.enabled),
                         ktl_cfg_id_get_str(item, "passwd", "")});
    });
    return users;
}

void user_file_put(ktl_cfg_t &file, const user_t &user) {
    ktl_cfg_handle_t list = ktl_cfg_get_add_group(&file.item, "UserList");
    ktl_cfg_handle_t item = ktl_cfg_search_child(list, user.name);
    if (!item)
        item = ktl_cfg_add_child(list, user.name, KTL_CFG_TYP_GROUP);
    ktl_cfg_id_set_int(item, "enabled", user.enabled);
    ktl_cfg_id_set_int(item, "fixed", 0);
    ktl_cfg_id_set_uint(item, "mode", user.mode);
    // An empty password leaves the stored one in place. To take a password away, the entry has to
    // be removed first, as user_file_change does.
    if (!user.passwd.empty())
        ktl_cfg_id_set_str(item, "passwd", user.passwd);
}

void user_file_remove(ktl_cfg_t &file, cstr name) {
    if (ktl_cfg_handle_t item = ktl_cfg_search_child(ktl_cfg_search_item(&file.item, "UserList"), name))
        item->deleted = 1;
}

// Without `shown` a user is added, without `changed` he is removed, and with both he is edited.
// False means that the file no longer fits what was shown, and then nothing has been changed.
bool user_file_change(ktl_cfg_t &file, const std::optional<user_t> &shown,
                      const std::optional<user_t> &changed) {
    // At least one of the two must be set. The name comes from `shown` when there is one, so an
    // edit cannot rename.
    const std::string &name = (shown ? shown : changed)->name;
    std::optional<user_t> now;
    for (const user_t &user : user_file_read(file, {.enabled = 0}))
        if (user.name == name)
            now = user;
    if (!shown || !changed) {
        if (!ktl::change_shown(now, shown, changed))
            return false;
    } else if (!now || now->passwd != shown->passwd // another password may mean another person of that name
               || !ktl::change_shown(now->mode, shown->mode, changed->mode)) {
        return false;
    } else {
        // Unlike the mode, a clash over the switch does not refuse the change: the result is not
        // looked at.
        ktl::change_shown(now->enabled, shown->enabled, changed->enabled);
        now->passwd = changed->passwd;
    }
    // Without a password where one was, it is a new user of that name.
    if (!now || (shown && !shown->passwd.empty() && now->passwd.empty()))
        user_file_remove(file, name);
    // If "k7ab" was stored and the new password is empty, the old entry is removed above and
    // written anew here without one. A removed user has no `now` and stays away.
    if (now)
        user_file_put(file, *now);
    return true;
}

std::vector<user_t> user_file_login_candidates(cstr path) {
    LogPrint(1, "tvk_login_set_file: >%s<\n", path.c_str());
    // Only a missing file is created; one that exists but cannot be read is left as it is.
    if (!tvk_exists(path))
        create_with_supervisor(path);
    return user_file_enabled(path);
}

std::vector<user_t> user_file_enabled(cstr path) {
    auto file = ktl_cfg_open_read(path);
    // Of a user who was read in part the password could be missing.
    if (!file || file->error) {
        LogPrint(1, "tvk_login_set_file: ERROR open >%s<\n", path.c_str());
        return {};
    }
    // An entry without a mode gets 0, which login_loop treats as nobody logged in.
    std::vector<user_t> users = user_file_read(*file, {.mode = 0});
    std::erase_if(users, [](const user_t &user) { return !user.enabled; });
    return users;
}

bool has_enabled_supervisor(const std::vector<user_t> &users) {
    return std::ranges::any_of(
        users, [](const user_t &user) { return user.enabled && user.mode & USER_SUPERVISOR; });
}

std::string user_password_hash(cstr password) {
    return ktl_crypt(password, salt);
}

// A user without a password matches whatever was typed. Otherwise the typed text is hashed with
// the first two characters of the stored hash, "k7" for those made here, and both must be equal.
bool user_password_matches(const user_t &user, cstr typed) {
    // A hash begins with its salt, so those of other installations hold too.
    return user.passwd.empty()
           || (user.passwd.size() > 2 && ktl_crypt(typed, user.passwd.substr(0, 2)) == user.passwd);
}

// Null means that the pair can be taken, which two blank fields can. "a" twice is too short, and
// "ab" with "abc" is long enough but does not match.
const char *user_password_problem(const std::string &first, const std::string &second) {
    if (first.empty() != second.empty())
        return lingo_get_string("user-edit", "Type in both password's");
    if (!first.empty() && std::min(first.size(), second.size()) < min_passwd)
        return lingo_get_string("user-edit", "Password to short");
    return first == second ? nullptr : lingo_get_string("user-edit", "Password dosn't match");
}
