/*
 * Passes bytes on, collects them or merely counts them, depending on the mode that
 * obuffer_new_image chooses from the initial size. The position moves with every push in each
 * mode, so offsets taken from it stay right even after collecting has failed. Collected bytes
 * reach the receiver in one call from obuffer_image_end, which therefore belongs once at the end
 * of a document.
 */
#include "folpdf/obuffer.h"

#include "folpdf/handle.h"

#include <cstdio>
#include <new>
#include <stdexcept>

namespace {

// Makes room up to `end`, in whole steps.
bool grow(obuffer_t &buf, std::uint64_t end) {
    std::uint64_t missing = end > buf.data.size() ? end - buf.data.size() : 0;
    // Rounds up: with steps of 4096, 4096 bytes present and an end of 5000, 904 are missing and
    // one step is added. The step is never 0 here, since only collecting buffers grow and those
    // start with a size above 0.
    std::uint64_t steps = (missing + buf.chunksize - 1) / buf.chunksize;
    try {
        buf.data.resize(buf.data.size() + steps * buf.chunksize);
        return true;
    } catch (const std::bad_alloc &) {
    } catch (const std::length_error &) {
    }
    // Gives the memory back and stops collecting for good; the position is left alone.
    buf.data = std::string();
    buf.mode = OBUFFER_COUNTONLY;
    return false;
}

// The offset is compared first, so the subtraction cannot wrap. The limit is the room in `data`,
// not the position.
bool holds(const obuffer_t &buf, std::uint64_t offset, std::size_t count) {
    return buf.mode == OBUFFER_BUFFERING && offset < buf.data.size() && count < buf.data.size() - offset;
}

} // namespace

int obuffer_output_dummy(const void *data, std::size_t count) {
    std::fprintf(stderr, "outbuffer error: no output function defined! data = %p, count = %d\n", data,
                 static_cast<int>(count));
    return 0;
}

int obuffer_new_image(obuffer_t *buf, std::size_t initialsize, obuffer_output_t output) {
    ktl::check_handle(buf, __func__);
    *buf = {.data = std::string(initialsize, '\0'),
            .mode = initialsize ? OBUFFER_BUFFERING : OBUFFER_PASSTHROUGH,
            .chunksize = initialsize,
            .output = std::move(output)};
    return 0;
}

std::uint64_t obuffer_image_end(obuffer_t *buf) {
    ktl::check_handle(buf, __func__);
    if (buf->mode == OBUFFER_BUFFERING && grow(*buf, buf->curpos)) { // the position may lie beyond the data
        // Sends as many bytes as the position says; the data is usually longer, being grown in
        // steps.
        buf->output(buf->data.data(), buf->curpos);
        buf->data = std::string();
    }
    return buf->curpos;
}

std::size_t obuffer_push(obuffer_t *buf, std::string_view bytes) {
    ktl::check_handle(buf, __func__);
    std::uint64_t start = buf->curpos;
    // Counted before the mode is looked at, so bytes that get lost count too.
    buf->curpos += bytes.size();
    switch (buf->mode) {
    case OBUFFER_PASSTHROUGH:
        buf->output(bytes.data(), bytes.size());
        return bytes.size();
    case OBUFFER_BUFFERING:
        if (!grow(*buf, buf->curpos))
            return 0;
        bytes.copy(buf->data.data() + start, bytes.size());
        return bytes.size();
    default:
        return 0;
    }
}

void obuffer_count(obuffer_t *buf, std::uint64_t count) {
    ktl::check_handle(buf, __func__);
    buf->curpos += count;
}

std::string obuffer_read(const obuffer_t *buf, std::uint64_t offset, std::size_t count) {
    ktl::check_handle(buf, __func__);
    return holds(*buf, offset, count) ? buf->data.substr(offset, count) : "";
}

std::size_t obuffer_write(obuffer_t *buf, std::string_view bytes, std::uint64_t offset) {
    ktl::check_handle(buf, __func__);
    return holds(*buf, offset, bytes.size()) ? bytes.copy(buf->data.data() + offset, bytes.size()) : 0;
}

// A position beyond the data is allowed: the next push grows the buffer, and the gap holds zeros.
std::uint64_t obuffer_set_position(obuffer_t *buf, std::uint64_t position) {
    ktl::check_handle(buf, __func__);
    return buf->mode == OBUFFER_BUFFERING ? buf->curpos = position : 0;
}

std::uint64_t obuffer_get_size(const obuffer_t *buf) {
    ktl::check_handle(buf, __func__);
    return buf->curpos;
}

unsigned obuffer_get_mode(const obuffer_t *buf) {
    ktl::check_handle(buf, __func__);
    return buf->mode;
}
