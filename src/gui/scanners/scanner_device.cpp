#include "gui/scanners/scanner_device.h"

#include "base/core/format.h"
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "common/shared_files.h"
#include "common/wake_on_lan.h"

#include <ctime>

namespace ktl {

namespace {

const struct {
    const char *key;
    std::optional<std::string> skv_info_t::*member;
} reported[] = {
    {"hostname", &skv_info_t::r_hostname},
    {"firmware_version", &skv_info_t::firmware_version},
    {"mac", &skv_info_t::r_mac},
    {"device_name", &skv_info_t::r_device_name},
    {"gateway", &skv_info_t::r_gateway},
    {"netmask", &skv_info_t::r_netmask},
    {"QM_LFPVersion", &skv_info_t::r_QM_LFPVersion},
    {"QM_HPVersion", &skv_info_t::r_QM_HPVersion},
    {"QM_SCVersion", &skv_info_t::r_QM_SCVersion},
    {"ip2", &skv_info_t::r_ip2},
};

} // namespace

std::shared_ptr<tvk_skv_t> scanner_session(cstr host, cstr proxy) {
    std::shared_ptr<tvk_skv_t> session = skv_new_req();
    skv_set_host(session.get(), host);
    skv_set_proxy(session.get(), proxy);
    return session;
}

std::optional<scanner_items> describe_scanner(tvk_skv_t &session) {
    if (skv_info(&session) != 0)
        return std::nullopt;
    scanner_items items;
    for (const auto &[key, member] : reported)
        if (const std::optional<std::string> &value = session.info.*member)
            items[key] = *value;
    if (auto ip2 = items.find("ip2"); ip2 != items.end() && !ip2->second.empty()) {
        std::optional<std::string> host = skv_get_host(&session);
        skv_set_host(&session, ip2->second);
        if (skv_info(&session) == 0 && session.info.r_mac)
            items["mac2"] = *session.info.r_mac;
        skv_set_host(&session, host);
    }
    return items;
}

void wake_scanner(cstr host, cstr mac) {
    std::string_view name = host.view().substr(0, host.view().find(':'));
    if (name == "localhost" || name.starts_with("127."))
        wake_on_lan(mac, {"127.0.0.1"});
    else
        wake_on_lan(mac);
}

bool store_scanner_items(cstr file, cstr host, const scanner_items &items) {
    return !file.empty() && update_shared_cfg([&](int mode) {
                                std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, mode);
                                if (ktl_cfg_id_get_str(&cfg->item, "host", "") == host)
                                    for (const auto &[key, value] : items)
                                        ktl_cfg_id_set_str(&cfg->item, key, value);
                                return cfg;
                            }) == 0;
}

std::string scanner_file(cstr id) {
    return gen_path({KTL_ENV->path_cfg_scanner, id});
}

std::string unused_scanner_id() {
    for (long long time = std::time(nullptr);; time++)
        if (std::string id = format("%010lld", time); !ktl_scanner_cfg_exist(nullptr, id))
            return id;
}

} // namespace ktl
