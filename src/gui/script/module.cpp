#include "gui/script/module.h"

#include <array>

namespace {

std::array<std::shared_ptr<skv_par_t>, SCRIPT_SLOT_TOOL + 1> parameters;
std::optional<std::string> capture_path;

bool exists(int slot) {
    return std::size_t(slot) < parameters.size();
}

} // namespace

void script_module_set_skv_par(std::shared_ptr<skv_par_t> skv_par, int slot) {
    if (exists(slot))
        parameters[std::size_t(slot)] = std::move(skv_par);
}

std::shared_ptr<skv_par_t> script_module_get_skv_par(int slot) {
    return exists(slot) ? parameters[std::size_t(slot)] : nullptr;
}

void script_module_set_job_capture_path(cstr path, int slot) {
    if (exists(slot))
        capture_path = path.not_empty();
}

std::optional<std::string> script_module_get_job_capture_path(int slot) {
    return exists(slot) ? capture_path : std::nullopt;
}
