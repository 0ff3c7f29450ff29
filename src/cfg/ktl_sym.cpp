#include "cfg/ktl_sym.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/misc_io.h"
#include "base/files/path_comp.h"
#include "base/text/lingo.h"

#include <cerrno>

namespace {

constexpr lingo_text opening("ktl-symbols", "Open symbol file");
constexpr int no_store = 1000;
constexpr int not_read = 16;

constexpr std::pair<lingo_text, int> error_texts[] = {
    {lingo_text("ktl-symbols", "No error"), 0},
    {lingo_text("ktl-symbols", "ERROR: Internal lock_t == NULL"), LOCK_ERR_LOCK_NULL},
    {lingo_text("ktl-symbols", "ERROR: File locked"), LOCK_ERR_LOCKED},
    {lingo_text("ktl-symbols", "ERROR: open lock file"), LOCK_ERR_OPEN_LOCK_FILE},
    {lingo_text("ktl-symbols", "ERROR: create lock file"), LOCK_ERR_CREATE_LOCK_FILE},
    {lingo_text("ktl-symbols", "ERROR: file does not exist"), LOCK_ERR_FILE_NO_EXIST},
    {lingo_text("ktl-symbols", "ERROR: permission denied"), LOCK_ERR_PERMISSION_DENIED},
    {lingo_text("ktl-symbols", "ERROR: symbol alread exist"), 9},
    {lingo_text("ktl-symbols", "ERROR: not enough memory"), 10},
    {lingo_text("ktl-symbols", "ERROR: null ptr"), 11},
    {lingo_text("ktl-symbols", "ERROR: wrong typ"), 12},
    {lingo_text("ktl-symbols", "ERROR: symbol file not open"), 13},
    {lingo_text("ktl-symbols", "ERROR: open symbol file"), not_read},
};

bool is_missing(cstr file) {
    return !tvk_exists(file) && errno == ENOENT;
}

} // namespace

std::unique_ptr<ktl_sym_t> ktl_sym_new() {
    return std::make_unique<ktl_sym_t>();
}

std::unique_ptr<ktl_sym_t> ktl_sym_open(cstr file, int mode) {
    if (file.empty()) {
        LogPrint(1, "ktl_sym_open: WARNING(%d) no file name\n", file.none() ? 1 : 2);
        return nullptr;
    }
    std::unique_ptr<ktl_sym_t> sym = ktl_sym_new();
    if (mode) {
        std::unique_ptr<tvk_lock_t> lock = tvk_lock_file(file, unsigned(mode));
        if (lock->error) {
            sym->error = lock->error;
            lingo_get_info(nullptr, sym->info, 3, LOCK_ERR_OPEN_LOCK_FILE, opening.group, opening.text,
                           lingo_text("ktl-symbols", "ERROR: locking symbol file").text);
            LogPrint(1, "ktl_sym_open: ERROR lock->error %d\n", lock->error);
            return sym;
        }
        sym->lock = std::move(lock);
    }
    // Written back, the part that was read would replace the whole file.
    if (tvk_sym_file_read(sym->sym_file, file) != 0 && (mode || !is_missing(file))) {
        sym->error = not_read;
        lingo_get_info(nullptr, sym->info, 3, not_read, opening.group, opening.text,
                       lingo_text("ktl-symbols", "ERROR: open symbol file").text);
        LogPrint(1, "ktl_sym_open: ERROR read >%s<\n", file.c_str());
        return sym;
    }
    sym->file = file.str();
    return sym;
}

void ktl_sym_close(std::unique_ptr<ktl_sym_t> sym) {
    LogPrint(1, "ktl_sym_close: entry\n");
    sym.reset();
    LogPrint(1, "ktl_sym_close: exit\n");
}

std::unique_ptr<ktl_sym_t> ktl_sym_dup(const ktl_sym_t *sym) {
    if (!sym)
        return nullptr;
    std::unique_ptr<ktl_sym_t> copy = ktl_sym_new();
    copy->sym_file = sym->sym_file;
    return copy;
}

int ktl_sym_set(ktl_sym_t *sym, int typ, cstr name, cstr value) {
    return sym ? tvk_sym_file_update(sym->sym_file, typ, name, value) : 1;
}

int ktl_sym_volatile_set(ktl_sym_t *sym, int typ, cstr name, cstr value) {
    return sym ? tvk_sym_file_volatile_insert(sym->sym_file, typ, name, value) : 0;
}

std::optional<std::string> ktl_sym_get_raw(const ktl_sym_t *sym, cstr name) {
    const std::string *value = sym ? tvk_sym_file_select(sym->sym_file, name) : nullptr;
    return value ? std::optional(*value) : std::nullopt;
}

std::optional<std::string> ktl_sym_get(const ktl_sym_t *sym, cstr name) {
    if (!sym || name.none()) {
        LogPrint(1, "ktl_sym_get: WARNING sym=%p name=%p\n", static_cast<const void *>(sym),
                 static_cast<const void *>(name.none() ? nullptr : name.c_str()));
        return std::nullopt;
    }
    // A symbol that is there without a value stands for nothing; one that is missing stays as written.
    auto lookup = [sym](const std::string &other) {
        std::optional<std::string> value = ktl_sym_get_raw(sym, other);
        return value || !sym->sym_file.find(other) ? value : std::optional<std::string>("");
    };
    return tvk_path_comp(lookup, ktl_sym_get_raw(sym, name));
}

int ktl_sym_get_int(const ktl_sym_t *sym, cstr name, int otherwise) {
    std::optional<std::string> value = ktl_sym_get(sym, name);
    return value ? ktl::read_c_int(*value, 10).value_or(0) : otherwise;
}

int ktl_sym_append_read_file(ktl_sym_t &sym, cstr file) {
    return tvk_sym_file_read(sym.sym_file, file);
}

int ktl_sym_write(const ktl_sym_t *sym) {
    return sym ? ktl_sym_write_file(sym, cstr(sym->file).not_empty()) : no_store;
}

int ktl_sym_write_file(const ktl_sym_t *sym, cstr file) {
    if (!sym)
        return no_store;
    return sym->error ? sym->error : tvk_sym_file_write(sym->sym_file, file);
}

void ktl_sym_log(const ktl_sym_t *sym) {
    if (sym)
        tvk_sym_file_log(sym->sym_file);
}

void ktl_sym_print(const ktl_sym_t *sym, std::FILE *stream) {
    if (sym)
        tvk_sym_file_print(sym->sym_file, stream);
}

const char *ktl_sym_get_err_str(int code) {
    for (const auto &[text, its_code] : error_texts)
        if (its_code == code)
            return text.str();
    return lingo_get_string("ktl-symbols", "ERROR: Unknown error");
}
