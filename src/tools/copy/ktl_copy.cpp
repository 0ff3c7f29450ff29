/*
 * Parses a command line, checks the files it names and copies one to the other, adding an XMP
 * packet when the source is a JPEG image and a packet file is at hand. main_tvk_copy chains these
 * steps with &&, so the first that returns false ends the program with 1. One options_t carries
 * the names through them; check_files may clear a side file name in it, and that decides which
 * copy is made. Both copy functions write to an atomic_file and commit it last, after the source
 * was read without error.
 */
#include "tools/copy/ktl_copy.h"

#include "base/core/file_io.h"
#include "base/core/report.h"
#include "base/files/atomic_file.h"
#include "base/files/copy.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/own_mode.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "image/tvk_img_check.h"
#include "tools/command_line.h"

#include <algorithm>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

// An empty string means "not given". The parser tells source from destination by it, and the later
// steps skip a side file by it.
struct options_t {
    std::string src;
    std::string dst;
    std::string xmp_file;
    std::string tag_file;
    std::string par_file;
    std::string unused; // takes what older callers tell
    bool create_dir = false;
    bool verbose = false;
};

// Options that a text follows.
constexpr struct {
    const char *word;
    // A pointer to member, so that one branch of the parser can store the text in whichever field
    // the row names.
    std::string options_t::*text;
    // Printed when no text follows the word; for -par-file also when reading that file fails.
    const char *missing;
} texts[] = {
    {"-xmp", &options_t::unused, "ERROR missing xmp name"},
    {"-info-file", &options_t::unused, "ERROR missing info file name"},
    {"-xmp-file", &options_t::xmp_file, "ERROR missing xmp file name"},
    {"-tag-file", &options_t::tag_file, "ERROR missing tage file name"},
    {"-par-file", &options_t::par_file, "ERROR missing par file name"},
};

// Both print the reason; the results are those of the functions that they end.
bool refuse(const char *why) {
    std::printf("copy-file: %s\n"
                "Usage:\n"
                "--------------------------------------\n"
                "ktl-copy [options] src-file dst-file\n"
                "\n"
                "Options:\n"
                "--------------------------------------\n"
                "-xmp meta-data-set\n",
                why);
    return false;
}

// The attribute has the compiler check the arguments against the format: parameter 1 is the
// format, and the values start at 2.
[[gnu::format(printf, 1, 2)]] bool fail(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::vprintf(format, args);
    va_end(args);
    return false;
}

// Takes words from the front of args until none is left. Options may stand anywhere; the first
// other word is the source, the second the destination, and a third is refused.
bool read_command_line(argv_t args, options_t &options) {
    // Two names need two words, so a lone -help ends here too, with the same usage text.
    if (args.size() < 2)
        return refuse("ERROR missing arguments");
    // Stands outside the loop so that it lives as long as words are taken: -par-file passes args
    // to its read, and the loop goes on with args afterwards.
    ktl::argument_file file;
    std::string word;
    while (!args.empty()) {
        argv_get_str(args, word);
        const auto *option = std::ranges::find_if(texts, [&](const auto &row) { return word == row.word; });
        if (option != std::end(texts)) {
            // A nonzero result means that no text was left. The order matters: the name must be in
            // options.par_file before read uses it.
            if (argv_get_str(args, options.*option->text)
                || (word == "-par-file" && !file.read(options.par_file, args)))
                return refuse(option->missing);
        } else if (word == "-create-dir") {
            options.create_dir = true;
        } else if (word == "-v" || word == "-verbose") {
            options.verbose = true;
        } else if (word == "-help" || word == "/h" || word == "-h") {
            return refuse("print help text");
        } else if (!options.dst.empty()) {
            return refuse("ERROR argument not found");
        } else {
            // Whether src is still empty is the parser's whole state: "a b" gives src a and dst b.
            // An empty word is refused because, once stored, it would look like a name not given.
            const bool is_src = options.src.empty();
            if (word.empty())
                return refuse(is_src ? "ERROR missing src file name" : "ERROR missing dst file name");
            std::printf("copy-file: %s file name >%s<\n", is_src ? "src" : "dst", word.c_str());
            (is_src ? options.src : options.dst) = word;
        }
    }
    // Two words need not be two names: "-v a" gets here with a source and no destination.
    return !options.src.empty() && !options.dst.empty() ? true
                                                        : refuse("ERROR missing src and dst file name");
}

