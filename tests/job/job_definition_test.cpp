/*
 * Checks how the definition of a job is read from its folder, saved there and turned into a
 * script. The tests edit def in memory, or files of the folder followed by reload(), and then save
 * or generate. After that compiled() loads the script that was written, and value_after() runs one
 * of its functions and reads a variable. Where the outcome is a command, write_commands() of the
 * sample job gives the files and the text. Messages meant for the operator are gathered in
 * messages, and tests that expect a number of them clear the list first.
 */
#include "base/core/format.h"
#include "base/text/lingo.h"
#include "img-name/index/index_script.h"
#include "img-name/name.h"
#include "job/meta_data_pdf.h"
#include "test-env/environment.h"
#include "test-job/sample_job.h"

#include <algorithm>
#include <filesystem>
#include <gtest/gtest.h>
#include <regex>

namespace {

using namespace ktl::test;
using namespace std::string_literals;
using texts = std::vector<std::string>;

struct JobDefinition : testing::Test {
    JobDefinition() {
        // The port is global and the function holds a pointer to this fixture, so each test puts
        // its own in place.
        ktl::ui_port.message = [this](cstr text, unsigned) { messages.push_back(text.str()); };
    }

    // An unknown prefix makes at() throw, as find then gives the end. The reference points into
    // def.formats and must not be kept across reload() or a change to that vector.
    image_files_info_t &format(const std::string &prefix) {
        return def.formats.at(std::ranges::find(def.formats, prefix, &image_files_info_t::prefix)
                              - def.formats.begin());
    }
    // Drops what was not saved. value() throws if the folder cannot be read, which ends the test.
    void reload() { def = job_definition_read(job.dir).value(); }
    // The number in the name rises with each call, whatever the folder, so a second call adds a
    // file and does not replace the first.
    void add_formats(const std::string &dir, const std::string &groups) {
        std::filesystem::create_directories(dir);
        write_file(ktl::format("%s/%d.image-format", dir.c_str(), ++format_files),
                   "group ImageFormats {" + groups + "}");
    }
    texts external_prefixes() const {
        texts prefixes;
        // The built-in formats stand at the front of the vector, so those read from files begin
        // right after them.
        for (std::size_t at = tvk_image_files_builtin().size(); at < def.formats.size(); at++)
            prefixes.push_back(def.formats[at].prefix);
        return prefixes;
    }
    // Compiles the script as it lies in the folder, so changes to def have to be saved before.
    // Each call gives a fresh object, with no values left from earlier runs.
    std::shared_ptr<name_t> compiled() const {
        std::shared_ptr<name_t> script;
        EXPECT_EQ(name_init_script(job.dir + "/num-script", "", job.place.capture_path, nullptr, script), 0)
            << name_get_error_str(script.get(), "");
        return script;
    }
    // The value of a variable after a function ran for the first of ten pages.
    static std::string value_after(name_t &script, cstr function, cstr variable) {
        EXPECT_EQ(name_exec_script(&script, NAME_EXEC_PAGE, function, {.images = 10}), 0) << function.str();
        // The fallback text makes a missing variable show up as a failed comparison and not as an
        // exception.
        return name_sym_get_str(script, variable).value_or("no variable");
    }

