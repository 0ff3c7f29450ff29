// From a job to its files: the builder, with the shipped template, and the run of what it builds.
#include "base/core/format.h"
#include "cfg/ktl_cfg.h"
#include "common/ktl_env.h"
#include "common/modes.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "finalize/page_conversion.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "img-list/page_work.h"
#include "test-env/environment.h"
#include "test-finalize/scanned_job.h"
#include "test-images/images.h"
#include "test-support/pdf_pages.h"

#include <csignal>
#include <cstring>
#include <filesystem>
#include <gmock/gmock.h>
#include <sys/resource.h>

namespace {

using namespace ktl::test;
using testing::ElementsAre;
using testing::HasSubstr;
using texts = std::vector<std::string>;
namespace fs = std::filesystem;

// Common ground of the tests: a job of four pages, an environment and the two stages. build() puts
// the request in place and has the command file made, finalize() goes on to execute it, and both
// answer 0 or the error number of the stage that failed. Members are destroyed in reverse order,
// so the job goes before its folder.
struct Finalize : testing::Test {
    environment env;
    temp_dir root{"/dev/shm"};
    scanned_job job{root.path(), 4};
    int outcome = 0;

    int build(const finalize_ticket_t &ticket = {}) {
        job.enqueue(ticket);
        return finalize_create_job_file(job.id);
    }
    int finalize(const finalize_ticket_t &ticket = {}) {
        int result = build(ticket);
        return result ? result : finalize_exec_job_file(job.id, outcome);
    }
    std::string logs() const {
        file_tree files = read_tree(job.in_capture("log"));
        return files["create.log"] + files["exec.log"];
    }
    void name_images(const std::string &index_string) {
        job.definition.formats[0].name = index_string;
        job.use_formats({"image"});
    }
    void make_placeholder(int page) {
        job.change_entry(page, [](img_list_entry_t &entry) { entry.flag = IMG_FLAG_PLACEHOLDER; });
    }
    static void turn(const scanned_job &book, int page) {
        std::unique_ptr<img_store> store = img_store::open(book.place.capture_path);
        prepared_pages turned = prepare_rescan(store->capture(), store->entry(page), {}, 90, {});
        ASSERT_EQ(store->add(IMG_MODE_VIRTUAL_RESCAN, page, turned.pages, img_store::origin::copy), page)
            << turned.error;
    }
    // The widths of its pages in points: 30 for the job's first, and 6 more for each that follows.
    static std::string page_widths(const std::string &pdf) {
        EXPECT_TRUE(is_valid_pdf(pdf));
        // A line has the form Page 1 size: 30 x 40 pts, whose fourth field is the width; LC_ALL=C
        // fixes how awk reads and prints numbers, and -l 99 covers up to 99 pages. Four pages give
        // 30 36 42 48 with a space behind each.
        return run_tool({"/bin/sh", "-c",
                         "pdfinfo -l 99 \"$0\" | LC_ALL=C awk '/^Page .* size/ {printf \"%.0f \", $4}'", pdf})
            .output;
    }
};

TEST_F(Finalize, ABookBecomesNamedImagesAndOnePdf) {
    // Characters with a meaning for the shell, for XML and for format strings. They have to arrive
    // as typed, with & written as &amp; in the metadata, and $(touch X) has to appear as plain
    // text.
    job.set_value("title", "L'été & $(touch X) 50%");
    ASSERT_EQ(finalize(), 0) << logs();
    EXPECT_EQ(outcome, FINALIZE_READY);
    EXPECT_THAT(names_in(job.destination), ElementsAre("book-0001.jpg", "book-0002.jpg", "book-0003.jpg",
                                                       "book-0004.jpg", "book-multi-page.pdf"));
    EXPECT_EQ(read_file(job.destination + "/book-0003.jpg"), read_file(job.image_of(3)));
    std::string pdf = job.destination + "/book-multi-page.pdf";
    EXPECT_EQ(page_widths(pdf), "30 36 42 48 ");
    EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", "-meta", pdf}).output, HasSubstr("été &amp; $(touch X) 50%"));
    EXPECT_THAT(run_tool({"/usr/bin/pdfinfo", pdf}).output,
                testing::ContainsRegex("Title: +L'été & .\\(touch X\\) 50%\n"));
    EXPECT_EQ(finalize_read_ticket(job.id, finalize_marker::job)->image_path, job.destination);
}

TEST_F(Finalize, EveryBuiltInFormatMakesItsFiles) {
    ::setenv("LC_ALL", "C", 1);
    // A folder name with spaces and a letter beyond ASCII, while LC_ALL=C puts the tools into a
    // locale that knows ASCII alone.
    scanned_job short_job(root / "Bücher und mehr", 2);
    texts formats;
    for (image_files_info_t &format : short_job.definition.formats) {
        format.name = format.prefix + (format.multipage ? "" : "-%d(page_number)");
        if (format.flags & IMAGE_FORMAT_BUILTIN)
            formats.push_back(format.prefix);
    }
    short_job.use_formats(formats);
    short_job.enqueue();
    ASSERT_EQ(finalize_create_job_file(short_job.id), 0);
    ASSERT_EQ(finalize_exec_job_file(short_job.id, outcome), 0)
        << read_file(short_job.in_capture("log/exec.log"));
    EXPECT_THAT(names_in(short_job.destination),
                ElementsAre("folpdf.pdf", "foltif.tif", "image-1.jpg", "image-2.jpg", "pdf-1.pdf",
                            "pdf-2.pdf", "preview-1.jpg", "preview-2.jpg", "tesseract-1.pdf",
                            "tesseract-2.pdf", "tesseract_mpage.pdf", "tif-1.tif", "tif-2.tif"));
    for (auto [name, widths] : {std::pair("folpdf", "30 36 "),
                                {"tesseract_mpage", "30 36 "},
                                {"pdf-2", "36 "},
                                {"tesseract-2", "36 "}})
        EXPECT_EQ(page_widths(short_job.destination + '/' + name + ".pdf"), widths) << name;
}

TEST_F(Finalize, ASplitAndTurnedPageComesOutInTheFormatOfItsScan) {
    const std::tuple<const char *, void (*)(const std::string &, const sample_image &), int, const char *,
                     const char *>
        cases[] = {{"jpg", write_jpeg, 24, "colormode:truecolor", "JPEG"},
                   {"tif", write_tiff, 1, "colormode:lineart+tiff_compr:g4", "TIFF"},
                   {"pgm", write_pnm, 8, "colormode:grayscale", "PGM"}};
    for (int number = 0; auto [extension, write, bits, settings, kind] : cases) {
        SCOPED_TRACE(std::string(extension) + ' ' + settings);
        // The percent sign in the job's name has to survive wherever the name passes through a
        // format string.
        scanned_job book(root / std::to_string(number++), 0, "100%off");
        write(root / "scan", {.width = 400, .height = 300, .bits = bits});
        book.import_page(root / "scan");
        ASSERT_TRUE(page_info_set(book.in_capture("info/0000/0001"), "settings", settings));
        {
            std::unique_ptr<img_store> store = img_store::open(book.place.capture_path);
            // Two areas of the 400 x 300 scan, both turned by 90 degrees: 200 x 300 comes out as
            // 300 x 200, and 200 x 100 as 100 x 200.
            prepared_pages parts =
                prepare_rescan(store->capture(), store->entry(1),
                               {{.w = 200, .h = 300}, {.x = 200, .w = 200, .h = 100}}, 90, {});
            ASSERT_EQ(store->add(IMG_MODE_VIRTUAL_RESCAN, 1, parts.pages, img_store::origin::scan), 2);
        }
        book.use_formats({"image", "preview", "foltif", "folpdf"});
        book.enqueue({.delete_job = FINALIZE_THEN_DELETE});
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));