// A side file that is missing is only reported, and dropped.
bool check_side_file(const char *kind, std::string &file) {
    // Existence is tested before access, so that a missing file gives a notice and true, while one
    // that exists but cannot be read stops the program.
    if (file.empty())
        std::printf("ktl-copy: no %s file\n", kind);
    else if (!tvk_exists(file)) {
        std::printf("ktl-copy: INFO: %s file >%s< no exist\n", kind, file.c_str());
        // With the XMP name cleared, copy takes the plain way even for a JPEG image.
        file.clear();
    } else if (tvk_access(file, R_OK) != 0)
        return fail("ktl-copy: ERROR: %s file >%s< no read access\n", kind, file.c_str());
    return true;
}

bool check_files(options_t &options) {
    if (options.verbose)
        std::printf("src-file: >%s<\ndst-file: >%s<\n", options.src.c_str(), options.dst.c_str());
    if (!tvk_exists(options.src))
        return fail("ktl-copy: ERROR: src file >%s< does not exist\n", options.src.c_str());
    if (tvk_access(options.src, R_OK) != 0)
        return fail("ktl-copy: ERROR: src file >%s< no read access\n", options.src.c_str());
    // A destination without a directory part skips these tests.
    if (auto dir = tvk_split_path(options.dst); dir && !dir->empty()) {
        // Creating comes before the existence test, so that a directory made here passes it.
        // Without -create-dir a missing one is an error.
        if (options.create_dir && cre_dir(nullptr, dir) != 0)
            return fail("ktl-copy: ERROR: create dst directory >%s<\n", dir->c_str());
        if (!tvk_exists(dir))
            return fail("ktl-copy: ERROR: dst directory >%s< does not exist\n", dir->c_str());
        if (tvk_access(dir, W_OK) != 0)
            return fail("ktl-copy: ERROR: dst directory >%s< no write access\n", dir->c_str());
    }
    return check_side_file("xmp", options.xmp_file) && check_side_file("tifftag", options.tag_file);
}

const char *kind_of(int format) {
    // Indexed by the format number, so the order of the rows must follow the image type constants:
    // 1 gives "pnm p4", 14 gives "png". For 0, negative numbers and 15 upwards the result is null,
    // which copy reports as unknown.
    static constexpr const char *kinds[] = {
        nullptr, "pnm p4", "pnm p5",   "pnm p6", "jfif jfxx jpeg", "jfif jfxx jpeg", "jfif jfxx jpeg",
        "tiff",  "bmp",    "pnm test", "pdf",    "pnm p1",         "pnm p2",         "pnm p3",
        "png",
    };
    return format > 0 && format < static_cast<int>(std::size(kinds)) ? kinds[format] : nullptr;
}

bool copy(const options_t &options) {
    // An unknown type is worth a warning but no failure, as the plain copy does not look at the
    // contents.
    int format = tvk_read_img_format(options.src);
    if (const char *kind = kind_of(format))
        std::printf("ktl-copy: Image type %s\n", kind);
    else
        std::printf("ktl-copy: WARNING: Image type unknown\n");
    bool jpeg = format == IMG_TYPE_JFIF || format == IMG_TYPE_JFXX || format == IMG_TYPE_JPEG;
    int status = jpeg && !options.xmp_file.empty() ? jpeg_copy(options.src, options.dst, options.xmp_file)
                                                   : ktl_copy_file(options.src, options.dst);
    // Failure can be -1 or 1, depending on the function and the step, so the test is for 0.
    if (status == 0)
        return true;
    tvk_file_check("ktl-copy: src-file", options.src);
    tvk_file_check("ktl-copy: dst-file", options.dst);
    return fail("ktl-copy: ERROR\n");
}

// ---- JPEG segments

// Takes what a JPEG file consists of up to its image data, piece by piece.
class segment_reader {
public:
    explicit segment_reader(std::FILE *in) : in_(in) {}

