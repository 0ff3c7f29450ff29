// What a script reads of a page and leaves for it.
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "img-name/image_info.h"
#include "img-name/img_msg.h"
#include "img-name/page_path.h"
#include "script_file.h"
#include "test-env/environment.h"

#include <csignal>
#include <filesystem>
#include <sys/resource.h>

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The number 1234 gives 1234 / 1000 = 1 for the folder and 1234 % 1000 = 234 for the file, both
// written with four digits. The paths expected below, such as images/0001/0234, depend on this
// value.
const char *const id = "0001/0234";

// The path leads through folders that a new capture folder does not have, so they are made first.
// A later call for the same folder replaces the file. The loops below rely on that, and on cre_dir
// giving 0 when the folder is there already.
std::string write_info(const temp_dir &capture, std::string_view items) {
    std::string path = page_path(capture.path(), page_file::info, id);
    EXPECT_EQ(cre_dir(nullptr, tvk_split_path(path)), 0);
    write_file(path, items);
    return path;
}

std::string printed(const std::function<void(std::FILE *)> &print) {
    temp_dir dir;
    ktl::unique_file stream(tvk_fopen(dir / "out", "w"));
    print(stream.get());
    // Closes the stream before the file is read; text still in the stdio buffer would otherwise be
    // missing from the result.
    stream.reset();
    return read_file(dir / "out");
}

// Gives the lines the collector prints and checks the return value on the way. Pass 1 as the
// result where printing has to be refused; the text is then expected to be empty.
std::string join_lines(const pdftk_mpage_t &collector, int result = 0) {
    return printed([&](std::FILE *stream) { EXPECT_EQ(pdftk_mpage_print(collector, stream), result); });
}

} // namespace

TEST(PagePath, IdsAndPaths) {
    EXPECT_EQ(page_id(1234), id);
    EXPECT_EQ(page_id_number(id), 1234);
    // None of these is an id with a number: an empty one, the id of a page without a file, one
    // with a version at its end, a path that climbs out of the folder, a negative part and a wrong
    // separator.
    for (const char *other : {"", PAGE_ID_NONE, "0001/0234-00", "../0/0001", "-001/0001", "0001-0234"})
        EXPECT_EQ(page_id_number(other), std::nullopt) << other;
    EXPECT_EQ(page_path("/c/", page_file::thumbnail, id), "/c/thumbnails/0001/0234");
    EXPECT_EQ(page_path("/c", page_file::message, id), "/c/info/0001/0234.ktl-msg");
    // The version follows the id after a hyphen with two digits, so 3 becomes -03.
    EXPECT_EQ(page_version_path("/c", page_file::image, id, 3), "/c/images/0001/0234-03");
    // An empty id gives an empty path and not the path of the images folder, so a caller cannot
    // take the folder for a page.
    EXPECT_EQ(page_path("/c", page_file::image, ""), "");
    EXPECT_EQ(page_version_path("/c", page_file::image, "", 0), "");
}

TEST(PageMessages, OneForEachGroup) {
    temp_dir capture;
    const std::string &dir = capture.path();
    // Deleting where nothing was stored succeeds and leaves no file or folder behind.
    EXPECT_EQ(img_msg_delete(dir, id, "A"), 0);
    EXPECT_EQ(tvk_usr_msg_read_history(dir, id), std::nullopt);
    EXPECT_TRUE(std::filesystem::is_empty(dir));

    // A group holds one message: the second message of A takes the place of "old", while B keeps
    // its own. The history therefore has two lines and not three. The XML form escapes the
    // characters <, >, & and the quote; the plain form leaves them as they are.
    img_msg_create(dir, id, "A", 1, "old", "old");
    img_msg_create(dir, id, "B", 6, "exec", "<a> & \"b\"\n");
    img_msg_create(dir, id, "A", 2, "limit", "too dark");
    EXPECT_EQ(tvk_usr_msg_read_history(dir, id), "limit: too dark\nexec: <a> & \"b\"\n");
    EXPECT_THAT(*tvk_usr_msg_read_history_xml(dir, id), HasSubstr(">&lt;a&gt; &amp; &quot;b&quot;\n</msg>"));

    img_msg_delete(dir, id, "A");
    // The message of B keeps the page marked until its own group is deleted as well; after that
    // both histories are absent, not empty.
    EXPECT_TRUE(img_msg_present(dir, id));
    img_msg_delete(dir, id, "B");
    EXPECT_FALSE(img_msg_present(dir, id));
    EXPECT_EQ(tvk_usr_msg_read_history_xml(dir, id), std::nullopt);
    EXPECT_EQ(img_msg_create(dir, "", "A", 1, "", ""), 1);
}

