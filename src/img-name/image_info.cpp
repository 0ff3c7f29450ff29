/*
 * Turns the stored info file of a scanned page into values, either as one struct or as variables
 * of a script. Both ways read through info_file, which looks keys up without adding them and picks
 * single settings out of the settings string. The script way keeps state between pages:
 * name.set_by_pages remembers which variables a page touched and name.before_pages what they held
 * earlier, so that the next page starts from the job's values. There the file's items are taken
 * over first, then paths and derived values are laid over them, and that order decides which value
 * wins.
 */
#include "img-name/image_info.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "img-name/name.h"
#include "img-name/page_path.h"
#include "img-name/predefined.h"
#include "skv-client/parameters/skv_par.h"

namespace {

// Of a setting with 70 characters the first 64 are kept; a shorter one stays whole.
constexpr std::size_t longest_setting = 64;

// Reads without adding what is missing, unlike the calls of a configuration.
class info_file {
public:
    // text() reads root_ while settings_ is being initialised, so root_ has to stay declared above
    // settings_.
    explicit info_file(ktl_cfg_t &cfg) : root_(cfg.item), settings_(text("settings", "").value_or("")) {}

    // None for a missing key and one of another type; `without_value` for a key that only stands there.
    std::optional<std::string> text(const char *key, const char *without_value) const {
        ktl_cfg_handle_t item = ktl_cfg_search_child(&root_, key);
        if (!item || (item->typ != KTL_CFG_TYP_STRING && item->typ != KTL_CFG_TYP_VOID))
            return std::nullopt;
        const auto *value = std::get_if<std::string>(&item->data);
        return value ? *value : without_value;
    }

    // Goes by what the item holds, not by its typ, so whatever is stored as std::int64_t counts.
    // Digits stored as a string give none; nothing is converted.
    std::optional<int> number(const char *key) const {
        ktl_cfg_handle_t item = ktl_cfg_search_child(&root_, key);
        const auto *value = item ? std::get_if<std::int64_t>(&item->data) : nullptr;
        return value ? std::optional(int(*value)) : std::nullopt;
    }

