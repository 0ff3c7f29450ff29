/*
 * Tests the service as a separate process, from its command line and exit status to its console
 * lines and its behaviour towards difficult clients. Runs that end by themselves go through
 * run_service, which collects their output; the others use skv_srv, which keeps a service running
 * for the length of a test. Where a client has to be slow, silent or suddenly gone, connect_to
 * supplies a bare socket instead of a complete HTTP exchange.
 */
#include "base/process/child.h"
#include "test-support/skv_srv.h"

#include <algorithm>
#include <arpa/inet.h>
#include <csignal>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <random>
#include <sys/socket.h>

using ktl::test::http_exchange;
using ktl::test::skv_srv;

namespace {

constexpr const char *program = KTL_BIN_DIR "/skv-srv";

struct run {
    int status;
    std::string output, error;
};

// Meant for command lines that the service refuses, since it needs the exit status of the program.
// The arguments are a copy because the program's path is put in front of them. Output arrives in
// pieces and is appended to the stream it came from.
run run_service(std::vector<std::string> args) {
    run result;
    args.insert(args.begin(), program);
    result.status = ktl::run_child(args, [&](std::string_view bytes, ktl::child_stream from) {
                        (from == ktl::child_stream::output ? result.output : result.error) += bytes;
                    }).status;
    return result;
}

// A receive buffer of 0 keeps the system's default. A small one has to be set before connecting to
// take full effect on TCP, and makes the service wait soon when the client does not read. A failed
// connection is reported as a test failure, but the descriptor is returned all the same.
ktl::unique_fd connect_to(int port, int receive_buffer = 0) {
    ktl::unique_fd fd(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (receive_buffer)
        ::setsockopt(fd.get(), SOL_SOCKET, SO_RCVBUF, &receive_buffer, sizeof receive_buffer);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(std::uint16_t(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(::connect(fd.get(), reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
    return fd;
}

// The fixed seed gives the same bytes in each run, so a failure can be repeated. All byte values
// can occur, zero included.
std::string noise(std::size_t size) {
    std::mt19937 random(1);
    std::string bytes(size, '\0');
    std::ranges::generate(bytes, [&] { return char(random()); });
    return bytes;
}

TEST(SkvSrv, RefusesAMalformedCommandLine) {
    // The first entry has to name its type, because the type of the whole list is deduced from it.
    // The others are converted to it.
    for (std::vector<std::string> args : {std::vector<std::string>{"-nonsense"},
                                          {"-timeout", "soon"},
                                          {"-check=1"},
                                          {"--port"},
                                          {"-h"},
                                          {"--help"}}) {
        run result = run_service(args);
        // Asking for help counts as a refusal, too: status 2, with the description of the flags on
        // the error stream and nothing on the output.
        EXPECT_EQ(result.status, 2) << args[0];
        EXPECT_EQ(result.output, "");
        EXPECT_NE(result.error.find("Api major number."), result.error.npos);
    }
}

TEST(SkvSrv, RefusesAnAddressThatItCannotServe) {
    skv_srv other;
    // One address is already taken by the other service, one port is no number, one lacks the
    // colon, and one is above 65535, the highest port. The flags themselves are well-formed, hence
    // status 1 and not 2.
    for (const std::string &address :
         {other.host(), std::string(":80a"), std::string("8080"), std::string(":99999")}) {
        run result = run_service({"-port", address});
        EXPECT_EQ(result.status, 1) << address;
        EXPECT_NE(result.error.find(" ListenAndServe: "), result.error.npos) << result.error;
    }
}

TEST(SkvSrv, TellsItsConfiguration) {
    // Since "true" is no flag, -check behind it is not read any more and stays false below. The
    // timeout 0x10 is hexadecimal and is told as 16.
    skv_srv srv({"--timeout=0x10", "-image_enhancement", "true", "-check"}); // "true" ends the flags
    std::vector<std::string> lines = srv.lines();
    // Ends the test here if lines are missing, since the indexes below would reach past the end of
    // the vector.
    ASSERT_GT(lines.size(), 21u);
    EXPECT_EQ(lines[0], "Start SKV Virtual Rescan Software Device . V 0.6 2020-05-15");
    EXPECT_EQ(lines[2], "port                 = \"" + srv.host() + "\"");
    EXPECT_EQ(lines[4], "firmware             = 6.30");
    EXPECT_EQ(lines[9], "timeout              = 16");
    EXPECT_EQ(lines[10], "check                = false");
    EXPECT_EQ(lines[17], "image_enhancement    = true");
    EXPECT_EQ(lines[19], "OS                = linux");
    EXPECT_EQ(lines[20], "start server");
}

TEST(SkvSrv, EndsAsAsked) {
    skv_srv by_request;
    EXPECT_EQ(by_request.get("/cgi/shutdown?1").body, "Status: OK\r\n");
    EXPECT_EQ(by_request.wait_for_end(), 0);
    EXPECT_TRUE(by_request.wait_for_line("Shutdown now"));

    skv_srv by_console;
    // Ending from the console gives status 1, ending by request gives 0.
    by_console.type("help q");
    EXPECT_EQ(by_console.wait_for_end(), 1);
    EXPECT_TRUE(by_console.wait_for_line("s\t-\tPress start button"));

    skv_srv by_nothing;
    // The end of the console input is reported, but the service has to go on answering requests.
    by_nothing.close_console();
    EXPECT_TRUE(by_nothing.wait_for_line("ERROR: read char -> exit "));
    EXPECT_EQ(by_nothing.get("/cgi/scan?1").body, "Status: OK\r\n");
}

TEST(SkvSrv, SendsLargeImagesWithoutHoldingThem) {
    skv_srv srv;
    std::string image = noise(50'000'000);
    ktl::test::write_file(srv.folder() / "image.tif", image);
    // VmHWM is the highest resident memory so far, in kilobytes. It does not fall again, so a
    // short peak during the transfer is still seen afterwards. The 6 skips "VmHWM:", and stol
    // skips the blanks and stops before the unit.
    auto peak_kilobytes = [&] {
        std::string status = ktl::test::read_file("/proc/" + std::to_string(srv.pid()) + "/status");
        return std::stol(status.substr(status.find("VmHWM:") + 6));
    };
    long before = peak_kilobytes();
    // Compared within EXPECT_TRUE, because EXPECT_EQ would print both images on a failure.
    EXPECT_TRUE(srv.get("/cgi/image?1").body == image);
    // The image has about 48,800 kilobytes, so holding it whole would go far beyond this limit.
    EXPECT_LT(peak_kilobytes() - before, 10'000);

    // Both ends of a range are included, so this one has ten bytes.
    auto part = srv.get("/cgi/image?1", "Range: bytes=1000000-1000009\r\n");
    EXPECT_EQ(part.status, 206);
    EXPECT_EQ(part.body, image.substr(1'000'000, 10));
    EXPECT_EQ(part.header("Content-Range"), "bytes 1000000-1000009/50000000");
    EXPECT_EQ(srv.get("/cgi/image?1", "Range: bytes=-5\r\n").body, image.substr(image.size() - 5));
    // The last byte has the number 49999999, so this range begins just behind the end.
    EXPECT_EQ(srv.get("/cgi/image?1", "Range: bytes=50000000-\r\n").status, 416);
}

TEST(SkvSrv, SurvivesItsClients) {
    skv_srv srv;
    std::string image = noise(3'000'000);
    ktl::test::write_file(srv.folder() / "image.tif", image);

    // Keeps the 200 silent connections open until the end of the test, so that all later requests
    // are answered beside them.
    std::vector<ktl::unique_fd> idle;
    for (int i = 0; i < 200; i++)
        idle.push_back(connect_to(srv.port()));
    for (int i = 0; i < 20; i++) { // gone in the middle of the image, or before a scan is answered
        // With so small a buffer, 3 MB cannot be on their way completely, and the service is still
        // sending when the client goes.
        ktl::unique_fd client = connect_to(srv.port(), 4096);
        std::string request =
            i % 2 ? "GET /cgi/image?1 HTTP/1.0\r\n\r\n" : "GET /cgi/scan?1 HTTP/1.0\r\n\r\n";
        ASSERT_TRUE(ktl::write_all(client.get(), request));
        char byte;
        if (i % 2) {
            // The first byte proves that the answer has begun. The descriptor closes at the end of
            // this turn, with nearly all of the image unread.
            EXPECT_EQ(::read(client.get(), &byte, 1), 1);
        }
    }
    EXPECT_TRUE(srv.wait_for_line("/cgi/image: the client hung up"));
    EXPECT_TRUE(srv.get("/cgi/image?1").body == image);
    EXPECT_EQ(srv.get("/cgi/scan?1").body, "Status: OK\r\n");
}

TEST(SkvSrv, GoesOnWhenNobodyReadsItsLines) {
    skv_srv srv;
    ktl::test::write_file(srv.folder() / "image.tif", "something that is no image at all");
    {
        // Nobody reads the service's output until this object goes at the end of the block.
        auto stopped = srv.stop_reading();
        // Ten of these queries have 200,000 bytes, and a Linux pipe holds 65,536 by default. A
        // service that waited for its reader would stop answering here.
        std::string query = "/cgi/testquery?" + std::string(20'000, 'x');
        for (int i = 0; i < 10; i++) // more than the pipe holds
            EXPECT_EQ(srv.get(query).body, "Status: OK\r\n");
        for (int i = 0; i < 30; i++) // the image library has something to say, too
            EXPECT_EQ(srv.get("/cgi/check?1").status, 200);
    }
    // Told with the first line that is read again.
    auto told = [](const std::string &line) { return line.ends_with("lines dropped, nobody read them"); };
    // The loss is told together with a new line, so each turn makes another request before it
    // looks.
    do
        EXPECT_EQ(srv.get("/cgi/ws.cgi").status, 200);
    while (std::ranges::none_of(srv.lines(), told));
}

TEST(SkvSrv, SpeaksTheProtocolsDialectOfHttp) {
    skv_srv srv;
    // Uploads are two bytes longer than they declare.
    std::string upload = "POST /cgi/upload?reboot?short HTTP/1.0\r\nContent-Length: 300000\r\n\r\n"
                         + std::string(300'002, 'x');
    // The two additional bytes have to be read as well: closing a TCP connection with unread input
    // can reset it, and the client may lose the answer.
    EXPECT_EQ(http_exchange(srv.port(), upload).header("Content-Type"), "text/html");

    auto answer = srv.get("/cgi/skvopen");
    EXPECT_EQ(answer.header("Content-Length"), std::to_string(answer.body.size()));
    EXPECT_EQ(answer.header("Server"), "");
    EXPECT_EQ(answer.header("Transfer-Encoding"), "");

    // Later versions keep the connection.
    std::string two =
        "DELETE /cgi/ws.cgi HTTP/1.1\r\n\r\nGET /cgi/ws.cgi HTTP/1.1\r\nConnection: close\r\n\r\n";
    // Both requests are sent at once. The body seen here is all that follows the first header, so
    // it contains the second answer with its own header. Connection: close in the second request
    // ends the exchange.
    EXPECT_TRUE(http_exchange(srv.port(), two).body.ends_with("\r\n\r\nTransfer: OK\r\n"));
}

// Listening on every interface must not change how callers over IPv4 appear.
TEST(SkvSrv, ServesTheProtocolToOneAddressOnly) {
    skv_srv srv({}, "");
    EXPECT_EQ(srv.get("/cgi/scan?1").body, "Status: OK\r\n");

    auto ask_from = [&](const char *own_address, const char *target) {
        return http_exchange(srv.port(), "GET " + std::string(target) + " HTTP/1.0\r\n\r\n", own_address)
            .body;
    };
    constexpr const char *refused = "Status: ERROR 0: Invalid Host, only localhost allowed\r\n";
    EXPECT_EQ(ask_from("127.0.0.2", "/cgi/scan?1"), refused);
    EXPECT_EQ(ask_from("127.0.0.2", "/cgi/srv-chopt?sessionCheck"),
              "Status: OK\r\n"); // any program of this machine
}

TEST(SkvSrvConnections, IdleOnesAreClosedButNoSlowTransfer) {
    skv_srv srv({"-idle_timeout", "1"});
    const std::string image = noise(8'000'000);
    ktl::test::write_file(srv.folder() / "image.tif", image);
    srv.get("/cgi/skvopen");
    // Asks for 8 MB and reads nothing until the idle connections below have been closed.
    ktl::unique_fd slow = connect_to(srv.port(), 4096);
    ASSERT_TRUE(ktl::write_all(slow.get(), "GET /cgi/image?1 HTTP/1.0\r\n\r\n"));

    char byte;
    // Receiving 0 bytes means that the service closed the silent connection. Two of them in turn
    // keep the slow transfer standing for longer than the time limit.
    for (int turn = 0; turn < 2; turn++)
        EXPECT_EQ(::recv(connect_to(srv.port()).get(), &byte, 1, 0), 0);
    // Twice the size leaves room for the header. Since that is counted, too, a complete reply is
    // longer than the image, and one that was cut off would fail.
    std::string reply(2 * image.size(), '\0');
    EXPECT_GT(ktl::read_all(slow.get(), reply.data(), reply.size()), ssize_t(image.size()));
}

} // namespace