TEST(PageMessages, AScriptCountsItsOwn) {
    script_file script(R"(exec { __func_image_msg__("Limit", 3, "size", "too small"); }
                          function clear { __func_image_msg_clear_group__("Limit"); })");
    // The script has neither a capture path nor a page yet, so the message has no place to go. The
    // failure lands in the error list of the script, and the count of 1 after the next run shows
    // that it was not counted as a message.
    script.run();
    EXPECT_THAT(script.name->error_list, ElementsAre("image_msg: ERROR(2) create msg file\n"));

    name_set_capture_path(*script.name, script.dir.path());
    name_set_image_src(*script.name, id);
    script.run();
    EXPECT_EQ(tvk_usr_msg_read_history(script.dir.path(), id), "size: too small\n");
    EXPECT_EQ(script.name->msg_count, 1);
    // Takes the mark and sets it back to 0 in one step. The 1 expected after "clear" must
    // therefore come from the deletion, which counts as news too.
    EXPECT_EQ(std::exchange(script.name->new_msg, 0), 1);
    script.run("clear");
    EXPECT_FALSE(img_msg_present(script.dir.path(), id));
    EXPECT_EQ(script.name->msg_count, 0);
    EXPECT_EQ(script.name->new_msg, 1);
}

TEST(PageInfo, FillsVariablesAndRecord) {
    environment env;
    script_file script("exec { }");
    // The settings text is a list parted by "+", with a colon between key and value. Its keys need
    // not be the names of the variables: "contr:3" ends up in contrast and "pdf_compr:g4" in
    // set_pdf_compr.
    const std::string path = write_info(script.dir, R"(version=2
        string capture_user "anna" int side 1 int masking_counter 4 uint scan_time 77 int own_item 5
        string format "tif" string settings "colormode:lineart+DPI:600+contr:3+pdf_compr:g4")");
    name_set_capture_path(*script.name, script.dir.path());
    ASSERT_EQ(name_get_image_info(*script.name, id, "job1"), 0);
    EXPECT_EQ(script.errors(), "");

    // One format item fills three variables, gamma stays empty because the settings do not name
    // it, and the last three paths are built from the capture path, the page id and the job name.
    const std::pair<const char *, std::string> texts[] = {
        {"capture_user", "anna"},
        {"image_ext", "tif"},
        {"preview_ext", "tif"},
        {"fileformat", "tif"},
        {"colormode", "lineart"},
        {"dpi", "600"},
        {"contrast", "3"},
        {"set_pdf_compr", "g4"},
        {"gamma", ""},
        {"info_src", path},
        {"image_src_org", script.dir / "images/0001/0234"},
        {"image_tmp", KTL_ENV->path_tmp + "/job1/images/0001/0234"}};
    for (auto &[key, text] : texts)
        EXPECT_EQ(script.text(key), text);
    // The item masking_counter arrives as image_par_set, and own_item becomes a variable although
    // the script declares none.
    for (auto [key, number] :
         {std::pair{"side", 1}, {"image_par_set", 4}, {"scan_time", 77}, {"own_item", 5}})
        EXPECT_EQ(script.number(key), number) << key;

    // Reads the same file into a record without a script. The file holds no page id, so file_id
    // has to come from the path; an item that is absent, like the host, is left empty.
    std::shared_ptr<image_info_t> info = image_info_read(path);
    ASSERT_TRUE(info);
    EXPECT_EQ(
        std::tie(info->login_name, info->dpi, info->fileformat, info->file_id, info->side, info->local_host),
        std::tuple("anna", "600", "tif", id, 1, ""));
}

