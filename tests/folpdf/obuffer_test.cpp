/*
 * Checks the output buffer in its three ways of working: passing data on at once, collecting it
 * for later changes, and merely counting once memory cannot be had. A receiver records the bytes
 * and the calls, which tells whether data was held back.
 */
#include "folpdf/obuffer.h"

#include "base/core/except.h"

#include <gtest/gtest.h>

namespace {

struct receiver {
    std::string bytes;
    int calls = 0;
    obuffer_output_t function() {
        return [this](const void *data, std::size_t count) {
            calls++;
            bytes.append(static_cast<const char *>(data), count);
            return 0;
        };
    }
};

TEST(obuffer, hands_on_and_counts) {
    receiver out;
    obuffer_t buf;
    // Size 0 keeps nothing: position and reads have no effect, but the total goes on. 3 bytes
    // pushed, 5,000,000,000 counted and 1 pushed make 5,000,000,004.
    obuffer_new_image(&buf, 0, out.function());
    EXPECT_EQ(obuffer_push(&buf, "abc"), 3);
    EXPECT_EQ(out.bytes, "abc");
    obuffer_count(&buf, 5'000'000'000);
    obuffer_push(&buf, "d");
    EXPECT_EQ(obuffer_get_size(&buf), 5'000'000'004);
    EXPECT_EQ(obuffer_set_position(&buf, 1), 0);
    EXPECT_EQ(obuffer_read(&buf, 0, 1), "");
    EXPECT_EQ(obuffer_image_end(&buf), 5'000'000'004);
}

TEST(obuffer, collects_and_changes) {
    receiver out;
    obuffer_t buf;
    obuffer_new_image(&buf, 4, out.function());
    EXPECT_EQ(obuffer_push(&buf, "0123456789"), 10); // grows to 12
    EXPECT_EQ(obuffer_write(&buf, "AB", 2), 2);
    EXPECT_EQ(obuffer_read(&buf, 1, 4), "1AB4");
    // The unused part of the 12 bytes reads as zero. A range that touches the end, 8 + 4 = 12,
    // already yields nothing.
    EXPECT_EQ(obuffer_read(&buf, 8, 3), std::string("89\0", 3));
    EXPECT_EQ(obuffer_read(&buf, 8, 4), ""); // up to its end
    // The offset plus one would wrap to 0, so this must be refused and not written to the start.
    EXPECT_EQ(obuffer_write(&buf, "x", ~0ULL), 0);
    // Going back to 9 drops the "9": nine bytes and "end" make 12.
    EXPECT_EQ(obuffer_set_position(&buf, 9), 9);
    obuffer_push(&buf, "end");
    EXPECT_EQ(out.calls, 0);
    EXPECT_EQ(obuffer_image_end(&buf), 12);
    EXPECT_EQ(out.bytes, "01AB45678end");
    EXPECT_EQ(out.calls, 1);

    // The gap up to 100 must be zeros and show nothing of the image before.
    obuffer_new_image(&buf, 4, out.function());
    obuffer_set_position(&buf, 100);
    EXPECT_EQ(obuffer_image_end(&buf), 100);
    EXPECT_EQ(out.bytes, "01AB45678end" + std::string(100, '\0'));
}

TEST(obuffer, goes_on_counting_without_memory) {
    receiver out;
    obuffer_t buf;
    obuffer_new_image(&buf, 4, out.function());
    obuffer_push(&buf, "ab");
    // No memory can be had for this position. The bytes "ab" are never delivered, while "c" and
    // "d" still count: 2^63 + 2.
    obuffer_set_position(&buf, 1ULL << 63);
    EXPECT_EQ(obuffer_push(&buf, "c"), 0);
    EXPECT_EQ(obuffer_get_mode(&buf), OBUFFER_COUNTONLY);
    EXPECT_EQ(obuffer_push(&buf, "d"), 0);
    EXPECT_EQ(obuffer_image_end(&buf), (1ULL << 63) + 2);
    EXPECT_EQ(out.calls, 0);
}

TEST(obuffer, needs_a_buffer) {
    try {
        obuffer_push(nullptr, "x");
        FAIL();
    } catch (const except_t &error) {
        EXPECT_EQ(error.code(), 1001);
        EXPECT_TRUE(std::string(error.what()).starts_with("in obuffer_push() ("));
    }
}

} // namespace
