/*
 * Builds a PDF file from a list of page images and signs it on request. main_folpdf reads the
 * options, checks them and opens the output; write_document then starts the document, adds the
 * images in their order, finishes it and commits the output. All steps share one folpdf_run_t,
 * which holds the options, the PDF writer, the output and the lock on the temporary folder.
 * Signing comes last and works on the committed file.
 */
#include "tools/pdf/folpdf.h"

#include "base/core/file_io.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "image/magick_limits.h"
#include "image/whole_file.h"
#include "tools/command_line.h"
#include "tools/pdf/folpdf_compr.h"
#include "tools/pdf/folpdf_run.h"

#include <cstdio>
#include <exception>
#include <fcntl.h>
#include <optional>
#include <unistd.h>

namespace {

// What is printed goes to standard error as long as this lives: standard output carries the document.
class diverted_stdout {
public:
    // The flush sends text that is already buffered to the old target before the descriptor
    // changes. The copy of the document's descriptor gets a number from 3 up, clear of the
    // standard streams, and is closed in programs that are started later.
    diverted_stdout() {
        std::fflush(stdout);
        document_.reset(::fcntl(STDOUT_FILENO, F_DUPFD_CLOEXEC, 3));
        ::dup2(STDERR_FILENO, STDOUT_FILENO);
    }
    // Without this flush, messages still in the buffer would end up in the document once the
    // descriptor is back.
    ~diverted_stdout() {
        std::fflush(stdout);
        ::dup2(document_.get(), STDOUT_FILENO);
    }
    // Gives the caller a descriptor of its own, so that closing it leaves the one that the
    // destructor needs.
    ktl::unique_fd document() const { return ktl::unique_fd(::fcntl(document_.get(), F_DUPFD_CLOEXEC, 3)); }

private:
    ktl::unique_fd document_;
};

// An empty name means the current folder, for which there is nothing to create.
bool make_folder(const std::string &folder) {
    return folder.empty() || cre_dir(nullptr, folder) == 0;
}

bool is_signing(const folpdf_run_t &run) {
    return run.portable_signer.active || run.jsign_pdf.active;
}

bool open_output(folpdf_run_t &run, const std::string &target) {
    // The result is not looked at, because a missing folder shows when the output is opened.
    make_folder(tvk_split_path(target).value_or(""));
    if (run.output.open(target))
        return true;
    std::fprintf(stderr, "folpdf: Could not open Output file  >%s<\n", run.outfile.c_str());
    if (tvk_exists(run.outfile))
        std::printf("folpdf: outfile possible locked by another process >%s<\n", run.outfile.c_str());
    if (tvk_access(run.outfile, W_OK) != 0)
        std::printf("folpdf: outfile no write access >%s<\n", run.outfile.c_str());
    return false;
}

// Where the finished XMP packet of the document lies.
std::string xmp_path(const folpdf_run_t &run) {
    // With capturepath_tmp "/t", no info_folder and xmp_file "a.xmp" the path is "/t/infos/a.xmp";
    // without capturepath_tmp it is "a.xmp" as given.
    if (run.capturepath_tmp.empty())
        return run.xmp_file;
    return run.capturepath_tmp + "/" + (run.info_folder.empty() ? "infos" : run.info_folder) + "/"
           + run.xmp_file;
}

// False, with a message, when there is a packet that cannot be read.
bool start_document(folpdf_run_t &run) {
    // A profile that cannot be read counts as an empty one and does not stop the run.
    std::string profile;
    if (!run.profile.empty())
        profile = tvk_read_file_to_mem(run.profile).value_or("");
    // The callback holds a reference to run, so run must stay where it is until the document is
    // finished.
    auto output = [&run](const void *data, std::size_t count) { return run.output.write(data, count); };
    folpdf_t *pdf = run.pdf.get();
    // The order differs between the two ways: metadata from the source file is copied before
    // folpdf_start, whereas the XMP file is set after it.
    if (run.xmp_file.empty()) {
        std::printf("folpdf: Get Meta data from src file\n");
        skvpdfcopy_meta_information(pdf, run.par);
        folpdf_start(pdf, output, std::move(profile));
        return true;
    }
    folpdf_start(pdf, output, std::move(profile));
    std::printf("folpdf: Get Meta data from xmp file %s\n", run.xmp_file.c_str());
    folpdf_set_xmp_file(pdf, xmp_path(run));
    if (!folpdf_has_xmp_file(pdf))
        return true;
    auto packet = tvk_read_file_to_mem(xmp_path(run));
    if (packet)
        folpdf_repeat_packet(pdf, *packet);
    else
        std::printf("folpdf: ERROR: read xmp file >%s<\n", xmp_path(run).c_str());
    return packet.has_value();
}

// The place of a page's file in the folders of its job.
std::string place(const folpdf_run_t &run, const std::string &folder, const std::string &name) {
    // For capturepath "/job", folder "img" and name "1.tif" this gives "/job/img/1.tif". An empty
    // part drops out together with its slash.
    return (run.capturepath.empty() ? "" : run.capturepath + "/") + (folder.empty() ? "" : folder + "/")
           + name;
}

// The temporary names are compared as well as the output, because new_temporary deletes what
// stands under them and would take the page's image with it.
bool would_be_replaced(const folpdf_run_t &run, const std::string &image) {
    for (const std::string &path :
         {run.outfile, run.temporary_path("bmp.tmp"), run.temporary_path("compr.tmp"),
          run.temporary_path("jpeg.tmp"), run.temporary_path("tif.tmp")})
        if (tvk_same_file(image, path))
            return true;
    return false;
}

bool add_page(folpdf_run_t &run, const std::string &name, std::FILE *status, int pos) {
    std::string image = place(run, run.image_folder, name), info = place(run, run.info_folder, name);
    // A copy of the page in the recover folder takes precedence over the image in the job's
    // folder.
    if (!run.capturepath_tmp.empty()) {
        std::string recovered = run.capturepath_tmp + "/recover/" + name;
        if (tvk_exists(recovered))
            image = recovered;
    }
    if (would_be_replaced(run, image)) {
        std::printf("folpdf: ERROR: output is an input >%s<\n", image.c_str());
        return false;
    }
    // This has to look at the original, since a conversion takes just the first page and image may
    // name its result afterwards.
    if (has_further_pages(image))
        run.dropped_pages.push_back(image);
    // Stays unset unless folpdf_compr fills it in for a converted file that may not tell its
    // resolution.
    resolution_t dpi;
    if (run.compr || run.resample) {
        std::printf("folpdf: compr=%d resample=%d >%s<\n", run.compr, run.resample, image.c_str());
        std::string converted = run.new_temporary("compr.tmp");
        int result = folpdf_compr(run.image_magick, image, converted, info, run.compr, run.resample, dpi);
        if (result == FOLPDF_COMPR_CONVERTED) {
            // The info file still belongs to the original page; from here on only the image is
            // read from the temporary file.
            image = converted;
        } else if (result != FOLPDF_COMPR_KEEP) {
            std::printf("folpdf: ERROR compress >%s<\n", image.c_str());
            return false;
        } else if (run.resample) {
            // A failed resampling is no error: the page goes in as it is, and write_document names
            // it in one warning at the end. An image left as it was when only compression was
            // asked for is not mentioned.
            run.unconverted += " >" + image + '<';
        }
    }
    std::printf("folpdf: image_file >%s<\n", image.c_str());
    if (status) {
        std::fprintf(status, "pos=%d total=%d\n", pos, run.total);
        // Flushed per page, so that whoever reads the status file can follow the progress.
        // Positions count from 0: three pages give 0, 1 and 2.
        std::fflush(status);
    }
    bool added = folpdf_add_page(run, image, info, dpi);
    // The output's own state is asked too, so that a page counts as added only if its bytes could
    // be written.
    if (run.output.failed())
        std::printf("folpdf: ERROR: write >%s<\n", run.outfile.c_str());
    return added && !run.output.failed();
}

bool write_document(folpdf_run_t &run) {
    if (!start_document(run))
        return false;
    ktl::unique_file status;
    if (!run.status_file.empty() && run.total) {
        status.reset(tvk_fopen(run.status_file, "wb"));
        std::printf("folpdf: open  status file %p\n", static_cast<void *>(status.get()));
    }
    int pos = 0;
    for (const std::string &name : run.images) {
        if (!add_page(run, name, status.get(), pos++))
            return false;
        // Gives back the lock that new_temporary may have taken. That has to wait until the page
        // is in the document, because add_page reads the converted image from the locked folder.
        run.turn.reset();
    }
    if (!run.unconverted.empty())
        std::printf("folpdf: WARNING: not converted to %d dpi:%s\n", run.resample, run.unconverted.c_str());
    // folpdf_finish still writes through the output, so the commit has to follow it.
    folpdf_finish(run.pdf.get());
    if (!run.output.commit()) {
        std::printf("folpdf: ERROR: write >%s<\n", run.outfile.c_str());
        return false;
    }
    ktl::tell_dropped_pages("folpdf", run.dropped_pages);
    return true;
}

bool check_operands(const folpdf_run_t &run) {
    if (!run.images.empty() && !run.outfile.empty())
        return true;
    folpdf_usage();
    std::fprintf(stderr, run.images.empty() ? "folpdf: No input files given. Exiting now.\n"
                                            : "folpdf: No output file given. Exiting now\n");
    return false;
}

} // namespace