TEST(PageInfo, AnImportedPageHasNothingOfTheScanBefore) {
    environment env;
    script_file script(
        R"(init { string dpi_of_job; int counter; string firmware_version = "firmware-version"; }
        exec { counter = counter + 1; })");
    name_set_capture_path(*script.name, script.dir.path());
    // These two values are set before a page is read. They must come back when a page without such
    // items follows one that had them.
    name_sym_put_val(*script.name, "docsize", "typed");
    name_sym_put_val(*script.name, "dpi_of_job", "400");
    const char *imported = R"(version=2 string format "jpeg" string settings "" string user_text ""
        string workstation_id "" string scanner_id "" string capture_user "")";
    const char *scanned = R"(version=2 string format "tif" int image_dpi 600 string own "x" int device_type 7
        string scanner_device_name "A3" string firmware_version "1.2" string dpi_of_job "600" int counter 9
        string skv_xmp_name_space "<a>" string settings "colormode:color+dpi:600+docsize:A4")";
    // Joins the values with a bar after each, so one comparison shows which of them is wrong. The
    // empty places in "jpeg|||typed|||400|" are dpi, colormode, scanner_device_name and
    // firmware_version.
    auto texts = [&] {
        std::string all;
        for (const char *key : {"image_ext", "dpi", "colormode", "docsize", "scanner_device_name",
                                "firmware_version", "dpi_of_job", "skv_xmp_name_space"})
            all += script.text(key) + "|";
        return all;
    };
    const std::string nothing = "jpeg|||typed|||400|\n|";
    // The imported page comes before and after the scanned one. The last turn is the one that
    // matters: it must give the same texts as the first, with nothing left of 600, A4 or 1.2.
    for (const auto &[info, expected] :
         {std::pair{imported, nothing}, {scanned, "tif|600|color|A4|A3|1.2|600|<a>|"}, {imported, nothing}}) {
        write_info(script.dir, info);
        ASSERT_EQ(name_get_image_info(*script.name, id, "job"), 0);
        EXPECT_EQ(texts(), expected);
        script.run();
    }
    // The item "own" came with the scanned page alone. Its variable still exists, as text() would
    // throw for an unknown one, but it has lost its value.
    for (const char *key : {"own", "user_text", "workstation_id", "scanner_id", "capture_user"})
        EXPECT_EQ(script.text(key), "") << key;
    EXPECT_EQ(script.number("image_dpi"), 0);
    EXPECT_EQ(script.number("device_type"), 0);
}

TEST(PageInfo, AMissingOrBrokenFileFailsAndIsNotMade) {
    script_file script("exec { }");
    name_set_capture_path(*script.name, script.dir.path());
    // The quote of the last string is not closed. The item side stands before the fault and is
    // complete, yet it is not taken over: a file is read as a whole or not at all.
    const std::string path = write_info(script.dir, "version=2\nint side 1 string user_name \"cut");
    EXPECT_EQ(name_get_image_info(*script.name, id, "job"), 1);
    EXPECT_EQ(script.number("side"), 0);
    tvk_unlink(path);
    EXPECT_EQ(name_get_image_info(*script.name, id, "job"), 1);
    EXPECT_EQ(image_info_read(path), nullptr);
    EXPECT_FALSE(file_exists(path));
}

TEST(PageInfo, CannotChooseProgramsOrFolders) {
    script_file script("exec { }");
    name_set_capture_path(*script.name, script.dir.path());
    for (std::string key : {"pdftk_exe", "skarvel_dir", "skarvel_tmp_dir", "capture_path_tmp", "image_path",
                            "finalize_path", "portable_signer_file", "jsign_pdf", "__vr_recover_options__"}) {
        // The items are read without an error, so the result is 0; what counts is that the text
        // does not reach these variables. The file is written anew for each key, so a failure
        // names the one key that got through.
        write_info(script.dir, "version=2\nstring " + key + " \"evil\"\n");
        ASSERT_EQ(name_get_image_info(*script.name, id, "job"), 0);
        EXPECT_NE(script.text(key.c_str()), "evil") << key;
    }
}

TEST(PageInfo, AnOldFileIsUpgraded) {
    script_file script("exec { }");
    name_set_capture_path(*script.name, script.dir.path());
    const std::string path =
        write_info(script.dir, "version=1\nstring date \"d\" string time \"t\" int side 1\n");
    // Reading a file of version 1 writes it back as version 2 without date and time. The file is
    // opened again afterwards to see what was really stored, and the script gets no variable for
    // the items dropped.
    ASSERT_EQ(name_get_image_info(*script.name, id, "job"), 0);
    EXPECT_EQ(name_sym_get(*script.name, "date"), nullptr);
    std::shared_ptr<ktl_cfg_t> stored = ktl_cfg_open_read(path);
    EXPECT_EQ(stored->version, 2);
    ASSERT_EQ(stored->item.items.size(), 1u);
    EXPECT_EQ(stored->item.items[0]->id, "side");
}

