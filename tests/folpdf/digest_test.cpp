/*
 * Checks the digests that the PDF writer derives from a text, or from time and number when there
 * is no text.
 */
#include "folpdf/folpdf.h"

#include <gtest/gtest.h>

namespace {

TEST(folpdf_digest, is_that_of_the_text) {
    // The second argument has no effect beside a text: this is the plain MD5 of "abc" in spite of
    // the 7.
    EXPECT_EQ(folpdf_calc_md5sum("abc", 7), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(folpdf_calc_md5sum("", 0), "d41d8cd98f00b204e9800998ecf8427e");
    EXPECT_EQ(folpdf_calc_sha256sum("abc", 0),
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    // Only the start of a long text counts: 1024 bytes for MD5, 1025 for SHA-256. Comparing with
    // one byte less proves that the last byte within the limit still matters.
    std::string text(1026, 'x');
    EXPECT_EQ(folpdf_calc_md5sum(text, 0), folpdf_calc_md5sum(text.substr(0, 1024), 0));
    EXPECT_NE(folpdf_calc_md5sum(text, 0), folpdf_calc_md5sum(text.substr(0, 1023), 0));
    EXPECT_EQ(folpdf_calc_sha256sum(text, 0), folpdf_calc_sha256sum(text.substr(0, 1025), 0));
    EXPECT_NE(folpdf_calc_sha256sum(text, 0), folpdf_calc_sha256sum(text.substr(0, 1024), 0));
}

TEST(folpdf_digest, takes_time_and_number_without_a_text) {
    // A null text differs from an empty one, whose digest is fixed.
    EXPECT_EQ(folpdf_calc_md5sum(nullptr, 5).size(), 32);
    EXPECT_NE(folpdf_calc_sha256sum(nullptr, 5), folpdf_calc_sha256sum(nullptr, 6));
}

} // namespace
