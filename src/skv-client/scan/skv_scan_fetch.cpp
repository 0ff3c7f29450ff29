/*
 * Fetches the files of one page from the scanner and leaves their names and figures in the scan
 * record. skv_scan_fetch runs the steps in a fixed order: checks of the announced sizes, preview,
 * thumbnail, image, PDF and last the info file, which writes down what the earlier steps stored.
 * The transfers share one routine, which a constant kind_t record steers and which calls back
 * before and after each file. The file number in the record goes up only at the end, so the files
 * of a page differ just in their extension.
 */
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "image/tvk_img_check.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/scan/skv_scan_run.h"
#include "skv-client/session/skv_request.h"

namespace {

// A kind of file that the scanner delivers. The status and the callback after the transfer have the next
// numbers.
struct kind_t {
    int status_before;
    int callback_before;
    const char *extension;
    // Matched against capture_dir_flags to choose the folder.
    unsigned dir_flag;
    // Also tells transfer which size to read and how to treat errors.
    int (*fetch)(tvk_skv_t *s, cstr file);
};
constexpr kind_t IMAGE = {SKV_STATUS_IMAGE, SKV_BEFORE_IMAGE_FUNC, ".image", 0x1, skv_image_to_file};
constexpr kind_t PREVIEW = {SKV_STATUS_PREVIEW, SKV_BEFORE_PREVIEW_FUNC, ".preview", 0x2,
                            skv_preview_to_file};
// Comes through the same request as the preview, so its size is read from preview_size and its
// errors are treated like those of a preview.
constexpr kind_t THUMBNAIL = {SKV_STATUS_THUMBNAIL, SKV_BEFORE_THUMBNAIL_FUNC, ".thumbnail", 0x4,
                              skv_preview_to_file};
// Shares status 10 and 11 with the image but has callbacks of its own. transfer knows it by its
// address, so pass this constant and not a copy.
constexpr kind_t PDF_FILE = {SKV_STATUS_IMAGE, SKV_BEFORE_SPECIAL_FUNC, ".pdf", 0x10, skv_image_to_file};

// Runs callbacks, which may ask the scanner something else, between a reply and its step's end. Gives `code`.
int tell(tvk_skv_scan_t &scan, int code, const std::function<void()> &callbacks) {
    // A callback's own request could replace the result in the session, which is still needed to
    // judge a non-zero code.
    if (code)
        skv_keeping_result(*scan.skv, callbacks);
    else
        callbacks();
    return code;
}

// Fetches into `file`. `figures` is called with the file complete and handed over.
int transfer(tvk_skv_scan_t &scan, const kind_t &kind, std::string &file, std::int64_t &size,
             const std::function<void()> &figures) {
    tvk_skv_t &skv = *scan.skv;
    skv_scan_call(scan, SKV_STATUS_FUNC, kind.status_before);
    // Stored before the callback runs, so that it can already read the name.
    file = skv_scan_new_file(scan, kind.extension, kind.dir_flag);
    skv_scan_call(scan, kind.callback_before);
    int code = kind.fetch(&skv, file);
    // A truncated TIFF or JPEG still counts as a file. This is evaluated anew at each call because
    // the PDF test below may change the code.
    const auto has_file = [&] {
        return code == 0 || code == SKV_API_ERR_TIFF_TRUNCATED || code == SKV_API_ERR_JPEG_TRUNCATED;
    };
    // The scanner answered with another format, so the code becomes an error and the file is
    // deleted below.
    if (has_file() && &kind == &PDF_FILE && skv.imgType != IMG_TYPE_PDF)
        code = SKV_API_ERR_TRANSFER_IMAGE;
    const bool preview = kind.fetch == skv_preview_to_file;
    if (!has_file()) {
        tvk_unlink(file);
        // After a warning the page would be stored without its image.
        return preview ? code : skv_scan_own_error(scan, code);
    }
    scan.format = scan.pdf_file ? IMG_TYPE_PDF : skv.imgType;
    size = preview ? skv.preview_size : skv.image_size;
    int refused = 0;
    // The end numbers are one higher: an image has status 10 and then 11, a PDF callback 6 and
    // then 7.
    tell(scan, code, [&] {
        refused = skv_scan_call(scan, kind.callback_before + 1);
        if (!refused)
            skv_scan_call(scan, SKV_STATUS_FUNC, kind.status_before + 1);
    });
    // A refusal skips the end status and the figures. For an image or PDF the callback's own
    // number is passed on.
    if (refused)
        return skv_scan_own_error(scan, preview ? SKV_API_ERR_INTERUPTED : refused);
    figures();
    return code;
}

// Whether the size that the scanner announced is not that of the image: it cuts out the document, or an area.
bool crops_after_check(const tvk_skv_scan_t &scan) {
    // Without settings the text is empty, and only the image parameter lists decide.
    const std::string size = skv_par_str_get_par(scan.settings, "docsize").value_or("");
    return size == "auto" || size.starts_with("crop") || !scan.par_image.par_list.empty()
           || !scan.par_image_front.par_list.empty() || !scan.par_image_back.par_list.empty();
}

int fetch_image(tvk_skv_scan_t &scan) {
    // Saved here because the transfer overwrites both.
    const int width = scan.image_width, lines = scan.image_height; // as announced
    const int code = transfer(scan, IMAGE, scan.tmp_image, scan.image_size, [&] {
        scan.image_width = scan.skv->image_w;
        scan.image_height = scan.skv->image_h;
    });
    // Some leave out an incomplete row of blocks.
    const bool is_short = scan.image_width == width && scan.image_height < lines - lines / 100;
    // With 3508 lines announced, 3508 - 35 = 3473 are still enough and 3472 bring the warning.
    // Without a check before, the announced height is 0 and nothing counts as short.
    if (code == 0 && is_short && scan.format != IMG_TYPE_TIFF && !crops_after_check(scan))
        skv_scan_warn(scan, SKV_API_WARN_FEWER_LINES, "");
    return code;
}

int fetch_pdf(tvk_skv_scan_t &scan) {
    std::int64_t size; // the figures stay those of the image
    return transfer(scan, PDF_FILE, scan.tmp_special, size, [] {});
}

int check_preview(tvk_skv_scan_t &scan) {
    const tvk_skv_t &skv = *scan.skv;
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_CHECK_PREVIEW);
    const int code = skv_check_preview(scan.skv.get());
    // A warning that still brought a width goes on, and its code is returned after the callback.
    // Otherwise the figures stay at the 0 that skv_scan_fetch has set for width and height.
    if (code && (!skv_reply_counts(skv, code) || skv.preview_w == 0)) {
        LogPrint(1, "_skv_scan_check_preview: ERROR %d\n", code);
        return code;
    }
    scan.preview_width = skv.preview_w;
    scan.preview_height = skv.preview_h;
    scan.preview_dpi = skv.preview_dpi;
    scan.preview_ppi = skv.preview_ppi;
    return tell(scan, code, [&] { skv_scan_call(scan, SKV_AFTER_CHECK_PREVIEW_FUNC); });
}