// Runs the script functions that write files beside a page. SetUp gives the script its folder and
// page, and write() hands over the arguments through the variables append and text, as a script
// function is run by name without arguments. The member base is built from script.dir and so has
// to stay below script.
class DataFiles : public testing::Test {
protected:
    void SetUp() override {
        name_sym_put_val(*script.name, "capture_path_tmp", script.dir.path());
        name_sym_put_val(*script.name, "file_id", id);
    }
    // The text goes through "%s" in the script, so a percent sign in it is not read as a format.
    // The function tag ignores append.
    void write(const char *function, int append, const std::string &text) {
        name_sym_put_val(*script.name, "append", append);
        name_sym_put_val(*script.name, "text", text);
        ASSERT_EQ(script.run(function), 0);
    }

    script_file script{
        R"(init { int append; string text; string ocr_data_file; string ocr_data_file_content; }
        function meta { __func_printf_meta_data_file__(append, "%s", text); }
        function tag { __func_printf_tag_data_file__("%s", text); }
        function ocr { __func_printf_info_data_file__("ocr", append, "%s", text); }
        function remove { __func_remove_info_data_file__("ocr"); })"};
    const std::string base = script.dir / "info/0001/0234";
};

TEST_F(DataFiles, WrittenAppendedAndRemoved) {
    const std::string none = "<NoMetaDataSet></NoMetaDataSet>";
    write("meta", 0, "old");
    write("meta", 0, "a");
    write("meta", 1, "b");
    EXPECT_EQ(script.text("meta_data_file"), base + ".xmp");
    // The variable holds the text of the last call, while the file has grown to "ab". For the ocr
    // file below it is different: its content variable gives the whole file, "12".
    EXPECT_EQ(script.text("meta_data_string"), "b");
    // The text that stands for no metadata is not written itself. When appending it leaves "ab"
    // untouched; when starting anew it removes the file.
    write("meta", 1, none);
    EXPECT_EQ(read_file(base + ".xmp"), "ab");
    write("meta", 0, none);
    EXPECT_FALSE(file_exists(base + ".xmp"));

    write("tag", 0, "t");
    EXPECT_EQ(read_file(script.text("tag_data_file")), "t");
    write("ocr", 0, "1");
    write("ocr", 1, "2");
    EXPECT_EQ(script.text("ocr_data_file"), base + ".ocr");
    EXPECT_EQ(script.text("ocr_data_file_content"), "12");
    script.run("remove");
    EXPECT_FALSE(file_exists(base + ".ocr"));
    EXPECT_EQ(script.errors(), "");
}

TEST_F(DataFiles, ACutFileIsReportedAndRemoved) {
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    // Lowers the soft limit for file sizes to 100 bytes and keeps the hard one, so the old value
    // can be set again. The 200 bytes written below cannot fit.
    const rlimit small{100, before.rlim_max};
    // Writing beyond the limit raises SIGXFSZ, which would end the test program. Ignored, it lets
    // the write fail with an error that the script can report.
    auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &small);
    write("meta", 0, std::string(200, 'x'));
    ::setrlimit(RLIMIT_FSIZE, &before);
    // The limit is lifted before the handler returns, and both apply to the whole process, so
    // later tests depend on this.
    std::signal(SIGXFSZ, handler);
    EXPECT_THAT(script.errors(), HasSubstr(base + ".xmp"));
    EXPECT_FALSE(file_exists(base + ".xmp"));
}

TEST_F(DataFiles, ARunForTheScreenWritesNothing) {
    // With this id there is no page to write beside: the variable is filled as usual, but not even
    // the info folder is made.
    name_sym_put_val(*script.name, "file_id", PAGE_ID_NONE);
    write("meta", 0, "a");
    EXPECT_EQ(script.text("meta_data_string"), "a");
    EXPECT_FALSE(file_exists(script.dir / "info"));
    EXPECT_EQ(script.errors(), "");
}

TEST(OutputLists, OnlyTheDisplayListIsOfOneRun) {
    environment env;
    script_file script(
        R"(exec { sprintf(image_name, "%d.tif", image_pos); __append_file_check_list__(image_name);
        __append_mpage_display_list__(image_name); __append_display_list__(image_name); })");
    name_t *name = script.name.get();
    EXPECT_EQ(name_get_first_display_name(name, nullptr), "No display name (2)");
    EXPECT_EQ(name_get_first_mpage_display_name(name, "x"), "x");
    // With extensions shown the first run lists "1.tif". The second run, without them, must find
    // the display list emptied and put "2" there, while the check list keeps the full "2.tif" and
    // goes on growing. The list for multi-page files also keeps its entry of the first run.
    global_prop.display_image_extensions = 1;
    name_exec_script(name, 0, "exec", {.pos = 1});
    EXPECT_EQ(name_get_first_display_name(name, nullptr), "1.tif");
    global_prop.display_image_extensions = 0;
    name_exec_script(name, 0, "exec", {.pos = 2});
    EXPECT_THAT(name->display_list, ElementsAre("2"));
    EXPECT_EQ(script.text("image_name"), "2");
    EXPECT_THAT(name->file_check_list, ElementsAre("1.tif", "2.tif"));
    EXPECT_EQ(name_get_first_mpage_display_name(name, nullptr), "1.tif");
}

