#include "job/image_formats.h"

#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "img-name/index/index_string.h"
#include "img-name/name_words.h"
#include "job/form_items.h"
#include "job/job_files.h"

#include <algorithm>

namespace {

using format_t = image_files_info_t;

constexpr std::size_t most_formats = 32, longest_prefix = 63;
constexpr int not_installed = 1; // as a version

constexpr std::pair<const char *, int format_t::*> number_keys[] = {
    {"version", &format_t::version},         {"vr_recover", &format_t::vr_recover},
    {"multipage", &format_t::multipage},     {"repl_img_ext", &format_t::repl_img_ext},
    {"set_img_ext", &format_t::set_img_ext}, {"org_img_ext", &format_t::org_img_ext}};
constexpr std::pair<const char *, std::string format_t::*> text_keys[] = {
    {"src", &format_t::src},
    {"ext", &format_t::ext},
    {"default_name", &format_t::default_name},
    {"tooltip", &format_t::tooltip},
    {"cmd_init", &format_t::cmd_init},
    {"cmd_prepare", &format_t::cmd_prepare},
    {"cmd_prefix", &format_t::cmd_prefix},
    {"cmd_entry", &format_t::cmd_entry},
    {"cmd_postfix", &format_t::cmd_postfix},
    {"check_options", &format_t::check_options},
    {"check_limits", &format_t::check_limits},
    {"label_text", &format_t::label_text},
    {"par_file", &format_t::par_file},
    {"par_scr", &format_t::par_scr}};

const char *names_failure() {
    return lingo_get_string("job", "ERROR: open image-names file");
}

// A format's variables are declared and set even when it is off, so a bad prefix would spoil every job.
bool is_good_prefix(const std::string &prefix) {
    // The second argument tells whether it is the first character, for which names have a stricter
    // rule. The cast keeps bytes above 127 from becoming negative.
    for (std::size_t at = 0; at < prefix.size(); at++)
        if (!lex_id_char_valid(static_cast<unsigned char>(prefix[at]), at > 0))
            return false;
    // A prefix can be a good name and still clash once a suffix is added, so the finished variable
    // names are tested.
    for (const char *suffix : {"_name", "_full_path", "_ext", "_data_file"})
        if (name_is_predefined_variable(prefix + suffix) || name_is_reserved_word(prefix + suffix))
            return false;
    return !prefix.empty();
}

// A relative name is looked for beside the format's file, then among the system's scripts.
std::string locate_form(const std::string &name, cstr format_file) {
    // An empty name has to stay empty, because options_code() takes that as a format without a
    // form.
    if (name.empty() || ktl::is_path_separator(name[0]))
        return name;
    std::string beside = gen_path({tvk_split_path(format_file).value_or("."), name});
    // Only the place beside the format is tested; the path among the scripts is returned even if
    // nothing is there.
    return check_file_exist_read(beside) == 0 ? beside : gen_path({KTL_ENV->path_scripte, name});
}

void read_format(image_formats_t &formats, ktl_cfg_handle_t group, cstr file, std::uint32_t origin) {
    // The prefix is cut before it is compared, so two that differ only after 63 characters count
    // as the same. Groups without a prefix share "unknown", and only the first of them can get in.
    format_t format{.prefix = ktl_cfg_id_get_str(group, "prefix", "unknown").substr(0, longest_prefix),
                    .label_text = "No Label text",
                    .flags = origin | std::uint32_t(ktl_cfg_id_get_int(group, "flags", 0)),
                    .declare = 1};
    if (formats.size() >= most_formats) {
        LogPrint(1, "image_files_read_file_foreach: INFO: To much entrys\n");
    } else if (std::ranges::count(formats, format.prefix, &format_t::prefix)) {
        LogPrint(1, "image_files_read_file_foreach: Doublette found %d >%s<\n", 1, format.prefix.c_str());
    } else if (!is_good_prefix(format.prefix)) {
        LogPrint(1, "image_files_read_file_foreach: ERROR prefix >%s< in >%s<\n", format.prefix.c_str(),
                 file.c_str());
    } else {
        // The present value serves as the default, so a missing key leaves the field as set above,
        // such as "No Label text".
        for (auto [key, field] : number_keys)
            format.*field = ktl_cfg_id_get_int(group, key, format.*field);
        for (auto [key, field] : text_keys)
            format.*field = ktl_cfg_id_get_str(group, key, format.*field);
        // Needs the file name that the loop above has just read.
        format.par_file = locate_form(format.par_file, file);
        // Holds until tvk_image_files_load() finds a name stored in the job.
        format.name = format.default_name;
        formats.push_back(std::move(format));
    }
}

// That of the field itself; of a combo box, that of the stored choice.
std::string field_code(const ktl::form_item &field, ktl_cfg_t &values) {
    // Group "G" with variable "v" gives the key "G.v"; without a group it is "v" alone.
    std::string key =
        field.text("group").empty() ? field.text("var") : field.text("group") + "." + field.text("var");
    std::string value = field.text("default_value");
    // A stored value replaces the default of the form. Numbers become text, so a stored 3 matches
    // the choice whose value is "3"; other kinds of data leave the default.
    if (ktl_cfg_handle_t stored = key.empty() ? nullptr : ktl_cfg_search_item(&values.item, key)) {
        if (const auto *text = std::get_if<std::string>(&stored->data))
            value = *text;
        else if (const auto *number = std::get_if<std::int64_t>(&stored->data))
            value = std::to_string(*number);
    }
    const ktl::form_item *choice = field.find([&](const ktl::form_item &item) {
        return item.element == "cfg_combo_entry" && item.text("value") == value;
    });
    // If no choice fits, as in a field that has none, the field's own code counts.
    return (choice ? *choice : field).text("code");
}

std::string options_code(const format_t &format, ktl_cfg_t &values) {
    // A script given directly wins over the file. It holds just the fields, while a whole file has
    // them inside its first cfg_box, which is looked up below.
    bool whole_script = format.par_scr.empty() && !format.par_file.empty();
    std::optional<ktl::form_item> form = ktl::read_form_items(
        whole_script ? tvk_read_file_to_mem(format.par_file).value_or("") : format.par_scr);
    // Points into `form`. It is null after a syntax error, and also for a file without a box,
    // which gives no code instead of an error.
    const ktl::form_item *box = form ? &*form : nullptr;
    if (box && whole_script)
        box = box->find([](const ktl::form_item &item) { return item.element == "cfg_box"; });
    std::string code;
    if (box)
        for (const ktl::form_item &field : box->children)
            code += field_code(field, values);
    return code;
}

std::string names_key(const format_t &format, cstr key) {
    return ktl_cfg_build_name({"ImageNames", format.prefix, key});
}

} // namespace

