#include "job/convert.h"

#include "base/core/host.h"
#include "base/core/log.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lex_text.h"
#include "base/text/min_lex.h"
#include "base/text/tvk_text.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/cfg_keys.h"
#include "common/copy_dir.h"
#include "common/ktl_env.h"
#include "img-list/img_list.h"
#include "job/convert_symbols.h"
#include "job/job_definition.h"
#include "job/job_files.h"
#include "job/job_strings.h"

#include <algorithm>
#include <cstdarg>
#include <ctime>

namespace {

constexpr char converted[] = "converted", converted_info[] = "Converted from KTL 4.xx";
constexpr char converted_name[] = "%s(converted_image_name())";

[[gnu::format(printf, 1, 2)]] bool fail(const char *format, ...) {
    va_list arguments;
    va_start(arguments, format);
    std::vprintf(format, arguments);
    va_end(arguments);
    return false;
}

bool copy_file(cstr from, cstr to) {
    std::printf("copy1 >%s<\nto    >%s<\n", from.c_str(), to.c_str());
    return tvk_copy_file(from, to, 0) == 0 || fail("ERROR: copy >%s< to >%s<\n", from.c_str(), to.c_str());
}

using cfg_filler = std::function<void(ktl_cfg_handle_t root)>;

// `what` begins the error line.
bool write_cfg(cstr dir, cstr name, const cfg_filler &fill, cstr what = "convert") {
    std::string file = gen_path({dir, name});
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 0);
    fill(&cfg->item);
    int error = cfg->error ? cfg->error : ktl_cfg_write(cfg.get());
    return !error || fail("%s: ERROR(%d) open >%s<\n", what.c_str(), error, file.c_str());
}

// From the next opening brace up to, but without, the one that matches it.
std::optional<std::string> next_block(std::string_view &cursor) {
    std::size_t start = cursor.find('{');
    int depth = 0;
    for (std::size_t at = start; at < cursor.size(); at++) {
        depth += (cursor[at] == '{') - (cursor[at] == '}');
        if (depth == 0) {
            std::string block(cursor.substr(start, at - start));
            cursor.remove_prefix(at + 1);
            return block;
        }
    }
    return std::nullopt;
}

// A file "functions" with one function, which runs the old numbering script.
std::string functions_of(std::string_view script) {
    enum { def = 1, init, exec };
    static constexpr trans_str_id_t num_script_conv[] = {{"def", def}, {"init", init}, {"exec", exec}};
    std::string text = "/* do not edit */\nversion=0\nFunctionList {\n  converted_image_name {\n"
                       "    string func   \"converted_image_name\"\n"
                       "    string var    \"converted_image_name\"\n";
    while (!script.empty()) {
        int word = tvk_min_lex_get_id(script, num_script_conv);
        std::optional<std::string> block = word < def ? std::nullopt : next_block(script);
        if (block && word == exec)
            text += "    string body \"" + lex_esc_str(*block + "\n  return(image_name);\n}") + "\"\n";
        else if (block)
            text += "    string init \"" + lex_esc_str(*block + '}') + "\"\n";
    }
    return text
           + "    string help  \"\"\n    int typ 2\n    int data_typ 4\n    int storage_class 0\n"
             "    int declare 0\n    int call_typ 0\n    uint wise 2\n  }\n}\n";
}

// An old job or template file, locked, and the folder that is made of it.
class old_file {
public:
    explicit old_file(const std::string &path) : sym_(ktl_sym_open(path, 255)) {}

    int error() const { return sym_ ? sym_->error : 1; }
    bool has(cstr symbol) const { return sym_->sym_file.find(symbol); }
    std::optional<std::string> text(cstr symbol) const { return ktl_sym_get(sym_.get(), symbol); }
    int number(cstr symbol) const { return ktl_sym_get_int(sym_.get(), symbol, 0); }

    void prepare(cstr version_symbol, cstr version) {
        if (!has(version_symbol))
            ktl_sym_set(sym_.get(), SYM_STRING, version_symbol, version);
        convert_add_symbols(*sym_);
    }

    // Without a mark it is only written.
    bool finish(cstr mark) {
        if (!mark.none())
            ktl_sym_set(sym_.get(), SYM_STRING, mark, "1");
        return ktl_sym_write(sym_.get()) == 0 || fail("ERROR: write >%s<\n", sym_->file.c_str());
    }

