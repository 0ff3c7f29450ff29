#include "img-name/name.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/tvk_lex_buf.h"
#include "cfg/ktl_cfg_tools.h"
#include "img-name/builtins/builtin.h"
#include "img-name/machine/parser.h"
#include "img-name/page_path.h"
#include "img-name/predefined.h"

#include <atomic>
#include <ctime>

namespace {

std::atomic<int> scripts_made, scripts_released;

[[gnu::format(printf, 1, 2)]] void log_and_debug(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string line = ktl::vformat(format, args);
    va_end(args);
    dbg_printf("%s", line.c_str());
    LogPrint(1, "%s", line.c_str());
}

std::shared_ptr<name_t> make_object(name_print_func print, std::uint64_t debug_flags) {
    auto name = std::make_shared<name_t>();
    if (print)
        name->pr_error = std::move(print);
    name->debug_flag = debug_flags;
    return name;
}

void set_creation_dates(name_t &name) {
    const std::time_t now = std::time(nullptr);
    auto put = [&](const char *key, const char *format, const std::tm *date) {
        // The format's own characters and six numbers.
        std::string text(64, '\0');
        text.resize(std::strftime(text.data(), text.size(), format, date));
        if (name_sym_t *sym = name_sym_get(name, key))
            name_sym_set(name, sym, text);
    };
    std::tm date{};
    put("xmp_create_date", "%Y-%m-%dT%H:%M:%S.00Z", ::gmtime_r(&now, &date));
    put("tifftag_create_date", "%Y:%m:%d %H:%M:%S", ::localtime_r(&now, &date));
}

void set_page(name_t &name, int flags, const name_page_t &page) {
    // A script made from memory has only those that it declares.
    auto put = [&](const char *key, name_value_t value) {
        if (name_sym_t *sym = name_sym_get(name, key))
            name_sym_set(name, sym, std::move(value));
    };
    name.image_pos = page.pos;
    put("image_pos", page.pos);
    put("images", page.images);
    if (flags & NAME_EXEC_PAGE) {
        put("split_page", page.split_page);
        put("split_count", page.split_count);
        put("split_group", page.split_group);
        put("scan_time", page.scan_time);
        if (page.version < 2)
            put("user_name", page.dst);
    }
    if (page.scan_time == 0)
        set_creation_dates(name);
}

void load_job_variables(name_t &name) {
    if (name.capture_path.empty())
        return;
    name.job_files_path = ktl_cfg_gen_job_files_path(name.capture_path).value_or("");
    const std::string &dir = name.job_files_path;
    name_get_job_values(name, dir.empty() ? "" : gen_path({dir, "job-index"}),
                        gen_path({name.capture_path, "job", "job-info"}));
    if (!dir.empty())
        name_get_job_indexe(name, gen_path({dir, "image-names-parameter"}));
}

std::string first_name(const name_t *name, std::vector<std::string> name_t::*list, cstr def) {
    if (!name)
        return "No display name (1)";
    return !(name->*list).empty() ? (name->*list).front() : def.none() ? "No display name (2)" : def.str();
}

} // namespace

name_t::name_t() {
    pr_error = [this](const std::string &text) {
        log_and_debug("NAME_INFO %s", text.c_str());
        error_list.push_back(text);
    };
    scripts_made++;
}

name_t::~name_t() {
    scripts_released++;
}

std::shared_ptr<name_t> name_new(cstr file, name_print_func print, std::uint64_t debug_flags) {
    std::shared_ptr<name_t> name = make_object(std::move(print), debug_flags);
    if (file.none()) {
        LogPrint(1, "name_new: ERROR no file\n");
        name->error = NAME_ERR_NO_FILE;
        return name;
    }
    std::shared_ptr<tvk_lex_buf_t> input = tvk_lex_buf_file_new(file);
    if (!input) {
        LogPrint(1, "name_new: ERROR no lexical scanner buffer ->%s<-\n", file.c_str());
        name->error = NAME_ERR_NO_LEX_BUF;
        return name;
    }
    name_init_variables(*name);
    name_init_builtin_functions(*name);
    name_read_global_symbols(*name);
    if (name_compile(*name, input))
        LogPrint(1, "name_new: ERROR parse file ->%s<\n", file.c_str());
    if (input->read_failed()) {
        log_and_debug("name_new: ERROR open file ->%s<\n", file.c_str());
        name->program.instr.clear();
        name->error = NAME_ERR_OPEN_FILE;
    }
    return name;
}

std::shared_ptr<name_t> name_new_from_mem(cstr text, name_print_func print, std::uint64_t debug_flags) {
    std::shared_ptr<name_t> name = make_object(std::move(print), debug_flags);
    if (text.none()) {
        name->error = NAME_ERR_NO_FILE_MEM;
        return name;
    }
    name_init_builtin_functions(*name);
    return name_compile(*name, tvk_lex_buf_mem_new(text.view())) ? nullptr : name;
}

int name_init_script(cstr script, cstr project, cstr capture_path, cstr active_template,
                     std::shared_ptr<name_t> &na, name_print_func print) {
    log_and_debug("name_init_script: file ->%s<-\n", script.c_str());
    na = name_new(script, std::move(print));
    name_t &name = *na;
    if (name.error) {
        LogPrint(1, "name_init_script: error open file ->%s<-\n", script.c_str());
        return NAME_ERR_SCRIPT;
    }
    name.active_template = active_template.str();
    name.capture_path = capture_path.str();
    name.cmd_path = gen_path({capture_path, page_folder_name(page_file::cmd)});
    if (!project.none())
        name_sym_put_val(name, "project", project.str());

    load_job_variables(name);
    name.job_id = name_sym_get_str(name, "job_id").value_or("");
    if (const std::string &dir = name.job_files_path; !dir.empty()) {
        name_read_var_file(name, dir, "portable-signer", "PortableSigner", "portable_signer_par_file");
        name_read_var_file(name, dir, "jsign-pdf", "JSignPDF", "jsign_pdf_par_file");
    }

    if (name_has_function(name, "init_script"))
        name_exec_script(&name, 0, "init_script");
    name_note_job_values(name);
    name.user_page_indexe = name_has_function(name, "__func_user_page_indexe__");
    return NAME_ERR_NONE;
}

