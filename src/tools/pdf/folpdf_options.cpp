#include "base/core/format.h"
#include "base/core/numbers.h"
#include "tools/pdf/folpdf_run.h"

#include <functional>
#include <getopt.h>
#include <utility>
#include <variant>

namespace {

struct flag_t { // an option without an argument
    int *target;
    int value;
};

struct option_t {
    const char *name;
    const char *label; // printed with the value; null for nothing
    std::variant<flag_t, std::string *, int *, std::function<void(const std::string &word)>> target;
};

int number(const std::string &word) {
    return ktl::read_c_int(word, 10).value_or(0);
}

void set_compr(folpdf_run_t &run, const std::string &word) {
    if (word.starts_with("no"))
        run.compr = 0;
    else if (word.starts_with("yes") || word.starts_with('0') || word.starts_with('1'))
        run.compr = 1;
}

std::string set(const option_t &option, const std::string &word) {
    std::string shown = word;
    if (auto *flag = std::get_if<flag_t>(&option.target))
        *flag->target = flag->value;
    else if (auto *text = std::get_if<std::string *>(&option.target))
        **text = word;
    else if (auto *value = std::get_if<int *>(&option.target))
        shown = std::to_string(**value = number(word));
    else
        std::get<std::function<void(const std::string &)>>(option.target)(word);
    return option.label ? ktl::format("%s>%s<\n", option.label, shown.c_str()) : "";
}

} // namespace

std::string folpdf_read_options(folpdf_run_t &run, int argc, char **argv) {
    folpdf_par_t &par = run.par;
    signer_t &portable = run.portable_signer, &jsign = run.jsign_pdf;
    int help = 0;
    const option_t options[] = {
        {"outfile", "outfile:         ", &run.outfile},
        {"verbose", nullptr, flag_t{&run.verbose, 1}},
        {"haspdf", nullptr, flag_t{&par.info_flags, META_IN_PDF}},
        {"hasxmp", nullptr, flag_t{&par.xmp_flags, META_IN_XMP}},
        {"mac", "mac:             ", &par.mac},
        {"title", "title:           ", &par.title},
        {"help", nullptr, flag_t{&help, 1}},
        {"serial", "serial:          ", &par.serial},
        {"devicename", "devicename:      ", &par.devicename},
        {"author", "author:          ", &par.author},
        {"subject", "subject:         ", &par.subject},
        {"rights", "rights:          ", &par.rights},
        {"version", "version:         ", &par.version},
        {"keywords", "keywords:        ", &par.keywords},
        {"webstatement", "webstatement:    ", &par.webstatement},
        {"marker", "marker:          ", &par.marker},
        {"profile", "profile:         ", &run.profile},
        {"images", "images:          ", &run.image_folder},
        {"infos", "infos:           ", &run.info_folder},
        {"special", "special:         ", &run.special},
        {"capturepath", "capturepath:     ", &run.capturepath},
        {"capturepath-tmp", "capturepath_tmp: ", &run.capturepath_tmp},
        {"parameterfile", "parameterfile:   ", &run.parameterfile},
        {"status-file", "status_file:     ", &run.status_file},
        {"total", "total:           ", &run.total},
        {"xmp-file", "xmp_file:        ",
         [&](const std::string &word) {
             run.xmp_file = word;
             par.xmp_flags = 0;
         }},
        {"compr", nullptr, [&](const std::string &word) { set_compr(run, word); }},
        {"resample", nullptr,
         [&](const std::string &word) { run.resample = word.starts_with("orginal") ? 0 : number(word); }},
        {"image-magick", nullptr, &run.image_magick},
        {"portable-signer", "portable_signer:            ", &portable.program},
        {"portable-signer-file", "portable_signer_file:       ", &portable.file},
        {"portable-signer-active", "portable_signer_active      ", &portable.active},
        {"portable-signer-passwd", nullptr, &portable.passwd},
        {"portable-signer-javaw-path", "portable_signer_javaw_path  ", &portable.javaw_path},
        {"portable-signer-par-file", "portable_signer_par_file  ", &portable.par_file},
        {"jsign-pdf", "jsign_pdf:            ", &jsign.program},
        {"jsign-pdf-file", "jsign_pdf_file:       ", &jsign.file},
        {"jsign-pdf-active", "jsign_pdf_active      ", &jsign.active},
        {"jsign-pdf-passwd", nullptr, &jsign.passwd},
        {"jsign-pdf-javaw-path", "jsign_pdf_javaw_path  ", &jsign.javaw_path},
        {"jsign-pdf-par-file", "jsign_pdf_par_file  ", &jsign.par_file},
        {"tmp-path", "tmp_path         ", &run.tmp_path},
    };
    std::vector<option> names;
    for (const option_t &option : options)
        names.push_back({option.name,
                         std::holds_alternative<flag_t>(option.target) ? no_argument : required_argument,
                         nullptr, 0});
    names.push_back({});

    std::vector<char *> words(argv, argv + argc); // getopt changes their order
    words.push_back(nullptr);
    int callers_place = std::exchange(optind, 0);
    std::string lines;
    int index = 0;
    for (int found;
         !help && (found = ::getopt_long_only(argc, words.data(), "", names.data(), &index)) != -1;)
        if (found != '?') // of which it has complained
            lines += set(options[index], optarg ? optarg : "");
    run.help = help;
    run.images.assign(words.begin() + optind, words.end() - 1);
    optind = callers_place;
    return lines;
}

