/*
 * Runs xmp-stamp on text with just the parts of a PDF that matter here: metadata objects, packet
 * markers and packets that must be left alone. The new packet has to overwrite the old one in
 * place, so the file keeps its size and the end marker its position. Failures are told apart by
 * exit status, and the file they were run on must stay as it was.
 */
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using namespace ktl::test;

namespace {

const std::string begin = "<?xpacket begin='old'?>", end = "<?xpacket end='w'?>";

// These strings are built from one another at program start, in the order they are written, so
// each must stay below the ones it uses.
const std::string metadata = "7 0 obj<</Type/Metadata/Subtype/XML>>\nstream\n";
// An older metadata object with the same number 7 and a complete packet. It comes before the
// current one and must be passed over.
const std::string outdated = metadata + begin + "<?xpacket end?>endstream endobj\n";
// A packet inside an image's data. It stands both before and after the document's own packet, so
// taking simply the first or the last packet in the file would be wrong.
const std::string in_image =
    "8 0 obj<</Subtype/Image/Metadata 7 0 R>>stream\n\xff\xd8" + begin + "<?xpacket end?>";
const std::string before = "%PDF " + in_image + outdated + metadata;

// The file with room for `size` bytes between the markers of its own packet.
std::string pdf(std::size_t size) {
    // The room includes the begin marker of 23 bytes: pdf(200) has 177 filler bytes. A size below
    // 23 would wrap around in the subtraction.
    return before + begin + std::string(size - begin.size(), 'o') + end + "endstream endobj " + in_image;
}

// The search for the end marker may start at the front because the other packets close with a
// different one, without ='w'.
std::string packet_of(const std::string &contents) {
    return contents.substr(before.size(), contents.find(end) - before.size());
}

// Whether every element that opens closes again, in order.
bool well_formed(const std::string &xml) {
    // Names of elements still open, innermost last. For <a><b/></a>, a is pushed, b/ is skipped as
    // it closes itself, and /a must match the last name and removes it. Tags starting with ? are
    // skipped as well.
    std::vector<std::string> open;
    for (std::size_t at = xml.find('<'); at != xml.npos; at = xml.find('<', at + 1)) {
        std::string tag = xml.substr(at + 1, xml.find('>', at) - at - 1);
        std::string name = tag.substr(0, tag.find(' '));
        if (tag[0] == '/') {
            if (open.empty() || "/" + open.back() != name)
                return false;
            open.pop_back();
        } else if (tag[0] != '?' && tag.back() != '/') {
            open.push_back(name);
        }
    }
    return open.empty();
}

TEST(xmp_stamp, replaces_the_documents_packet_in_place) {
    temp_dir dir;
    std::string file = dir / "a&b.pdf", old = pdf(5000);
    write_file(file, old);
    tool_result result =
        run_tool({"xmp-stamp", "-pdf-file", file, "-title", "Hide & <seek>", "-mac", "aabbccddeeff"});
    ASSERT_EQ(result.status, 0) << result.output;
    std::string stamped = read_file(file), packet = packet_of(stamped);
    EXPECT_EQ(stamped.size(), old.size());
    EXPECT_EQ(stamped.substr(before.size() + 5000), old.substr(before.size() + 5000));
    EXPECT_NE(packet.find("<rdf:li xml:lang=\"x-default\">Hide &amp; &lt;seek&gt;</rdf:li>"), packet.npos);
    EXPECT_NE(packet.find("-aabbccddeeff</xmpMM:DocumentID>"), packet.npos) << packet;
    EXPECT_EQ(packet.find("ooo"), packet.npos); // nothing of the old one

    // What is there now is well-formed, and can be replaced again.
    EXPECT_TRUE(well_formed(packet)) << packet;
    write_file(dir / "short.xmp", "<?xpacket begin=''?><x/>");
    ASSERT_EQ(run_tool({"xmp-stamp", "-pdf-file", file, "-xmp-file", dir / "short.xmp"}).status, 0);
    packet = packet_of(read_file(file));
    // The new packet has 24 bytes and spaces fill the other 4976, so the room stays 5000 bytes for
    // the next stamp.
    EXPECT_EQ(packet, "<?xpacket begin=''?><x/>" + std::string(5000 - 24, ' '));
}

TEST(xmp_stamp, finds_markers_across_reads) {
    temp_dir dir;
    // Puts the begin marker 1 or 14 bytes before the 1 MiB boundary: either only "<" or "<?xpacket
    // begi" lies in front of it. The filler consists of "<", so every byte of it looks like the
    // start of a marker.
    for (int cut : {1, 14}) {
        std::string file = std::string(std::size_t{1 << 20} - cut - metadata.size(), '<') + metadata;
        write_file(dir / "a.pdf", file + begin + std::string(100, 'o') + end);
        write_file(dir / "a.xmp", std::string(100 + begin.size(), 'n')); // exactly the room
        ASSERT_EQ(run_tool({"xmp-stamp", "-pdf-file", dir / "a.pdf", "-xmp-file", dir / "a.xmp"}).status, 0);
        EXPECT_TRUE(read_file(dir / "a.pdf") == file + std::string(100 + begin.size(), 'n') + end);
    }
}

TEST(xmp_stamp, fails_without_change) {
    temp_dir dir;
    write_file(dir / "small.pdf", pdf(200));
    write_file(dir / "none.pdf", "%PDF" + in_image);
    write_file(dir / "open.pdf", "%PDF" + metadata + begin);
    write_file(dir / "big.xmp", std::string(201, 'x'));
    const std::string small = dir / "small.pdf";
    // Exit status and options. In none.pdf the only packet is in an image, and open.pdf lacks the
    // end marker. The 200 bytes in small.pdf are too few for the program's own packet (6) and for
    // the 201 bytes of big.xmp (9). With -patch no the run succeeds although its XMP file does not
    // exist.
    const std::pair<int, std::vector<std::string>> cases[] = {
        {1, {}},
        {1, {"-title", "no file"}},
        {1, {"-pdf-file", small, "-help"}},
        {2, {"-pdf-file", dir / "missing.pdf"}},
        {4, {"-pdf-file", dir / "none.pdf"}},
        {5, {"-pdf-file", dir / "open.pdf"}},
        {6, {"-pdf-file", small}},
        {8, {"-pdf-file", small, "-xmp-file", dir / "missing.xmp"}},
        {9, {"-pdf-file", small, "-xmp-file", dir / "big.xmp"}},
        {0, {"-patch", "no", "-pdf-file", small, "-xmp-file", "nonsense"}},
    };
    for (const auto &[status, options] : cases) {
        std::vector<std::string> command = {"xmp-stamp"};
        command.insert(command.end(), options.begin(), options.end());
        tool_result result = run_tool(command);
        EXPECT_EQ(result.status, status) << result.output;
    }
    EXPECT_EQ(read_file(small), pdf(200));
    EXPECT_TRUE(
        run_tool({"xmp-stamp", "-check"}).says("<xmp:CreateDate>XmpStampTest-date_s_xmp</xmp:CreateDate>"));
}

} // namespace
