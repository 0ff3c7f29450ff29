/*
 * Builds the table of built-in image file formats: page images, previews, TIFF, PDF and searchable
 * PDF. One builder per format fills a description with labels, a default name and, where output
 * has to be made, pieces of script or command text. Small helpers write the form script for a
 * format's options and the declarations of the variables behind them. Nothing is run here: the
 * pieces are plain text tied together by the variable names inside them, so a name must be spelt
 * alike in the declaration, the form field and the command.
 */
#include "job/image_formats.h"

#include "base/core/format.h"
#include "base/text/lingo.h"
#include "common/tesseract.h"

namespace {

// The variable to print stands in parentheses after its conversion. Page 7 of job "scan" becomes
// "scan-0007"; the multi-page name has no page number, since one file holds the whole job.
constexpr char page_name[] = "%s(job_name)-%04d(page_number)", document_name[] = "%s(job_name)-multi-page";

// The text of a form script that has `text` translated when the form is built.
std::string translated(lingo_text text) {
    // Gives script source such as lingo_get_string("image-files", "Dpi"), not the translated
    // words. Both parts go in without escaping, so they must not contain quotes or backslashes.
    return ktl::format(R"(lingo_get_string("%s", "%s"))", text.group, text.text);
}

// One input item of a format's option form. The id names the form item, while var names the script
// variable that the item is bound to; the two may differ.
struct option_field {
    const char *element;
    std::string id;
    lingo_text label;
    std::string var;
    // Has to agree with the value that the format's cmd_init gives the same variable, or the form
    // and the script would start from different settings.
    std::string default_value, remote;