    std::optional<std::string> setting(const char *name) const {
        std::optional<std::string> value = skv_par_str_get_par(settings_, name);
        return value ? std::optional(value->substr(0, longest_setting)) : value;
    }

private:
    // Refers into the configuration, which therefore has to outlive this object.
    ktl_cfg_item_t &root_;
    std::string settings_;
};

// Whether a variable names a program, a folder or a signer, or belongs to the generated code.
bool is_protected(std::string_view key) {
    // These match as beginnings, so an item "capture_path_2" is held back as well as
    // "capture_path".
    for (const char *start : {"__", "capture_path", "portable_signer", "jsign_pdf"}) {
        if (key.starts_with(start))
            return true;
    }
    // The ending alone decides for "_exe", but "dir" counts only together with "skarvel_":
    // "skarvel_tmpdir" is protected, "my_tmpdir" is not.
    return key.ends_with("_exe") || (key.starts_with("skarvel_") && key.ends_with("dir"))
           || key == "image_path" || key == "finalize_path" || key == "tesseract_mpage_data_file";
}

// Version 1 had items that clash with the names of built-in functions.
void upgrade(std::shared_ptr<ktl_cfg_t> &cfg, const std::string &path) {
    // The caller's configuration was opened for reading. If it cannot be reopened for writing, the
    // old one stays in use and loses the two items in memory all the same, so the script does not
    // get them from this page.
    if (std::shared_ptr<ktl_cfg_t> writable = ktl_cfg_open(path, 0); writable && !writable->error)
        cfg = writable;
    for (const char *key : {"date", "time"})
        ktl_cfg_delete_item_by_id(&cfg->item, key);
    cfg->version = 2;
    // A failed write is only logged, since the values in memory are already upgraded.
    if (int error = ktl_cfg_write(cfg.get()))
        LogPrint(1, "name_get_image_info: error(%d) writing info file >%s<\n", error, path.c_str());
}

// A page must not pass for the one before it: what its file lacks, as that of an imported page does, is again
// what it was before the first page.
void forget_last_page(name_t &name) {
    // Has to happen before any page has set a variable, or the values of a page would be taken for
    // those of the job.
    if (name.before_pages.empty())
        name_note_job_values(name);
    for (const std::string &key : name.set_by_pages) {
        auto before = name.before_pages.find(key);
        // The dereference relies on a rule kept by both places that fill set_by_pages: a key goes
        // in only after name_sym_get has found its symbol.
        name_sym_t &sym = *name_sym_get(name, key);
        // A variable without a noted value falls back to 0 or to an empty string, depending on its
        // type.
        name_sym_set(name, &sym,
                     before != name.before_pages.end() ? before->second
                     : sym.typ == NAME_SYM_TYP_INT     ? name_value_t(0)
                                                       : name_value_t(""));
    }
    name.set_by_pages.clear();
}

// Sets a variable only if the script has it. Without a value the variable keeps what it holds,
// except that a string still showing its placeholder is emptied, so the placeholder is not taken
// for data of the page.
template <typename Value>
void put_known(name_t &name, const char *key, const std::optional<Value> &value) {
    name_sym_t *sym = name_sym_get(name, key);
    if (!sym)
        return;
    // Noted even when the value is missing, because the placeholder may be cleared below and has
    // to be reset for the next page.
    name.set_by_pages.insert(key);
    if (value)
        name_sym_set(name, sym, *value);
    else if (sym->typ == NAME_SYM_TYP_STR && name_is_placeholder(key, sym->text))
        sym->text.clear();
}

void put_paths(name_t &name, cstr file_id, cstr job_folder) {
    auto put = [&](const char *key, cstr folder, page_file kind) {
        // not_empty() turns an empty path into none, so put_known does not overwrite a variable
        // with it.
        put_known(name, key, cstr(page_path(folder, kind, file_id)).not_empty());
    };
    put("info_src", name.capture_path, page_file::info);
    put("image_src", name.capture_path, page_file::image);
    put("image_src_org", name.capture_path, page_file::image);
    const std::string tmp = KTL_ENV ? gen_path({KTL_ENV->path_tmp, job_folder}) : "";
    put("image_tmp", tmp, page_file::image);
    put("info_tmp", tmp, page_file::info);
}

// What goes beyond an item setting the variable of its own name.
void put_derived(name_t &name, const info_file &file) {
    // Each pair is the script's variable and then the name within the settings string: "contrast"
    // is filled from "contr".
    static constexpr std::pair<const char *, const char *> from_settings[] = {
        {"colormode", "colormode"},   {"fileformat", "fileformat"},
        {"tiff_compr", "tiff_compr"}, {"set_pdf_compr", "pdf_compr"},
        {"docsize", "docsize"},       {"dpi", "dpi"},
        {"contrast", "contr"},        {"brightness", "bright"},
        {"rotation", "rotation"},     {"gamma", "gamma"},
        {"sharpen", "sharpen"}};

    for (const char *key : {"capture_user", "ktl_capture_user", "scanner_host_name", "scanner_device_name",
                            "firmware_version", "local_host", "settings", "workstation_id", "scanner_id",
                            "user_text", "scanner_address", "proxy", "masking_name", "user_name"})
        put_known(name, key, file.text(key, ""));
    // These count in any integer type; others only as int.
    for (const char *key : {"device_type", "device_class", "scan_time", "image_par_set", "continuous_counter",
                            "side", "split_page", "split_mode", "image_size", "image_width", "image_height",
                            "preview_size", "preview_width", "preview_height", "thumbnail_size",
                            "thumbnail_width", "thumbnail_height", "pages"})
        put_known(name, key, file.number(key));
    std::optional<int> mask = file.number("masking_counter");
    // The masking counter takes precedence for both variables, replacing the image_par_set stored
    // by the loop above. With masking_counter 3 and image_par_set 1 both become 3; without a
    // masking_counter both become 1.
    for (const char *key : {"image_par_set", "masking_counter"})
        put_known(name, key, mask ? mask : file.number("image_par_set"));

    // The format serves as extension for all three; the next statement then replaces image_ext
    // alone if the file has an item of that name. With format "tif" and image_ext "jpg", image_ext
    // ends as "jpg" and the other two as "tif".
    for (const char *key : {"image_ext", "image_ext_org", "preview_ext"})
        put_known(name, key, file.text("format", ""));
    put_known(name, "image_ext", file.text("image_ext", ""));
    // Provisional: a fileformat found in the settings replaces it in the loop below, so this has
    // to stay ahead of it.
    put_known(name, "fileformat", file.text("format", lingo_get_string("img-name", "unknown")));
    for (auto [key, setting] : from_settings)
        put_known(name, key, file.setting(setting));
}

} // namespace

