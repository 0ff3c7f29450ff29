#include "base/core/file_io.h"
#include "cfg/ktl_cfg.h"
#include "test-support/killed_writer.h"
#include "test-support/temp_dir.h"

#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>

using ktl::test::read_file;
using ktl::test::write_file;

class KtlCfg : public testing::Test {
protected:
    std::shared_ptr<ktl_cfg_t> load(const std::string &text) {
        write_file(path, text);
        cfg = ktl_cfg_open(path, 0);
        root = &cfg->item;
        EXPECT_EQ(cfg->error, 0) << text;
        return cfg;
    }
    // What a write makes of the tree, without the two lines at the top.
    std::string written() {
        EXPECT_EQ(ktl_cfg_write(cfg.get()), 0);
        std::string text = read_file(path);
        return text.substr(text.find('\n', text.find("version")) + 1);
    }

    ktl::test::temp_dir dir;
    std::string path = dir / "main.ktl-cfg";
    std::shared_ptr<ktl_cfg_t> cfg;
    ktl_cfg_handle_t root = nullptr;
};

TEST_F(KtlCfg, DefaultsThatWereReadBecomePartOfTheFile) {
    cfg = ktl_cfg_new(path, 255);
    root = &cfg->item;
    EXPECT_FALSE(ktl_cfg_changed(*cfg));
    EXPECT_EQ(ktl_cfg_id_get_int(root, "Width", 800), 800);
    EXPECT_EQ(ktl_cfg_id_get_str(root, "Window.Title", "Main"), "Main");
    ktl_cfg_value_t scale;
    EXPECT_EQ(ktl_cfg_id_get(root, "Window.Scale", KTL_CFG_TYP_DOUBLE, scale, 1.5), KTL_CFG_OK);
    EXPECT_EQ(scale, ktl_cfg_value_t(1.5));
    EXPECT_EQ(ktl_cfg_id_get_enabled(root, "Window.Open", 1), 1);
    EXPECT_EQ(ktl_cfg_id_get_str(root, "None", nullptr), "");
    EXPECT_TRUE(ktl_cfg_changed(*cfg));
    cfg->version = 3;
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
    EXPECT_EQ(read_file(path), "/* do not edit */\n"
                               "version=3\n"
                               "int Width 800\n"
                               "group  \"Window\" {\n"
                               "  string Title   \"Main\"\n"
                               "  double Scale 1.500000\n"
                               "  void Open\n"
                               "}\n"
                               "string None  \"\"\n");
    EXPECT_EQ(cfg->groups, 1);
    EXPECT_EQ(cfg->elements, 6);
    EXPECT_FALSE(ktl_cfg_changed(*cfg));
}

TEST_F(KtlCfg, IntegersOfAllWidthsReadAsEachOther) {
    load("int a -5 uint b 4294967291 int64 c -5000000000 uint64 d 18446744073709551615 string s \"7\"");
    EXPECT_EQ(ktl_cfg_id_get_uint(root, "a", 0), 4294967291u);
    EXPECT_EQ(ktl_cfg_id_get_int64(root, "a", 0), -5);
    EXPECT_EQ(ktl_cfg_id_get_int(root, "b", 0), -5);
    EXPECT_EQ(ktl_cfg_id_get_int64(root, "b", 0), 4294967291);
    EXPECT_EQ(ktl_cfg_id_get_int64(root, "c", 0), -5000000000);
    EXPECT_EQ(ktl_cfg_id_get_uint64(root, "d", 0), UINT64_MAX);
    EXPECT_EQ(ktl_cfg_id_get_int(root, "s", 3), 3);

    EXPECT_EQ(ktl_cfg_id_set_uint(root, "a", 4000000000), 0);
    EXPECT_EQ(ktl_cfg_id_set_int(root, "c", 1), KTL_CFG_ERR_TYP);
    EXPECT_EQ(ktl_cfg_id_set_int64(root, "d", 1), KTL_CFG_ERR_TYP);
    EXPECT_EQ(ktl_cfg_id_set(root, "b", KTL_CFG_TYP_UINT, "text"), KTL_CFG_ERR_TYP);
    EXPECT_EQ(written(), "uint a 4000000000\n"
                         "uint b 4294967291\n"
                         "int64 c -5000000000\n"
                         "uint64 d 18446744073709551615\n"
                         "string s   \"7\"\n");
}

