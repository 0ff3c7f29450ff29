/*
 * Checks how an environment object keeps symbols, typed settings and the paths of outside
 * programs, and what of them reaches the disk. The fixture makes a new environment the global
 * KTL_ENV, so that calls with nullptr work on the test's own object, and points KTL_CFG_FILE into
 * a temporary home. A test then changes settings and closes and opens the file again to see what
 * was really stored. Messages meant for the user are gathered in a vector, where a test can expect
 * one or none. Two tests let threads work on the same flags or paths at once.
 */
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/modes.h"
#include "common/ui_port.h"
#include "test-support/temp_dir.h"

#include <cstdlib>
#include <filesystem>
#include <gtest/gtest.h>
#include <thread>

using ktl::test::file_exists;
using ktl::test::read_file;
using ktl::test::write_file;

class Env : public testing::Test {
protected:
    // The port is copied before the body replaces its handler. The new handler holds this, so it
    // must not stay in the global port longer than the fixture lives.
    Env() : old_port(ktl::ui_port) {
        KTL_ENV = env.get();
        ktl_env_set(nullptr, SYM_PATH, "KTL_CFG_FILE", cfg_file);
        ktl::ui_port.message = [this](cstr text, unsigned) { messages.push_back(text.str()); };
    }
    // The environment goes first, while a message from its end can still be put into the vector;
    // only then the old port comes back. If a test has given env away, the reset does nothing.
    ~Env() {
        env.reset();
        ktl::ui_port = old_port;
    }
    // Without closing, a later read could be answered from memory and would prove nothing about
    // the file.
    void reopen() {
        ktl_env_cfg_close(nullptr);
        ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    }

    // Stands first because cfg_file is built from it and members are initialized in the order of
    // their declaration. It is also destroyed last, so the folder outlives the environment.
    ktl::test::temp_home home;
    std::string cfg_file = home / "ktl.ktl-cfg";
    std::unique_ptr<ktl_env_t> env = std::make_unique<ktl_env_t>();
    std::vector<std::string> messages;
    ktl::ui_port_t old_port;
};

TEST_F(Env, WithoutAConfigurationReadingGivesTheDefault) {
    EXPECT_EQ(ktl_env_cfg_get_int(nullptr, "a", 5), 5);
    EXPECT_EQ(ktl_env_cfg_set(nullptr, "a", KTL_CFG_TYP_INT, 1), 1);
    // Giving the environment away also clears KTL_ENV. From here on calls with nullptr find no
    // environment: reading gives the default or an empty text, writing gives 1.
    ktl_env_free(std::move(env));
    EXPECT_EQ(KTL_ENV, nullptr);
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "a", "x"), "x");
    EXPECT_EQ(ktl_env_get(nullptr, "KTL_CFG_FILE"), "");
    EXPECT_EQ(ktl_write_env(nullptr), 1);
}

TEST_F(Env, SettingsOutliveTheProgram) {
    ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    ktl_env_cfg_set(nullptr, "LastJob", KTL_CFG_TYP_STRING, "j1");
    reopen();
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "LastJob", ""), "j1");
    // The path refers to HOME before HOME gets its value here, so the reference must be resolved
    // when the path is asked for: $(HOME)/capture becomes /h/capture. The resolved path is then
    // found in the settings too.
    ktl_env_set(nullptr, SYM_PATH, "DEFAULT_IMAGE_PATH", "$(HOME)/capture");
    ktl_env_set(nullptr, SYM_PATH, "HOME", "/h");
    EXPECT_EQ(ktl_env_get_global_capture_path(), "/h/capture");
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "KtlProperties.CapturePath", ""), "/h/capture");
    EXPECT_TRUE(messages.empty());
}

