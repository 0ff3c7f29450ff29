// What "cmake --install" lays out, in the hands of an ordinary account.
#include "test-gui/screen.h"
#include "test-images/images.h"
#include "test-support/run_tool.h"
#include "test-support/skv_srv.h"

#include <filesystem>
#include <future>
#include <gmock/gmock.h>
#include <map>
#include <regex>

using namespace ktl::test;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

namespace {

// A folder that does not exist gives an empty list and no exception, so it can be asked for before
// the program has made it. The names come in no fixed order.
std::vector<std::string> names_in(const std::string &folder) {
    std::vector<std::string> names;
    std::error_code missing;
    for (const fs::directory_entry &entry : fs::directory_iterator(folder, missing))
        names.push_back(entry.path().filename());
    return names;
}

constexpr int anna = 65533, bert = 65534; // two accounts of one group

// Installs the build for each test, moves it and takes away the right to write to it. The program
// then runs in the background as another account if the test is run by root, while the test
// watches its windows and files.
class Installation : public testing::Test {
protected:
    // Not in the constructor, because a failed ASSERT here keeps the test body from running.
    void SetUp() override {
        const tool_result made =
            run_tool({KTL_CMAKE, "--install", KTL_ROOT_DIR, "--prefix", place / "first"});
        ASSERT_EQ(made.status, 0) << made.output;
        // The move comes after the installation, so a path that was fixed while installing leads
        // nowhere. The new name has a blank in it, which tests the quoting as well.
        fs::rename(place / "first", root);
        fs::create_directory(home);
        // Nobody may write to the installation, and the capital X gives the right to execute only
        // to folders and to what has it already. The home folder is opened again afterwards; in
        // the other order it would be closed too.
        ASSERT_EQ(run_tool({"/bin/chmod", "-R", "a+rX,a-w", place.path()}).status, 0);
        fs::permissions(home, fs::perms::all);
    }

    // The program has to end before its folders go. The right to write comes back last, as place
    // can delete its content only after that.
    ~Installation() override {
        stop.set();
        if (program.valid())
            program.wait();
        run_tool({"/bin/chmod", "-R", "u+w", place.path()});
    }

    // With none of our variables. Root gives up its rights, and first hides the source and the build where
    // the machine allows that.
    std::vector<std::string> as_operator(const std::string &own_home, int account,
                                         const std::vector<std::string> &program) const {
        // Builds the command from the outside in: hide the folders, change the account, clear the
        // environment, then the program. Without root only the last two remain.
        std::vector<std::string> words;
        if (::geteuid() == 0) {
            // Tried out first, since a container may forbid it. The shell gets the build as $0 and
            // the source as $1; shift drops the latter and exec runs the rest. The empty file
            // systems lie over both folders for this program alone, and must be mounted while it
            // is still root.
            if (run_tool({"/usr/bin/unshare", "--mount", "true"}).status == 0)
                words = {"unshare",
                         "--mount",
                         "sh",
                         "-c",
                         R"(mount -t tmpfs none "$0" && mount -t tmpfs none "$1" && shift && exec "$@")",
                         KTL_ROOT_DIR,
                         KTL_SOURCE_DIR};
            words.insert(words.end(), {"setpriv", "--reuid=" + std::to_string(account), "--regid=65534",
                                       "--clear-groups"});
        }
        // DISPLAY is the one variable that is handed on, so start_screen has to come before this.
        // The working folder becomes "/", as the account may have no access to the present one.
        words.insert(words.end(), {"env", "-i", "--chdir=/", "PATH=/usr/bin:/bin", "HOME=" + own_home,
                                   "DISPLAY=" + std::string(std::getenv("DISPLAY"))});
        words.insert(words.end(), program.begin(), program.end());
        return words;
    }

    // An earlier run has to be at its end, or the assignment to program waits for it.
    void start_ktl(std::vector<std::string> command, const std::string &signals) {
        write_file(home + "/signals", signals);
        // The file belongs to the test's account, and the program reads it as another.
        fs::permissions(home + "/signals", fs::perms::others_read, fs::perm_options::add);
        command.insert(command.end(), {"-no-ask", "-signal-test-file", home + "/signals"});
        program = std::async(std::launch::async, [this, command] {
            return ktl::run_child(
                command, [](std::string_view bytes, auto) { std::cout << bytes; }, &stop);
        });
    }