    // The order of these members matters: the job lies in the home folder of env, and def refers
    // into job.
    environment env;
    sample_job job{env.home.path(), "book"};
    job_definition_t &def = job.definition;
    texts messages;
    int format_files = 0;
};

TEST_F(JobDefinition, BooksAreReadInTheLanguageOfTheProgramsUntilOneIsChosen) {
    // The language data is looked for here, in a folder that has none at first. The tests below
    // add an empty file per language, as its presence alone decides.
    KTL_ENV->path_tesseract_tessdata = env.home.path();
    ASSERT_EQ(lingo_load_file(KTL_ROOT_DIR "/share/languages/german"), 0);
    job.add_pages(1);
    // Checks the command for single pages and the one for the whole book. The first language must
    // be the one before the plus and the second the one after it; the plus stands in brackets as
    // it has a meaning of its own in an expression.
    auto expect_languages = [this](const char *languages) {
        reload();
        job.use_formats({"tesseract", "tesseract_mpage"});
        const std::string commands = job.write_commands().commands;
        for (const char *file : {"-ocr", "/mpage/"})
            EXPECT_TRUE(std::regex_search(commands, std::regex(file + ("[^\n]* -l [^ ]*"s + languages))))
                << commands;
    };
    // The programs speak German, but there is data for English alone, so English is used until the
    // German file appears.
    write_file(env.home / "eng.traineddata", "");
    expect_languages("eng[+]eng");
    write_file(env.home / "deu.traineddata", "");
    expect_languages("deu[+]deu");
    // The first language is now chosen and the second is not: "fra" is kept although it has no
    // data, and the other goes on following the language of the programs.
    write_file(job.dir + "/image-names-parameter",
               "version=0\nstring tesseract_language_1 \"fra\"\nstring tesseract_mpage_language_1 \"fra\"\n");
    expect_languages("fra[+]deu");
    // The loaded language is shared by the whole process, so it is given up before other tests
    // run.
    lingo_de_init();
}

TEST_F(JobDefinition, NumberingOrders) {
    // The body ends in a comment without a line feed. If it were put into the script just so, the
    // comment would swallow the code behind it.
    def.functions.push_back({.wise = INDEX_COMBO_NUMBERING_ORDER,
                             .id = "by_tens",
                             .init = "int ten = 10;",
                             .body = "page_number = image_pos * ten; // no line feed"});
    // Each pair is the page number and the number counted from the other end, for six scans in
    // turn. In most orders they add up to 7; in the two-step order the numbers reach 11 and add up
    // to 12. The own function sets no reverse number, so it stays 0, and an order that no longer
    // exists counts like the normal one.
    const std::pair<const char *, const char *> orders[] = {
        {"__numbering_order_normal__", "1/6 2/5 3/4 4/3 5/2 6/1 "},
        {"__numbering_order_backward__", "6/1 5/2 4/3 3/4 2/5 1/6 "},
        {"__numbering_order_two_step__", "1/11 3/9 5/7 7/5 9/3 11/1 "},
        {"__numbering_order_magazine__", "4/3 2/5 5/2 3/4 6/1 1/6 "},
        {"__numbering_order_magazine_duplex__", "4/3 3/4 6/1 2/5 1/6 5/2 "},
        {"__numbering_order_newspaper__", "1/6 3/4 5/2 2/5 4/3 6/1 "},
        {"__numbering_order_newspaper_duplex__", "2/5 1/6 4/3 3/4 6/1 5/2 "},
        {"__numbering_order_bookcradle_odd__", "1/6 3/4 5/2 6/1 4/3 2/5 "},
        {"by_tens", "0/0 10/0 20/0 30/0 40/0 50/0 "},
        {"removed_function", "1/6 2/5 3/4 4/3 5/2 6/1 "}};
    std::vector<numbering_order_t> offered = tvk_job_numbering_orders(tvk_job_get_index_list(def));
    // Eight orders come with the program, and the function added above is the ninth.
    ASSERT_EQ(offered.size(), 9u);
    EXPECT_EQ(offered[8].id, "by_tens");
    EXPECT_EQ(offered[8].name, "by_tens"); // without a prompt
    for (auto [order, expected] : orders) {
        def.numbering_order = order;
        job.save();
        std::shared_ptr<name_t> script = compiled();
        std::string numbers;
        for (int pos = 0; pos < 6; pos++) {
            name_exec_script(script.get(), NAME_EXEC_PAGE, "__func_numbering_order__",
                             {.pos = pos, .images = 6});
            numbers += ktl::format("%d/%d ", *name_sym_get_int(*script, "page_number"),
                                   *name_sym_get_int(*script, "page_number_reverse"));
        }
        EXPECT_EQ(numbers, expected) << order;
    }
}

TEST_F(JobDefinition, NumberingOrdersOfLeavesTakeOddNumbersOfPagesAndBeginWhereTheyAreTold) {
    // The columns are the order, the number of scans, the first number and the result. Seven scans
    // have four odd numbers and three even ones, so the newspaper order turns to 2 after 7. In the
    // duplex order the fifth page has no partner and stands alone at the end.
    const std::tuple<const char *, int, int, const char *> cases[] = {
        {"newspaper", 7, 1, "1 3 5 7 2 4 6 "},      {"newspaper", 6, 5, "5 7 9 6 8 10 "},
        {"newspaper_duplex", 5, 1, "2 1 4 3 5 "},   {"newspaper_duplex", 4, 5, "6 5 8 7 "},
        {"bookcradle_odd", 7, 1, "1 3 5 7 6 4 2 "}, {"bookcradle_odd", 5, 5, "5 7 9 8 6 "}};
    for (auto [order, pages, start, expected] : cases) {
        def.numbering_order = std::string("__numbering_order_") + order + "__";
        job.save();
        std::shared_ptr<name_t> script = compiled();
        // The value is the first number itself and not something to add: six pages that start at 5
        // are numbered 5 to 10.
        name_sym_put_val(*script, "numbering_offset", start);
        std::string numbers;
        for (int pos = 0; pos < pages; pos++) {
            name_exec_script(script.get(), NAME_EXEC_PAGE, "__func_numbering_order__",
                             {.pos = pos, .images = pages});
            numbers += std::to_string(*name_sym_get_int(*script, "page_number")) + ' ';
        }
        EXPECT_EQ(numbers, expected) << order;
    }
}

TEST_F(JobDefinition, WhatWasSavedIsReadBackAndGeneratesTheSame) {
    // The backslash is meant as a separator of folders and comes out as a slash: the path below is
    // job.out + "/Ann".
    def.image_path = "%s(finalize_path)\\%s(author)";
    // The quotes, the tab and the line feed must survive the way through the files and into a
    // string of the script, and "%%" must end up as a single percent sign.
    def.trace_log = {.on = true, .schema = 2, .entry_schema = 3, .prefix = "\"Head\"\t100%%\n"};
    def.text_files = {.on = true, .entry = "%R(page_number)"};
    def.numbering_order = "__numbering_order_backward__";
    def.finalize_batch = "/opt/after.sh";
    def.functions.push_back(
        {.wise = 0x80a, .locked = 1, .call_typ = INDEX_CALL_KOMPLETTE, .id = "stem", .body = "%s(title)"});
    format("tif").active = 1;
    format("tif").name = "tif/%s(stem())";
    format("foltif").meta_data.chosen = "no_meta_data";
    // The functions lie in a file of their own, which has to be written for reload() to find them.
    ASSERT_EQ(job_functions_write(def.functions, job.dir), 0);
    job.save();
    std::string strings = read_file(job.dir + "/index-strings");

    reload();
    EXPECT_EQ(def.finalize_batch, "/opt/after.sh");
    EXPECT_EQ(def.functions.back().locked, 1);
    // Generates from the files alone. The strings must equal those written from memory, or a
    // definition would change by being opened.
    ASSERT_EQ(job_definition_generate(job.dir), 0);
    EXPECT_EQ(read_file(job.dir + "/index-strings"), strings);
    // The function stem is used in one file name and must be recorded as used.
    EXPECT_NE(read_file(job.dir + "/used-var").find("\"stem\""), std::string::npos);

    job.set_value("author", "Ann");
    job.set_value("title", "Tides");
    std::shared_ptr<name_t> script = compiled();
    EXPECT_EQ(value_after(*script, "__func_image_path__", "image_path"), job.out + "/Ann");
    EXPECT_EQ(value_after(*script, "__func_generate_display_names__", "tif_full_path"),
              job.out + "/Ann/tif/Tides.tif");
    // The pages are numbered backward, so the first of ten has the number 10, which is "X" in
    // Roman numerals.
    EXPECT_EQ(value_after(*script, "__func_text_entry__", "__var_text_entry__"), "X");
    EXPECT_EQ(value_after(*script, "__func_trace_log_prefix__", "__var_trace_log_prefix__"),
              "\"Head\"\t100%\n");
    EXPECT_EQ(value_after(*script, "__func_trace_log_full_path__", "__var_trace_log_full_path__"),
              job.out + "/book/book.idx");
    EXPECT_EQ(name_sym_get_int(*script, "__var_trace_log_entry_schema__"), 3);
    EXPECT_EQ(name_sym_get_int(*script, "__var_text_file_on__"), 1);
    EXPECT_EQ(name_sym_get_int(*script, "__var_active_finalize_programs__"), 3);
    EXPECT_EQ(messages, texts());
}

TEST_F(JobDefinition, FormsDeclareTheirVariablesAndCountersCount) {
    // The form is written like a small program: strings side by side are joined, a body may end in
    // a comment, and the label's last text serves as prompt. Here sheet starts with 8 and counts
    // in steps of 2.
    write_file(job.dir + "/page-index-script", R"(version 1 no_check variable "ktl-cfg-t" "c"; index_typ = 1;
        item vbox "img_event_vbox" { item cfg_box "img_event_cfg_box" { orientation = -2;
          item cfg_counter "Sheet" { var = sheet; data_typ = 1; storage_class = 3; default_value = "0008";
            label = lingo_get("label;", "default-index-page", "Sheet"); scale = 1.5; icon = NULL;
            init = "int __step__ = 2;"; body = "sheet = sheet" " + __step__; // each page"; }
          item cfg_combo "Size" { var = "size"; data_typ = 2; default_value = "5 1/4\" \\";
            item cfg_combo_entry { value = "A4"; } }
          item cfg_entry { var = "user_name"; data_typ = 1; }
        } })");
    reload();
    ASSERT_EQ(def.page_index.size(), 3u);
    EXPECT_EQ(def.page_index[0].prompt, "Sheet");
    // The variable is found although its name is written in capitals here.
    format("image").name = "%03d(SHEET)";
    job.save();
    std::shared_ptr<name_t> script = compiled();
    EXPECT_EQ(name_sym_get_str(*script, "size"), "5 1/4\" \\");
    EXPECT_EQ(name_sym_get(*script, "sheet")->flags, NAME_SYM_EVOLVING);
    // The variable user_name exists already as text, and the form that declares it with another
    // type does not change that.
    EXPECT_EQ(name_sym_get(*script, "user_name")->typ, NAME_SYM_TYP_STR);
    // Runs the counter once: 8 + 2 = 10, printed with three digits as "010". The value "0008" is
    // thus read as a decimal number in spite of its zeros.
    name_exec(*script, "__func_page_indexe__");
    EXPECT_EQ(value_after(*script, "__func_generate_image_name__", "image_name"), "010.image-extension");

    index_list_t list = tvk_job_get_index_list(def);
    EXPECT_TRUE(index_list_search_entry_by_id(list, "title", INDEX_FOR_IMAGE_PATH));
    // The counter changes from page to page, so it is not offered for the folder of the images,
    // while the title is.
    EXPECT_FALSE(index_list_search_entry_by_id(list, "sheet", INDEX_FOR_IMAGE_PATH));
}

TEST_F(JobDefinition, EmptyAndFaultyStringsDoNotSpoilTheScript) {
    // An empty name, a lone percent sign and a conversion without a variable are faults an
    // operator can type. The formats then write under their default names, and the script has to
    // compile in spite of the rest.
    format("image").name = "";
    format("preview").name = "100%";
    def.image_path = def.trace_log.path = def.text_files.path = "";
    def.trace_log.file = "%d";
    def.functions.push_back({.wise = INDEX_COMBO_PDF_META_DATA_SET,
                             .call_typ = INDEX_CALL_KOMPLETTE,
                             .id = "cut",
                             .body = "%s("});
    def.functions.push_back(
        {.wise = INDEX_COMBO_TESS_META_DATA_SET | INDEX_COMBO_NUMBERING_ORDER, .id = "blank"});
    format("pdf").meta_data.chosen = "cut";
    format("tesseract").meta_data.chosen = "blank";
    def.job_index.clear(); // which the template's own function names
    job.use_formats({"image", "preview"});
    job.add_pages(1);
    EXPECT_EQ(job.write_commands().files, (texts{"book/book-0001.jpg", "book/preview/book-0001.jpg"}));
    EXPECT_FALSE(name_has_function(*compiled(), "__func_trace_log_prefix__"));

    index_list_t list = tvk_job_get_index_list(def);
    // The check tells the operator what is wrong with the text, but for a format that is on;
    // switched off, the same name passes.
    EXPECT_EQ(tvk_image_files_check_name(format("image"), list),
              "Image file name: ERROR: at pos 1:0 no index string");
    format("image").active = 0;
    EXPECT_EQ(tvk_image_files_check_name(format("image"), list), "");

    // The function chosen for numbering has an empty body and sets nothing. The one format still
    // on has to give its file nevertheless.
    def.numbering_order = "blank";
    job.save();
    EXPECT_EQ(job.write_commands().files.size(), 1u);
}

TEST_F(JobDefinition, WhatTheOperatorEmptiedStaysEmpty) {
    // The pointers lead to members of def itself, which reload() assigns in place, so they stay
    // valid through both rounds.
    std::string *const emptied[] = {&def.trace_log.path,  &def.trace_log.file,  &def.trace_log.entry,
                                    &def.text_files.path, &def.text_files.file, &def.text_files.entry};
    // Also makes sure that the template had a text in each place; otherwise the test would prove
    // nothing.
    for (std::string *text : emptied)
        EXPECT_NE(std::exchange(*text, ""), "");
    // Two rounds are needed as a default filled in while reading would reach the files with the
    // second save.
    for (int saves = 0; saves < 2; saves++) {
        job.save();
        reload();
        for (const std::string *text : emptied)
            EXPECT_EQ(*text, "") << text - emptied[0];
    }
}

TEST_F(JobDefinition, AMetadataFunctionGivesWhatItReturns) {
    auto add = [this](index_wise_t wise, const char *id, const char *body) {
        def.functions.push_back({.wise = wise, .call_typ = INDEX_CALL_NONE, .id = id, .body = body});
    };
    // The comment after the return holds a quote and a percent sign, which must neither end the
    // string nor count as a format.
    add(job_function_wise_as(0, FUNCTION_KIND_META_DATA), "packet",
        R"(return(msprintf("<a>%d</a>", image_pos)); // "50%")");
    add(job_function_wise_as(0, FUNCTION_KIND_TIFF_META_DATA), "tags", "return(\"artist\");");
    add(job_function_wise_as(0, FUNCTION_KIND_META_DATA), "nothing", "");
    format("pdf").meta_data.chosen = "packet";
    format("foltif").meta_data.chosen = "tags";
    format("folpdf").meta_data.chosen = "nothing";
    job.save();
    std::shared_ptr<name_t> script = compiled();
    auto after = [&](cstr function, cstr variable) { return value_after(*script, function, variable); };
    // A function for a single-page format and one for a multi-page format go through different
    // script functions. Text for TIFF lands in tag_data_string and text for PDF in
    // meta_data_string. The function without a body gives the mark for no metadata and not an
    // empty packet.
    EXPECT_EQ(after("__func_meta_data_set__", "meta_data_string"), "<a>0</a>");
    EXPECT_EQ(after("__func_mpage_tag_data_set__", "tag_data_string"), "artist");
    EXPECT_EQ(after("__func_mpage_meta_data_set__", "meta_data_string"), INDEX_NO_META_DATA);
}

TEST_F(JobDefinition, TheShippedPacketHoldsAllThatTheJobIndexMayAskFor) {
    job.save();
    std::shared_ptr<name_t> script = compiled();
    auto packet = [&] { return value_after(*script, "__func_mpage_meta_data_set__", "meta_data_string"); };
    // Kept as it is before a value is set. The variables filled in the loop stay filled, so a
    // later packet could not show that an element was absent at first.
    const std::string as_shipped = packet();
    for (const char *claim : {"Marked", "WebStatement", "dc:copyright", "example.com"})
        EXPECT_EQ(as_shipped.find(claim), std::string::npos) << claim;
    for (auto [variable, element] : {std::pair{"xmp_creator", "<xmp:CreatorTool>a&amp;b<"},
                                     {"xmp_copyright", "<rdf:li xml:lang=\"x-default\">a&amp;b</rdf:li>"},
                                     {"xmp_marker", "<xmpRights:Marked>a&amp;b<"},
                                     {"xmp_webstatement", "<xmpRights:WebStatement>a&amp;b<"}}) {
        EXPECT_EQ(as_shipped.find(element), std::string::npos) << element;
        // A value makes its element appear, and the "&" in it has to come out as "&amp;" for the
        // packet to stay valid XML.
        name_sym_put_val(*script, variable, "a&b");
        EXPECT_NE(packet().find(element), std::string::npos) << packet();
    }
}

TEST_F(JobDefinition, WithoutMetadataFunctionsTheOperatorIsWarnedAndTheScriptWorks) {
    // Points to a folder without shipped functions, so there is nothing to offer as metadata. Each
    // of the six messages is the same warning, and the file of the page is written all the same.
    KTL_ENV->path_scripte = env.home.path();
    job.use_formats({"image"});
    EXPECT_EQ(messages, texts(6, "WARNING: no meta data set"));
    job.add_pages(1);
    EXPECT_EQ(job.write_commands().files, texts{"book/book-0001.jpg"});
}

TEST_F(JobDefinition, MetadataChoiceFallsBackToSinglePageThenVariableThenFirst) {
    write_file(job.dir + "/ktl-finalize",
               R"(Finalize { string TiffMetaDataSet "old_variable" string MetaDataSet "gone" })");
    reload();
    index_list_t list = tvk_job_get_index_list(def);
    // The entry is added at the end of the list, so it is not found by being first but by its
    // variable, the one named in the old file. For folpdf the stored "gone" fits nothing and the
    // first entry is taken.
    tvk_index_list_append(list, {.wise = INDEX_COMBO_TIF_META_DATA_SET, .id = "own", .var = "old_variable"});
    EXPECT_EQ(meta_data_chosen(format("foltif").meta_data, list)->id, "own");
    EXPECT_EQ(meta_data_chosen(format("folpdf").meta_data, list)->id, "xmp_meta_data");
}

TEST_F(JobDefinition, AnEmptyFolderIsADefinitionWithNothingOn) {
    // The folder is made again because the script has to be written into it; what is missing are
    // the files of the definition, and that is no error.
    std::filesystem::remove_all(job.dir);
    std::filesystem::create_directory(job.dir);
    ASSERT_EQ(job_definition_generate(job.dir), 0);
    EXPECT_EQ(name_sym_get_int(*compiled(), "__var_active_finalize_programs__"), 0);
    EXPECT_EQ(messages, texts());
}

TEST_F(JobDefinition, ADamagedFileIsReportedAndNothingIsGenerated) {
    std::string script = read_file(job.dir + "/num-script");
    for (std::string name : {"job-index-script", "page-index-script", "functions", "image-names",
                             "image-names-parameter", "ktl-finalize", "index-strings"}) {
        std::string path = job.dir + "/" + name, whole = read_file(path);
        // An equals sign at the start makes any of these files unreadable. The whole text is put
        // back at the end of the turn, so one file at a time is damaged and exactly one message is
        // due.
        write_file(path, "= " + whole);
        messages.clear();
        EXPECT_EQ(job_definition_generate(job.dir), 1) << name;
        EXPECT_EQ(messages.size(), 1u) << name;
        write_file(path, whole);
    }
    // A failed generation must leave the last good script in place.
    EXPECT_EQ(read_file(job.dir + "/num-script"), script);
}

TEST_F(JobDefinition, EachFileThatCannotBeWrittenFailsTheBuild) {
    for (std::string name : {"image-names", "ktl-finalize", "index-strings", "used-var", "num-script"}) {
        std::string path = job.dir + "/" + name;
        std::filesystem::remove(path);
        // A folder with the name of the file makes writing fail for any user, which taking away
        // permissions would not do for root.
        std::filesystem::create_directory(path);
        messages.clear();
        EXPECT_EQ(tvk_job_build_name_script(def, job.dir), 1) << name;
        EXPECT_EQ(messages.size(), 1u) << name;
        std::filesystem::remove(path);
    }
}

TEST_F(JobDefinition, FormatFilesFirstOneWinsAndBadOnesAreSkipped) {
    // The job's own folder goes before the shared one, so "web" keeps the extension "own". Left
    // out are a built-in prefix, two that are in use otherwise, and those with a hyphen or a
    // leading digit, as prefixes become part of variable names like tif_full_path.
    add_formats(job.dir + "/image-formats", R"(a { string prefix "web" string ext "own" })");
    add_formats(KTL_ENV->path_image_formats,
                R"(a { string prefix "web" string ext "shared" } b { string prefix "pdf" }
        c { string prefix "jpeg-2000" } d { string prefix "job" } e { string prefix "thumbnail" }
        f { string prefix "2up" } h { string prefix "later" int version 1 string cmd_init "?" }
        i { string prefix "bare" })");
    // The string is not closed, so this file is dropped; the good file beside it is still read.
    add_formats(KTL_ENV->path_image_formats, R"(a { string prefix "cut" string cmd_entry "unfinished)");
    reload();
    EXPECT_EQ(external_prefixes(), (texts{"web", "later", "bare"}));

    job.use_formats({"web"});
    job.add_pages(1);
    sample_job::run_result run = job.write_commands();
    EXPECT_EQ(run.files, texts{"book/book-0001.own"});
    EXPECT_NE(run.commands.find("/images/0000/0000"), std::string::npos)
        << "without a command the scan is copied";
}

TEST_F(JobDefinition, NoScriptLeavesOutAFormatThatIsOnAndMissingHere) {
    add_formats(KTL_ENV->path_image_formats, R"(a { string prefix "web" string ext "own" })");
    reload();
    job.use_formats({"preview", "web"});
    const std::string script = read_file(job.dir + "/num-script");
    const std::filesystem::path formats = KTL_ENV->path_image_formats;
    // Moves the folder away to play a computer where the format is not installed. The definition
    // still lists "web" as it was on, but marks it as missing.
    std::filesystem::rename(formats, env.home / "away");
    reload();
    EXPECT_TRUE(format("web").is_missing());
    // One way reads the definition from the folder, the other takes it from memory. The plus turns
    // both functions into plain pointers of one type, which the list needs.
    for (auto generate :
         {+[](const job_definition_t &, cstr dir) { return job_definition_generate(dir); },
          +[](const job_definition_t &shown, cstr dir) { return tvk_job_build_name_script(shown, dir); }}) {
        messages.clear();
        EXPECT_EQ(generate(def, job.dir), 1);
        ASSERT_EQ(messages.size(), 1u);
        EXPECT_TRUE(messages[0].starts_with("web: ")) << messages[0];
    }
    EXPECT_EQ(read_file(job.dir + "/num-script"), script);
    // The script kept from before still covers both formats, so it may be used; an empty one does
    // not.
    EXPECT_TRUE(job_script_has_all_formats(job.dir));
    write_file(job.dir + "/num-script", "");
    EXPECT_FALSE(job_script_has_all_formats(job.dir));

    // Once off and saved, the missing format is forgotten. When its file is back it is listed
    // again, but not switched on.
    format("web").active = 0;
    job.save();
    reload();
    EXPECT_EQ(external_prefixes(), texts());
    std::filesystem::rename(env.home / "away", formats);
    reload();
    EXPECT_EQ(format("web").active, 0);
}

TEST_F(JobDefinition, NoMoreThan32Formats) {
    std::string groups;
    for (int number = 0; number < 30; number++)
        groups += ktl::format("g%d { string prefix \"f%d\" }", number, number);
    add_formats(KTL_ENV->path_image_formats, groups);
    reload();
    // The formats f0 to f23 are 24, which together with the 8 built-in ones make 32; f24 to f29
    // are dropped.
    EXPECT_EQ(external_prefixes().back(), "f23");
}

TEST_F(JobDefinition, FormatRunsTheCodeOfItsStoredOptionAndKeepsLongCommands) {
    // Long enough to show a command that is cut at a buffer's end.
    std::string padding(5000, 'x');
    add_formats(KTL_ENV->path_image_formats, R"(a { string prefix "web" string par_file "web.scr"
        string cmd_init "int quality = 1; // default"
        string cmd_entry "fprintf(__var_finalize_cmd_fp__, \")"
                                                 + padding + R"-( q%d\", quality); // end"
        } b { string prefix "zip" string ext "zip" int multipage 1 string default_name "all"
        string cmd_prefix "zip %s(zip_name)" string cmd_entry "%d(page_number)" string cmd_postfix "end" })-");
    write_file(KTL_ENV->path_image_formats + "/web.scr", R"(item vbox { item cfg_box { item cfg_combo {
        var = "size"; default_value = "small";
        item cfg_combo_entry { value = "small"; code = "quality = 50;"; }
        item cfg_combo_entry { value = "large"; code = "quality = 90;"; } } } })");
    // The stored option decides: its code sets the quality to 90, over the 1 of cmd_init and the
    // 50 of the default "small".
    write_file(job.dir + "/image-names-parameter", "string size \"large\"");
    reload();
    // The pages come as 3, 2, 1 this way, yet the command for zip must list them as 1 2 3.
    def.numbering_order = "__numbering_order_backward__";
    job.use_formats({"web", "zip"});
    job.add_pages(3);
    std::string commands = job.write_commands().commands;
    EXPECT_NE(commands.find(padding + " q90"), std::string::npos);
    EXPECT_TRUE(commands.ends_with("zip all.zip 1 2 3 end \n")) << commands.substr(commands.size() - 40);
}

