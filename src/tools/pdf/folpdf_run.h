// One run of folpdf: its settings, and the steps that work with them.
#pragma once

#include "folpdf/folpdf.h"
#include "tools/pdf/pdf_output.h"
#include "tools/readers/resolution.h"

#include <memory>
#include <string>
#include <vector>

struct folpdf_par_t {   // what the document says about itself
    int xmp_flags = 0;  // META_IN_XMP: in the XMP packet
    int info_flags = 0; // META_IN_PDF: in the information dictionary
    std::string mac;
    std::string serial;
    std::string title;
    std::string devicename;
    std::string version;
    std::string subject;
    std::string author;
    std::string rights;
    std::string keywords;     // separated by "," or ";"
    std::string webstatement; // without "http://"
    std::string marker;
};

struct signer_t { // an outside program that signs PDF files
    int active = 0;
    std::string javaw_path;
    std::string program; // its archive
    std::string file;    // keys
    std::string passwd;
    std::string par_file; // a configuration file that replaces all of these
};

struct folpdf_run_t {
    std::string outfile; // "-" for standard output
    std::vector<std::string> images;
    bool help = false;
    int verbose = 0;
    folpdf_par_t par;
    std::string profile;
    std::string image_folder;
    std::string info_folder;
    std::string special;
    std::string capturepath;
    std::string capturepath_tmp;
    std::string parameterfile;
    std::string status_file;
    int total = 0;
    std::string xmp_file;
    int compr = 0;
    int resample = 0;        // dots per inch; 0 keeps the image's
    std::string unconverted; // images that keep theirs nevertheless
    std::string image_magick = "convert";
    std::string tmp_path;
    signer_t portable_signer;
    signer_t jsign_pdf;

    pdf_output output;
    std::unique_ptr<folpdf_t> pdf = folpdf_new();
    std::vector<std::string> dropped_pages; // images with more pages than were taken

    std::string temporary_path(const char *name) const;
    // The same for a new file: its folder is made, and the file of an earlier page removed. The names are the
    // same in every run, so runs in one folder take turns: this one's lasts until `turn` is given up.
    std::string new_temporary(const char *name);
    ktl::unique_fd turn;
};

// The command line into the record. The lines to print about it come back.
std::string folpdf_read_options(folpdf_run_t &run, int argc, char **argv);
void folpdf_usage();

// Settings from the parameter file, then the defaults of what is still empty; prints them.
void folpdf_read_parameters(folpdf_run_t &run);
void folpdf_fill_defaults(folpdf_par_t &par);
// Hands the properties to the writer.
void skvpdfcopy_meta_information(folpdf_t *pdf, const folpdf_par_t &par);
// Hands on the title and the author of a finished XMP packet, for the readers that do not look into it.
void folpdf_repeat_packet(folpdf_t *pdf, std::string_view packet);

// Adds one page. False, with a message, when it cannot be in the document whole. `dpi` is the image's
// resolution where the files do not tell it.
[[nodiscard]] bool folpdf_add_page(folpdf_run_t &run, const std::string &image, const std::string &info,
                                   const resolution_t &dpi);

// Reads the configuration files of the signers; at most one of them is active then. False, with a message,
// when one cannot be read.
[[nodiscard]] bool folpdf_read_signers(folpdf_run_t &run);
// Signs the finished document `unsigned_pdf` into the output; only the signed one is left, or after a
// failure, which has been reported, none.
[[nodiscard]] bool folpdf_sign(const folpdf_run_t &run, const std::string &unsigned_pdf);