void name_note_job_values(name_t &name) {
    name.before_pages.clear();
    for (const name_sym_t &sym : name.symbols)
        if (std::optional<name_value_t> value = name_sym_value(sym))
            name.before_pages.emplace(sym.key, *value);
}

bool name_has_function(const name_t &name, cstr function) {
    const name_sym_t *sym = name_sym_get(name, function);
    return sym && sym->typ == NAME_SYM_TYP_FUNC && sym->val >= name_entry_length;
}

bool name_function_has_body(const name_t &name, cstr function) {
    if (!name_has_function(name, function))
        return false;
    const std::vector<name_instr_t> &code = name.program.instr;
    std::size_t at = name_sym_get(name, function)->val;
    while (at < code.size() && code[at].opcode == I_COMMENT)
        at++;
    return at < code.size() && code[at].opcode != I_RET;
}

int name_exec_script(name_t *name, int flags, cstr function, const name_page_t &page,
                     std::string *image_name) {
    if (!name) {
        dbg_printf("name_exec_script: no script\n");
        return NAME_ERR_NO_SCRIPT;
    }
    name->ret.text.clear();
    name->display_list.clear();
    set_page(*name, flags, page);
    name_exec(*name, function);
    if (name->error) {
        log_and_debug("name_exec_script: Error(1) %d %s\n", name->error, function.c_str());
        return NAME_ERR_EXEC_SCRIPT;
    }
    const name_sym_t *result = name_sym_get(*name, "image_name");
    if (!result) {
        log_and_debug("name_exec_script: Error(2) missing %s\n", "image_name");
        return NAME_ERR_UNDEFINED_SYMBOL;
    }
    if (image_name)
        *image_name = result->typ == NAME_SYM_TYP_STR ? result->text : "unknown-image-name";
    return NAME_ERR_NONE;
}

void name_set_image_src(name_t &name, cstr src) {
    name.image_src = src.str();
}

void name_set_capture_path(name_t &name, cstr path) {
    name.capture_path = path.str();
}

void name_set_file_list(name_t &name, std::shared_ptr<file_list_t> file_list) {
    if (file_list)
        name.file_list = std::move(file_list);
}

std::string name_get_first_display_name(const name_t *name, cstr def) {
    return first_name(name, &name_t::display_list, def);
}

std::string name_get_first_mpage_display_name(const name_t *name, cstr def) {
    return first_name(name, &name_t::mpage_display_list, def);
}

const char *name_err_str(int code) {
    static constexpr const char *names[] = {"NAME_ERR_NONE\n",
                                            "NAME_ERR_NO_FILE\n",
                                            "NAME_ERR_NO_LEX\n",
                                            "NAME_ERR_NO_LEX_BUF\n",
                                            "NAME_ERR_OPEN_FILE\n",
                                            "NAME_ERR_DUP_SYMBOL\n",
                                            "NAME_ERR_UNKNOWN_SYMBOL\n",
                                            "NAME_ERR_WRONG_SYMBOL_TYPE\n",
                                            "NAME_ERR_SYNTAX_ERR\n",
                                            "NAME_ERR_MEMORY\n",
                                            "NAME_ERR_PARSE\n",
                                            "NAME_ERR_OPEN_SCRIPT\n",
                                            "NAME_ERR_SCRIPT\n",
                                            "NAME_ERR_UNKNOWN\n",
                                            "NAME_ERR_EXEC_SCRIPT\n",
                                            "NAME_ERR_UNDEFINED_SYMBOL\n",
                                            "NAME_ERR_NO_FILE_MEM\n",
                                            "NAME_ERR_NULL_PTR\n",
                                            "NAME_ERR_UNKNOWN_FUNCTION\n",
                                            "NAME_ERR_UNKNOWN_OPCODE\n",
                                            "NAME_ERR_STACK_UNDERFLOW\n",
                                            "NAME_ERR_STACK_OVERFLOW\n",
                                            "NAME_ERR_UNRESOLVED_REFERENZEN\n"};
    return std::size_t(code) < std::size(names) ? names[code] : "NAME_ERR_UNKNOWN\n";
}

void name_error_printf(name_t &name, const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = ktl::vformat(format, args);
    va_end(args);
    if (!text.empty())
        name.pr_error(text);
}

void name_print_error_list(std::FILE *fp, const name_t *name) {
    if (name) {
        for (const std::string &text : name->error_list)
            std::fprintf(fp, "NAME_ERROR_LIST: %s", text.c_str());
    }
}

std::string name_get_error_str(const name_t *name, cstr msg) {
    std::string all = msg.none() ? "" : msg.str() + "\n";
    if (name) {
        for (const std::string &text : name->error_list)
            all += text + "\n";
    }
    return all;
}

const char *name_get_storage_class_str(int storage_class) {
    static constexpr const char *words[] = {"none", "persistent", "local", "evolving"};
    return words[std::size_t(storage_class) < std::size(words) ? storage_class : 0];
}

void ktl::log_allocations(const char *label, int made, int released) {
    log_and_debug("%s: alloc:free %i:%i\n", label, made, released);
    log_and_debug("%s: alloc-free %i\n", label, made - released);
}

void name_debug_info() {
    ktl::log_allocations("name_debug_info(1)", scripts_made, scripts_released);
}
