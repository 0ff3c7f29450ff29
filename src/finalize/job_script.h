// A job's numbering script as finalizing uses it: to ask where the outputs go, and to write their commands.
#pragma once

#include "img-name/name.h"

#include <optional>
#include <string>

namespace ktl::finalize {

// The variables of a script, and its functions by what they leave in them.
class job_script {
public:
    // False when the file does not compile.
    bool load(cstr file, cstr job_name, cstr capture_path, cstr active_template, name_print_func print = {});
    name_t &operator*() const { return *name_; }
    name_t *operator->() const { return name_.get(); }

    // False when the job has switched every output format off. A script written by hand does not tell.
    bool has_formats() const { return name_sym_get_int(*name_, "__var_active_finalize_programs__") != 0; }
    bool has(cstr function) const { return name_has_function(*name_, function); }
    // False when the function is missing or fails. Throws FINALIZE_STOPPED when the stop flag ended it.
    bool run(cstr function, int pos = 0, int images = 0);
    bool run(cstr function, const name_page_t &page, std::string *image_name = nullptr);
    // Throws FINALIZE_STOPPED when the script's stop flag is raised.
    void check_stop() const;

    // Empty and 0 for what the script lacks.
    std::string text(cstr variable) const { return name_sym_get_str(*name_, variable).value_or(""); }
    int number(cstr variable) const { return name_sym_get_int(*name_, variable).value_or(0); }
    void set(cstr variable, name_value_t value) { name_sym_put_val(*name_, variable, std::move(value)); }

private:
    bool execute(int flags, cstr function, const name_page_t &page, std::string *image_name);

    std::shared_ptr<name_t> name_;
};

} // namespace ktl::finalize

// What a request has to know before it hands a job over. Folders and files that the job lacks are empty.
struct finalize_outputs_t {
    bool has_formats = true;
    bool has_texts = false; // a trace log, or a text file for each page
    bool needs_ocr = false, needs_mpage_ocr = false;
    std::optional<std::string> image_path; // none when the script has no function for it
    std::string text_path;
    std::string trace_path, trace_file;
};

// None when the job has no script that compiles.
std::optional<finalize_outputs_t> finalize_get_outputs(cstr capture_path);
