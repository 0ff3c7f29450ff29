#include "base/files/own_mode.h"

#include <fstream>
#include <string>
#include <sys/stat.h>

// umask() tells the mask only by changing it, under the feet of other threads.
unsigned ktl::own_file_mode() {
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;)
        if (unsigned mask; word == "Umask:" && status >> std::oct >> mask)
            return mask & S_IWGRP ? 0600 : 0660;
    return 0600;
}
