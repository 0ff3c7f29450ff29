/*
 * Copies the pages of one or more image files into a single TIFF file and tells its progress on
 * standard output. The options are gathered in a foltif_t, then join() opens the target, which is
 * the last name, and copy_input() adds the chosen pages of each input as directories. Errors found
 * on the way are thrown as an exit_status, which main_foltif() turns into its return value. So the
 * open files are closed by their owners and the caller's TIFF message handlers come back on that
 * path as well.
 */
#include "tools/tiff/foltif.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "image/tiff_output.h"
#include "image/whole_file.h"
#include "tools/command_line.h"
#include "tools/readers/resolution.h"
#include "tools/tiff/foltif_run.h"
#include "tools/tiff/to_tiff_options.h"

#include <cstdlib>
#include <vector>

namespace {

void tif_warning_handler(const char *module, const char *format, va_list args) {
    std::printf("%s%sWarning, %s.\n", module ? module : "", module ? ": " : "",
                ktl::vformat(format, args).c_str());
}

void tif_error_handler(const char *module, const char *format, va_list args) {
    std::printf("%s%sError, %s.\n", module ? module : "", module ? ": " : "",
                ktl::vformat(format, args).c_str());
    // Flushed at once, so that the error is not left in the buffer if the process ends abruptly.
    std::fflush(stdout);
}

// The TIFF library's messages go to standard output as long as this lives.
struct tiff_messages {
    // Setting a handler returns the one before it, so this initializer installs ours and keeps the
    // caller's for the destructor. The handlers belong to the whole process, not to one file.
    TIFFErrorHandler callers_warning = TIFFSetWarningHandler(tif_warning_handler);
    TIFFErrorHandler callers_error = TIFFSetErrorHandler(tif_error_handler);
    ~tiff_messages() {
        TIFFSetWarningHandler(callers_warning);
        TIFFSetErrorHandler(callers_error);
    }
};

[[noreturn]] void end_bias(const char *why, int status) {
    if (why)
        std::fprintf(stderr, "%s\n", why);
    // The printed number differs from the status in one case: status 2 is told as Error(-1).
    std::printf("foltif: Error(-%d) exit\n", status == 2 ? 1 : status);
    throw exit_status{status};
}

void open_bias(foltif_t &run, const std::string &path) {
    // The image is opened while the options are still being read, so an unsuitable one ends the
    // run before the target is touched.
    if (run.bias)
        end_bias("Only 1 bias image may be specified", 2);
    run.bias = openSrcImage(run, path);
    if (!run.bias)
        end_bias(nullptr, 5);
    if (TIFFIsTiled(run.bias.get()))
        end_bias("Bias image must be organized in strips", 7);
    // Stays 1 when the file does not have the tag.
    std::uint16_t samples = 1;
    TIFFGetField(run.bias.get(), TIFFTAG_SAMPLESPERPIXEL, &samples);
    if (samples > 1)
        end_bias("Bias image must be monochrome", 7);
}

// As far as it goes; "-1" and numbers above 2^31 are meant to give all 32 bits.
std::uint32_t number(const std::string &text) {
    return static_cast<std::uint32_t>(std::strtoll(text.c_str(), nullptr, 10));
}

void set_option(foltif_t &run, char letter, const std::string &value) {
    switch (letter) {
    case ',':
        // The value has to look like "=;", which makes the semicolon the separator.
        if (value.size() < 2 || value[0] != '=')
            foltif_usage();
        run.comma = value[1];
        break;
    case 'b':
        open_bias(run, value);
        break;
    case 'c':
        if (!parse_compression(value, run.compression))
            foltif_usage();
        break;
    case 'f':
        if (value != "lsb2msb" && value != "msb2lsb")
            foltif_usage();
        run.fillorder = value == "lsb2msb" ? FILLORDER_LSB2MSB : FILLORDER_MSB2LSB;
        break;
    case 'p':
        if (value != "contig" && value != "separate")
            foltif_usage();
        run.config = value == "contig" ? PLANARCONFIG_CONTIG : PLANARCONFIG_SEPARATE;
        break;
    case 'i':
        run.ignore = true;
        break;
    case 'l':
        run.outtiled = true;
        run.tilelength = number(value);
        break;
    case 'w':
        run.outtiled = true;
        run.tilewidth = number(value);
        break;
    case 'o':
        run.diroff = std::strtoull(value.c_str(), nullptr, 0);
        break;
    case 'r':
        run.rowsperstrip = number(value);
        break;
    case 's':
        // Options act in the order given: "-w 256 -s" writes strips but keeps the width, and a
        // later "-t" brings the tiles back.
        run.outtiled = false;
        break;
    case 't':
        run.outtiled = true;
        break;
    case 'a':
        // Replaces the first letter of the mode while the cases below append to it, so the order
        // of these options does not matter for the "a".
        run.open_mode[0] = 'a';
        break;
    case 'B':
    case 'L':
    case 'M':
    case 'C':
        // Turns the option into its small letter: 'L' appends an 'l'.
        run.open_mode += static_cast<char>(letter - 'A' + 'a');
        break;
    case 'D':
        run.capture_path = value;
        break;
    case 'd':
        run.capture_path_tmp = value;
        break;
    case 'X':
        run.xmp_file = value;
        break;
    case 'I':
        run.tag_file = value;
        break;
    case 'S':
        run.status_file = value;
        break;
    case 'T':
        run.total = static_cast<int>(number(value));
        break;
    // Both are accepted together with their value and change nothing.
    case 'u':
    case 'z':
        break;
    default:
        foltif_usage();
    }
}

// A metadata file is named by its path or by its name in the job's info folder. Empty when there is none.
std::string find_metadata(const foltif_t &run, const char *kind, const char *gap, const std::string &file) {
    if (file.empty()) {
        std::printf("foltif: no %s file\n", kind);
        return "";
    }
    std::printf("foltif: check %s file(1) >%s<\n", kind, file.c_str());
    // The name as given goes first; the info folder under capture_path_tmp is tried only when that
    // does not exist.
    if (tvk_exists(file))
        return file;
    std::printf("foltif: INFO(1) %sno %s file %s\n", gap, kind, file.c_str());
    std::string path = gen_path({run.capture_path_tmp, "info", file});
    if (tvk_exists(path))
        return path;
    std::printf("foltif: INFO(2) no %s file %s\n", kind, path.c_str());
    return "";
}

tiff_ptr open_page(foltif_t &run, const std::string &name, const std::string &output) {
    std::vector<std::string> places = {name};
    if (!run.capture_path.empty()) {
        // With a capture path the name is looked up in the job's folders. For "-D /job -d /work"
        // and p1.tif, /work/recover/p1.tif is tried first and /job/images/p1.tif second, so a
        // recovered image wins.
        places = {run.capture_path + "/images/" + name};
        if (!run.capture_path_tmp.empty())
            places.insert(places.begin(), run.capture_path_tmp + "/recover/" + name);
    }
    for (const std::string &path : places) {
        if (!run.capture_path.empty())
            std::printf("foltif: try open %s >%s<\n", &path == &places.back() ? "image  " : "recover",
                        path.c_str());
        tiff_ptr page = openSrcImage(run, path);
        // Tested before a page is copied, since the target would otherwise be read while it is
        // being written.
        if (page && tvk_same_file(path, output)) {
            std::printf("foltif: ERROR: output is an input\nfoltif: Error(-2) open  >%s<\n", output.c_str());
            throw exit_status{2};
        }
        if (page)
            return page;
    }
    std::printf("foltif: Error(-3) open >%s<\n", places.back().c_str());
    throw exit_status{3};
}

// The images of one input that are copied after its first. Behind the separator stand their numbers; a
// separator at the end stands for all that follow.
class image_list {
public:
    image_list(const std::string &text, char comma) : text_(text), comma_(comma) {}

