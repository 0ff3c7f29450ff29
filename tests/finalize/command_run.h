// A job whose command file is written by hand.
#pragma once

#include "finalize/exec.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <gtest/gtest.h>
#include <regex>
#include <sys/wait.h>

namespace ktl::test {

struct command_run : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};
    scanned_job job{root.path(), 3};
    int outcome = 0;

    command_run() { job.enqueue(); }
    ~command_run() override {
        finalize_prop.error_collection_mode = 0;
        finalize_prop.script_patience = finalize_prop_t().script_patience;
    }

    // In the statements CAP, OUT and ROOT stand for the folders, and an apostrophe for a quote inside a text.
    void write(std::string body, const std::string &head = "") {
        for (auto [name, text] : {std::pair<const char *, std::string>("CAP", job.place.capture_path),
                                  {"OUT", job.destination},
                                  {"ROOT", root.path()},
                                  {"'", "\\\""}})
            body = std::regex_replace(body, std::regex(name), text);
        job.write_command_file(body, head);
    }
    int run(const finalize_stop_test_t &stop_test = {}) {
        return finalize_exec_job_file(job.id, outcome, stop_test);
    }
    int run(const std::string &body, const std::string &head = "") {
        write(body, head);
        return run();
    }
    // Answers `request` when that many statements are done.
    static finalize_stop_test_t after(int statements, int request = FINALIZE_PAUSED) {
        return [=](int, int) mutable { return statements-- == 0 ? request : 0; };
    }
    // Runs that many statements, and then its program is killed. False when it came to its end.
    bool killed_after(int statements) {
        const pid_t program = ::fork();
        if (program == 0) {
            run([=](int, int) mutable { return statements-- == 0 ? ::raise(SIGKILL) : 0; });
            ::_exit(0);
        }
        int status = 0;
        ::waitpid(program, &status, 0);
        return WIFSIGNALED(status);
    }
    std::string log() const { return read_file(job.in_capture("log/exec.log")); }
    std::string output(const std::string &name) const { return read_file(job.destination + '/' + name); }
};

} // namespace ktl::test