        auto pictures = [&](const std::string &name) {
            // Read from standard input, as ImageMagick would interpret a percent sign in a file
            // name itself.
            return run_tool({"/bin/sh", "-c", "identify -format '%m %wx%h ' - <\"$0\"",
                             book.destination + "/100%off-" + name})
                .output;
        };
        EXPECT_EQ(pictures(std::string("0001.") + extension), kind + std::string(" 300x200 "));
        EXPECT_THAT(pictures(std::string("0002.") + extension), testing::EndsWith(" 100x200 "));
        EXPECT_EQ(pictures("multi-page.tif"), "TIFF 300x200 TIFF 100x200 ");
        // 300 and 100 pixels at 300 dpi: 300 / 300 * 72 = 72 points and 100 / 300 * 72 = 24
        // points.
        EXPECT_EQ(page_widths(book.destination + "/100%off-multi-page.pdf"), "72 24 ");
    }
}

TEST_F(Finalize, AnImportedTiffKeepsItsCodingWhenItIsTurned) {
    // A case has the TIFF compression number, the bits per pixel and the name of the coding
    // expected after the turn. 4 and 5 keep theirs, while 32773, which is PackBits, comes out as
    // LZW.
    for (auto [coding, bits, name] : {std::tuple(4, 1, "Group4"), {5, 24, "LZW"}, {32773, 8, "LZW"}}) {
        scanned_job book(root / name + std::to_string(coding), 0);
        write_tiff(root / "scan", {.width = 400, .height = 300, .bits = bits, .compression = coding});
        book.import_page(root / "scan");
        turn(book, 1);
        book.use_formats({"image"});
        book.enqueue();
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
        EXPECT_EQ(run_tool({"/usr/bin/identify", "-format", "%C %wx%h", book.destination + "/book-0001.tif"})
                      .output,
                  name + std::string(" 300x400"));
    }
}

// The scanner sends these twice: as a PDF file, which is delivered, and as a TIFF file to work with.
TEST_F(Finalize, PagesScannedAsPdfComeOutAsPdfWhateverWasDoneToThem) {
    scanned_job book(root / "pdf", 0);
    const std::string tiff = root / "scan.tif", pdf = root / "scan.pdf", info = root / "scan.info";
    // The working image: JPEG inside TIFF (compression 7), 400 pixels wide, which is 96 points at
    // 300 dpi and 72 when turned.
    write_tiff(tiff, {.width = 400, .height = 300, .compression = 7});
    ASSERT_EQ(run_tool({"folpdf", "-outfile", pdf, tiff}).status, 0);
    write_file(info, "version=2\nstring format \"pdf\"\nint image_dpi 300\n"
                     "string settings \"fileformat:pdf+pdf_compr:jpeg\"\n");
    // One page made of three files under one type: the image to work with, the PDF as the special
    // file that is delivered in its place, and the info.
    const img_page_data_t scan = {{tiff, IMG_DATA_IMAGE, IMG_ACTION_COPY, IMG_TYPE_PDF},
                                  {pdf, IMG_DATA_SPECIAL, IMG_ACTION_COPY, IMG_TYPE_PDF},
                                  {info, IMG_DATA_INFO, IMG_ACTION_COPY, IMG_TYPE_PDF}};
    ASSERT_EQ(img_store::open(book.place.capture_path)
                  ->add(IMG_MODE_APPEND, 0, std::vector(3, scan), img_store::origin::scan),
              3);
    // Page 1 is left as scanned, page 2 stays turned, and page 3 is turned and turned back, so
    // that it has to deliver its own PDF again.
    turn(book, 2);
    turn(book, 3);
    ASSERT_TRUE(img_store::open(book.place.capture_path)->undo_rescan(3, false));

    texts formats;
    for (image_files_info_t &format : book.definition.formats) {
        format.name = format.prefix + (format.multipage ? "" : "-%d(page_number)");
        if (format.prefix != "preview")
            formats.push_back(format.prefix);
    }
    book.use_formats(formats);
    auto check_images = [&] {
        // The destination is emptied first, so a file left by an earlier call cannot pass for a
        // new one.
        book.enqueue({.del_dst_dir = 1});
        ASSERT_EQ(finalize_create_job_file(book.id), 0) << read_file(book.in_capture("log/create.log"));
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
        EXPECT_EQ(read_file(book.destination + "/image-1.pdf"), read_file(pdf));
        EXPECT_EQ(page_widths(book.destination + "/image-2.pdf"), "72 ");
        EXPECT_EQ(read_file(book.destination + "/image-3.pdf"), read_file(pdf));
    };
    check_images();
    for (auto [name, widths] : {std::pair("pdf-2", "72 "),
                                {"tesseract-1", "96 "},
                                {"tesseract-2", "72 "},
                                {"folpdf", "96 72 96 "},
                                {"tesseract_mpage", "96 72 96 "}})
        EXPECT_EQ(page_widths(book.destination + '/' + name + ".pdf"), widths) << name;
    EXPECT_EQ(
        run_tool({"/usr/bin/identify", "-format", "%C %wx%h ", book.destination + "/foltif.tif"}).output,
        "JPEG 400x300 JPEG 300x400 JPEG 400x300 ");

    // Without its lists the store has to work out the pages anew from the files, including which
    // page has a PDF and that page 2 was turned. The deliveries are then checked once more.
    for (const char *file : {"file-list", "file-list-trace"})
        ASSERT_TRUE(fs::remove(book.in_capture(file)));
    ASSERT_TRUE(img_store::open(book.place.capture_path)->was_rebuilt());
    book.use_formats({"image"});
    check_images();

    // With this variable set, the PDF from the scanner is passed over and the TIFF files are
    // delivered. The turned page keeps its JPEG coding.
    book.definition.functions[0].init += "  int __finalize_ignore_special__ = 1;\n";
    book.save();
    book.enqueue({.del_dst_dir = 1});
    ASSERT_EQ(finalize_create_job_file(book.id), 0);
    ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
    EXPECT_THAT(names_in(book.destination), ElementsAre("image-1.tif", "image-2.tif", "image-3.tif"));
    EXPECT_EQ(run_tool({"/usr/bin/identify", "-format", "%m %C", book.destination + "/image-2.tif"}).output,
              "TIFF JPEG");
}