TEST_F(Env, ADamagedConfigurationIsSetAside) {
    write_file(cfg_file, "string LastJob \"j1\" torn ?");
    // An older .defect file is already there, to show that the newly damaged file takes its place.
    write_file(cfg_file + ".defect", "older");
    ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    EXPECT_EQ(messages, std::vector<std::string>{"ERROR Read ktl.cfg. Create new"});
    EXPECT_EQ(read_file(cfg_file + ".defect"), "string LastJob \"j1\" torn ?");
    ktl_env_cfg_set(nullptr, "LastJob", KTL_CFG_TYP_STRING, "j2");
    reopen();
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "LastJob", ""), "j2");
    // Still the one message from the first opening: the file written after the damage was read
    // back without complaint.
    EXPECT_EQ(messages.size(), 1u);
}

// Reading a folder fails as reading from a failing disk or server does: the file may be sound.
TEST_F(Env, AConfigurationThatCannotBeReadStays) {
    std::filesystem::create_directory(cfg_file);
    ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    EXPECT_EQ(messages, std::vector<std::string>{"ERROR Read ktl.cfg. Changes of settings are not saved"});
    EXPECT_EQ(ktl_env_cfg_get_str(nullptr, "LastJob", "none"), "none");
    // Neither closing nor opening again may replace the folder or set it aside, since a failed
    // read says nothing about the contents.
    reopen();
    EXPECT_TRUE(std::filesystem::is_directory(cfg_file));
    EXPECT_FALSE(file_exists(cfg_file + ".defect"));
}

TEST_F(Env, PropertiesAreReadAgainWithoutLoggingOut) {
    // The file covers three cases: pink is a known colour, "no colour" is none and so gives red,
    // and the colour for recording is not named at all and follows that for work.
    write_file(cfg_file, "KtlProperties { string BgWorkColor \"pink\" string BgErrorColor \"no colour\" "
                         "int ScrollbarGravity 3 int DisableScannerWarning148 1 }");
    ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    EXPECT_EQ(env->bg_color_work, *ktl::parse_color("pink"));
    EXPECT_EQ(env->bg_color_record, env->bg_color_work);
    EXPECT_EQ(env->bg_color_error, *ktl::parse_color("red"));
    EXPECT_EQ(env->ScrollbarGravity, 3);
    EXPECT_EQ(env->skv_customer_flags, 1u);
    EXPECT_EQ(modes_get_user(), "None");

    // Mode and user belong to the login and not to the file, so reading the properties again must
    // leave the 4, the previous 0 and "doe" as they are.
    modes_set_mode(4);
    modes_set_user("doe");
    EXPECT_EQ(ktl_env_read_properties(nullptr), 0);
    EXPECT_EQ(modes_get_mode(), 4u);
    EXPECT_EQ(modes_get_prev_mode(), 0u);
    EXPECT_EQ(modes_get_user(), "doe");
}

// Two environments in one process stand for two programs that share ktl.cfg. A write must add a
// program's own changes to the file and take over those of the other, instead of replacing the
// file with its own view.
TEST_F(Env, TwoProgramsStoreTheirSymbolsInOneFile) {
    ktl_env_t other;
    env->ktl_sym->file = other.ktl_sym->file = home / "ktl.cfg";
    for (ktl_env_t *program : {env.get(), &other})
        ktl_sym_volatile_set(program->ktl_sym.get(), SYM_PATH, "KTL_LOG_FILE", "built in");
    // The check sets a symbol only if it has no value yet: english is taken and gives 1, polish
    // comes too late and gives 0.
    EXPECT_EQ(ktl_env_check(nullptr, SYM_PATH, "LANGUAGE_FILE", "english"), 1);
    EXPECT_EQ(ktl_env_check(nullptr, SYM_PATH, "LANGUAGE_FILE", "polish"), 0);
    EXPECT_EQ(ktl_write_env(nullptr), 0);
    // Brings the second environment to the state of a program started from this file: the symbols
    // are read and noted as stored, so that only later changes count as its own.
    ktl_sym_append_read_file(*other.ktl_sym, other.ktl_sym->file);
    other.stored_symbols = other.ktl_sym->sym_file;

    ktl_env_set(&other, SYM_PATH, "LANGUAGE_FILE", "german");
    ktl_env_set(&other, SYM_PATH, "KTL_LOG_FILE", "own");
    EXPECT_EQ(ktl_write_env(&other), 0);
    // This environment still holds english, but has not changed it since its last write. So its
    // write stores USER_ICON and takes german from the file.
    ktl_env_set(nullptr, SYM_PATH, "USER_ICON", "old");
    EXPECT_EQ(ktl_write_env(nullptr), 0);
    EXPECT_EQ(ktl_env_get(nullptr, "LANGUAGE_FILE"), "german");
    EXPECT_EQ(ktl_write_env(&other), 0);
    EXPECT_EQ(ktl_env_get(&other, "USER_ICON"), "old");
    EXPECT_EQ(ktl_env_get(&other, "LANGUAGE_FILE"), "german");
    EXPECT_NE(read_file(home / "ktl.cfg").find("KTL_LOG_FILE = \"own\""), std::string::npos);
}

