/*
 * Supplies the index variables and functions that exist without being defined by a user, together
 * with where each may be used, its default and its help text. The data is one table whose rows
 * combine a variable_kind, which says how a script treats the name, with a set of places built
 * from the masks above it. The table is built anew on each call, because some defaults depend on
 * the current time and user. Its rows are then appended to the caller's list in table order.
 */
#include "img-name/index/index_builtin.h"

#include "base/core/format.h"
#include "base/core/host.h"
#include "base/text/lingo.h"
#include "base/text/meta_data.h"
#include "common/ktl_env.h"
#include "common/modes.h"

#include <ctime>

namespace {

// The constants below fill this by position, and all fields are int, so exchanging two fields
// would still compile while changing the meaning of each constant. The values go unchanged into
// the list entry. For example, in_use is a string with used 1 and declare 0, while declared has
// both set to 1.
struct variable_kind {
    int data_typ, intern, used, declare;
};
// The language predefines these two.
constexpr variable_kind text{INDEX_DATA_STRING, 1, 0, 0}, number{INDEX_DATA_INT, 1, 0, 0};
// A script declares these two when an index string names them,
constexpr variable_kind on_demand{INDEX_DATA_STRING, 0, 0, 0}, in_use{INDEX_DATA_STRING, 0, 1, 0};
// and these two always.
constexpr variable_kind declared{INDEX_DATA_STRING, 0, 1, 1}, function{INDEX_DATA_STRING_FUNC, 0, 1, 1};

// Sets of places, for the values that belong there.
constexpr index_wise_t entries = INDEX_FOR_TRACE_ENTRY | INDEX_FOR_TRACE_ENTRY_PREFIX
                                 | INDEX_FOR_TRACE_ENTRY_POSTFIX | INDEX_FOR_TEXT_ENTRY
                                 | INDEX_FOR_META_DATA_SET;
// Prefix and postfix of the trace itself, not those of a single entry, which are already part of
// entries. A row adds this set when its value also belongs there: finalize_user has entries and
// frames, job_info_short only entries.
constexpr index_wise_t frames = INDEX_FOR_TRACE_PREFIX | INDEX_FOR_TRACE_POSTFIX;
// Added for values that can form part of a folder name. INDEX_FOR_IMAGE_PATH is left out on
// purpose of the masks: current_user and finalize_path add it themselves, while image_path goes
// without it and so is not offered for building its own value.
constexpr index_wise_t folders = INDEX_FOR_TRACE_PATH | INDEX_FOR_TEXT_PATH;
// For values that are whole paths. It lacks INDEX_FOR_IMAGE_NAME and INDEX_FOR_MPAGE_NAME, so that
// a path is not offered as part of a file name. It is also the only one of these masks with
// INDEX_FOR_TRACE_FILE.
constexpr index_wise_t for_path =
    entries | INDEX_FOR_FINALIZE_BATCH | INDEX_FOR_TEXT_FILE | INDEX_FOR_TRACE_FILE;
// For names of files. INDEX_FOR_IMAGE_NAME is missing here, so image_name, which uses this mask,
// is not offered for composing the image name itself. A row that fits there adds the flag, as
// workstation_id does.
constexpr index_wise_t for_name = entries | INDEX_FOR_FINALIZE_BATCH | INDEX_FOR_MPAGE_NAME;
// The widest of the sets, for short values such as counters, extensions and scan settings. It
// still lacks INDEX_FOR_TRACE_FILE, so rows like images, job_create_time and operating_system add
// that by hand. A change here reaches more than half of the table; where only one variable should
// differ, change its row.
constexpr index_wise_t for_value = for_name | INDEX_FOR_TEXT_FILE | INDEX_FOR_IMAGE_NAME;
// Everything in the default except the index fields of a job and of a page. The two creation dates
// use it as it stands, and job_id takes away INDEX_FOR_META_DATA_SET as well. By contrast job_name
// keeps INDEX_FOR_JOB_INDEX and loses only the page's flag, besides the one for meta data.
constexpr index_wise_t no_form = INDEX_WISE_DEFAULT & ~(INDEX_FOR_JOB_INDEX | INDEX_FOR_PAGE_INDEX);

// One row of the table, filled by position. A row may stop after help, which leaves prompt
// default-constructed and min 0; to give a min, a row has to give a prompt too, as job_name does
// with 1.
struct builtin {
    // Points to a string literal in the table, so it needs no copy until the list entry takes it
    // over.
    const char *name;
    variable_kind kind;
    index_wise_t wise;
    // An owned string and not a pointer, because some rows compute their default: the time, the
    // user names, a generated uuid and the runs of zeros. Numbers are given as text too, "0" for a
    // counter.
    std::string def;
    // Held as lingo_text and turned into strings by str() only when the row is appended.
    lingo_text help, prompt;
    int min = 0;
};

} // namespace

