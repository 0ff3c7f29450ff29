/*
 * Checks the texts shown to users: status codes with their class, translations of them, names of
 * languages and colours. A status text is looked up by its code, replaced by a translation if one
 * is loaded, and given its number only if it has a proper place for it. Translations are loaded
 * for the whole process, so a small guard unloads them at the end of a test.
 */
#include "base/text/lingo.h"
#include "common/color.h"
#include "common/status_str.h"
#include "common/tesseract.h"
#include "test-support/temp_dir.h"

#include <gtest/gtest.h>

using ktl::test::write_file;

namespace {

struct translations {
    explicit translations(const std::string &text) {
        write_file(dir / "x.lingo", text);
        EXPECT_EQ(lingo_load_file(dir / "x.lingo"), 0);
    }
    ~translations() { lingo_de_init(); }
    ktl::test::temp_dir dir;
};

std::string text_of(int code, int typ) {
    std::string text;
    EXPECT_EQ(status_get_str(code, text), typ) << code;
    return text;
}

} // namespace

TEST(Status, CodesHaveTextsAndClasses) {
    EXPECT_EQ(text_of(0, STATUS_WARNING), "Ready");
    EXPECT_EQ(text_of(3, STATUS_WARNING), "Unknown status code 3");
    EXPECT_EQ(text_of(7, STATUS_ERROR), "STOP button pressed");
    EXPECT_EQ(text_of(1403, STATUS_WARNING), "HTTP Error 01403: Forbidden");
    // The text keeps its %d, because the code alone does not tell the delay; status_format puts it
    // in.
    EXPECT_EQ(text_of(20021, STATUS_MESSAGE), "Batch delay %d");
    EXPECT_EQ(status_format("Batch delay %d", 5), "Batch delay 5");
    EXPECT_EQ(tvk_skv_scan_to_ktl_stat(14), 20012);
    EXPECT_EQ(tvk_skv_scan_to_ktl_stat(5), 20027);
    EXPECT_EQ(ktl_get_img_err_str(0x1234), "Unknown error 00001234 00001234");
    EXPECT_EQ(ktl_get_img_err_str(0x24024001), "ERROR: Tif image > 4GB");
}

TEST(Status, ATranslationIsNoFormatUnlessItTakesTheNumber) {
    // Only a text with exactly one plain %d is used as a format: code 18 gives "Papierstau (18),
    // 100% voll", where %% becomes one sign. The others ask for something else or for two numbers
    // and are shown as they stand.
    translations loaded("group status\n"
                        "\"Scanner Error %05d: Paper jam\" { \"Papierstau (%d), 100%% voll\" }\n"
                        "\"Scanner Error %05d: No scan\" { \"100% %s %n\" }\n"
                        "\"Scanner Error %05d: File format\" { \"%d von %d\" }\n"
                        "\"Ready\" { \"100%\" }\n");
    EXPECT_EQ(text_of(18, STATUS_ERROR), "Papierstau (18), 100% voll");
    EXPECT_EQ(text_of(13, STATUS_ERROR), "100% %s %n");
    EXPECT_EQ(text_of(30, STATUS_ERROR), "%d von %d");
    EXPECT_EQ(text_of(20008, STATUS_MESSAGE), "100%");
    // Each of these would need another type, a second argument or a huge width, or ends too early,
    // so it comes back unchanged.
    for (const char *text : {"%s", "100%", "%*d", "%999999999d", "%ld", ""})
        EXPECT_EQ(status_format(text, 5), text);
}

TEST(Tesseract, ListsLanguagesByTheirNames) {
    // The names sort the other way round than the codes: Englisch comes before Zdeutsch, though
    // deu comes before eng.
    translations loaded("group \"language-codes-639-2\" \"deu\" { \"Zdeutsch\" } \"eng\" { \"Englisch\" }");
    for (const char *name : {"deu.traineddata", "eng.traineddata", "OSD.traineddata", "eng.txt"})
        write_file(loaded.dir / name, "");
    auto languages = get_tesseract_key_val_list(loaded.dir.path());
    ASSERT_TRUE(languages);
    ASSERT_EQ(languages->size(), 2u);
    EXPECT_EQ(languages->at(0).key, "eng");
    EXPECT_EQ(languages->at(1).val, "Zdeutsch");
    // A missing folder gives no list at all, which differs from an empty one.
    EXPECT_FALSE(get_tesseract_key_val_list(loaded.dir / "missing"));
}

TEST(Color, ReadsNamesAndDigits) {
    using ktl::parse_color;
    EXPECT_EQ(parse_color("Light Sea Green"), (ktl::rgb{0x2020, 0xb2b2, 0xaaaa}));
    // Each channel has 16 bits, and short digits are repeated to fill them: f becomes 0xffff, 8
    // becomes 0x8888 and 7e becomes 0x7e7e.
    EXPECT_EQ(parse_color("#f80"), (ktl::rgb{0xffff, 0x8888, 0}));
    EXPECT_EQ(parse_color("#FF7e00"), (ktl::rgb{0xffff, 0x7e7e, 0}));
    EXPECT_EQ(parse_color("#123456789abc"), (ktl::rgb{0x1234, 0x5678, 0x9abc}));
    // The digits must split evenly into three channels of at most four. "#-1-1-1" has a fitting
    // length, but a lenient number reader would take its minus signs.
    for (const char *text : {"", "#", "#12", "#-1-1-1", "#1234", "#12345678901234567", "no colour"})
        EXPECT_EQ(parse_color(text), std::nullopt) << text;
}
