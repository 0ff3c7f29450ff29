/*
 * Recognises an image file by its first bytes, hands it to the decoder for that format and turns
 * the outcome into codes. The direct calls and the background thread meet in decode(). A
 * background load is ruled by its `active` flag: tvk_img_load_start takes it, run() gives it back
 * as its last step, and in between the setters, the getter and a second start are refused. The
 * callbacks run on the loading thread. A stop request reaches the decoder through `stop` and the
 * callbacks through `flags`.
 */
#include "image/load/tvk_img_load.h"

#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/misc_io.h"
#include "image/tvk_img_check.h"

#include <cerrno>
#include <thread>

namespace {

// A failed allocation in a decoder becomes an error code here; if it left the loading thread as an
// exception, it would end the program.
decoded_t decode_as(int format, cstr file, std::FILE *stream, const ktl::stop_flag &stop,
                    int least_width) try {
    switch (format) {
    case IMG_TYPE_PBM:
    case IMG_TYPE_PGM:
    case IMG_TYPE_PPM:
    case IMG_TYPE_PBM_PLAIN:
    case IMG_TYPE_PGM_PLAIN:
    case IMG_TYPE_PPM_PLAIN:
    case IMG_TYPE_TEST:
        return loadPnm(stream, stop);
    case IMG_TYPE_JFIF:
    case IMG_TYPE_JFXX:
    case IMG_TYPE_JPEG:
        return jpegDecomp(stream, stop, least_width);
    case IMG_TYPE_PNG:
        return loadPng(stream, stop);
    case IMG_TYPE_TIFF:
        return loadTiff(file, stop);
    case IMG_TYPE_BMP:
        return loadBmp(file, stop);
    case IMG_TYPE_PDF:
        return {.error = TVK_IMG_LOAD_ERR_PDF};
    default:
        return {.error = TVK_IMG_LOAD_ERR_FORMAT};
    }
} catch (const std::bad_alloc &) {
    return {.error = TVK_IMG_LOAD_ERR_MEMORY};
}

decoded_t decode(cstr file, int &format, const ktl::stop_flag &stop, int least_width) {
    if (file.none())
        return {.error = TVK_IMG_LOAD_ERR_IMAGE_PTR};
    ktl::unique_file stream(tvk_fopen(file, "rb"));
    if (!stream) {
        LogPrint(1, "tvk_img_load: ERROR open ->%s<- errno %d\n", file.c_str(), errno);
        return {.error = TVK_IMG_LOAD_ERR_OPEN};
    }
    std::string head(256, '\0');
    // A file of fewer than 256 bytes leaves a shorter head, an empty file an empty one.
    head.resize(std::fread(head.data(), 1, head.size(), stream.get()));
    // The test has used up bytes that the decoder needs.
    std::rewind(stream.get());
    format = tvk_get_img_format(head);

    tvk_time_t time;
    decoded_t result = decode_as(format, file, stream.get(), stop, least_width);
    // The image decides, not the error: a decoder may return 0 and still have no image.
    if (result.image) {
        result.image->imgSrcTyp = format;
        LogPrint(1, "tvk_img_load: ->%s<- OK w=%d h=%d runtime %lf\n", file.c_str(), result.width,
                 result.height, time.runtime_sec());
    } else {
        LogPrint(1, "tvk_img_load: ->%s<- FAILED %d\n", file.c_str(), result.error);
    }
    return result;
}

// The flags are read anew for each report, so a stop between two of them silences the rest.
void report(tvk_img_load_t &load, int typ) {
    if (!(load.flags & 3) && load.callback[typ])
        load.callback[typ](load);
}

void run(tvk_img_load_t &load, bool destroy_image) {
    report(load, TVK_IMG_LOAD_START);
    report(load, TVK_IMG_LOAD_STATUS);
    load.result = decode(load.file, load.format, load.stop, load.least_width);
    // Result and status are set before the next report, so that callbacks can read them from the
    // load; tvk_img_load_get_image still gives null at that point.
    load.status = load.result.image ? 1 : 0;
    report(load, load.status ? TVK_IMG_LOAD_STATUS : TVK_IMG_LOAD_ERROR);
    report(load, TVK_IMG_LOAD_END);
    if (destroy_image)
        load.result.image.reset();
    // From here on another thread may start the load again, so nothing may touch it afterwards.
    load.active.release();
}

bool is_idle(const tvk_img_load_t &load, const char *operation) {
    bool running = tvk_img_load_busy(load);
    if (running)
        LogPrint(1, "%s: ERROR thread ist running\n", operation);
    return !running;
}

} // namespace