// The date in its name has changed since the question.
TEST_F(Finalize, DeleteSparesAFolderThatWasNotShown) {
    fs::create_directories(job.destination);
    write_file(job.destination + "/note", "somebody's");
    // Deleting holds for the folder that the question showed. Here that was yesterday and the
    // destination is another, so the file already in it stays and the run still succeeds.
    EXPECT_EQ(finalize({.del_dst_dir = 1, .shown = {.images = job.out + "/yesterday"}}), 0) << logs();
    EXPECT_EQ(read_tree(job.destination)["note"], "somebody's");
}

TEST_F(Finalize, AnImportedPageIsRecognisedAtItsOwnResolution) {
    write_jpeg(root / "plate", {.dpi = 600});
    job.import_page(root / "plate");
    job.use_formats({"tesseract"});
    ASSERT_EQ(build(), 0) << logs();
    EXPECT_THAT(read_file(job.in_capture("finalize.job")),
                testing::ContainsRegex("0004-ocr[^\n]* --dpi 300 .*0005-ocr[^\n]* --dpi 600 "));
}

// Some scanners leave the place open that leads to a next page.
TEST_F(Finalize, AScanWithAnOpenPlaceForANextPageIsDeliveredAsItIs) {
    write_tiff(root / "scan");
    std::string tiff = read_file(root / "scan");
    std::uint32_t directory = 0;
    std::uint16_t entries = 0;
    // In a TIFF file bytes 4 to 7 hold the offset of the first directory. This starts with a
    // 16-bit count of entries of 12 bytes, and the offset of the next directory follows them, so
    // it lies at directory + 2 + 12 * entries.
    std::memcpy(&directory, &tiff[4], sizeof directory);
    std::memcpy(&entries, &tiff[directory], sizeof entries);
    // The four bytes now give an offset far behind the end of the file. replace() changes tiff
    // itself, so the comparison at the end is with the altered file and shows that nothing was
    // repaired.
    write_file(root / "scan", tiff.replace(directory + 2 + 12 * entries, 4, 4, '\x0e'));
    scanned_job book(root / "open", 0);
    book.import_page(root / "scan");
    book.use_formats({"image"});
    book.enqueue({.delete_job = FINALIZE_THEN_DELETE});
    ASSERT_EQ(finalize_create_job_file(book.id), 0);
    EXPECT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
    EXPECT_EQ(read_file(book.destination + "/book-0001.tif"), tiff);
}

TEST_F(Finalize, APageThatIsTooLargeForTheOcrProgramIsRecognisedToo) {
    write_tiff(root / "scroll.tif", {.width = 40000, .height = 300, .bits = 8, .dpi = 300});
    job.import_page(root / "scroll.tif");
    job.use_formats({"tesseract_mpage"});
    ASSERT_EQ(finalize(), 0) << logs();
    const std::string pdf = job.destination + "/" + names_in(job.destination).at(0);
    // At 300 dpi a page of 40000 pixels is 40000 / 300 * 72 = 9600 points wide. The PDF has to
    // keep that size, and the image in it the full 40000 pixels.
    EXPECT_THAT(page_widths(pdf), HasSubstr(" 9600 "));
    EXPECT_TRUE(run_tool({"/usr/bin/pdfimages", "-list", pdf}).says(" 40000   300 ")) << "itself";
}

TEST_F(Finalize, EveryTiffIsRecognised) {
    // One scan in tiles and one with its colours in separate planes. Both are delivered unchanged
    // as images and get through OCR with a width of 400 / 300 * 72 = 96 points.
    for (const sample_image &page : {sample_image{.width = 400, .height = 300, .tile = 64},
                                     {.width = 400, .height = 300, .planar_separate = true}}) {
        scanned_job book(root / std::to_string(page.tile), 0);
        write_tiff(root / "scan", page);
        book.import_page(root / "scan");
        for (image_files_info_t &format : book.definition.formats)
            format.name = format.prefix;
        book.use_formats({"image", "tesseract", "tesseract_mpage"});
        book.enqueue();
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
        EXPECT_EQ(read_file(book.destination + "/image.tif"), read_file(root / "scan"));
        for (const char *name : {"tesseract.pdf", "tesseract_mpage.pdf"})
            EXPECT_EQ(page_widths(book.destination + '/' + name), "96 ") << name;
    }
}

TEST_F(Finalize, AJobThatIsOpenElsewhereIsLeftAloneAndCannotBeOpenedMeanwhile) {
    {
        // The lock stands for another program that has the job open. Both stages are refused with
        // 39 while it is held, and the build succeeds once it is released.
        std::unique_ptr<tvk_lock_t> other_program = img_list_lock(job.place.capture_path);
        EXPECT_EQ(build({.delete_job = FINALIZE_ONLY_DELETE}), 39);
        other_program.reset();
        ASSERT_EQ(build({.delete_job = FINALIZE_ONLY_DELETE}), 0);
        other_program = img_list_lock(job.place.capture_path);
        EXPECT_EQ(finalize_exec_job_file(job.id, outcome), 39);
    }
    // The stop test serves as a probe: it is called while a stage is at work and tries to open the
    // job. A success would answer with a pause and so turn the expected 0 into something else.
    auto try_to_open = [&](int, int) {
        return img_store::open(job.place.capture_path) ? FINALIZE_PAUSED : 0;
    };
    job.enqueue();
    EXPECT_EQ(finalize_create_job_file(job.id, try_to_open), 0);
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome, try_to_open), 0);
    EXPECT_TRUE(img_store::open(job.place.capture_path));
}