TEST(OutputLists, MultiPageCommandsFollowThePageNumbers) {
    statements script(R"(page_number = 3; __append_multi_page_list__("doc", "p%d", 3);
        __append_multi_page_list__("img", "other"); page_number = 1; __append_multi_page_list__("doc", "p1");
        __append_multi_page_list__("doc", "p1b"); __append_multi_page_list__("doc", "");
        __prepend_multi_page_list__("doc", "first");)");
    // The commands were added for page 3 before page 1, and sorting turns them round. For equal
    // numbers the order of adding stays, so p1 comes before p1b. The empty command leaves no
    // trace, and the prepended one stands in front.
    name_multi_page_list_sort(script.name->multi_page_list);
    EXPECT_EQ(
        printed([&](std::FILE *stream) { name_multi_page_list_print(stream, script.name->multi_page_list); }),
        "first p1 p1b p3 \nother \n");
}

TEST(JoinCollector, OneGroup) {
    // Page 2 adds its entries before page 1, yet the command lists page 1 first and keeps b before
    // c. The files are joined into a temporary file, and a second call then runs the script given
    // as postfix.
    statements script(
        R"(__pdftk_mpage_prefix__("join", "/t", "/out.pdf", "old"); __pdftk_mpage_postfix__("/t/sh");
        page_number = 2; __pdftk_mpage_entry__("b"); __pdftk_mpage_entry__("c", "scan");
        page_number = 1; __pdftk_mpage_entry__("it's:a");)");
    EXPECT_EQ(
        join_lines(script.name->pdftk_mpage),
        R"(call 0 0 "/t/tesseract-mpage.tmp" "\"join\" \"it's:a\" \"b\" \"c\" output \"/t/tesseract-mpage.tmp\"")"
        "\n"
        R"(call unicode 0 0 "/out.pdf" "bash \"/t/sh\"")"
        "\n");
    EXPECT_EQ(join_lines({}), "");
}

TEST(JoinCollector, LongListsAndLargeScansAreJoinedInGroups) {
    const std::string last_join =
        R"("\"join\" \"/t/tesseract-mpage.tmp-000\" \"/t/tesseract-mpage.tmp-001\" output )";
    pdftk_mpage_t collector{"join", "/out.pdf", "/t", "/t/sh"};
    // 154 names of 198 characters still go into one command. The one added below is the first too
    // many, so the list is joined in two groups and a last command joins their results.
    collector.list.assign(154, {1, std::string(198, 'x')});
    EXPECT_THAT(join_lines(collector), testing::Not(HasSubstr("tmp-000")));
    collector.list.push_back(collector.list.front());
    EXPECT_THAT(join_lines(collector), HasSubstr(last_join));

    temp_dir dir;
    write_file(dir / "scan", "");
    // Makes the file look 1.9 GB large without writing its content. Two short names would fit one
    // command, so here it is the size of the scan that puts "a" into a group of its own.
    std::filesystem::resize_file(dir / "scan", 1'900'000'000);
    collector.list = {{1, "a", dir / "scan"}, {2, "b"}};
    EXPECT_THAT(join_lines(collector),
                testing::StartsWith(R"(call 0 0 "/t/tesseract-mpage.tmp-000" "\"join\" \"a\" output )"));
    EXPECT_THAT(join_lines(collector), HasSubstr(last_join));
}

TEST(JoinCollector, APathThatWouldEndItsQuotesIsRefused) {
    // The paths stand between quotes in a line of commands. A quote would end the argument and a
    // line feed would begin another line, so either makes printing fail before a single line is
    // written.
    EXPECT_EQ(join_lines({"join", "x\" \"other-program", "/t", "/t/sh", {{1, "a"}}}, 1), "");
    EXPECT_EQ(join_lines({"join", "/out.pdf", "/t", "/t/sh", {{1, "a\ncall"}}}, 1), "");
}
