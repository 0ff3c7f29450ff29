// The file that tells later programs how a page was scanned. They look its items up by name.
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/atomic_file.h"
#include "base/net/tvk_inet.h"
#include "base/text/lex_text.h"
#include "base/text/meta_data.h"
#include "image/tvk_img_check.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/scan/skv_scan_run.h"

#include <ctime>

namespace {

// Stands in the first line of the file as "version=2", before the items.
constexpr int VERSION = 2;

// Writes one item a line: its type, its name and its value, as in "int side 1".
class info_writer {
public:
    explicit info_writer(std::FILE *file) : file_(file) {}

    void text(const char *name, cstr value) {
        std::fprintf(file_, "string %s", name);
        lex_write_str(file_, value.c_str());
        std::fputc('\n', file_);
    }
    // The name may carry the blanks that some lines are aligned with.
    void number(const char *name, std::int64_t value) {
        std::fprintf(file_, "int %s %lli\n", name, static_cast<long long>(value));
    }

private:
    // Borrowed from the atomic_file, so nothing may be written through it after the commit.
    std::FILE *file_;
};

// From pixels to points, when the resolution is known.
void write_points(info_writer &out, const char *name, int pixels, int ppi) {
    // 2480 pixels at 300 ppi give 2480 * 72 / 300 = 595 points, rounded down. The product is
    // formed in 64 bits, so it can't overflow. When either value is 0 the line is left out, not
    // written as 0.
    if (pixels && ppi)
        out.number(name, std::int64_t{pixels} * 72 / ppi);
}

void write_scanner(info_writer &out, const skv_info_t &info) {
    // "scanner-001122334455" has 20 characters; without the last 13, "scanner" remains.
    constexpr std::size_t MAC_PART = 13; // a dash and the address, at the end of host names
    const std::string host = info.r_hostname.value_or("");
    std::string device = info.r_device_name.value_or("");
    // An empty name counts as a missing one. The host name must be longer than the part cut off,
    // or nothing would be left of it and the fixed text is used.
    if (device.empty())
        device =
            host.size() > MAC_PART ? host.substr(0, host.size() - MAC_PART) : "unknown_scanner_device_name";
    out.text("scanner_host_name", info.r_hostname.value_or("unknown_scanner_host_name"));
    out.text("scanner_device_name", device);
    out.text("mac_address", info.r_mac.value_or("unknown_mac_address"));
    out.text("firmware_version", info.firmware_version.value_or("unknown_firmware_version"));
    // The scanner's own id is preferred. Otherwise one is made from its address, or from a fixed
    // address when that is missing too.
    out.text("xmp_uuid", info.uuid ? *info.uuid : meta_data_gen_uuid(info.r_mac.value_or("001122334455")));
    out.number("device_type", info.device_type);
    out.number("device_class", info.device_class);
}

std::string side_text(const tvk_skv_scan_t &scan) {
    // What the session says about the side comes first. Only without it do the duplex flag and
    // then the side in the record decide, so a one-sided page from a duplex scanner is "front".
    if (scan.skv->side)
        return *scan.skv->side;
    if (!scan.skv->info.duplex)
        return "simplex";
    return scan.side ? "back" : "front";
}

} // namespace