    // The choices are pasted in just before the closing brace, so they become items nested in this
    // one. A field without choices passes nothing.
    std::string script(const std::string &choices = "") const {
        return ktl::format(
            "item %s \"%s\" {\n  label = %s;\n  var = \"%s\";\n  default_value = \"%s\";\n"
            "  typ = \"string\";\n  remote = \"%s\";\n  label_x = 240;\n  entry_x = 320;\n%s}\n",
            element, id.c_str(), translated(label).c_str(), var.c_str(), default_value.c_str(),
            remote.c_str(), choices.c_str());
    }
    // The shown text goes in without quotes because it is script code: either a call made by
    // translated() or a literal that brings its own quotes. The value is quoted here.
    std::string choice(const std::string &shown, const std::string &value) const {
        return "  item cfg_combo_entry \"" + id + "\" { label = " + shown + "; value = \"" + value
               + "\"; }\n";
    }
};

// The stem ties the form to the command: "single_page_pdf" yields the variables
// single_page_pdf_compr and single_page_pdf_dpi, which pdf() declares in cmd_init and passes on in
// cmd_entry. A new stem needs the same pair there.
std::string pdf_options(const std::string &stem, const std::string &remote) {
    option_field compression{
        "cfg_combo", stem + "_compr_none",   lingo_text("image-files", "Compression"), stem + "_compr",
        "no",        remote + ".compression"};
    option_field dpi{"cfg_combo",   stem + "_dpi", lingo_text("image-files", "Dpi"),
                     stem + "_dpi", "orginal",     remote + ".dpi"};
    // "orginal" is a value as well as a label. It also stands in the field's default and in the
    // cmd_init of both PDF formats, so its spelling can only be changed in all of them together.
    std::string resolutions = dpi.choice(translated(lingo_text("image-files", "Orginal dpi")), "orginal");
    // Adds nine entries, 100 to 900. The numbers need no translation, so they are passed as quoted
    // literals.
    for (int value = 100; value <= 900; value += 100)
        resolutions += dpi.choice(ktl::format("\"%d\"", value), std::to_string(value));
    return compression.script(
               compression.choice(translated(lingo_text("image-files", "No (Scanned file format)")), "no")
               + compression.choice(translated(lingo_text("image-files", "Yes")), "yes"))
           + dpi.script(resolutions);
}

// Declares what the options set.
std::string ocr_languages(const std::string &prefix) {
    // Prefix "tesseract" declares tesseract_language_1 and tesseract_language_2, the variables
    // that ocr_options binds its fields to. Both start with the same default language as the
    // fields.
    std::string code;
    for (const char *number : {"1", "2"})
        code += "  string  " + prefix + "_language_" + number + " = \"" + default_ocr_language() + "\";\n";
    return code;
}

std::string ocr_options(const std::string &prefix, lingo_text first, lingo_text second) {
    std::string id = "image_files_parameter_" + prefix;
    // Mind the underscore: the variable ends in "_language_1", but the form id and the remote key
    // end in "_language1".
    auto language = [&](const char *number, lingo_text label) {
        return option_field{"cfg_tesseract",
                            id + "_language" + number,
                            label,
                            prefix + "_language_" + number,
                            default_ocr_language(),
                            "TesseractImageFile." + prefix + "_language" + number}
            .script();
    };
    return language("1", first) + language("2", second) + "item cfg_separator \"" + id
           + "_separator\" { padding = 2; add = \"box\"; }\n";
}

image_files_info_t image() {
    return {.prefix = "image",
            .label_text = lingo_get_string("image-files", "Image file name"),
            .tooltip = lingo_get_string("image-files", "Tooltip: Image file name"),
            .ext = "extension",
            .default_name = page_name};
}

image_files_info_t preview() {
    // The folder in the default name keeps a preview apart from the image of the same page:
    // "preview/scan-0007" beside "scan-0007".
    return {.prefix = "preview",
            .label_text = lingo_get_string("image-files", "Preview file name"),
            .tooltip = lingo_get_string("image-files", "Tooltip: Preview file name"),
            .ext = "extension",
            .default_name = std::string("preview/") + page_name};
}

// A command passes two readers, the script's and the command file's, and each takes one level of escapes.
image_files_info_t tif() {
    // The entry is a script statement that prints one complete command per page. Three backslashes
    // and a quote in the script become a backslash and a quote in the command file, and a bare
    // quote for the program. The nine %s and the nine arguments after the text must stay in step;
    // tif_full_path is both the first and the last.
    return {.prefix = "tif",
            .label_text = lingo_get_string("image-files", "TIF Filename"),
            .tooltip = lingo_get_string("image-files", "Tooltip: TIF Filename"),
            .ext = "tif",
            .default_name = page_name,
            .set_img_ext = 1,
            .vr_recover = 1,
            .cmd_entry =
                R"(  fprintf(__var_finalize_cmd_fp__, "call unicode 0 0 \"%s\" \"foltif)"
                R"( -u \\\"%s/%s\\\" -D \\\"%s\\\" -d \\\"%s\\\" -X \\\"%s\\\" -I \\\"%s\\\")"
                R"( \\\"%s\\\" \\\"%s\\\"\"\n", tif_full_path, skarvel_tmp_dir, job_id,capture_path,)"
                " capture_path_tmp, meta_data_file, tag_data_file, file_id, tif_full_path);\n",
            .meta_data = {INDEX_COMBO_TIF_META_DATA_SET, false, "Finalize.TiffMetaDataSet"}};
}

image_files_info_t foltif() {
    // One command covers all pages: the prefix opens a quoted command line and leaves it open, the
    // entry adds a file id, and the postfix adds the output path and closes the quote. Variables
    // are named inside the text, so one level of escapes is enough. The prefix starts with the
    // delimiter "-( because its text contains a parenthesis followed by a quote, which would end a
    // plain raw string.
    return {.prefix = "foltif",
            .label_text = lingo_get_string("image-files", "Multi page TIFF file name"),
            .tooltip = lingo_get_string("image-files", "Tooltip: Multi page TIFF file name"),
            .ext = "tif",
            .default_name = document_name,
            .multipage = IMAGE_FORMAT_MULTI_COMMAND,
            .set_img_ext = 1,
            .vr_recover = 1,
            .cmd_prefix = R"-(call unicode 0 1 "%s(foltif_full_path)" "foltif)-"
                          R"( -u \"%s(skarvel_tmp_dir)/%s(job_id)\" -X multi-page.xmp -I multi-page.tag)"
                          R"( -D \"%s(capture_path)\" -d \"%s(capture_path_tmp)\" -T %d(images))"
                          R"( -S \"%s(multi_page_status_file)\" )",
            .cmd_entry = R"(\"%s(file_id)\")",
            .cmd_postfix = R"(\"%s(foltif_full_path)\"")",
            .meta_data = {INDEX_COMBO_TIF_META_DATA_SET, true, "Finalize.TiffMpageMetaDataSet",
                          "Finalize.TiffMetaDataSet"}};
}

