/*
 * Writes script code that names, checks and finalizes the image files of a job.
 * tvk_image_files_get_index_list() declares the variables of the usable formats;
 * tvk_image_files_get_function_list() passes the same formats to a generator. Its add() appends
 * the functions of one format and gathers the lines that call them, and finish() wraps those lines
 * in functions with fixed names. So finish() has to run once, after the last add(). A usable
 * format that is off still gets its variables and its naming, but no commands or checks.
 */
#include "job/image_formats.h"

#include "base/text/lex_text.h"
#include "img-name/index/index_script.h"
#include "img-name/index/index_string.h"
#include "job/job_strings.h"

namespace {

using format_t = image_files_info_t;
using ktl::closed_code;

// Job "abc" at page 7 gives "abc-0007". It needs no setting of the format, so it can stand in when
// the user's name does not compile.
constexpr char fallback_name[] = "%s(job_name)-%04d(page_number)";
constexpr index_wise_t name_variable_wise = 0x1b870; // trace log, text files, multi-page commands

// Makes the image of a virtual rescan for the formats that read it, or removes that of an earlier run.
constexpr char virtual_rescan_code[] =
    "  if(__vr_recover__) {\n"
    R"(    fprintf(__var_finalize_cmd_fp__, "single\ncall unicode 0 0 \"%s\" \"convert \\\"%s\\\" %s)"
    R"( \\\"%s:%s\\\"\"\nmulti\n", __vr_tmp_path__, image_src,  __vr_recover_options__, image_ext_org,)"
    " __vr_tmp_path__);\n"
    "  }\n"
    "  else {\n"
    R"(    fprintf(__var_finalize_cmd_fp__, "delete_file  \"%s\"\n",  __vr_tmp_path__);)"
    "\n  }\n";

// Of a changed page only the image has another format than its scan; the preview is made as before.
std::string copy_code(const std::string &prefix) {
    const bool is_preview = prefix == "preview";
    // The names are script variables, not paths: prefix "tif" writes to tif_full_path.
    std::string src = is_preview ? "preview_src" : "image_src", dst = prefix + "_full_path";
    // The text is quoted twice. In the script's string \" puts a plain quote into the command
    // file, and \\\" puts \" there, which keeps the paths quoted inside the quoted command. The
    // six %s take the target, three side files, the source and the target again, so the arguments
    // must keep this order.
    std::string copy =
        R"(    fprintf(__var_finalize_cmd_fp__, "  call unicode 0 0 \"%s\" \"ktl-copy -create-dir)"
        R"( -xmp-file \\\"%s\\\" -tag-file \\\"%s\\\" -info-file \\\"%s\\\" \\\"%s\\\" \\\"%s\\\"\"\n", )"
        + dst + ",  meta_data_file, tag_data_file, info_src, " + src + ", " + dst + ");\n";
    if (is_preview)
        return copy;
    // Both branches go into the script, which chooses when it runs; whether a page was changed is
    // not known here.
    return "  if(__vr_recover__) {\n"
           R"(    fprintf(__var_finalize_cmd_fp__, "call unicode 0 0 \"%s\" \"convert \\\"%s\\\" %s)"
           R"( \\\"%s\\\"\"\n", )"
           + dst + ", " + src + ",  __vr_recover_options__, " + dst + ");\n  }\n  else {\n" + copy + "  }\n";
}

std::string call(const std::string &function, const std::string &argument = "") {
    return "  " + function + "(" + argument + ");\n";
}

// Prefix "tif" and "name" give "__func_generate_tif_name__". Definition and call both get the name
// from here, so they cannot drift apart.
std::string generated(const format_t &format, const char *what) {
    return "__func_generate_" + format.prefix + "_" + what + "__";
}

// Other functions call the naming of every format, so each must have one.
std::string usable_name(const format_t &format) {
    // The user's name is tried first, then the format's default, and the fallback when neither
    // compiles.
    for (const std::string &name : {format.name, format.default_name})
        if (ktl::index_string_compiles(name))
            return name;
    return fallback_name;
}

// Appends the functions of one format after the other, and gathers the lines that call them.
class generator {
public:
    explicit generator(index_list_t &list) : list_(list) {}

