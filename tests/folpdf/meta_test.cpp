/*
 * Checks the document metadata as it appears in the two places of a PDF, the info dictionary and
 * the XMP packet. Items are added to a meta_t with flags for namespace, list kind and target; the
 * output calls then write them through an obuffer into a string. The dates are checked apart from
 * this, under changing time zones.
 */
#include "folpdf/meta.h"

#include "folpdf/folpdf.h"

#include <cstdlib>
#include <gtest/gtest.h>

namespace {

// Size 0 makes the buffer pass text on at once, so it can be compared without ending the image.
// The metadata points to the buffer next to it, hence an object of this type must not be moved.
struct written {
    written() {
        obuffer_new_image(&buf, 0, [this](const void *data, std::size_t count) {
            text.append(static_cast<const char *>(data), count);
            return 0;
        });
    }
    bool has(std::string_view part) const { return text.find(part) != text.npos; }

    obuffer_t buf;
    meta_t meta{&buf};
    std::string text;
};

TEST(meta, writes_each_item_to_its_place) {
    written out;
    EXPECT_EQ(meta_add_item(&out.meta, "Title", "both & more", META_NS_PDF, META_IN_PDF | META_IN_XMP), 0);
    meta_add_item(&out.meta, "Author", "info only", META_NS_DC, META_IN_PDF);
    // A null value and a name of 65536 characters are refused with -1, and the exact comparison
    // below shows that neither leaves a trace.
    EXPECT_EQ(meta_add_item(&out.meta, "x", nullptr, 0, META_IN_PDF), -1);
    EXPECT_EQ(meta_add_item(&out.meta, std::string(65536, 'x'), "", 0, META_IN_PDF), -1);
    meta_output_pdf(&out.meta);
    EXPECT_EQ(out.text, "/Title (both & more)\r\n/Author (info only)\r\n");
    out.text.clear();
    meta_output_xmp(&out.meta, "0123456789ab");
    EXPECT_TRUE(out.has("<pdf:Title>both &amp; more</pdf:Title>\r\n"));
    EXPECT_FALSE(out.has("info only"));
    EXPECT_TRUE(out.has("-0123456789ab</xmpMM:DocumentID>"));
}

TEST(meta, splits_lists_and_keeps_alternatives) {
    written out;
    // Both ";" and "," part the items of a bag, and the split comes before the escaping: "b&"
    // becomes "b&amp;" without being cut at the new ";". An empty list still has one empty item,
    // and an alternative keeps its separators.
    meta_add_item(&out.meta, "subject", "a;b&,c", META_NS_DC | META_BAG, META_IN_XMP);
    meta_add_item(&out.meta, "creator", "", META_NS_DC | META_SEQ, META_IN_XMP);
    meta_add_item(&out.meta, "title", "One, two; three", META_NS_DC | META_ALT, META_IN_XMP);
    meta_output_xmp(&out.meta, nullptr);
    EXPECT_TRUE(
        out.has("<dc:subject>\r\n<rdf:Bag>\r\n<rdf:li>a</rdf:li><rdf:li>b&amp;</rdf:li><rdf:li>c</rdf:li>\r\n"
                "</rdf:Bag>\r\n</dc:subject>\r\n"));
    EXPECT_TRUE(out.has("<rdf:Seq>\r\n<rdf:li></rdf:li>\r\n</rdf:Seq>"));
    EXPECT_TRUE(
        out.has("<rdf:Alt>\r\n<rdf:li xml:lang=\"x-default\">One, two; three</rdf:li>\r\n</rdf:Alt>"));
}

TEST(meta, ends_the_packet_with_room_for_changes) {
    written out;
    meta_output_xmp(&out.meta, nullptr);
    // The 14 is the length of the closing tag with its line end, so the room starts right behind
    // it.
    std::size_t room = out.text.find("</x:xmpmeta>\r\n") + 14, end = out.text.find("<?xpacket end='w'?>");
    EXPECT_EQ(end - room, 2142);
    std::size_t descriptions = 0;
    for (std::size_t at = 0; (at = out.text.find("<rdf:Description", at)) != out.text.npos; at++)
        descriptions++;
    EXPECT_EQ(descriptions, 8);
}

// In TZ a positive number lies west of Greenwich, opposite to the sign in the output: "CET-1"
// gives +01:00. The last zone has summer time from day 0 to day 364, so January gets -03:00 plus
// one hour, and 17:05 UTC reads 15:05.
TEST(meta, writes_dates_of_every_zone) {
    constexpr std::time_t winter = 1706720709; // 31 January 2024, 17:05:09 UTC
    struct {
        const char *zone, *xmp, *pdf;
    } const cases[] = {
        {"UTC0", "2024-01-31T17:05:09Z", "D:20240131170509Z"},
        {"CET-1", "2024-01-31T18:05:09+01:00", "D:20240131180509+01'00'"},
        {"XXX5:30", "2024-01-31T11:35:09-05:30", "D:20240131113509-05'30'"},
        {"XXX3XDT,0,364", "2024-01-31T15:05:09-02:00", "D:20240131150509-02'00'"}, // summer time
    };
    const char *zone = std::getenv("TZ");
    // Copied, because setenv() may invalidate the text that getenv() returned.
    std::string old = zone ? zone : "";
    for (const auto &test : cases) {
        ::setenv("TZ", test.zone, 1);
        ::tzset();
        EXPECT_EQ(meta_date_xmp(winter), test.xmp);
        EXPECT_EQ(folpdf_date(winter), test.pdf);
    }
    zone ? ::setenv("TZ", old.c_str(), 1) : ::unsetenv("TZ");
    ::tzset();
}

} // namespace
