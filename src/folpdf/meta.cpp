/*
 * Writes a document's properties into its output buffer. Items are kept in the order in which they
 * were added, and each output function walks the whole list and picks by flag, so one item can go
 * to the dictionary, the packet or both. A packet is built namespace by namespace from the table
 * below, each in its own description element, followed by the parts that do not depend on items.
 * All text made here passes through mprintf and is pushed at once, so the order of calls is the
 * order in the document.
 */
#include "folpdf/meta.h"

#include "base/core/format.h"
#include "base/core/tvk_time.h"
#include "base/text/meta_data.h"
#include "base/text/tvk_text.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <string_view>

namespace {

struct namespace_t {
    int type;
    const char *prefix;
    const char *uri;
};

// In the order of the packet.
constexpr namespace_t namespaces[] = {
    {META_NS_DC, "dc", "http://purl.org/dc/elements/1.1/"},
    {META_NS_PDF, "pdf", "http://ns.adobe.com/pdf/1.3/"},
    {META_NS_XMP, "xmp", "http://ns.adobe.com/xap/1.0/"},
    {META_NS_XMP_RIGHTS, "xmpRights", "http://ns.adobe.com/xap/1.0/rights/"},
    {META_NS_SKV, "skv", SKV_XMP_NAMESPACE},
};

void open_description(const meta_t *meta, const char *prefix, const char *uri) {
    mprintf(meta, "<rdf:Description xmlns:%s=\"%s\" rdf:about=\"\">\r\n", prefix, uri);
}

void close_description(const meta_t *meta) {
    mprintf(meta, "</rdf:Description>\r\n");
}

// Splits at each "," or ";" and keeps blanks and empty parts: "a, b;" gives "a", " b" and "". An
// empty value gives one empty part. After 1024 parts the rest is dropped.
std::vector<std::string> strsplit(std::string_view value) {
    constexpr std::size_t most_parts = 1024;
    std::vector<std::string> parts;
    std::size_t end = 0;
    while (end != value.npos && parts.size() < most_parts) {
        end = value.find_first_of(",;");
        parts.emplace_back(value.substr(0, end));
        // The view shrinks with each part, so `end` always counts from the start of what is left.
        value.remove_prefix(end == value.npos ? value.size() : end + 1);
    }
    return parts;
}

// Writes one item as an element of its namespace. The name goes into the tags unescaped and has to
// be valid there; only the value is escaped.
void rdf_output(const meta_t *meta, const char *prefix, const meta_item_t &item) {
    const char *name = item.item.c_str();
    // The low 16 bits hold the namespace, the rest the form: 0x20001 is a META_BAG in META_NS_DC.
    int form = item.type & ~0xffff;
    if (form == META_SIMPLE) {
        mprintf(meta, "<%s:%s>%s</%s:%s>\r\n", prefix, name, meta_data_xml_escape(item.value).c_str(), prefix,
                name);
        return;
    }
    const char *list = form == META_SEQ   ? "Seq"
                       : form == META_BAG ? "Bag"
                       : form == META_ALT ? "Alt"
                                          : nullptr;
    // A form outside the four known ones writes nothing, not even an empty element.
    if (!list)
        return;
    // In XMP the entries of an Alt list carry a language, and "x-default" marks the one for
    // readers without a match.
    const char *language = form == META_ALT ? " xml:lang=\"x-default\"" : "";
    mprintf(meta, "<%s:%s>\r\n<rdf:%s>\r\n", prefix, name, list);
    // Escaped after the split: entities hold a ";".
    for (const std::string &part : form == META_BAG ? strsplit(item.value) : std::vector{item.value})
        mprintf(meta, "<rdf:li%s>%s</rdf:li>", language, meta_data_xml_escape(part).c_str());
    mprintf(meta, "\r\n</rdf:%s>\r\n</%s:%s>\r\n", list, prefix, name);
}

// An archive's validator refuses properties that neither the standard nor the packet itself describes.
void describe_own_namespace(const meta_t *meta) {
    // Written out here because open_description declares just one namespace and this element needs
    // three. The prefix "skv" has to be the one in the table above.
    mprintf(meta,
            "<rdf:Description xmlns:pdfaExtension=\"http://www.aiim.org/pdfa/ns/extension/\""
            " xmlns:pdfaSchema=\"http://www.aiim.org/pdfa/ns/schema#\""
            " xmlns:pdfaProperty=\"http://www.aiim.org/pdfa/ns/property#\" rdf:about=\"\">\r\n"
            "<pdfaExtension:schemas><rdf:Bag><rdf:li rdf:parseType=\"Resource\">\r\n"
            "<pdfaSchema:schema>What the scanner tells</pdfaSchema:schema>\r\n"
            "<pdfaSchema:namespaceURI>%s</pdfaSchema:namespaceURI>\r\n"
            "<pdfaSchema:prefix>skv</pdfaSchema:prefix>\r\n"
            "<pdfaSchema:property><rdf:Seq>\r\n",
            SKV_XMP_NAMESPACE);
    // The whole type is compared, form included: only simple items are described, which fits the
    // value type Text. An item added twice is described twice.
    for (const meta_item_t &item : meta->items)
        if (item.flags & META_IN_XMP && item.type == META_NS_SKV)
            mprintf(meta,
                    "<rdf:li rdf:parseType=\"Resource\"><pdfaProperty:name>%s</pdfaProperty:name>"
                    "<pdfaProperty:valueType>Text</pdfaProperty:valueType>"
                    "<pdfaProperty:category>internal</pdfaProperty:category>"
                    "<pdfaProperty:description>The scanner's %s</pdfaProperty:description></rdf:li>\r\n",
                    item.item.c_str(), item.item.c_str());
    mprintf(meta, "</rdf:Seq></pdfaSchema:property>\r\n</rdf:li></rdf:Bag></pdfaExtension:schemas>\r\n");
    close_description(meta);
}

// Appends the difference to UTC to the formatted time. `difference` has to take a character and
// two longs, for sign, hours and minutes.
std::string local_date(std::time_t now, const char *format, const char *difference) {
    std::tm local{};
    ::localtime_r(&now, &local);
    // The sign is taken off before dividing, or it would show up in both numbers. An offset of
    // -12600 seconds gives 210 minutes, so '-', 3 and 30.
    const long minutes = std::labs(local.tm_gmtoff) / 60;
    return sprintf_date(format, now)
           + (minutes ? ktl::format(difference, local.tm_gmtoff > 0 ? '+' : '-', minutes / 60, minutes % 60)
                      : "Z");
}

} // namespace

