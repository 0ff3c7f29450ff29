// The variables that every script has from its start.
#include "img-name/predefined.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "common/ktl_env.h"
#include "common/modes.h"
#include "common/shared_files.h"
#include "common/tesseract.h"
#include "img-name/name_words.h"
#include "img-name/page_path.h"

#include <algorithm>
#include <ctime>

namespace {

// One entry here both makes the variable, as an int, and lets name_is_predefined_variable find it.
// It starts at 0 unless start_number singles it out. A name must not stand in the string table as
// well: the int is made first, and the later string would be refused for its type without a
// message.
constexpr const char *int_variables[] = {
    // clang-format off
    "__var_tesseract_check__", "__var_tesseract_mpage_check__", "__var_trace_log_on__",
    "__var_trace_log_schema__", "__var_trace_log_entry_schema__", "cnt_scan_front", "cnt_deleted_front",
    "cnt_insert_deleted_front", "cnt_replace_scan_front", "cnt_scan_back", "cnt_deleted_back",
    "cnt_insert_deleted_back", "cnt_replace_scan_back", "cnt_placeholder", "cnt_deleted_placeholder",
    "cnt_insert_deleted_placeholder", "cnt_replace_placeholder", "cnt_image_imported", "image_size_sum",
    "image_pos", "numbering_offset", "page_number", "page_number_reverse", "split_count", "split_page",
    "split_group", "scan_time", "curr_time", "images", "job_create_time", "finalize_time", "__finalize__",
    "finalize_flags", "pages", "device_type", "device_class", "image_par_set", "masking_counter",
    "continuous_counter", "side", "split_mode", "image_size", "image_width", "image_height",
    "preview_size", "preview_width", "preview_height", "max_images", "portable_signer_active",
    "jsign_pdf_active", "__var_xmp_data_set_off__", "scan_count_start", "scan_count_front",
    "scan_count_back", "continuous_counter_start", "asplit_deg", "__vr_recover__"
    // clang-format on
};

// A string listed here starts with the text that start_text finds for it. A row in start_texts
// does not make a variable, so a name that stands only there never reaches a script.
constexpr const char *string_variables[] = {
    // clang-format off
    "thumbnail_name", "image_full_path", "image_ext", "image_name", "preview_full_path", "preview_ext",
    "preview_name", "folpdf_full_path", "folpdf_name", "folpdf_ext", "foltif_full_path", "foltif_name",
    "foltif_ext", "pdf_full_path", "pdf_name", "pdf_ext", "tif_full_path", "tif_name", "tif_ext",
    "tesseract_full_path", "tesseract_name", "tesseract_ext", "tesseract_languages",
    "tesseract_mpage_full_path", "tesseract_mpage_name", "tesseract_mpage_ext",
    "tesseract_mpage_languages", "info_src", "image_src", "image_src_org", "image_tmp", "info_tmp",
    "preview_src", "thumbnail_src", "date_string", "__var_trace_log_prefix__",
    "__var_trace_log_entry_prefix__", "__var_trace_log_entry__", "__var_trace_log_entry_postfix__",
    "__var_trace_log_postfix__", "image_info_entry", "__var_text_path__", "__var_text_file__",
    "__var_text_entry__", "job_name", "project", "image_ext_org", "user_name", "user_text", "vendor_name",
    "workstation_id", "xmp_create_date", "tifftag_create_date", "meta_data_string", "tag_data_string",
    "scanner_id", "operator", "image_path", "finalize_path", "capture_path", "capture_path_tmp", "job_id",
    "job_info_short", "__var_meta_data_set__", "__var_tag_data_set__", "dpi", "__var_trace_log_path__",
    "__var_external_programm__", "__var_trace_log_file__", "__var_trace_log_full_path__",
    "__var_folpdf__", "__var_folpdf_author__", "__var_folpdf_title__", "__var_folpdf_subject__",
    "__var_folpdf_rights__", "__var_folpdf_keywords__", "__var_folpdf_webstatement__",
    "__var_folpdf_marker__", "__var_multi_page_name", "colormode", "tiff_compr", "set_pdf_compr",
    "fileformat", "docsize", "contrast", "brightness", "rotation", "sharpen", "gamma", "settings",
    "login_name", "ktl_login_name", "capture_user", "ktl_capture_user", "scanner_host_name",
    "scanner_device_name", "firmware_version", "ktl_version", "scanner_address", "proxy", "local_host",
    "masking_name", "side_str", "file_id", "__var_capture_tmp_dir__", "skarvel_tmp_dir", "skarvel_dir",
    "multi_page_status_file", "meta_data_file", "tag_data_file", "skv_xmp_name_space", "application",
    "portable_signer", "portable_signer_file", "portable_signer_passwd", "portable_signer_javaw_path",
    "portable_signer_par_file", "jsign_pdf", "jsign_pdf_file", "jsign_pdf_passwd", "jsign_pdf_javaw_path",
    "jsign_pdf_par_file", "operating_system", "current_user", "ktl_current_user", "finalize_user",
    "ktl_finalize_user", "image_magick_exe", "abbyy_finereader_exe", "tesseract_exe", "pdftk_exe",
    "xpacket_begin", "__vr_org_ext__", "__vr_recover_options__", "__vr_tmp_path__", "usr_msg_history",
    "xml_usr_msg_history", "exiftag_user_comment"
    // clang-format on
};

// Those that start with something else than their placeholder.
constexpr std::pair<const char *, const char *> start_texts[] = {
    {"thumbnail_name", "thumbnail/image-name"},
    {"image_ext", "image-extension"},
    {"preview_ext", "preview-extension"},
    {"image_ext_org", "image-extension-org"},
    {"__var_text_path__", ""},
    {"__var_trace_log_path__", ""},
    {"__var_external_programm__", ""},
    {"__var_folpdf__", ""},
    {"masking_name", ""},
    {"tifftag_create_date", "1970-01-01T00:00:00Z"},
    {"meta_data_string", "<MetaDataString></MetaDataString>"},
    {"tag_data_string", "<MetaDataString></MetaDataString>"},
    {"image_path", "/image-path"},
    {"finalize_path", "/finalize-path"},
    {"capture_path", "/capture-path"},
    {"capture_path_tmp", NAME_NO_CAPTURE_PATH_TMP},
    {"__var_capture_tmp_dir__", "/capture-tmp-dir"},
    {"multi_page_status_file", "/capture-tmp-dir/multi-page-status-file"},
    {"meta_data_file", "/meta-data-file"},
    {"tag_data_file", "/tag-data-file"},
    {"__var_folpdf_author__", "Skarvel Technology"},
    {"__var_folpdf_title__", "Scanned Image"},
    {"__var_folpdf_subject__", "SKV Scanner Output"},
    {"__var_folpdf_rights__", "None"},
    {"__var_folpdf_keywords__", "SKV, Scan, Image"},
    {"__var_folpdf_marker__", "Unknown"},
    {"__var_folpdf_webstatement__", "https://www.example.com"},
    {"colormode", "color-mode"},
    {"set_pdf_compr", "pdf-compr"},
    {"fileformat", "file-format"},
    {"scanner_device_name", "Skarvel Device"},
    {"firmware_version", "fimrware-version"},
    {"ktl_version", KTL_VERSION},
    {"side_str", "front"},
    {"file_id", PAGE_ID_NONE},
    {"skv_xmp_name_space", "\n"},
    {"application", "Ketterly"},
    {"jsign_pdf_par_file", "jsign-pdf-ppar-file"},
    {"image_magick_exe", "convert"},
    {"abbyy_finereader_exe", "/usr/bin/CommandLineInterface"},
    {"tesseract_exe", "/usr/bin/tesseract"},
    {"pdftk_exe", "/usr/bin/pdftk"},
    {"xpacket_begin", "\xEF\xBB\xBF"},
    {"__vr_org_ext__", ".vr-org-ext"},
    {"__vr_recover_options__", ".vr-recover-cmd"},
    {"__vr_tmp_path__", ".vr-tmp-path"},
    {"usr_msg_history", "no-message-available"},
    {"xml_usr_msg_history", "no-message-available"},
    {"exiftag_user_comment", "ExifTag User Comment"},
};

// The caller reads the clock once and passes it in, so the three times of a new script are equal.
int start_number(std::string_view key, int now) {
    if (key == "curr_time" || key == "job_create_time" || key == "finalize_time")
        return now;
    if (key == "max_images")
        return 1000000;
    // The comparison serves as the number: 1 for these two names, 0 for the rest.
    return key == "__var_trace_log_schema__" || key == "numbering_offset";
}

// "__var_trace_log_prefix__" gives "trace-log-prefix".
std::string named_after(std::string_view key) {
    // The longer prefix is tested first because "__var_" also begins with "__". A name such as
    // "__vr_recover_options__" loses only the two underscores and becomes "vr-recover-options".
    key.remove_prefix(key.starts_with("__var_") ? 6 : key.starts_with("__") ? 2 : 0);
    // The ending is tested on its own, so "__var_multi_page_name", which has none, still becomes
    // "multi-page-name".
    key.remove_suffix(key.ends_with("__") ? 2 : 0);
    std::string text(key);
    std::ranges::replace(text, '_', '-');
    return text;
}

// A row of start_texts wins even when its text is empty: "masking_name" starts as "" and not as
// "masking-name". A key without a row, known or not, gets the text made from its name.
std::string start_text(std::string_view key) {
    const auto *own =
        std::ranges::find(start_texts, key, [](auto &row) { return std::string_view(row.first); });
    return own != std::end(start_texts) ? own->second : named_after(key);
}

// Only sets variables that exist already and drops the result codes, so a misspelt key goes
// unnoticed. It has to run after the tables have been entered into the script.
void put_all(name_t &name, std::initializer_list<const char *> keys, const std::string &text) {
    for (const char *key : keys)
        name_sym_put_val(name, key, text);
}

} // namespace