TEST_F(Finalize, APageAddedDuringAPauseIsNotDeleted) {
    ASSERT_EQ(build({.delete_job = FINALIZE_THEN_DELETE}), 0);
    // The command file is already built and knows four pages. The second build accepts it as it
    // is, and it is the execution that notices the fifth page and ends with 38, with the images
    // still there.
    job.import_page(job.image_of(1));
    ASSERT_EQ(finalize_create_job_file(job.id), 0);
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome), 38);
    EXPECT_EQ(names_in(job.in_capture("images")).size(), 5u);
}

TEST_F(Finalize, AfterAPowerCutTheOutputsAreMadeAgain) {
    name_images("%d(page_number)");
    ASSERT_EQ(build(), 0);
    ASSERT_EQ(finalize_exec_job_file(job.id, outcome,
                                     [](int, int page) { return page == 3 ? FINALIZE_PAUSED : 0; }),
              FINALIZE_PAUSED);
    // As if the power had failed in place of the pause.
    const auto ticket = ktl_cfg_open(finalize_marker_path(job.id, finalize_marker::job), 0);
    // A boot id other than the present one tells that the machine has restarted, and position 0
    // that no statement is known to have reached the disk. Going on from the pause would leave the
    // files cut below as they are.
    ktl_cfg_id_set_str(&ticket->item, FINALIZE_KEY_MACHINE, "this-host earlier-boot-id");
    ktl_cfg_id_set_int(&ticket->item, FINALIZE_KEY_SAFE_POSITION, 0);
    ASSERT_EQ(ktl_cfg_write(ticket.get()), 0);
    for (const char *name : {"/1.jpg", "/3.jpg"})
        fs::resize_file(job.destination + name, 10);
    ASSERT_EQ(finalize_exec_job_file(job.id, outcome), 0);
    for (int page : {1, 2, 3, 4})
        EXPECT_TRUE(read_file(ktl::format("%s/%d.jpg", job.destination.c_str(), page))
                    == read_file(job.image_of(page)))
            << page;
}

TEST_F(Finalize, SelectionsChooseAndNumberThePages) {
    name_images("%d(page_number)");
    make_placeholder(1);
    job.change_entry(3, [](img_list_entry_t &entry) { entry.uflags = IMG_UFLAG_MARKED; });
    // Page 1 is a placeholder and page 3 is marked. With all images page 1 uses up number 1, so
    // page 3 is 3.jpg; counted among the marked it is 1.jpg, with normal numbers 3.jpg again, and
    // without placeholders it is the second, 2.jpg. The last column names the file that must hold
    // page 3.
    const std::tuple<int, texts, std::string> cases[] = {
        {FINALIZE_ALL_IMAGES, {"2.jpg", "3.jpg", "4.jpg"}, "3.jpg"},
        {FINALIZE_MARKED_IMAGES, {"1.jpg"}, "1.jpg"},
        {FINALIZE_MARKED_IMAGES_NORMAL, {"3.jpg"}, "3.jpg"},
        {FINALIZE_WITHOUT_PLACEHOLDER, {"1.jpg", "2.jpg", "3.jpg"}, "2.jpg"}};
    for (const auto &[selection, names, third_page] : cases) {
        ASSERT_EQ(finalize({.selection = selection, .del_dst_dir = 1}), 0) << logs();
        EXPECT_EQ(names_in(job.destination), names);
        EXPECT_EQ(read_file(job.destination + '/' + third_page), read_file(job.image_of(3)));
    }
    job.change_entry(3, [](img_list_entry_t &entry) { entry.uflags = 0; });
    // Nothing is marked any more, so the build ends with 84 before the destination is deleted; the
    // three files are those of the last case.
    EXPECT_EQ(finalize({.selection = FINALIZE_MARKED_IMAGES, .del_dst_dir = 1}), 84);
    EXPECT_EQ(names_in(job.destination).size(), 3u) << "an empty selection took the delivery";
}

TEST_F(Finalize, FilesAreNamedAfterWhoeverAskedForThem) {
    name_images("%s(ktl_login_name)-%s(ktl_current_user)-%s(ktl_finalize_user)-%d(page_number)");
    modes_set_user("anna");
    job.enqueue();
    // The request keeps the user of the moment it was made, so a later login does not change the
    // names.
    modes_set_user("bert"); // has logged in since
    ASSERT_EQ(finalize_create_job_file(job.id), 0) << logs();
    ASSERT_EQ(finalize_exec_job_file(job.id, outcome), 0) << logs();
    EXPECT_EQ(names_in(job.destination).front(), "anna-anna-anna-1.jpg");
    modes_set_user("None");
}

TEST_F(Finalize, OnlyACompleteCommandFileIsReused) {
    ASSERT_EQ(build(), 0);
    std::string file = job.in_capture("finalize.job"), whole = read_file(file);
    write_file(file + ".pos", "1234");
    // A stop test that stops at once has no effect here: the complete file is taken as it is,
    // without being built again. The position of an execution that was under way stays with it.
    EXPECT_EQ(finalize_create_job_file(job.id, [](int, int) { return FINALIZE_STOPPED; }), 0);
    EXPECT_TRUE(fs::exists(file + ".pos"));

    // One byte less makes the file incomplete. It has to be built afresh, and when that is broken
    // off neither the old file, its position nor the temporary one may remain, since the position
    // counts in a file that is gone.
    fs::resize_file(file, whole.size() - 1);
    EXPECT_EQ(finalize_create_job_file(job.id, [](int, int page) { return page == 2 ? FINALIZE_PAUSED : 0; }),
              FINALIZE_STOPPED);
    EXPECT_FALSE(fs::exists(file) || fs::exists(file + ".pos")
                 || fs::exists(job.in_capture("finalize-cmd.job-tmp")));
    EXPECT_EQ(finalize_create_job_file(job.id), 0);
    EXPECT_EQ(read_file(file), whole);
}

TEST_F(Finalize, AnInterruptEndsTheScriptAndLeavesNoCommandFile) {
    // The end of this trace log is computed after the last page, and may be missing without an error.
    job.definition.trace_log = {.on = true, .entry_schema = 9, .postfix = "end"};
    job.use_formats({"image"});
    // Interrupts before the start, in the middle and after the last page. The stop test itself
    // returns 0, so the flag alone ends the build.
    for (int last_page : {0, 2, 4}) {
        ktl::stop_flag interrupt;
        auto raise_after = [&](int, int page) {
            if (page == last_page)
                interrupt.set();
            return 0;
        };
        raise_after(0, 0);
        job.enqueue();
        EXPECT_EQ(finalize_create_job_file(job.id, raise_after, &interrupt), FINALIZE_STOPPED) << last_page;
        EXPECT_FALSE(fs::exists(job.in_capture("finalize.job")));
    }
    EXPECT_EQ(finalize(), 0) << logs();
}

