/*
 * Checks the files that describe one scanner each, and the packets that wake a machine over the
 * network. A scanner's file is named by its id inside a given folder, so the tests cover what is
 * written, what a damaged file gives and which ids are refused. The wake-up tests build a packet,
 * receive it on a local socket where the account may do so, and run the command with its words.
 */
#include "base/core/file_io.h"
#include "common/ktl_scanner_cfg.h"
#include "common/wake_on_lan.h"
#include "test-support/temp_dir.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

using ktl::test::read_file;
using ktl::test::temp_dir;
using ktl::test::write_file;

TEST(ScannerCfg, KeepsWhatIsWritten) {
    temp_dir dir;
    // A missing file gives an empty description; the empty id is how a caller can tell.
    EXPECT_EQ(ktl_scanner_cfg_read_file(dir.path(), "1234").scanner_id, "");
    ktl_scanner_cfg_t scanner{.name = "Hall", .scanner_id = "1234", .host = "10.0.0.7:81", .qs = 1};
    EXPECT_EQ(ktl_scanner_cfg_write_file(scanner, dir.path(), nullptr), 0);
    EXPECT_EQ(ktl_scanner_cfg_exist(dir.path(), "1234"), 1);
    ktl_scanner_cfg_t read = ktl_scanner_cfg_read_file(dir.path(), "1234");
    EXPECT_EQ(read.scanner_id, "1234");
    EXPECT_EQ(read.name, "Hall");
    EXPECT_EQ(read.host, "10.0.0.7:81");
    EXPECT_EQ(read.mac, "");
    EXPECT_EQ(read.qs, 1);

    write_file(dir / "5", "string host \"10.0.0.8\"");
    EXPECT_EQ(ktl_scanner_cfg_read_file(dir.path(), "5").host, "10.0.0.8");
    write_file(dir / "6", "string host \"10.0.0.8\" torn ?");
    // Nothing is taken from a torn file, not even the host that stands whole before the damage.
    // Writing to it is refused as well, so its contents stay as they are.
    EXPECT_EQ(ktl_scanner_cfg_read_file(dir.path(), "6").host, "");
    EXPECT_EQ(ktl_scanner_cfg_write_file(scanner, dir.path(), "6"), SCANNER_CFG_NOT_WRITTEN);
    EXPECT_EQ(read_file(dir / "6"), "string host \"10.0.0.8\" torn ?");
}

// A scanner reports its id itself.
TEST(ScannerCfg, AnIdNamesAFileInItsFolderOnly) {
    temp_dir dir;
    // Each id is empty, climbs out of the folder or holds a separator. Some of these paths do
    // exist, such as "..", so the id must be judged before the disk is asked.
    for (const char *id : {"", "..", "../x", "a\\b", "/etc/passwd"}) {
        ktl_scanner_cfg_t scanner{.scanner_id = id};
        EXPECT_EQ(ktl_scanner_cfg_write_file(scanner, dir.path(), nullptr), SCANNER_CFG_NO_ID) << id;
        EXPECT_EQ(ktl_scanner_cfg_exist(dir.path(), id), 0) << id;
        EXPECT_EQ(ktl_scanner_cfg_read_file(dir.path(), id).scanner_id, "") << id;
    }
    EXPECT_EQ(ktl_scanner_cfg_write_file({.scanner_id = "1"}, nullptr, nullptr), SCANNER_CFG_NO_DIR);
}

TEST(ScannerCfg, TheSimulatedScannerFollowsItsPort) {
    temp_dir dir;
    std::string id = "0000000001";
    // The second round meets the file that the first one damaged at its end. Unlike the damaged
    // file in the first test, this one is replaced, and the host goes from port 8080 to 8090.
    for (int port : {8080, 8090}) {
        EXPECT_EQ(ktl_scanner_cfg_create_virtual_rescan(dir.path(), port), 0);
        ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(dir.path(), id);
        EXPECT_EQ(scanner.host, "127.0.0.1:" + std::to_string(port));
        EXPECT_EQ(scanner.device_name, "Ketterly 32Bit 6.00 Beta 109");
        EXPECT_EQ(scanner.hidden, 1);
        write_file(dir / id, "cut \""); // as an older program may have left it
    }
}