// The lack of a value must not hide that it would have the wrong type.
TEST_F(KtlCfg, ChecksTheTypeOfItemsWithoutValueToo) {
    load("string Port \"\" group Empty { }");
    ktl_cfg_value_t value;
    EXPECT_EQ(ktl_cfg_id_get(root, "Port", KTL_CFG_TYP_INT, value, 8080), KTL_CFG_ERR_TYP);
    EXPECT_EQ(value, ktl_cfg_value_t(8080));
    EXPECT_EQ(ktl_cfg_id_get(root, "Empty", KTL_CFG_TYP_STRING, value, "x"), KTL_CFG_ERR_TYP);
    EXPECT_EQ(value, ktl_cfg_value_t("x"));
    EXPECT_EQ(ktl_cfg_id_get(root, "Port", KTL_CFG_TYP_STRING, value, "x"), 0);
    EXPECT_EQ(ktl_cfg_id_get(root, "Port", KTL_CFG_TYP_STRING, value, {}), KTL_CFG_ERR_NO_VALUE);
}

TEST_F(KtlCfg, TranslatableItemsReadAsTheirText) {
    load("lingo Title lingo_get(\"note\",\"grp\",\"Scan\") int n 1");
    EXPECT_EQ(ktl_cfg_id_get_str(root, "Title", "none"), "Scan");
    EXPECT_EQ(ktl_cfg_id_get_lingo(root, "Title"), (ktl_cfg_lingo_t{"note", "grp", "Scan"}));
    EXPECT_EQ(ktl_cfg_id_get_lingo(root, "n"), std::nullopt);
    EXPECT_EQ(ktl_cfg_id_set_str(root, "Title", "x"), KTL_CFG_ERR_TYP);
    EXPECT_EQ(ktl_cfg_id_set_lingo(root, "n", nullptr, "grp", "New"), 0);
    EXPECT_EQ(ktl_cfg_id_get_str(root, "n", "none"), "New");
}

TEST_F(KtlCfg, IdsLeadThroughGroupsOnly) {
    load("int A 1 void V");
    EXPECT_EQ(ktl_cfg_id_set_int(root, "A.b", 1), KTL_CFG_ERR_NO_HANDLE);
    EXPECT_EQ(ktl_cfg_id_set_int(root->items[0].get(), "b", 1), KTL_CFG_ERR_NO_GROUP);
    EXPECT_EQ(ktl_cfg_id_set_int(root, "", 1), KTL_CFG_ERR_NO_HANDLE);
    EXPECT_EQ(ktl_cfg_search_item(root, "V.b"), nullptr);
    EXPECT_EQ(ktl_cfg_id_set_int(root, "V.b", 1), 0);
    EXPECT_EQ(ktl_cfg_add_group(root, "V.b"), nullptr);
    EXPECT_EQ(written(), "int A 1\ngroup  \"V\" {\n  int b 1\n}\n");

    std::string name(200, 'n');
    ktl_cfg_handle_t item = ktl_cfg_get_handle(root, name);
    EXPECT_EQ(item->id, name.substr(0, 128));
    EXPECT_EQ(ktl_cfg_search_item(root, name.substr(0, 150)), item);
}

TEST_F(KtlCfg, ADeletedItemGivesItsNameFree) {
    load("group Users { group X { int Rights 7 } } int n 5");
    EXPECT_EQ(ktl_cfg_delete_item_by_id(root, "Users.X"), 0);
    EXPECT_EQ(ktl_cfg_delete_item_by_id(root, "Users.Y"), KTL_CFG_ERR_NO_HANDLE);
    EXPECT_EQ(ktl_cfg_delete_item_by_id(root, "n"), 0);
    EXPECT_EQ(ktl_cfg_id_get_int(root, "Users.X.Rights", 0), 7);
    EXPECT_EQ(ktl_cfg_id_get_int(root, "Users.X.Mode", 3), 3); // a default must not bring it back
    EXPECT_EQ(ktl_cfg_group_count(root, "Users"), 0);

    ktl_cfg_handle_t again = ktl_cfg_add_group(root, "Users.X");
    ASSERT_TRUE(again);
    EXPECT_EQ(ktl_cfg_get_add_group(root, "Users.X"), again);
    EXPECT_EQ(ktl_cfg_id_set_int(root, "Users.X.Rights", 1), 0);
    EXPECT_EQ(ktl_cfg_id_set_int(root, "n", 6), 0);
    EXPECT_EQ(ktl_cfg_id_get_int(root, "Users.X.Rights", 0), 1);
    // The blanks of the deleted group stand before the new one.
    EXPECT_EQ(written(), "group  \"Users\" {\n"
                         "    group  \"X\" {\n"
                         "    int Rights 1\n"
                         "  }\n"
                         "}\n"
                         "int n 6\n");
}