TEST_F(JobDefinition, StoredPdfPropertiesBecomeAnXmpPacket) {
    // The spaces around the title are dropped on the way. A name that starts with a digit is found
    // under "_1st" afterwards, since it has to serve as an identifier.
    ASSERT_EQ(tvk_meta_data_pdf_save({.function = "1st", .title = " <%s(job_name)> ", .subject = ""},
                                     env.home / "sets"),
              0);
    EXPECT_EQ(tvk_meta_data_pdf_read(env.home / "sets", "_1st")->title, "<%s(job_name)>");

    index_list_t list = tvk_job_get_index_list(def);
    // Declares the variable that the generated function fills; the script would not know it
    // otherwise.
    tvk_index_list_append(list,
                          {.data_typ = INDEX_DATA_STRING, .declare = 1, .var = "test_meta_data_variable"});
    ASSERT_EQ(tvk_meta_data_pdf_get_function(list, env.home.path(), "sets", "_1st"), 0);
    std::erase_if(list.list, [](const index_list_entry_t &entry) {
        return entry.id.find("tesseract") != entry.id.npos;
    });
    ASSERT_EQ(index_build_name_script(list, job.dir, "num-script"), 0);
    std::string packet = value_after(*compiled(), "test_meta_data_function", "test_meta_data_variable");
    // The title was "<%s(job_name)>". The job's name is put in and the angle brackets are escaped,
    // both when the script runs. A brace left in the packet would be a place that was not filled.
    EXPECT_NE(packet.find("\"x-default\">&lt;book&gt;</rdf:li>"), packet.npos) << packet;
    EXPECT_EQ(packet.find('{'), packet.npos);

    EXPECT_EQ(tvk_meta_data_pdf_save({}, env.home / "missing/sets"), 1);
}

} // namespace
