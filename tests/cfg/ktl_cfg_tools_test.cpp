#include "cfg/ktl_cfg_tools.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <filesystem>
#include <gtest/gtest.h>

using ktl::test::read_file;
using ktl::test::run_tool;
using ktl::test::write_file;

class KtlCfgTools : public testing::Test {
protected:
    // The items of a tree as a write shows them.
    std::string items(ktl_cfg_t &cfg) {
        EXPECT_EQ(ktl_cfg_write_as(&cfg, dir / "shown"), 0);
        std::string text = read_file(dir / "shown");
        return text.substr(text.find('\n', text.find("version")) + 1);
    }

    ktl::test::temp_dir dir;
    std::string src = dir / "template", dst = dir / "own";
};

TEST_F(KtlCfgTools, MergesAndReplaces) {
    const struct {
        const char *src, *dst, *merged, *replaced;
    } cases[] = {
        {"int a 1 G { int b 2 }", "int a 5", "int a 5\ngroup  \"G\" {\n  int b 2\n}\n",
         "int a 1\ngroup  \"G\" {\n  int b 2\n}\n"},
        // A name with a dot is one name.
        {"\"j.doe\" { int r 1 }", "", "group  \"j.doe\" {\n  int r 1\n}\n",
         "group  \"j.doe\" {\n  int r 1\n}\n"},
        // A group that meets something else ends its group, but not the one around it.
        {"O { G { int b 2 } int c 3 } int d 4", "O { int G 1 }", "group  \"O\" {\n  int G 1\n}\nint d 4\n",
         "group  \"O\" {\n  int G 1\n}\nint d 4\n"},
        {"int64 a 1 crypt b \"\"", "uint64 a 2 string b \"x\"", "uint64 a 2\nstring b   \"x\"\n",
         "uint64 a 2\ncrypt b  \"\"\n"},
        {"lingo t lingo_get_string(\"g\",\"T\")", "int t 1", "int t 1\n",
         "lingo t  lingo_get_string( \"g\",  \"T\")\n"},
    };
    for (const auto &c : cases) {
        write_file(src, c.src);
        write_file(dst, c.dst);
        EXPECT_EQ(items(*ktl_cfg_new_merge_files(src, dst, 0)), c.merged);
        EXPECT_EQ(read_file(dst), c.dst);
        auto from = ktl_cfg_open_read(src), to = ktl_cfg_open(dst, 0);
        ktl_cfg_replace(&from->item, &to->item);
        EXPECT_EQ(items(*to), c.replaced);
    }
}

TEST_F(KtlCfgTools, MergesOnlyFromANewerFile) {
    write_file(src, "int a 1 int b 2");
    EXPECT_EQ(items(*ktl_cfg_new_merge_files_if_new(src, dst, 255)), "int a 1\nint b 2\n");
    write_file(dst, "int a 5");
    auto now = std::filesystem::last_write_time(dst);
    std::filesystem::last_write_time(src, now + std::chrono::seconds(10));
    auto merged = ktl_cfg_new_merge_files_if_new(src, dst, 0);
    EXPECT_TRUE(ktl_cfg_changed(*merged));
    EXPECT_EQ(items(*merged), "int a 5\nint b 2\n");

    std::filesystem::last_write_time(src, now - std::chrono::seconds(10));
    write_file(dst, "int a 5");
    auto same = ktl_cfg_new_merge_files_if_new(dir / "missing", dst, 0);
    EXPECT_FALSE(ktl_cfg_changed(*same));
    EXPECT_EQ(items(*same), "int a 5\n");
}

TEST_F(KtlCfgTools, SmallHelpers) {
    EXPECT_EQ(ktl_cfg_build_name({"A", "B", "c"}), "A.B.c");
    EXPECT_EQ(ktl_cfg_build_name({nullptr, "B"}), "");
    EXPECT_EQ(ktl_cfg_gen_path_with_id("d", "pre", "id", true), "d/pre-id");
    EXPECT_EQ(ktl_cfg_gen_path_with_id("d", "pre", "id", false), "d/id");
    EXPECT_EQ(ktl_cfg_gen_path_with_id("d", "pre", nullptr, true), "");

    write_file(src, "int a 1 G { string s \"x\" } D { }");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir.path(), "template", "G.s", "y"), "x");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir.path(), "template", "a", "y"), "y");
    EXPECT_EQ(ktl_cfg_get_str_from_file(nullptr, dir / "missing", "a", "y"), "y");
    EXPECT_EQ(ktl_cfg_get_str_from_file(dir.path(), nullptr, "a", "y"), std::nullopt);

    auto from = ktl_cfg_open_read(src), to = ktl_cfg_new(dst, 0);
    EXPECT_EQ(ktl_cfg_get_first_group(&from->item)->id, "G");
    EXPECT_EQ(ktl_cfg_get_first_group(ktl_cfg_search_item(&from->item, "D")), nullptr);
    EXPECT_EQ(ktl_cfg_copy_var_list(from.get(), to.get(), "G", {"s", "v"}), 0);
    EXPECT_EQ(items(*to), "group  \"G\" {\n  string s   \"x\"\n  void v\n}\n");
    ktl_cfg_delete_item_by_id(&to->item, "G");
    EXPECT_EQ(ktl_cfg_copy_var_list(from.get(), to.get(), "G", {"s"}), 0);
    EXPECT_EQ(items(*to), "group  \"G\" {\n  string s   \"x\"\n}\n");
}

