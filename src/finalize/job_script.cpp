/*
 * Runs the functions of a numbering script and reads the variables they leave behind. Both forms
 * of run go through execute, which tells a failed function from a raised stop flag: the first
 * gives false, the second throws. finalize_get_outputs uses this to learn which outputs a job will
 * make and where.
 */
#include "finalize/job_script.h"

#include "base/core/flags.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "finalize/job_log.h"
#include "finalize/status.h"

namespace ktl::finalize {

bool job_script::load(cstr file, cstr job_name, cstr capture_path, cstr active_template,
                      name_print_func print) {
    return name_init_script(file, job_name, capture_path, active_template, name_, std::move(print)) == 0;
}

bool job_script::run(cstr function, int pos, int images) {
    return execute(0, function, {.pos = pos, .images = images}, nullptr);
}

bool job_script::run(cstr function, const name_page_t &page, std::string *image_name) {
    return execute(NAME_EXEC_PAGE, function, page, image_name);
}

bool job_script::execute(int flags, cstr function, const name_page_t &page, std::string *image_name) {
    if (name_exec_script(name_.get(), flags, function, page, image_name) == 0)
        return true;
    check_stop(); // else the caller would go on without the function, or blame the script
    return false;
}

void job_script::check_stop() const {
    // The stop flag is optional; a script without one is not interrupted here.
    if (name_->stop && name_->stop->is_set())
        throw failure{FINALIZE_STOPPED};
}

} // namespace ktl::finalize

std::optional<finalize_outputs_t> finalize_get_outputs(cstr capture_path) {
    const std::optional<std::string> job_files = ktl_cfg_gen_job_files_path(capture_path);
    ktl::finalize::job_script script;
    if (!job_files || !script.load(gen_path({*job_files, "num-script"}), nullptr, capture_path, nullptr))
        return std::nullopt;
    // A script that lacks the variable behind has_formats counts as having formats, since an empty
    // optional differs from 0. The two text switches count as off when they are missing.
    finalize_outputs_t outputs{.has_formats = script.has_formats(),
                               .has_texts = script.number("__var_text_file_on__")
                                            || script.number("__var_trace_log_on__")};
    // Each function has to run before its variables are read. If it fails, the fields keep their
    // defaults and the other questions are still asked.
    if (script.run("__func_check_options__")) {
        outputs.needs_ocr = script.number("__var_tesseract_check__");
        outputs.needs_mpage_ocr = script.number("__var_tesseract_mpage_check__");
    }
    if (script.run("__func_image_path__"))
        outputs.image_path = script.text("image_path");
    if (script.number("__var_text_file_on__") && script.run("__func_text_path__"))
        outputs.text_path = script.text("__var_text_path__");
    if (script.number("__var_trace_log_on__")) {
        if (script.run("__func_trace_log_full_path__"))
            outputs.trace_file = script.text("__var_trace_log_full_path__");
        // Taken even when the function above has failed; empty if the script has not set it.
        outputs.trace_path = script.text("__var_trace_log_path__");
    }
    return outputs;
}
