/*
 * Tries out a job's file names on sample pages and checks what job_index_test reports: the names,
 * a double among them, the trace log and compile errors. The tests change the definition of the
 * sample job in memory. The helper run() then picks the formats and starts the trial with nothing
 * but the job's folder, so use_formats has to store the changes before. The last tests check
 * definitions that are not compiled through run().
 */
#include "common/global_prop.h"
#include "img-name/index/index_string.h"
#include "job/index_test.h"
#include "test-env/environment.h"
#include "test-job/sample_job.h"

#include <gmock/gmock.h>

using namespace ktl::test;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Optional;
using testing::StartsWith;

namespace {

class IndexTest : public testing::Test {
protected:
    index_test_t run(const std::vector<std::string> &formats) {
        // Set anew in each run, so the expected names start with "/out/" whatever the template
        // holds.
        job.definition.image_path = "/out";
        job.use_formats(formats);
        return job_index_test(job.dir);
    }

    environment env;
    sample_job job{env.home.path(), "default"};
};

TEST_F(IndexTest, NamesThatDifferOnlyInTheirExtensionAreNoDoubles) {
    // The names are compared with their extensions, even if the display leaves them out. The
    // setting must be back at 0 after the trial.
    global_prop.display_image_extensions = 0; // it needs them all the same
    const index_test_t test = run({"tif", "pdf", "foltif", "folpdf"});
    EXPECT_EQ(test.double_name, std::nullopt);
    EXPECT_THAT(test.image_names, StartsWith("/out/scan-0001.tif\n/out/scan-0001.pdf\n"));
    EXPECT_THAT(test.image_names, EndsWith("-0020.pdf\n"));
    EXPECT_EQ(test.mpage_names, "/out/scan-multi-page.tif\n/out/scan-multi-page.pdf\n");
    EXPECT_EQ(global_prop.display_image_extensions, 0);
}

TEST_F(IndexTest, FindsDoublesAmongAllFilesThatAreWritten) {
    for (image_files_info_t &format : job.definition.formats)
        format.name = format.default_name;
    EXPECT_THAT(run({"pdf", "tesseract"}).double_name, Optional(EndsWith("-0001.pdf")));

    // This name has no page number, so it meets just one image, the one of page 7. Switched off,
    // the text file is not written and cannot be a double.
    job.definition.text_files = {.on = false, .path = "/out", .file = "%s(job_name)-0007.tif"};
    EXPECT_EQ(run({"tif"}).double_name, std::nullopt);
    job.definition.text_files.on = true;
    EXPECT_THAT(run({"tif"}).double_name, Optional(EndsWith("-0007.tif")));
}

TEST_F(IndexTest, FindsDoublesThatOnlySomeScansGive) {
    // Gives three formats the same name up to the extension. The format "image" keeps the
    // extension of the scan, so it collides with "tif" when the scan is a tif and with "pdf" when
    // it is a pdf, even though the names shown have jpeg.
    for (image_files_info_t &format : job.definition.formats)
        if (format.prefix == "tif" || format.prefix == "pdf" || format.prefix == "image")
            format.name = "%s(job_name)-%04d(page_number)";
    for (auto [format, extension] : {std::pair{"tif", "-0001.tif"}, {"pdf", "-0001.pdf"}}) {
        const index_test_t test = run({"image", format});
        EXPECT_THAT(test.double_name, Optional(EndsWith(extension)));
        EXPECT_THAT(test.image_names, HasSubstr("-0001.jpeg\n"));
    }
    EXPECT_EQ(run({"image"}).double_name, std::nullopt);
}

TEST_F(IndexTest, GroupsTheEntriesOfTheTraceLog) {
    // The schema of 9 puts nine entries between one pair of brackets, so 20 pages give groups of
    // 9, 9 and 2. With an empty path the log goes to the image path.
    job.definition.trace_log = {.on = true,
                                .entry_schema = 9,
                                .path = "",
                                .file = "log",
                                .prefix = "head",
                                .entry_prefix = "(",
                                .entry = "%d(page_number)",
                                .entry_postfix = ")",
                                .postfix = "tail"};
    index_test_t test = run({});
    std::ranges::replace(test.trace, '\n', ' ');
    EXPECT_EQ(test.trace, "head ( 1 2 3 4 5 6 7 8 9 ) ( 10 11 12 13 14 15 16 17 18 ) ( 19 20 ) tail");
    EXPECT_EQ(test.trace_file, "/out/log");
    EXPECT_EQ(test.image_names, "");
}

TEST_F(IndexTest, TellsWhyAScriptDoesNotCompile) {
    EXPECT_EQ(job_definition_check(job.definition), "");
    // A syntax error is reported with the function it stands in, an unknown call with the name
    // that was called. Both ways of checking have to name it.
    for (auto [body, word] : {std::pair("x = ;", "function:broken"), {"nowhere();", "nowhere"}}) {
        job.definition.functions = {{.id = "broken", .body = body}};
        EXPECT_THAT(run({"image"}).compile_error, Optional(HasSubstr(word)));
        EXPECT_THAT(job_definition_check(job.definition), HasSubstr(word));
    }
}

TEST_F(IndexTest, AllThatIsOfferedForAStringCompiles) {
    // Builds one long text from the strings offered for the given uses. The list is read from the
    // definition at the time of the call, so the new function's body is put together before the
    // function itself is on offer and cannot call itself.
    auto all_for = [&](index_wise_t wise) {
        std::string text;
        const index_list_t offered = tvk_job_get_index_list(job.definition);
        for (const index_list_entry_t &entry : offered.list)
            if (entry.wise & wise)
                text += tvk_index_gen_string(entry);
        return text;
    };
    job.definition.trace_log.entry = all_for(INDEX_WISE_DEFAULT & ~INDEX_FOR_META_DATA_SET);
    job.definition.functions = {
        {.call_typ = INDEX_CALL_KOMPLETTE, .id = "gr\xc3\xb6\xc3\x9f", .body = all_for(INDEX_WISE_ANY)}};
    EXPECT_EQ(job_definition_check(job.definition), "");
    job.save();
    EXPECT_EQ(job_index_test(job.dir).compile_error, std::nullopt);
}

TEST_F(IndexTest, AFaultyScriptMayBeMendedStepByStep) {
    const index_list_entry_t first{.id = "first", .body = "x = ;"}, second{.id = "second", .body = "y = ;"};
    // A fault counts when the change brings it in. Going from no function to a broken one is
    // refused; going from two broken ones to one is accepted, though the script still does not
    // compile.
    EXPECT_NE(job_definition_check_change(job.dir, &job_definition_t::functions, {}, {first}), "");
    EXPECT_EQ(job_definition_check_change(job.dir, &job_definition_t::functions, {first, second}, {first}),
              "");
}

} // namespace