TEST_F(KtlCfg, FindsChildrenByTheirWholeName) {
    load("group Users { \"j.doe\" { } j { doe { } } }");
    ktl_cfg_handle_t users = ktl_cfg_search_item(root, "Users");
    EXPECT_EQ(ktl_cfg_search_child(users, "j.doe"), users->items[0].get());
    EXPECT_EQ(ktl_cfg_add_child(users, "j.doe", KTL_CFG_TYP_GROUP), nullptr);
    users->items[0]->deleted = 1;
    EXPECT_EQ(ktl_cfg_search_child(users, "j.doe"), nullptr);
    EXPECT_TRUE(ktl_cfg_add_child(users, "j.doe", KTL_CFG_TYP_GROUP));
}

TEST_F(KtlCfg, WalksVisitWhatIsNotDeleted) {
    load("int a 1 group G { int b 2 group H { int c 3 } } int d 4 group D { int e 5 }");
    ktl_cfg_delete_item_by_id(root, "D");
    std::string names;
    auto collect = [&](ktl_cfg_handle_t item) { names += item->id; };
    EXPECT_EQ(ktl_cfg_foreach(root, nullptr, collect), 0);
    EXPECT_EQ(std::exchange(names, ""), "aGbHcd");
    EXPECT_EQ(ktl_cfg_foreach(root, "G", collect), 0);
    EXPECT_EQ(std::exchange(names, ""), "bHc");
    EXPECT_EQ(ktl_cfg_var_foreach(root, nullptr, collect), 0);
    EXPECT_EQ(std::exchange(names, ""), "ad");
    EXPECT_EQ(ktl_cfg_group_foreach(root, "G", collect), 0);
    EXPECT_EQ(std::exchange(names, ""), "H");
    EXPECT_EQ(ktl_cfg_var_foreach(root, "a", collect), KTL_CFG_ERR_NO_GROUP);
    EXPECT_EQ(ktl_cfg_var_foreach(root, "x", collect), KTL_CFG_ERR_GROUP_MISSING);
}

TEST_F(KtlCfg, ScramblesSecretsAndKeepsTheFilePrivate) {
    load("string Password \"geheim\"");
    namespace fs = std::filesystem;
    EXPECT_NE(fs::status(path).permissions() & fs::perms::group_read, fs::perms::none);
    EXPECT_EQ(ktl_cfg_id_get_crypt(root, "Password", ""), "geheim");
    EXPECT_EQ(ktl_cfg_id_set_crypt(root, "Sign.Password", "s3cret \"\xc3\xa4\""), 0);
    std::string text = written();
    EXPECT_EQ(text.rfind("crypt Password   \"", 0), 0u);
    EXPECT_EQ(text.find("geheim"), text.npos);
    EXPECT_EQ(text.find("s3cret"), text.npos);
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    cfg = ktl_cfg_open(path, 0);
    EXPECT_EQ(ktl_cfg_id_get_crypt(&cfg->item, "Password", ""), "geheim");
    EXPECT_EQ(ktl_cfg_id_get_crypt(&cfg->item, "Sign.Password", ""), "s3cret \"\xc3\xa4\"");
    EXPECT_EQ(ktl_cfg_id_get_str(&cfg->item, "Password", "none"), "none");
}

TEST_F(KtlCfg, NeverOverwritesWhatItCouldNotRead) {
    std::string torn = "int a 1 int b ?";
    write_file(path, torn);
    cfg = ktl_cfg_new(path, 255);
    EXPECT_EQ(cfg->error, CFG_ERR_READ);
    EXPECT_EQ(ktl_cfg_id_get_int(&cfg->item, "a", 0), 1);
    EXPECT_NE(ktl_cfg_write(cfg.get()), 0);
    EXPECT_EQ(read_file(path), torn);

    cfg = nullptr;
    write_file(path, "int a 1");
    cfg = ktl_cfg_new(path, 255);
    auto second = ktl_cfg_new(path, 255);
    EXPECT_EQ(second->error, CFG_ERR_LOCKED);
    EXPECT_NE(ktl_cfg_write(second.get()), 0);
    EXPECT_EQ(read_file(path), "int a 1");

    auto reader = ktl_cfg_open_read(path);
    EXPECT_EQ(ktl_cfg_id_get_int(&reader->item, "a", 0), 1);
    EXPECT_NE(ktl_cfg_write(reader.get()), 0);
    EXPECT_EQ(ktl_cfg_write(cfg.get()), 0);

    EXPECT_EQ(ktl_cfg_open(dir / "missing", 0), nullptr);
    EXPECT_EQ(ktl_cfg_open_read(dir / "missing"), nullptr);
    EXPECT_EQ(ktl_cfg_new(nullptr, 0), nullptr);
    cfg = ktl_cfg_new(dir / "no/folder", 255);
    EXPECT_EQ(cfg->error, 0);
    EXPECT_NE(ktl_cfg_write(cfg.get()), 0);
}

