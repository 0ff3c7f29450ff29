/*
 * Finds the XMP packet that describes the document in a PDF file and overwrites it with a new one
 * of the same length. main_xmp_stamp collects the options in an xmp_stamp_t, then calls
 * xmp_stamp_default_data, escape and patch. That order is needed: defaults must be escaped like
 * given texts, and the generator puts the values into the XML as they are. The table of values
 * serves parsing, defaults, test data and escaping alike, so a new option with a text starts with
 * a row there.
 */
#include "tools/copy/xmp_stamp.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/files/misc_io.h"
#include "base/process/argv.h"
#include "base/text/meta_data.h"
#include "base/text/tvk_text.h"
#include "folpdf/meta.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <regex>

namespace {

constexpr char default_producer[] = "Ketterly - 6.00 Beta 110";

struct value_t {
    const char *word; // the option
    std::string xmp_stamp_t::*field;
    // Null for the two file names, which keeps them from being given a default and from being
    // escaped: they are paths and never become part of the XML.
    const char *otherwise = nullptr;
    // Null leaves the field as it is when test data is filled in.
    const char *test = nullptr;
};

// The date and the uuid have no option and so no row; the functions that walk through this table
// treat them separately.
constexpr value_t values[] = {
    {"-pdf-file", &xmp_stamp_t::pdf_file},
    {"-xmp-file", &xmp_stamp_t::xmp_file},
    {"-title", &xmp_stamp_t::title, "Scanned Image", "XmpStampTest-title"},
    {"-author", &xmp_stamp_t::author, "Skarvel Technology", "XmpStampTest-author"},
    {"-description", &xmp_stamp_t::description, "SKV Scanner", "XmpStampTest-description"},
    {"-subject", &xmp_stamp_t::subject, "SKV Scanner Output", "XmpStampTest-subject"},
    {"-rights", &xmp_stamp_t::rights, "None", "XmpStampTest-rights"},
    {"-webstatement", &xmp_stamp_t::webstatement, "http://www.example.com", "XmpStampTest-webstatement"},
    {"-keywords", &xmp_stamp_t::keywords, "SKV, Scan, Image", "XmpStampTest-keywords"},
    {"-copyright", &xmp_stamp_t::copyright, "Unknown", "XmpStampTest-copyright"},
    {"-creator", &xmp_stamp_t::creator, "Ketterly", "XmpStampTest-creator"},
    {"-mac", &xmp_stamp_t::mac, "001122334455", "XmpStampTest-mac"},
    {"-devicename", &xmp_stamp_t::devicename, "Skarvel Device", "XmpStampTest-devicename"},
    {"-producer", &xmp_stamp_t::producer, default_producer, "XmpStampTest-producer"},
    {"-marked", &xmp_stamp_t::marked, "False", "False"},
    {"-fw-version", &xmp_stamp_t::fw_version, "1.01", "XmpStampTest-fw_version"},
};

// Returns the exit status, so that callers can end with "return usage()".
int usage() {
    std::printf("xmp-stamp [-patch yes|no] -pdf-file file -xmp-file file\n"
                "xmp-stamp [-patch yes|no] -pdf-file file options\n"
                "\n"
                "options:\n"
                "  -patch         no      - default yes\n"
                "\n"
                "  -title         string  - Document title\n"
                "  -author        string\n"
                "  -description   string\n"
                "  -subject       string\n"
                "  -rights        string\n"
                "  -webstatement  string\n"
                "  -keywords      string\n"
                "  -copyright     string\n"
                "  -creator       string\n"
                "  -mac           string\n"
                "  -producer      string  - Creation tool default %s\n"
                "  -marked        True|False\n"
                "  -devicename    string\n"
                "  -fw-version    string  -  Firmware version\n",
                default_producer);
    return XMP_STAMP_USAGE;
}

// To be run once, on the final values: a second run would escape the ampersands that the first one
// put in.
void escape(xmp_stamp_t &data) {
    for (const value_t &value : values)
        if (value.otherwise)
            data.*value.field = meta_data_xml_escape(data.*value.field);
    data.date = meta_data_xml_escape(data.date);
    data.uuid = meta_data_xml_escape(data.uuid);
}

// Decides by the bytes before the packet: the nearest object start must be followed by a
// dictionary of type Metadata and the start of its stream.
bool lies_in_metadata_stream(std::FILE *pdf, off_t place) {
    // The window ends right before the packet. At place 300 it is 300 bytes long, so that the read
    // never starts before the file does; from 1024 on it is 1024 bytes.
    std::string before(std::min<off_t>(place, 1024), '\0');
    if (ktl::read_all_at(::fileno(pdf), before.data(), before.size(), place - off_t(before.size())) < 0)
        return false;
    // Cutting at the last "obj" keeps the dictionary of an earlier object from matching.
    before.erase(0, before.rfind("obj") + 1); // all of it stays when no object begins there
    // Static, because building a regex is costly and this runs for each packet found. [^] matches
    // line ends too, as a dictionary may span several lines.
    static const std::regex head(R"(/Type\s*/Metadata[^]*>>\s*stream)");
    // An "endstream" in between means that the stream was over before the packet began.
    return std::regex_search(before, head) && before.find("endstream") == before.npos;
}

// Images carry packets of their own, and an update of the document leaves the outdated one in the file.
off_t find_document_packet(std::FILE *pdf) {
    off_t found = -1;
    // Each search starts one byte behind the last hit, the first one therefore at 0. A later match
    // replaces an earlier one, so the last packet of the document wins.
    for (off_t place = -1; (place = file_find_string(pdf, place + 1, "<?xpacket begin")) >= 0;)
        if (lies_in_metadata_stream(pdf, place))
            found = place;
    return found;
}

// Puts the packet, and blanks up to the old end marker, into the place of the old one.
int patch(const xmp_stamp_t &data) {
    // This mode neither creates nor truncates the file, which has to keep its other contents.
    ktl::unique_file pdf(tvk_fopen(data.pdf_file, "r+b"));
    if (!pdf) {
        std::printf("file-find-str: unable to open file >%s<\n", data.pdf_file.c_str());
        return XMP_STAMP_NO_PDF;
    }
    off_t start = find_document_packet(pdf.get());
    std::printf("patch-pdf-xmp: Pos(start) = %lld\n", static_cast<long long>(start));
    if (start <= 0) {
        std::printf("file-find-str: start marker not found >%s<\n", data.pdf_file.c_str());
        return XMP_STAMP_NO_START;
    }
    // The first end marker behind the start is taken as the end of this packet.
    off_t end = file_find_string(pdf.get(), start + 1, "<?xpacket end");
    std::printf("patch-pdf-xmp: Pos(end)   = %lld\n", static_cast<long long>(end));
    if (end <= 0) {
        std::printf("file-find-str: end marker not found >%s<\n", data.pdf_file.c_str());
        return XMP_STAMP_NO_END;
    }
    // Reaches up to the old end marker but does not include it: that marker stays in the file and
    // closes the new packet. With start 5000 and end 7048 there is room for 2048 bytes.
    std::size_t room = end - start;
    std::printf("patch-pdf-xmp: size       = %zu\n", room);

    bool from_file = !data.xmp_file.empty();
    std::string packet;
    if (from_file) {
        auto text = tvk_read_file_to_mem(data.xmp_file);
        if (!text) {
            std::printf("file-find-str: unable to open file >%s<\n", data.xmp_file.c_str());
            return XMP_STAMP_NO_XMP_FILE;
        }
        // Taken over as it is; escaping applies to the single values, not to a finished packet.
        packet = std::move(*text);
    } else {
        packet = xmp_stamp_gen_xmp_data(data);
    }
    // Nothing has been written up to here, so a packet that does not fit leaves the PDF as it was.
    // The status tells whether the file or the generated packet was too long.
    if (packet.size() > room) {
        std::printf("file-find-str: error xmp file to big\n");
        return from_file ? XMP_STAMP_XMP_FILE_TOO_BIG : XMP_STAMP_TOO_BIG;
    }
    // Taken before the padding, because the messages give the length without the blanks.
    std::size_t size = packet.size();
    if (from_file)
        std::printf("patch-pdf-xmp: len        = %zu\n", size);
    // A packet of 1800 bytes in a room of 2048 gets 248 blanks, which cover the rest of the old
    // one.
    packet.resize(room, ' ');
    // Goes to the descriptor with an explicit offset, as the searches do, so the position of the
    // stream plays no part.
    if (!ktl::write_all_at(::fileno(pdf.get()), packet.data(), packet.size(), start)) {
        std::printf("file-find-str: error write patch %s\n", std::strerror(errno));
        return from_file ? XMP_STAMP_WRITE_XMP_FILE : XMP_STAMP_WRITE;
    }
    std::printf("patch-pdf-xmp: written    = %zu\n", size);
    return XMP_STAMP_DONE;
}

} // namespace