TEST_F(Finalize, AFunctionThatBreaksOffFailsTheJob) {
    // Text files are switched on so that the two functions for them are called as well.
    job.definition.text_files = {.on = true, .file = "%d(page_number).txt", .entry = "text"};
    name_images("%d(page_number)");
    const std::string file = job.dir + "/num-script", script = read_file(file);
    for (std::string function : {"init_script", "init_finalize", "__func_user_page_indexe__",
                                 "__func_text_file__", "__func_text_entry__"}) {
        // Starts from the saved script each time, so one function is broken at a time. Where
        // image_pos is not 1 it puts a text into page_number, which the file names use as a
        // number.
        write_file(file, script + "function " + function + " { if image_pos != 1 page_number = \"x\"; }");
        EXPECT_EQ(build({.delete_job = FINALIZE_THEN_DELETE}), FINALIZE_ERR_EXECUTE) << function;
        EXPECT_FALSE(fs::exists(job.in_capture("finalize.job")));
    }
}

TEST_F(Finalize, RefusesNamesThatClashOrWouldChangeACommand) {
    // A title that becomes part of file names. Spaces, apostrophes and letters with accents pass,
    // a quote or a line break would end a text in the command file and gives 68, and a way out of
    // the destination into the captures gives 67.
    const std::pair<std::string, int> cases[] = {{"it's: été 1", 0},
                                                 {"x\" delete_dir \"/y", 68},
                                                 {"x\ny", 68},
                                                 {"../../capture/" + job.id + "/images/", 67}};
    name_images("%s(title)%d(page_number)");
    for (const auto &[title, result] : cases) {
        job.set_value("title", title);
        EXPECT_EQ(finalize(), result) << title;
        EXPECT_FALSE(fs::exists(job.in_capture("finalize.job")));
    }
    job.set_value("title", "it's: été 1");
    // With merge the files of the first case are still there and must not be overwritten. The
    // title it's: été 1 and page 2 make it's: été 12.jpg, which is one of them.
    EXPECT_EQ(build({.merge = 1}), 73);
    EXPECT_THAT(logs(), HasSubstr("ERROR(45): File >" + job.destination + "/it's: été 12.jpg< exist"));
    name_images("same");
    EXPECT_EQ(build(), 73);
}

TEST_F(Finalize, RefusesADestinationThatWouldTakeTheCaptures) {
    // A second way to the same folder: the check has to follow the link, or link/capture would not
    // be recognised as the captures.
    fs::create_directory_symlink(root.path(), root / "link");
    for (const std::string &folder :
         texts{"/", root.path(), job.place.capture_path, job.in_capture("out"), root / "link/capture"}) {
        job.definition.image_path = folder;
        job.save();
        EXPECT_EQ(build({.del_dst_dir = 1}), 67) << folder;
    }
    job.definition.image_path = root / "link/out"; // in which the books of all jobs lie
    job.save();
    EXPECT_EQ(build({.del_dst_dir = 1}), 67);
    EXPECT_EQ(build(), 0) << logs();
}

TEST_F(Finalize, DeletePreviousTakesOnlyWhatTheLastRunMade) {
    name_images("old/%d(page_number)");
    ASSERT_EQ(finalize(), 0);
    write_file(job.destination + "/foreign", "");
    // The second run makes other names. The four files under old go, and with them the folder
    // itself, while foreign, which neither run has made, stays.
    name_images("%d(page_number)");
    ASSERT_EQ(finalize({.delete_previous = 1}), 0);
    EXPECT_THAT(names_in(job.destination), ElementsAre("1.jpg", "2.jpg", "3.jpg", "4.jpg", "foreign"));
}

// A page is deleted between two runs of a job: b-4 is not made again, and may be all that there is of it.
TEST_F(Finalize, WhatOnlyAnEarlierRunHasMadeStaysAndIsCounted) {
    // meanwhile is what happens between the two runs and may be empty; counted is how many files
    // of the first run are still there and not made again.
    const struct {
        const char *what;
        finalize_ticket_t request;
        std::function<void(scanned_job &)> meanwhile;
        int counted;
    } cases[] = {
        {"overwritten", {}, {}, 1},
        {"and the captures deleted", {.delete_job = FINALIZE_THEN_DELETE}, {}, 1},
        {"in another format", {}, [](scanned_job &book) { book.use_formats({"folpdf"}); }, 4},
        {"marked images", {.selection = FINALIZE_MARKED_IMAGES}, {}, 0},
        {"a page of another job in the place of the last",
         {},
         [](scanned_job &book) { write_file(book.destination + "/b-4.jpg", "of another job"); },
         0},
        {"another destination",
         {},
         [](scanned_job &book) {
             book.definition.image_path = book.out + "/second";
             book.save();
         },
         0},
    };
    for (int number = 0; const auto &[what, request, meanwhile, counted] : cases) {
        SCOPED_TRACE(what);
        scanned_job book(root / std::to_string(number++), 4);
        book.definition.formats[0].name = "b-%d(page_number)";
        book.use_formats({"image"});
        book.enqueue();
        ASSERT_EQ(finalize_create_job_file(book.id), 0);
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0);
        if (meanwhile)
            meanwhile(book);
        book.change_entry(3, [](img_list_entry_t &entry) { entry.uflags = IMG_UFLAG_MARKED; });
        // Leaves three pages, numbered b-1 to b-3 by the second run, so b-4 is over. In folpdf
        // none of the four images is made again, which gives 4; a file that has since been
        // replaced, a partial selection or another destination gives 0.
        ASSERT_TRUE(img_store::open(book.place.capture_path)->remove(2));
        book.enqueue(request);
        ASSERT_EQ(finalize_create_job_file(book.id), 0) << read_file(book.in_capture("log/create.log"));
        ASSERT_EQ(finalize_exec_job_file(book.id, outcome), 0) << read_file(book.in_capture("log/exec.log"));
        EXPECT_TRUE(fs::exists(book.destination + "/b-4.jpg"));
        EXPECT_EQ(finalize_read_ticket(book.id, finalize_marker::job)->leftovers, counted);
    }
}