    // The next marker with its segment, filling bytes included. False, with what was read, when there is none
    // or it ends the part that consists of segments.
    bool next(std::string &bytes) {
        bytes.clear();
        // A byte other than FF where a marker should begin ends the segments. It stays in bytes,
        // so the caller can still write it.
        if (!take(bytes) || bytes.back() != '\xff')
            return false;
        // More than one FF may precede the code: FF FF E0 is read as APP0, and all three bytes are
        // kept.
        do
            if (!take(bytes))
                return false;
        while (bytes.back() == '\xff');
        marker = static_cast<unsigned char>(bytes.back());
        // SOI has no length field; reading one would swallow the start of the next marker.
        if (marker == SOI)
            return true;
        // Behind SOS and EOI no further segment is read, and the stream stays right behind the
        // marker. For other markers the two calls of take fetch the length, high byte first.
        if (marker == SOS || marker == EOI || !take(bytes) || !take(bytes))
            return false;
        // 01 0A gives 266. The casts keep bytes from 80 upwards from turning negative.
        std::size_t length = static_cast<unsigned char>(bytes[bytes.size() - 2]) << 8
                             | static_cast<unsigned char>(bytes.back());
        // A length of 16 leaves 14 bytes to read. A length of 0 or 1 would wrap around in the
        // subtraction; raised to 2 it reads nothing, and the last line returns false for it.
        std::size_t start = bytes.size(), size = std::max<std::size_t>(length, 2) - 2; // it counts itself
        bytes.resize(start + size);
        std::size_t count = std::fread(&bytes[start], 1, size, in_);
        // Cut to what really came, so that a truncated segment is passed on without made-up zero
        // bytes.
        bytes.resize(start + count);
        return count == size && length >= 2;
    }

    enum : int { SOI = 0xd8, EOI = 0xd9, SOS = 0xda, APP0 = 0xe0, APP1 = 0xe1 };
    // Belongs to the bytes of the last call if that returned true; after false it may still be the
    // marker before.
    int marker = 0;

private:
    bool take(std::string &bytes) {
        // Kept as int, so that the byte FF and EOF stay different.
        int byte = std::fgetc(in_);
        if (byte != EOF)
            bytes += static_cast<char>(byte);
        return byte != EOF;
    }
    // Not owned. Its position is shared with the caller: jpeg_copy goes on reading where next
    // stopped.
    std::FILE *in_;
};

constexpr std::string_view xmp_signature = "http://ns.adobe.com/xap/1.0/";

// The packet must not exceed longest_packet, or the length no longer fits its two bytes. The
// length counts itself, the 28 characters of the signature, the zero byte and the packet, but not
// the marker: 1000 bytes of packet give 1031, written as 04 07.
std::string xmp_segment(std::string_view packet) {
    std::size_t length = 2 + xmp_signature.size() + 1 + packet.size();
    std::string segment = "\xff\xe1";
    segment += static_cast<char>(length >> 8);
    segment += static_cast<char>(length);
    segment += xmp_signature;
    segment += '\0';
    return segment += packet;
}
// 65535 - 2 - 28 - 1 = 65504 bytes.
constexpr std::size_t longest_packet = 0xffff - 2 - xmp_signature.size() - 1;

// The file up to its image data, with the packet behind the first APP0 segment and in place of any other.
std::string head_with_packet(std::FILE *in, const std::string &packet) {
    // Both versions grow side by side, because it is known only at the end whether an APP0 segment
    // came. If none did, the unchanged one keeps an old packet that the other has dropped.
    std::string unchanged, changed, bytes;
    bool is_placed = false;
    segment_reader segments(in);
    for (bool more = true; more;) {
        more = segments.next(bytes);
        // Also done in the last round, when next returned false: those bytes are already gone from
        // the stream and would be missing in the copy.
        unchanged += bytes;
        // Behind the marker, its filling bytes and the length.
        bool is_old_packet = more && segments.marker == segment_reader::APP1
                             && bytes.substr(bytes.find('\xe1') + 3).starts_with(xmp_signature);
        // Searching for E1 finds the marker code, since nothing but FF stands before it. In FF E1
        // 04 07 it is at 1, so the signature is expected at 4.
        if (!is_old_packet)
            changed += bytes;
        // The exchange comes last in the condition, so that only an APP0 segment sets the flag; a
        // second APP0 finds it set and adds nothing.
        if (more && segments.marker == segment_reader::APP0 && !std::exchange(is_placed, true))
            changed += xmp_segment(packet);
    }
    if (!is_placed)
        ktl::report("jpeg_copy: WARNING no JFIF segment, copied without the xmp data\n");
    return is_placed ? changed : unchanged;
}

} // namespace

