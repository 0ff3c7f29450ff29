// Changed pages on their way back to the format of their scan: the work that is spared must not show.
#include "base/core/format.h"
#include "base/process/argv.h"
#include "finalize/page_conversion.h"
#include "img-list/page_info.h"
#include "img-list/page_work.h"
#include "test-finalize/command_run.h"
#include "test-images/images.h"
#include "test-support/run_tool.h"

#include <filesystem>

namespace {

using namespace ktl::test;
using ktl::finalize::conversion_of;
using ktl::finalize::rescan_recovery;
using texts = std::vector<std::string>;

// With the options that name everything that the scan was.
TEST(PageConversion, MakesTheFilesThatAllOptionsWouldMake) {
    environment env;
    temp_dir root{"/dev/shm"};
    // Runs the real ImageMagick and returns the bytes of the file made. A warning fails the test,
    // as no output is expected.
    auto convert = [](const std::string &source, const std::string &options, const std::string &file) {
        texts command = gen_argv("/usr/bin/convert \"" + source + "\" " + options);
        // Added as an argument of its own, the path needs no quotes, and the prefix makes it a
        // TIFF whatever the name ends in.
        command.push_back("tif:" + file);
        EXPECT_EQ(run_tool(command).output, "");
        return read_file(file);
    };
    const struct {
        const char *what, *change;
        int bits;
        bool zero_is_white = false;
        double degrees = 90;
        void (*write)(const std::string &, const sample_image &) = write_tiff;
    } pages[] = {{"lineart", "", 1},
                 {"lineart, zero is white", "", 1, true},
                 {"black", "-evaluate set 0", 1},
                 {"white", "-evaluate set 100%", 1},
                 {"two colours", "-colorspace sRGB +level-colors navy,ivory -type Palette -depth 1", 1},
                 {"grey", "", 8},
                 {"grey, zero is white", "", 8, true},
                 {"grey PNG, slightly turned", "", 8, false, 3, write_png},
                 {"grey BMP", "", 8, false, 90, write_bmp},
                 {"white in grey", "-evaluate set 100% -type Grayscale -depth 8", 8},
                 {"colour", "", 24},
                 {"colour without any", "-modulate 100,0 -type TrueColor", 24},
                 {"16 bits", "", 16}};
    // The name as it stands in the scan's settings, and the options for it. The %s takes those of
    // the colour mode; for jpeg they come after -colorspace sRGB, so that a gray mode has the last
    // word.
    const std::pair<const char *, const char *> codings[] = {{"none", "none %s"},
                                                             {"g4", "group4 %s"},
                                                             {"lzw", "lzw %s -define tiff:predictor=1"},
                                                             {"deflate", "zip %s -define tiff:predictor=1"},
                                                             {"jpeg", "jpeg -colorspace sRGB %s"}};
    const std::pair<const char *, const char *> modes[] = {
        {"lineart", "-monochrome -depth 1"}, {"grayscale", "-colorspace gray -depth 8"}, {"truecolor", ""}};
    // It starts without pages and gets one more in each round, so the entry at count() is the page
    // just imported.
    scanned_job book(root.path(), 0);
    int copied = 0;
    for (const auto &page : pages) {
        // The name stays scan.tif also for the pages written as PNG and BMP, so the content must
        // decide what they are.
        const std::string scan = root / "scan.tif", info = root / "info";
        // Neither side is a multiple of 8: at one bit per pixel a row of 101 takes 12 bytes and 5
        // bits, so padding is part of the comparison, also after a quarter turn.
        page.write(scan,
                   {.width = 101, .height = 67, .bits = page.bits, .zero_is_white = page.zero_is_white});
        // Source and target are the same file here: the sample is replaced by its changed form
        // before it is imported.
        if (*page.change)
            convert(scan, page.change, scan);
        book.import_page(scan);
        // Opened anew in each round, after the import, so that the new page is in it.
        const std::unique_ptr<img_store> store = img_store::open(book.place.capture_path);
        const prepared_pages turned =
            prepare_rescan(store->capture(), store->entry(store->count()), {}, page.degrees, {});
        ASSERT_EQ(turned.error, "");
        const std::string &stored =
            *std::ranges::find(turned.pages[0], IMG_DATA_IMAGE, &img_data_t::typ)->file;
        // 13 pages, 5 codings and 3 modes make 195 combinations. Leaving out g4 for the 8 pages of
        // more than one bit takes away 24, and 171 remain.
        for (auto [coding, coding_options] : codings)
            for (auto [mode, mode_options] : modes) {
                SCOPED_TRACE(ktl::format("%s, %s, %s", page.what, coding, mode));
                if (std::string(coding) == "g4" && page.bits > 1)
                    continue; // stays uncompressed
                write_file(info, ktl::format("version=2\nstring format \"tif\"\nint format_id 7\n"
                                             "string settings \"colormode:%s+tiff_compr:%s\"\n",
                                             mode, coding));
                // The scanner has ignored that setting.
                const bool has_more = (std::string(mode) == "lineart" && page.bits > 1)
                                      || (std::string(mode) == "grayscale" && page.bits > 16);
                // For a page that has more than the mode allows, the full options leave the mode
                // out: a page of 8 bits scanned as "lineart" must stay grey. One of 16 bits still
                // counts as grey, one of 24 does not.
                const std::string options = rescan_recovery(info, stored, scan).options,
                                  all = "-define filename:literal=true -format tiff -compress "
                                        + ktl::format(coding_options, has_more ? "" : mode_options);
                // Equal argument lists would give equal files, so the two conversions are run just
                // where something has been spared.
                if (gen_argv(options) == gen_argv(all))
                    continue;
                const std::string wanted = convert(stored, all, root / "wanted");
                EXPECT_TRUE(convert(stored, options, root / "made") == wanted) << options;
                // x and y are mere names, as nothing is run here. If the command counts as one
                // that keeps its source, the stored file itself must already be, byte for byte,
                // what the full options make.
                if (conversion_of(gen_argv("convert x " + options + " tif:y"), "y")->keeps_source()) {
                    EXPECT_TRUE(read_file(stored) == wanted) << "copied";
                    copied++;
                }
            }
    }
    EXPECT_EQ(copied, 28); // or changed pages are stored in another coding than the scans of their kind
}

// A script named convert stands first in PATH and counts its calls, so a test can tell a page that
// was converted from one that was copied from an earlier result.
struct ConversionCalls : command_run {
    // In the place of ImageMagick; copies its source, and notes that it ran.
    ConversionCalls() {
        write_tiff(root / "page", {});
        // Another width gives other bytes, so a result taken from the wrong page is noticed.
        write_tiff(root / "other", {.width = 20});
        std::filesystem::create_directory(root / "bin");
        // Each call adds a dot and a line end to "runs". The empty loop leaves the last argument
        // in "last", from which a leading tif: is cut. Options are ignored, so the result equals
        // the source.
        write_file(root / "bin/convert", "#!/bin/sh\necho . >>'" + root.path()
                                             + "/runs'\nfor last; do :; done\ncp \"$1\" \"${last#tif:}\"\n");
        std::filesystem::permissions(root / "bin/convert", std::filesystem::perms::owner_all);
        ::setenv("PATH", (root / "bin:" + path).c_str(), 1);
    }
    // The environment belongs to the process, so without this later tests would still find the
    // script in place of the program.
    ~ConversionCalls() override { ::setenv("PATH", path.c_str(), 1); }

