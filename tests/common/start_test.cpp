// Whole programs that start, one after the other and together.
#include "cfg/ktl_cfg.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <cstdlib>
#include <filesystem>
#include <future>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using ktl::test::file_exists;
using ktl::test::read_file;
using ktl::test::run_tool;
using ktl::test::write_file;

namespace {

// Compared byte for byte with the copy that a first start makes, and later joined to a list that
// has no admin.
constexpr const char *user_list =
    "UserList { int enable 1 group \"j.doe\" { int mode 2 } admin { int mode 1 } }\n";

// A new user on a machine with an installed program.
class workstation {
public:
    // Lays out what a first start copies from. KTL_ROOT and KTL_DATA lead the started programs
    // here, so a start touches neither a real installation nor the real home.
    workstation() {
        for (const char *folder : {"scripte", "templates/ktl-hotkey", "job-templates/book", "share"})
            fs::create_directories(root + "/" + folder);
        write_file(root + "/scripte/user-list", user_list);
        write_file(root + "/scripte/modes-list", "UserMode { Scanner { uint mask 3 } }\n");
        write_file(root + "/templates/ktl-hotkey/default.ktl-hotkeys", "shipped");
        write_file(root + "/job-templates/book/num-script", "shipped");
        write_file(home / ".ktl_options", ""); // or that in /tmp counts
        ::setenv("KTL_ROOT", root.c_str(), 1);
        ::setenv("KTL_DATA", home.path().c_str(), 1);
    }
    ~workstation() {
        ::unsetenv("KTL_ROOT");
        ::unsetenv("KTL_DATA");
    }

    // Returns the output, so a test can also demand silence. The program must end with status 0
    // even where it reports an error.
    std::string start(std::vector<std::string> words = {}) const {
        words.insert(words.begin(), "start-env");
        ktl::test::tool_result result = run_tool(words);
        EXPECT_EQ(result.status, 0) << result.output;
        return result.output;
    }

    ktl::test::temp_home home;
    std::string root = home / "program";
    // The places where the tests expect files, spelled out here and not asked from the program:
    // the user's data, the settings shared by all accounts, and the settings of this user.
    std::string data = home / "Skarvel 6.00";
    std::string shared = home / "SkarvelData/Trelvik/Skarvel/cfg";
    std::string user_cfg = home / "SkarvelData/.Skarvel 6.00/cfg";
};

// A program that has its settings open until it is killed.
class running_program {
public:
    running_program() {
        thread_ = std::jthread([&] {
            // Output may come in pieces, so it is gathered until it is the whole line. The program
            // must print nothing before it, as all of the output is compared.
            auto on_output = [&, said = std::string()](std::string_view bytes, ktl::child_stream) mutable {
                said += bytes;
                if (said == "holding\n")
                    holding_.set_value();
            };
            ktl::run_child({KTL_BIN_DIR "/start-env", "hold"}, on_output, &stop_);
        });
        // Returns only when the program has opened its settings; a test may count on them being in
        // use.
        holding_.get_future().wait();
    }
    ~running_program() { stop_.set(); }

private:
    // The thread uses the promise and the flag, so it is declared after them: members are
    // destroyed in reverse order, and the jthread is joined while both still exist.
    std::promise<void> holding_;
    ktl::stop_flag stop_;
    std::jthread thread_;
};

// The files in and below a folder that a write left behind.
std::vector<std::string> leftovers(const std::string &folder) {
    std::vector<std::string> names;
    for (const auto &entry : fs::recursive_directory_iterator(folder)) {
        std::string name = entry.path().filename().string();
        // A folder may have such a name for good reasons, so only files count here. Locks and
        // control files below count in either form.
        if (name.ends_with("tmp") && !entry.is_directory())
            names.push_back(name);
        if (name.ends_with("-lock") || name.ends_with("-ctrl"))
            names.push_back(name);
    }
    return names;
}

// Gives -1 for a missing file or id, so that a stored 0 can be told from no value. A damaged file
// fails the test and is shown with its contents.
int int_in(const std::string &file, cstr id) {
    auto cfg = ktl_cfg_open_read(file);
    EXPECT_TRUE(cfg && !cfg->error) << file << ": " << read_file(file);
    return cfg ? ktl_cfg_id_get_int(&cfg->item, id, -1) : -1;
}

} // namespace