TEST_F(Env, GlobalSymbolsNameTheOutsidePrograms) {
    env->file_global_symbols = home / "global-symbols";
    std::filesystem::create_directory(home / "tessdata");
    write_file(home / "pdftk", "");
    write_file(env->file_global_symbols,
               "GlobalSymbols { string tesseract_exe \"tesseract\" string pdftk_exe \"" + home.path()
                   + "/pdftk\" string tesseract_tessdata \"" + home.path() + "/tessdata\" }");
    EXPECT_EQ(ktl_env_read_global_symbols(nullptr), 0);
    // The bare name "tesseract" has no folder, so /usr/bin is used.
    EXPECT_EQ(env->path_tesseract, "/usr/bin");
    EXPECT_EQ(env->option_tesseract & OPTION_PDFTK, OPTION_PDFTK);
    EXPECT_EQ(std::getenv("TESSDATA_PREFIX"), home / "tessdata");
    // Reading also completes the file: SkvSrvPort was not in it before.
    EXPECT_NE(read_file(env->file_global_symbols).find("int SkvSrvPort"), std::string::npos);

    // With the configured folder gone, the result depends on the machine: either the installed
    // data is used, or the variable is removed from the process. The file keeps the configured
    // path in both cases.
    std::filesystem::remove(home / "tessdata");
    EXPECT_EQ(ktl_env_read_global_symbols(nullptr), 0);
    if (file_exists("/usr/share/tesseract-ocr/5/tessdata")) {
        EXPECT_EQ(env->path_tesseract_tessdata, "/usr/share/tesseract-ocr/5/tessdata");
        EXPECT_EQ(std::getenv("TESSDATA_PREFIX"), env->path_tesseract_tessdata);
    } else {
        EXPECT_EQ(std::getenv("TESSDATA_PREFIX"), nullptr);
    }
    EXPECT_NE(read_file(env->file_global_symbols).find(home / "tessdata"), std::string::npos);

    // A torn file changes nothing: the call gives 1, the path from the last good reading stays
    // instead of "x", and the file is not written over.
    write_file(env->file_global_symbols, "GlobalSymbols { string pdftk_exe \"x\" torn ?");
    EXPECT_EQ(ktl_env_read_global_symbols(nullptr), 1);
    EXPECT_EQ(env->path_pdftk_exe, home / "pdftk");
    EXPECT_EQ(read_file(env->file_global_symbols), "GlobalSymbols { string pdftk_exe \"x\" torn ?");
}

