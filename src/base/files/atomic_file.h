// A file that is replaced as a whole or not at all.
//
// Write through stream() or fd(); commit() flushes to disk and renames over the target. Without commit(),
// when anything failed or the program was killed, the target keeps its old contents. Only a kill can leave a
// temporary file, ".NAME.xxxxxxxx.tmp", which dir_list_stored passes over.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <string>
#include <system_error>

// The name of the target, by that of such a file; empty for any other file. A long name is cut.
std::string atomic_file_target(cstr temporary_name);

class atomic_file {
public:
    // An existing target's permissions are kept; a new file gets `mode` less the umask. A link at the target
    // keeps pointing at the file that it names, which is the one replaced, unless `replace_link` is set.
    explicit atomic_file(cstr target, unsigned mode = 0666, bool replace_link = false);
    ~atomic_file();
    atomic_file(const atomic_file &) = delete;
    atomic_file &operator=(const atomic_file &) = delete;

    // Null when the temporary file could not be made; error() then says why.
    std::FILE *stream() const { return stream_; }
    int fd() const;
    std::error_code error() const { return error_; }

    // Call once. Any failed write up to here counts as a failure of the commit. Without `to_disk` the system
    // writes the data out in its own time, so a power cut soon after may lose it: for large results that can
    // be made again.
    [[nodiscard]] std::error_code commit(bool to_disk = true);

private:
    void discard();

    std::string target_;
    std::string temporary_;
    std::FILE *stream_ = nullptr;
    std::error_code error_;
};
