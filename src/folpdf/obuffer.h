// The way of a document's bytes to their receiver, and the count of them.
//
// Either every push goes on at once, or the whole document is collected first and can still be changed.
// Every call throws except_t 1001 without a buffer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

enum : unsigned { OBUFFER_PASSTHROUGH = 0, OBUFFER_BUFFERING = 1, OBUFFER_COUNTONLY = 2 };

int obuffer_output_dummy(const void *data, std::size_t count); // complains on standard error

// What it returns is not looked at: a receiver that can fail remembers that itself.
using obuffer_output_t = std::function<int(const void *data, std::size_t count)>;

struct obuffer_t {
    std::string data;         // collected, with room for more
    std::uint64_t curpos = 0; // bytes pushed so far, and the place of the next one
    unsigned mode = OBUFFER_PASSTHROUGH;
    std::size_t chunksize = 0; // by which `data` grows
    obuffer_output_t output = obuffer_output_dummy;
};

// Starts a document. An initial size makes the buffer collect it. Always 0.
int obuffer_new_image(obuffer_t *buf, std::size_t initialsize, obuffer_output_t output);
// Hands over what was collected. The size of the document.
std::uint64_t obuffer_image_end(obuffer_t *buf);

// The number of bytes taken. When there is no memory to collect them, they are lost, 0 comes back and from
// then on the buffer only counts.
std::size_t obuffer_push(obuffer_t *buf, std::string_view bytes);
// Counts bytes that the caller brings to the receiver itself.
void obuffer_count(obuffer_t *buf, std::uint64_t count);

// For a document that is collected; otherwise, and beyond the room for it, nothing happens and the result is
// empty or 0.
std::string obuffer_read(const obuffer_t *buf, std::uint64_t offset, std::size_t count);
std::size_t obuffer_write(obuffer_t *buf, std::string_view bytes, std::uint64_t offset);
std::uint64_t obuffer_set_position(obuffer_t *buf, std::uint64_t position);

std::uint64_t obuffer_get_size(const obuffer_t *buf);
unsigned obuffer_get_mode(const obuffer_t *buf);