image_files_info_t pdf() {
    // Uses the same folpdf program as the multi-page format, with a total of 1. Twelve %s match
    // twelve arguments in order; file_id serves twice, as the stem of the .xmp file and as the
    // input page.
    return {.prefix = "pdf",
            .label_text = lingo_get_string("image-files", "PDF Filename"),
            .tooltip = lingo_get_string("image-files", "Tooltip: PDF Filename"),
            .ext = "pdf",
            .default_name = page_name,
            .set_img_ext = 1,
            .vr_recover = 1,
            .cmd_init = "  string  single_page_pdf_compr = \"no\";\n"
                        "  string  single_page_pdf_dpi   = \"orginal\";\n",
            .cmd_entry = R"(  fprintf(__var_finalize_cmd_fp__, "call unicode 0 0 \"%s\" \"folpdf)"
                         R"( -images  images -special special -info info -total 1 -compr    \\\"%s\\\")"
                         R"( -resample \\\"%s\\\" -tmp-path \\\"%s/%s\\\" -xmp-file \\\"%s.xmp\\\")"
                         R"( -outfile  \\\"%s\\\" -capturepath \\\"%s\\\" -capturepath-tmp \\\"%s\\\")"
                         R"( -portable-signer-par-file \\\"%s\\\" -jsign-pdf-par-file \\\"%s\\\")"
                         R"( \\\"%s\\\"\"\n", pdf_full_path, single_page_pdf_compr, single_page_pdf_dpi,)"
                         " skarvel_tmp_dir, job_id, file_id, pdf_full_path, capture_path, capture_path_tmp,"
                         " portable_signer_par_file, jsign_pdf_par_file, file_id);\n",
            .par_scr = pdf_options("single_page_pdf", "SinglePagePDF"),
            .meta_data = {INDEX_COMBO_PDF_META_DATA_SET, false, "Finalize.MetaDataSet"}};
}

image_files_info_t folpdf() {
    // Unlike foltif, the output path is already given in the prefix by -outfile, so the postfix
    // only has to close the quote.
    return {.prefix = "folpdf",
            .label_text = lingo_get_string("image-files", "Multi page PDF file name"),
            .tooltip = lingo_get_string("image-files", "Tooltip: Multi page PDF file name"),
            .ext = "pdf",
            .default_name = document_name,
            .multipage = IMAGE_FORMAT_MULTI_COMMAND,
            .set_img_ext = 1,
            .vr_recover = 1,
            .cmd_init = "  string  multi_page_pdf_compr = \"no\";\n"
                        "  string  multi_page_pdf_dpi   = \"orginal\";\n",
            .cmd_prefix =
                R"-(call unicode 0 1 "%s(folpdf_full_path)" "folpdf)-"
                R"( -images  images -special special -info info -compr \"%s(multi_page_pdf_compr)\")"
                R"( -resample \"%s(multi_page_pdf_dpi)\" -tmp-path \"%s(skarvel_tmp_dir)/%s(job_id)\")"
                R"( -xmp-file multi-page.xmp -total %d(images) -capturepath \"%s(capture_path)\")"
                R"( -capturepath-tmp \"%s(capture_path_tmp)\")"
                R"( -status-file \"%s(multi_page_status_file)\")"
                R"( -portable-signer-par-file \"%s(portable_signer_par_file)\")"
                R"( -jsign-pdf-par-file \"%s(jsign_pdf_par_file)\" -outfile \"%s(folpdf_full_path)\" )",
            .cmd_entry = R"(\"%s(file_id)\")",
            .cmd_postfix = "\"",
            .par_scr = pdf_options("multi_page_pdf", "MultiPagePDF"),
            .meta_data = {INDEX_COMBO_PDF_META_DATA_SET, true, "Finalize.MetaMpageDataSet",
                          "Finalize.MetaDataSet"}};
}

