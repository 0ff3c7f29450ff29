/*
 * Works the pages and dialogs that decide which files a job puts out: the image formats, the trace
 * log, the test of file names and the PDF properties. The formats tests use a fixture whose `open`
 * loads the rows from the job's directory and whose `save` takes them back into the job, so that
 * the script and commands made later follow the page. The other tests build their widget directly.
 * Edits are made mostly by setting widgets, with the real pointer for some switches, and results
 * are read from the page, the stored files or the generated commands.
 */
#include "base/files/dir.h"
#include "gui/dialog/source_view.h"
#include "gui/job-pages/output/meta_data.h"
#include "gui/job-pages/output/tvk_image_files.h"
#include "gui/job-pages/output/tvk_index_test.h"
#include "gui/job-pages/output/tvk_trace_log.h"
#include "gui/toolkit/widget.h"
#include "page_test.h"

#include <gmock/gmock.h>

using namespace ktl::test;
using testing::HasSubstr;
using testing::Optional;
using testing::StartsWith;

namespace {

class Formats : public page_test {
protected:
    // The rows come from the directory, but their names are checked against the index list of the
    // definition in memory. A second `open` points `widget` and `page` at the new page.
    void open() {
        widget = show_page(tvk_image_files_new());
        page = TVK_IMAGE_FILES(widget);
        ASSERT_EQ(tvk_image_files_load(page, job.dir), 0);
        tvk_image_files_set_index_list(page, index_list());
    }
    void save() {
        ASSERT_EQ(tvk_image_files_save(page, job.dir), 0);
        // Without this step `job.save()` would store the formats as they were before the page was
        // worked.
        job.definition.formats = tvk_image_files_get_formats(page);
        job.save();
    }
    GtkWidget *row(cstr prefix) { return find(widget, prefix); }
    GtkWidget *open_options(const std::string &prefix) {
        click(row(prefix), "Options");
        // The options are looked up from the page, not from the row whose button opens them.
        return find(widget, prefix + "-options");
    }