bool name_is_predefined_variable(cstr text) {
    auto is_it = [&](const char *key) { return text == key; };
    // The command stream is a pointer and is made apart from the two tables, so it has to be asked
    // for apart as well.
    return std::ranges::any_of(int_variables, is_it) || std::ranges::any_of(string_variables, is_it)
           || is_it(NAME_COMMAND_STREAM);
}

bool name_is_placeholder(std::string_view key, std::string_view text) {
    return text == start_text(key) || text == named_after(key); // the second in the scripts of jobs
}

// Makes every variable first and then fills in what is known of the user, the system and the
// environment. That order matters, since name_sym_put_val sets only what exists. The C++ type of
// each value passed here fixes the type of the variable, and a later value of another type is
// refused.
void name_init_variables(name_t &name) {
    const int now = int(std::time(nullptr));
    for (const char *key : int_variables)
        name_sym_add_put_val(name, key, start_number(key, now));
    // The cast selects the FILE * alternative of name_value_t, so the variable becomes a pointer
    // that has no stream yet.
    name_sym_add_put_val(name, NAME_COMMAND_STREAM, static_cast<std::FILE *>(nullptr));
    for (const char *key : string_variables)
        name_sym_add_put_val(name, key, start_text(key));

    name_sym_put_val(name, "ktl_capture_user", ktl::user_name());
    name_set_users(name, ktl::user_name(), modes_get_user());
    name_sym_put_val(name, "operating_system", get_os_string());
    put_all(name, {"tesseract_languages", "tesseract_mpage_languages"}, default_ocr_language());
    // Without an environment these three keep the texts made from their names, such as
    // "vendor-name", which name_is_placeholder recognizes.
    if (KTL_ENV) {
        name_sym_put_val(name, "vendor_name", KTL_ENV->vendor);
        name_sym_put_val(name, "skarvel_tmp_dir", KTL_ENV->path_tmp);
        name_sym_put_val(name, "skarvel_dir", KTL_ENV->home);
    }
}

