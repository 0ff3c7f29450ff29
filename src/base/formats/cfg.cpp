#include "base/formats/cfg.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace {

int lock_file(cfg_t &cfg) {
    if (!cfg.mode)
        return CFG_ERR_NONE;
    if (cfg.lock)
        tvk_lock_file(*cfg.lock, unsigned(cfg.mode));
    else
        cfg.lock = tvk_lock_file(cfg.cfg, unsigned(cfg.mode));
    switch (int error = cfg.lock->error) {
    case LOCK_ERR_NONE:
        return CFG_ERR_NONE;
    case LOCK_ERR_FILE_NO_EXIST:
        LogPrint(1, "cfg_open: ERROR file no exist\n");
        return CFG_ERR_FILE_NO_EXIST;
    case LOCK_ERR_PERMISSION_DENIED:
        LogPrint(1, "cfg_open: ERROR permission denied\n");
        return CFG_ERR_PERMISSION_DENIED;
    case LOCK_ERR_LOCKED:
        LogPrint(1, "cfg_open: ERROR lock file is locked\n");
        return CFG_ERR_LOCKED;
    default:
        LogPrint(1, "cfg_open: ERROR lock file %d\n", error);
        return CFG_ERR_LOCK_FILE;
    }
}

int read_file(cfg_t &cfg) {
    LogPrint(1, "cfg_open: open cfg file \n");
    ktl::unique_file stream(tvk_fopen(cfg.cfg, "rb"));
    if (!stream) {
        LogPrint(1, "cfg_open: ERROR open fp_cfg errno %d >%s<\n", errno, std::strerror(errno));
        return CFG_ERR_OPEN_CFG_FILE;
    }
    if (!cfg.read || !cfg.lex)
        return CFG_ERR_NONE;
    std::shared_ptr<tvk_lex_buf_t> buf = tvk_lex_buf_file_new(nullptr);
    tvk_lex_buf_file_set_fp(*buf, stream.get());
    buf->file = cfg.cfg;
    tvk_lex_set_buf(*cfg.lex, buf);
    bool understood = cfg.read(stream.get(), *cfg.lex) == 0, broke_off = std::ferror(stream.get());
    tvk_lex_set_buf(*cfg.lex, nullptr); // the stream ends here
    if (understood && !broke_off)
        return CFG_ERR_NONE;
    LogPrint(1, "cfg_open: ERROR in read\n");
    return broke_off ? CFG_ERR_OPEN_CFG_FILE : CFG_ERR_READ; // what breaks off may be sound on the disk
}

// The code that forbids to use the object's file now, after storing it.
int check_usable(cfg_t &cfg) {
    if (cfg.error)
        cfg.error = CFG_ERR_ERROR;
    else if (!cfg.open)
        cfg.error = CFG_ERR_NOT_OPEN;
    return cfg.error;
}

} // namespace

std::unique_ptr<cfg_t> cfg_new(cstr path, int mode) {
    if (path.none())
        return nullptr;
    auto cfg = std::make_unique<cfg_t>();
    cfg->mode = mode;
    cfg->cfg = path.str();
    cfg->path = tvk_split_path(path).value_or("");
    cfg->file = tvk_split_file_part(path).value_or("");
    cfg->name = tvk_del_file_ext(cfg->file);
    return cfg;
}

int cfg_access(const cfg_t &cfg) {
    int bits = 0;
    if (tvk_exists(cfg.cfg))
        bits |= 1;
    if (tvk_access(cfg.cfg, W_OK) == 0)
        bits |= 2;
    if (tvk_access(cfg.cfg, R_OK) == 0)
        bits |= 4;
    LogPrint(1, "cfg_access: ret = 0x%08x\n", unsigned(bits));
    return bits;
}

int cfg_open(cfg_t &cfg) {
    if (int error = lock_file(cfg))
        return cfg.error = error;
    if (cfg.open)
        return cfg.error;
    cfg.error = read_file(cfg);
    cfg.open = cfg.error != CFG_ERR_OPEN_CFG_FILE;
    return cfg.error;
}

int cfg_create(cfg_t &cfg) {
    LogPrint(1, "cfg_create: entry\n");
    if (cfg.error) {
        LogPrint(1, "cfg_create: cfg->error = %d\n", cfg.error);
        return cfg.error = CFG_ERR_ERROR;
    }
    LogPrint(1, "cfg_create: create cfg file ->%s<-\n", cfg.cfg.c_str());
    // What a file holds already is somebody else's until it is locked.
    ktl::unique_fd fd(tvk_open(cfg.cfg, O_RDWR | O_CREAT, 0666));
    if (fd) {
        if (int error = lock_file(cfg))
            return cfg.error = error;
    }
    if (!fd || ::ftruncate(fd.get(), 0) != 0) {
        LogPrint(1, "cfg_create: ERROR create fp_cfg  errno %d\n", errno);
        return cfg.error = CFG_ERR_CREATE_CFG_FILE;
    }
    cfg.open = true;
    return CFG_ERR_NONE;
}

int cfg_read(cfg_t &cfg) {
    if (int error = check_usable(cfg))
        return error;
    if (!cfg.read)
        LogPrint(1, "cfg_read: WARNING no read function\n");
    return cfg.error = read_file(cfg);
}

int cfg_write(cfg_t &cfg) {
    return cfg_write_as(cfg, cfg.cfg);
}

int cfg_write_as(cfg_t &cfg, cstr target) {
    if (int error = check_usable(cfg))
        return error;
    atomic_file file(target);
    std::FILE *stream = file.stream();
    if (!stream) {
        LogPrint(1, "cfg_write: ERROR open fp_tmp errno %d >%s<\n", file.error().value(),
                 file.error().message().c_str());
        return cfg.error = CFG_ERR_OPEN_TMP_FILE;
    }
    if (!cfg.write)
        LogPrint(1, "cfg_write: WARNING no write function\n");
    if ((cfg.write && cfg.write(stream) != 0) || std::fflush(stream) != 0 || std::ferror(stream)) {
        LogPrint(1, "cfg_write: ERROR write >%s<\n", target.c_str());
        return CFG_ERR_WRITE;
    }
    if (file.commit()) {
        LogPrint(1, "cfg_write: ERROR rename >%s<>%s<\n", cfg.cfg.c_str(), target.c_str());
        return CFG_ERR_RENAME;
    }
    return CFG_ERR_NONE;
}

int cfg_close(cfg_t &cfg) {
    if (!cfg.open)
        return cfg.error = CFG_ERR_NOT_OPEN;
    LogPrint(1, "cfg_close: entry\n");
    cfg.lock.reset();
    cfg.open = false;
    LogPrint(1, "cfg_close: exit\n");
    return CFG_ERR_NONE;
}

int cfg_unlink(cfg_t &cfg) {
    int error = tvk_unlink(cfg.cfg) == 0 ? CFG_ERR_NONE : CFG_ERR_UNLINK;
    cfg.lock.reset(); // only now, or the next holder's file would go
    cfg.open = false;
    return error;
}
