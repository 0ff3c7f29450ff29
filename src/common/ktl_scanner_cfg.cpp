/*
 * Stores each scanner in a configuration file of its own and reads it back. The table `texts` ties
 * keys to members and serves both directions, so a new text needs one line there, while the two
 * numbers are named in both functions. An id becomes a file name, so looking up, reading and
 * writing check it before they build a path. Writing goes through update_shared_cfg, as other
 * programs may use the same folder.
 */
#include "common/ktl_scanner_cfg.h"

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"

#include <unistd.h>

namespace {

const struct {
    const char *name;
    std::string ktl_scanner_cfg_t::*member;
} texts[] = {
    {"name", &ktl_scanner_cfg_t::name},
    {"host", &ktl_scanner_cfg_t::host},
    {"ip2", &ktl_scanner_cfg_t::ip2},
    {"gateway", &ktl_scanner_cfg_t::gateway},
    {"netmask", &ktl_scanner_cfg_t::netmask},
    {"proxy", &ktl_scanner_cfg_t::proxy},
    {"mac", &ktl_scanner_cfg_t::mac},
    {"mac2", &ktl_scanner_cfg_t::mac2},
    {"device_name", &ktl_scanner_cfg_t::device_name},
    {"hostname", &ktl_scanner_cfg_t::hostname},
    {"firmware_version", &ktl_scanner_cfg_t::firmware_version},
    {"QM_LFPVersion", &ktl_scanner_cfg_t::QM_LFPVersion},
    {"QM_HPVersion", &ktl_scanner_cfg_t::QM_HPVersion},
    {"QM_SCVersion", &ktl_scanner_cfg_t::QM_SCVersion},
};

// Without an environment the result can be empty; reading and writing check for that before they
// use it.
std::string folder(cstr path) {
    return path.none() && KTL_ENV ? KTL_ENV->path_cfg_scanner : path.str();
}

// Ids come from the scanners themselves.
bool is_file_name(cstr id) {
    // 0000000001 passes. ../users does not, as it would lead out of the folder, and neither does
    // the name of a lock or temporary file.
    return !id.empty() && id.view().find_first_of(ktl::path_separators) == std::string_view::npos && id != "."
           && id != ".." && !tvk_is_lock_or_temp_file(id);
}

} // namespace

int ktl_scanner_cfg_exist(cstr path, cstr id) {
    return is_file_name(id) && tvk_exists(gen_path({folder(path), id}));
}

ktl_scanner_cfg_t ktl_scanner_cfg_read_file(cstr path, cstr id) {
    ktl_scanner_cfg_t scanner;
    std::string dir = folder(path);
    if (!is_file_name(id) || dir.empty())
        return scanner;
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(gen_path({dir, id}));
    if (!cfg || cfg->error)
        return scanner;
    // Set only after the file has been read, so an empty scanner_id tells the caller that the
    // scanner is not known. Keys that the file lacks give an empty text or 0.
    scanner.scanner_id = id.str();
    for (const auto &text : texts)
        scanner.*text.member = ktl_cfg_id_get_str(&cfg->item, text.name, "");
    scanner.qs = ktl_cfg_id_get_int(&cfg->item, "quick_select_combo", 0);
    scanner.hidden = ktl_cfg_id_get_int(&cfg->item, "hidden", 0);
    return scanner;
}

int ktl_scanner_cfg_write_file(const ktl_scanner_cfg_t &scanner, cstr path, cstr id) {
    // The id is kept in the file name alone; it is not among the keys written below.
    std::string name = id.none() ? scanner.scanner_id : id.str(), dir = folder(path);
    if (!is_file_name(name))
        return SCANNER_CFG_NO_ID;
    if (dir.empty())
        return SCANNER_CFG_NO_DIR;
    int error = ktl::update_shared_cfg([&](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(gen_path({dir, name}), mode);
        for (const auto &text : texts)
            ktl_cfg_id_set_str(&cfg->item, text.name, scanner.*text.member);
        ktl_cfg_id_set_int(&cfg->item, "quick_select_combo", scanner.qs);
        ktl_cfg_id_set_int(&cfg->item, "hidden", scanner.hidden);
        return cfg;
    });
    return error ? SCANNER_CFG_NOT_WRITTEN : 0;
}

int ktl_scanner_cfg_create_virtual_rescan(cstr path, int port) {
    ktl_scanner_cfg_t scanner;
    scanner.scanner_id = "0000000001";
    scanner.host = ktl::format("127.0.0.1:%d", port);
    scanner.name = lingo_get_string("virtual-rescan", "Virtual Rescan");
    scanner.device_name = std::string("Ketterly 32Bit ") + KTL_VERSION;
    scanner.hidden = 1;
    // Nothing in it is anybody's own, so a damaged one is made anew.
    std::string file = gen_path({folder(path), scanner.scanner_id});
    if (std::shared_ptr<ktl_cfg_t> old = ktl_cfg_open_read(file); old && old->error)
        tvk_unlink(file);
    return ktl_scanner_cfg_write_file(scanner, path, nullptr);
}
