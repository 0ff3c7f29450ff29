// A compiled numbering script: the program that names the output files of a job and writes the commands that
// make them.
//
// Compile it once, then run one of its functions at a time; its variables keep their values between runs. An
// object belongs to one thread.
#pragma once

#include "base/core/cstr.h"
#include "base/core/file_io.h"
#include "img-name/machine/code.h"
#include "img-name/multi_page.h"
#include "img-name/name_sym.h"

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

struct file_list_t;
struct tvk_log_t;
namespace ktl {
class stop_flag;
}

enum : int {
    NAME_ERR_NONE = 0,
    NAME_ERR_NO_FILE = 1,
    NAME_ERR_NO_LEX = 2,
    NAME_ERR_NO_LEX_BUF = 3, // the script's file cannot be opened
    NAME_ERR_OPEN_FILE = 4,  // or not be read to its end
    NAME_ERR_DUP_SYMBOL = 5,
    NAME_ERR_UNKNOWN_SYMBOL = 6,
    NAME_ERR_WRONG_SYMBOL_TYPE = 7,
    NAME_ERR_SYNTAX_ERR = 8,
    NAME_ERR_MEMORY = 9,
    NAME_ERR_PARSE = 10,
    NAME_ERR_OPEN_SCRIPT = 11,
    NAME_ERR_SCRIPT = 12,
    NAME_ERR_NO_SCRIPT = 13,
    NAME_ERR_EXEC_SCRIPT = 14,
    NAME_ERR_UNDEFINED_SYMBOL = 15,
    NAME_ERR_NO_FILE_MEM = 16,
    NAME_ERR_NULL_PTR = 17, // there is no program
    NAME_ERR_UNKNOWN_FUNCTION = 18,
    NAME_ERR_UNKNOWN_OPCODE = 19,
    NAME_ERR_STACK_UNDERFLOW = 20,
    NAME_ERR_STACK_OVERFLOW = 21,
    NAME_ERR_UNRESOLVED_REFERENZEN = 22,
    NAME_ERR_STOPPED = 23 // by the stop flag, or after `max_steps`
};

enum : std::uint64_t { // traces on standard output
    NAME_DEBUG_EXEC = 1,
    NAME_DEBUG_PARSE = 2,
    NAME_DEBUG_CODE = 4,
    NAME_DEBUG_SYMBOLS = 8,
    NAME_DEBUG_DATA = 32,
    NAME_DEBUG_BUILTINS = 64,
    NAME_DEBUG_STACK_USE = 128
};

// Takes every diagnostic of compilation and runs, one line each. Many are mere notes: only `error` and the
// results tell of failure.
using name_print_func = std::function<void(const std::string &text)>;

struct name_t : std::enable_shared_from_this<name_t> {
    int error = NAME_ERR_NONE; // of the creation, or of the last run
    name_print_func pr_error;
    std::vector<std::string> error_list; // filled when the creator gave no printer
    std::uint64_t debug_flag = 0;

    name_symtab_t symbols;
    name_program_t program;
    name_sym_t ret; // the last result of a function

    // A run ends with NAME_ERR_STOPPED when this flag is raised, and by itself after that many instructions:
    // the language has no loops, so only a recursion gone wrong gets there.
    const ktl::stop_flag *stop = nullptr;
    std::uint64_t max_steps = 10'000'000;

    // The job; empty where it is not known
    std::string capture_path, cmd_path, active_template, job_files_path, job_id;
    std::shared_ptr<file_list_t> file_list;
    tvk_log_t *log = nullptr; // notes the messages about pages
    int user_page_indexe = 0; // the script defines __func_user_page_indexe__
    int finalize_active = 0;  // for the owner

    // The page
    std::string image_src; // its file id
    int image_pos = 0;
    int new_msg = 0;   // a message was written or removed; the owner clears it
    int msg_count = 0; // written since the last removal
    // All variables before any page, and the names of those that the last one was to set.
    std::map<std::string, name_value_t> before_pages;
    std::set<std::string> set_by_pages;

    // What runs collect. A run empties only the first; the others grow until the owner empties them.
    std::vector<std::string> display_list, mpage_display_list, file_check_list;
    name_multi_page_list_t multi_page_list;
    pdftk_mpage_t pdftk_mpage;

    // Kept by the built-in functions
    std::vector<ktl::unique_file> streams; // that the script opened
    std::string data_folder;               // made last for a page's data files
    bool lost_data_file = false;           // one could not be written