int ktl_copy_file(cstr src, cstr dst) {
    ktl::unique_fd in(tvk_open(src, O_RDONLY));
    if (!in) {
        std::printf("ktl-copy: ERROR open src file >%s<\n", src.c_str());
        return -1;
    }
    atomic_file out(dst, ktl::own_file_mode(), true);
    // A destination that is the source itself is refused with the same message and result as one
    // that cannot be opened.
    if (tvk_same_file(src, dst) || !out.stream()) {
        std::printf("ktl-copy: ERROR open dst file >%s<\n", dst.c_str());
        return -1;
    }
    // Refused by shares and sticks, whose mount sets all permissions.
    ::fchmod(out.fd(), ktl::own_file_mode());
    // The result does not tell which side failed. The extra read below finds out, which changes
    // the message but not the status.
    bool copied = ktl::copy_fd(in.get(), out.fd());
    char next;
    if (!copied && ktl::read_all(in.get(), &next, 1) < 0) { // a source that cannot be read fails again
        std::printf("ktl-copy: ERROR, read src file\n");
        return 1;
    }
    // The commit is tried only after a full copy, and a true result from it means failure.
    if (!copied || out.commit(false)) {
        std::printf("ktl-copy: ERROR, write dst file\n");
        return 1;
    }
    std::printf("ktl-copy: READY\n");
    return 0;
}

int jpeg_copy(cstr src, cstr dst, cstr xmp_file) {
    std::printf("jpeg_copy: entry\n");
    // Hides the function of the same name above, whose false would become 0 here, and that means
    // success.
    auto fail = [](const char *what, cstr file) {
        ktl::report("jpeg_copy: ERROR %s >%s<\n", what, file.c_str());
        return 1;
    };
    ktl::unique_file in(tvk_fopen(src, "rb"));
    if (!in)
        return fail("open src file", src);
    // Tested before the atomic_file for the destination is set up.
    if (tvk_same_file(src, dst))
        return fail("open dst file", dst);
    atomic_file file(dst);
    std::FILE *out = file.stream();
    if (!out)
        return fail("open dst file", dst);
    std::string packet;
    if (!xmp_file.none()) {
        auto text = tvk_read_file_to_mem(xmp_file);
        if (!text)
            return fail("read xmp file", xmp_file);
        packet = text->c_str(); // up to the first zero byte
        if (packet.size() > longest_packet)
            return fail("too large for a segment: xmp file", xmp_file);
    }
    // Reads the stream up to the image data. Without a packet nothing is read yet, and the loop
    // below copies the file from its first byte.
    std::string bytes = packet.empty() ? "" : head_with_packet(in.get(), packet);
    std::fwrite(bytes.data(), 1, bytes.size(), out);
    // The string now serves as a buffer of 64 KiB, so the head must have been written before.
    bytes.resize(1 << 16);
    for (std::size_t count; (count = std::fread(bytes.data(), 1, bytes.size(), in.get())) > 0;)
        std::fwrite(bytes.data(), 1, count, out);
    // fread returns 0 at the end and on an error alike. Without this test a source read in part
    // would be committed as a whole one.
    if (std::ferror(in.get()))
        return fail("read src file", src);
    if (file.commit(false))
        return fail("write dst file", dst);
    std::printf("jpeg_copy: exit\n");
    return 0;
}

int main_tvk_copy(int argc, char **argv) {
    options_t options;
    return read_command_line(argv_t(argv + 1, argc - 1), options) && check_files(options) && copy(options)
               ? 0
               : 1;
}