    // Positions the input on the next image. False when there is none.
    bool next(TIFF *in) {
        if (to_the_end_)
            return TIFFReadDirectory(in);
        const char *start = text_.c_str() + place_;
        // The position has to stand on a separator. At the end of the text, or in a text that does
        // not begin with one, there is no further image.
        if (*start != comma_)
            return false;
        char *end;
        // The numbers count from 0. For ",2,4" the calls give image 2, then image 4, then false.
        // Without digits behind the separator strtol leaves end where it started, and the current
        // image is taken.
        long image = std::strtol(start + 1, &end, 0);
        if (end == start + 1)
            image = TIFFCurrentDirectory(in);
        if (*end && *end != comma_) {
            std::printf("foltif: Expected a %c separated image # list after %s\n", comma_, TIFFFileName(in));
            throw exit_status{4};
        }
        // True for a separator with nothing behind it: after ",2," image 2 is selected first, and
        // later calls step through the ones behind it.
        to_the_end_ = *end && !end[1];
        place_ = end - text_.c_str();
        // A negative number is refused before the cast could turn it into a valid one. An image
        // that is not found ends this input but not the run.
        if (image >= 0 && TIFFSetDirectory(in, static_cast<tdir_t>(image)))
            return true;
        std::printf("foltif: %s%c%ld not found!\n", TIFFFileName(in), comma_, image);
        return false;
    }

private:
    std::string text_;
    char comma_;
    std::size_t place_ = 0;
    bool to_the_end_ = false;
};

bool copy_input(foltif_t &run, const std::string &name, TIFF *out) {
    tiff_ptr in = open_page(run, name, TIFFFileName(out));
    if (run.diroff && !TIFFSetSubDirectory(in.get(), run.diroff)) {
        TIFFError(TIFFFileName(in.get()), "Error, setting subdirectory at %#llx",
                  static_cast<unsigned long long>(run.diroff));
        std::printf("foltif: Error return -1\n");
        throw exit_status{1};
    }
    // Not every kind of image names its resolution.
    resolution_t scanned;
    // The job's info file is asked only when the image itself has no resolution.
    if (!run.capture_path.empty() && !resolution_of(in.get()))
        scanned = resolution_of_info(run.capture_path + "/info/" + name);
    image_list images(name, run.comma);
    // The image on which the input stands is copied before the list is asked. Each copy needs its
    // own TIFFWriteDirectory, which completes the page and starts the next one.
    do {
        if (!tif_copy_dir(run, in.get(), out))
            return false;
        set_to_tiff_resolution(out, scanned.x, scanned.y);
        if (!TIFFWriteDirectory(out))
            return false;
    } while (images.next(in.get()));
    const std::string file = TIFFFileName(in.get());
    // Pages left behind without being deselected are no failure; the file is noted here and join()
    // tells about it at the end.
    if (!run.diroff && !name.starts_with(run.comma) && has_further_pages(file)) // else they were chosen
        run.dropped_pages.push_back(file);
    return true;
}

[[noreturn]] void end_with_size(off_t size) {
    auto bytes = static_cast<unsigned long>(size);
    std::printf("foltif: Error return -11 image size %lu\n", bytes);
    // The size decides just the wording; the status is 11 either way.
    if (bytes > 4'200'000'000)
        std::printf("foltif: Error tiff file to big %lu\n", bytes);
    else
        std::printf("foltif: Error return -11 check image size %lu\n"
                    "foltif: Error return -11 possible to big  %lu\n",
                    bytes, bytes);
    throw exit_status{11};
}

void join(foltif_t &run, std::span<const std::string> inputs, const std::string &target) {
    create_folder_of(target);
    std::printf("foltif: open dst file >%s<\n", target.c_str());
    tiff_output out(target, run.open_mode, 0666, run.capture_path.empty() ? "" : run.capture_path + "/tmp");
    if (!out.tiff()) {
        std::printf("foltif: Error(-2) open  >%s<\n", target.c_str());
        throw exit_status{2};
    }
    run.pageNum = inputs.size() == 1 ? -1 : 0;
    // Progress needs both a file name and a total other than 0. If the file cannot be opened the
    // pointer is null, and the run goes on without progress.
    ktl::unique_file status(!run.status_file.empty() && run.total ? tvk_fopen(run.status_file, "wb")
                                                                  : nullptr);
    std::printf("foltif: open src file/s\n");
    int pos = 0;
    for (const std::string &input : inputs) {
        if (status) {
            std::fprintf(status.get(), "pos=%d total=%d\n", pos, run.total);
            std::fflush(status.get());
            // Counts two per input, so three inputs report 0, 2 and 4. The flush above lets a
            // reader see each line at once.
            pos += 2;
        }
        if (!copy_input(run, input, out.tiff()))
            end_with_size(out.size());
    }
    std::printf("foltif: close dst file >%s<\n", target.c_str());
    // A failed commit is handled like a failed copy, so the closing report is reached only after
    // success.
    if (!out.commit())
        end_with_size(out.size());
    ktl::tell_dropped_pages("foltif", run.dropped_pages);
}

} // namespace

void create_folder_of(cstr file) {
    auto folder = tvk_split_path(file);
    // Failure is only reported here; whether the run can go on shows when the target is opened. A
    // name without a folder part needs nothing.
    if (folder && !folder->empty() && cre_dir(nullptr, folder) != 0)
        std::printf("foltif: ERROR: create folder >%s<\n", folder->c_str());
}

int main_foltif(int argc, char **argv) {
    // Declared ahead of the try block, so the handlers outlast the files that are closed inside
    // it.
    tiff_messages messages;
    std::printf("foltif: entry TIFFVersion >%s<\n", TIFFGetVersion());
    try {
        foltif_t run;
        std::vector<std::string> files;
        for (const auto &[letter, value] :
             ktl::scan_short_options(argc, argv, ",:b:c:f:l:o:z:p:r:u:w:T:S:d:D:X:I:aistBLMC", files))
            set_option(run, letter, value);
        if (files.size() < 2)
            foltif_usage();
        // Has to wait until the options are all read, because the search uses the path from "-d",
        // which may stand behind "-X" or "-I".
        run.xmp_file = find_metadata(run, "xmp", "", run.xmp_file);
        run.tag_file = find_metadata(run, "tag", " ", run.tag_file);
        std::printf("foltif: build filenames\n");
        std::string folder = run.capture_path.empty() ? "." : run.capture_path + "/tmp";
        run.tmp_image1 = folder + "/foltif-tmp-image-1.tif";
        run.tmp_image2 = folder + "/foltif-tmp-image-2.tif";
        join(run, std::span(files).first(files.size() - 1), files.back());
        return 0;
    } catch (const exit_status &end) {
        return end.value;
    }
}
