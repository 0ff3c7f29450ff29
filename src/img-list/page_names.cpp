/*
 * Asks the job's numbering script for page names and holds them until the page list changes. The
 * constructor prepares the script and ends in changed, which drops the names and sets the page
 * index back; catch_up then moves the index forward page by page. A name is made when display_name
 * first needs it. The pages share one script object, so run_script sets the page's variables anew
 * before it executes anything.
 */
#include "img-list/page_names.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_home.h"
#include "common/modes.h"
#include "img-list/page_files.h"
#include "img-list/page_index.h"
#include "img-list/page_info.h"
#include "img-name/image_info.h"
#include "img-name/img_msg.h"
#include "img-name/name.h"

page_names::page_names(img_store &store) : store_(store) {
    const std::string &capture = store.capture();
    // Without this file script_ stays null and indexed_ false, so has_caught_up is true at once
    // and catch_up does not touch the script.
    if (!tvk_exists(gen_path({capture, "job"})))
        return;
    template_ = ktl_cfg_get_active_template(capture).value_or("default");
    auto log = [](const std::string &text) { LogPrint(1, "img_mng: numbering script: %s", text.c_str()); };
    if (name_init_script(ktl_gen_num_script_path(capture), store.head().job.str(), capture, template_,
                         script_, log)
        != 0) {
        LogPrint(1, "img_mng: ERROR init numbering script of >%s<\n", capture.c_str());
        // The other methods take a set script_ for one that runs.
        script_.reset();
        return;
    }
    name_set_capture_path(*script_, capture);
    name_set_file_list(*script_, store.list());
    indexed_ = page_index_is_used(*script_);
    changed(1);
}

void page_names::changed(int place) {
    // With 10 pages computed, a change at page 4 leaves 3, and catch_up resumes with page 4. A
    // change further back than the computed pages leaves the count alone.
    computed_ = std::min(computed_, place - 1);
    names_.clear(); // they may depend on the number of pages
    if (!script_)
        return;
    img_mng_set_scan_counter_vars(store_.head(), *script_);
    name_set_users(*script_, account_, modes_get_user());
    name_sym_put_val(*script_, "images", store_.count());
}

// The clock is read after a step, so even a time of zero brings the index one page further. A
// place beyond the last page is cut to the number of pages.
bool page_names::catch_up(int place, std::chrono::milliseconds time) {
    place = std::min(place, store_.count());
    for (const auto end = std::chrono::steady_clock::now() + time; !has_caught_up(place);) {
        const std::string previous = computed_ ? store_.entry(computed_).image.str() : "";
        computed_++;
        page_index_step(*script_, previous, store_.entry(computed_).image.str(), computed_);
        // A name made before this step rests on the page's old index values.
        names_.erase(computed_);
        if (std::chrono::steady_clock::now() >= end)
            break;
    }
    return has_caught_up(place);
}

std::string page_names::display_name(int place) {
    if (names_.size() > 256)
        names_.clear();
    // An id that stands in for a failed name is held too, until changed or a full map drops it.
    auto [known, is_new] = names_.try_emplace(place);
    if (is_new)
        known->second = run_script(place);
    return known->second;
}

std::string page_names::run_script(int place) {
    const img_list_entry_t page = store_.entry(place);
    const std::string id = page.image.str();
    if (!script_)
        return id;
    name_t &script = *script_;
    name_set_image_src(script, id);
    if (name_get_image_info(script, id, script.job_id) != 0)
        return id;
    // A page with versions is asked for the info file of version 0.
    if (page.flag & IMG_FLAG_VIRTUAL_RESCAN) // finalize writes a changed page in the format of its scan
        if (const auto format =
                page_info_get(ktl::pages::path_of(store_.capture(), IMG_DATA_INFO,
                                                  page.image_version ? ktl::pages::version_id(id, 0) : id),
                              "format"))
            name_sym_put_val(script, "image_ext", *format);
    page_indexe_read_result(script, template_, id);
    script.new_msg = 0;
    // The script counts pages from zero: place 3 is passed as 2.
    const int result = name_exec_script(&script, NAME_EXEC_PAGE, "__func_generate_display_names__",
                                        {place - 1, page.split_page, page.split_count, page.split_group,
                                         page.dst.str(), int(page.scan_time), store_.count()});
    script.mpage_display_list.clear(); // these would grow with every page that is turned
    script.file_check_list.clear();
    if (script.new_msg && !store_.set_has_message(place, img_msg_present(store_.capture(), id)))
        LogPrint(1, "img_mng: WARNING the message of %s is not noted in the list\n", id.c_str());
    return result == 0 ? name_get_first_display_name(&script, nullptr) : id;
}

int page_names::max_images() const {
    return script_ ? name_sym_get_int(*script_, "max_images").value_or(0) : 10000;
}