    void add(const format_t &format) {
        // One format that asks for it is enough, even one that is off, since finish() writes the
        // rescan code once for all of them.
        vr_recover_ |= format.vr_recover != 0;
        if (!format.cmd_init.empty())
            tvk_index_list_append(list_, {.id = format.prefix + "_init", .init = format.cmd_init});
        add_naming(format);
        // Naming calls are kept apart by kind, because single images and multi-page files get
        // their names from different functions in finish().
        bool single = format.multipage == IMAGE_FORMAT_SINGLE_PAGE;
        (single ? image_names_ : mpage_names_) += call(generated(format, "name"));
        // What follows adds commands, checks and the count, which a format that is off must not
        // have.
        if (!format.active)
            return;
        active_++;
        // The preparation goes in ahead of the format's own entry, which add_single_page() appends
        // to the same text.
        commands_ += closed_code(format.cmd_prepare);
        single ? add_single_page(format) : add_multi_page(format);
        limits_ += closed_code(format.check_limits);
        options_ += closed_code(format.check_options);
    }

    void finish() {
        // These calls come behind the names of all single-page formats, so they run once those are
        // set.
        image_names_ += data_set_calls("__func_");
        // Without a multi-page format there is nothing to set data for, and the function stays
        // empty.
        if (!mpage_names_.empty())
            mpage_names_ += data_set_calls("__func_mpage_");
        // The closing return(0) is reached when no check of a format has returned before it.
        add_function("__func_check_options__", options_ + "  return(0);\n");
        add_function("__func_check_limits__", limits_);
        add_function("__func_generate_image_names__", image_names_);
        add_function("__func_generate_file_check_list__", file_checks_);
        add_function("__func_generate_display_list__", display_);
        // The rescan code stands ahead of the formats' commands, as these may read the image that
        // it makes.
        add_function("__func_output_finalize_cmds__", (vr_recover_ ? virtual_rescan_code : "") + commands_);
        add_function("__func_generate_multi_page_names__", mpage_names_);
        add_function("__func_generate_multi_page_prefixe__", mpage_prefixes_);
        add_function("__func_generate_multi_page_entrys__", mpage_entries_);
        add_function("__func_generate_multi_page_postfixe__", mpage_postfixes_);
        // The order counts: the limits and the numbering come before the names, and the display
        // list can only be made from finished names.
        add_function("__func_generate_display_names__", "  __func_check_limits__               ();\n"
                                                        "  __func_numbering_order__            ();\n"
                                                        "  __func_generate_image_names__       ();\n"
                                                        "  __func_generate_display_list__      ();\n");
        // Starts like the display names, then checks the files before it writes commands. The
        // multi-page entries come last, behind the commands of the single images.
        add_function("__func_generate_finalize_cmds__", "  __func_check_limits__              ();\n"
                                                        "  __func_numbering_order__           ();\n"
                                                        "  __func_generate_image_names__      ();\n"
                                                        "  __func_generate_file_check_list__  ();\n"
                                                        "  __func_output_finalize_cmds__      ();\n"
                                                        "  __func_generate_multi_page_entrys__();\n");
        job_append_constant(list_, "__var_active_finalize_programs__", active_);
    }

private:
    static std::string data_set_calls(const std::string &start) {
        return call(start + "meta_data_set__") + call(start + "tag_data_set__")
               + call(start + "tesseract_data_set__");
    }

    // A body without code becomes a lone line end, so the function exists even if no format adds
    // to it; other functions call it by its fixed name.
    void add_function(const char *id, const std::string &body) {
        tvk_index_list_append(list_, {.typ = INDEX_TYP_BUILTIN,
                                      .data_typ = INDEX_DATA_INT_FUNC,
                                      .id = id,
                                      .body = body.empty() ? "\n" : body});
    }

    void add_naming(const format_t &format) {
        const std::string name = format.prefix + "_name", ext = format.prefix + "_ext";
        std::string before, after;
        // The scan's own extension is known only when the script runs, so it is copied from a
        // variable, and it wins over the fixed one. The fixed one is written as a literal and
        // therefore escaped.
        if (format.org_img_ext)
            before =
                "  strcpy      (image_ext,    image_ext_org);\n  strcpy      (" + ext + ", image_ext_org);\n";
        else if (format.set_img_ext)
            before = "  strcpy      (" + ext + ", \"" + lex_esc_str(format.ext) + "\");\n";
        // Has to stand before create_path, so that the path is built from the name as this call
        // leaves it.
        if (format.repl_img_ext)
            after = call("repl_img_ext", name + ", " + ext + ", " + std::to_string(format.repl_img_ext));
        after += "  create_path (" + format.prefix + "_full_path, 0, image_path, " + name + ");\n";
        if (!format.parameter_code.empty()) {
            // The code of the format's options gets a function of its own, called last, when name
            // and full path are both set.
            std::string more = "__func_" + format.prefix + "_more__";
            tvk_index_list_append(list_, {.id = more, .body = format.parameter_code});
            after += call(more);
        }
        // `before` sets the extension ahead of the name, whose pattern may use it; `after` works
        // on the finished name.
        tvk_index_entry_gen_entry(list_, usable_name(format), INDEX_CALL_SPRINTF, generated(format, "name"),
                                  name, fallback_name, before, after);
    }

