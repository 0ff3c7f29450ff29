/*
 * Answers whether a word is a keyword, whether a fixed list reserves it, and whether it holds a
 * character that names may not contain. The keyword table pairs each spelling with its NAME_LEX_
 * token and serves name_check_reserved_word, while name_is_reserved_word searches a plain list of
 * its own. The two tables are kept by hand and do not feed each other, so a new word goes into
 * each one that should know it. Each check covers its own question only, and a caller that wants a
 * free and well-formed name has to ask them all.
 */
#include "img-name/name_words.h"

#include <algorithm>
#include <string_view>

namespace {

// Variables, functions and many of the keywords stand here side by side, since the search asks
// only whether the word is present and their order does not matter. It is not the list of
// predefined variables: "cnt_scan_front", for one, is made in every script but is missing here,
// and only name_is_predefined_variable knows it. A variable added to predefined.cpp therefore does
// not become reserved by that alone.
constexpr std::string_view reserved_words[] = {
    // clang-format off
    "image_name", "image_ext", "image_full_path", "preview_name", "preview_full_path", "preview_ext",
    "folpdf_name", "folpdf_full_path", "folpdf_ext", "foltif_name", "foltif_full_path", "foltif_ext",
    "pdf_name", "pdf_full_path", "pdf_ext", "tif_name", "tif_full_path", "tif_ext",
    "__var_tesseract_check__", "tesseract_name", "tesseract_full_path", "tesseract_ext",
    "tesseract_languages", "tesseract_data_file", "tesseract_data_file_content",
    "__var_tesseract_mpage_check__", "tesseract_mpage_name", "tesseract_mpage_full_path",
    "tesseract_mpage_ext", "tesseract_mpage_languages", "tesseract_mpage_data_file",
    "tesseract_mpage_data_file_content", "__var_trace_log_prefix__", "__var_trace_log_entry_prefix__",
    "__var_trace_log_entry__", "__var_trace_log_entry_postfix__", "__var_trace_log_postfix__",
    "__var_trace_log_file__", "__var_trace_log_path__", "__var_trace_log_full_path__",
    "__var_external_programm__", "__var_text_path__", "__var_text_file__", "__var_text_entry__",
    "image_pos", "page_number", "page_number_reverse", "image_ext_org", "job_name", "job_id", "project",
    "split_page", "split_count", "split_group", "side", "continuous_counter", "user_name", "max_images",
    "user_name_copy", "scan_time", "date_string", "images", "info_src", "image_src", "image_tmp",
    "info_tmp", "xmp_create_date", "tifftag_artist", "tifftag_copyright", "tifftag_create_date",
    "tifftag_image_description", "tifftag_documentname", "exiftag_user_comment", "meta_data_string",
    "sunday", "monday", "tuesday", "wednesday", "thursday", "friday", "saturday", "january", "february",
    "march", "april", "may", "june", "july", "august", "september", "oktober", "november", "december",
    "login_name", "ktl_login_name", "capture_user", "ktl_capture_user", "current_user",
    "ktl_current_user", "finalize_user", "ktl_finalize_user", "scanner_device_name", "scanner_host_name",
    "device_type", "device_class", "firmware_version", "scanner_address", "proxy", "local_host",
    "settings", "image_par_set", "masking_counter", "masking_name", "split_mode", "image_size",
    "image_width", "image_height", "preview_size", "preview_width", "preview_height", "thumbnail_size",
    "thumbnail_width", "thumbnail_height", "pages", "colormode", "fileformat", "docsize", "dpi",
    "contrast", "brightness", "rotation", "tiff_compr", "set_pdf_compr", "numbering_offset",
    "__var_finalize_cmd_fp__", "finalize_flags", "workstation_id", "scanner_id", "finalize_time",
    "job_create_time", "operator", "image_info", "image_info_ext", "image_info_entry", "__finalize__",
    "image_path", "finalize_path", "capture_path", "__func_folpdf__", "__func_folpdf_author__",
    "__func_folpdf_title__", "__func_folpdf_subject__", "__func_folpdf_marker__",
    "__func_folpdf_rights__", "__func_folpdf_keywords__", "__func_folpdf_webstatement__",
    "__func_multi_page_name", "magazine_simplex", "magazine_duplex", "__var_folpdf__",
    "__var_folpdf_author__", "__var_folpdf_title__", "__var_folpdf_subject__", "__var_folpdf_marker__",
    "__var_folpdf_rights__", "__var_folpdf_keywords__", "__var_folpdf_webstatement__",
    "__var_multi_page_name", "__var_meta_data_set__", "meta_data_file", "__var_tag_data_set__",
    "tag_data_file", "portable_signer", "portable_signer_file", "portable_signer_active",
    "portable_signer_passwd", "portable_signer_javaw_path", "portable_signer_par_file", "jsign_pdf",
    "jsign_pdf_file", "jsign_pdf_active", "jsign_pdf_passwd", "jsign_pdf_javaw_path",
    "jsign_pdf_par_file", "asplit_deg", "__vr_org_ext__", "__vr_recover__", "__vr_recover_options__",
    "__vr_tmp_path__", "int", "string", "char", "input", "def", "init", "exec", "if", "else", "extern",
    "switch", "case", "default", "break", "return", "function", "event", "event_text", "event_barcode",
    "event_typ", "none", "persistent", "local", "evolving", "printf", "sprintf", "fprintf", "msprintf",
    "build_image_name", "build_trace_entry", "build_date_string", "sprintf_date", "msprintf_date",
    "strlen", "strcmp", "strcpy", "substr", "write", "setting_value", "create_path", "__func_text_path__",
    "__func_text_file__", "__func_text_entry__", "test_func", "atoi", "lingo_get_string", "lingo_get",
    "md5sum", "sha256sum", "skv_xmp_name_space", "usr_msg_history", "xml_usr_msg_history"
    // clang-format on
};

} // namespace

