// The script object: its start, its preparation for a job, and the ways of its variables to and from files.
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "cfg/ktl_cfg_tools.h"
#include "img-name/builtins/builtin.h"
#include "script_file.h"
#include "test-env/environment.h"

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// An id such as "NameVariables.title" carries the group and the item, parted by a dot. The ASSERT
// leaves this helper and not the test that called it.
void set_items(const std::string &file, std::initializer_list<std::pair<const char *, const char *>> items) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(file, 0);
    for (auto [id, text] : items)
        ktl_cfg_id_set_str(&cfg->item, id, text);
    ASSERT_EQ(ktl_cfg_write(cfg.get()), 0);
}

// A file that is replaced by a new one gets another inode, so equal numbers show that no
// replacement took place. Writing into the same file would go unnoticed.
ino_t inode(const std::string &path) {
    struct stat status {};
    EXPECT_EQ(tvk_stat(path, status), 0);
    return status.st_ino;
}

} // namespace

TEST(Script, FilesThatDoNotCompile) {
    temp_dir dir;
    // An object comes back even when nothing could be compiled, and its error member tells why.
    // Callers have to look at it before they use the script.
    EXPECT_EQ(name_new(nullptr)->error, NAME_ERR_NO_FILE);
    EXPECT_EQ(name_new(dir / "missing")->error, NAME_ERR_NO_LEX_BUF);
    EXPECT_NE(name_new(dir.path())->error, 0);
    EXPECT_EQ(name_exec_script(nullptr, 0, "exec"), NAME_ERR_NO_SCRIPT);

    write_file(dir / "bad", "exec { 5 }");
    std::shared_ptr<name_t> name;
    std::string reports;
    // The return value tells that the script is at fault, while the object keeps the exact cause,
    // here a parse error. The text for the operator comes line by line through the last argument.
    EXPECT_EQ(name_init_script(dir / "bad", nullptr, nullptr, nullptr, name,
                               [&](const std::string &line) { reports += line; }),
              NAME_ERR_SCRIPT);
    EXPECT_THAT(reports, HasSubstr("unexpected token"));
    EXPECT_STREQ(name_err_str(name->error), "NAME_ERR_PARSE\n");
    EXPECT_STREQ(name_err_str(22), "NAME_ERR_UNRESOLVED_REFERENZEN\n");
    EXPECT_STREQ(name_err_str(-1), "NAME_ERR_UNKNOWN\n");
}

TEST(Script, StartValues) {
    environment env;
    script_file script("");
    EXPECT_EQ(script.errors(), "");
    // A text variable without a value of its own starts with its name in hyphens, which makes a
    // forgotten one easy to find in a file name.
    EXPECT_EQ(script.text("__var_trace_log_prefix__"), "trace-log-prefix");
    EXPECT_EQ(script.text("__var_multi_page_name"), "multi-page-name");
    EXPECT_EQ(script.text("skarvel_tmp_dir"), KTL_ENV->path_tmp);
    EXPECT_EQ(script.number("max_images"), 1000000);
    // Each entry of the four tables has to arrive as one symbol. An entry that gets lost, or a
    // function declared outside the tables, makes the two counts differ.
    const std::size_t functions = name_output_builtins().size() + name_text_builtins().size()
                                  + name_number_builtins().size() + name_page_builtins().size();
    EXPECT_EQ(std::ranges::count(script.name->symbols, NAME_SYM_TYP_C_FUNC, &name_sym_t::typ), functions);
}

TEST(Script, TheSharedSymbolsAreWrittenOnlyWhenOneIsMissing) {
    environment env;
    const std::string &file = KTL_ENV->file_global_symbols;
    tvk_unlink(file);
    set_items(file, {{"GlobalSymbols.pdftk_exe", "/opt/join"}, {"GlobalSymbols.stranger", "x"}});
    // The first script takes the known entry, reports the unknown one and completes the file with
    // the symbols it lacks. The unknown entry stays in the file although the script has no use for
    // it.
    script_file first("");
    EXPECT_EQ(first.text("pdftk_exe"), "/opt/join");
    EXPECT_THAT(first.name->error_list, ElementsAre("ERROR symbol: unknown symbol \"stranger\"\n"));
    EXPECT_THAT(read_file(file), testing::AllOf(HasSubstr("image_magick_exe"), HasSubstr("stranger")));

    const ino_t completed = inode(file);
    // By now nothing is missing, so the second script has to leave the file alone, unknown entry
    // or not.
    script_file second("");
    EXPECT_EQ(inode(file), completed);
}

TEST(Script, PreparedForAJob) {
    temp_dir capture;
    ASSERT_EQ(cre_dir(capture.path(), "job/book"), 0);
    ASSERT_EQ(ktl_cfg_set_active_template(capture.path(), "book"), 0);
    // In the job index the group does not matter, and the later "B" replaces "A". From the
    // signer's file the title "C" must not be taken, which is why job_name ends up as "P B key".
    set_items(capture / "job/book/job-index", {{"NameVariables.title", "A"}, {"Other.title", "B"}});
    set_items(capture / "job/book/portable-signer",
              {{"PortableSigner.portable_signer_file", "key"}, {"Other.title", "C"}});
    set_items(capture / "job/job-info", {{"JobInfo.job_id", "4711"}});
    write_file(capture / "num-script", R"(init { string title; } function __func_user_page_indexe__ { }
        function init_script { sprintf(job_name, "%s %s %s", project, title, portable_signer_file); })");

    std::shared_ptr<name_t> name;
    // The function init_script already sees the project and the values of the job's files, so it
    // has to run after they are loaded. The empty __func_user_page_indexe__ is enough to set
    // user_page_indexe.
    ASSERT_EQ(name_init_script(capture / "num-script", "P", capture.path(), "book", name), 0);
    EXPECT_EQ(name_sym_get_str(*name, "job_name"), "P B key");
    EXPECT_EQ(name_sym_get_str(*name, "portable_signer_par_file"), capture / "job/book/portable-signer");
    EXPECT_EQ(name->job_id, "4711");
    EXPECT_EQ(name->cmd_path, capture / "cmd");
    EXPECT_EQ(name->user_page_indexe, 1);
}