    // What a symbol names is not needed: a failure is only printed.
    void copy(cstr symbol, cstr name) const {
        if (std::optional<std::string> file = text(symbol))
            copy_file(file, gen_path({dir, name}));
    }

    // What jobs and templates have in common.
    bool convert_shared() const {
        for (auto [symbol, window] : {std::pair<const char *, std::string>{"KTL_HOTKEY_FILE", "ktl"},
                                      {"PAD_HOTKEY_FILE", "pad"},
                                      {"TOOL_HOTKEY_FILE", "tool"}}) {
            for (const std::string &name : {window + "-hotkey-file", window + "-hotkeys"}) {
                copy(std::string("DEFAULT_") + symbol, name); // stays where the job has none of its own
                copy(symbol, name);
            }
        }
        copy_form("USER_JOB_NAME", "KTL_JOB_VAR_SCRIPT_PATH", "job-index-script");
        copy_form("USER_IMG_CMD", "KTL_IMG_CMD_SCRIPT_PATH", "page-index-script");
        copy("USER_EDIP_SCRIPT", "ktl-edip-script");
        auto properties = [this](ktl_cfg_handle_t root) {
            for (auto [id, symbol] : {std::pair{"JobProperties.DisplayReverse", "DISPLAY_REVERSE"},
                                      {"JobProperties.ImageDelayTime", "IMAGE_WAIT_TIME"},
                                      {"JobProperties.BatchDelayTime", "BATCH_WAIT_TIME"},
                                      {"JobProperties.ScantoolAlwaysOpen", "SCANTOOL_ALWAYS_OPEN"},
                                      {"JobProperties.ConfirmJobName", "CONFIRM_JOB_NAME"}})
                ktl_cfg_id_set_int(root, id, number(symbol));
            ktl_cfg_id_set_int(root, "JobProperties.ScantoolOpenMode", number("SCANTOOL_ALWAYS_OPEN") != 0);
        };
        auto finalize = [this](ktl_cfg_handle_t root) {
            ktl_cfg_id_set_int(root, "Finalize.DeleteJobAfterFinalize", number("PRUNE_DELETE_JOB"));
            ktl_cfg_id_set_str(root, "Finalize.FinalizeBatch", text("FINALIZE_BATCH").value_or(""));
        };
        return write_cfg(dir, "job-properties", properties) && write_cfg(dir, "ktl-finalize", finalize);
    }

    std::string dir;

private:
    void copy_form(cstr name_symbol, cstr folder_symbol, const std::string &kind) const {
        std::optional<std::string> name = text(name_symbol), folder = text(folder_symbol);
        if (name && folder)
            copy_file(gen_path({folder, *name + '.' + kind}), gen_path({dir, kind}));
    }

    std::unique_ptr<ktl_sym_t> sym_;
};

void convert_naming(const old_file &old) {
    if (std::optional<std::string> file = old.text("NUM_SCRIPT")) {
        std::optional<std::string> script = tvk_read_file_to_mem(file);
        std::string functions = gen_path({old.dir, "functions"});
        if (!script)
            return void(fail("convert_num_script: ERROR read >%s<\n", file->c_str()));
        if (tvk_copy_mem_to_file(functions_of(*script), functions, 0) != 0)
            return void(fail("convert_num_script: ERROR open >%s<\n", functions.c_str()));
    }
    index_list_t strings;
    tvk_index_list_append(strings,
                          {.typ = INDEX_TYP_BUILTIN,
                           .data_typ = INDEX_DATA_STRING_FUNC,
                           .id = "__func_image_name__",
                           .var = "image_name",
                           .body = converted_name,
                           .body_post = "  repl_img_ext(image_name, image_ext);\n"
                                        "  create_path (image_full_path, 0, image_path, image_name);\n"});
    std::string file = gen_path({old.dir, "index-strings"});
    if (tvk_index_list_write_file(strings, file, INDEX_STRINGS_GROUP) != 0)
        return void(fail("num_script_conv: ERROR write file >%s<\n", file.c_str()));
    write_cfg(old.dir, "image-names", [](ktl_cfg_handle_t root) {
        ktl_cfg_id_set_int(root, "ImageNames.image.active", 1);
        ktl_cfg_id_set_int(root, "ImageNames.image.repl_img_ext", 1);
        ktl_cfg_id_set_str(root, "ImageNames.image.name", converted_name);
    });
}