void xmp_stamp_default_data(xmp_stamp_t &data) {
    // Empty counts as not given, so an option with an empty text gets the default as well.
    for (const value_t &value : values)
        if (value.otherwise && (data.*value.field).empty())
            data.*value.field = value.otherwise;
    if (data.date.empty())
        data.date = meta_date_xmp(std::time(nullptr));
    // Must follow the loop, which gives mac its default: the uuid is made from it.
    if (data.uuid.empty())
        data.uuid = meta_data_gen_uuid(data.mac);
}

// Overwrites without asking: options before -test-data are lost, while those behind it replace the
// test values.
void xmp_stamp_test_data(xmp_stamp_t &data) {
    for (const value_t &value : values)
        if (value.test)
            data.*value.field = value.test;
    // Fixed texts instead of the clock and a new uuid, so that the packet from -check is the same
    // on each run.
    data.date = "XmpStampTest-date_s_xmp";
    data.uuid = "XmpStampTest-uuid";
}

std::string xmp_stamp_gen_xmp_data(const xmp_stamp_t &data) {
    // The text begins with the marker that find_document_packet looks for, so a file that has been
    // stamped can be stamped again. The three bytes in the attribute are U+FEFF in UTF-8.
    std::string packet = "<?xpacket begin=\"\xef\xbb\xbf\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
                         "  <x:xmpmeta xmlns:x=\"adobe:ns:meta/\" x:xmptk=\"SKV Metadata System\">\n"
                         "    <rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\n";
    // Indents by two blanks a level, so level 4 gives eight. The other helpers append to the
    // packet through this one, and their order of calls is the order in the output.
    auto line = [&](int level, const std::string &text) {
        packet += std::string(2 * level, ' ') + text + "\n";
    };
    auto element = [&](const char *name, const std::string &value) {
        line(4, ktl::format("<%s>%s</%s>", name, value.c_str(), name));
    };
    // The entries arrive as finished rdf:li elements; kind is the RDF container around them: Alt,
    // Seq or Bag.
    auto list = [&](const char *name, const char *kind, const std::string &entries) {
        line(4, ktl::format("<%s>", name));
        line(5, ktl::format("<rdf:%s>", kind));
        line(6, entries);
        line(5, ktl::format("</rdf:%s>", kind));
        line(4, ktl::format("</%s>", name));
    };
    auto alternative = [&](const char *name, const std::string &value) {
        list(name, "Alt", "<rdf:li xml:lang=\"x-default\">" + value + "</rdf:li>");
    };
    // Calls contents between the opening and the closing tag, so whatever it appends lies inside
    // and can use the prefix declared here.
    auto description = [&](const char *prefix, const char *space, const auto &contents) {
        line(3, ktl::format("<rdf:Description rdf:about=\"\" xmlns:%s=\"%s\">", prefix, space));
        contents();
        line(3, "</rdf:Description>");
    };
    description("dc", "http://purl.org/dc/elements/1.1/", [&] {
        element("dc:format", "application/pdf");
        alternative("dc:title", data.title);
        list("dc:creator", "Seq", "<rdf:li>" + data.creator + "</rdf:li>");
        alternative("dc:description", data.description);
        // The bag holds two entries: a fixed one and the subject.
        list("dc:subject", "Bag", "<rdf:li>Skarvel</rdf:li><rdf:li>" + data.subject + "</rdf:li>");
        alternative("dc:rights", data.rights);
    });
    description("pdf", "http://ns.adobe.com/pdf/1.3/", [&] {
        element("pdf:Keywords", data.keywords);
        element("pdf:Producer", data.producer);
    });
    description("xmp", "http://ns.adobe.com/xap/1.0/", [&] {
        // The tool is filled from the device name; creator goes to dc:creator and producer to
        // pdf:Producer.
        element("xmp:CreatorTool", data.devicename);
        element("xmp:CreateDate", data.date);
        element("xmp:ModifyDate", data.date);
    });
    description("xmpRights", "http://ns.adobe.com/xap/1.0/rights/", [&] {
        element("xmpRights:Marked", data.marked);
        element("xmpRights:WebStatement", data.webstatement);
    });
    description("xmpMM", "http://ns.adobe.com/xap/1.0/mm/",
                [&] { element("xmpMM:DocumentID", "uuid:" + data.uuid); });
    // Part 1 with conformance B stands for PDF/A-1b.
    description("pdfaid", "http://www.aiim.org/pdfa/ns/id/", [&] {
        element("pdfaid:part", "1");
        element("pdfaid:conformance", "B");
    });
    return packet + "    </rdf:RDF>\n  </x:xmpmeta>\n";
}