TEST(Start, ProgramsThatStartTogetherLeaveEveryFileWhole) {
    // Each round takes a new home, because only at the first start do both programs make and copy
    // every file at the same time.
    for (int round = 0; round < 20; round++) {
        workstation w;
        std::jthread other([&] { w.start(); });
        w.start();
        // The files may be looked at only after both have ended; until then locks and unfinished
        // files are allowed.
        other.join();
        EXPECT_EQ(int_in(w.shared + "/global-symbols", "GlobalSymbols.SkvSrvPort"), 8080);
        EXPECT_EQ(int_in(w.shared + "/scanner/0000000001", "hidden"), 1);
        EXPECT_EQ(read_file(w.shared + "/user-list"), user_list);
        EXPECT_EQ(int_in(w.shared + "/modes-list", "UserMode.Scanner.mask"), 3);
        EXPECT_EQ(read_file(w.data + "/job-templates/book/num-script"), "shipped");
        std::string symbols = read_file(w.user_cfg + "/ktl.cfg");
        EXPECT_NE(symbols.find("LANGUAGE_FILE = \"english\"\n"), symbols.npos) << symbols;
        EXPECT_EQ(leftovers(w.home.path()), std::vector<std::string>());
    }
}

TEST(Start, WhatTheUserChangedStays) {
    workstation w;
    // Settings of an older version, taken over by the first start only.
    fs::create_directories(w.home / "Skarvel 5.10/cfg/scanner");
    // The older version left settings in two places, the user's own folder and the shared one.
    // Both are expected in the shared folder of the new version.
    write_file(w.home / "Skarvel 5.10/cfg/scanner/77", "string name \"old\"");
    fs::create_directories(w.home / "SkarvelData/Trelvik/Skarvel 5.10/cfg");
    write_file(w.home / "SkarvelData/Trelvik/Skarvel 5.10/cfg/modes-list", "int own 1");
    w.start();
    EXPECT_EQ(read_file(w.shared + "/scanner/77"), "string name \"old\"");
    EXPECT_EQ(int_in(w.shared + "/modes-list", "own"), 1);
    // Other accounts read it too.
    for (const std::string &file :
         {w.shared + "/scanner/77", w.shared + "/user-list", w.data + "/job-templates/book/num-script"})
        EXPECT_NE(fs::status(file).permissions() & fs::perms::group_read, fs::perms::none) << file;

    // The older folder still holds this scanner. If a later start took it over again, the user's
    // removal would be undone.
    fs::remove(w.shared + "/scanner/77");
    write_file(w.data + "/templates/ktl-hotkey/default.ktl-hotkeys", "own");
    write_file(w.data + "/job-templates/book/num-script", "own");
    // Differs from the shipped list in two ways: enable is 0 instead of 1, and admin is missing.
    // After the new release the 0 must stay and admin must have joined.
    write_file(w.shared + "/user-list", "UserList { int enable 0 }");
    write_file(w.shared + "/global-symbols", "GlobalSymbols { int SkvSrvPort 9090 }");
    w.start({"LANGUAGE_FILE=german", "DEFAULT_IMAGE_PATH=/scans", "LastJob:j1"});
    // Again, as with a new release: what is new in the list joins it.
    write_file(w.root + "/scripte/user-list", user_list);
    // The shipped list and the user's were written at almost the same moment. An hour ahead makes
    // the shipped one clearly newer.
    fs::last_write_time(w.root + "/scripte/user-list",
                        fs::file_time_type::clock::now() + std::chrono::hours(1));
    std::string output = w.start({"LANGUAGE_FILE", "DEFAULT_IMAGE_PATH", "KTL_PATH_LOG"});

    // The whole output is compared, so a message from the start would fail the test too.
    EXPECT_EQ(output, "LANGUAGE_FILE=german\nDEFAULT_IMAGE_PATH=/scans\nKTL_PATH_LOG=" + w.home.path()
                          + "/SkarvelData/.Skarvel 6.00/log\n");
    EXPECT_FALSE(file_exists(w.shared + "/scanner/77"));
    EXPECT_EQ(read_file(w.data + "/templates/ktl-hotkey/default.ktl-hotkeys"), "own");
    EXPECT_EQ(read_file(w.data + "/job-templates/book/num-script"), "own");
    EXPECT_EQ(int_in(w.shared + "/user-list", "UserList.enable"), 0);
    EXPECT_EQ(int_in(w.shared + "/user-list", "UserList.admin.mode"), 1);
    EXPECT_EQ(int_in(w.shared + "/global-symbols", "GlobalSymbols.SkvSrvPort"), 9090);
    // The simulated scanner must follow the port that was changed in global-symbols.
    EXPECT_NE(read_file(w.shared + "/scanner/0000000001").find("127.0.0.1:9090"), std::string::npos);
    EXPECT_NE(read_file(w.user_cfg + "/ktl.ktl-cfg").find("\"j1\""), std::string::npos);
}

