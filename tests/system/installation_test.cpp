// What "cmake --install" lays out, in the hands of an ordinary account.
#include "test-gui/screen.h"
#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/skv_srv.h"

#include <filesystem>
#include <future>
#include <gmock/gmock.h>

using namespace ktl::test;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

std::vector<std::string> names_in(const std::string &folder) {
    std::vector<std::string> names;
    std::error_code missing;
    for (const fs::directory_entry &entry : fs::directory_iterator(folder, missing))
        names.push_back(entry.path().filename());
    return names;
}

class Installation : public testing::Test {
protected:
    void SetUp() override {
        const tool_result made =
            run_tool({KTL_CMAKE, "--install", KTL_ROOT_DIR, "--prefix", place / "first"});
        ASSERT_EQ(made.status, 0) << made.output;
        fs::rename(place / "first", root);
        fs::create_directory(home);
        ASSERT_EQ(run_tool({"/bin/chmod", "-R", "a+rX,a-w", place.path()}).status, 0);
        fs::permissions(home, fs::perms::all);
    }

    ~Installation() override {
        stop.set();
        if (program.valid())
            program.wait();
        run_tool({"/bin/chmod", "-R", "u+w", place.path()});
    }

    // With none of our variables. Root gives up its rights, and first hides the source and the build where
    // the machine allows that.
    std::vector<std::string> as_operator() const {
        std::vector<std::string> words;
        if (::geteuid() == 0) {
            if (run_tool({"/usr/bin/unshare", "--mount", "true"}).status == 0)
                words = {"unshare",
                         "--mount",
                         "sh",
                         "-c",
                         R"(mount -t tmpfs none "$0" && mount -t tmpfs none "$1" && shift && exec "$@")",
                         KTL_ROOT_DIR,
                         KTL_SOURCE_DIR};
            words.insert(words.end(), {"setpriv", "--reuid=65534", "--regid=65534", "--clear-groups"});
        }
        words.insert(words.end(), {"env", "-i", "--chdir=/", "PATH=/usr/bin:/bin", "HOME=" + home,
                                   "DISPLAY=" + std::string(std::getenv("DISPLAY"))});
        return words;
    }

    void start_ktl(const std::string &signals) {
        write_file(home + "/signals", signals);
        fs::permissions(home + "/signals", fs::perms::others_read, fs::perm_options::add);
        std::vector<std::string> words = as_operator();
        words.insert(words.end(), {root + "/bin/ktl", "-no-ask", "-signal-test-file", home + "/signals"});
        program = std::async(std::launch::async, [this, words] {
            return ktl::run_child(
                words, [](std::string_view bytes, auto) { std::cout << bytes; }, &stop);
        });
    }

    // False when the program ends first, or that never comes.
    bool await(const std::function<bool()> &done) {
        for (const auto end = std::chrono::steady_clock::now() + 120s; !done();)
            if (program.wait_for(100ms) == std::future_status::ready
                || std::chrono::steady_clock::now() > end)
                return false;
        return true;
    }

    // Keys then go to it.
    bool point_at(const char *title) {
        return await([&] {
            return ktl::run_child({"xdotool", "search", "--onlyvisible", "--name", title, "mousemove",
                                   "--window", "%1", "4", "4"})
                .ok();
        });
    }

    temp_dir place{"/tmp"}; // which every account can reach
    const std::string root = place / "moved here", home = place / "home", data = home + "/Skarvel 6.00";
    ktl::stop_flag stop;
    std::future<ktl::child_result> program;
};

TEST_F(Installation, HoldsTheProgramsAndTheManualButNothingOfTheTests) {
    EXPECT_THAT(names_in(root + "/bin"),
                testing::UnorderedElementsAre("capture-pad", "device-finder", "file-join", "finalize",
                                              "folpdf", "foltif", "ktl", "ktl-copy", "ktl-pdfimages",
                                              "ktl-test", "ktl-view", "lingo", "setup", "skv", "skv-srv",
                                              "xmp-stamp", "ktl-call.sh", "policy.xml"));
    EXPECT_THAT(names_in(root),
                testing::UnorderedElementsAre("bin", "job-templates", "lib", "scripte", "share"));
    EXPECT_TRUE(run_tool({"/usr/bin/pdftotext", root + "/share/ktl/Ketterly Manual.pdf", "-"}).says("umask"));
}

TEST_F(Installation, LeadsANewUserFromTheSetUpToAFinishedBook) {
    start_screen();
    skv_srv scanner;
    for (const char *name : {"image.jpg", "preview.jpg"})
        write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
    start_ktl(R"(signal-ktl-job-create-with-template template=book&debug=1
signal-script-settings-set fileformat:jpeg
signal-ktl-single-scan
signal-ktl-single-scan
signal-ktl-finalize
)");

    // The set-up is the only place where the program learns of the scanner.
    ASSERT_TRUE(point_at("Default Settings"));
    xdotool({"key", "ctrl+a", "type", scanner.host()});
    xdotool({"key", "Return"});

    ASSERT_TRUE(await([&] {
        return std::ranges::any_of(names_in(data + "/finalize"),
                                   [](const std::string &name) { return name.ends_with(".finalize-ready"); });
    }));
    const std::string book = data + "/images/book/book";
    EXPECT_EQ(read_file(book + "/book-0002.jpg"), read_file(scanner.folder() / "image.jpg"));
    EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", book + "/book-multi-page.pdf"}).output,
                testing::ContainsRegex("Pages: +2\n"));

    // Help opens the manual of this installation, and nothing that is stored would tie the account to it.
    const std::string own = home + "/.Skarvel 6.00";
    EXPECT_THAT(read_file(own + "/log/scan.log"), testing::HasSubstr(root + "/share/ktl"));
    EXPECT_THAT(read_file(own + "/cfg/ktl.cfg"), testing::Not(testing::HasSubstr(root)));
}

} // namespace