// Without its numbering script a job cannot be finalized. One that cannot be made can still be mended in the
// job window.
void make_num_script(const old_file &old) {
    if (job_definition_generate(old.dir) != 0)
        fail("ERROR: make the numbering script of >%s<\n", old.dir.c_str());
}

// `roles` are those of the settings, such as "Last".
bool write_settings(cstr dir, cstr main_window, cstr scan_tool, std::initializer_list<std::string> roles) {
    return write_cfg(dir, "settings", [&](ktl_cfg_handle_t root) {
        for (const std::string &role : roles) {
            ktl_cfg_id_set_str(root, "Ktl.Settings" + role, main_window.c_str());
            ktl_cfg_id_set_str(root, "ScanTool.Settings" + role, scan_tool.c_str());
        }
    });
}

void set_identity(ktl_cfg_handle_t root, cstr name, cstr templ_id, int create_time) {
    ktl_cfg_id_set_int(root, cfg_key::job_created, create_time);
    ktl_cfg_id_set_str(root, cfg_key::job_name, name);
    ktl_cfg_id_set_str(root, cfg_key::job_info, converted_info);
    ktl_cfg_id_set_str(root, cfg_key::job_template_name, templ_id);
    ktl_cfg_id_set_str(root, cfg_key::job_template_id, templ_id);
}

bool convert_job_index(cstr capture_path, cstr dir) {
    std::string from = gen_path({capture_path, "job.info"}), to = gen_path({dir, "job-index"});
    std::shared_ptr<ktl_cfg_t> info = ktl_cfg_open_read(from);
    ktl_cfg_t values;
    auto take = [&values](ktl_cfg_handle_t item) {
        if (item->typ == KTL_CFG_TYP_INT || item->typ == KTL_CFG_TYP_STRING)
            ktl_cfg_id_set(&values.item, item->id, item->typ, item->data);
        else
            LogPrint(1, "name_get_info: WARNING: unknown typ id >%s< typ %d\n", item->id.c_str(), item->typ);
    };
    const bool is_missing = check_file_exist_read(from) == 1;
    if (is_missing && tvk_exists(to)) // of an earlier conversion, and in use since
        return true;
    if (is_missing || (info && !info->error)) {
        if (!is_missing)
            ktl_cfg_var_foreach(&info->item, "NameVariables", take);
        // Older versions had one for all jobs.
        if (!ktl_cfg_search_item(&values.item, "finalize_path"))
            ktl_cfg_id_set_str(&values.item, "finalize_path", ktl_env_get_global_finalize_path());
        if (ktl::replace_cfg_file(values, to) == 0)
            return true;
    }
    return fail("ERROR: copy >%s< to >%s<\n", from.c_str(), to.c_str());
}

bool convert_page_index(cstr capture_path, cstr dir) {
    const std::string from = gen_path({capture_path, "cmd.init"}), to = gen_path({dir, "page-index"});
    if (check_file_exist_read(from) != 1)
        return copy_file(from, to);
    ktl_cfg_t none;
    return tvk_exists(to) || ktl::replace_cfg_file(none, to) == 0 || fail("ERROR: write >%s<\n", to.c_str());
}

// A job that is `in_use` was converted before: its list may hold pages that the old one lacks.
bool convert_definition(const old_file &old, const std::string &capture_path, const std::string &name,
                        bool in_use) {
    auto identity = [&](ktl_cfg_handle_t root) {
        set_identity(root, name, converted, old.number("JOB_CREATE_TIME"));
        ktl_cfg_id_set_int(root, cfg_key::job_modified, old.number("JOB_MOD_TIME"));
        ktl_cfg_id_set_int(root, cfg_key::job_version, 510);
        ktl_cfg_id_set_int(root, cfg_key::job_images, old.number("IMAGE_COUNT"));
        ktl_cfg_id_set_str(root, cfg_key::job_id, name);
    };
    auto origin = [&](ktl_cfg_handle_t root) {
        ktl_cfg_id_set_int(root, "job_create_time", int(std::time(nullptr)));
        ktl_cfg_id_set_str(root, "workstation_id", ktl_env_get(nullptr, "WORKSTATION_ID"));
        ktl_cfg_id_set_str(root, "job_create_user", ktl::user_name());
        ktl_cfg_id_set_str(root, "job_id", name);
        ktl_cfg_id_set_str(root, "job_name", name);
    };
    auto copy_list = [&](const std::string &kind) {
        std::string list = gen_path({capture_path, kind});
        return (in_use && tvk_exists(list)) || copy_file(gen_path({capture_path, name + '.' + kind}), list);
    };
    convert_naming(old);
    const bool has_settings =
        old.convert_shared()
        && write_settings(old.dir, old.text("SETTINGS"), old.text("SCAN_TOOL_PAR"), {"Last"});
    make_num_script(old);
    return has_settings && write_cfg(old.dir, "job", identity) && copy_list("file-list")
           && copy_list("file-list-trace") && convert_job_index(capture_path, old.dir)
           && convert_page_index(capture_path, old.dir)
           && write_cfg(capture_path, "job/job-info", origin, "convert job info")
           && ktl_cfg_set_active_template(capture_path, converted) == 0;
}

