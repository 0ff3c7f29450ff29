/*
 * Builds the folder of a small job on disk, makes the files of pages for it and reads the images
 * of a store back as one string, so that a test can compare a whole job with one expected text.
 * The constructor lays out the folders, the template with its script and the start values of the
 * page index, and stores are then opened on the result. Pages come in either through a store, one
 * transaction each, or through `fill`, which writes the list directly and needs no store.
 */
#include "test-pages/capture_folder.h"

#include "cfg/ktl_cfg_tools.h"
#include "image/tvk_img_check.h"
#include "img-name/page_path.h"

#include <csignal>
#include <filesystem>

namespace fs = std::filesystem;

namespace ktl::test {

capture_folder::capture_folder(const std::string &script, const std::string &parent) : folder(parent) {
    fs::create_directories(capture + "/job/t");
    fs::create_directories(capture + "/tmp");
    if (ktl_cfg_set_active_template(capture, "t") != 0)
        throw std::runtime_error("no template");
    write_file(capture + "/job/t/num-script", script);
    write_file(capture + "/job/t/job", "group Job { string JobName \"Meadows\" }\n");
    write_file(capture + "/job/t/page-index",
               "group t { group persistent { string chapter \"A\" } group local { int skip 0 } }\n");
}

std::string capture_folder::file(std::string_view contents) const {
    // Shared by all capture folders of the process, so that no two of these files get the same
    // name.
    static int files = 0;
    const std::string path = capture + "/tmp/scan-" + std::to_string(++files);
    write_file(path, contents);
    return path;
}

// Tests rely on this order: [0] is the preview, [1] the image and [2] the info file.
img_page_data_t capture_folder::page(const std::string &word) const {
    return {{.file = file(word), .typ = IMG_DATA_PREVIEW},
            {.file = file(word), .typ = IMG_DATA_IMAGE, .format = IMG_TYPE_JFIF},
            {.file = file("version=2\nstring settings \"" + word + "\"\n"), .typ = IMG_DATA_INFO}};
}

void capture_folder::fill(int count, const std::string &image, const std::string &preview) const {
    std::unique_ptr<file_list_t> list = img_list_create(capture + "/file-list", {.next_id = count + 1});
    const std::pair<page_file, std::string> files[] = {
        {page_file::image, image},
        {page_file::preview, preview},
        {page_file::info, file("version=2\nstring user_name \"\"\n")}};
    file_list_begin(*list);
    bool added = true;
    for (int number = 1; number <= count; number++) {
        img_list_entry_t entry{.flag = IMG_FLAG_IMAGE | IMG_FLAG_PREVIEW | IMG_FLAG_INFO,
                               .format = IMG_TYPE_JFIF};
        entry.image = page_id(number);
        for (const auto &[kind, source] : files) {
            const fs::path path = page_path(capture, kind, page_id(number));
            fs::create_directories(path.parent_path());
            // All pages link to the same three files, so the sources must lie on the file system
            // of the job.
            fs::create_hard_link(source, path);
        }
        added = added && img_list_add(*list, entry) > 0;
    }
    if (!added || file_list_commit(*list) != 0)
        throw std::runtime_error("no list");
}

int store_page(img_store &store, const img_page_data_t &page, int mode, int place) {
    return store.add(mode, place, {&page, 1}, img_store::origin::scan);
}

std::string words_of(const img_store &store) {
    std::string words;
    for (int place = 1; place <= store.count(); place++) {
        const std::string image = store.file(place, IMG_DATA_IMAGE);
        words += (place > 1 ? " " : "")
                 + (store.entry(place).flag & IMG_FLAG_PLACEHOLDER ? "_"
                    : file_exists(image)                           ? read_file(image)
                                                                   : "?");
    }
    return words;
}

full_disk::full_disk(rlim_t bytes) {
    // The signal would end the process; ignored, it lets the write fail with an error instead.
    std::signal(SIGXFSZ, SIG_IGN);
    ::getrlimit(RLIMIT_FSIZE, &old_);
    // Only the soft limit falls, so the destructor may raise it again without privileges.
    const rlimit limit{bytes, old_.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &limit);
}

} // namespace ktl::test
