#include "finalize/selection.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/files/path.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg.h"
#include "common/ktl_home.h"
#include "finalize/status.h"
#include "finalize/ticket.h"
#include "image/tvk_img_check.h"

#include <algorithm>
#include <set>
#include <thread>

namespace ktl::finalize {

namespace {

bool has_one_bit(cstr image) {
    const tiff_ptr tiff(tvk_read_img_format(image) == IMG_TYPE_TIFF ? tvk_TIFFOpen(image, "rm") : nullptr);
    std::uint16_t bits = 1, samples = 1;
    return tiff && TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_BITSPERSAMPLE, &bits)
           && TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_SAMPLESPERPIXEL, &samples) && bits * samples == 1;
}

std::string conversion_options(const std::string &extension, cstr settings, cstr image) {
    min_lex_msg_t fields = min_lex_split_msg(settings, '+', ':');
    std::string compression =
        min_lex_split_msg_get_str(fields, extension == "pdf" ? "pdf_compr" : "tiff_compr", "none");
    std::string mode = min_lex_split_msg_get_str(fields, "colormode", "truecolor");
    const char *colour = mode == "photo" || mode == "lineart" ? "-monochrome -depth 1 "
                         : mode == "grayscale"                ? "-colorspace gray -depth 8 "
                                                              : "";
    if (extension == "bmp")
        return format("-format bmp -compress none %s", colour);
    if (extension == "png" && mode == "lineart")
        return format("-format png -monochrome %s", colour);
    if (extension != "tif" && extension != "pdf")
        return "";
    if (compression == "lzw" || compression == "deflate")
        return format(" -format tiff -compress %s %s -define tiff:predictor=1",
                      compression == "lzw" ? "lzw " : "zip ", colour);
    // Scanners name Group 4 for pages of any kind; it would leave nothing but black of the others.
    const bool fits_group4 = mode == "photo" || mode == "lineart" || has_one_bit(image);
    const char *method = compression == "g4" && fits_group4 ? "group4 "
                         : compression == "jpeg"            ? "jpeg "
                                                            : "none";
    return format(" -format tiff -compress %s %s %s", method,
                  compression == "jpeg" ? " -colorspace sRGB " : "", colour);
}

bool has_image(const img_list_page_t &page) {
    return page.entry.flag & IMG_FLAG_IMAGE;
}

// Id and version of each.
std::optional<std::set<std::pair<std::string, int>>> images_of(file_list_t &list) {
    std::optional<std::vector<img_list_page_t>> pages = img_list_get_pages(list);
    if (!pages)
        return std::nullopt;
    std::set<std::pair<std::string, int>> images;
    for (const img_list_page_t &page : *pages)
        if (has_image(page))
            images.emplace(page.entry.image.str(), page.entry.image_version);
    return images;
}

} // namespace

std::unique_ptr<tvk_lock_t> lock_job(cstr capture_path, const job_log &log) {
    std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture_path);
    // Who hands a job over lets go of it a moment later.
    for (int tries = 0; lock->error == LOCK_ERR_LOCKED && tries < 20; tries++) {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        lock = img_list_lock(capture_path);
    }
    // Any other failure passes: on a full disk a job has to be deleted all the more.
    if (lock->error == LOCK_ERR_LOCKED)
        log.fail(FINALIZE_ERR_JOB_OPEN, "ERROR: The job is open in another program");
    return lock;
}

selection_t select_pages(cstr capture_path, int selection, const job_log &log) {
    std::string source_path = gen_path({capture_path, "file-list"});
    std::string path = gen_path({capture_path, selection_list_name});
    file_list_unlink(path);
    std::unique_ptr<file_list_t> source = img_list_open(source_path);
    if (!source)
        log.fail(FINALIZE_ERR_OPEN_LIST, "ERROR(15): Unable to open ->%s<-", source_path.c_str());
    std::optional<img_list_head_t> head = img_list_get_head(*source);
    if (!head)
        log.fail(FINALIZE_ERR_READ_LIST_HEAD, "ERROR(17): Unable to read file list header");
    std::optional<std::vector<img_list_page_t>> pages = img_list_get_pages(*source);
    if (!pages)
        log.fail(FINALIZE_ERR_READ_LIST, "ERROR(40): Unable to read file list data");
    std::set<std::string> ids;
    for (const auto &[slot, entry] : *pages)
        if (!ids.insert(entry.image.str()).second)
            log.fail(FINALIZE_ERR_DAMAGED_LIST, "ERROR: Two pages of the list have the number %s",
                     entry.image.str().c_str());

    head->flags |= IMG_HEAD_FINALIZING;
    selection_t selected{
        .list = img_list_create(path, *head), .head = *head, .images_scanned = int(pages->size())};
    if (!selected.list)
        log.fail(FINALIZE_ERR_OPEN_LIST, "ERROR(15): Unable to open ->%s<-", path.c_str());
    bool by_mark = selection == FINALIZE_MARKED_IMAGES || selection == FINALIZE_MARKED_IMAGES_NORMAL;
    file_list_begin(*selected.list);
    for (int place = 0; auto [slot, entry] : *pages) {
        place++;
        bool wanted = by_mark
                          ? entry.uflags & IMG_UFLAG_MARKED
                          : selection != FINALIZE_WITHOUT_PLACEHOLDER || !(entry.flag & IMG_FLAG_PLACEHOLDER);
        if (!wanted && selection != FINALIZE_MARKED_IMAGES_NORMAL)
            continue;
        if (!wanted)
            entry.flag = IMG_FLAG_PLACEHOLDER;
        if (by_mark)
            entry.uflags &= ~IMG_UFLAG_MARKED;
        selected.images += wanted;
        selected.places.push_back(place);
        selected.pages.push_back({img_list_add(*selected.list, entry), entry});
        if (selected.pages.back().slot <= 0)
            log.fail(FINALIZE_ERR_APPEND_LIST, "ERROR: Unable to append to ->%s<-", path.c_str());
    }
    if (file_list_commit(*selected.list) != 0)
        log.fail(FINALIZE_ERR_APPEND_LIST, "ERROR: Unable to write ->%s<-", path.c_str());
    if (std::ranges::none_of(selected.pages, has_image))
        log.fail(FINALIZE_ERR_NO_OUTPUT, "ERROR: The selected pages hold no image");
    return selected;
}

bool covers_job(file_list_t &selected, cstr capture_path) {
    std::unique_ptr<file_list_t> whole = img_list_open(ktl_gen_file_list_path(capture_path));
    auto wanted = whole ? images_of(*whole) : std::nullopt, done = images_of(selected);
    return wanted && done && std::ranges::includes(*done, *wanted);
}

std::optional<rescan_recovery_t> rescan_recovery(cstr info_file, cstr image) {
    std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open_read(info_file);
    if (!info || info->error || !ktl_cfg_search_item(&info->item, "settings")
        || !ktl_cfg_search_item(&info->item, "format_id"))
        return std::nullopt;
    std::string extension = ktl_cfg_id_get_str(&info->item, "format", "jpg");
    // It comes from the scanner and goes into command lines.
    if (extension.empty()
        || !std::ranges::all_of(extension, [](char c) { return is_letter(c) || is_digit(c); }))
        return std::nullopt;
    return rescan_recovery_t{
        extension, conversion_options(extension, ktl_cfg_id_get_str(&info->item, "settings", ""), image)};
}

} // namespace ktl::finalize
