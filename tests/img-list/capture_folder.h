// A capture folder for tests and benchmarks, and pages to put into it.
#pragma once

#include "img-list/img_store.h"
#include "test-support/temp_dir.h"

#include <sys/resource.h>

namespace ktl::test {

// Names its pages "page 3 of 7", with what the operator typed behind.
inline constexpr const char *plain_script = R"(
init { string shown; }
function __func_generate_display_names__ {
  sprintf(shown, "page %d of %d%s", image_pos + 1, images, user_name);
  __append_display_list__(shown);
}
)";

// Counts the pages of each chapter, which the operator types, and names them "chapter/number".
inline constexpr const char *chapter_script = R"(
init {
  string shown;
  persistent string chapter;
  previous string chapter_previous;
  local int skip = 0;
  evolving int number = 0;
}
function __func_page_indexe__ {
  if(strcmp(chapter, chapter_previous) == 0) { number = number + 1 + skip; } else { number = 1; }
}
function __func_generate_display_names__ {
  sprintf(shown, "%s/%d", chapter, number);
  __append_display_list__(shown);
}
)";

class capture_folder {
public:
    // Its template is "t", its name "Meadows".
    explicit capture_folder(const std::string &script = plain_script, const std::string &parent = "");

    // A new file in the job's temporary folder.
    std::string file(std::string_view contents) const;
    // Image, preview and info file, which all hold `word`.
    img_page_data_t page(const std::string &word) const;
    // Makes a list of so many pages at once, all with these two files.
    void fill(int count, const std::string &image, const std::string &preview) const;

    temp_dir folder;
    const std::string capture = folder / "R&D 100%";
};

// One whole transaction; the place of the page.
int store_page(img_store &store, const img_page_data_t &page, int mode = IMG_MODE_APPEND, int place = 0);
// What the images hold, with a blank between them; "_" for a placeholder, "?" for an image that is missing.
std::string words_of(const img_store &store);

// As long as it lives no file grows beyond this size, as on a full disk.
class full_disk {
public:
    explicit full_disk(rlim_t bytes);
    ~full_disk() { ::setrlimit(RLIMIT_FSIZE, &old_); }

private:
    rlimit old_{};
};

} // namespace ktl::test