bool write_job_file(const std::string &job_file, cstr capture_path) {
    std::string draft = job_file + "-tmp";
    std::unique_ptr<ktl_sym_t> job = ktl_sym_new();
    ktl_sym_set(job.get(), SYM_STRING, "JOB_VERSION", "510");
    ktl_sym_set(job.get(), SYM_STRING, "JOB_PATH", capture_path);
    ktl_sym_set(job.get(), SYM_STRING, "JOB_FINALIZE_STATUS", "0");
    if (int error = ktl_sym_write_file(job.get(), draft))
        return fail("ERROR(%d): convert old job file >%s<\n", error, draft.c_str());
    return tvk_rename(draft, job_file) == 0
           || fail("convert job file: ERROR rename >%s< to >%s<\n", draft.c_str(), job_file.c_str());
}

// A job's capture folder bears its id, or a deletion would leave it. One that is not the job's alone keeps
// its name: the others would not find it, and the deletion would take their files.
std::string name_capture_folder(const std::string &capture_path, const std::string &name, cstr job_id) {
    const std::string by_id = gen_path({tvk_split_path(capture_path).value_or(""), job_id});
    auto holds_job = [&](const std::string &folder) {
        return tvk_exists(gen_path({folder, name + ".file-list"}));
    };
    const bool is_free =
        !tvk_exists(by_id) && holds_job(capture_path) && !ktl::holds_files_of_others(capture_path);
    return holds_job(by_id) || (is_free && tvk_rename(capture_path, by_id) == 0) ? by_id : capture_path;
}

bool job_convert(const std::string &file, bool ignore_converted) {
    old_file old(file);
    if (old.error())
        return fail("ERROR(%d): open job >%s<\n", old.error(), file.c_str());
    if (!ignore_converted && old.has("JOB_CONVERTED")) {
        std::printf("convert job READY old file >%s<\n", file.c_str());
        return true;
    }
    old.prepare("JOB_VERSION", "510");
    std::optional<std::string> capture_path = old.text("JOB_PATH"), name = old.text("JOB_NAME");
    if (!capture_path || !name)
        return fail("ERROR(%s not found): convert job >%s<\n", capture_path ? "JOB_NAME" : "JOB_PATH",
                    file.c_str());
    std::string job_file = tvk_del_cmp_file_ext(file, "skv-ktl-job") + ".ktl-job";
    capture_path = name_capture_folder(*capture_path, *name, ktl_job_split_job_id(job_file));
    const std::unique_ptr<tvk_lock_t> lock = img_list_lock(capture_path);
    if (lock->error == LOCK_ERR_LOCKED)
        return fail("ERROR: the job is open in another program >%s<\n", capture_path->c_str());
    old.dir = gen_path({capture_path, "job", converted});
    if (!tvk_exists(capture_path) || cre_dir(nullptr, old.dir) != 0)
        return fail("ERROR: create >%s<\n", old.dir.c_str());
    return convert_definition(old, *capture_path, *name, tvk_exists(job_file))
           && write_job_file(job_file, capture_path)
           && old.finish(ignore_converted ? nullptr : "JOB_CONVERTED");
}

void convert_template_settings(const old_file &old, cstr file) {
    std::unique_ptr<ktl_sym_t> set = ktl_sym_open(old.text("SET_TEMPL"), 0);
    if (!set)
        std::printf("convert template settings(2) nothing to do >%s<\n", file.c_str());
    else if (set->error)
        fail("ERROR(%d): convert template settings >%s<\n", set->error, file.c_str());
    else
        write_settings(old.dir, ktl_sym_get(set.get(), "SETTINGS"), ktl_sym_get(set.get(), "SCAN_TOOL_PAR"),
                       {"Last", "Default"});
}

