// Pages in the folders of a job, as folpdf finds them.
#pragma once

#include "base/core/format.h"
#include "test-images/images.h"
#include "test-support/pdf_pages.h"
#include "test-support/run_tool.h"
#include "test-support/temp_dir.h"

#include <filesystem>

// A temporary directory laid out as a job, so that *this / "images" is a path inside it. The
// folder "out" is not created here, so a test that needs it before the first run has to make it.
struct folpdf_job : ktl::test::temp_dir {
    folpdf_job() {
        for (const char *folder : {"images", "info", "tmp/recover"})
            std::filesystem::create_directories(*this / folder);
    }

    void add_info(const std::string &name, int width, int height, int ppi = 300) const {
        ktl::test::write_file(
            *this / ("info/" + name),
            ktl::format("version=1\nint image_width %d\nint image_height %d\nint image_ppi %d\n", width,
                        height, ppi));
    }
    // Returns the name, for the command line.
    std::string add(const std::string &name,
                    void (*write)(const std::string &, const ktl::test::sample_image &),
                    const ktl::test::sample_image &image = {.width = 100, .height = 75}) const {
        // Image and info file must share name and size. Files put into images by other means get
        // no info file.
        write(*this / ("images/" + name), image);
        add_info(name, image.width, image.height);
        return name;
    }

    // Runs the program as the finalize pipeline does.
    ktl::test::tool_result run(std::vector<std::string> more, int disk_kilobytes = 0) const {
        // The caller's words come last, so they can begin with further options before the page
        // names.
        std::vector<std::string> args = {"folpdf",       "-images",   "images",
                                         "-special",     "special",   "-info",
                                         "info",         "-tmp-path", *this / "temporary",
                                         "-capturepath", path(),      "-capturepath-tmp",
                                         *this / "tmp",  "-outfile",  output};
        args.insert(args.end(), more.begin(), more.end());
        // Zero kilobytes means a run without a limit on the disk.
        return disk_kilobytes ? ktl::test::run_tool_on_full_disk(disk_kilobytes, args)
                              : ktl::test::run_tool(args);
    }

    // Read at each run, so a test can send successive runs to different files.
    std::string output = *this / "out/book.pdf";
};