    void add_single_page(const format_t &format) {
        file_checks_ += call("__append_file_check_list__", format.prefix + "_full_path");
        display_ += call("__append_display_list__", format.prefix + "_name");
        // A format without a command of its own is simply copied to its place.
        commands_ += format.cmd_entry.empty() ? copy_code(format.prefix) : closed_code(format.cmd_entry);
    }

    void add_multi_page(const format_t &format) {
        // The prefix is put at the head of the multi-page list, while entry and postfix are added
        // at its end.
        mpage_prefixes_ +=
            command_piece(format, "prefix", format.cmd_prefix, INDEX_CALL_PREPEND_MULTI_PAGE_LIST);
        mpage_entries_ += command_piece(format, "entry", format.cmd_entry, INDEX_CALL_APPEND_MULTI_PAGE_LIST);
        mpage_postfixes_ +=
            command_piece(format, "postfix", format.cmd_postfix, INDEX_CALL_APPEND_MULTI_PAGE_LIST);
        // Unlike for single pages, the file check is called along with the names and not from the
        // common check list.
        mpage_names_ += call("__append_mpage_display_list__", format.prefix + "_name")
                        + call("__append_file_check_list__", format.prefix + "_full_path");
    }

    // The code that adds this piece to a multi-page command.
    std::string command_piece(const format_t &format, const char *what, const std::string &text,
                              int call_typ) {
        // For IMAGE_FORMAT_MULTI_CODE the text is script code already and goes in directly.
        // Otherwise it is a pattern like a file name: a function is generated from it, and only
        // the call is returned.
        if (text.empty() || format.multipage == IMAGE_FORMAT_MULTI_CODE)
            return closed_code(text);
        tvk_index_entry_gen_entry(list_, text, call_typ, generated(format, what), format.prefix,
                                  fallback_name);
        return call(generated(format, what));
    }

    // Not owned; the list must outlive the generator.
    index_list_t &list_;
    bool vr_recover_ = false;
    int active_ = 0;
    // Script text that grows with each add(), in the order of the formats, and becomes function
    // bodies in finish().
    std::string options_, limits_, image_names_, file_checks_, display_, commands_;
    std::string mpage_names_, mpage_prefixes_, mpage_entries_, mpage_postfixes_;
};

} // namespace

void tvk_image_files_get_index_list(const image_formats_t &formats, index_list_t &list) {
    for (const format_t &format : formats) {
        if (!format.usable())
            continue;
        // Prefix "tif" with "_ext" declares the string variable tif_ext, with `value` as its start
        // value.
        auto declare = [&](const char *suffix, index_wise_t wise, const std::string &value) {
            tvk_index_list_append(list, {.wise = wise,
                                         .typ = INDEX_TYP_BUILTIN,
                                         .data_typ = INDEX_DATA_STRING,
                                         .declare = 1,
                                         .var = format.prefix + suffix,
                                         .def = value});
        };
        if (format.declare) {
            declare("_name", name_variable_wise, "");
            declare("_full_path", name_variable_wise, "");
            declare("_ext", name_variable_wise, format.ext);
        }
        // These two are declared whatever `declare` says, and both start with the extension.
        declare("_data_file", 0, format.ext);
        declare("_data_file_content", 0, format.ext);
    }
}

void tvk_image_files_get_function_list(const image_formats_t &formats, const index_list_t &known,
                                       index_list_t &list) {
    generator code(list);
    for (const format_t &format : formats) {
        if (!format.usable())
            continue;
        // The meta data functions go into the list ahead of the functions of the format they
        // belong to.
        if (format.meta_data.wise)
            meta_data_get_function_list(format.meta_data, known, list);
        code.add(format);
    }
    code.finish();
}