// Replaces only width and height by what really came; the resolution stays as the check left it.
int fetch_preview(tvk_skv_scan_t &scan) {
    return transfer(scan, PREVIEW, scan.tmp_preview, scan.preview_size, [&] {
        scan.preview_width = scan.skv->preview_w;
        scan.preview_height = scan.skv->preview_h;
    });
}

int fetch_thumbnail(tvk_skv_scan_t &scan) {
    const tvk_skv_t &skv = *scan.skv;
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_CHECK_THUMBNAIL);
    // Only logged: the transfer is tried all the same.
    if (const int code = skv_check_preview(scan.skv.get()))
        LogPrint(1, "_skv_scan_get_thumbnail: ERROR %d\n", code);
    // Taken from the check, as the transfer below stores no figures but the size.
    scan.thumbnail_width = skv.preview_w;
    scan.thumbnail_height = skv.preview_h;
    scan.thumbnail_dpi = skv.preview_dpi;
    scan.thumbnail_ppi = skv.preview_ppi;
    skv_scan_call(scan, SKV_AFTER_CHECK_THUMBNAIL_FUNC);
    return transfer(scan, THUMBNAIL, scan.tmp_thumbnail, scan.thumbnail_size, [] {});
}

} // namespace

std::string skv_scan_new_file(const tvk_skv_scan_t &scan, const char *extension, unsigned dir_flag) {
    // Prefix "a" and number 7 give "a00007.image".
    const std::string name =
        ktl::format("%s%05d%s", scan.tmp_prefix.value_or("").c_str(), scan.image_nr, extension);
    // With flags 0x3, images and previews go to capture_dir, but an info file (0x8) goes to
    // tmp_dir.
    const auto &dir = scan.capture_dir && scan.capture_dir_flags & dir_flag ? scan.capture_dir : scan.tmp_dir;
    const std::string path = dir ? gen_path({dir, name}) : name;
    // Removes a leftover of the same name, which could pass for the new file if the step fails.
    tvk_unlink(path);
    return path;
}

