// An image of 100 MB from the loopback into a file, by the scanner's client and by curl.
#include "base/net/tvk_inet.h"
#include "base/process/child.h"
#include "skv-client/session/skv.h"
#include "test-support/temp_dir.h"

#include <benchmark/benchmark.h>
#include <sys/resource.h>
#include <thread>

namespace {

constexpr std::int64_t image_size = 100'000'000;

class scanner {
public:
    scanner() {
        // Port 0 lets the system choose a free one, which host() reads afterwards. Listening
        // starts before the thread, so a client can connect as soon as the object exists.
        tvk_inet_listen(server_, 0);
        thread_ = std::jthread([this] {
            const std::string block = "%PDF" + std::string(1 << 20, 'x');
            while (tvk_inet_accept(server_, true) == INET_OK) {
                // Reads the request up to its blank line, or until no line comes. The content of
                // the request is not looked at.
                while (const auto line = tvk_inet_rec_line(server_))
                    if (line->empty())
                        break;
                // No length is announced, so the closing of the connection marks the end of the
                // image.
                tvk_inet_snd(server_, "HTTP/1.0 200 OK\r\nContent-Type: image/x\r\n\r\n");
                // A block has 1,048,580 bytes: 95 go out whole, and the 96th is cut to the
                // remaining 384,900. Then `left` falls below zero and the loop ends.
                for (std::int64_t left = image_size; left > 0; left -= block.size())
                    tvk_inet_snd(server_, std::string_view(block).substr(0, left));
                tvk_inet_close_data(server_);
            }
        });
    }
    // Stopping the server ends the accept loop. The thread is declared after the server, so it is
    // joined while the server still exists.
    ~scanner() { tvk_inet_stop(server_); }
    std::string host() const { return "127.0.0.1:" + std::to_string(server_.listen_port); }

private:
    tvk_inet_t server_{nullptr, 0};
    std::jthread thread_;
};

void image_by_client(benchmark::State &state) {
    scanner source;
    ktl::test::temp_dir dir;
    auto s = skv_new_req();
    skv_set_host(s.get(), source.host());
    skv_set_id(s.get(), "1");
    for (auto _ : state)
        if (skv_image_to_file(s.get(), dir / "page") != 0 || s->image_size != image_size)
            state.SkipWithError("cut");
    state.SetBytesProcessed(image_size * state.iterations());
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    // Linux gives the peak in kilobytes. It covers the whole process since its start, the serving
    // thread included.
    state.counters["peak_MB"] = static_cast<double>(usage.ru_maxrss) / 1024;
}
BENCHMARK(image_by_client)->Unit(benchmark::kMillisecond)->UseRealTime();

void image_by_curl(benchmark::State &state) {
    scanner source;
    ktl::test::temp_dir dir;
    for (auto _ : state)
        if (!ktl::run_child({"curl", "-s", "-o", dir / "page", "http://" + source.host() + "/cgi/image"}, {})
                 .ok())
            state.SkipWithError("curl failed");
    state.SetBytesProcessed(image_size * state.iterations());
}
BENCHMARK(image_by_curl)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace

BENCHMARK_MAIN();
