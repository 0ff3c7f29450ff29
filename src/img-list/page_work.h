// The slow ways to a new page: importing a file, copying a page, cutting and turning one.
//
// Any thread may do this work. It leaves the job as it is: the files are made in its temporary folder, on
// disk, for img_store::add.
#pragma once

#include "base/core/flags.h"
#include "img-list/img_store.h"
#include "img-list/tool_model.h"

// Removes the files that were not stored.
struct prepared_pages {
    std::vector<img_page_data_t> pages;
    std::string error; // for the operator; when it is set, the pages are not to be stored

    prepared_pages() = default;
    prepared_pages(prepared_pages &&) = default;
    ~prepared_pages();
};

// The file as it is, with a preview and an info file. PNM, JPEG, TIFF, BMP and PNG are taken.
prepared_pages prepare_import(cstr capture, cstr file, const ktl::stop_flag &stop);

prepared_pages prepare_duplicate(cstr capture, const img_list_entry_t &page);

// One page for each area, the whole image for none, turned clockwise and written without loss.
prepared_pages prepare_rescan(cstr capture, const img_list_entry_t &page, std::vector<tool_area_t> areas,
                              double degrees, const ktl::stop_flag &stop);