bool template_convert(const std::string &file, cstr new_template_dir, bool ignore_converted) {
    std::string name = tvk_del_file_ext(tvk_split_file_part(file));
    if (name.empty() || name.starts_with('.'))
        name = "unknown-template-file";
    old_file old(file);
    if (old.error())
        return fail("ERROR(%d): convert job template >%s<\n", old.error(), file.c_str());
    if (!ignore_converted && old.has("JOB_TEMPLATE_CONVERTED")) {
        std::printf("convert job template READY old file >%s<\n", file.c_str());
        return true;
    }
    old.prepare("JOB_TEMPLATE_VERSION", "1");
    old.dir = gen_path({new_template_dir, name});
    if (cre_dir(nullptr, old.dir) != 0)
        return fail("ERROR: create >%s<\n", old.dir.c_str());
    convert_naming(old);
    old.copy("SET_TEMPL", "skv-settings");
    convert_template_settings(old, file);
    auto identity = [&](ktl_cfg_handle_t root) { set_identity(root, name, name, int(std::time(nullptr))); };
    const bool is_shared_done = old.convert_shared();
    make_num_script(old);
    return is_shared_done && write_cfg(old.dir, "job", identity, "convert job template")
           && old.finish(ignore_converted ? nullptr : "JOB_TEMPLATE_CONVERTED");
}

void convert_defaults(cstr new_template_dir) {
    constexpr char template_key[] = "TvkJob.JobTemplFile";
    if (auto name = tvk_split_file_part(ktl_env_cfg_get_str(nullptr, template_key, "")))
        ktl_env_cfg_set_str(nullptr, template_key,
                            gen_path({new_template_dir, tvk_del_cmp_file_ext(name, "skv-job-templ")}));
    for (auto [id, symbol] : {std::pair{"KtlProperties.ScannerAddress", "DEFAULT_SCANNER"},
                              {"KtlProperties.ScannerProxy", "DEFAULT_PROXY"},
                              {cfg_key::capture_path, "DEFAULT_IMAGE_PATH"},
                              {cfg_key::finalize_path, "DEFAULT_FINALIZED_IMAGES_PATH"}})
        ktl_env_cfg_set_str(nullptr, id, ktl_env_get(nullptr, symbol));

    std::string from = gen_path({KTL_ENV->home_500, "templates/scanner"});
    std::string to = gen_path({KTL_ENV->home_510, "cfg/scanner"});
    if (check_file_exist_read(from) != 1 && (cre_dir(nullptr, to) != 0 || copy_dir(from, to, 0) != 0))
        fail("ERROR: copy >%s< to >%s<\n", from.c_str(), to.c_str());
}

} // namespace

int convert_job(cstr job_file) {
    return job_convert(job_file.str(), false) ? 0 : -1;
}

int convert_all_jobs(int ignore_converted) {
    std::printf("convert jobs and templates entry\n");
    std::string template_dir = ktl_env_get(nullptr, "KTL_PATH_JOB_TEMPL");
    std::string new_template_dir = ktl_env_get(nullptr, "KTL_PATH_JOB_TEMPLATES");
    if (template_dir.empty() || new_template_dir.empty()) {
        std::printf("convert: ERROR get %s\n",
                    template_dir.empty() ? "KTL_PATH_JOB_TEMPL" : "KTL_PATH_TEMPLATES");
        return 1;
    }
    const std::vector<std::string> none;
    for (const std::string &name : dir_list(template_dir, ".skv-job-templ").value_or(none))
        if (!template_convert(gen_path({template_dir, name}), new_template_dir, ignore_converted))
            std::printf("convert templates: STATUS: ERROR\n");

    std::printf("convert jobs templates\n");
    std::vector<std::string> jobs = dir_list(KTL_ENV->path_510_job_files, ".skv-ktl-job").value_or(none);
    for (const std::string &name : jobs)
        std::printf("%s\n", name.c_str());
    for (const std::string &name : jobs)
        if (!job_convert(gen_path({KTL_ENV->path_510_job_files, name}), ignore_converted))
            std::printf("convert jobs: STATUS: ERROR\n");

    convert_defaults(new_template_dir);
    std::printf("convert jobs and templates exit\n");
    return 0;
}