    // False when the program ends first, or that never comes.
    bool await(const std::function<bool()> &done) {
        // Looks at the condition first and then waits up to 100 ms for the program, which serves
        // as the pause between two looks. It gives up after 120 seconds.
        for (const auto end = std::chrono::steady_clock::now() + 120s; !done();)
            if (program.wait_for(100ms) == std::future_status::ready
                || std::chrono::steady_clock::now() > end)
                return false;
        return true;
    }

    // Keys then go to it.
    bool point_at(const char *title) {
        // Asked again until a visible window has the title. "%1" is the first one found, and the
        // pointer goes just inside its corner.
        return await([&] {
            return ktl::run_child({"xdotool", "search", "--onlyvisible", "--name", title, "mousemove",
                                   "--window", "%1", "4", "4"})
                .ok();
        });
    }

    bool is_finalized() const {
        // False as well while the folder of the queue does not exist yet.
        return std::ranges::any_of(names_in(data + "/finalize"),
                                   [](const std::string &name) { return name.ends_with(".finalize-ready"); });
    }

    // The paths below are built from this one, so it has to be declared before them.
    temp_dir place{"/tmp"}; // which every account can reach
    const std::string root = place / "moved here", home = place / "home", data = home + "/Skarvel 6.00";
    const std::string book = data + "/images/book/book";
    ktl::stop_flag stop;
    std::future<ktl::child_result> program;
};

TEST_F(Installation, HoldsTheProgramsAndTheManualButNothingOfTheTests) {
    // The lists are exact: a program that is added to the installation, or a folder below, has to
    // be added here too.
    EXPECT_THAT(names_in(root + "/bin"),
                testing::UnorderedElementsAre("capture-pad", "device-finder", "file-join", "finalize",
                                              "folpdf", "foltif", "ktl", "ktl-copy", "ktl-pdfimages",
                                              "ktl-test", "ktl-view", "lingo", "setup", "skv", "skv-srv",
                                              "xmp-stamp", "ktl-call.sh", "policy.xml"));
    EXPECT_THAT(names_in(root), testing::UnorderedElementsAre("bin", "config", "job-templates", "lib",
                                                              "scripte", "share", "templates"));
    // The path is written at the installation and does not follow the move, so it still names the
    // first place.
    EXPECT_THAT(read_file(root + "/share/applications/ketterly.desktop"),
                testing::HasSubstr("Exec=\"" + (place / "first/bin/ktl") + "\"\n"));
    // The PDF files are turned into text and searched for a word, so an empty or damaged one does
    // not pass.
    EXPECT_TRUE(run_tool({"/usr/bin/pdftotext", root + "/share/ktl/Ketterly Manual.pdf", "-"}).says("umask"));
    EXPECT_TRUE(run_tool({"/usr/bin/pdftotext", root + "/share/ktl/doc/lingo.pdf", "-"}).says("Alt+M"));
}

TEST_F(Installation, LeadsANewUserFromTheSetUpToAFinishedBook) {
    start_screen();
    skv_srv scanner;
    for (const char *name : {"image.jpg", "preview.jpg"})
        write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
    // No signal selects a scanner here, since the set-up is to bring its address. There is no
    // signal-exit either: the program stays open while it finalizes, and the destructor ends it.
    start_ktl(as_operator(home, anna, {root + "/bin/ktl"}),
              R"(signal-ktl-job-create-with-template template=book&debug=1
signal-script-settings-set fileformat:jpeg
signal-ktl-single-scan
signal-ktl-single-scan
signal-ktl-finalize
)");

    // The set-up is the only place where the program learns of the scanner.
    ASSERT_TRUE(point_at("Default Settings"));
    // Selects what the field holds, so that the typed address replaces it.
    xdotool({"key", "ctrl+a", "type", scanner.host()});
    xdotool({"key", "Return"});

    ASSERT_TRUE(await([&] { return is_finalized(); }));
    // The second page has to arrive byte for byte as the scanner sent it.
    EXPECT_EQ(read_file(book + "/book-0002.jpg"), read_file(scanner.folder() / "image.jpg"));
    EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", book + "/book-multi-page.pdf"}).output,
                testing::ContainsRegex("Pages: +2\n"));

