// The info file of a page: who scanned it, when, where and with which settings.
#pragma once

#include "base/core/cstr.h"

#include <memory>
#include <string>

// What the file lacks is empty or 0.
struct image_info_t {
    std::string login_name, ktl_login_name; // who scanned it: the account, the user of the workstation
    std::string scanner_host_name, scanner_device_name, firmware_version;
    int device_type = 0, device_class = 0;
    std::string scanner_address, proxy, local_host;
    std::string settings;
    int scan_time = 0;
    int image_par_set = 0;
    int side = 0, split_page = 0, split_mode = 0;
    int image_size = 0, image_width = 0, image_height = 0;
    int preview_size = 0, preview_width = 0, preview_height = 0;
    int thumbnail_size = 0, thumbnail_width = 0, thumbnail_height = 0;
    int pages = 0;
    std::string colormode, dpi, sharpen, gamma, tiff_compr, pdf_compr, fileformat; // of the settings
    std::string format;
    int format_id = 0;
    std::string jpeg_quality;
    std::string workstation_id, scanner_id;
    std::string user_text;
    std::string file_id;
    std::string user_name, masking_name;
};

// Null, with a log line, when the file is missing or cannot be read.
std::shared_ptr<image_info_t> image_info_read(cstr path);

struct name_t;
// Gives a script the values of a page of its capture folder, and the paths of that page's files. `job_folder`
// is the job's folder in the temporary one. Items that would choose a program or a folder are skipped, since
// the file holds texts that a scanner sent. 0; 1 when the file is missing or cannot be read, and nothing is
// changed.
[[nodiscard]] int name_get_image_info(name_t &name, cstr file_id, cstr job_folder);