// Appends to the list and does not clear it, so entries already there stay and a second call on
// the same list would add the rows again.
void tvk_index_get_builtin_list(index_list_t &list) {
    // Seconds since 1970, padded with zeros to ten digits: 86400 would become "0000086400", while
    // a present-day time fills the width by itself. It is taken once, so job_create_time and
    // scan_time get the same default.
    const std::string now = ktl::format("%010lld", static_cast<long long>(std::time(nullptr)));
    // Two different notions of the user: account comes from the system and serves capture_user,
    // login_name, current_user and finalize_user, while user comes from the modes and serves the
    // variables beginning with ktl_, such as ktl_login_name and ktl_current_user.
    const std::string account = ktl::user_name(), user = modes_get_user();
    // Not static, since a static table would freeze the time, the users and the uuid at the first
    // call. Many defaults are just the name with hyphens, "image-ext" for image_ext, so they show
    // where a value would stand. Others have the shape of the real value: 32 zeros for md5sum and
    // 64 for sha256sum, as many as the hex digits of those digests, and the start of 1970 for the
    // two creation dates, written once in the XMP and once in the TIFF manner.
    const builtin builtins[] = {
        {"job_name", text, INDEX_WISE_DEFAULT & ~(INDEX_FOR_PAGE_INDEX | INDEX_FOR_META_DATA_SET), "job-name",
         lingo_text("index", "Variable: job_name"), lingo_text("index", "Job name"), 1},
        {"job_id", text, no_form & ~INDEX_FOR_META_DATA_SET, "", lingo_text("index", "Variable: job_id")},
        {"job_info_short", text, entries, "", lingo_text("index", "Variable: job_info_short")},
        {"images", number, for_value | INDEX_FOR_TRACE_FILE, "0", lingo_text("index", "Variable: images")},
        {"workstation_id", text, for_name | INDEX_FOR_IMAGE_NAME, "workstation-id",
         lingo_text("index", "Variable: workstation_id")},
        {"job_create_time", number, for_value | INDEX_FOR_TRACE_FILE | INDEX_FOR_DATE_TIME, now,
         lingo_text("index", "Variable: job_create_time")},
        {"job_create_user", on_demand, for_value | INDEX_FOR_TRACE_FILE, "job-create-user",
         lingo_text("index", "Variable: job_create_user")},
        {"current_user", text, entries | frames | folders | INDEX_FOR_IMAGE_PATH | INDEX_FOR_TEXT_FILE,
         account, lingo_text("index", "Variable: current_user")},
        {"finalize_user", text, entries | frames, account, lingo_text("index", "Variable: finalize_user")},
        {"finalize_path", text, for_path | frames | folders | INDEX_FOR_IMAGE_PATH, "finalize-path",
         lingo_text("index", "Variable: finalize_path")},
        {"image_path", text, for_path | frames | folders, "image-path",
         lingo_text("index", "Variable: image_path")},
        {"image_ext_org", text, for_value, "image-ext-org", lingo_text("index", "Variable: image_ext_org")},
        {"image_full_path", text, for_path, "image-full-path",
         lingo_text("index", "Variable: image_full_path")},
        {"image_name", text, for_name, "image-name", lingo_text("index", "Variable: image_name")},
        {"image_ext", text, for_value, "image-ext", lingo_text("index", "Variable: image_ext")},
        {"preview_full_path", text, for_path, "preview-full-path",
         lingo_text("index", "Variable: preview_full_path")},
        {"preview_name", text, for_name, "preview-name", lingo_text("index", "Variable: preview_name")},
        {"preview_ext", text, for_value, "preview-ext", lingo_text("index", "Variable: preview_ext")},
        {"folpdf_full_path", text, for_path | frames, "folpdf-full-path",
         lingo_text("index", "Variable: folpdf_full_path")},
        {"folpdf_name", text, for_name | frames, "folpdf-name", lingo_text("index", "Variable: folpdf_name")},
        {"folpdf_ext", text, for_value | frames, "folpdf-ext", lingo_text("index", "Variable: folpdf_ext")},
        {"foltif_full_path", text, for_path | frames, "foltif-full-path",
         lingo_text("index", "Variable: foltif_full_path")},
        {"foltif_name", text, for_name | frames, "foltif-name", lingo_text("index", "Variable: foltif_name")},
        {"foltif_ext", text, for_value | frames, "foltif-ext", lingo_text("index", "Variable: foltif_ext")},
        {"pdf_full_path", text, for_path, "pdf-full-path", lingo_text("index", "Variable: pdf_full_path")},
        {"pdf_name", text, for_name, "pdf-name", lingo_text("index", "Variable: pdf_name")},
        {"pdf_ext", text, for_value, "pdf-ext", lingo_text("index", "Variable: pdf_ext")},
        {"tif_full_path", text, for_path, "tif-full-path", lingo_text("index", "Variable: tif_full_path")},
        {"tif_name", text, for_name, "tif-name", lingo_text("index", "Variable: tif_name")},
        {"tif_ext", text, for_value, "tif-ext", lingo_text("index", "Variable: tif_ext")},
        {"tesseract_full_path", text, for_path, "tesseract-full-path",
         lingo_text("index", "Variable: tesseract_full_path")},
        {"tesseract_name", text, for_name, "tesseract-name", lingo_text("index", "Variable: tesseract_name")},
        {"tesseract_ext", text, for_value, "tesseract-ext", lingo_text("index", "Variable: tesseract_ext")},
        {"tesseract_mpage_full_path", text, for_path | frames, "tesseract-mpage-full-path",
         lingo_text("index", "Variable: tesseract_mpage_full_path")},
        {"tesseract_mpage_name", text, for_name | frames, "tesseract-mpage-name",
         lingo_text("index", "Variable: tesseract_mpage_name")},
        {"tesseract_mpage_ext", text, for_value | frames, "tesseract-mpage-ext",
         lingo_text("index", "Variable: tesseract_mpage_ext")},
        {"image_src", text, for_path | frames, "image-src", lingo_text("index", "Variable: image_src")},
        {"preview_src", text, for_path | frames, "preveiw-src", lingo_text("index", "Variable: preview_src")},
        {"image_pos", number, for_value, "0", lingo_text("index", "Variable: image_pos")},
        {"numbering_offset", number, for_value, "0", lingo_text("index", "Variable: numbering_offset")},
        {"page_number", number, for_value, "0", lingo_text("index", "Variable: page_number")},
        {"page_number_reverse", number, for_value, "0", lingo_text("index", "Variable: page_number_reverse")},
        {"colormode", text, for_value, "colormode", lingo_text("index", "Variable: color_mode")},
        {"tiff_compr", text, for_value, "tiff_compr", lingo_text("index", "Variable: tiff_compr")},
        {"fileformat", text, for_value, "fileformat", lingo_text("index", "Variable: file_format")},
        {"docsize", text, for_value, "docsize", lingo_text("index", "Variable: docsize")},
        {"dpi", text, for_value, "dpi", lingo_text("index", "Variable: dpi")},
        {"set_pdf_compr", text, for_value, "pdf_compr", lingo_text("index", "Variable: set_pdf_compr")},
        {"sharpen", text, for_value, "sharpen", lingo_text("index", "Variable: sharpen")},
        {"gamma", text, for_value, "gamma", lingo_text("index", "Variable: gamma")},
        {"contrast", text, for_value, "contrast", lingo_text("index", "Variable: contrast")},
        {"brightness", text, for_value, "brightness", lingo_text("index", "Variable: brightness")},
        {"rotation", text, for_value, "rotation", lingo_text("index", "Variable: rotation")},
        {"login_name", text, for_value, account, lingo_text("index", "Variable: login_name")},
        {"ktl_login_name", text, for_value, user, lingo_text("index", "Variable: ktl_login_name")},
        {"capture_user", text, for_value, account, lingo_text("index", "Variable: capture_user")},
        {"scanner_device_name", text, for_value, "Skarvel Device",
         lingo_text("index", "Variable: scanner_device_name")},
        {"scanner_host_name", text, for_value, "scanner-host-name",
         lingo_text("index", "Variable: scanner_host_name")},
        {"scanner_address", text, for_value, "scanner-address",
         lingo_text("index", "Variable: scanner_address")},
        {"proxy", text, for_value, "proxy", lingo_text("index", "Variable: proxy")},
        {"local_host", text, for_value, "local-host", lingo_text("index", "Variable: local_host")},
        {"settings", text, entries | INDEX_FOR_FINALIZE_BATCH, "settings",
         lingo_text("index", "Variable: settings")},
        {"scan_time", number, for_value | INDEX_FOR_DATE_TIME, now,
         lingo_text("index", "Variable: scan_time")},
        {"masking_counter", number, for_value, "0", lingo_text("index", "Variable: masking_counter")},
        {"masking_name", text, for_value, "", lingo_text("index", "Variable: masking_name")},
        {"continuous_counter", number, for_value, "0", lingo_text("index", "Variable: continuous_counter")},
        {"side", number, for_value, "0", lingo_text("index", "Variable: side")},
        {"side_str", text, for_value, "front", lingo_text("index", "Variable: side_str")},
        {"image_size", number, for_value, "0", lingo_text("index", "Variable: image_size")},
        {"image_height", number, for_value, "0", lingo_text("index", "Variable: image_height")},
        {"image_width", number, for_value, "0", lingo_text("index", "Variable: image_width")},
        {"preview_size", number, for_value, "0", lingo_text("index", "Variable: preview_size")},
        {"preview_height", number, for_value, "0", lingo_text("index", "Variable: preview_height")},
        {"preview_width", number, for_value, "0", lingo_text("index", "Variable: preview_width")},
        {"user_name", text, entries | INDEX_FOR_FINALIZE_BATCH | INDEX_FOR_TEXT_FILE | INDEX_FOR_IMAGE_NAME,
         "user-name", lingo_text("index", "Variable: user_name")},
        {"user_text", text, entries, "user-text", lingo_text("index", "Variable: user_text")},
        {"vendor_name", text, entries, "Trelvik", lingo_text("index", "Variable: vendor_name")},
        {"file_id", text, entries | INDEX_FOR_IMAGE_NAME, "file-id",
         lingo_text("index", "Variable: file_id")},
        {"meta_data_file", text, entries, "meta-data-file", lingo_text("index", "Variable: meta_data_file")},
        {"skv_xmp_name_space", text, entries, "\n", lingo_text("index", "Variable: skv_xmp_name_space")},
        {"meta_data_string", in_use, entries, "<NoMetaDataString></NoMetaDataString>",
         lingo_text("index", "Variable: meta_data_string")},
        {"xmp_author", declared, INDEX_WISE_DEFAULT, "Skarvel Technology",
         lingo_text("index", "Variable: xmp_author"), lingo_text("index", "Author")},
        {"xmp_title", declared, INDEX_WISE_DEFAULT, "Scanned Image",
         lingo_text("index", "Variable: xmp_title"), lingo_text("index", "Title")},
        {"xmp_description", declared, INDEX_WISE_DEFAULT, "Skarvel Scanner Output",
         lingo_text("index", "Variable: xmp_description"), lingo_text("index", "Description")},
        {"xmp_subject", declared, INDEX_WISE_DEFAULT, "SKV Scanner Output",
         lingo_text("index", "Variable: xmp_subject"), lingo_text("index", "Subject")},
        {"xmp_rights", declared, INDEX_WISE_DEFAULT, "This document is protected by copyright laws",
         lingo_text("index", "Variable: xmp_rights"), lingo_text("index", "Rights")},
        {"xmp_copyright", declared, INDEX_WISE_DEFAULT, "This document is protected by copyright laws",
         lingo_text("index", "Variable: xmp_copyright"), lingo_text("index", "Copyright")},
        {"xmp_creator", declared, INDEX_WISE_DEFAULT, "Ketterly",
         lingo_text("index", "Variable: xmp_creator"), lingo_text("index", "Creator")},
        {"xmp_keywords", declared, INDEX_WISE_DEFAULT, "SKV, Scan, Image",
         lingo_text("index", "Variable: xmp_keywords"), lingo_text("index", "Keywords")},
        {"xmp_webstatement", declared, INDEX_WISE_DEFAULT, "www.example.com",
         lingo_text("index", "Variable: xmp_webstatement"), lingo_text("index", "Webstatement")},
        {"xmp_marker", declared, INDEX_WISE_DEFAULT, "false", lingo_text("index", "Variable: xmp_marker"),
         lingo_text("index", "Marker")},
        {"xmp_uuid", declared, entries | frames, meta_data_gen_uuid("001122334455"),
         lingo_text("index", "Variable: xmp_uuid"), lingo_text("index", "Universally Unique Identifier")},
        {"md5sum", function, entries | frames, std::string(32, '0'), lingo_text("index", "Function: md5sum"),
         lingo_text("index", "Md5sum string")},
        {"sha256sum", function, entries | frames, std::string(64, '0'),
         lingo_text("index", "Function: sha256sum"), lingo_text("index", "Sha256 string")},
        {"xmp_create_date", in_use, no_form, "1970-01-01T00:00:00Z",
         lingo_text("index", "Variable: xmp_create_date"), lingo_text("index", "Xmp create date")},
        {"tifftag_create_date", in_use, no_form, "1970:01:01 00:00:00",
         lingo_text("index", "Variable: tifftag_create_date"), lingo_text("index", "Tifftag create date")},
        {"tifftag_artist", declared, INDEX_WISE_DEFAULT, "", lingo_text("index", "Variable: tifftag_artist"),
         lingo_text("index", "Artist")},
        {"tifftag_documentname", declared, INDEX_WISE_DEFAULT, "",
         lingo_text("index", "Variable: tifftag_documentname"), lingo_text("index", "Documentname")},
        {"tifftag_copyright", declared, INDEX_WISE_DEFAULT, "",
         lingo_text("index", "Variable: tifftag_copyright"), lingo_text("index", "Copyright")},
        {"tifftag_image_description", declared, INDEX_WISE_DEFAULT, "",
         lingo_text("index", "Variable: tifftag_image_description"),
         lingo_text("index", "Image Description")},
        {"firmware_version", in_use, entries, "firmware-version",
         lingo_text("index", "Variable: firmware_version"), lingo_text("index", "Firmware version")},
        {"ktl_version", in_use, entries, KTL_VERSION, lingo_text("index", "Variable: ktl_version"),
         lingo_text("index", "KTL version")},
        {"application", text, entries | frames, "application", lingo_text("index", "Variable: application")},
        {"ktl_current_user", text, entries | frames, user, lingo_text("index", "Variable: ktl_current_user")},
        {"ktl_finalize_user", text, entries | frames, user,
         lingo_text("index", "Variable: ktl_finalize_user")},
        {"ktl_job_create_user", on_demand, for_value | INDEX_FOR_TRACE_FILE, "ktl-job-create-user",
         lingo_text("index", "Variable: ktl_job_create_user")},
        {"ktl_capture_user", on_demand, entries | frames, user,
         lingo_text("index", "Variable: ktl_capture_user")},
        {"operating_system", text, for_value | INDEX_FOR_TRACE_FILE, "operating-system",
         lingo_text("index", "Variable: operating_system")},
        {"usr_msg_history", text, entries | INDEX_FOR_FINALIZE_BATCH | INDEX_FOR_TEXT_FILE,
         "no-img-msg-available", lingo_text("index", "Variable: usr_msg_history")},
        {"xml_usr_msg_history", text, entries | INDEX_FOR_FINALIZE_BATCH | INDEX_FOR_TEXT_FILE,
         "no-img-msg-available", lingo_text("index", "Variable: xml_usr_msg_history")},
    };
    // Spreads the kind of the row over the separate fields of the entry and marks each one as
    // INDEX_TYP_BUILTIN. The designated initialisers have to follow the order in which the entry
    // type declares its members, or the code does not compile; members not named here get their
    // default. The prompt, which many rows leave out, takes the way over cstr to become a
    // std::string, while help is given in each row and is passed on directly.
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
