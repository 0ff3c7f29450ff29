/*
 * Copies one TIFF image with its fields, and has pickCopyFunc decide how the pixels travel.
 * tif_copy_dir first sets the fields that shape the data, then those that describe it, and moves
 * the pixels last. The order counts: a codec's own fields exist only once the compression is set,
 * and pickCopyFunc reads back what the output has been given. The foltif_t comes by reference and
 * keeps the choice of tiles and the next page number from one image to the next. After a failure
 * the output may hold some of the fields already.
 */
#include "tools/tiff/tif_copy.h"

#include "cfg/ktl_cfg.h"

#include <algorithm>
#include <cstring>

namespace {

// Tells how a field passes through the variable arguments of the library, where the compiler
// checks no types. A wrong count or type would make the library read or write the wrong memory.
struct copied_tag {
    std::uint32_t tag;
    int count; // -1: as many as the field has
    TIFFDataType type;
    const char *key = nullptr; // in a tag file, which then provides the value
    bool capture = false;      // of the capture, which a tag file replaces
};

// Walked from top to bottom by set_descriptive_tags. Width, compression and the like are not
// listed, since tif_copy_dir sets them itself and partly changes them.
constexpr copied_tag tags[] = {
    {TIFFTAG_SUBFILETYPE, 1, TIFF_LONG},
    {TIFFTAG_THRESHHOLDING, 1, TIFF_SHORT},
    {TIFFTAG_DOCUMENTNAME, 1, TIFF_ASCII, "TagDocumentName"},
    {TIFFTAG_IMAGEDESCRIPTION, 1, TIFF_ASCII, "TagImageDescription"},
    {TIFFTAG_MAKE, 1, TIFF_ASCII, "TagMake"},
    {TIFFTAG_MODEL, 1, TIFF_ASCII, "TagModel"},
    {TIFFTAG_MINSAMPLEVALUE, 1, TIFF_SHORT},
    {TIFFTAG_MAXSAMPLEVALUE, 1, TIFF_SHORT},
    {TIFFTAG_XRESOLUTION, 1, TIFF_RATIONAL},
    {TIFFTAG_YRESOLUTION, 1, TIFF_RATIONAL},
    {TIFFTAG_PAGENAME, 1, TIFF_ASCII},
    {TIFFTAG_XPOSITION, 1, TIFF_RATIONAL},
    {TIFFTAG_YPOSITION, 1, TIFF_RATIONAL},
    {TIFFTAG_RESOLUTIONUNIT, 1, TIFF_SHORT},
    {TIFFTAG_SOFTWARE, 1, TIFF_ASCII, "TagSoftware"},
    {TIFFTAG_DATETIME, 1, TIFF_ASCII, "TagDateTime"},
    {TIFFTAG_ARTIST, 1, TIFF_ASCII, "TagArtist"},
    {TIFFTAG_HOSTCOMPUTER, 1, TIFF_ASCII, "TagHostComputer"},
    {TIFFTAG_WHITEPOINT, -1, TIFF_RATIONAL},
    {TIFFTAG_PRIMARYCHROMATICITIES, -1, TIFF_RATIONAL},
    {TIFFTAG_HALFTONEHINTS, 2, TIFF_SHORT},
    {TIFFTAG_INKSET, 1, TIFF_SHORT},
    {TIFFTAG_DOTRANGE, 2, TIFF_SHORT},
    {TIFFTAG_TARGETPRINTER, 1, TIFF_ASCII},
    {TIFFTAG_SAMPLEFORMAT, 1, TIFF_SHORT},
    {TIFFTAG_YCBCRCOEFFICIENTS, -1, TIFF_RATIONAL},
    {TIFFTAG_YCBCRSUBSAMPLING, 2, TIFF_SHORT},
    {TIFFTAG_YCBCRPOSITIONING, 1, TIFF_SHORT},
    {TIFFTAG_REFERENCEBLACKWHITE, -1, TIFF_RATIONAL},
    {TIFFTAG_EXTRASAMPLES, -1, TIFF_SHORT},
    {TIFFTAG_SMINSAMPLEVALUE, 1, TIFF_DOUBLE},
    {TIFFTAG_SMAXSAMPLEVALUE, 1, TIFF_DOUBLE},
    {TIFFTAG_STONITS, 1, TIFF_DOUBLE},
    {TIFFTAG_COPYRIGHT, 1, TIFF_ASCII, "TagCopyright"},
    {EXIFTAG_USERCOMMENT, 1, TIFF_ASCII, nullptr, true},
    {EXIFTAG_DATETIMEORIGINAL, 1, TIFF_ASCII, nullptr, true},
    {EXIFTAG_DATETIMEDIGITIZED, 1, TIFF_ASCII, nullptr, true},
};

// Fields of the capture that the library knows only outside the image's own directory.
constexpr TIFFFieldInfo xtiffFieldInfo[] = {
    {EXIFTAG_USERCOMMENT, TIFF_VARIABLE2, TIFF_VARIABLE2, TIFF_ASCII, FIELD_CUSTOM, 1, 1,
     const_cast<char *>("UserComment")},
    {EXIFTAG_DATETIMEDIGITIZED, 20, 20, TIFF_ASCII, FIELD_CUSTOM, 1, 0,
     const_cast<char *>("DateTimeDigitized")},
    {EXIFTAG_DATETIMEORIGINAL, 20, 20, TIFF_ASCII, FIELD_CUSTOM, 1, 0,
     const_cast<char *>("DateTimeOriginal")},
};

// The parameters serve as storage: the library writes through their addresses, and the values then
// go to the output. Their types must be those that TIFFGetField stores for the tag, such as a
// 16-bit count and a pointer for a list. A field that the input lacks leaves the output as it was.
template <typename... Value>
void copy_field(TIFF *in, TIFF *out, std::uint32_t tag, Value... value) {
    if (TIFFGetField(in, tag, &value...))
        TIFFSetField(out, tag, value...);
}

// Fields that the library does not know come with their length, and without the zero byte that ends a text.
std::optional<std::string> get_text(TIFF *in, std::uint32_t tag) {
    // TIFF_ANY finds the tag whatever its type. Without a description it is unknown which
    // arguments the library expects, so nothing is read.
    const TIFFField *field = TIFFFindField(in, tag, TIFF_ANY);
    if (!field)
        return std::nullopt;
    const char *text = nullptr;
    if (!TIFFFieldPassCount(field))
        return TIFFGetField(in, tag, &text) && text ? std::optional<std::string>(text) : std::nullopt;
    std::uint32_t long_count = 0;
    std::uint16_t short_count = 0;
    // The variable for the count must have the field's width: TIFF_VARIABLE2 stores 32 bits, the
    // other kind 16. Storing 32 bits in the short one would overwrite what lies beside it.
    bool is_long = TIFFFieldReadCount(field) == TIFF_VARIABLE2;
    if (TIFFFieldDataType(field) != TIFF_ASCII && TIFFFieldDataType(field) != TIFF_BYTE
        && TIFFFieldDataType(field) != TIFF_UNDEFINED)
        return std::nullopt;
    if (!(is_long ? TIFFGetField(in, tag, &long_count, &text) : TIFFGetField(in, tag, &short_count, &text))
        || !text)
        return std::nullopt;
    // Ends at a zero byte or at the count, whichever comes first: a count of 5 over "abc" and two
    // zero bytes gives 3 characters.
    return std::string(text, ::strnlen(text, is_long ? long_count : short_count));
}

void set_text(TIFF *out, std::uint32_t tag, const std::string &text) {
    // A field with a count gets the length plus one, so that the zero byte goes into the file:
    // "abc" is passed as 4. Any other field takes the bare pointer.
    const TIFFField *field = TIFFFindField(out, tag, TIFF_ANY);
    if (field && TIFFFieldPassCount(field))
        TIFFSetField(out, tag, static_cast<std::uint32_t>(text.size() + 1), text.c_str());
    else
        TIFFSetField(out, tag, text.c_str());
}

// The count selects the form of the library call and not just a number of values; with -1 the
// library itself knows the length of the list. A count that its case does not test for, such as 3
// for TIFF_SHORT, copies nothing and gives no message. Only a type without a case is reported.
void cpTag(TIFF *in, TIFF *out, std::uint32_t tag, int count, TIFFDataType type) {
    switch (type) {
    case TIFF_SHORT: {
        std::uint16_t value = 0;
        // Of four lists the library fills only those the image has, three for a colour map. The
        // others stay null.
        std::uint16_t *list = nullptr;
        if (count == 1)
            copy_field(in, out, tag, value);
        else if (count == 2)
            copy_field(in, out, tag, value, value);
        else if (count == 4)
            copy_field(in, out, tag, list, list, list, list);
        else if (count == -1)
            copy_field(in, out, tag, value, list);
        break;
    }
    case TIFF_LONG:
        copy_field(in, out, tag, std::uint32_t{});
        break;
    case TIFF_RATIONAL:
        // With -1 the library returns one pointer to its floats. Their number is fixed by the tag,
        // so no count goes with it.
        if (count == 1)
            copy_field(in, out, tag, float{});
        else if (count == -1)
            copy_field<float *>(in, out, tag, nullptr);
        break;
    case TIFF_ASCII:
        if (auto text = get_text(in, tag))
            set_text(out, tag, *text);
        break;
    case TIFF_DOUBLE:
        if (count == 1)
            copy_field(in, out, tag, double{});
        else if (count == -1)
            copy_field<double *>(in, out, tag, nullptr);
        break;
    default:
        TIFFError(TIFFFileName(in), "Data type %d is not supported, tag %d skipped.", type, tag);
    }
}

// Of the input when the option was not given, and in any case for the output.
template <typename Value>
std::optional<Value> set_or_copy(std::optional<Value> option, TIFF *in, TIFF *out, std::uint32_t tag) {
    if (!option)
        option = tiff_field<Value>(in, tag);
    if (option)
        TIFFSetField(out, tag, *option);
    return option;
}

// Colour: what the input delivers, and what the output calls it. True when the input's own description of
// YCbCr no longer fits.
bool set_photometric(const foltif_t &run, TIFF *in, TIFF *out, std::uint16_t compression) {
    // With the colour mode at RGB, YCbCr JPEG that stays JPEG becomes YCbCr again and the result
    // is false. The same input written as LZW becomes RGB, with the result true. RGB JPEG without
    // a requested scheme stays RGB, with the result false.
    auto photometric = tiff_field<std::uint16_t>(in, TIFFTAG_PHOTOMETRIC);
    bool decoded = tiff_field<std::uint16_t>(in, TIFFTAG_COMPRESSION) == COMPRESSION_JPEG
                   && photometric == PHOTOMETRIC_YCBCR;
    if (decoded) {
        // From here on the library delivers this input as RGB pixels. Its photometric field still
        // reads YCbCr, which same_coding compares with the output's.
        TIFFSetField(in, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
        photometric = PHOTOMETRIC_RGB;
    }
    if (compression == COMPRESSION_SGILOG || compression == COMPRESSION_SGILOG24)
        photometric = tiff_field<std::uint16_t>(in, TIFFTAG_SAMPLESPERPIXEL).value_or(1) == 1
                          ? PHOTOMETRIC_LOGL
                          : PHOTOMETRIC_LOGLUV;
    // JPEG data that is RGB stays so unless a coding was asked for: it can then be copied without loss.
    if (compression == COMPRESSION_JPEG && photometric == PHOTOMETRIC_RGB
        && (decoded || run.compression.scheme) && run.compression.jpegcolormode == JPEGCOLORMODE_RGB) {
        photometric = PHOTOMETRIC_YCBCR; // the library converts
        decoded = false;
    }
    if (photometric)
        TIFFSetField(out, TIFFTAG_PHOTOMETRIC, *photometric);
    return decoded;
}

void set_chunks(foltif_t &run, TIFF *in, TIFF *out, std::uint32_t length) {
    // The choice is stored in run, so a later image handled with the same run follows it, and
    // tif_copy_dir can read the value without testing for it.
    if (!run.outtiled)
        run.outtiled = TIFFIsTiled(in) != 0;
    if (*run.outtiled) {
        auto size = [&](std::optional<std::uint32_t> option, std::uint32_t tag) {
            return option ? *option : tiff_field<std::uint32_t>(in, tag).value_or(0);
        };
        // A size that neither the options nor the input give is 0, which TIFFDefaultTileSize
        // replaces by its default. It also rounds up to multiples of 16, so that a width of 100
        // becomes 112.
        std::uint32_t width = size(run.tilewidth, TIFFTAG_TILEWIDTH);
        std::uint32_t height = size(run.tilelength, TIFFTAG_TILELENGTH);
        TIFFDefaultTileSize(out, &width, &height);
        TIFFSetField(out, TIFFTAG_TILEWIDTH, width);
        TIFFSetField(out, TIFFTAG_TILELENGTH, height);
        return;
    }
    constexpr std::uint32_t all = 0xffffffff;
    // Here 0 means that no height was asked for, and 0xffffffff asks for the whole image in one
    // strip. For an image of 100 rows, 128 taken from the input is cut to 100, while 0xffffffff
    // from the input is passed on as it is. A requested 128 stays 128.
    std::uint32_t rows = run.rowsperstrip;
    if (rows == 0) {
        rows = tiff_field<std::uint32_t>(in, TIFFTAG_ROWSPERSTRIP).value_or(TIFFDefaultStripSize(out, 0));
        if (rows != all)
            rows = std::min(rows, length);
    } else if (rows == all) {
        rows = length;
    }
    TIFFSetField(out, TIFFTAG_ROWSPERSTRIP, rows);
}

void set_coding_options(const foltif_t &run, TIFF *in, TIFF *out, std::uint16_t compression) {
    auto copy_fax_reception = [&] {
        cpTag(in, out, TIFFTAG_FAXRECVPARAMS, 1, TIFF_LONG);
        cpTag(in, out, TIFFTAG_FAXRECVTIME, 1, TIFF_LONG);
        cpTag(in, out, TIFFTAG_FAXSUBADDRESS, 1, TIFF_ASCII);
    };
    // These fields belong to the codec, so the output's compression has to be set before, or the
    // library would refuse them.
    switch (compression) {
    case COMPRESSION_CCITTFAX3:
    case COMPRESSION_CCITTFAX4:
        if (compression == COMPRESSION_CCITTFAX3)
            set_or_copy(run.compression.g3opts, in, out, TIFFTAG_GROUP3OPTIONS);
        else
            cpTag(in, out, TIFFTAG_GROUP4OPTIONS, 1, TIFF_LONG);
        cpTag(in, out, TIFFTAG_BADFAXLINES, 1, TIFF_LONG);
        cpTag(in, out, TIFFTAG_CLEANFAXDATA, 1, TIFF_SHORT);
        cpTag(in, out, TIFFTAG_CONSECUTIVEBADFAXLINES, 1, TIFF_LONG);
        copy_fax_reception();
        break;
    case COMPRESSION_LZW:
    case COMPRESSION_DEFLATE:
        set_or_copy(run.compression.predictor, in, out, TIFFTAG_PREDICTOR);
        break;
    case COMPRESSION_JPEG:
        // The quality in the options counts only together with a scheme. JPEG that is kept because
        // the input has it gets fine_quality, which matters only if the pixels are coded anew.
        TIFFSetField(out, TIFFTAG_JPEGQUALITY,
                     run.compression.scheme ? run.compression.quality : fine_quality);
        TIFFSetField(out, TIFFTAG_JPEGCOLORMODE, run.compression.jpegcolormode);
        break;
    case COMPRESSION_JBIG:
        copy_fax_reception();
        break;
    }
}

void copy_inks(TIFF *in, TIFF *out) {
    auto count = tiff_field<std::uint16_t>(in, TIFFTAG_NUMBEROFINKS);
    if (!count)
        return;
    TIFFSetField(out, TIFFTAG_NUMBEROFINKS, *count);
    auto names = tiff_field<const char *>(in, TIFFTAG_INKNAMES);
    if (!names || !*names)
        return;
    // The names lie end to end in one block, so strlen from the end of one finds the next: names
    // of 4 and 7 letters give 5 + 8 = 13. The field takes this total and not the number of names.
    std::size_t length = 0; // of all names, each with its zero byte
    for (int i = 0; i < *count; i++)
        length += std::strlen(*names + length) + 1;
    TIFFSetField(out, TIFFTAG_INKNAMES, static_cast<int>(length), *names);
}

void set_page_number(foltif_t &run, TIFF *in, TIFF *out) {
    std::uint16_t page = 0, total = 0;
    if (!TIFFGetField(in, TIFFTAG_PAGENUMBER, &page, &total))
        return;
    // A negative number keeps the page and total of the input. Otherwise pages are numbered on
    // from run.pageNum, with a total of 0 for unknown. An image without the field has left above
    // and uses up no number.
    if (run.pageNum < 0)
        TIFFSetField(out, TIFFTAG_PAGENUMBER, page, total);
    else
        TIFFSetField(out, TIFFTAG_PAGENUMBER, run.pageNum++, 0);
}

bool set_descriptive_tags(const foltif_t &run, TIFF *in, TIFF *out, bool skip_ycbcr) {
    std::shared_ptr<ktl_cfg_t> file;
    if (!run.tag_file.empty()) {
        std::printf("foltif: Open info file: >%s<\n", run.tag_file.c_str());
        file = ktl_cfg_open(run.tag_file, 0);
        // A file can be open and still carry an error, so both are tested. The message shows 1 for
        // no file and 2 for an error.
        if (!file || file->error) {
            std::printf("ERROR: Open(%d) info file: >%s<\n", file ? 2 : 1, run.tag_file.c_str());
            return false;
        }
    }
    for (const copied_tag &row : tags) {
        // The four YCbCr tags have adjoining numbers, 529 to 532, so one range covers them. On an
        // output that now holds RGB they would describe data that is not there.
        bool describes_ycbcr = row.tag >= TIFFTAG_YCBCRCOEFFICIENTS && row.tag <= TIFFTAG_REFERENCEBLACKWHITE;
        if ((skip_ycbcr && describes_ycbcr) || (file && row.capture))
            continue;
        // A text in the tag file wins over the input. An item that is absent there, or of another
        // kind, leaves the value of the input in place.
        ktl_cfg_handle_t item = file && row.key ? ktl_cfg_search_item(&file->item, row.key) : nullptr;
        if (item && item->typ == KTL_CFG_TYP_STRING)
            set_text(out, row.tag, ktl_cfg_id_get_str(&file->item, row.key, ""));
        else
            cpTag(in, out, row.tag, row.count, row.type);
    }
    return true;
}

} // namespace

bool tif_copy_dir(foltif_t &run, TIFF *in, TIFF *out) {
    std::printf("foltif: tif_copy_dir\n");
    // Has to come before set_descriptive_tags, since the output would refuse tags it does not
    // know.
    TIFFMergeFieldInfo(out, xtiffFieldInfo, std::size(xtiffFieldInfo));
    tif_copy_t job{run, in, out};
    // Width and length stay 0 if the input lacks them. The samples fall back to the library's
    // default of 1.
    TIFFGetField(in, TIFFTAG_IMAGEWIDTH, &job.width);
    TIFFGetField(in, TIFFTAG_IMAGELENGTH, &job.length);
    TIFFGetFieldDefaulted(in, TIFFTAG_SAMPLESPERPIXEL, &job.spp);
    // Size, bits and samples go first, because TIFFDefaultStripSize in set_chunks works from the
    // length of a row.
    cpTag(in, out, TIFFTAG_IMAGEWIDTH, 1, TIFF_LONG);
    cpTag(in, out, TIFFTAG_IMAGELENGTH, 1, TIFF_LONG);
    cpTag(in, out, TIFFTAG_BITSPERSAMPLE, 1, TIFF_SHORT);
    cpTag(in, out, TIFFTAG_SAMPLESPERPIXEL, 1, TIFF_SHORT);
    if (!run.xmp_file.empty() && !tiff_set_xmp(out, run.xmp_file)) {
        std::printf("foltif: ERROR: read xmp file >%s<\n", run.xmp_file.c_str());
        return false;
    }
    std::uint16_t compression =
        run.compression.scheme
            ? *run.compression.scheme
            : tiff_field<std::uint16_t>(in, TIFFTAG_COMPRESSION).value_or(COMPRESSION_NONE);
    // With one code left for this data, set_coding_options needs only one case for its predictor.
    if (compression == COMPRESSION_ADOBE_DEFLATE)
        compression = COMPRESSION_DEFLATE;
    // The library would take every bit for a pixel, without a word.
    if (compression == COMPRESSION_JBIG
        && tiff_field<std::uint16_t>(in, TIFFTAG_BITSPERSAMPLE).value_or(1) * job.spp != 1) {
        TIFFError(TIFFFileName(in), "JBIG holds only images of one bit a pixel");
        return false;
    }
    TIFFSetField(out, TIFFTAG_COMPRESSION, compression);
    bool ycbcr_decoded = set_photometric(run, in, out, compression);
    if (run.fillorder)
        TIFFSetField(out, TIFFTAG_FILLORDER, run.fillorder);
    else
        cpTag(in, out, TIFFTAG_FILLORDER, 1, TIFF_SHORT);
    TIFFSetField(out, TIFFTAG_ORIENTATION,
                 tiff_field<std::uint16_t>(in, TIFFTAG_ORIENTATION).value_or(ORIENTATION_TOPLEFT));
    set_chunks(run, in, out, job.length);
    set_or_copy(run.config, in, out, TIFFTAG_PLANARCONFIG);
    if (job.spp <= 4)
        cpTag(in, out, TIFFTAG_TRANSFERFUNCTION, 4, TIFF_SHORT);
    cpTag(in, out, TIFFTAG_COLORMAP, 4, TIFF_SHORT);
    set_coding_options(run, in, out, compression);
    copy_field<std::uint32_t, void *>(in, out, TIFFTAG_ICCPROFILE, 0, nullptr);
    copy_inks(in, out);
    set_page_number(run, in, out);
    if (!set_descriptive_tags(run, in, out, ycbcr_decoded))
        return false;
    tif_trace("pickCopyFunc");
    // Asked only now, since the answer depends on the layout, planes and coding that the output
    // has been given above.
    const tif_copy_routine_t *routine = pickCopyFunc(job);
    // The library would call the planes YCbCr, but write those of RGB.
    if (routine && !copies_coded_data(*routine) && compression == COMPRESSION_JPEG
        && tiff_field<std::uint16_t>(out, TIFFTAG_PHOTOMETRIC) == PHOTOMETRIC_YCBCR
        && tiff_field<std::uint16_t>(out, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE) {
        TIFFError(TIFFFileName(in), "JPEG holds separate planes only of RGB (-c jpeg:r)");
        return false;
    }
    // Strips that are copied may have any height; those that are coded hold whole blocks of pixels.
    if (routine && !copies_coded_data(*routine) && compression == COMPRESSION_JPEG && !*run.outtiled
        && run.rowsperstrip == 0) {
        // The library rounds up to whole blocks: 10 rows become 16 where colour is halved down the
        // image. The result is then limited to the image's length. A height given as an option is
        // not touched. The new strips may no longer match those of the input, so the way is picked
        // again.
        const std::uint32_t rows = tiff_field<std::uint32_t>(out, TIFFTAG_ROWSPERSTRIP).value_or(0);
        TIFFSetField(out, TIFFTAG_ROWSPERSTRIP, std::min(TIFFDefaultStripSize(out, rows), job.length));
        routine = pickCopyFunc(job);
    }
    // A null routine has already been reported by pickCopyFunc.
    return routine && tif_copy_pixels(job, *routine);
}