TEST(Start, TheFinalizePathIsForTheGroupOfTheFolderAbove) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only root has two groups at hand";
    constexpr gid_t group = 100;
    workstation w;
    const std::string server = w.home / "server", books = server + "/books";
    // This start only stores the path, as its words are handled after the environment is read. The
    // folder is made by the next start, when the one above it exists and has its group.
    w.start({"KTL_PATH_FINALIZED_IMAGES=" + books});
    fs::create_directory(server);
    // The -1 leaves the owner as it is, so only the group differs from what root would give a new
    // folder.
    ASSERT_EQ(::chown(server.c_str(), uid_t(-1), group), 0);
    w.start();
    struct stat status {};
    ASSERT_EQ(::stat(books.c_str(), &status), 0);
    EXPECT_EQ(status.st_gid, group);
}

TEST(Start, ASecondProgramLeavesTheSettingsOfTheFirstAlone) {
    workstation w;
    w.start({"LastJob:j1"});
    std::string file = w.user_cfg + "/ktl.ktl-cfg", contents = read_file(file);
    {
        // The block ends the first program by killing it. Until then the second must say that the
        // settings are in use, leave the file as it was, and not mistake a locked file for a
        // damaged one.
        running_program first;
        std::string output = w.start({"LastJob:j2"});
        EXPECT_NE(output.find("Another program uses ktl.cfg"), output.npos) << output;
        EXPECT_EQ(read_file(file), contents);
        EXPECT_FALSE(file_exists(file + ".defect"));
    }
    // The lock of a program that was killed blocks nobody.
    EXPECT_EQ(w.start({"LastJob:j3"}), "");
    EXPECT_NE(read_file(file).find("\"j3\""), std::string::npos);
}

TEST(Start, OffersTheLogOfACrash) {
    workstation w;
    { running_program crashes; }
    // The killed program left its log behind. The dump lies beside it and is expected at the end
    // of the saved text.
    write_file(w.home / "SkarvelData/.Skarvel 6.00/log/scan.dump", "dump");
    w.start({"save"});
    EXPECT_TRUE(read_file(w.home / "saved.log").starts_with("Start logging"));
    EXPECT_TRUE(read_file(w.home / "saved.log").ends_with("\nSaved after crash\ndump"));
    fs::remove(w.home / "saved.log");
    // The start before this one ended in order, so there is nothing left to offer.
    w.start({"save"});
    EXPECT_FALSE(file_exists(w.home / "saved.log"));
}

