// An image of 100 MB through a connection of the loopback, against the system's own calls on the same
// sockets.
#include "base/net/tvk_inet.h"

#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <thread>

namespace {

// Serves the same number of bytes to every connection from a thread in this process and times how
// long a client takes to receive them, through the library or with plain recv. Each iteration
// makes a new connection, so connecting is part of the time. The end of the data is known by the
// sender closing the connection.
constexpr std::int64_t image_size = 100'000'000;

// Sends the image to each caller.
class image_source {
public:
    image_source() {
        // Listening starts before the thread and before anyone asks for the port. Port 0 lets the
        // system choose a free one, which port() then reads.
        tvk_inet_listen(server_, 0);
        thread_ = std::jthread([this] {
            const std::string block(1 << 20, 'x');
            while (tvk_inet_accept(server_, true) == INET_OK) {
                // 95 blocks of 1 MiB leave 385,280 bytes. substr cuts the last block to that
                // length, and the subtraction then makes left negative, which ends the loop.
                for (std::int64_t left = image_size; left > 0; left -= block.size())
                    tvk_inet_snd(server_, std::string_view(block).substr(0, left));
                tvk_inet_close_data(server_);
            }
        });
    }
    // Stopping makes the accept loop end. The thread is declared after the server, so it is
    // destroyed, and thereby joined, while the server still exists.
    ~image_source() { tvk_inet_stop(server_); }
    int port() const { return server_.listen_port; }

private:
    tvk_inet_t server_{nullptr, 0};
    std::jthread thread_;
};

void image_through_tvk_inet(benchmark::State &state) {
    image_source source;
    tvk_inet_t inet("127.0.0.1", source.port());
    for (auto _ : state) {
        tvk_inet_connect(inet);
        std::string_view data;
        while (tvk_inet_rec(inet, data) > 0)
            benchmark::DoNotOptimize(data);
        // The plain loop ends at an error as it does at the end of the data, so the bytes received
        // are compared with the whole size.
        if (inet.incnt != image_size)
            state.SkipWithError("cut");
    }
    state.SetBytesProcessed(image_size * state.iterations());
}
BENCHMARK(image_through_tvk_inet)->Unit(benchmark::kMillisecond)->UseRealTime();

void image_through_plain_recv(benchmark::State &state) {
    image_source source;
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<std::uint16_t>(source.port()));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    std::string buffer(64 * 1024, '\0');
    for (auto _ : state) {
        // Closed at the end of each iteration, so the next one starts with a new socket.
        ktl::unique_fd sock(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        if (::connect(sock.get(), reinterpret_cast<sockaddr *>(&address), sizeof address) != 0)
            state.SkipWithError("no connection");
        while (::recv(sock.get(), buffer.data(), buffer.size(), 0) > 0)
            benchmark::DoNotOptimize(buffer);
    }
    state.SetBytesProcessed(image_size * state.iterations());
}
BENCHMARK(image_through_plain_recv)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
