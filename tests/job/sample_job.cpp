/*
 * Sets up a capture on disk from a shipped template and runs the template's script over its pages
 * to get the command list and the names of the files to make. Job values go straight to the index
 * file, while the choice of formats is changed in memory and reaches the script when it is
 * rebuilt. Pages are added as info files, with or without images, and their ids are kept for the
 * run. That run compiles the script afresh from the job's folder, so values, formats and pages
 * must be in place before it.
 */
#include "test-job/sample_job.h"

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "img-name/image_info.h"
#include "img-name/name.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <stdexcept>

namespace ktl::test {

namespace {

void require(bool good, const std::string &what) {
    if (!good)
        throw std::runtime_error(what);
}

} // namespace

// The members are initialized in the order of their declaration: dir is derived from place, which
// therefore has to come first.
sample_job::sample_job(const std::string &root, const std::string &templ_id)
    : place(reserve_job(root + "/capture").value()),
      dir(place.capture_path + "/job/" + templ_id),
      out(root + "/out") {
    require(ktl_job_copy_template(templ_id, dir) == 0
                && tvk_job_create_job_info_file(place.job_id, place.capture_path) == 0
                && tvk_job_write_ktl_job(place.capture_path, place.job_file) == 0
                && ktl_cfg_set_active_template(place.capture_path, templ_id) == 0,
            "create the job");
    definition = job_definition_read(dir).value();
    set_value("finalize_path", out);
}

// Changes the index file alone; the `definition` in memory keeps what it had.
void sample_job::set_value(const std::string &name, const std::string &value) {
    auto set = [&](ktl_cfg_handle_t index) { ktl_cfg_id_set_str(index, name, value); };
    require(update_definition_file(dir, "job-index", name, set) == 0, "set " + name);
}

void sample_job::use_formats(const std::vector<std::string> &prefixes) {
    // A format that is not listed gets a count of 0 and is switched off. Prefixes that match no
    // format are ignored without an error.
    for (image_files_info_t &format : definition.formats)
        format.active = int(std::ranges::count(prefixes, format.prefix));
    save();
}

void sample_job::save() {
    require(tvk_job_build_name_script(definition, dir) == 0, "build the script");
}

void sample_job::add_pages(int count, const std::string &image, const std::string &ext) {
    for (int added = 0; added < count; added++) {
        // Each folder takes 1000 pages: page index 1234 becomes "0001/0234". Counting from pages_
        // lets a second call go on where the first ended.
        std::string id = format("%04zu/%04zu", pages_.size() / 1000, pages_.size() % 1000);
        auto path = [&](const std::string &folder) {
            require(cre_dir(place.capture_path, folder + "/" + id.substr(0, 4)) == 0, "make " + folder);
            return place.capture_path + "/" + folder + "/" + id;
        };
        // The stream is a temporary, so the file is closed at the end of this statement. Its
        // values are the same for any image given, apart from the format.
        std::ofstream(path("info"))
            << "version=2\nstring format \"" << ext << "\"\nint scan_time 1700000000\n"
            << "string settings \"colormode:grayscale+dpi:300\"\n"
               "string capture_user \"reader\"\nstring scanner_device_name \"Table 2\"\n"
               "int image_width 2480\nint image_height 3508\nint side 0\n";
        if (!image.empty())
            for (const char *folder : {"images", "previews"})
                std::filesystem::copy_file(image, path(folder));
        pages_.push_back(id);
    }
}

sample_job::run_result sample_job::write_commands() const {
    const std::string &capture = place.capture_path;
    std::shared_ptr<name_t> script;
    int compiled = name_init_script(dir + "/num-script", "project", capture, nullptr, script);
    require(compiled == 0, name_get_error_str(script.get(), "compile"));
    // Messages left from compiling would otherwise make the first run below fail, since run takes
    // any entry in this list as an error.
    script->error_list.clear();

    name_page_t page{.images = int(pages_.size())};
    auto set = [&](cstr name, name_value_t value) { name_sym_put_val(*script, name, std::move(value)); };
    // `page` is captured by reference, so each run sees the scan time and position set since the
    // last one.
    auto run = [&](const char *function, int flags = 0) {
        if (name_exec_script(script.get(), flags, function, page) != 0 || !script->error_list.empty())
            throw std::runtime_error(name_get_error_str(script.get(), function));
    };
    require(cre_dir(capture, "tmp") == 0, "make tmp");
    unique_file commands(tvk_fopen(capture + "/commands", "w"));
    set("__var_finalize_cmd_fp__", commands.get());
    set("capture_path", capture);
    set("capture_path_tmp", KTL_ENV->path_tmp + "/" + place.job_id);
    set("multi_page_status_file", capture + "/tmp/multi-page.stat");
    run("__func_image_path__");
    set("file_id", "multi-page");
    run("__func_generate_multi_page_names__");
    page.scan_time = 1700000000;
    for (const std::string &id : pages_) {
        require(name_get_image_info(*script, id, place.job_id) == 0, "read the info of " + id);
        set("file_id", id);
        set("preview_src", capture + "/previews/" + id);
        run("__func_generate_finalize_cmds__", NAME_EXEC_PAGE);
        page.pos++;
    }
    set("page_number", 1000000000);
    // The lists for whole-job files are printed after the loop, which puts their commands behind
    // those of the single pages.
    name_multi_page_list_sort(script->multi_page_list);
    run("__func_generate_multi_page_prefixe__");
    run("__func_generate_multi_page_postfixe__");
    name_multi_page_list_print(commands.get(), script->multi_page_list);
    require(pdftk_mpage_print(script->pdftk_mpage, commands.get()) == 0, "join the pages");
    // Closing the file writes out what is still buffered, so it must happen before the file is
    // read back. The script holds the raw pointer, hence not earlier.
    commands.reset();

    run_result result{tvk_read_file_to_mem(capture + "/commands").value()};
    // With out = "/r/out", "/r/out/book/a.tif" is listed as "book/a.tif"; a path elsewhere stays
    // whole.
    for (const std::string &path : script->file_check_list)
        result.files.push_back(path.starts_with(out + "/") ? path.substr(out.size() + 1) : path);
    return result;
}

} // namespace ktl::test
