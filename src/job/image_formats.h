// The output formats of a job: which files finalize makes of the pages, what they are called, and the script
// code that writes the commands for them. Eight are built in; ".image-format" files add more.
#pragma once

#include "job/meta_data_choice.h"

#include <optional>

enum : std::uint32_t { // where a format comes from
    IMAGE_FORMAT_BUILTIN = 1,
    IMAGE_FORMAT_GLOBAL_FILE = 2,
    IMAGE_FORMAT_GLOBAL_DIR = 4,
    IMAGE_FORMAT_JOB_DIR = 8
};

enum : std::uint32_t { IMAGE_FORMAT_NEEDS_OCR = 1, IMAGE_FORMAT_NEEDS_PDF_JOIN = 2 };

enum : int {
    IMAGE_FORMAT_SINGLE_PAGE = 0,   // a file for each page; cmd_entry is script code, or the page is copied
    IMAGE_FORMAT_MULTI_COMMAND = 1, // one file; prefix, entries and postfix are index strings of one command
    IMAGE_FORMAT_MULTI_CODE = 2     // one file; they are script code
};

struct image_files_info_t {
    std::string prefix; // names the format, and begins the names of its variables
    std::string label_text, tooltip;
    std::uint32_t flags = 0;        // its origin
    std::uint32_t option_flags = 0; // the programs that it needs
    int version = 0;                // one of a later version, or not installed here, is listed but not used
    std::string src, ext, default_name;
    int multipage = IMAGE_FORMAT_SINGLE_PAGE;
    int repl_img_ext = 1; // the name gets the extension,
    int set_img_ext = 0;  // which is `ext`,
    int org_img_ext = 0;  // or that of the scan
    int vr_recover = 0;   // a virtual rescan is converted first
    int declare = 0;      // the language does not predefine its variables
    std::string cmd_init, cmd_prepare, cmd_prefix, cmd_entry, cmd_postfix, check_options, check_limits;
    std::string par_scr, par_file; // its options: items of a form, else the path of a whole form script

    // What the job says.
    int active = 0;
    std::string name; // an index string
    meta_data_choice_t meta_data;
    std::string parameter_code; // the `code` of its options, run after each naming

    bool usable() const { return version < 1; }
    bool is_missing() const { return active && !usable(); }
};
using image_formats_t = std::vector<image_files_info_t>;

// Switched off, with their default names.
image_formats_t tvk_image_files_builtin();
// Append the formats below `group` of a file, and of all ".image-format" files of a folder. A file that
// cannot be read wholly is skipped, and so is a format whose prefix is taken or no good, or that would be the
// 33rd.
void tvk_image_files_read_file(image_formats_t &formats, cstr file, cstr group, std::uint32_t flags);
void tvk_image_files_read_dir(image_formats_t &formats, cstr dir, cstr group, std::uint32_t flags);

// All formats that the definition in `dir` can have, with what its "image-names" and "image-names-parameter"
// say of them, and those that it has switched on elsewhere. None, and the operator is told, when one of these
// is damaged.
std::optional<image_formats_t> tvk_image_files_load(cstr dir);
// Writes "image-names"; it keeps the choices for formats that are not installed here. The options are stored
// by their forms. 0, or 1, which the operator is told.
[[nodiscard]] int tvk_image_files_save(const image_formats_t &formats, cstr dir);

// What is wrong with a format or its name, after its label; empty when nothing is.
std::string tvk_image_files_check_name(const image_files_info_t &format, index_list_t &list);

// Appends the variables of every format.
void tvk_image_files_get_index_list(const image_formats_t &formats, index_list_t &list);
// Appends the functions that name the files and write the commands. Metadata functions are taken from
// `known`. A name that is empty or has a syntax error gives way to the format's default.
void tvk_image_files_get_function_list(const image_formats_t &formats, const index_list_t &known,
                                       index_list_t &list);