TEST_F(Env, TheUsersViewGoesBeforeTheShippedOne) {
    env->path_view_custom = home / "own";
    env->path_view_system = home / "shipped";
    std::filesystem::create_directories(home / "own/wide");
    std::filesystem::create_directories(home / "shipped/small");
    // The option goes before the symbol, and the user's folder before the shipped one. "small"
    // exists only as shipped, so it wins over the symbol "wide". "gone" as an option exists
    // nowhere, so the symbol leads to own/wide. "gone" as a symbol has nothing after it and gives
    // the shipped path, though that folder is missing.
    const struct {
        const char *option, *symbol, *active;
    } cases[] = {
        {"", "", "shipped/default"},        {"", "wide", "own/wide"},     {"", "gone", "shipped/gone"},
        {"small", "wide", "shipped/small"}, {"gone", "wide", "own/wide"},
    };
    for (const auto &c : cases) {
        global_prop.path_user_view = c.option;
        ktl_env_set(nullptr, SYM_PATH, "USER_VIEW", c.symbol);
        ktl_env_create_path_view_active(nullptr);
        EXPECT_EQ(env->path_view_active, home / c.active);
    }
    // The property is shared by the whole process and would reach later tests. The active view
    // stays own/wide from the last case, and the box file goes there.
    global_prop.path_user_view.clear();
    std::filesystem::create_directory(home / "own/wide/scripte");
    write_file(home / "own/wide/scripte/box", "");
    EXPECT_EQ(ktl_env_check_view_file("scripte", "box"), home / "own/wide/scripte/box");
    EXPECT_EQ(ktl_env_check_view_file("scripte", "none"), std::nullopt);
    // An empty name would lead to the folder itself, which exists but is no file of the view.
    EXPECT_EQ(ktl_env_check_view_file("scripte", ""), std::nullopt);
}

// If setting and clearing were a plain read, change and write, one thread could write back an old
// word and so bring back or lose the bit of the other. The many rounds make such a meeting likely.
TEST(GlobalFlags, ThreadsClearOnlyTheirOwnBit) {
    auto toggle = [](std::uint32_t bit) {
        for (int i = 0; i < 100000; i++) {
            global_flags.flags |= bit;
            global_flags.flags &= ~bit;
        }
    };
    std::jthread scan(toggle, GLOBAL_SCAN_KTL);
    toggle(GLOBAL_HOTKEY);
    scan.join();
    EXPECT_EQ(global_flags.flags, 0u);
}

TEST_F(Env, TypedSettersTakeWhatCallersHave) {
    ktl_env_cfg_open(nullptr, "KTL_CFG_FILE");
    const char *nothing = nullptr;
    EXPECT_EQ(ktl_env_cfg_set_str(nullptr, "Text", nothing), 0);
    EXPECT_EQ(ktl_env_cfg_set_int(nullptr, "Offset", -3), 0);
    // As an int this value would be -1; the unsigned pair must keep all 32 bits through the file.
    EXPECT_EQ(ktl_env_cfg_set_uint(nullptr, "Mask", 0xffffffff), 0);
    reopen();
    EXPECT_EQ(ktl_env_cfg_get_int(nullptr, "Offset", 0), -3);
    EXPECT_EQ(ktl_env_cfg_get_uint(nullptr, "Mask", 0), 0xffffffff);
}

TEST_F(Env, WorkersSeeWholeValuesWhileTheSettingsAreReadAgain) {
    env->file_global_symbols = home / "global-symbols";
    // One path is short and the other over 200 characters long, so a text caught in the middle of
    // a change would equal neither.
    const std::string programs[] = {home / "a", home / std::string(200, 'b')};
    auto read_with = [&](const std::string &program) {
        write_file(program, "");
        write_file(env->file_global_symbols, "GlobalSymbols { string tesseract_exe \"" + program + "\" }");
        EXPECT_EQ(ktl_env_read_global_symbols(nullptr), 0);
    };
    // Must come before the worker starts, which expects the flag and a path from its first round
    // on.
    read_with(programs[0]);
    std::jthread worker([&](std::stop_token stop) {
        while (!stop.stop_requested()) {
            ASSERT_TRUE(env->option_tesseract & OPTION_TESSERACT);
            std::string seen = ktl_env_get_member(nullptr, &ktl_env_t::path_tesseract_exe);
            ASSERT_TRUE(seen == programs[0] || seen == programs[1]) << seen;
        }
    });
    // Round 1 begins with the long path, as the short one is already set. When the test ends, the
    // jthread asks its worker to stop and joins it before the names it uses are gone.
    for (int round = 1; round < 20; round++)
        read_with(programs[round % 2]);
}