TEST(WakeOnLan, SendsThePacketOfTheAddress) {
    magic_packet_t packet = createMagicPacket({0x00, 0xa0, 0xb1, 0xc2, 0xd3, 0xe4});
    // Six bytes of 0xff come first, then the address over and over. As six is also the length of
    // the address, i % 6 fits without an offset: byte 7 is 0xa0. The mask is needed because char
    // may be signed.
    for (std::size_t i = 0; i < packet.size(); i++)
        EXPECT_EQ(packet[i], i < 6 ? 0xff : "\x00\xa0\xb1\xc2\xd3\xe4"[i % 6] & 0xff) << i;

    // An address of the loopback network that no other test uses at this moment.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(9);
    // The process id fills the bits above the lowest two, which are always binary 10, so the last
    // byte is neither 0 nor 255. Process 1000 gives 0xfa2 and so 127.0.15.162.
    address.sin_addr.s_addr = htonl(0x7f000000u | unsigned(::getpid() & 0xfffff) << 2 | 2);
    std::string text = ::inet_ntoa(address.sin_addr);
    ktl::unique_fd fd(::socket(AF_INET, SOCK_DGRAM, 0));
    // The socket is bound before anything is sent, so the packet waits in its queue for recv.
    bool listens = ::bind(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0;
    for (const char *mac : {"00a0b1c2d3e4", "00:A0:B1:C2:D3:E4", "00:a0:b1:c2:d3:e4:"}) {
        // One usable address is enough for success; the unusable one before it is passed over.
        // Below, where it stands alone, nothing is sent.
        EXPECT_EQ(wake_on_lan(mac, {"no address", text}), WAKE_OK);
        magic_packet_t received{};
        if (listens) { // a port that not every account may use
            EXPECT_EQ(::recv(fd.get(), received.data(), received.size(), 0), ssize_t(received.size()));
            EXPECT_EQ(received, packet);
        }
    }
    EXPECT_EQ(wake_on_lan("00a0b1c2d3e4", {"no address"}), WAKE_NOT_SENT);
    // No digits, one byte too few, one too many, and letters that are no hex digits.
    for (const char *mac : {"", "00a0b1c2d3", "00a0b1c2d3e4f5", "00a0b1c2d3xx"})
        EXPECT_EQ(wake_on_lan(mac, {text}), WAKE_NO_MAC) << mac;
}

TEST(WakeOnLan, TheCommandSaysWhatItDoes) {
    // Puts the command's name before the words, as main expects it in argv, and gives the exit
    // code through result, since the captured text is the return value.
    auto run = [](std::vector<const char *> words, int &result) {
        words.insert(words.begin(), "wakeonlan");
        testing::internal::CaptureStdout();
        result = main_windows_wakeonlan(int(words.size()), words.data());
        return testing::internal::GetCapturedStdout();
    };
    int result = 0;
    EXPECT_EQ(run({"00a0b1c2d3e4", "127.0.0.1"}, result),
              "wakeonlan start\nPacket will be sent to 00:a0:b1:c2:d3:e4\n"
              "Broadcast address 127.0.0.1 will be used.\nWake up packet was sent.\n");
    EXPECT_EQ(result, 0);
    EXPECT_EQ(run({"00:a0:b1:c2:d3:e4"}, result),
              "wakeonlan start\nInvalid mac address was given. 1 >00:a0:b1:c2:d3:e4<\n");
    EXPECT_EQ(result, 1);
    run({}, result);
    EXPECT_EQ(result, 4);
}

TEST(ScannerCfg, ALeftOverLockIsNoScanner) {
    temp_dir dir;
    write_file(dir / "0000000001-lock", "");
    // The file exists, but the ending of its name marks a lock, so it must not turn up as a
    // scanner.
    EXPECT_EQ(ktl_scanner_cfg_read_file(dir.path(), "0000000001-lock").scanner_id, "");
}
