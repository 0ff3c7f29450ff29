#include "cfg/ktl_cfg.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "cfg/ktl_cfg_text.h"

#include <cstdlib>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

int write_file(std::FILE *stream, ktl_cfg_t &cfg) {
    // Some file systems have no permissions to set; settings are saved there too.
    if (ktl_cfg_holds_secrets(cfg) && ::fchmod(::fileno(stream), 0600) != 0)
        LogPrint(1, "ktl_cfg_write: WARNING others may read >%s<\n", cfg.cfg->cfg.c_str());
    return ktl_cfg_write_func(stream, cfg);
}

std::shared_ptr<ktl_cfg_t> open_existing(cstr file, int mode) {
    LogPrint(1, "ktl_cfg_new: entry >%s<\n", file.c_str());
    auto cfg = std::make_shared<ktl_cfg_t>();
    cfg->cfg = cfg_new(file, mode);
    cfg->cfg->lex = tvk_lex_new(&ktl_cfg_keywords(), LEX_ESCAPES | LEX_SKIP_LF | LEX_LINE_MARKERS);
    cfg->cfg->read = [cfg = cfg.get()](std::FILE *, tvk_lex_t &lex) { return ktl_cfg_read_func(lex, *cfg); };
    cfg->cfg->write = [cfg = cfg.get()](std::FILE *stream) { return write_file(stream, *cfg); };
    if (!tvk_exists(file)) {
        LogPrint(1, "ktl_cfg_new: ERROR(3) file exist >%s<\n", file.c_str());
        return cfg;
    }
    cfg->error = cfg_open(*cfg->cfg);
    if (cfg->error)
        LogPrint(1, "ktl_cfg_new: ERROR(4) exit >%s<\n", file.c_str());
    else
        LogPrint(1, "ktl_cfg_new: exit %p >%s<\n", static_cast<void *>(cfg.get()), file.c_str());
    return cfg;
}

std::string text_of(ktl_cfg_t &cfg) {
    char *data = nullptr;
    std::size_t size = 0;
    ktl::unique_file stream(::open_memstream(&data, &size));
    if (!stream)
        return "";
    ktl_cfg_write_func(stream.get(), cfg);
    stream.reset();
    std::string text(data, size);
    std::free(data);
    return text;
}

} // namespace

bool ktl_cfg_holds_secrets(ktl_cfg_t &cfg) {
    bool found = false;
    ktl_cfg_foreach(&cfg.item, nullptr, [&](ktl_cfg_handle_t item) {
        const auto *text = std::get_if<std::string>(&item->data);
        found = found || (item->typ == KTL_CFG_TYP_CRYPT && text && !text->empty());
    });
    return found;
}

std::shared_ptr<ktl_cfg_t> ktl_cfg_new(cstr file, int mode) {
    if (file.none()) {
        LogPrint(1, "ktl_cfg_new: ERROR file null ptr\n");
        return nullptr;
    }
    // Another program that makes it at the same moment may have written it already.
    ktl::unique_fd created(tvk_open(file, O_RDONLY | O_CREAT, 0664));
    return open_existing(file, mode);
}

std::shared_ptr<ktl_cfg_t> ktl_cfg_open(cstr file, int mode) {
    const char *missing = nullptr;
    if (file.none()) {
        LogPrint(1, "ktl_cfg_open: ERROR nil\n");
        return nullptr;
    }
    if (!tvk_exists(file))
        missing = "file does not exist";
    else if (tvk_access(file, R_OK) != 0)
        missing = "no read access";
    else if (tvk_access(file, W_OK) != 0)
        missing = "no write access";
    if (missing) {
        LogPrint(1, "ktl_cfg_open: ERROR open >%s< %s\n", file.c_str(), missing);
        return nullptr;
    }
    LogPrint(1, "ktl_cfg_open: open >%s<\n", file.c_str());
    return open_existing(file, mode);
}

std::shared_ptr<ktl_cfg_t> ktl_cfg_open_read(cstr file) {
    if (file.none() || tvk_access(file, R_OK) != 0) {
        LogPrint(1, "ktl_cfg_open_read: ERROR open >%s<\n", file.c_str());
        return nullptr;
    }
    std::shared_ptr<ktl_cfg_t> cfg = open_existing(file, 0);
    cfg->read_only = true;
    return cfg;
}

int ktl_cfg_write(ktl_cfg_t *cfg) {
    if (!cfg) {
        LogPrint(1, "WARNING: ktl_cfg_write: NULL ptr!\n");
        return KTL_CFG_ERR_NULL;
    }
    return ktl_cfg_write_as(cfg, cfg->cfg->cfg);
}

int ktl_cfg_write_as(ktl_cfg_t *cfg, cstr file) {
    if (!cfg) {
        LogPrint(1, "WARNING: ktl_cfg_write_as: NULL ptr!\n");
        return KTL_CFG_ERR_NULL;
    }
    if (cfg->read_only)
        return CFG_ERR_PERMISSION_DENIED;
    if (!cfg->error) // a write that failed does not forbid the next one
        cfg->cfg->error = CFG_ERR_NONE;
    return cfg_write_as(*cfg->cfg, file);
}

bool ktl_cfg_changed(ktl_cfg_t &cfg) {
    std::shared_ptr<ktl_cfg_t> stored = ktl_cfg_open_read(cfg.cfg->cfg);
    return !stored || text_of(*stored) != text_of(cfg);
}

void ktl_cfg_free_all_items(ktl_cfg_t *cfg) {
    if (cfg)
        cfg->item.items.clear();
}