TEST(Script, ARunSetsThePagesVariables) {
    script_file script(
        R"(exec { build_image_name("%d/%d %d %d %s", image_pos, images, split_page, scan_time, user_name); })");
    auto run = [&](int flags, const name_page_t &page) {
        std::string name;
        EXPECT_EQ(name_exec_script(script.name.get(), flags, "exec", page, &name), 0);
        return name;
    };
    // With version 0 the name d is ignored and user_name keeps its start text; the next run, with
    // version 1, takes it over.
    EXPECT_EQ(run(NAME_EXEC_PAGE, {.pos = 1, .split_page = 2, .dst = "d", .scan_time = 3, .images = 9}),
              "1/9 2 3 user-name");
    EXPECT_EQ(script.text("xmp_create_date"), "xmp-create-date");
    EXPECT_EQ(run(NAME_EXEC_PAGE, {.split_page = 2, .dst = "d", .scan_time = 3, .version = 1}), "0/0 2 3 d");
    // Without NAME_EXEC_PAGE a run sets the position and the number of images. The split page
    // stays 2 although 7 is passed, and the scan time and the user keep their values from the run
    // before.
    EXPECT_EQ(run(0, {.pos = 4, .split_page = 7, .images = 5}), "4/5 2 3 d");
    EXPECT_THAT(script.text("xmp_create_date"), testing::MatchesRegex("[0-9]{4}-..-..T..:..:..\\.00Z"));
}

TEST(Symbols, ClassesTravelThroughTheirOwnGroups) {
    const char *text =
        R"(init { local int n = 5; persistent string s = "x"; evolving int e = 7; previous int e_previous; })";
    // The same text is compiled twice, which gives two scripts with separate values. What reaches
    // the second must have travelled through the file or the copy.
    script_file from(text), to(text);
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(from.dir / "values", 0);
    name_sym_put_val(*from.name, "n", 6);
    name_sym_put_val(*from.name, "s", "y");
    name_sym_put_val(*from.name, "e", 8);
    ktl_cfg_values_from_symtab(*cfg, "Job", *from.name, NAME_SYM_LOCAL | NAME_SYM_PERSISTENT);
    EXPECT_EQ(ktl_cfg_id_get_int(&cfg->item, "Job.local.n", 0), 6);

    EXPECT_EQ(ktl_cfg_values_to_symtab(cfg.get(), "Job", *to.name, NAME_SYM_PERSISTENT), 0);
    EXPECT_EQ(to.text("s"), "y");
    EXPECT_EQ(to.number("n"), 5);
    // The file was written without the evolving group, so reading it fails. The local group is
    // there and is taken over all the same: n becomes 6.
    EXPECT_NE(ktl_cfg_values_to_symtab(cfg.get(), "Job", *to.name, NAME_SYM_LOCAL | NAME_SYM_EVOLVING), 0);
    EXPECT_EQ(to.number("n"), 6);

    name_sym_copy_values(*from.name, *to.name, NAME_SYM_EVOLVING);
    // The local n returns to its declared 5, but the persistent s becomes empty and not "x". The
    // evolving e was not asked for and keeps the copied 8.
    name_sym_default_values(*to.name, NAME_SYM_LOCAL | NAME_SYM_PERSISTENT);
    EXPECT_EQ(std::tuple(to.number("e"), to.number("n"), to.text("s")), std::tuple(8, 5, ""));
    EXPECT_EQ(name_sym_put_val(*to.name, "n", "text"), NAME_ERR_WRONG_SYMBOL_TYPE);
    EXPECT_EQ(name_sym_put_val(*to.name, "missing", 1), NAME_ERR_UNKNOWN_SYMBOL);
}

TEST(Symbols, ThePrintedTableIsAScript) {
    auto from = name_new_from_mem(
        R"(init { persistent int b = -2; string a = "5 1/4\" \\ \n"; ptr p = 3; local int c; })");
    temp_dir dir;
    ktl::unique_file stream(tvk_fopen(dir / "table", "w"));
    // Variables of the chosen classes are printed as an init block that compiles again. The quote,
    // backslash and line feed in a have to be escaped on the way, and the local c is left out.
    name_sym_print_symtab(*from, stream.get(), NAME_SYM_TRANSIENT | NAME_SYM_PERSISTENT);
    stream.reset();
    const std::string table = read_file(dir / "table");
    EXPECT_THAT(table, testing::StartsWith("init {\n   persistent int b = -2;\n    string a = "));
    auto to = name_new_from_mem(table);
    ASSERT_TRUE(to);
    EXPECT_EQ(name_sym_get_str(*to, "a"), "5 1/4\" \\ \n");
    EXPECT_EQ(name_sym_get(*to, "c"), nullptr);
}