// The functions that these two call are in the file "predefined-functions".
image_files_info_t tesseract() {
    // The entry is a bare function call in the script, and the language choices reach it through
    // the variables declared in cmd_init. That is why no command text appears here.
    return {.prefix = "tesseract",
            .label_text = lingo_get_string("image-files", "Searchable Single Page PDF"),
            .tooltip = lingo_get_string("image-files", "Tooltip: Searchable Single Page PDF"),
            .option_flags = IMAGE_FORMAT_NEEDS_OCR,
            .ext = "pdf",
            .default_name = page_name,
            .set_img_ext = 1,
            .cmd_init = ocr_languages("tesseract"),
            .cmd_entry = "  tesseract_single_page();\n",
            .check_options = "  __var_tesseract_check__ = 1;\n",
            .par_scr = ocr_options("tesseract", lingo_text("tesseract", "First language"),
                                   lingo_text("tesseract", "Second language")),
            .meta_data = {INDEX_COMBO_TESS_META_DATA_SET, false, "Finalize.TesseractMetaDataSet"}};
}

image_files_info_t tesseract_mpage() {
    // With IMAGE_FORMAT_MULTI_CODE the prepare, prefix and entry pieces are whole script
    // statements, each with its own semicolon and newline, not parts of one quoted command. The
    // entry reads tesseract_mpage_tmp_path, so cmd_init has to declare it along with the
    // languages.
    return {.prefix = "tesseract_mpage",
            .label_text = lingo_get_string("image-files", "Searchable Multi Page PDF"),
            .tooltip = lingo_get_string("image-files", "Tooltip: Searchable Multi Page PDF"),
            .option_flags = IMAGE_FORMAT_NEEDS_OCR | IMAGE_FORMAT_NEEDS_PDF_JOIN,
            .ext = "pdf",
            .default_name = document_name,
            .multipage = IMAGE_FORMAT_MULTI_CODE,
            .set_img_ext = 1,
            .cmd_init =
                ocr_languages("tesseract_mpage") + "  string  tesseract_mpage_tmp_path   = \"c:/tmp\";\n",
            .cmd_prepare = "  tesseract_multi_page_prepare();\n",
            .cmd_prefix = "  __pdftk_mpage_prefix__(pdftk_exe, capture_path_tmp, tesseract_mpage_full_path,"
                          " tesseract_mpage_data_file);\n",
            .cmd_entry = "  __pdftk_mpage_entry__(tesseract_mpage_tmp_path, image_src_org);\n",
            .check_options = "  __var_tesseract_mpage_check__ = 1;\n",
            .par_scr = ocr_options("tesseract_mpage", lingo_text("tesseract_mpage", "First language"),
                                   lingo_text("tesseract_mpage", "Second language")),
            .meta_data = {INDEX_COMBO_TESS_MPAGE_META_DATA_SET, true, "Finalize.TesseractMpageMetaDataSet"}};
}

} // namespace

image_formats_t tvk_image_files_builtin() {
    image_formats_t formats = {image(), preview(), tif(),       foltif(),
                               pdf(),   folpdf(),  tesseract(), tesseract_mpage()};
    // Taken by reference so that the changes land in the table itself. The name in use starts out
    // as the default, and default_name stays beside it unchanged.
    for (image_files_info_t &format : formats) {
        format.flags = IMAGE_FORMAT_BUILTIN;
        format.name = format.default_name;
    }
    return formats;
}