TEST_F(Finalize, TraceLogsGroupTheirEntries) {
    job.definition.trace_log = {.on = true,
                                .prefix = "<",
                                .entry_prefix = "(",
                                .entry = "%d(page_number)",
                                .entry_postfix = ")",
                                .postfix = ">"};
    // With 2 pages per entry just pages 2 and 4 are written. With 2 entries per group the entry
    // prefix and postfix enclose pairs, (12)(34); with 3 the last group is closed though it holds
    // a single entry, (123)(4). 0 leaves the groups out.
    auto trace = [&](int pages_per_entry, int entries_per_group) {
        job.definition.trace_log.schema = pages_per_entry;
        job.definition.trace_log.entry_schema = entries_per_group;
        job.use_formats({});
        EXPECT_EQ(finalize(), 0) << logs();
        std::string text = read_file(job.destination + "/book.idx");
        std::erase(text, '\n');
        return text;
    };
    EXPECT_EQ(trace(1, 0), "<1234>");
    EXPECT_EQ(trace(2, 0), "<24>");
    EXPECT_EQ(trace(1, 2), "<(12)(34)>");
    EXPECT_EQ(trace(1, 3), "<(123)(4)>");
    EXPECT_EQ(trace(2, 1), "<(2)(4)>");
    EXPECT_EQ(trace(2, 3), "<()>");
    // Placeholders get no entry but still count, so the other pages keep 2 and 3.
    make_placeholder(1);
    make_placeholder(4);
    EXPECT_EQ(trace(1, 0), "<23>");
}

TEST_F(Finalize, TextFilesAndTheBatchScriptComeForEveryPage) {
    // The script writes its seventh and eighth argument beside the file named by its second: the
    // page's image, counted from 0, and the job's name. Page 3 therefore gives 0000/0002.
    write_file(root / "batch", "echo $7 $8 >\"$2.seen\"");
    job.definition.text_files = {
        .on = true, .file = "%d(page_number).txt", .entry = "%s(title) %d(page_number)"};
    job.definition.finalize_batch = root / "batch";
    // In the content of a text file quotes, line breaks and backslashes are allowed and have to
    // come out unchanged.
    job.set_value("title", "\"two\"\n\\lines");
    name_images("%d(page_number)");
    std::shared_ptr<ktl_cfg_t> definition = ktl_cfg_open(job.dir + "/job", 0);
    ktl_cfg_id_set_str(&definition->item, "Job.JobName", "renamed");
    ASSERT_EQ(ktl_cfg_write(definition.get()), 0);
    ASSERT_EQ(finalize(), 0) << logs();
    EXPECT_EQ(read_file(job.destination + "/3.txt"), "\"two\"\n\\lines 3");
    EXPECT_EQ(read_file(job.destination + "/3.jpg.seen"), "0000/0002 renamed\n");
}

TEST_F(Finalize, DeletingLeavesTheOutputsAndTheLog) {
    for (auto [mode, state] : {std::pair(FINALIZE_THEN_DELETE, FINALIZE_FINALIZED_DELETED),
                               {FINALIZE_ONLY_DELETE, FINALIZE_DELETED}}) {
        scanned_job doomed(root / std::to_string(mode), 2);
        doomed.enqueue({.delete_job = mode});
        ASSERT_EQ(finalize_create_job_file(doomed.id), 0);
        EXPECT_EQ(finalize_exec_job_file(doomed.id, outcome), 0);
        EXPECT_EQ(outcome, state);
        EXPECT_EQ(names_in(doomed.destination).size(), mode == FINALIZE_THEN_DELETE ? 3u : 0u);
        EXPECT_FALSE(fs::exists(doomed.place.capture_path) || fs::exists(doomed.place.job_file));
        // The log folder in the captures is gone with them; the execution's log is to be found
        // under path_tmp by the job's id.
        EXPECT_THAT(read_file(KTL_ENV->path_tmp + '/' + doomed.id + "/log/exec.log"), HasSubstr(" Ready\n"));
    }
}

// By the job file that it names, which lies in the home where somebody asked for it.
TEST_F(Finalize, ARequestIsCarriedOutInItsOwnHomeAlsoAfterThatHasMoved) {
    // here is a link to the present home, original a different home that has this job's file, and
    // moved a folder that does not exist. A request from original is refused, one through the link
    // is recognised as this home's, and one from a home that has vanished is taken up here.
    const fs::path here = env.home / "here", original = root / "original", moved = root / "moved";
    fs::create_directory_symlink(KTL_ENV->home, here);
    fs::create_directories(original / "jobs");
    fs::copy_file(job.place.job_file, original / "jobs" / (job.id + ".ktl-job"));
    for (const auto &[home, result] :
         {std::pair(original, int(FINALIZE_ERR_OTHER_HOME)), {here, 0}, {moved, 0}}) {
        SCOPED_TRACE(home);
        // Where the request is to be carried out, the capture path points to a folder that does
        // not exist, so the right one has to come from the job file.
        const finalize_ticket_t ticket{.jobid = job.id,
                                       .capture_path = job.place.capture_path + (result ? "" : "-before"),
                                       .ktl_job_file = home / "jobs" / (job.id + ".ktl-job"),
                                       .delete_job = FINALIZE_ONLY_DELETE};
        // Otherwise the command file of an earlier round could be accepted without a look at the
        // request.
        fs::remove(job.in_capture("finalize.job"));
        finalize_marker_remove(job.id, {finalize_marker::job});
        ASSERT_EQ(finalize_submit(ticket), finalize_submitted::queued);
        // The test takes the request from the queue by hand, turning the ticket into the job's
        // marker from which the builder reads it.
        finalize_marker_move(job.id, finalize_marker::ticket, finalize_marker::job);
        EXPECT_EQ(finalize_create_job_file(job.id), result);
    }
    EXPECT_EQ(finalize_exec_job_file(job.id, outcome), 0);
    EXPECT_FALSE(fs::exists(job.place.capture_path) || fs::exists(job.place.job_file));
}