std::shared_ptr<tvk_img_load_t> tvk_img_load_new(cstr file) {
    auto load = std::make_shared<tvk_img_load_t>();
    load->file = file.optional();
    return load;
}

int tvk_img_load_set_file(tvk_img_load_t &load, cstr file) {
    if (file.none())
        return 3;
    if (!is_idle(load, __func__))
        return 1;
    load.file = file.str();
    return 0;
}

int tvk_img_load_set_callback(tvk_img_load_t &load, int typ, std::function<void(tvk_img_load_t &)> func) {
    if (!is_idle(load, __func__))
        return 1;
    if (typ < TVK_IMG_LOAD_START || typ > TVK_IMG_LOAD_END)
        return 4;
    load.callback[typ] = std::move(func);
    return 0;
}

int tvk_img_load_start(tvk_img_load_t &load, bool destroy_image) {
    // Two callers can both find it idle; try_take lets one of them through.
    if (!is_idle(load, __func__) || !load.active.try_take())
        return 1;
    // Left over from an earlier run, these would stop or silence this one.
    load.stop.clear();
    load.flags = 0;
    load.status = 0;
    load.result = {};
    // shared_from_this needs a load that a shared_ptr owns, as tvk_img_load_new makes it.
    try {
        // Nobody joins it: a file on a server that has gone must not hold up the window.
        std::thread([held = load.shared_from_this(), destroy_image] { run(*held, destroy_image); }).detach();
    } catch (const std::system_error &) {
        LogPrint(1, "tvk_img_load_start: %p: create thread FAILED\n", static_cast<void *>(&load));
        // Without a thread nobody else would release it, and the load would stay busy.
        load.active.release();
        return 1;
    }
    return 0;
}

void tvk_img_load_stop(tvk_img_load_t &load, unsigned flags) {
    if (!tvk_img_load_busy(load))
        return;
    // The flags come first: once the decoder gives up because of `stop`, the reports that follow
    // already see them.
    load.flags |= flags;
    load.stop.set();
}

bool tvk_img_load_busy(const tvk_img_load_t &load) {
    return load.active.is_taken();
}

std::shared_ptr<tvk_img_t> tvk_img_load_get_image(tvk_img_load_t &load) {
    return is_idle(load, __func__) ? load.result.image : nullptr;
}

decoded_t load_picture(cstr file, const ktl::stop_flag &stop, int least_width) {
    int format = IMG_TYPE_NONE;
    return decode(file, format, stop, least_width);
}

std::shared_ptr<tvk_img_t> tvk_load_image(cstr file, int *stat) {
    const decoded_t result = load_picture(file.c_str(), ktl::stop_flag());
    // Errors without a counterpart become TVK_LOAD_ERR_FORMAT: a corrupt TIFF, 12, gives 3.
    if (stat)
        *stat = result.image                                    ? TVK_LOAD_OK
                : result.error == TVK_IMG_LOAD_ERR_OPEN         ? TVK_LOAD_ERR_OPEN
                : result.error == TVK_IMG_LOAD_ERR_MEMORY       ? TVK_LOAD_ERR_MEMORY
                : result.error == TVK_IMG_LOAD_ERR_PDF          ? TVK_LOAD_ERR_PDF
                : result.error == TVK_IMG_LOAD_ERR_CORRUPT_JPEG ? TVK_LOAD_ERR_CORRUPT_JPEG
                                                                : TVK_LOAD_ERR_FORMAT;
    return result.image;
}

// The extension only finds the file; its content decides the format. A file that opens but cannot
// be decoded also ends the search, with null and its own error. When none opens, `stat` stays at
// TVK_LOAD_ERR_OPEN.
std::shared_ptr<tvk_img_t> misc_load_image_try_all(cstr name, int &stat) {
    for (int format = IMG_TYPE_NONE; format <= IMG_TYPE_PLACEHOLDER; format++)
        if (auto image = tvk_load_image(name.str() + "." + tvk_get_img_ext(format), &stat);
            stat != TVK_LOAD_ERR_OPEN)
            return image;
    return nullptr;
}