// Adds without looking for an earlier item of the same name, so both are written. A refused item
// leaves the list as it was.
int meta_add_item(meta_t *meta, cstr item, cstr value, int type, int flags) {
    constexpr std::size_t longest_name = 65535;
    if (item.none() || value.none() || item.size() > longest_name)
        return -1;
    meta->items.push_back({item.str(), value.str(), type, flags});
    return 0;
}

int meta_has_data(const meta_t *meta, int flags) {
    for (const meta_item_t &item : meta->items)
        if (item.flags & flags)
            return 1;
    return 0;
}

// Writes only the entries; the brackets of the dictionary around them are up to the caller.
void meta_output_pdf(const meta_t *meta) {
    for (const meta_item_t &item : meta->items)
        if (item.flags & META_IN_PDF)
            mprintf(meta, "/%s (%s)\r\n", item.item.c_str(), item.value.c_str());
}

void meta_output_xmp(const meta_t *meta, cstr mac) {
    std::string uuid = meta_data_gen_uuid(mac);
    // The three bytes in `begin` are the byte order mark in UTF-8, which tells a reader the
    // packet's encoding.
    mprintf(meta, "<?xpacket begin='\xef\xbb\xbf' id='W5M0MpCehiHzreSzNTczkc9d'?>\r\n"
                  "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\" x:xmptk=\"SKV Metadata System\">\r\n"
                  "<rdf:RDF xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\">\r\n");
    // Each namespace gets its element even when no item belongs to it. An item of META_NS_NONE
    // matches no row and stays out of the packet, whatever its flags.
    for (const namespace_t &space : namespaces) {
        open_description(meta, space.prefix, space.uri);
        for (const meta_item_t &item : meta->items)
            if (item.flags & META_IN_XMP && (item.type & 0xffff) == space.type)
                rdf_output(meta, space.prefix, item);
        close_description(meta);
    }
    describe_own_namespace(meta);
    open_description(meta, "xmpMM", "http://ns.adobe.com/xap/1.0/mm/");
    mprintf(meta, "<xmpMM:DocumentID>uuid:%s</xmpMM:DocumentID>\r\n", uuid.c_str());
    close_description(meta);
    open_description(meta, "pdfaid", "http://www.aiim.org/pdfa/ns/id/");
    // Declares conformance to PDF/A-1b, whatever the items are.
    mprintf(meta, "<pdfaid:part>1</pdfaid:part>\r\n<pdfaid:conformance>B</pdfaid:conformance>\r\n");
    close_description(meta);
    mprintf(meta, "</rdf:RDF>\r\n</x:xmpmeta>\r\n");
    // Room for changes in place.
    for (int line = 0; line < 21; line++)
        mprintf(meta, "%100s\r\n", "");
    // The 21 lines of 100 blanks with their line ends add 2142 bytes. The 'w' marks the packet as
    // writable, so that a program may use them without moving the rest of the file.
    mprintf(meta, "<?xpacket end='w'?>\r\n");
}

void meta_output_xmp_file(const meta_t *meta, cstr file) {
    if (!meta || file.none()) {
        std::printf("xmp_output_xmp_file: Warning: %s\n", meta ? "no file name" : "null ptr");
        return;
    }
    // The packet goes out as it was read, without parsing or escaping; the items play no part in
    // it.
    auto packet = tvk_read_file_to_mem(file);
    if (!packet)
        return;
    std::printf("meta data len %d\n", static_cast<int>(packet->size()));
    std::printf("meta data mem %d\n", static_cast<int>(cstr(*packet).size()));
    obuffer_push(meta->obuf, *packet);
}

// Formats the whole text first and hands it over in one push. Text from outside belongs in the
// arguments: a "%" in the format would be read as a conversion.
void mprintf(const meta_t *meta, const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::string text = ktl::vformat(format, args);
    va_end(args);
    obuffer_push(meta->obuf, text);
}

std::string meta_date_xmp(std::time_t now) {
    return local_date(now, "%Y-%m-%dT%H:%M:%S", "%c%02li:%02li");
}

std::string folpdf_date(std::time_t now) {
    return local_date(now, "D:%Y%m%d%H%M%S", "%c%02li'%02li'");
}