// Of a job file that names a folder.
TEST_F(Finalize, ADeletionTakesOnlyWhatIsTheJobs) {
    const int deleted = FINALIZE_DELETED, finalized = FINALIZE_FINALIZED_DELETED;
    const struct {
        const char *what;
        int delete_job;
        std::function<void(const scanned_job &, finalize_ticket_t &)> prepare;
        int result, state;
        // captures_go says that nothing is at the ticket's path afterwards. It is therefore also
        // true for the disk that is off, where the folder was away from the start.
        bool job_file_goes, captures_go;
    } cases[] = {
        {"its own folder", FINALIZE_ONLY_DELETE, {}, 0, deleted, true, true},
        {"a folder of another name", FINALIZE_ONLY_DELETE,
         [&](const scanned_job &book, finalize_ticket_t &ticket) {
             fs::rename(book.place.capture_path, ticket.capture_path = root / "Documents");
         },
         0, deleted, true, false},
        {"the same after a finalize", FINALIZE_THEN_DELETE,
         [&](const scanned_job &book, finalize_ticket_t &ticket) {
             fs::rename(book.place.capture_path, ticket.capture_path = root / "Pictures");
         },
         0, finalized, true, false},
        {"on a disk that is off", FINALIZE_ONLY_DELETE,
         [](const scanned_job &book, finalize_ticket_t &) {
             fs::rename(book.place.capture_path, book.place.capture_path + "-away");
         },
         FINALIZE_ERR_NO_CAPTURES, 0, false, true},
        {"the same, to be finalized", FINALIZE_KEEP_JOB,
         [](const scanned_job &book, finalize_ticket_t &) {
             fs::rename(book.place.capture_path, book.place.capture_path + "-away");
         },
         FINALIZE_ERR_NO_CAPTURES, 0, false, true},
        {"its own, by the ticket of another", FINALIZE_ONLY_DELETE,
         [&](const scanned_job &, finalize_ticket_t &ticket) { ticket.ktl_job_file = job.place.job_file; },
         FINALIZE_ERR_READ_TICKET, 0, false, false},
    };
    for (int number = 0;
         const auto &[what, delete_job, prepare, result, state, job_file_goes, captures_go] : cases) {
        SCOPED_TRACE(what);
        scanned_job book(root / std::to_string(number++), 2);
        finalize_ticket_t ticket{.jobid = book.id,
                                 .capture_path = book.place.capture_path,
                                 .ktl_job_file = book.place.job_file,
                                 .delete_job = delete_job};
        if (prepare)
            prepare(book, ticket);
        // Written after prepare, so that the job file names the folder that the ticket now has.
        ASSERT_EQ(tvk_job_write_ktl_job(ticket.capture_path, book.place.job_file), 0);
        const file_tree images = read_tree(ticket.capture_path + "/images");
        ASSERT_EQ(finalize_submit(ticket), finalize_submitted::queued);
        finalize_marker_move(book.id, finalize_marker::ticket, finalize_marker::job);
        const int built = finalize_create_job_file(book.id);
        EXPECT_EQ(built ? built : finalize_exec_job_file(book.id, outcome), result);
        EXPECT_TRUE(result || outcome == state);
        EXPECT_EQ(fs::exists(book.place.job_file), !job_file_goes);
        EXPECT_EQ(fs::exists(ticket.capture_path), !captures_go);
        EXPECT_TRUE(captures_go || read_tree(ticket.capture_path + "/images") == images);
        EXPECT_EQ(names_in(book.destination).size(), delete_job == FINALIZE_THEN_DELETE ? 3u : 0u);
        EXPECT_TRUE(result || delete_job != FINALIZE_ONLY_DELETE || !fs::exists(ticket.capture_path + "/log"))
            << "it makes nothing there";
        EXPECT_TRUE(fs::exists(job.place.job_file));
    }
}

// Half a job would be of no use to anybody.
TEST_F(Finalize, ADeletionThatHasBegunIsNotStopped) {
    for (int mode : {FINALIZE_ONLY_DELETE, FINALIZE_THEN_DELETE}) {
        int result = FINALIZE_STOPPED;
        // Lets one more call of the stop test pass in each round until a run gets to its end, so
        // that a stop is tried at one point after the other.
        for (int statements = 0; result == FINALIZE_STOPPED; statements++) {
            SCOPED_TRACE(statements);
            scanned_job doomed(root / std::to_string(mode) + std::to_string(statements), 2);
            doomed.use_formats({"image"});
            doomed.enqueue({.delete_job = mode});
            ASSERT_EQ(finalize_create_job_file(doomed.id), 0);
            const file_tree images = read_tree(doomed.in_capture("images"));
            result = finalize_exec_job_file(doomed.id, outcome, [left = statements](int, int) mutable {
                return left-- > 0 ? 0 : FINALIZE_STOPPED;
            });
            // Either the stop was heeded, and job file and images are whole, or the deletion ran
            // to its end and both are gone. Nothing in between is accepted.
            ASSERT_EQ(result != 0, fs::exists(doomed.place.job_file));
            ASSERT_EQ(read_tree(doomed.in_capture("images")), result ? images : file_tree());
        }
        EXPECT_EQ(result, 0);
    }
}

TEST_F(Finalize, AnInterruptedDeletionNeverTouchesTheOutputsAgain) {
    // Breaks the run off at its first call of the stop test, then at the second, and so on. result
    // becomes 0 when the run ends before the call that would break it off, and that ends the loop.
    for (int statements = 0, result = 1; result != 0; statements++) {
        SCOPED_TRACE(statements);
        scanned_job doomed(root / std::to_string(statements), 1);
        doomed.use_formats({"image"});
        doomed.enqueue({.delete_job = FINALIZE_THEN_DELETE, .del_dst_dir = 1});
        ASSERT_EQ(finalize_create_job_file(doomed.id), 0);
        result = finalize_exec_job_file(doomed.id, outcome, [left = statements](int, int) mutable {
            return left-- ? 0 : FINALIZE_DESTROYED;
        });
        // Also after the whole run: the program may die before the marker changes.
        ASSERT_EQ(finalize_create_job_file(doomed.id), 0);
        // The second run has to finish the deletion. It must not begin with deleting the
        // destination again, since the images for a new delivery may already be gone.
        ASSERT_EQ(finalize_exec_job_file(doomed.id, outcome), 0);
        EXPECT_EQ(outcome, FINALIZE_FINALIZED_DELETED);
        EXPECT_THAT(names_in(doomed.destination), ElementsAre("book-0001.jpg"));
        EXPECT_FALSE(fs::exists(doomed.place.capture_path) || fs::exists(doomed.place.job_file));
    }
}

