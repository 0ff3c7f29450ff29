// The info file of a page: how it was made, and what the operator typed for it.
#pragma once

#include "base/core/cstr.h"
#include "cfg/ktl_cfg.h"
#include "img-list/img_list.h"

// A text of the file; nothing when the file or the key is missing.
std::optional<std::string> page_info_get(cstr file, cstr key);
// False, with a log line, when the file cannot be read or written.
[[nodiscard]] bool page_info_set(cstr file, cstr key, cstr value);

// Opens the file for changes. One that cannot be read is begun anew, since no job can be finalized with it.
std::shared_ptr<ktl_cfg_t> page_info_open(cstr file);
// Adds the keys that readers expect of every page and that are missing: a key that one page lacks would keep
// the value of the page before it.
void page_info_complete(ktl_cfg_t &info, const img_list_entry_t &entry);

// Dots per inch across and down; they differ in faxes. 0: not known.
struct page_dpi_t {
    int x = 0, y = 0;
    bool is_square() const { return x == y; }
};
// Of the page's image.
page_dpi_t page_info_get_dpi(cstr file);
// Sets size and resolution of the page's "image" or "preview".
void page_info_set_picture(ktl_cfg_t &info, const std::string &which, cstr file, int width, int height,
                           page_dpi_t dpi);
