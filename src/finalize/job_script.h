// A job's numbering script as finalizing uses it: to ask where the outputs go, and to write their commands.
#pragma once

#include "base/core/flags.h"
#include "finalize/job_log.h"
#include "finalize/status.h"
#include "img-name/name.h"

namespace ktl::finalize {

// The variables of a script, and its functions by what they leave in them.
class job_script {
public:
    // False when the file does not compile.
    bool load(cstr file, cstr job_name, cstr capture_path, cstr active_template, name_print_func print = {}) {
        return name_init_script(file, job_name, capture_path, active_template, name_, std::move(print)) == 0;
    }
    name_t &operator*() const { return *name_; }
    name_t *operator->() const { return name_.get(); }

    // False when the job has switched every output format off. A script written by hand does not tell.
    bool has_formats() const { return name_sym_get_int(*name_, "__var_active_finalize_programs__") != 0; }
    bool has(cstr function) const { return name_has_function(*name_, function); }
    // False when the function is missing or fails. Throws FINALIZE_STOPPED when the stop flag ended it.
    bool run(cstr function, const name_page_t &page = {}, int flags = 0) {
        if (name_exec_script(name_.get(), flags, function, page) == 0)
            return true;
        check_stop(); // else the caller would go on without the function, or blame the script
        return false;
    }
    // Throws FINALIZE_STOPPED when the script's stop flag is raised.
    void check_stop() const {
        if (name_->stop && name_->stop->is_set())
            throw failure{FINALIZE_STOPPED};
    }

    // Empty and 0 for what the script lacks.
    std::string text(cstr variable) const { return name_sym_get_str(*name_, variable).value_or(""); }
    int number(cstr variable) const { return name_sym_get_int(*name_, variable).value_or(0); }
    void set(cstr variable, name_value_t value) { name_sym_put_val(*name_, variable, std::move(value)); }

private:
    std::shared_ptr<name_t> name_;
};

} // namespace ktl::finalize
