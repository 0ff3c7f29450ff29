/*
 * Fetches pages and previews through the client and checks the result code, the session's fields
 * and the bytes that end up on disk. The fixture tests script a raw HTTP reply for a target, run a
 * transfer and compare the file with what was sent. Several build BMP or TIFF headers by hand, so
 * that single fields can be wrong or a row can be missing. Two tests talk to a simulated scanner
 * instead, which keeps state between calls and therefore needs them in order.
 */
#include "session.h"
#include "test-images/images.h"
#include "test-support/skv_srv.h"
#include "test-support/temp_dir.h"

#include <cstring>

using namespace ktl::test;

namespace {

// The constructor only sets an id and the open flag and sends nothing, so the scanner's list of
// targets starts empty in each test.
class SkvImage : public SkvSession {
protected:
    SkvImage() { open(); }

    // Tables of cases call this in a loop, so a new script for the target has to take the place of
    // the one before.
    int fetch(const scripted_reply &reply) {
        scanner.on("/cgi/image", reply);
        return skv_image_to_file(s, file);
    }

    // Must stay above file, whose initializer uses it: members are built in the order of their
    // declaration.
    temp_dir dir;
    std::string file = dir / "page";
};

TEST_F(SkvImage, StoresWhatArrives) {
    const std::string source = dir / "source";
    // Big enough to arrive in more than one block, which the count of progress calls below relies
    // on.
    write_tiff(source, {.width = 2000, .height = 700, .bits = 8});
    const std::string bytes = read_file(source);
    int blocks = 0;
    s->progress_func = [&](tvk_skv_t &) { blocks++; };
    EXPECT_EQ(fetch(body_reply("image/tiff", bytes)), 0);
    EXPECT_TRUE(read_file(file) == bytes);
    EXPECT_EQ(s->image_size, std::int64_t(bytes.size()));
    EXPECT_EQ(s->image_w, 2000);
    EXPECT_EQ(s->image_h, 700);
    EXPECT_EQ(s->imgType, 7);
    EXPECT_GT(blocks, 1);

    // Side 1 turns the target into preview-back and the policy appends -nowm. The 1 behind the
    // question mark is the session id from open(), not the side.
    skv_set_side_id(s, 1);
    s->policy = 1;
    scanner.on("/cgi/preview-back", body_reply("application/octet-stream", "P4 1 1 x"));
    EXPECT_EQ(skv_preview_to_file(s, file), 0);
    EXPECT_EQ(read_file(file), "P4 1 1 x");
    EXPECT_EQ(scanner.targets().back(), "/cgi/preview-back?1+-nowm");
}

TEST_F(SkvImage, NeverTakesAPieceForAWhole) {
    // 600 x 500 grey pixels of one byte each are exactly the 300000 bytes behind the header, so
    // this is a whole image.
    const std::string bytes = "P5 600 500 255\n" + std::string(300000, 'x');
    const auto with_length = [&](std::size_t length) {
        return "HTTP/1.0 200 OK\r\nContent-Type: image/x\r\nContent-Length: " + std::to_string(length)
               + "\r\n\r\n" + bytes;
    };
    // With a declared length the client must stop reading there, even if the scanner holds the
    // connection open. A reset is a read error although every byte was sent before it. An HTTP
    // failure is reported as 1000 plus its status, so 500 becomes 1500.
    struct {
        scripted_reply reply;
        int result;
    } const cases[] = {
        {{.bytes = with_length(bytes.size())}, 0},
        {{.bytes = with_length(bytes.size()), .end = scripted_reply::hold}, 0},
        {{.bytes = body_reply("image/x", bytes).bytes, .end = scripted_reply::reset}, SKV_API_ERR_TCPIP_READ},
        {body_reply("image/x", ""), SKV_API_ERR_TRANSFER_IMAGE},
        {{.bytes = "HTTP/1.0 200 OK\r\nContent-Type: ima"}, SKV_API_ERR_SOCKET_GRACEFULLY_CLOSED},
        {body_reply("text/html", "<html>"), SKV_API_ERR_CT_IMAGE_REQUIRED},
        {text_reply("Status: OK\r\n"), SKV_API_ERR_CT_IMAGE_REQUIRED},
        {text_reply("Status: ERROR 33: No image available\r\n"), SKV_ERR_NO_IMAGE_AVAILABLE},
        {{.bytes = "HTTP/1.0 500 Broken\r\nContent-Type: image/x\r\n\r\n" + bytes}, 1500},
    };
    for (const auto &c : cases) {
        // The bodies have 300000 bytes; a failure message needs only the head.
        EXPECT_EQ(fetch(c.reply), c.result) << c.reply.bytes.substr(0, 200);
        EXPECT_EQ(s->err, c.result);
    }
    // The last reply was an error that carried a complete image. Its body must not reach the file,
    // and nothing of the earlier cases may be left in it either.
    EXPECT_EQ(read_file(file), "");
    scanner.on("/cgi/preview", body_reply("image/x", ""));
    EXPECT_EQ(skv_preview_to_file(s, file), SKV_API_ERR_TRANSFER_PREVIEW);
}

// The redirect itself has an image type and a body, so only the order of the steps keeps "wrong"
// out of the file: the new location is followed before anything is stored.
TEST_F(SkvImage, KeepsTheBodyOfARedirectOut) {
    scanner.on("/moved", body_reply("image/x", "%PDF right startxref 0 %%EOF"));
    EXPECT_EQ(
        fetch({.bytes = "HTTP/1.0 302 Found\r\nContent-Type: image/x\r\nLocation: /moved\r\n\r\nwrong"}), 0);
    EXPECT_EQ(read_file(file), "%PDF right startxref 0 %%EOF");
}

TEST_F(SkvImage, ReportsAFileThatCannotBeWritten) {
    EXPECT_EQ(skv_image_to_file(s, dir / "missing/page"), SKV_API_ERR_FILE_OPEN);
    EXPECT_EQ(skv_image_to_file(s, nullptr), SKV_API_ERR_NULL_POINTER);
    // Both failures are found before a request goes out, so no page is fetched that could not be
    // kept.
    EXPECT_TRUE(scanner.targets().empty());

    // Every write to /dev/full fails for lack of space. The long body is likely to fail during the
    // transfer, while a short one may sit in a buffer until the file is flushed or closed; both
    // have to be reported.
    scanner.on("/cgi/image", body_reply("image/x", std::string(100000, 'x')));
    EXPECT_EQ(skv_image_to_file(s, "/dev/full"), SKV_API_ERR_WRITE_FILE);
    scanner.on("/cgi/image", body_reply("image/x", "short"));
    EXPECT_EQ(skv_image_to_file(s, "/dev/full"), SKV_API_ERR_WRITE_FILE);
}

TEST_F(SkvImage, WarnsOfTruncatedImages) {
    const std::string source = dir / "source";
    write_tiff(source, {.height = 300});
    s->check_tiff_truncated = 1;
    // This is the height the scanner is taken to have announced. The file has only 300 lines, so
    // the call warns, and image_h then holds what was really stored.
    s->image_h = 3508;
    EXPECT_EQ(fetch(body_reply("image/tiff", read_file(source))), SKV_API_ERR_TIFF_TRUNCATED);
    EXPECT_EQ(s->err_typ, SKV_TYP_WARNING);
    EXPECT_EQ(s->status_typ, SKV_TYP_WARNING);
    EXPECT_EQ(s->image_h, 300);

    write_jpeg(source);
    // A JPEG states its height in 16 bits, at most 65535, so no file can reach 70000 lines.
    s->image_h = 70000;
    EXPECT_EQ(fetch(body_reply("image/jpeg", read_file(source))), SKV_API_ERR_JPEG_TRUNCATED);
}

// Whatever the depth, the turned file shows the same page as one that was stored in the usual order.
TEST_F(SkvImage, TurnsTopDownBmps) {
    for (const int bits : {1, 8, 24}) {
        const std::string source = dir / "source";
        write_bmp(source, {.bits = bits, .top_down = true});
        std::string bytes = read_file(source);
        EXPECT_EQ(fetch(body_reply("image/bmp", bytes)), 0);
        // The same page in the usual order overwrites the source and serves as the expected
        // result; the top-down version is already in bytes.
        write_bmp(source, {.bits = bits});
        EXPECT_TRUE(read_file(file) == read_file(source)) << bits;
        // Positive, although a top-down file holds its height as a negative number.
        EXPECT_EQ(s->image_h, 47);

        // A missing line would leave a hole that looks like part of the page.
        bytes.pop_back();
        EXPECT_EQ(fetch(body_reply("image/bmp", bytes)), SKV_API_ERR_TRANSFER_IMAGE);
        bytes.resize(60);
        EXPECT_EQ(fetch(body_reply("image/bmp", bytes)), SKV_API_ERR_TRANSFER_IMAGE);
    }
}

// The type of the value decides how many bytes are overwritten, hence the explicit uint32_t for
// literals. The caller must keep at plus that size inside the string. Bytes are copied in the
// machine's order, which fits BMP only on a little-endian one.
template <typename T>
void put(std::string &bytes, std::size_t at, T value) {
    std::memcpy(bytes.data() + at, &value, sizeof value);
}

// Makes the 14-byte file header and the 40-byte info header, with all fields zero that are not set
// here, among them the file size at 2 and the number of colours at 46. A negative height means
// that the top row comes first.
std::string bmp_head(std::int32_t width, std::int32_t height, std::uint16_t bits) {
    std::string head(54, '\0');
    head.replace(0, 2, "BM");
    put<std::uint32_t>(head, 10, 54);
    put<std::uint32_t>(head, 14, 40);
    put(head, 18, width);
    put(head, 22, height);
    put(head, 28, bits);
    return head;
}

TEST_F(SkvImage, AddsAGreyTableToABmpWithoutOne) {
    s->patch_bmp_file_size = 1;
    EXPECT_EQ(fetch(body_reply("image/bmp", bmp_head(8, -2, 1) + "top_low_")), 0);
    // Eight pixels of one bit fill one byte, padded to a row of four, so "top_" and "low_" are the
    // two rows and change places. Between head and pixels go two colours of four bytes, black and
    // white; the explicit length keeps their zero bytes.
    std::string expected = bmp_head(8, 2, 1) + std::string("\0\0\0\0\xff\xff\xff\0", 8) + "low_top_";
    // The file size is 54 + 8 + 8 = 70, and the pixels now start at 54 + 8 = 62.
    put<std::uint32_t>(expected, 2, 70);
    put<std::uint32_t>(expected, 10, 62);
    put<std::uint32_t>(expected, 46, 2);
    EXPECT_EQ(read_file(file), expected);
}

TEST_F(SkvImage, NeverTurnsSenselessBmps) {
    std::string colours = bmp_head(8, -2, 8), offset = bmp_head(8, -2, 8);
    // Four bytes for each of 0x40000001 colours make 0x100000004, which would shrink to a harmless
    // looking 4 in 32 bits.
    put<std::uint32_t>(colours, 46, 0x40000001);
    put<std::uint32_t>(offset, 10, 0xffffffff);
    // INT32_MIN has no positive counterpart in 32 bits, so turning its sign would overflow, as
    // would the row size of the widest image at 32 bits a pixel.
    for (std::string bytes : {bmp_head(8, -2, 7), bmp_head(0, -2, 8), bmp_head(INT32_MAX, INT32_MIN, 32),
                              bmp_head(-8, -2, 24), colours, offset, bmp_head(8, -2, 8).substr(0, 30)}) {
        // A head cut at 30 bytes stays cut; appended pixels would be read as its missing fields.
        bytes += bytes.size() < 54 ? "" : "pixels";
        EXPECT_EQ(fetch(body_reply("image/bmp", bytes)), SKV_API_ERR_TRANSFER_IMAGE);
        EXPECT_EQ(read_file(file), bytes);
    }
}

TEST_F(SkvImage, PatchesOnlyTheHeaderOfABmp) {
    s->patch_bmp_file_size = 1;
    // Four colours in the table of an 8-bit image: the pixels follow at once.
    std::string bytes = bmp_head(8, 1, 8) + std::string(16, 'c') + "12345678";
    // Four colours of four bytes put the pixels at 54 + 16 = 70, and the file ends at 78. Assuming
    // 256 colours would place them far behind the end.
    put<std::uint32_t>(bytes, 10, 70);
    put<std::uint32_t>(bytes, 46, 4);
    EXPECT_EQ(fetch(body_reply("image/bmp", bytes)), 0);
    put<std::uint32_t>(bytes, 2, 78);
    EXPECT_EQ(read_file(file), bytes);
}

TEST_F(SkvImage, AStopEndsATransfer) {
    scanner.on("/cgi/image",
               {.bytes = body_reply("image/x", std::string(100000, 'x')).bytes, .end = scripted_reply::hold});
    // When this returns, the stop is already taken back, so the transfer cannot rely on finding
    // the flag set afterwards. The held connection would otherwise leave it waiting for more.
    s->progress_func = [](tvk_skv_t &session) {
        skv_stop(&session);
        skv_set_stop(&session, 0); // the page stays cut off
    };
    EXPECT_EQ(skv_image_to_file(s, file), SKV_API_ERR_INTERUPTED);
}

TEST_F(SkvImage, HandsBlocksToAReceiver) {
    std::string received;
    const auto keep = [&](std::string_view block) {
        received += block;
        return 0;
    };
    scanner.on("/cgi/image", body_reply("image/x", std::string(100000, 'x')));
    EXPECT_EQ(skv_image_with_cb(s, keep), 0);
    EXPECT_EQ(received.size(), 100000U);
    EXPECT_EQ(s->image_size, 100000);
    // Any failure the receiver returns, here 19, reaches the caller as a write error and not as
    // its own number.
    EXPECT_EQ(skv_image_with_cb(s, [](std::string_view) { return 19; }), SKV_API_ERR_WRITE_FILE);
    scanner.on("/cgi/preview", text_reply("Status: ERROR 33 x\r\n"));
    EXPECT_EQ(skv_preview_with_cb(s, keep), SKV_ERR_NO_IMAGE_AVAILABLE);
    EXPECT_EQ(skv_preview_with_cb(s, nullptr), SKV_API_ERR_NULL_POINTER);
}

TEST(SkvSimulated, ScansAPage) {
    skv_srv srv({"-check", "true"});
    write_tiff(srv.folder() / "image.tif");
    write_jpeg(srv.folder() / "preview.jpg", {.width = 10});
    auto session = skv_new_req();
    tvk_skv_t *s = session.get();
    skv_set_host(s, srv.host());
    EXPECT_EQ(skv_info(s), 0);
    EXPECT_TRUE(s->info.optVirtualRescan);
    EXPECT_EQ(skv_open(s), 0);
    EXPECT_EQ(skv_reset(s, "settings"), 0); // answered with a page
    EXPECT_EQ(skv_scan(s), 0);
    EXPECT_EQ(skv_check_image(s), 0);

    temp_dir dir;
    EXPECT_EQ(skv_image_to_file(s, dir / "page"), 0);
    EXPECT_EQ(s->image_w, 61);
    EXPECT_TRUE(read_file(dir / "page") == read_file(srv.folder() / "image.tif"));
    EXPECT_EQ(skv_preview_to_file(s, dir / "small"), 0);
    EXPECT_EQ(s->preview_w, 10);
    // An unknown id makes the client try to open a new session, which the simulation refuses
    // because the first is still open. Id and flag are then set by hand to go on with that one.
    skv_set_id(s, "forgotten");
    EXPECT_EQ(skv_events(s), SKV_ERR_IN_USE); // another client's session, as far as the scanner knows
    skv_set_id(s, "1");
    s->open = 1;
    EXPECT_EQ(skv_close(s), 0);
    EXPECT_EQ(skv_move_doc(s, 1), 0);
    EXPECT_EQ(skv_shutdown(s), 0);
    EXPECT_EQ(srv.wait_for_end(), 0);
}

TEST(SkvSimulated, MayKeepItsOptions) {
    skv_srv srv({"-no_image_enhancement"});
    auto session = skv_new_req();
    skv_set_host(session.get(), srv.host());
    EXPECT_EQ(skv_srv_chopt_raw(session.get(), "pathJobTemp", "/tmp"), 0); // the reply is empty
}

TEST_F(SkvImage, StoresOnlyWhatIsAWholeImage) {
    // All writers use the same path, so each sample is read back before the next one replaces it.
    const auto sample = [&](auto write) {
        write(dir / "sample", sample_image{.width = 300, .height = 300});
        return read_file(dir / "sample");
    };
    const std::string jpeg = sample(write_jpeg), tiff = sample(write_tiff), png = sample(write_png);
    const std::string pnm = sample(write_pnm), bmp = sample(write_bmp);
    // Grey, 100 pixels square, with its directory before its data.
    std::string streamed_tiff("II*\0\x08\0\0\0\x06\0", 10);
    for (auto [tag, value] :
         {std::pair{256, 100}, {257, 100}, {258, 8}, {262, 1}, {273, 86}, {279, 10'000}}) {
        // Six 16-bit words make one 12-byte entry: tag, type 3 for a short, the count 1 in two
        // halves, the value and its padding.
        const std::uint16_t entry[] = {std::uint16_t(tag), 3, 1, 0, std::uint16_t(value), 0};
        streamed_tiff.append(reinterpret_cast<const char *>(entry), sizeof entry);
    }
    streamed_tiff += std::string(4, '\0') + std::string(10'000, 'x');
    const auto half = [](const std::string &bytes) { return bytes.substr(0, bytes.size() / 2); };
    const std::string head = "HTTP/1.0 200 OK\r\n", untyped = head + "\r\n",
                      typed = head + "Content-Type: image/x\r\n\r\n";
    const auto declared = [&](std::size_t length, const std::string &bytes) {
        return head + "Content-Type: image/x\r\nContent-Length: " + std::to_string(length) + "\r\n\r\n"
               + bytes;
    };
    const auto sized = [&](const std::string &bytes) { return declared(bytes.size(), bytes); };
    // A length of 0, of 4294967295 or a few bytes too many does not spoil an image that is
    // complete in itself, and a matching length does not save half of one. Without a content type
    // the body decides: an image is stored, while a status line is read as the scanner's answer,
    // such as 33.
    const struct {
        std::string reply;
        int result;
    } cases[] = {
        {typed + "hello", 1008},
        {head + "Content-Type: application/json\r\n\r\n{}", 1008},
        {typed + half(jpeg), 1008},
        {typed + half(tiff), 1008},
        {typed + half(png), 1008},
        {typed + half(pnm), 1008},
        {sized(jpeg), 0},
        {sized(half(jpeg)), 1008}, // the scanner itself has stored no more
        {sized(half(tiff)), 1008},
        {sized(half(streamed_tiff)), 1008},
        // Some declare a length before they know it.
        {declared(0, jpeg), 0},
        {declared(4'294'967'295, tiff), 0},
        {declared(png.size() + 7, png), 0},
        {declared(0, half(jpeg)), 1008},
        {declared(4'294'967'295, half(tiff)), 1008},
        {declared(tiff.size() + 7, tiff.substr(0, tiff.size() - 7)), 1008},
        {declared(pnm.size(), pnm.substr(0, pnm.size() - 1)), 1008},
        {declared(0, ""), 1008},
        {typed + bmp.substr(0, bmp.size() - 1), 1008},
        {typed + pnm, 0},
        {typed + bmp, 0},
        {typed + bmp_head(2, 1, 16) + "1122", 0},
        {typed + jpeg + "\r\n", 0},
        {typed + png, 0},
        {typed + "%PDF-1.4\nstartxref\n0\n%%EOF\n", 0},
        {typed + "%PDF-1.4\n1 0 obj", 1008},
        {typed + streamed_tiff, 0},
        {typed + half(streamed_tiff), 1008},
        {untyped + tiff, 0},
        {untyped + "Status: ERROR 33", 33},
        {untyped + "Status: OK\r\n", 1033},
        {untyped + "Stat", 1008},
    };
    for (const auto &c : cases)
        EXPECT_EQ(fetch({.bytes = c.reply}), c.result) << "case " << &c - cases;
    scanner.on("/cgi/preview", body_reply("image/jpeg", "hello"));
    EXPECT_EQ(skv_preview_to_file(s, file), 1007);
}

} // namespace