    // Initialized before the constructor's body runs, so it holds PATH as it was before the
    // change.
    const std::string path = std::getenv("PATH");
};

TEST_F(ConversionCalls, OneIsEnoughForFormatsThatNeedTheSame) {
    // With this mark on the command the page is copied without a run. An option that alters the
    // image, or a PNG as target, makes a run necessary again.
    const std::string stored_so =
        "-define filename:literal=true -format tiff -compress none -define ktl:is-stored-so=true";
    const std::string first = R"(call 0 0 "OUT/1" "convert ROOT/page -depth 8 tif:OUT/1" )";
    // A call is spared if an earlier one had the same source and options, though quoted or spaced
    // otherwise. It is not if the first result has since been deleted or overwritten, or if the
    // source file has been given new content under its old name.
    const struct {
        std::string statements;
        int runs;
        const char *second = "page";
    } cases[] = {
        {first + R"(position 0 call 0 0 "OUT/2.tif" "convert 'ROOT/page'  -depth 8 OUT/2.tif")", 1},
        {first + R"(call 0 0 "OUT/2.tif" "convert ROOT/page -depth 1 OUT/2.tif")", 2},
        {first + R"(call 0 0 "OUT/2.tif" "convert ROOT/other -depth 8 OUT/2.tif")", 2, "other"},
        {first + R"(call 0 0 "OUT/2.png" "convert ROOT/page -depth 8 OUT/2.png")", 2},
        {first + R"(delete_file "OUT/1" call 0 0 "OUT/2.tif" "convert ROOT/page -depth 8 OUT/2.tif")", 2},
        {first + R"(call 0 0 "OUT/1" "cp ROOT/other OUT/1"
                    call 0 0 "OUT/2.tif" "convert ROOT/page -depth 8 OUT/2.tif")",
         2},
        // Through one file, for a program that goes by extensions.
        {R"(call 0 0 withext "ROOT/page" "ROOT/in.tif" "OUT/1.tif" "convert ROOT/in.tif OUT/1.tif"
            call 0 0 withext "ROOT/other" "ROOT/in.tif" "OUT/2.tif" "convert ROOT/in.tif OUT/2.tif")",
         2, "other"},
        {R"(copy "ROOT/page" "ROOT/in" call 0 0 "OUT/1.tif" "convert ROOT/in -depth 8 OUT/1.tif"
            copy "ROOT/other" "ROOT/in" call 0 0 "OUT/2.tif" "convert ROOT/in -depth 8 OUT/2.tif")",
         2, "other"},
        {R"(call 0 0 "OUT/2.tif" "convert ROOT/page )" + stored_so + R"( OUT/2.tif")", 0},
        {R"(call 0 0 "OUT/2.tif" "convert ROOT/page )" + stored_so + R"( -resize 25% OUT/2.tif")", 1},
        {R"(call 0 0 "OUT/2.tif" "convert ROOT/page -negate )" + stored_so + R"( OUT/2.tif")", 1},
        {R"(call 0 0 "OUT/2.png" "convert ROOT/page )" + stored_so + R"( OUT/2.png")", 1},
    };
    for (const auto &[statements, runs, second] : cases) {
        SCOPED_TRACE(statements);
        // Clears the destination and the count, so that each start, also one after a kill, is that
        // of a new job.
        auto begin = [&] {
            std::filesystem::remove_all(job.destination);
            write_file(root / "runs", "");
            job.enqueue();
            write(statements);
        };
        begin();
        ASSERT_EQ(run(), 0) << log();
        // One call writes 2 bytes, so 4 bytes are two runs.
        EXPECT_EQ(read_file(root / "runs").size() / 2, runs);
        const file_tree made = read_tree(job.destination);
        // The last name in the tree is that of the second output, where a copy of the wrong page
        // would show.
        EXPECT_EQ(made.rbegin()->second, read_file(root / second));
        // The comma starts a new job before each test of the condition. The loop ends with the
        // first run that is through before its kill.
        for (int done = 0; begin(), killed_after(done); done++) {
            ASSERT_EQ(run(), 0) << log();
            // Just the files are compared: how often the script runs after a kill is left open.
            EXPECT_EQ(read_tree(job.destination), made) << "killed after " << done;
        }
    }
}

} // namespace