// Writes the whole file in one go from the record and the session, and tells SKV_INFO_FUNC only
// when the commit has succeeded. Each way out passes its code through skv_scan_own_error.
int skv_scan_write_info(tvk_skv_scan_t &scan) {
    const tvk_skv_t &skv = *scan.skv;
    scan.tmp_info = skv_scan_new_file(scan, ".info", 0x8);
    atomic_file file(scan.tmp_info);
    std::FILE *stream = file.stream();
    if (!stream) {
        LogPrint(1, "_skv_scan_write_info: ERROR open %s: %s\n", scan.tmp_info.c_str(),
                 file.error().message().c_str());
        return skv_scan_own_error(scan, SKV_API_ERR_FILE_OPEN);
    }
    info_writer out(stream);
    std::fprintf(stream, "version=%d\n\n", VERSION);
    out.text("login_name", tvk_inet_get_login_name());
    out.text("capture_user", tvk_inet_get_login_name());
    write_scanner(out, skv.info);
    // Without a host the line is missing, while the proxy below gets "none" instead.
    if (const auto host = skv_get_host(&skv))
        out.text("scanner_address", host);
    out.text("proxy", skv_get_proxy(&skv).value_or("none"));
    out.text("local_host", tvk_inet_get_local_name());
    if (scan.settings)
        out.text("settings", scan.settings);

    // Taken once, so that the number, the date and the time of day agree even around midnight. It
    // is the time of writing, after the transfers.
    const std::time_t now = std::time(nullptr);
    out.number("scan_time", now);
    out.text("scan_date_str", sprintf_date("%Y-%m-%d", now));
    out.text("scan_time_str", sprintf_date("%H:%M:%S", now));
    // For a PDF run this is PDF, as transfer sets the format that way for every kind of file.
    out.text("format", tvk_get_img_ext(scan.format));
    out.number("   format_id", scan.format);
    out.number("image_par_set", scan.image_par_set);
    out.number("side", scan.side);
    out.number("split_page", scan.split_page);
    out.number("split_mode", scan.split_mode);

    out.number("image_size", scan.image_size);
    out.number("image_width", scan.image_width);
    out.number("image_height", scan.image_height);
    out.number("image_transfer_time", scan.image_transfer_time);
    out.number("image_dpi", scan.image_dpi);
    out.number("image_ppi", scan.image_ppi);
    // The record holds one resolution for both directions, so x and y repeat it. Preview and
    // thumbnail do the same.
    out.number("image_x_dpi", scan.image_dpi);
    out.number("image_y_dpi", scan.image_dpi);
    out.number("preview_size", scan.preview_size);
    out.number("preview_width", scan.preview_width);
    out.number("preview_height", scan.preview_height);
    out.number("preview_dpi", scan.preview_dpi);
    out.number("preview_x_dpi", scan.preview_dpi);
    out.number("preview_y_dpi", scan.preview_dpi);
    out.number("preview_ppi", scan.preview_ppi);
    out.number("preview_transfer_time", scan.preview_transfer_time);
    out.number("thumbnail_size", scan.thumbnail_size);
    out.number("thumbnail_width", scan.thumbnail_width);
    out.number("thumbnail_height", scan.thumbnail_height);
    out.number("thumbnail_dpi", scan.thumbnail_dpi);
    out.number("thumbnail_x_dpi", scan.thumbnail_dpi);
    out.number("thumbnail_y_dpi", scan.thumbnail_dpi);
    out.number("thumbnail_ppi", scan.thumbnail_ppi);
    out.number("thumbnail_transfer_time", scan.thumbnail_transfer_time);
    write_points(out, "image_pwidth", scan.image_width, scan.image_ppi);
    write_points(out, "image_pheight", scan.image_height, scan.image_ppi);
    // The preview's size in points is written only when the image's resolution is known as well.
    if (scan.image_ppi) {
        write_points(out, "preview_pwidth", scan.preview_width, scan.preview_ppi);
        write_points(out, "preview_pheight", scan.preview_height, scan.preview_ppi);
    }
    out.number("pdf_colormode", scan.pdf_colormode);
    out.number("pdf_compr", scan.pdf_compr);
    out.number("pdf_transfer_time", scan.pdf_transfer_time);

    // The blanks only line up the values. The counts for front and back don't yet include this
    // page, because skv_scan_fetch raises them after this step.
    out.number("scan_count_start        ", scan.scan_count_start);
    out.number("scan_count_front        ", scan.scan_count_front);
    out.number("scan_count_back         ", scan.scan_count_back);
    out.number("continuous_counter_start", scan.cont_count_start);
    out.number("continuous_counter      ", scan.cont_count);
    out.number("pages", skv.pages);
    out.text("pages_str", skv.pages_str.value_or("both"));
    out.text("side_str", side_text(scan));
    // The lines added with skv_scan_set_info, each written by the type it was given. Numbers are
    // indented by three blanks.
    for (const skv_scan_info_item_t &item : scan.info) {
        if (const int *number = std::get_if<int>(&item.value))
            out.number(("   " + item.name).c_str(), *number);
        else
            out.text(item.name.c_str(), std::get<std::string>(item.value));
    }
    // Goes out as it is, without quoting, so the text must already consist of lines in the format
    // of this file.
    if (scan.cur_par_info)
        std::fprintf(stream, "%s\n", scan.cur_par_info->c_str());
    out.text("user_text", "");
    if (scan.settings) {
        // Written in pieces because the function for the value prints straight into the stream.
        std::fputs("string skv_xmp_name_space", stream);
        skv_par_str_write_xmp_name_space(stream, scan.settings, &skv.info);
        std::fputc('\n', stream);
    }

    // Like the images, it is synced by whoever keeps it.
    if (const std::error_code error = file.commit(false)) {
        // The single prints above are not checked; a failure shows here, before the callback could
        // be told of the file.
        LogPrint(1, "_skv_scan_write_info: ERROR write %s: %s\n", scan.tmp_info.c_str(),
                 error.message().c_str());
        return skv_scan_own_error(scan, SKV_API_ERR_WRITE_FILE);
    }
    // Cleared only after a successful write, so one file carries the start values and those after
    // it have 0 until they are set again.
    scan.scan_count_start = scan.cont_count_start = 0;
    // The callback finds the finished file under tmp_info, and its result becomes the result of
    // the step.
    return skv_scan_own_error(scan, skv_scan_call(scan, SKV_INFO_FUNC));
}
