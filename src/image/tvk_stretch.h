// Scales the source rectangle into the destination rectangle. No program uses this module;
// the views have their pictures from image/pyramid.h.
//
// The methods differ in speed and looks: nearest neighbour, bilinear (up to a reduction by 2), and a box
// filter for stronger reductions. "8" is one byte a pixel, "24" three channels in `bpp` bytes. A missing
// descriptor or memory is logged and draws nothing, and so does an empty rectangle.
#pragma once

#include "image/tvk_img.h"

void tvk_stretch_blt_8(const tvk_blt_t *src, const tvk_blt_t *dst);
void tvk_stretch_blt_24(const tvk_blt_t *src, const tvk_blt_t *dst);

// Nothing is drawn from a source of a single line or column.
void tvk_stretch_blt_8_bi_lin(const tvk_blt_t *src, const tvk_blt_t *dst);
void tvk_stretch_blt_24_bi_lin(const tvk_blt_t *src, const tvk_blt_t *dst);

// Draws from the first line of the destination's memory on, whatever its y.
void tvk_stretch_blt_8_convolut(const tvk_blt_t *src, const tvk_blt_t *dst);
void tvk_stretch_blt_24_convolut(const tvk_blt_t *src, const tvk_blt_t *dst);
