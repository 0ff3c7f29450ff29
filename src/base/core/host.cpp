#include "base/core/host.h"

#include <climits>
#include <pwd.h>
#include <unistd.h>

namespace ktl {

std::string host_name() {
    char name[HOST_NAME_MAX + 1] = "";
    return ::gethostname(name, sizeof name - 1) == 0 ? name : "";
}

std::string user_name() {
    passwd entry{}, *found = nullptr;
    char texts[16384];
    ::getpwuid_r(::geteuid(), &entry, texts, sizeof texts, &found);
    return found ? found->pw_name : "";
}

} // namespace ktl

const char *get_os_string() {
    return "Linux or unknown";
}