    name_t();
    name_t(const name_t &) = delete;
    ~name_t();
};

// Compiles a file, with all predefined variables. Never null: test `error` (1, 3, 4, 10). A script that calls
// a function which it never defines has `error` 0 and no program; all its runs fail.
std::shared_ptr<name_t> name_new(cstr file, name_print_func print = {}, std::uint64_t debug_flags = 0);
// Compiles a text, with the built-in functions only. Null when it does not compile; `error` 16 for no text.
std::shared_ptr<name_t> name_new_from_mem(cstr text, name_print_func print = {},
                                          std::uint64_t debug_flags = 0);

// Compiles a job's script, loads the job's variable files and runs its function "init_script". 0, or 12 when
// the file does not compile; `na` holds the object either way. All but `script` may be none.
[[nodiscard]] int name_init_script(cstr script, cstr project, cstr capture_path, cstr active_template,
                                   std::shared_ptr<name_t> &na, name_print_func print = {});

// What the variables hold now is what they hold for a page that says nothing else. name_init_script does it;
// whoever prepares the script further does it again.
void name_note_job_values(name_t &name);

// Who asks for the files: an account of the system and a user of the workstation. As a rule that is who works
// here now.
void name_set_users(name_t &name, const std::string &account, const std::string &user);

// Whether the script defines a function of that name; and whether that has any statement.
bool name_has_function(const name_t &name, cstr function);
bool name_function_has_body(const name_t &name, cstr function);

// The page that a run is about.
struct name_page_t {
    int pos = 0; // from 0
    int split_page = 0, split_count = 0, split_group = 0;
    std::string dst; // the name that the operator gave it; counts only for a list `version` below 2
    int scan_time = 0;
    int images = 0; // pages of the job
    int version = 2;
};
enum : int { NAME_EXEC_PAGE = 1 }; // without it only `pos` and `images` reach the variables

// Sets the page's variables and runs a function; `image_name` then receives the variable of that name. 0; 13
// without a script; 14 when the run failed, and `error` says why; 15 when there is no such variable.
int name_exec_script(name_t *name, int flags, cstr function, const name_page_t &page = {},
                     std::string *image_name = nullptr);
// Runs a function, "exec" for none, and sets nothing before. Its result, all ones after most failures: test
// `error`. A text result is in `ret.text`.
name_val_t name_exec(name_t &name, cstr function);

void name_set_image_src(name_t &name, cstr src);
void name_set_capture_path(name_t &name, cstr path);
// Null changes nothing.
void name_set_file_list(name_t &name, std::shared_ptr<file_list_t> file_list);

// Every int and string item of a configuration file becomes a variable of the item's name. 0; 1 when it
// cannot be read. A missing file is created.
int name_get_job_indexe(name_t &name, cstr file);
// The same for the values of a job: those of its index, then those that "job-info" notes at its creation. The
// job_name of the latter, a number after a conversion, counts only where the index has none.
void name_get_job_values(name_t &name, cstr job_index, cstr job_info);
// As name_get_job_indexe for one group; the variable `var` then holds the file's path.
int name_read_var_file(name_t &name, cstr dir, cstr file, cstr group, cstr var);
// The same for one item.
void name_get_ktl_cfg_vars_foreach(name_t &name, const ktl_cfg_item_t &item);

// The first name that the last run gave for the screen; else `def`, else "No display name (2)"; "No display
// name (1)" without a script.
std::string name_get_first_display_name(const name_t *name, cstr def);
std::string name_get_first_mpage_display_name(const name_t *name, cstr def);

// The name of a code, with a line feed.
const char *name_err_str(int code);
// Hands a line to the error printer.
[[gnu::format(printf, 2, 3)]] void name_error_printf(name_t &name, const char *format, ...);
void name_print_error_list(std::FILE *fp, const name_t *name);
// `msg`, when given, and all of `error_list`, each followed by a line feed.
std::string name_get_error_str(const name_t *name, cstr msg);

// Of an index list entry: "persistent" for 1, "local" for 2, "evolving" for 3, else "none".
const char *name_get_storage_class_str(int storage_class);
namespace ktl {
// The two lines, in the log and the debug output, that tell how many objects of a kind are left.
void log_allocations(const char *label, int made, int released);
} // namespace ktl
// Logs how many scripts the process made and released.
void name_debug_info();
