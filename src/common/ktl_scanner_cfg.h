// The scanners that this workstation knows: one small configuration file each, named by the scanner's id.
#pragma once

#include "base/core/cstr.h"

#include <string>

struct ktl_scanner_cfg_t {
    std::string name;       // as displayed
    std::string scanner_id; // empty for a scanner that is not known
    std::string host;       // of the first network interface, with ":port" when it is not 80
    std::string ip2;        // of the second one
    std::string gateway, netmask, proxy;
    std::string mac, mac2; // twelve hexadecimal digits
    std::string device_name, hostname, firmware_version;
    std::string QM_LFPVersion, QM_HPVersion, QM_SCVersion; // of the add-ons for printing
    int qs = 0;                                            // offered in the quick selection
    int hidden = 0;                                        // not listed
};

enum : int {
    SCANNER_CFG_NO_ID = 2, // or one that is no plain file name
    SCANNER_CFG_NO_DIR = 3,
    SCANNER_CFG_NOT_WRITTEN = 5
};

// `path` is the folder; none stands for that of the environment.
int ktl_scanner_cfg_exist(cstr path, cstr id);
// An empty record when there is no such file or it cannot be read.
ktl_scanner_cfg_t ktl_scanner_cfg_read_file(cstr path, cstr id);
// 0 or a code. None as id stands for the record's own.
[[nodiscard]] int ktl_scanner_cfg_write_file(const ktl_scanner_cfg_t &scanner, cstr path, cstr id);
// The entry of the simulated scanner on this machine.
[[nodiscard]] int ktl_scanner_cfg_create_virtual_rescan(cstr path, int port);