TEST(Start, APortableInstallationCarriesItsDataAlong) {
    workstation w;
    ::unsetenv("KTL_ROOT");
    ::unsetenv("KTL_DATA");
    std::string place = w.home / "stick";
    fs::create_directories(place + "/Program/bin");
    // The program is copied because it finds its root from the place it lies in: the folder above
    // bin becomes EXE_DIR.
    fs::copy(KTL_BIN_DIR "/start-env", place + "/Program/bin/start-env");
    // An empty file is enough to mark the installation as portable.
    write_file(place + "/Program/ktl-to-go", "");
    auto start = [&](const std::string &at, std::vector<std::string> words) {
        words.insert(words.begin(), at + "/Program/bin/start-env");
        return run_tool(words).output;
    };
    // The last word sets a symbol and prints nothing when it could be stored, so only three lines
    // come out.
    EXPECT_EQ(start(place, {"EXE_DIR", "KTL_HOME", "KTL_PATH_CFG", "USER_ICON=own"}),
              "EXE_DIR=" + place + "/Program\nKTL_HOME=" + place + "/Skarvel\nKTL_PATH_CFG=" + place
                  + "/ProgramData/.Skarvel 6.00/cfg\n");
    std::string moved = w.home / "moved";
    fs::rename(place, moved);
    // After the move the home follows the new place, while USER_ICON is still read from the
    // settings that moved along.
    EXPECT_EQ(start(moved, {"KTL_HOME", "USER_ICON"}), "KTL_HOME=" + moved + "/Skarvel\nUSER_ICON=own\n");
}

TEST(Start, TellsOfAFolderThatCannotBeMade) {
    workstation w;
    // A file stands where the data folder has to be made. The program must end before it handles
    // its words, so KTL_HOME is never printed, and it must not remove the file.
    write_file(w.data, "in the way");
    std::string output = w.start({"KTL_HOME"});
    EXPECT_NE(output.find("ERROR:(1) can't create dir >" + w.data + "< exit\n"), output.npos) << output;
    EXPECT_EQ(output.find("KTL_HOME="), output.npos);
    EXPECT_EQ(read_file(w.data), "in the way");
}

TEST(Start, AHomeMayBeMovedAndHaveADollarInItsName) {
    workstation w;
    auto start_in = [&](const std::string &home, std::vector<std::string> words) {
        ::setenv("HOME", home.c_str(), 1);
        ::setenv("KTL_DATA", home.c_str(), 1);
        return w.start(std::move(words));
    };
    // References to symbols are written as $(NAME), so a dollar in a real path must not be taken
    // for the start of one.
    const std::string before = w.home / "before", after = w.home / "after$";
    fs::create_directory(before);
    // Setting a symbol makes this start write its symbols, so that there is something stored when
    // the folder is renamed.
    start_in(before, {"USER_VIEW=mine"});
    fs::rename(before, after);
    const std::string said = start_in(after, {"DEFAULT_IMAGE_PATH", "USER_VIEW"});
    EXPECT_NE(said.find("DEFAULT_IMAGE_PATH=" + after + "/Skarvel 6.00/capture\nUSER_VIEW=mine\n"), said.npos)
        << said;
    // A start that still used a stored path would have made the old folder again.
    EXPECT_FALSE(file_exists(before));
}

TEST(Start, AFolderThatWasStoredEmptyIsTheBuiltInOne) {
    workstation w;
    const std::string expected = "DEFAULT_IMAGE_PATH=" + w.data + "/capture\n";
    // Words are handled in order, so the same run already sees the built-in folder after storing
    // the empty text. The second start proves the same for the value read from the file.
    EXPECT_NE(w.start({"DEFAULT_IMAGE_PATH=", "DEFAULT_TEMPL_PATH=", "DEFAULT_IMAGE_PATH"}).find(expected),
              std::string::npos);
    EXPECT_NE(w.start({"DEFAULT_IMAGE_PATH"}).find(expected), std::string::npos);
}
