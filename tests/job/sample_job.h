// A job made from a shipped template, whose script is run as finalize runs it.
#pragma once

#include "job/job_definition.h"
#include "job/job_files.h"

namespace ktl::test {

// Needs KTL_ENV. Every step throws std::runtime_error when it fails.
class sample_job {
public:
    // Captures below `root`, and finalizes to its folder "out".
    sample_job(const std::string &root, const std::string &templ_id);

    // Of the job index.
    void set_value(const std::string &name, const std::string &value);
    // Switches exactly these formats on.
    void use_formats(const std::vector<std::string> &prefixes);
    // Rebuilds the script from `definition`.
    void save();
    // Pages of 300 dpi. Without `image` they have only their info files.
    void add_pages(int count, const std::string &image = "", const std::string &ext = "jpg");

    struct run_result {
        std::string commands;
        std::vector<std::string> files; // that they are to make, relative to "out"
    };
    run_result write_commands() const;

    job_place place;
    std::string dir, out; // the definition, the finalize path
    job_definition_t definition;

private:
    std::vector<std::string> pages_;
};

} // namespace ktl::test
