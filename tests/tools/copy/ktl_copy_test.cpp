/*
 * Runs ktl-copy on images and compares the copies byte for byte. The first test assembles JPEG
 * data from hand-made segments, so the expected copy is the same pieces in another order. The
 * other tests use generated images: for plain copies and parameter files, and for commands that
 * must fail while the source and an existing destination keep their content.
 */
#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using namespace ktl::test;

namespace {

// Builds a JPEG segment: 0xff, the marker and a 16-bit length, high byte first, that counts its
// own two bytes but not the marker. The packet below has 28 + 1 + 100 = 129 bytes of data, so its
// length field is 131 and the whole segment 133 bytes. Data beyond 65,533 bytes would overflow the
// field.
std::string segment(int marker, const std::string &data) {
    std::size_t length = data.size() + 2;
    return std::string{'\xff', char(marker), char(length >> 8), char(length)} + data;
}

TEST(ktl_copy, puts_the_packet_behind_the_first_app0_segment) {
    const std::string xmp(100, 'x');
    const std::string packet = segment(0xe1, std::string("http://ns.adobe.com/xap/1.0/") + '\0' + xmp);
    const std::string old = segment(0xe1, std::string("http://ns.adobe.com/xap/1.0/") + '\0' + "old title");
    const std::string start = "\xff\xd8";
    // Marker bytes that are only data: in JFIF's own fields, and in a thumbnail that is a JPEG image itself.
    const std::string jfif = segment(0xe0, std::string("JFIF\0\1\2\1\xff\xe1\1\x2c\0\0", 14));
    // The explicit length 6 keeps the zero bytes after Exif, where a plain literal would end. The
    // thumbnail brings its own APP0 segment, which must not be taken for that of the image.
    const std::string exif = segment(0xe1, std::string("Exif\0\0", 6) + start + jfif + "\xff\xd9");
    // The bytes ff e0 after the 0xda segment are image data. The case without APP0 proves it: its
    // copy must come out unchanged.
    const std::string rest =
        segment(0xdb, std::string(65, '\1')) + segment(0xda, "12345678") + "data\xff\xe0\xff\xd9";

    // With an APP0 segment, old packets on both sides of it disappear and the new one follows it
    // directly. Without one, nothing is inserted and an old packet stays.
    struct {
        std::string source, copy;
    } const cases[] = {
        {start + jfif + rest, start + jfif + packet + rest},
        {start + exif + jfif + rest, start + exif + jfif + packet + rest},
        {start + old + jfif + old + rest, start + jfif + packet + rest},
        {start + old + rest, start + old + rest},
        {start + exif + rest, start + exif + rest},             // no APP0 segment
        {start + jfif.substr(0, 9), start + jfif.substr(0, 9)}, // cut
    };
    ASSERT_EQ(packet.size(), 133);
    temp_dir dir;
    // The packet is expected to end before the zero byte, so "more" must not reach the copy.
    write_file(dir / "page.xmp", xmp + '\0' + "more");
    for (const auto &test : cases) {
        write_file(dir / "in.jpg", test.source);
        tool_result result =
            run_tool({"ktl-copy", "-xmp-file", dir / "page.xmp", dir / "in.jpg", dir / "out.jpg"});
        EXPECT_EQ(result.status, 0) << result.output;
        EXPECT_EQ(read_file(dir / "out.jpg"), test.copy);
    }
}

TEST(ktl_copy, copies_other_files_as_they_are) {
    temp_dir dir;
    write_png(dir / "page.png");
    write_jpeg(dir / "page.jpg");
    write_file(dir / "page.xmp", "<xmp/>");
    write_file(dir / "words",
               "# made by a script\n-create-dir \"" + dir / "page.png" + "\"\n" + dir / "new/folder/b.png");
    EXPECT_EQ(run_tool({"ktl-copy", "-xmp-file", dir / "page.xmp", dir / "page.png", dir / "a.png"}).status,
              0);
    // Comparing inside EXPECT_TRUE keeps whole images out of the failure message, which EXPECT_EQ
    // would print.
    EXPECT_TRUE(read_file(dir / "a.png") == read_file(dir / "page.png"));
    EXPECT_EQ(run_tool({"ktl-copy", "-par-file", dir / "words", "dropped"}).status, 0);
    EXPECT_TRUE(read_file(dir / "new/folder/b.png") == read_file(dir / "page.png"));
    // An XMP file that does not exist is no error here: the image is copied without a packet.
    EXPECT_EQ(run_tool({"ktl-copy", "-xmp-file", dir / "none", dir / "page.jpg", dir / "a.jpg"}).status, 0);
    EXPECT_TRUE(read_file(dir / "a.jpg") == read_file(dir / "page.jpg"));
}

TEST(ktl_copy, fails_without_damage) {
    temp_dir dir;
    write_jpeg(dir / "page.jpg", {.width = 500, .height = 500});
    write_file(dir / "old.jpg", "old");
    write_file(dir / "page.xmp", "<xmp/>");
    write_file(dir / "big.xmp", std::string(65505, 'x')); // one byte more than a segment holds
    // A parameter file that names itself must end in an error instead of being read forever.
    write_file(dir / "itself", "-par-file " + dir / "itself");
    const std::string page = read_file(dir / "page.jpg");

    const std::vector<std::string> commands[] = {
        {"ktl-copy", "-h", "a", "b"},
        {"ktl-copy", dir / "page.jpg"},
        {"ktl-copy", dir / "page.jpg", dir / "old.jpg", "third"},
        {"ktl-copy", dir / "missing.jpg", dir / "old.jpg"},
        {"ktl-copy", dir / "page.jpg", dir / "no/folder/a.jpg"},
        {"ktl-copy", dir / "page.jpg", dir / "page.jpg"},
        {"ktl-copy", "-xmp-file", dir / "page.xmp", dir / "page.jpg", dir / "page.jpg"},
        {"ktl-copy", "-xmp-file", dir / "big.xmp", dir / "page.jpg", dir / "old.jpg"},
        {"ktl-copy", "-par-file", dir / "itself"},
    };
    for (const auto &command : commands) {
        tool_result result = run_tool(command);
        EXPECT_EQ(result.status, 1) << result.output;
    }
    // Covers copying both without and with a packet. The loop variable is a copy because each
    // round completes it to a whole command: program name in front, source and destination behind.
    for (std::vector<std::string> options : {std::vector<std::string>{}, {"-xmp-file", dir / "page.xmp"}}) {
        options.insert(options.begin(), "ktl-copy");
        options.insert(options.end(), {dir / "page.jpg", dir / "old.jpg"});
        EXPECT_EQ(run_tool_on_full_disk(2, options).status, 1);
    }
    EXPECT_EQ(read_file(dir / "old.jpg"), "old");
    EXPECT_TRUE(read_file(dir / "page.jpg") == page);
}

} // namespace