// Sets the login, current and finalize users together, the plain names from `account` and the
// "ktl_" names from `user`. The two capture users are left alone, so a later call does not change
// who is recorded for the capture.
void name_set_users(name_t &name, const std::string &account, const std::string &user) {
    put_all(name, {"login_name", "current_user", "finalize_user"}, account);
    put_all(name, {"ktl_login_name", "ktl_current_user", "ktl_finalize_user"}, user);
}

// Overrides start values with those of the global symbols file. It needs name_init_variables to
// have run, because both the values handed to the file and the targets of the final copy are
// existing variables. Without an environment or a file name the script stays as it is.
void name_read_global_symbols(name_t &name) {
    if (!KTL_ENV || KTL_ENV->file_global_symbols.empty())
        return;
    // Declared outside the callback so that the configuration outlives update_shared_cfg. The
    // callback keeps the first opening without an error, and later ones do not replace it.
    std::shared_ptr<ktl_cfg_t> symbols;
    int error = ktl::update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(KTL_ENV->file_global_symbols, mode);
        // Hands over the script's present value along with each key; for a fresh script that is
        // the start text, such as "convert" for "image_magick_exe".
        for (std::string key : {"image_magick_exe", "abbyy_finereader_exe", "tesseract_exe", "pdftk_exe"})
            ktl_cfg_id_get_str(&cfg->item, "GlobalSymbols." + key, name_sym_get_str(name, key));
        // The first opening holds no lock, and its values count even when the file cannot be completed.
        if (!cfg->error && !symbols)
            symbols = cfg;
        return cfg;
    });
    // Only the lack of a readable opening ends the work here, and the script then keeps its start
    // values. An error code alone does not, as long as one opening succeeded.
    if (!symbols) {
        dbg_printf("name_new: ERROR %d global symbols\n", error);
        return;
    }
    // These two are the environment's own: no script misses them, and no operator should read of them.
    for (const char *id : {"GlobalSymbols.SkvSrvPort", "GlobalSymbols.tesseract_tessdata"})
        ktl_cfg_delete_item_by_id(&symbols->item, id);
    // Class 0 reads from the group "GlobalSymbols" itself, without a suffix such as ".persistent".
    ktl_cfg_values_to_symtab(symbols.get(), "GlobalSymbols", name, 0);
    // Comes after the copy so that a path set in the environment wins over the one from the file.
    // An empty path leaves the file's value in place.
    if (std::string tesseract = ktl_env_get_member(nullptr, &ktl_env_t::path_tesseract_exe_ktl);
        !tesseract.empty())
        name_sym_put_val(name, "tesseract_exe", tesseract);
}
