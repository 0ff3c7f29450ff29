/*
 * Allocates images and copies or converts their pixels. tvk_img_new derives the line size from
 * width, depth and alignment, checks the total, and returns a shared pointer whose deleter keeps
 * the count of freed images. The other functions work on memory the caller provides and check no
 * bounds, so areas and lengths have to fit before the call. Pixels of one bit are stored with the
 * leftmost in the highest bit of a byte.
 */
#include "image/tvk_img.h"

#include "base/core/log.h"
#include "base/core/report.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <optional>
#include <sys/mman.h>
#include <unistd.h>

namespace {

// Both counts go into the log, where their difference is the number of images still alive. They
// are atomic because the last owner may let go in any thread.
std::atomic<int> created = 0;
std::atomic<int> freed = 0;

unsigned short_address(const tvk_img_t *img) {
    return static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(img));
}

void destroy(tvk_img_t *img) {
    LogPrint(1, "tvk_img_destroy_image: free ptr %08x\n", short_address(img));
    LogPrint(1, "tvk_img_destroy: new_free %d:%d\n", created.load(), ++freed);
    delete img;
}

// Nothing for a depth without line size and for sizes that no memory holds.
std::optional<std::size_t> memory_size(int width, int height, std::size_t bpl) {
    std::size_t size;
    // A positive width with no line size means an unknown depth. The product is checked for
    // overflow, so a huge picture cannot end up with a small block.
    if (width < 0 || height < 0 || (width > 0 && bpl == 0)
        || __builtin_mul_overflow(bpl, static_cast<std::size_t>(height), &size) || size > PTRDIFF_MAX)
        return std::nullopt;
    return size;
}

// Many kernels give huge pages only on request, and a large picture takes longer to be mapped in small ones
// than to be decoded. Without them it works as well.
void ask_for_huge_pages(std::uint8_t *memory, std::size_t size) {
    constexpr std::size_t large = 8 << 20;
    if (size <= large)
        return;
    // madvise wants an address at the start of a page. With pages of 4096 bytes, an address 16
    // bytes into one moves on by 4080.
    const std::size_t to_next_page =
        -reinterpret_cast<std::uintptr_t>(memory) % std::size_t(::sysconf(_SC_PAGESIZE));
    ::madvise(memory + to_next_page, size - to_next_page, MADV_HUGEPAGE);
}

// Multiplied by a byte, this repeats it in all eight bytes of a word.
constexpr std::uint64_t every_byte = 0x0101010101010101;

bool get_bit(const std::uint8_t *line, std::int64_t i) {
    // Pixel 10 is in byte 1 under the mask 0x20.
    return line[i / 8] & (0x80 >> i % 8);
}

void set_bit(std::uint8_t *line, std::int64_t i, bool value) {
    std::uint8_t mask = 0x80 >> i % 8;
    line[i / 8] = value ? line[i / 8] | mask : line[i / 8] & ~mask;
}

void copy_lines(const tvk_blt_t &src, const tvk_blt_t &dst, std::int64_t src_pixel, std::int64_t dst_pixel) {
    // A negative width would turn into a huge size for memcpy.
    if (src.w <= 0)
        return;
    for (int i = 0; i < src.h; ++i)
        std::memcpy(dst.line(i) + dst.x * dst_pixel, src.line(i) + src.x * src_pixel, src.w * src_pixel);
}

} // namespace

std::shared_ptr<tvk_img_t> tvk_img_new(int width, int height, int bpp, int align, int typ) {
    // A negative width would become a huge unsigned one here; memory_size still sees the real
    // value and refuses it.
    std::size_t bpl =
        tvk_img_calc_line_size(std::max(width, 0), bpp, align, IMG_LINE_ROUND_UP | IMG_LINE_PIXELS);
    auto size = memory_size(width, height, bpl);
    // The pixels are left uninitialised, so the caller has to fill them. Too large a request gives
    // null instead of an exception.
    std::unique_ptr<std::uint8_t[]> memory(size ? new (std::nothrow) std::uint8_t[*size] : nullptr);
    if (!memory) {
        ktl::report("tvk_img_new: ERROR not enough imgory exit(2)\n");
        return nullptr;
    }
    // Comes before the first write to the pixels, because the kernel chooses the page size when
    // memory is first touched.
    ask_for_huge_pages(memory.get(), *size);
    std::shared_ptr<tvk_img_t> img(new tvk_img_t, destroy);
    img->imgTyp = typ;
    img->imgWidth = width;
    img->imgHeight = height;
    img->imgBpl = bpl;
    img->imgBpp = bpp;
    img->imgAlign = align;
    img->imgMemSize = *size;
    img->imgMemory = std::move(memory);
    LogPrint(1, "tvk_img_new: ptr %08x\n", short_address(img.get()));
    LogPrint(1, "tvk_img_new: new_free %d:%d\n", ++created, freed.load());
    return img;
}