    GtkWidget *widget = nullptr;
    TvkImageFiles *page = nullptr;
};

TEST_F(Formats, OpeningAndSavingChangesNoFile) {
    auto foreign_language = [](ktl_cfg_handle_t root) {
        // This value comes from outside the page and must survive being loaded, shown and saved.
        ktl_cfg_id_set_str(root, "tesseract_language_1", "xyz");
    };
    ASSERT_EQ(ktl::update_definition_file(job.dir, "image-names-parameter", "", foreign_language), 0);
    // A leading blank and a backslash would be changed by any tidying of names, so this checks
    // that merely opening and saving does none.
    job.definition.formats[2].name = " with a blank\\%d(page_number)";
    job.save();
    const auto before = files();
    open();
    // The options are opened so that their widgets exist and take part in the save.
    open_options("tesseract");
    keep_screenshot(top(), "formats-ocr");
    save();
    EXPECT_EQ(files(), before);
}

TEST_F(Formats, WhatIsChosenReachesTheCommands) {
    open();
    open_options("tif");
    GtkWidget *options = open_options("folpdf");
    // Only one format's options are shown at a time: opening those of `folpdf` has closed those of
    // `tif`.
    EXPECT_FALSE(find(widget, "tif-options"));
    choose(options, "GtkComboBoxText", "Yes");
    choose(options, "meta-data", "no_meta_data");
    type(row("folpdf"), "name", "all\\%s(job_name)");
    settle();
    real_click(find(row("image"), "Fileformat On/Off"));
    // The real click arrives through the X server, so the switch is waited for. Index 0 is the
    // `image` row.
    ASSERT_TRUE(wait_until([&] { return !tvk_image_files_get_formats(page)[0].active; }));
    keep_screenshot(top(), "formats");
    save();

    job.add_pages(2);
    const sample_job::run_result run = job.write_commands();
    // Two pages give one file, since `folpdf` is a multi-page format and `image` is off. The
    // backslash in the name separates directories: `all\%s(job_name)` becomes `all/book`.
    EXPECT_THAT(run.files, testing::ElementsAre("book/all/book.pdf"));
    // The command stands inside a quoted string, so its own quotes carry backslashes.
    EXPECT_THAT(run.commands, HasSubstr(R"(-compr \"yes\")"));
    // Index 5 is `folpdf`. The choice is read from the file again, not from the page.
    EXPECT_EQ(job_definition_read(job.dir)->formats[5].meta_data.chosen, "no_meta_data");
}

TEST_F(Formats, AnErrorStaysUntilItsOwnNameIsMended) {
    open();
    int checks = 0;
    ktl::connect(page, "image-files-check-error", page, [&] { checks++; });
    type(row("tif"), "name", "%s(nothing)");
    // A good name in another row must not clear the error of `tif`.
    type(row("pdf"), "name", "good");
    EXPECT_THAT(tvk_image_files_check_error(page), Optional(StartsWith("TIF Filename: ERROR")));
    // The format is off, and then an empty name is no error, whereas the faulty name above was
    // reported all the same. Switching it on makes the empty name an error and has to emit the
    // signal again.
    type(row("tif"), "name", "");
    EXPECT_EQ(tvk_image_files_check_error(page), std::nullopt);
    const int before = checks;
    click(row("tif"), "Fileformat On/Off");
    EXPECT_GT(checks, before);
    EXPECT_THAT(tvk_image_files_check_error(page), Optional(HasSubstr("no index string")));
}

TEST_F(Formats, OneThatIsMissingHereCanOnlyBeSwitchedOff) {
    auto from_elsewhere = [](ktl_cfg_handle_t root) {
        // The job uses a format for which there is no description here. It gets a row with an
        // error, and switching it off clears that; after a save the row is gone.
        ktl_cfg_id_set_int(root, "ImageNames.web.active", 1);
        ktl_cfg_id_set_str(root, "ImageNames.web.name", "web/%d(page_number)");
    };
    ASSERT_EQ(ktl::update_definition_file(job.dir, "image-names", "", from_elsewhere), 0);
    open();
    EXPECT_THAT(tvk_image_files_check_error(page), Optional(StartsWith("web: ")));
    keep_screenshot(top(), "formats-missing");
    settle();
    real_click(find(row("web"), "Fileformat On/Off"));
    ASSERT_TRUE(wait_until([&] { return !tvk_image_files_check_error(page); }));
    save();
    // A GtkBin holds one child, so the first page has to go before the second is shown.
    gtk_widget_destroy(gtk_bin_get_child(GTK_BIN(top())));
    open();
    EXPECT_FALSE(row("web"));
}

TEST_F(Formats, OcrStaysOffWithoutItsPrograms) {
    open();
    // This option alone is enough for `tesseract`, index 6, but not for `tesseract_mpage`, index
    // 7, which brings up a dialog and stays off.
    KTL_ENV->option_tesseract = OPTION_TESSERACT;
    click(row("tesseract"), "Fileformat On/Off");
    ignore_leaks();
    when_shown("GtkDialog", close_window);
    click(row("tesseract_mpage"), "Fileformat On/Off");
    EXPECT_TRUE(tvk_image_files_get_formats(page)[6].active);
    EXPECT_FALSE(tvk_image_files_get_formats(page)[7].active);
}

TEST_F(Formats, AJobsOwnFormatsComeAndGoWithIt) {
    ASSERT_EQ(cre_dir(job.dir, "image-formats"), 0);
    // The raw string needs its own delimiter, because `w%d(page_number)` is followed by a quote
    // and that pair would end a plain one. Of the three formats only the first is usable: the
    // second names a form that does not exist, and the third has version 1.
    write_file(job.dir + "/image-formats/own.image-format", R"file(version=0
group ImageFormats {
  group a { string prefix "web"  string label_text "For the web"  string default_name "w%d(page_number)"
    string par_scr "item cfg_entry \"q\" { label = \"Quality\"; var = \"web_quality\";"
                   "  default_value = \"80\"; code = \"  strlen(web_name);\"; } }" }
  group b { string prefix "lost"  string label_text "Without its form"  string par_file "missing" }
  group c { string prefix "later"  string label_text "Of a later version"  int version 1 }
})file");
    open();
    EXPECT_THAT(visible_texts(row("later")), HasSubstr("Check image format file version"));
    EXPECT_THAT(visible_texts(open_options("lost")), HasSubstr("Unknown"));
    type(open_options("web"), "GtkEntry", "55");
    keep_screenshot(top(), "formats-own");
    save();
    EXPECT_THAT(files()["image-names-parameter"], testing::ContainsRegex("web_quality +\"55\""));
    // The form that could not be found must not leave its placeholder among the stored parameters.
    EXPECT_THAT(files()["image-names-parameter"], testing::Not(HasSubstr("unknown")));
    // The `code` of a format's own entry is carried into the job's script.
    EXPECT_THAT(read_file(job.dir + "/num-script"), HasSubstr("strlen(web_name);"));

    click(row("lost"), "Fileformat On/Off"); // it has no default name
    EXPECT_THAT(tvk_image_files_check_error(page), Optional(HasSubstr("no index string")));

    // An empty directory is no error: the job's own formats go and the eight others, 0 to 7,
    // remain. A file that cannot be parsed makes loading fail, and a directory that does not exist
    // makes saving fail.
    const temp_dir empty;
    ASSERT_EQ(tvk_image_files_load(page, empty.path()), 0);
    EXPECT_EQ(tvk_image_files_get_formats(page).size(), 8U);
    EXPECT_FALSE(tvk_image_files_get_formats(page)[0].active);
    EXPECT_EQ(tvk_image_files_save(page, empty / "missing"), 1);
    write_file(empty / "image-names", "group {");
    EXPECT_EQ(tvk_image_files_load(page, empty.path()), 1);
}

using TraceLog = page_test;

TEST_F(TraceLog, GivesBackWhatWasStoredOrTyped) {
    GtkWidget *widget = show_page(tvk_trace_log_new());
    TvkTraceLog *page = TVK_TRACE_LOG(widget);
    tvk_trace_log_set_index_list(page, index_list());
    // `on` is not given, so the page starts switched off with its fields disabled. The blanks and
    // the line feed of this prefix must come back unchanged.
    tvk_trace_log_set(page, {.schema = 2, .prefix = "  <list>\n"});
    EXPECT_FALSE(is_sensitive(widget, "trace:Trace log entry") || is_sensitive(widget, "Test"));
    click(widget, "trace-on");
    EXPECT_FALSE(is_sensitive(widget, "trace:Trace log entry prefix"));
    // Choosing a schema for the entries enables their prefix; `type` itself expects the field to
    // be sensitive.
    gtk_spin_button_set_value(GTK_SPIN_BUTTON(find(widget, "entry-schema")), 1);
    type(widget, "trace:Trace log entry prefix", " a\\b ");
    type(widget, "trace:Trace log file name", "%d(page_number)");
    type(widget, "trace:Trace log postfix", "end");
    EXPECT_THAT(tvk_trace_log_check_error(page), Optional(StartsWith("Trace log file name: ERROR")));
    type(widget, "trace:Trace log file name", "a\\b");
    EXPECT_EQ(tvk_trace_log_check_error(page), std::nullopt);
    keep_screenshot(top(), "trace-log");

    const trace_log_t log = tvk_trace_log_get(page);
    // Typed text loses its outer blanks, so ` a\b ` gives `a\b`. In the file name the backslash
    // also becomes a slash, `a/b`.
    EXPECT_EQ(std::tie(log.on, log.schema, log.entry_schema, log.prefix, log.entry_prefix, log.file),
              std::make_tuple(true, 2, 1, "  <list>\n", "a\\b", "a/b"));
}

using IndexTestDialog = page_test;

TEST_F(IndexTestDialog, ShowsTheNamesAndThenReportsADoubleOne) {
    // A name without a page number is the same for every page, which makes the double. It has to
    // be saved, as the dialog is given only the directory.
    job.definition.formats[0].name = "same";
    job.save();
    when_shown("TvkMsg", [](GtkWidget *box) {
        EXPECT_THAT(visible_texts(box), HasSubstr("ERROR double filenames"));
        // The box is transient for the dialog, which is how the dialog is reached. The names must
        // already be listed when the error comes up.
        GtkWidget *dialog = GTK_WIDGET(gtk_window_get_transient_for(GTK_WINDOW(box)));
        close_window(box);
        EXPECT_THAT(visible_texts(dialog), HasSubstr("-multi-page.pdf"));
        EXPECT_THAT(ktl::text_of(gtk_text_view_get_buffer(GTK_TEXT_VIEW(find(dialog, "images")))),
                    HasSubstr("/same.jpeg\n"));
        keep_screenshot(dialog, "index-test");
        click(dialog, "Close");
    });
    tvk_index_test_run(top(), job.dir);
}

using PdfProperties = page_test;

TEST_F(PdfProperties, AreStoredAndChecked) {
    GtkWidget *widget = show_page(tvk_meta_data_pdf_new());
    TvkMetaDataPdf *editor = TVK_META_DATA_PDF(widget);
    const std::string file = env.home / "sets";
    type(widget, "set:Function name", "1st");
    type(widget, "set:Title", "%s(title");
    EXPECT_TRUE(tvk_meta_data_pdf_check_error(editor));
    type(widget, "set:Title", "%s(title)");
    EXPECT_FALSE(tvk_meta_data_pdf_check_error(editor));
    ASSERT_EQ(tvk_meta_data_pdf_save(editor, file), 0);
    // `other` was never stored, and reading it succeeds with the default title. It comes first so
    // that the field no longer holds the typed text when `_1st` is read, and the title must then
    // come from the file.
    for (auto [set, title] : {std::pair("other", "%s(xmp_title)"), {"_1st", "%s(title)"}}) {
        ASSERT_EQ(tvk_meta_data_pdf_read(editor, file, set), 0);
        EXPECT_EQ(typed(widget, "set:Title"), title);
    }
    keep_screenshot(top(), "pdf-properties");
    EXPECT_EQ(tvk_meta_data_pdf_save(editor, env.home / "missing/sets"), 1);
}

} // namespace