    // Help opens the manual of this installation, and nothing that is stored would tie the account to it.
    const std::string own = home + "/.Skarvel 6.00";
    EXPECT_THAT(read_file(own + "/log/scan.log"), testing::HasSubstr(root + "/share/ktl"));
    EXPECT_THAT(read_file(own + "/cfg/ktl.cfg"), testing::Not(testing::HasSubstr(root)));
}

TEST_F(Installation, TwoAccountsOfAGroupWorkOnOneBook) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root has two accounts at hand";
    start_screen();
    skv_srv scanner;
    for (const char *name : {"image.jpg", "preview.jpg"})
        write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
    // The script that the manual gives to accounts that share their data.
    const std::string manual = read_file(KTL_SOURCE_DIR "/docs/manual.md"), fence = "```launcher\n";
    const std::size_t begin = manual.find(fence) + fence.size();
    std::string script = manual.substr(begin, manual.find("```", begin) - begin);
    // The paths of the example give way to those of the test. Two of them get quotes for the
    // shell, as "Skarvel 6.00" and "moved here" contain blanks.
    for (const auto &[example, here] :
         std::map<std::string, std::string>{{"/srv/ketterly/home", "'" + data + "'"},
                                            {"/srv/ketterly/data", home},
                                            {"/opt/ketterly/bin/ktl", "'" + root + "/bin/ktl'"}})
        script = std::regex_replace(script, std::regex(example), here);
    write_file(home + "/launcher", script);
    fs::permissions(home + "/launcher", fs::perms::others_read, fs::perm_options::add);
    // Each account has a home of its own, such as home/65533, and runs the same launcher, which
    // leads both to the shared data.
    const auto sharing = [&](int account) {
        return as_operator(home + "/" + std::to_string(account), account, {"sh", home + "/launcher"});
    };
    // get() takes the result out of program, so this can be asked once for each start.
    const auto ends = [&] {
        return program.wait_for(120s) == std::future_status::ready && program.get().ok();
    };
    // This run ends by itself and replaces the set-up, which would wait for an operator. The
    // scanner is therefore named by a signal below.
    std::vector<std::string> in_place_of_set_up = sharing(anna);
    in_place_of_set_up.push_back("-print-err-msg");
    ASSERT_TRUE(ktl::run_child(in_place_of_set_up).ok());

    start_ktl(sharing(anna), "signal-ktl-scanner-select ScannerAddress=" + scanner.host() + R"(
signal-ktl-job-create-with-template template=book&debug=1
signal-script-settings-set fileformat:jpeg
signal-ktl-single-scan
signal-exit
)");
    ASSERT_TRUE(ends());
    // At this point there is one job, so the first name is the right one.
    const std::string job = data + "/jobs/" + names_in(data + "/jobs").at(0); // his own last one is another
    // The quotes keep the path together, which has a blank in it.
    start_ktl(sharing(bert), "signal-ktl-job-load \"" + job + "\"\nsignal-ktl-single-scan\nsignal-exit\n");
    ASSERT_TRUE(ends());
    // Back to the first account: the book now has a page from each, and its own last job is the
    // shared one.
    start_ktl(sharing(anna), "signal-ktl-job-load-last\nsignal-ktl-finalize\n");
    ASSERT_TRUE(await([&] { return is_finalized(); }));

    EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", book + "/book-multi-page.pdf"}).output,
                testing::ContainsRegex("Pages: +2\n"));
    // Files and folders alike need the group's right to write, or one account could not change
    // what the other has made.
    for (const fs::directory_entry &file : fs::recursive_directory_iterator(data + "/images"))
        EXPECT_NE(file.status().permissions() & fs::perms::group_write, fs::perms::none) << file;
}

} // namespace