int skv_scan_check_image(tvk_skv_scan_t &scan) {
    const tvk_skv_t &skv = *scan.skv;
    skv_scan_call(scan, SKV_STATUS_FUNC, SKV_STATUS_CHECK_IMAGE);
    const int code = skv_check_image(scan.skv.get());
    if (code && (!skv_reply_counts(skv, code) || skv.image_w == 0)) {
        LogPrint(1, "_skv_scan_check_image: ERROR %d\n", code);
        return code;
    }
    scan.image_width = skv.image_w;
    scan.image_height = skv.image_h;
    scan.image_dpi = skv.image_dpi;
    scan.image_ppi = skv.image_ppi;
    return tell(scan, code, [&] { skv_scan_call(scan, SKV_AFTER_CHECK_IMAGE_FUNC); });
}

void skv_scan_fetch(tvk_skv_scan_t &scan) {
    // Read once, so a change of the mode during the callbacks does not affect this page.
    const unsigned mode = scan.mode;
    const tvk_skv_t &skv = *scan.skv;
    // The code of a step is not looked at here; skv_scan_step deals with it.
    const auto step = [&](const char *name, int (*function)(tvk_skv_scan_t &)) {
        skv_scan_step(scan, name, [&] { return function(scan); });
    };
    const auto set = [&](cstr par) {
        skv_scan_step(scan, "set", [&] { return skv_par_set(scan.skv.get(), par); });
    };

    if (scan.pdf_file)
        set(scan.pdf_par);
    // Cleared so that fetch_image does not compare with the figures of the page before.
    scan.preview_width = scan.preview_height = scan.image_width = scan.image_height = 0;
    if (mode & SKV_MODE_CHECK_PREVIEW)
        step("check preview", check_preview);
    if (mode & SKV_MODE_CHECK_IMAGE)
        step("check image", skv_scan_check_image);

    scan.preview_transfer_time = scan.thumbnail_transfer_time = 0;
    scan.image_transfer_time = scan.pdf_transfer_time = 0;
    if (mode & SKV_MODE_PREVIEW) {
        step("preview", fetch_preview);
        // Belongs to the latest transfer, so it must be read before the next one begins.
        scan.preview_transfer_time = skv.receive_time;
    }
    if (mode & SKV_MODE_THUMBNAIL) {
        step("thumbnail", fetch_thumbnail);
        scan.thumbnail_transfer_time = skv.receive_time;
    }
    if (mode & SKV_MODE_IMAGE) {
        step("image", fetch_image);
        scan.image_transfer_time = skv.receive_time;
        // The page is fetched a second time, now as PDF, next to the image file.
        if (scan.pdf_file) {
            set("fileformat:pdf");
            step("pdf", fetch_pdf);
            scan.pdf_transfer_time = skv.receive_time;
        }
    }
    // Must follow the transfers, whose figures it writes, and come before the counters move, as
    // its name uses image_nr.
    if (mode & SKV_MODE_INFO) {
        step("info file", skv_scan_write_info);
        skv_scan_ask(scan, SKV_AFTER_INFO_FUNC);
    }
    (scan.side ? scan.scan_count_back : scan.scan_count_front)++;
    scan.image_nr++;
    scan.image_count++;
}