std::size_t tvk_img_calc_line_size(std::size_t width, int bits, int align, int flags) {
    std::size_t size = width;
    // Without this flag, width is already a number of bytes.
    if (flags & IMG_LINE_PIXELS) {
        bool known =
            bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16 || bits == 24 || bits == 32;
        size = known ? (width * bits + 7) / 8 : 0;
    }
    if (align != 2 && align != 4 && align != 8)
        return size;
    // With an alignment of 4, 10 bytes become 12 when rounded up and 8 when not. Alignments other
    // than 2, 4 and 8 change nothing.
    return (flags & IMG_LINE_ROUND_UP ? size + align - 1 : size) / align * align;
}

void tvk_bitblt_01(const tvk_blt_t &src, const tvk_blt_t &dst) {
    for (int i = 0; i < src.h; ++i) {
        const std::uint8_t *from = src.line(i);
        std::uint8_t *to = dst.line(i);
        // Goes bit by bit because the two areas may begin at different places within a byte.
        for (std::int64_t j = 0; j < src.w; ++j)
            set_bit(to, dst.x + j, get_bit(from, src.x + j));
    }
}

void tvk_bitblt_08(const tvk_blt_t &src, const tvk_blt_t &dst) {
    copy_lines(src, dst, 1, 1);
}

void tvk_bitblt_24(const tvk_blt_t &src, const tvk_blt_t &dst) {
    // In a tvk_blt_t, bpp counts bytes a pixel, whereas imgBpp counts bits.
    copy_lines(src, dst, src.bpp, dst.bpp);
}

void tvk_bitblt_indexed_08_24(const tvk_blt_t &src, const tvk_blt_t &dst, const std::uint32_t *table) {
    for (int i = 0; i < src.h; ++i) {
        const std::uint8_t *from = src.line(i) + src.x;
        std::uint8_t *to = dst.line(i) + std::int64_t{dst.x} * dst.bpp;
        for (int j = 0; j < src.w; ++j, to += dst.bpp) {
            // Any byte may be an index, so the table needs 256 entries. An entry of 0x112233 is
            // stored as 11, 22, 33, and a fourth byte of the target stays as it was.
            std::uint32_t colour = table[from[j]];
            to[0] = static_cast<std::uint8_t>(colour >> 16);
            to[1] = static_cast<std::uint8_t>(colour >> 8);
            to[2] = static_cast<std::uint8_t>(colour);
        }
    }
}

void tvk_img_bit_to_gray(const std::uint8_t *bits, std::uint8_t *out, std::uint8_t one, std::uint8_t zero,
                         int n) {
    int i = 0;
    for (; i + 8 <= n; i += 8) { // each byte of a word takes one of the bits, which then moves to its end
        std::uint64_t pixels = bits[i / 8] * every_byte & 0x0102040810204080;
        // Adding 0x7f lifts any bit that is set into the top one, without a carry to the next
        // byte: 0x01 becomes 0x80 and 0x80 becomes 0xff, but 0 only 0x7f. The shift leaves 1 or 0
        // in each byte.
        pixels = (pixels + 0x7f * every_byte) >> 7 & every_byte;
        // A 1 becomes one ^ zero ^ zero, which is one; a 0 becomes zero.
        pixels = pixels * (one ^ zero) ^ zero * every_byte;
        std::memcpy(out + i, &pixels, 8);
    }
    for (; i < n; ++i)
        out[i] = get_bit(bits, i) ? one : zero;
}

void tvk_img_gray_to_bit(const std::uint8_t *gray, std::uint8_t *bits, std::uint8_t one, int n) {
    // A byte equal to `one` differs from this in all bits, so its top bit comes out as 1. Groups
    // of eight look at that bit alone: the other grey value has to differ from `one` in it, as 0
    // does from 255.
    const std::uint64_t zeros = std::uint8_t(~one) * every_byte;
    int i = 0;
    for (; i + 8 <= n; i += 8) { // the product gathers the ends of all bytes in its highest one
        std::uint64_t pixels;
        std::memcpy(&pixels, gray + i, 8);
        bits[i / 8] = std::uint8_t(((pixels ^ zeros) >> 7 & every_byte) * 0x8040201008040201 >> 56);
    }
    // set_bit keeps the other bits of the byte, so those behind the last pixel have to be cleared
    // first.
    if (i < n)
        bits[i / 8] = 0;
    for (; i < n; ++i)
        set_bit(bits, i, gray[i] == one);
}

void tvk_img_bgr_to_rgb(std::uint8_t *line, int n) {
    if (!line)
        return;
    // Swapping works in both directions, so the same call turns RGB back into BGR.
    for (std::uint8_t *end = line + std::int64_t{n} * 3; line < end; line += 3)
        std::swap(line[0], line[2]);
}

void MiscMirrorLine(std::uint8_t *line, int n, int bits) {
    if (bits == 8 && n > 1)
        std::reverse(line, line + n);
    // Swaps from both ends towards the middle, so the padding behind pixel n - 1 stays in place.
    // Depths other than 1 and 8 are left as they are.
    for (int i = 0, j = n - 1; bits == 1 && i < j; ++i, --j) {
        bool left = get_bit(line, i);
        set_bit(line, i, get_bit(line, j));
        set_bit(line, j, left);
    }
}