TEST_F(Finalize, ADamagedJobFailsAndKeepsItsCaptures) {
    const std::tuple<const char *, std::function<void(scanned_job &)>, int> cases[] = {
        {"image", [](scanned_job &damaged) { fs::remove(damaged.image_of(2)); }, 52},
        {"folpdf", [](scanned_job &damaged) { fs::resize_file(damaged.image_of(2), 0); }, 52},
        {"foltif",
         [](scanned_job &damaged) {
             fs::resize_file(damaged.image_of(2), fs::file_size(damaged.image_of(2)) - 1);
         },
         52},
        {"image",
         [](scanned_job &damaged) {
             // Page 2 then points to the image of page 1, as images are counted from 0.
             damaged.change_entry(2, [](img_list_entry_t &entry) { entry.image = "0000/0000"; });
         },
         56},
        {"image", [](scanned_job &damaged) { write_file(damaged.dir + "/job-index", ""); }, 27},
        {"image", [](scanned_job &damaged) { fs::remove(damaged.dir + "/job-index"); }, 27},
        {"image", [](scanned_job &damaged) { write_file(damaged.dir + "/job-index", "string shelf \"B\""); },
         27}, // its book would go to a folder that nobody chose
        {"image",
         [](scanned_job &damaged) {
             fs::create_directories(damaged.in_capture("cmd/0000"));
             write_file(damaged.in_capture("cmd/0000/0001"), "string \"");
         },
         27},
        {"image", [](scanned_job &damaged) { fs::remove(damaged.in_capture("info/0000/0001")); }, 54},
        {"image", [](scanned_job &damaged) { damaged.change_entry(2, [](auto &entry) { entry.flag = 0; }); },
         50},
        {"image", [](scanned_job &damaged) { fs::remove(damaged.in_capture("file-list")); }, 20},
        {"image", [](scanned_job &damaged) { write_file(damaged.dir + "/num-script", "function {"); }, 42},
        {"image", [](scanned_job &damaged) { write_file(damaged.dir + "/job-index", "string \""); }, 27},
        {"folpdf", [](scanned_job &damaged) { write_file(damaged.dir + "/jsign-pdf", "string \""); }, 27},
        {"none", [](scanned_job &) {}, 13},
        {"folpdf",
         [](scanned_job &damaged) {
             fs::create_directories(KTL_ENV->path_tmp + '/' + damaged.id);
             write_file(KTL_ENV->path_tmp + '/' + damaged.id + "/info", "no folder for the metadata");
         },
         98},
        {"image",
         [](scanned_job &damaged) {
             fs::remove_all(damaged.destination);
             write_file(damaged.destination, "no folder");
         },
         29}};
    for (int number = 0; const auto &[format, damage, expected] : cases) {
        SCOPED_TRACE(number);
        scanned_job damaged(root / std::to_string(number++), 3);
        damaged.use_formats({format});
        // An earlier delivery that the request asks to delete. It has to be there unchanged after
        // each failure, whichever stage finds the damage.
        fs::create_directories(damaged.destination);
        write_file(damaged.destination + "/earlier", "delivery");
        damage(damaged);
        // Taken after the damage, because the last case turns the destination into a file and that
        // is the state to keep.
        const file_tree delivered = read_tree(damaged.out);
        file_tree images = read_tree(damaged.in_capture("images"));
        damaged.enqueue({.delete_job = FINALIZE_THEN_DELETE, .del_dst_dir = 1});
        int result = finalize_create_job_file(damaged.id);
        EXPECT_EQ(result ? result : finalize_exec_job_file(damaged.id, outcome), expected);
        EXPECT_EQ(read_tree(damaged.in_capture("images")), images);
        EXPECT_EQ(read_tree(damaged.out), delivered);
    }
}

// No file can grow beyond the limit, as on a disk that is full.
TEST_F(Finalize, AFullDiskIsAnErrorWhereverItStrikes) {
    ASSERT_EQ(finalize(), 0);
    std::size_t pdf_size = fs::file_size(job.destination + "/book-multi-page.pdf");
    file_tree images = read_tree(job.in_capture("images"));
    // A write beyond the limit raises SIGXFSZ, which ends a program by default; with the signal
    // ignored the write fails with an error that can be reported.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    ::getrlimit(RLIMIT_FSIZE, &before);
    // About twelve limits, from 200 bytes up to a little below the size of the PDF, so that a PDF
    // of that size does not fit in any round.
    for (rlim_t bytes = 200; bytes < pdf_size - 100; bytes += pdf_size / 12) {
        job.enqueue({.delete_job = FINALIZE_THEN_DELETE, .del_dst_dir = 1});
        // Lowers the soft limit and leaves the hard one, so that it can be raised again. It holds
        // for the two stages; queueing the request is outside it.
        rlimit limit{bytes, before.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        bool failed = finalize_create_job_file(job.id) != 0 || finalize_exec_job_file(job.id, outcome) != 0;
        ::setrlimit(RLIMIT_FSIZE, &before);
        EXPECT_TRUE(failed) << bytes;
        ASSERT_EQ(read_tree(job.in_capture("images")), images) << bytes;
    }
}

TEST(RescanRecovery, ConvertsToTheFormatOfTheFirstScan) {
    temp_dir dir;
    // A case has the format and settings for the info file and the options expected. The
    // compression is found wherever it stands in the settings, and is none for a TIFF that names
    // no coding. The last format contains a quote that would start a new argument; it is dropped,
    // which leaves options and extension empty.
    const std::tuple<const char *, const char *, std::string> cases[] = {
        {"tif", "tiff_compr:lzw+colormode:grayscale",
         " -format tiff -compress lzw  -colorspace gray -depth 8  -define tiff:predictor=1"},
        {"tif", "colormode:lineart+tiff_compr:g4", " -format tiff -compress group4   -monochrome -depth 1 "},
        {"tif", "dpi:300", " -format tiff -compress none  "},
        {"png", "colormode:photo", ""},
        {"jpg\\\" -write \\\"x", "", ""}};
    for (auto [extension, settings, options] : cases) {
        write_file(dir / "info",
                   ktl::format("version=2\nstring format \"%s\"\nint format_id 7\nstring settings \"%s\"\n",
                               extension, settings));
        const auto recovery = ktl::finalize::rescan_recovery(dir / "info", "", "");
        EXPECT_EQ(recovery.options, "-define filename:literal=true " + options);
        EXPECT_EQ(recovery.extension, std::strlen(extension) == 3 ? extension : "");
    }
    write_tiff(dir / "page", {.bits = 1, .compression = 4});
    // With no info file the TIFF format is recognised from the page itself; no compression is
    // asked for, although this page is written with coding 4.
    EXPECT_EQ(ktl::finalize::rescan_recovery(dir / "no info", dir / "page", dir / "page").options,
              "-define filename:literal=true  -format tiff -compress none  ");
}

} // namespace
