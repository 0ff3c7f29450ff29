// Loads an image file of any format: on a thread of its own, or at once.
#pragma once

#include "image/load/decoders.h"

#include <atomic>
#include <functional>
#include <optional>
#include <string>

enum : int { TVK_IMG_LOAD_START, TVK_IMG_LOAD_ERROR, TVK_IMG_LOAD_STATUS, TVK_IMG_LOAD_END };

// While it runs it belongs to its thread, which holds it too: the starter may stop it and let go.
struct tvk_img_load_t : std::enable_shared_from_this<tvk_img_load_t> {
    std::optional<std::string> file;
    int least_width = 0; // see jpegDecomp

    int status = 0; // 1 when it is decoded
    int format = 0;
    decoded_t result;

    // On the thread: start, status, then status again or error, and end.
    std::function<void(tvk_img_load_t &)> callback[4];

    std::atomic<unsigned> flags = 0;
    ktl::stop_flag stop;
    ktl::busy_flag active;
};

std::shared_ptr<tvk_img_load_t> tvk_img_load_new(cstr file);
// These give 0, or 1 while it runs.
int tvk_img_load_set_file(tvk_img_load_t &load, cstr file); // 3 for none
int tvk_img_load_set_callback(tvk_img_load_t &load, int typ,
                              std::function<void(tvk_img_load_t &)> func); // 4 for no slot
// With `destroy_image` only the callbacks see the image.
int tvk_img_load_start(tvk_img_load_t &load, bool destroy_image);
// Does not wait. With flag 1 or 2 no further callback is called.
void tvk_img_load_stop(tvk_img_load_t &load, unsigned flags);
bool tvk_img_load_busy(const tvk_img_load_t &load);
// Null while it runs.
std::shared_ptr<tvk_img_t> tvk_img_load_get_image(tvk_img_load_t &load);

// At once. An image knows its format.
decoded_t load_picture(cstr file, const ktl::stop_flag &stop, int least_width = 0);

enum : int {
    TVK_LOAD_ERR_OPEN = 1,
    TVK_LOAD_OK = 2,
    TVK_LOAD_ERR_FORMAT = 3,
    TVK_LOAD_ERR_MEMORY = 5,
    TVK_LOAD_ERR_PDF = 6,
    TVK_LOAD_ERR_CORRUPT_JPEG = 7
};
// The same; null when it fails.
std::shared_ptr<tvk_img_t> tvk_load_image(cstr file, int *stat = nullptr);
// The first file that exists with the extension of an image format added to the name.
std::shared_ptr<tvk_img_t> misc_load_image_try_all(cstr name, int &stat);