TEST_F(KtlCfg, WritesAgainAfterAFailure) {
    namespace fs = std::filesystem;
    fs::create_directory(dir / "home");
    cfg = ktl_cfg_new(dir / "home/main", 0);
    fs::rename(dir / "home", dir / "away");
    EXPECT_NE(ktl_cfg_write(cfg.get()), 0);
    fs::rename(dir / "away", dir / "home");
    EXPECT_EQ(ktl_cfg_write(cfg.get()), 0);
}

TEST_F(KtlCfg, KeepsTheRicherOfTwoItemsOfOneName) {
    write_file(path, "int a 1 int a 2 string s \"long\" string s \"no\" string t \"same\" string t \"size\""
                     " string e \"\" string e \"x\" group G { int b 1 int b 2 } group G { }");
    EXPECT_EQ(ktl_cfg_check(path), 0);
    cfg = ktl_cfg_open(path, 0);
    EXPECT_EQ(written(), "int a 1\n"
                         "string s   \"long\"\n"
                         "string t   \"size\"\n"
                         "string e  \"\"\n"
                         "string e   \"x\"\n"
                         "group  \"G\" {\n"
                         "  int b 1\n"
                         "}\n"
                         "group  \"G\" {\n"
                         "}\n");
    EXPECT_EQ(ktl_cfg_check(dir / "missing"), 0);
}

// Tests of many writes run in memory: there they are fast enough for every moment of a write to be hit.
class KtlCfgPrograms : public testing::Test {
protected:
    ktl::test::temp_dir dir{"/dev/shm"};
    std::string path = dir / "shared.ktl-cfg";
};

TEST_F(KtlCfgPrograms, AKilledWriterLeavesAWholeFile) {
    constexpr int items = 200;
    auto write = [&](ktl_cfg_t &cfg, int number) {
        for (int i = 0; i < items; i++)
            ktl_cfg_id_set_int(&cfg.item, "G.n" + std::to_string(i), number);
        return ktl_cfg_write(&cfg);
    };
    ASSERT_EQ(write(*ktl_cfg_new(path, 255), 0), 0);

    int last = 0, progress = 0;
    for (int round = 1; round <= 200; round++) {
        ASSERT_TRUE(ktl::test::kill_while_writing([&](const auto &ready) {
            // The lock of the writer killed before must not be in the way.
            auto cfg = ktl_cfg_open(path, 255);
            if (cfg->error)
                return;
            ready();
            for (int number = last + 1; write(*cfg, number) == 0; number++) {
            }
        }));

        auto cfg = ktl_cfg_open_read(path);
        ASSERT_EQ(cfg->error, 0);
        ktl_cfg_handle_t group = ktl_cfg_search_item(&cfg->item, "G");
        ASSERT_EQ(group->items.size(), std::size_t(items));
        int first = ktl_cfg_id_get_int(group, "n0", -1);
        ASSERT_EQ(ktl_cfg_id_get_int(group, "n" + std::to_string(items - 1), -2), first);
        progress += first != last;
        last = first;
    }
    EXPECT_GT(progress, 0);
}

TEST_F(KtlCfgPrograms, StartingTogetherLoseNothing) {
    constexpr int programs = 4;
    for (int round = 0; round < 20; round++) {
        std::filesystem::remove(path);
        int start[2];
        ASSERT_EQ(::pipe(start), 0);
        std::vector<pid_t> pids;
        for (int i = 0; i < programs; i++) {
            pids.push_back(::fork());
            if (pids.back() == 0) {
                char mark;
                ::close(start[1]);
                if (::read(start[0], &mark, 1) != 0)
                    ::_exit(1);
                std::shared_ptr<ktl_cfg_t> cfg;
                while ((cfg = ktl_cfg_new(path, 255))->error == CFG_ERR_LOCKED)
                    ::sched_yield();
                ktl_cfg_id_get_int(&cfg->item, "p" + std::to_string(i), i);
                int code = ktl_cfg_write(cfg.get());
                cfg.reset();
                ::_exit(code);
            }
        }
        ::close(start[0]);
        ::close(start[1]); // all at once
        for (pid_t pid : pids) {
            int status = 0;
            ::waitpid(pid, &status, 0);
            EXPECT_EQ(status, 0);
        }
        EXPECT_EQ(ktl_cfg_open_read(path)->item.items.size(), std::size_t(programs));
    }
}