TEST_F(KtlCfgTools, TheActiveTemplateNamesAFolderBelowTheJobs) {
    EXPECT_EQ(ktl_cfg_gen_job_files_path(dir.path()), std::nullopt);
    EXPECT_EQ(ktl_cfg_set_active_template(dir.path(), "T"), KTL_CFG_ERR_JOB_DIR);
    std::filesystem::create_directory(dir / "job");
    EXPECT_EQ(ktl_cfg_set_active_template(dir.path(), "T"), 0);
    EXPECT_EQ(ktl_cfg_gen_job_files_path(dir.path()), dir / "job/T");
    for (const char *name : {"..", "../../etc", "/etc", "a\\b"}) {
        EXPECT_EQ(ktl_cfg_set_active_template(dir.path(), name), 0);
        EXPECT_EQ(ktl_cfg_gen_job_files_path(dir.path()), std::nullopt);
    }
    write_file(dir / "job/job-dir-info", "int a 1");
    EXPECT_EQ(ktl_cfg_get_active_template(dir.path()), "default");
    write_file(dir / "job/job-dir-info", "torn ?");
    EXPECT_EQ(ktl_cfg_get_active_template(dir.path()), std::nullopt);
    EXPECT_EQ(ktl_cfg_set_active_template(dir.path(), "T"), KTL_CFG_ERR_JOB_DIR);
    EXPECT_EQ(read_file(dir / "job/job-dir-info"), "torn ?");
}

TEST_F(KtlCfgTools, TheProgramSetsReadsAndReplaces) {
    EXPECT_TRUE(run_tool({"ktl-test", "ktl-cfg", "-file", dst, "-id", "X.y", "-int", "-val", "7", "-set"})
                    .says("ARG_VAL : ->7<-"));
    std::string head = "/* do not edit */\nversion=0\n";
    EXPECT_EQ(read_file(dst), head + "group  \"X\" {\n  int y 7\n}\n");

    std::vector<std::string> get = {"ktl-test", "ktl-cfg", "-file", dst, "-id", "X.z", "-int", "-def", "3"};
    get.push_back("-get-int");
    EXPECT_TRUE(run_tool(get).says("do_get_2: int    ->3<-\n"));
    EXPECT_EQ(read_file(dst), head + "group  \"X\" {\n  int y 7\n}\n");
    get.back() = "-get";
    EXPECT_TRUE(run_tool(get).says("do_get: int     ->3<-\n"));
    EXPECT_TRUE(run_tool({"ktl-test", "ktl-cfg", "-file", dst, "-print"})
                    .says(head + "group  \"X\" {\n  int y 7\n  int z 3\n}\n"));

    auto secret = run_tool(
        {"ktl-test", "ktl-cfg", "-string", "-file", dst, "-id", "p", "-val", "geheim", "-crypt", "-set"});
    EXPECT_FALSE(secret.says("geheim")) << secret.output;
    EXPECT_EQ(ktl_cfg_id_get_crypt(&ktl_cfg_open_read(dst)->item, "p", ""), "geheim");

    write_file(src, "X { int y 8 }");
    run_tool({"ktl-test", "ktl-cfg", "-replace", src, dst});
    EXPECT_EQ(ktl_cfg_id_get_int(&ktl_cfg_open_read(dst)->item, "X.y", 0), 8);
    write_file(src, "int a 1 int a 2");
    run_tool({"ktl-test", "ktl-cfg-debug", "-file", src});
    EXPECT_EQ(read_file(src), head + "int a 1\n");
}

TEST_F(KtlCfgTools, TheProgramSaysWhatItCouldNotDo) {
    write_file(src, "int a 1");
    write_file(dst, "torn ?");
    const std::vector<std::string> failing[] = {{"-file", dst, "-id", "a", "-int", "-val", "1", "-set"},
                                                {"-file", dst, "-id", "a", "-get"},
                                                {"-file", dst, "-print"},
                                                {"-replace", src, dst},
                                                {"-replace", dst, src}};
    for (std::vector<std::string> words : failing) {
        words.insert(words.begin(), {"ktl-test", "ktl-cfg"});
        auto result = run_tool(words);
        EXPECT_TRUE(result.says("ERROR: open ktl-cfg file\n")) << result.output;
        EXPECT_EQ(result.status, 0);
    }
    EXPECT_EQ(read_file(src), "int a 1");
    EXPECT_EQ(read_file(dst), "torn ?");
    EXPECT_TRUE(
        run_tool({"ktl-test", "ktl-cfg", "-replace", src, dir / "missing"}).says("ERROR: do_replace:"));
    EXPECT_TRUE(run_tool({"ktl-test", "ktl-cfg", "-file", src, "-id", "a", "-string", "-val", "x", "-set"})
                    .says("ERROR: set"));
    const std::vector<std::string> wrong[] = {{}, {"-set"}, {"-file"}, {"-typ"}, {"-replace", src}};
    for (std::vector<std::string> words : wrong) {
        words.insert(words.begin(), {"ktl-test", "ktl-cfg"});
        EXPECT_TRUE(run_tool(words).says("-print   -\nktl-cfg-test: ->exit<-\n"));
    }
}
