// A page in ever smaller copies, so that any part of it is drawn at any zoom in the same short time.
#pragma once

#include "image/tvk_img.h"

#include <future>

class pyramid {
public:
    pyramid() = default;
    // Halves the image until it is small. That takes its time: not for the main thread. With `copies_follow`
    // it can be drawn in its own size at once, and whoever needs a smaller copy waits for them.
    explicit pyramid(std::shared_ptr<tvk_img_t> image, bool copies_follow = false);

    // Of the largest copy; 0 without one.
    int width() const { return levels_.empty() ? 0 : levels_.front()->imgWidth; }
    // Frees the copies that are not needed for this width.
    void shrink_to(int width);

    // Draws a part of the page, as it looks `page_width` by `page_height` pixels large, into lines of RGB
    // that begin at `part.m`.
    void draw(double page_width, double page_height, const tvk_blt_t &part);

private:
    using images = std::vector<std::shared_ptr<tvk_img_t>>;
    static images halved(std::shared_ptr<tvk_img_t> image, bool in_haste);
    void add(const images &copies);
    void complete_for(double page_width);

    images levels_;
    std::shared_future<images> following_;
};
