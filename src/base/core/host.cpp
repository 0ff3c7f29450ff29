#include "base/core/host.h"

#include "base/core/file_io.h"

#include <algorithm>
#include <climits>
#include <fcntl.h>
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

std::string boot_id() {
    char id[36];
    const unique_fd file(::open("/proc/sys/kernel/random/boot_id", O_RDONLY | O_CLOEXEC));
    return std::string(id, std::max<ssize_t>(read_all(file.get(), id, sizeof id), 0));
}

} // namespace ktl

const char *get_os_string() {
    return "Linux or unknown";
}