void folpdf_usage() {
    folpdf_par_t par;
    folpdf_fill_defaults(par);
    std::printf("\n\n\n\nfolpdf: usage\n\n\n"
                "Example:\n"
                "--------\n"
                "folpdf -capturepath c:/Skarvel 6.00/capture/$(job_id) "
                "-capturepath_tmp c:/Skarvel 6.00/tmp/$(job_id) "
                "-images images -info info $(image_id) -outfile out.pdf\n"
                "\n"
                "-outfile filename    -  default is stdout\n"
                "-hasxmp              -  hasxmp yes\n"
                "\n"
                "-mac 001122334455    -  Mac address fuer die uuid\n"
                "\n"
                "XMP Metadaten:\n"
                "--------------\n");
    std::printf("-title string        -  Title (default>%s<)\n", par.title.c_str());
    std::printf("-serial string       -  Serien nummer (default >%s<)\n", par.serial.c_str());
    std::printf("-version string      -  Firmware version (default >%s<)\n", par.version.c_str());
    std::printf("-marker string       -  Copyright flag (default >%s<)\n", par.marker.c_str());
    std::printf("-devicename string   -  Devicename des scanners (default >%s<).\n"
                "                        Fuer Creator und Creatortool\n",
                par.devicename.c_str());
    std::printf("-author string       -  Author (default >%s<)\n", par.author.c_str());
    std::printf("-subject string      -  Subject (default >%s<)\n", par.subject.c_str());
    std::printf("-rights string       -  Rights (default >%s<)\n", par.rights.c_str());
    std::printf("-keywords string     -  Keywords (default >%s<)\n", par.keywords.c_str());
    std::printf("-webstatement string -  Url ohne http:// (default >%s<)\n", par.webstatement.c_str());
    std::printf("\n"
                "-profile filename    -  Iccprofile (default (NULL))\n"
                "\n"
                "-capturepath path    -  $(capturepath)/$(images)/$(image_file)\n"
                "-capturepath_tmp     -  $(capturepath_tmp)/recover/$(image_file)\n"
                "-images imagedir     -  $(capturepath)/$(images)/$(image_file)\n"
                "-infos  infodir      -  $(capturepath)/$(infos)/$(image_file)\n"
                "-parameterfile file  -  $(job)/$(parameterfile)\n"
                "-xmp-file file       -  Ersetzt das Parameter file\n");
    std::fflush(stdout);
}