// The table is built on the first call and lives until the program ends, so callers may keep the
// reference. "def" and "init" share the token NAME_LEX_INIT, so whoever gets the token cannot tell
// which of the two was written. A new keyword needs a token in the enum of name_words.h as well as
// its row here.
const tvk_keytab_t &name_keywords() {
    static const tvk_keytab_t keywords = {{"int", NAME_LEX_INT},
                                          {"ptr", NAME_LEX_PTR},
                                          {"string", NAME_LEX_STRING},
                                          {"char", NAME_LEX_CHAR},
                                          {"input", NAME_LEX_INPUT},
                                          {"def", NAME_LEX_INIT},
                                          {"init", NAME_LEX_INIT},
                                          {"exec", NAME_LEX_EXEC},
                                          {"if", NAME_LEX_IF},
                                          {"else", NAME_LEX_ELSE},
                                          {"extern", NAME_LEX_EXTERN},
                                          {"switch", NAME_LEX_SWITCH},
                                          {"case", NAME_LEX_CASE},
                                          {"default", NAME_LEX_DEFAULT},
                                          {"break", NAME_LEX_BREAK},
                                          {"function", NAME_LEX_FUNCTION},
                                          {"return", NAME_LEX_RETURN},
                                          {"event", NAME_LEX_EVENT},
                                          {"event_text", NAME_LEX_EVENT_TEXT},
                                          {"event_barcode", NAME_LEX_EVENT_BARCODE},
                                          {"event_typ", NAME_LEX_EVENT_TYP},
                                          {"none", NAME_LEX_NONE},
                                          {"persistent", NAME_LEX_PERSISTENT},
                                          {"local", NAME_LEX_LOCAL},
                                          {"evolving", NAME_LEX_EVOLVING},
                                          {"previous", NAME_LEX_PREVIOUS},
                                          {"prototype", NAME_LEX_PROTOTYPE}};
    return keywords;
}

// The search yields LEX_NAME for a word that is no keyword, so anything else counts as a hit, and
// the comparison turns the token into 0 or 1. No row of the table may carry LEX_NAME itself, or
// its word would pass as an ordinary name.
int name_check_reserved_word(cstr text) {
    return name_keywords().find(text.view(), false) != LEX_NAME;
}

// Compares whole words exactly, with upper and lower case distinct: "image_name" is found,
// "Image_Name" and "image_name2" are not. An empty text gives 0, as the list has no empty entry.
int name_is_reserved_word(cstr text) {
    return std::ranges::find(reserved_words, text.view()) != std::end(reserved_words);
}

// The outer loop runs over the forbidden characters and not over the text, so the result is the
// first of them in the order of this list: "a b-c" gives '-', although the space comes earlier in
// the text. Only the listed characters count; a digit at the start or a byte beyond ASCII passes.
int name_check_illegal_char(cstr text) {
    for (char c : std::string_view("-+?!\"*$%&/()= []\\#~|><.:,;{}@")) {
        if (text.view().find(c) != std::string_view::npos)
            return c;
    }
    // Zero cannot be mistaken for a hit, because the view over the literal leaves out its
    // terminating null. An empty text ends here too.
    return 0;
}
