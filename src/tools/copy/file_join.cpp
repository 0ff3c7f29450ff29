#include "tools/copy/file_join.h"

#include "base/core/file_io.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "tools/command_line.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>

namespace {

struct options_t {
    std::string src_path;
    std::string dst_file;
    std::vector<std::string> files;
    bool verbose = false;
};

int usage() {
    std::printf("file-join: Usage\n"
                "\n"
                "file-join options file1 file2....filen\n"
                "Options:\n"
                "-src-path path    -  Use path as src path for files. (path/fileN)\n"
                "-dst-file file    -  File with all given single files\n"
                "-tmp-path path    -  Use path for concat tmp file\n");
    return 1;
}

// False when the usage text is to follow.
bool read_command_line(argv_t args, options_t &options) {
    ktl::argument_file file;
    bool from_file = false;
    std::string word, name;
    while (!args.empty()) {
        argv_get_str(args, word);
        if (word == "-?" || word == "-h")
            return false;
        if (word == "-v" || word == "-verbose") {
            options.verbose = true;
        } else if (word == "@" || word == "-@") {
            if (argv_get_str(args, name)) {
                std::printf("file-join: ERROR get argv file name\n");
                return false;
            }
            if (!file.read(name, args)) {
                std::printf("file-join: ERROR oppen argv file >%s<\n", name.c_str());
                return false;
            }
            from_file = true;
        } else if (word == "-src-path") {
            argv_get_str(args, options.src_path);
        } else if (word == "-dst-file") {
            argv_get_str(args, options.dst_file);
        } else {
            options.files.push_back(word);
        }
    }
    if (from_file)
        std::printf("file-join: free av\n");
    return true;
}

int fail(const char *what, const std::string &file) {
    std::printf("file-join: ERROR %s >%s<\n", what, file.c_str());
    return 1;
}

int join(const options_t &options) {
    std::string temporary = options.dst_file + ".tmp";
    std::printf("file-join:    dst_file_tmp >%s<\n", temporary.c_str());
    std::vector<std::string> paths;
    for (const std::string &name : options.files) {
        paths.push_back(options.src_path.empty() ? name : options.src_path + "/" + name);
        if (tvk_same_file(paths.back(), temporary))
            return fail("input is the temporary file", temporary);
    }
    tvk_unlink(temporary);
    ktl::unique_fd out(tvk_open(temporary, O_WRONLY | O_CREAT | O_TRUNC, 0666));
    if (!out)
        return fail("open", temporary);
    for (const std::string &path : paths) {
        ktl::unique_fd in(tvk_open(path, O_RDONLY));
        if (!in) {
            misc_io_print_access(path);
            return fail("open", path);
        }
        if (!ktl::copy_fd(in.get(), out.get())) {
            std::printf("file-join: ERROR copy >%s<>%s< %s\n", path.c_str(), temporary.c_str(),
                        std::strerror(errno));
            tvk_unlink(temporary); // it may be what fills the disk
            return 1;
        }
    }
    if (::close(out.release()) != 0)
        return fail("write", temporary);
    if (tvk_rename(temporary, options.dst_file) != 0) {
        std::printf("file-join: ERROR rename >%s<>%s<\n", temporary.c_str(), options.dst_file.c_str());
        return 1;
    }
    std::printf("file-join: exit\n");
    return 0;
}

} // namespace

int main_file_join(int argc, char **argv) {
    std::printf("file-join: entry\n");
    options_t options;
    if (argc < 2 || !read_command_line(argv_t(argv + 1, argc - 1), options))
        return usage();
    if (!options.src_path.empty())
        std::printf("file-join:    src_path     >%s<\n", options.src_path.c_str());
    if (options.dst_file.empty()) {
        std::printf("file-join: ERROR missing dst file name\n");
        return usage();
    }
    std::printf("file-join:    dst_file     >%s<\n", options.dst_file.c_str());
    if (options.verbose)
        for (const std::string &file : options.files)
            std::printf("file-join:      file    >%s<\n", file.c_str());
    return join(options);
}