std::shared_ptr<image_info_t> image_info_read(cstr path) {
    // The file id is cut from the end of the path further down; a shorter path would make that
    // subtraction wrap around.
    if (path.size() < PAGE_ID_LENGTH) {
        LogPrint(1, "image_info_read: ERROR %s\n", path.none() ? "null ptr" : "filename < 9");
        return nullptr;
    }
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(path);
    if (!cfg || cfg->error) {
        LogPrint(1, "image_info_read: error opening info file >%s<\n", path.c_str());
        return nullptr;
    }
    const info_file file(*cfg);
    // The two fallbacks differ: a key that stands without a value gives the text passed here, a
    // missing key an empty string. So "local_host" without a value reads "localhost", and without
    // the key "".
    auto text = [&](const char *key, const char *without_value = "") {
        return file.text(key, without_value).value_or("");
    };
    auto number = [&](const char *key) { return file.number(key).value_or(0); };
    auto setting = [&](const char *name) { return file.setting(name).value_or(""); };
    return std::make_shared<image_info_t>(image_info_t{
        .login_name = text("capture_user", "unknown-capture-user"),
        .ktl_login_name = text("ktl_capture_user", "unknown-ktl-capture-user"),
        .scanner_host_name = text("scanner_host_name", "scanner-host-name"),
        .scanner_device_name = text("scanner_device_name", "scanner-device-name"),
        .firmware_version = text("firmware_version", "firmware-version"),
        .device_type = number("device_type"),
        .device_class = number("device_class"),
        .scanner_address = text("scanner_address"),
        .proxy = text("proxy"),
        .local_host = text("local_host", "localhost"),
        .settings = text("settings", "settings"),
        .scan_time = number("scan_time"),
        .side = number("side"),
        .split_page = number("split_page"),
        .split_mode = number("split_mode"),
        .image_size = number("image_size"),
        .image_width = number("image_width"),
        .image_height = number("image_height"),
        .preview_size = number("preview_size"),
        .preview_width = number("preview_width"),
        .preview_height = number("preview_height"),
        .thumbnail_size = number("thumbnail_size"),
        .thumbnail_width = number("thumbnail_width"),
        .thumbnail_height = number("thumbnail_height"),
        .pages = number("pages"),
        .colormode = setting("colormode"),
        .dpi = setting("dpi"),
        .sharpen = setting("sharpen"),
        .gamma = setting("gamma"),
        .tiff_compr = setting("tiff_compr"),
        .pdf_compr = setting("pdf_compr"),
        .fileformat = file.setting("fileformat").value_or(text("format", "format")),
        .format = text("format", "format"),
        .format_id = number("format_id"),
        .jpeg_quality = setting("jpeg_quality"),
        .workstation_id = text("workstation_id", "unknown-workstation-id"),
        .scanner_id = text("scanner_id", "unknown-scanner-id"),
        .user_text = text("user_text"),
        .file_id = path.str().substr(path.size() - PAGE_ID_LENGTH),
        .user_name = text("user_name"),
        .masking_name = text("masking_name"),
    });
}

int name_get_image_info(name_t &name, cstr file_id, cstr job_folder) {
    // All the checks that return 1 come before forget_last_page, which is what leaves the script's
    // variables untouched on failure.
    const std::string path = page_path(name.capture_path, page_file::info, file_id);
    if (path.empty()) {
        LogPrint(1, "name_get_image_info: ERROR null ptr >%s<:>%s<\n", name.capture_path.c_str(),
                 file_id.c_str());
        return 1;
    }
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(path);
    if (!cfg) {
        LogPrint(1, "name_get_image_info: error opening info file >%s<\n", path.c_str());
        return 1;
    }
    if (cfg->error) {
        LogPrint(1, "name_get_image_info: error(%d) opening info file >%s<\n", cfg->error, path.c_str());
        return 1;
    }
    // May exchange cfg for another object, so no item handle or info_file may be taken from it
    // earlier.
    if (cfg->version < 2)
        upgrade(cfg, path);

    LogPrint(1, "name_get_image_info: entry >%s<\n", path.c_str());
    // Comes before the first new value is set; later it would wipe out what this page has just
    // stored.
    forget_last_page(name);
    ktl_cfg_foreach(&cfg->item, nullptr, [&](ktl_cfg_handle_t item) {
        if (is_protected(item->id)) {
            LogPrint(1, "name_get_image_info: WARNING item >%s< skipped\n", item->id.c_str());
            return;
        }
        name_get_ktl_cfg_vars_foreach(name, *item);
        // Only items that ended up as a symbol with a value are remembered, which keeps the lookup
        // in forget_last_page valid.
        if (name_sym_t *sym = name_sym_get(name, item->id); sym && name_sym_value(*sym))
            name.set_by_pages.insert(item->id);
    });
    // Follows the items so that the computed paths replace whatever the file says under the same
    // names.
    put_paths(name, file_id, job_folder);
    LogPrint(1, "name_get_image_info: start\n");
    put_derived(name, info_file(*cfg));
    LogPrint(1, "name_get_image_info: end\n");
    LogPrint(1, "name_get_image_info: exit\n");
    return 0;
}