void tvk_image_files_read_file(image_formats_t &formats, cstr file, cstr group, std::uint32_t flags) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(file);
    // A file that cannot be read is logged and adds nothing; formats read before it stay.
    if (!cfg || cfg->error)
        LogPrint(1, "tvk_image_files_read_file: ERROR read >%s<\n", file.c_str());
    else
        ktl_cfg_group_foreach(&cfg->item, group,
                              [&](ktl_cfg_handle_t item) { read_format(formats, item, file, flags); });
}

void tvk_image_files_read_dir(image_formats_t &formats, cstr dir, cstr group, std::uint32_t flags) {
    std::vector<std::string> names = dir_list(dir, ".image-format").value_or(std::vector<std::string>());
    // Sorted, so that the order of the formats, and which of two equal prefixes wins, do not
    // depend on the order of the directory.
    std::ranges::sort(names);
    for (const std::string &name : names)
        tvk_image_files_read_file(formats, gen_path({dir, name}), group, flags);
}

std::optional<image_formats_t> tvk_image_files_load(cstr dir) {
    std::shared_ptr<ktl_cfg_t> names = ktl::read_definition_file(dir, "image-names", names_failure());
    // Read only if the first file was, so one broken job does not report twice. Both are needed
    // for a result.
    std::shared_ptr<ktl_cfg_t> values =
        names ? ktl::read_definition_file(dir, "image-names-parameter", names_failure()) : nullptr;
    if (!values)
        return std::nullopt;

    // The order of the sources is their rank: with "tif" in the job's folder and in the global
    // one, the job's is kept and the other logged as a double. Built-in formats come before both.
    image_formats_t formats = tvk_image_files_builtin();
    tvk_image_files_read_dir(formats, gen_path({dir, "image-formats"}), "ImageFormats", IMAGE_FORMAT_JOB_DIR);
    tvk_image_files_read_dir(formats, KTL_ENV->path_image_formats, "ImageFormats", IMAGE_FORMAT_GLOBAL_DIR);
    tvk_image_files_read_file(formats, gen_path({KTL_ENV->path_scripte, "global-image-formats"}),
                              "GlobalImageFormats", IMAGE_FORMAT_GLOBAL_FILE);
    ktl_cfg_group_foreach(&names->item, "ImageNames", [&](ktl_cfg_handle_t stored) {
        if (ktl_cfg_id_get_int(stored, "active", 0)
            && !std::ranges::count(formats, stored->id, &format_t::prefix))
            formats.push_back(
                {.prefix = stored->id, .label_text = stored->id, .version = not_installed, .declare = 1});
    });
    for (format_t &format : formats) {
        format.active = ktl_cfg_id_get_int(&names->item, names_key(format, "active"), 0) != 0;
        if (!format.usable())
            continue;
        // An empty stored name does not count; the format then keeps its default.
        if (std::string name = ktl_cfg_id_get_str(&names->item, names_key(format, "name"), ""); !name.empty())
            format.name = name;
        format.parameter_code = options_code(format, *values);
    }
    return formats;
}

int tvk_image_files_save(const image_formats_t &formats, cstr dir) {
    return ktl::update_definition_file(dir, "image-names", names_failure(), [&](ktl_cfg_handle_t root) {
        for (const format_t &format : formats) {
            ktl_cfg_id_set_int(root, names_key(format, "active"), format.active);
            // A format that is not usable here has only its state written, since its name was not
            // loaded and would overwrite the stored one.
            if (format.usable())
                ktl_cfg_id_set_str(root, names_key(format, "name"), format.name);
        }
    });
}

std::string tvk_image_files_check_name(const image_files_info_t &format, index_list_t &list) {
    if (format.is_missing())
        return format.label_text + ": "
               + lingo_get_string("image-files",
                                  "This workstation does not have this format. Install it, or switch it off");
    // An empty name is an error only while the format is active. Of several errors just the first
    // is reported.
    std::string error = index_select_first_error(
        tvk_index_string_split(&list, cstr(format.name).not_empty(), INDEX_FOR_IMAGE_NAME,
                               INDEX_SPLIT_PATH | (format.active ? unsigned(INDEX_SPLIT_REQUIRED) : 0)));
    if (error.empty())
        return "";
    return (format.label_text.empty() ? lingo_get_string("job", "Image file name(s)") : format.label_text)
           + ": " + error;
}