std::string folpdf_run_t::temporary_path(const char *name) const {
    return tmp_path.empty() ? name : tmp_path + "/" + name;
}

// The folder must exist before it can be locked. One page may need two temporary files, such as
// compr.tmp and then bmp.tmp, and the second call keeps the lock of the first. Deleting the old
// file keeps a former page's data from being taken for this one's.
std::string folpdf_run_t::new_temporary(const char *name) {
    make_folder(tmp_path);
    if (!turn)
        turn = ktl::lock_folder(tmp_path.empty() ? "." : tmp_path);
    std::string path = temporary_path(name);
    tvk_unlink(path);
    return path;
}

int main_folpdf(int argc, char **argv) {
    ktl::use_own_magick_limits();
    folpdf_run_t run;
    // Whether the document goes to standard output is known only after the options are read. Their
    // report therefore comes back as text and is printed once the diversion stands.
    std::string options = folpdf_read_options(run, argc, argv);
    bool to_stdout = run.outfile == "-";
    std::optional<diverted_stdout> diverted;
    if (to_stdout)
        diverted.emplace();
    std::printf("folpdf: get cmd line parameter\n%s", options.c_str());
    if (run.help) {
        folpdf_usage();
        return 1;
    }
    std::printf("folpdf: process cmd line parameter\n");
    folpdf_read_parameters(run);
    std::printf("\ncompr          >%d<\nresample       >%d<\n\n", run.compr, run.resample);
    if (!check_operands(run) || !folpdf_read_signers(run))
        return 1;

    bool to_sign = is_signing(run);
    if (to_sign && to_stdout) {
        std::printf("folpdf: ERROR: standard output cannot be signed\n");
        return 1;
    }
    // The unsigned document is built beside the final name: "a.pdf" is first written as
    // "a.pdf.tmp", which folpdf_sign then gets as its input.
    std::string target = to_sign ? run.outfile + ".tmp" : run.outfile;
    // The output takes its own descriptor because run was declared before diverted and so outlives
    // it.
    if (to_stdout)
        run.output.open(diverted->document());
    else if (!open_output(run, target))
        return 1;
    if (run.verbose)
        std::fprintf(stderr, "\npasting %zu files together.\n==========================\n",
                     run.images.size());
    try {
        return write_document(run) && (!to_sign || folpdf_sign(run, target)) ? 0 : 1;
    } catch (const std::exception &error) { // more than a document or the memory can hold
        std::printf("folpdf: ERROR: %s\n", error.what());
        return 1;
    }
}
