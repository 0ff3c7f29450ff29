/*
 * Stores a mask's text under its name in a configuration file among a job's files, and finds it
 * again. Saving and loading both ask file_of for the place: the scan tool has its own file and
 * group and every other app value shares the second pair, so one name can stand for two masks.
 */
#include "img-list/tool_mask.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"

namespace {

struct mask_file {
    std::string path; // empty without a job
    const char *group;
};

mask_file file_of(cstr capture, unsigned app) {
    const bool tool = app == TOOL_MASK_SCAN_TOOL;
    const auto folder = capture.empty() ? std::nullopt : ktl_cfg_gen_job_files_path(capture);
    return {folder ? gen_path({folder, tool ? "scan-tool-mask" : "ktl-mask"}) : "",
            tool ? "ScanToolMask" : "KtlMask"};
}

} // namespace

int tool_misc_save_mask(cstr capture, cstr name, cstr text, unsigned app) {
    const mask_file file = file_of(capture, app);
    if (!file.path.empty() && !name.empty() && !text.none()) {
        std::shared_ptr<ktl_cfg_t> masks = ktl_cfg_new(file.path, 255);
        // The name is one item, whatever dots it holds.
        ktl_cfg_handle_t all = ktl_cfg_get_add_group(&masks->item, file.group);
        ktl_cfg_handle_t mask = all ? ktl_cfg_search_child(all, name) : nullptr;
        // A name that is already there keeps its group, so saving again replaces the text.
        if (all && !mask)
            mask = ktl_cfg_add_child(all, name, KTL_CFG_TYP_GROUP);
        if (mask && ktl_cfg_id_set_str(mask, "name", name) == 0 && ktl_cfg_id_set_str(mask, "mask", text) == 0
            && ktl_cfg_write(masks.get()) == 0)
            return 0;
    }
    LogPrint(1, "tool_misc_save_mask: ERROR save mask >%s<\n", name.c_str());
    return 1;
}

std::optional<std::string> tool_misc_load_mask(cstr capture, cstr name, unsigned app) {
    const mask_file file = file_of(capture, app);
    std::shared_ptr<ktl_cfg_t> masks = file.path.empty() ? nullptr : ktl_cfg_open_read(file.path);
    ktl_cfg_handle_t all = masks ? ktl_cfg_search_item(&masks->item, file.group) : nullptr;
    ktl_cfg_handle_t mask = all ? ktl_cfg_search_child(all, name) : nullptr;
    // Looked up before it is read, because the default "" could not be told from an item that
    // holds an empty text.
    if (!mask || !ktl_cfg_search_item(mask, "mask"))
        return std::nullopt;
    return ktl_cfg_id_get_str(mask, "mask", "");
}
