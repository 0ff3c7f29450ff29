#include "img-name/index/index_builtin.h"

#include "base/core/format.h"
#include "base/core/host.h"
#include "base/text/lingo.h"
#include "base/text/meta_data.h"
#include "common/ktl_env.h"
#include "common/modes.h"

#include <ctime>

namespace {

struct variable_kind {
    int data_typ, intern, used, declare;
};
// The language predefines these two.
constexpr variable_kind text{INDEX_DATA_STRING, 1, 0, 0}, number{INDEX_DATA_INT, 1, 0, 0};
// A script declares these two when an index string names them,
constexpr variable_kind on_demand{INDEX_DATA_STRING, 0, 0, 0}, in_use{INDEX_DATA_STRING, 0, 1, 0};
// and these two always.
constexpr variable_kind declared{INDEX_DATA_STRING, 0, 1, 1}, function{INDEX_DATA_STRING_FUNC, 0, 1, 1};

struct builtin {
    const char *name;
    variable_kind kind;
    index_wise_t wise;
    std::string def;
    lingo_text help, prompt;
    int min = 0;
};

} // namespace

void tvk_index_get_builtin_list(index_list_t &list) {
    const std::string now = ktl::format("%010lld", static_cast<long long>(std::time(nullptr)));
    const std::string account = ktl::user_name(), user = modes_get_user();
    const builtin builtins[] = {
        {"job_name", text, 0x45ffff, "job-name", lingo_text("index", "Variable: job_name"),
         lingo_text("index", "Job name"), 1},
        {"job_id", text, 0x41ffff, "", lingo_text("index", "Variable: job_id")},
        {"job_info_short", text, 0x219010, "", lingo_text("index", "Variable: job_info_short")},
        {"images", number, 0x21da1a, "0", lingo_text("index", "Variable: images")},
        {"workstation_id", text, 0x21d212, "workstation-id", lingo_text("index", "Variable: workstation_id")},
        {"job_create_time", number, 0x221da1a, now, lingo_text("index", "Variable: job_create_time")},
        {"job_create_user", on_demand, 0x21da1a, "job-create-user",
         lingo_text("index", "Variable: job_create_user")},
        {"current_user", text, 0x219c75, account, lingo_text("index", "Variable: current_user")},
        {"finalize_user", text, 0x219070, account, lingo_text("index", "Variable: finalize_user")},
        {"finalize_path", text, 0x219e7d, "finalize-path", lingo_text("index", "Variable: finalize_path")},
        {"image_path", text, 0x219e7c, "image-path", lingo_text("index", "Variable: image_path")},
        {"image_ext_org", text, 0x21da12, "image-ext-org", lingo_text("index", "Variable: image_ext_org")},
        {"image_full_path", text, 0x219a18, "image-full-path",
         lingo_text("index", "Variable: image_full_path")},
        {"image_name", text, 0x21d210, "image-name", lingo_text("index", "Variable: image_name")},
        {"image_ext", text, 0x21da12, "image-ext", lingo_text("index", "Variable: image_ext")},
        {"preview_full_path", text, 0x219a18, "preview-full-path",
         lingo_text("index", "Variable: preview_full_path")},
        {"preview_name", text, 0x21d210, "preview-name", lingo_text("index", "Variable: preview_name")},
        {"preview_ext", text, 0x21da12, "preview-ext", lingo_text("index", "Variable: preview_ext")},
        {"folpdf_full_path", text, 0x219a78, "folpdf-full-path",
         lingo_text("index", "Variable: folpdf_full_path")},
        {"folpdf_name", text, 0x21d270, "folpdf-name", lingo_text("index", "Variable: folpdf_name")},
        {"folpdf_ext", text, 0x21da72, "folpdf-ext", lingo_text("index", "Variable: folpdf_ext")},
        {"foltif_full_path", text, 0x219a78, "foltif-full-path",
         lingo_text("index", "Variable: foltif_full_path")},
        {"foltif_name", text, 0x21d270, "foltif-name", lingo_text("index", "Variable: foltif_name")},
        {"foltif_ext", text, 0x21da72, "foltif-ext", lingo_text("index", "Variable: foltif_ext")},
        {"pdf_full_path", text, 0x219a18, "pdf-full-path", lingo_text("index", "Variable: pdf_full_path")},
        {"pdf_name", text, 0x21d210, "pdf-name", lingo_text("index", "Variable: pdf_name")},
        {"pdf_ext", text, 0x21da12, "pdf-ext", lingo_text("index", "Variable: pdf_ext")},
        {"tif_full_path", text, 0x219a18, "tif-full-path", lingo_text("index", "Variable: tif_full_path")},
        {"tif_name", text, 0x21d210, "tif-name", lingo_text("index", "Variable: tif_name")},
        {"tif_ext", text, 0x21da12, "tif-ext", lingo_text("index", "Variable: tif_ext")},
        {"tesseract_full_path", text, 0x219a18, "tesseract-full-path",
         lingo_text("index", "Variable: tesseract_full_path")},
        {"tesseract_name", text, 0x21d210, "tesseract-name", lingo_text("index", "Variable: tesseract_name")},
        {"tesseract_ext", text, 0x21da12, "tesseract-ext", lingo_text("index", "Variable: tesseract_ext")},
        {"tesseract_mpage_full_path", text, 0x219a78, "tesseract-mpage-full-path",
         lingo_text("index", "Variable: tesseract_mpage_full_path")},
        {"tesseract_mpage_name", text, 0x21d270, "tesseract-mpage-name",
         lingo_text("index", "Variable: tesseract_mpage_name")},
        {"tesseract_mpage_ext", text, 0x21da72, "tesseract-mpage-ext",
         lingo_text("index", "Variable: tesseract_mpage_ext")},
        {"image_src", text, 0x219a78, "image-src", lingo_text("index", "Variable: image_src")},
        {"preview_src", text, 0x219a78, "preveiw-src", lingo_text("index", "Variable: preview_src")},
        {"image_pos", number, 0x21da12, "0", lingo_text("index", "Variable: image_pos")},
        {"numbering_offset", number, 0x21da12, "0", lingo_text("index", "Variable: numbering_offset")},
        {"page_number", number, 0x21da12, "0", lingo_text("index", "Variable: page_number")},
        {"page_number_reverse", number, 0x21da12, "0", lingo_text("index", "Variable: page_number_reverse")},
        {"colormode", text, 0x21da12, "colormode", lingo_text("index", "Variable: color_mode")},
        {"tiff_compr", text, 0x21da12, "tiff_compr", lingo_text("index", "Variable: tiff_compr")},
        {"fileformat", text, 0x21da12, "fileformat", lingo_text("index", "Variable: file_format")},
        {"docsize", text, 0x21da12, "docsize", lingo_text("index", "Variable: docsize")},
        {"dpi", text, 0x21da12, "dpi", lingo_text("index", "Variable: dpi")},
        {"set_pdf_compr", text, 0x21da12, "pdf_compr", lingo_text("index", "Variable: set_pdf_compr")},
        {"sharpen", text, 0x21da12, "sharpen", lingo_text("index", "Variable: sharpen")},
        {"gamma", text, 0x21da12, "gamma", lingo_text("index", "Variable: gamma")},
        {"contrast", text, 0x21da12, "contrast", lingo_text("index", "Variable: contrast")},
        {"brightness", text, 0x21da12, "brightness", lingo_text("index", "Variable: brightness")},
        {"rotation", text, 0x21da12, "rotation", lingo_text("index", "Variable: rotation")},
        {"login_name", text, 0x21da12, account, lingo_text("index", "Variable: login_name")},
        {"ktl_login_name", text, 0x21da12, user, lingo_text("index", "Variable: ktl_login_name")},
        {"capture_user", text, 0x21da12, account, lingo_text("index", "Variable: capture_user")},
        {"scanner_device_name", text, 0x21da12, "Skarvel Device",
         lingo_text("index", "Variable: scanner_device_name")},
        {"scanner_host_name", text, 0x21da12, "scanner-host-name",
         lingo_text("index", "Variable: scanner_host_name")},
        {"scanner_address", text, 0x21da12, "scanner-address",
         lingo_text("index", "Variable: scanner_address")},
        {"proxy", text, 0x21da12, "proxy", lingo_text("index", "Variable: proxy")},
        {"local_host", text, 0x21da12, "local-host", lingo_text("index", "Variable: local_host")},
        {"settings", text, 0x219210, "settings", lingo_text("index", "Variable: settings")},
        {"scan_time", number, 0x221da12, now, lingo_text("index", "Variable: scan_time")},
        {"masking_counter", number, 0x21da12, "0", lingo_text("index", "Variable: masking_counter")},
        {"masking_name", text, 0x21da12, "", lingo_text("index", "Variable: masking_name")},
        {"continuous_counter", number, 0x21da12, "0", lingo_text("index", "Variable: continuous_counter")},
        {"side", number, 0x21da12, "0", lingo_text("index", "Variable: side")},
        {"side_str", text, 0x21da12, "front", lingo_text("index", "Variable: side_str")},
        {"image_size", number, 0x21da12, "0", lingo_text("index", "Variable: image_size")},
        {"image_height", number, 0x21da12, "0", lingo_text("index", "Variable: image_height")},
        {"image_width", number, 0x21da12, "0", lingo_text("index", "Variable: image_width")},
        {"preview_size", number, 0x21da12, "0", lingo_text("index", "Variable: preview_size")},
        {"preview_height", number, 0x21da12, "0", lingo_text("index", "Variable: preview_height")},
        {"preview_width", number, 0x21da12, "0", lingo_text("index", "Variable: preview_width")},
        {"user_name", text, 0x219a12, "user-name", lingo_text("index", "Variable: user_name")},
        {"user_text", text, 0x219010, "user-text", lingo_text("index", "Variable: user_text")},
        {"vendor_name", text, 0x219010, "Trelvik", lingo_text("index", "Variable: vendor_name")},
        {"file_id", text, 0x219012, "file-id", lingo_text("index", "Variable: file_id")},
        {"meta_data_file", text, 0x219010, "meta-data-file", lingo_text("index", "Variable: meta_data_file")},
        {"skv_xmp_name_space", text, 0x219010, "\n", lingo_text("index", "Variable: skv_xmp_name_space")},
        {"meta_data_string", in_use, 0x219010, "<NoMetaDataString></NoMetaDataString>",
         lingo_text("index", "Variable: meta_data_string")},
        {"xmp_author", declared, 0x6dffff, "Skarvel Technology", lingo_text("index", "Variable: xmp_author"),
         lingo_text("index", "Author")},
        {"xmp_title", declared, 0x6dffff, "Scanned Image", lingo_text("index", "Variable: xmp_title"),
         lingo_text("index", "Title")},
        {"xmp_description", declared, 0x6dffff, "Skarvel Scanner Output",
         lingo_text("index", "Variable: xmp_description"), lingo_text("index", "Description")},
        {"xmp_subject", declared, 0x6dffff, "SKV Scanner Output",
         lingo_text("index", "Variable: xmp_subject"), lingo_text("index", "Subject")},
        {"xmp_rights", declared, 0x6dffff, "This document is protected by copyright laws",
         lingo_text("index", "Variable: xmp_rights"), lingo_text("index", "Rights")},
        {"xmp_copyright", declared, 0x6dffff, "This document is protected by copyright laws",
         lingo_text("index", "Variable: xmp_copyright"), lingo_text("index", "Copyright")},
        {"xmp_creator", declared, 0x6dffff, "Ketterly", lingo_text("index", "Variable: xmp_creator"),
         lingo_text("index", "Creator")},
        {"xmp_keywords", declared, 0x6dffff, "SKV, Scan, Image",
         lingo_text("index", "Variable: xmp_keywords"), lingo_text("index", "Keywords")},
        {"xmp_webstatement", declared, 0x6dffff, "www.example.com",
         lingo_text("index", "Variable: xmp_webstatement"), lingo_text("index", "Webstatement")},
        {"xmp_marker", declared, 0x6dffff, "false", lingo_text("index", "Variable: xmp_marker"),
         lingo_text("index", "Marker")},
        {"xmp_uuid", declared, 0x219070, meta_data_gen_uuid("001122334455"),
         lingo_text("index", "Variable: xmp_uuid"), lingo_text("index", "Universally Unique Identifier")},
        {"md5sum", function, 0x219070, std::string(32, '0'), lingo_text("index", "Function: md5sum"),
         lingo_text("index", "Md5sum string")},
        {"sha256sum", function, 0x219070, std::string(64, '0'), lingo_text("index", "Function: sha256sum"),
         lingo_text("index", "Sha256 string")},
        {"xmp_create_date", in_use, 0x61ffff, "1970-01-01T00:00:00Z",
         lingo_text("index", "Variable: xmp_create_date"), lingo_text("index", "Xmp create date")},
        {"tifftag_create_date", in_use, 0x61ffff, "1970:01:01 00:00:00",
         lingo_text("index", "Variable: tifftag_create_date"), lingo_text("index", "Tifftag create date")},
        {"tifftag_artist", declared, 0x6dffff, "", lingo_text("index", "Variable: tifftag_artist"),
         lingo_text("index", "Artist")},
        {"tifftag_documentname", declared, 0x6dffff, "",
         lingo_text("index", "Variable: tifftag_documentname"), lingo_text("index", "Documentname")},
        {"tifftag_copyright", declared, 0x6dffff, "", lingo_text("index", "Variable: tifftag_copyright"),
         lingo_text("index", "Copyright")},
        {"tifftag_image_description", declared, 0x6dffff, "",
         lingo_text("index", "Variable: tifftag_image_description"),
         lingo_text("index", "Image Description")},
        {"firmware_version", in_use, 0x219010, "firmware-version",
         lingo_text("index", "Variable: firmware_version"), lingo_text("index", "Firmware version")},
        {"ktl_version", in_use, 0x219010, KTL_VERSION, lingo_text("index", "Variable: ktl_version"),
         lingo_text("index", "KTL version")},
        {"application", text, 0x219070, "application", lingo_text("index", "Variable: application")},
        {"ktl_current_user", text, 0x219070, user, lingo_text("index", "Variable: ktl_current_user")},
        {"ktl_finalize_user", text, 0x219070, user, lingo_text("index", "Variable: ktl_finalize_user")},
        {"ktl_job_create_user", on_demand, 0x21da1a, "ktl-job-create-user",
         lingo_text("index", "Variable: ktl_job_create_user")},
        {"ktl_capture_user", on_demand, 0x219070, user, lingo_text("index", "Variable: ktl_capture_user")},
        {"operating_system", text, 0x21da1a, "operating-system",
         lingo_text("index", "Variable: operating_system")},
        {"usr_msg_history", text, 0x219a10, "no-img-msg-available",
         lingo_text("index", "Variable: usr_msg_history")},
        {"xml_usr_msg_history", text, 0x219a10, "no-img-msg-available",
         lingo_text("index", "Variable: xml_usr_msg_history")},
    };
    for (const builtin &row : builtins)
        tvk_index_list_append(list, {.used = row.kind.used,
                                     .min = row.min,
                                     .wise = row.wise,
                                     .typ = INDEX_TYP_BUILTIN,
                                     .data_typ = row.kind.data_typ,
                                     .declare = row.kind.declare,
                                     .intern = row.kind.intern,
                                     .prompt = cstr(row.prompt.str()).str(),
                                     .var = row.name,
                                     .def = row.def,
                                     .help = row.help.str()});
}
