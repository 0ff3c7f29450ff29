#include "tools/readers/pdf_image.h"

#include "base/process/child.h"

#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>

namespace {

// Found on the search path, or else beside this program.
ktl::child_result run_extractor(std::vector<std::string> args,
                                const std::function<void(std::string_view, ktl::child_stream)> &on_output) {
    auto result = ktl::run_child(args, on_output);
    if (!result.error)
        return result;
    std::error_code none;
    args[0] = std::filesystem::read_symlink("/proc/self/exe", none).parent_path() / args[0];
    return ktl::run_child(args, on_output);
}

bool parse(const std::string &line, pdf_image_t &info) {
    std::array<double, 6> m{};
    const int values =
        std::sscanf(line.c_str(), "%u %u %lf %u %u %d %d %lf %lf %lf %lf %lf %lf", &info.pwidth,
                    &info.pheight, &info.user_unit, &info.width, &info.height, &info.colormode,
                    &info.compression, &m[0], &m[1], &m[2], &m[3], &m[4], &m[5]);
    if (values == 13)
        info.place = m;
    return values >= 7;
}

} // namespace

bool image_via_pdfimages(cstr pdf, const std::function<void(const pdf_image_t &)> &on_info,
                         const std::function<void(std::string_view)> &on_data) {
    constexpr std::size_t longest_line = 1023;
    std::printf("skvpdfcopy: images_via_pdfimages(): cmd >ktl-pdfimages -g4 -j -pcb -ktl \"%s\" -<\n",
                pdf.c_str());
    std::string line;
    bool line_read = false, understood = false;
    auto result = run_extractor({"ktl-pdfimages", "-g4", "-j", "-pcb", "-ktl", pdf.str(), "-"},
                                [&](std::string_view bytes, ktl::child_stream from) {
                                    if (from == ktl::child_stream::error) {
                                        std::fwrite(bytes.data(), 1, bytes.size(), stderr);
                                        return;
                                    }
                                    if (!line_read) {
                                        std::size_t end = bytes.find('\n');
                                        line += bytes.substr(0, end);
                                        line_read = end != bytes.npos || line.size() > longest_line;
                                        if (!line_read)
                                            return;
                                        bytes.remove_prefix(end == bytes.npos ? bytes.size() : end + 1);
                                        pdf_image_t info;
                                        understood = parse(line, info);
                                        if (understood)
                                            on_info(info);
                                    }
                                    if (understood && !bytes.empty())
                                        on_data(bytes);
                                });
    if (result.error) {
        std::fprintf(stderr, "skvpdfcopy: images_via_pdfimages(): popen failed: %s\n",
                     std::strerror(result.error));
        return false;
    }
    if (!understood) {
        std::fprintf(stderr,
                     "Could not interpret information from \"pdfimages\".\n"
                     "Most likely there is something is wrong with the input file \"%s\"\n",
                     pdf.c_str());
        return false;
    }
    return result.ok();
}