off_t file_find_string(std::FILE *file, off_t start, cstr text) {
    if (text.empty())
        return -3;
    constexpr std::size_t block = 1 << 20;
    // For a text of 15 characters the window is 1048576 + 14 bytes. A match that starts at the
    // last byte of the block, 1048575, ends at 1048589, the last byte of the window.
    std::string window(block + text.size() - 1, '\0'); // each overlaps the next, so no match falls between
    for (;; start += block) {
        ssize_t count = ktl::read_all_at(::fileno(file), window.data(), window.size(), start);
        // Covers the end of the file and a failed read. The cast is needed: compared as unsigned,
        // a count of -1 would look huge. A rest shorter than the text holds no match, since the
        // window before reached over it.
        if (count < static_cast<ssize_t>(text.size()))
            return -1;
        // Limited to count, because behind it the window may still hold bytes of the block before.
        std::size_t place = std::string_view(window.data(), count).find(text.view());
        if (place != std::string_view::npos)
            return start + static_cast<off_t>(place);
    }
}

int main_xmp_stamp(int argc, char **argv) {
    if (argc < 2)
        return usage();
    xmp_stamp_t data;
    argv_t args(argv + 1, argc - 1);
    std::string word;
    while (!args.empty()) {
        argv_get_str(args, word);
        const auto *value =
            std::ranges::find_if(values, [&](const value_t &row) { return word == row.word; });
        if (value != std::end(values)) {
            argv_get_str(args, data.*value->field);
        } else if (word == "-?" || word == "-help") {
            return usage();
        } else if (word == "-check") {
            // Fills in the test data, prints the packet and ends before a file is opened.
            xmp_stamp_test_data(data);
            std::fputs(xmp_stamp_gen_xmp_data(data).c_str(), stdout);
            return XMP_STAMP_DONE;
        } else if (word == "-test-data") {
            xmp_stamp_test_data(data);
        } else if (word == "-patch") {
            // Reuses word for the answer. "no" ends the program at once with success, whatever
            // options follow; other answers let it go on.
            argv_get_str(args, word);
            if (word == "no") {
                std::printf("xmp-stamp: patch off\n");
                return XMP_STAMP_DONE;
            }
        } else {
            // An unknown word does not stop the program; parsing goes on with the next one.
            std::printf("test default\n");
        }
    }
    // The PDF is the one thing that must be named, as it has no default.
    if (data.pdf_file.empty())
        return usage();
    xmp_stamp_default_data(data);
    escape(data);
    return patch(data);
}
