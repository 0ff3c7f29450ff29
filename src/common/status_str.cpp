/*
 * Turns status codes into texts for the operator, from one table of code, class and translatable
 * text. status_get_str finds the row and lets status_format put the code into its text;
 * status_text and the printed list build on it. The two batch delays keep their place open until
 * the caller fills in the seconds with status_format. States of the scan engine pass through a
 * second table, whose results are codes of the first. Image check results and errors of the
 * program itself have texts of their own and bypass both tables.
 */
#include "common/status_str.h"

#include "base/core/ascii.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/text/lingo.h"
#include "common/ui_port.h"
#include "image/tvk_img_check.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

// One row of the table. The code is the key of the binary search, so it must be unique, and the
// class is one of the STATUS_ values that status_get_str hands back to its caller.
struct status_t {
    int code;
    int typ;
    lingo_text text; // a place for a number takes the code itself
};

// Short names for the class column of the table. The last one is also the class that
// status_get_str gives to a code without a row.
constexpr int message = STATUS_MESSAGE, error = STATUS_ERROR, warning = STATUS_WARNING;

// In the order of their codes.
constexpr status_t table[] = {
    {0, warning, lingo_text("status", "Ready")},
    {1, error, lingo_text("status", "Scanner Error %05d: Scanner in use")},
    {2, error, lingo_text("status", "Scanner Error %05d: Session ID invalid or expired")},
    {4, error, lingo_text("status", "Scanner Error %05d: Invalid password")},
    {5, error, lingo_text("status", "Scanner Error %05d: PCI hardware")},
    {7, error, lingo_text("status", "STOP button pressed")},
    {8, error, lingo_text("status", "Press START button or insert document")},
    {9, error, lingo_text("status", "Warm up -> retry")},
    {10, error, lingo_text("status", "Scanner Error %05d: Setting out of range")},
    {11, error, lingo_text("status", "Scanner Error %05d: Setting does not exist")},
    {12, error, lingo_text("status", "Scanner Error %05d: Invalid docsize")},
    {13, error, lingo_text("status", "Scanner Error %05d: No scan")},
    {14, error, lingo_text("status", "Scanner Error %05d: Invalid colormode or resolution")},
    {15, error, lingo_text("status", "Scanner Error %05d: Invalid picking")},
    {16, error, lingo_text("status", "Scanner Error %05d: Paper in exit")},
    {17, error, lingo_text("status", "Scanner Error %05d: Paper in transport")},
    {18, error, lingo_text("status", "Scanner Error %05d: Paper jam")},
    {19, error, lingo_text("status", "Scanner Error %05d: Buffer overflow")},
    {20, error, lingo_text("status", "Scanner Error %05d: Mechanical error CCD")},
    {21, error, lingo_text("status", "Scanner Error %05d: Mechanical error focus")},
    {22, error, lingo_text("status", "Scanner Error %05d: Mechanical error mirror")},
    {23, error, lingo_text("status", "Scanner Error %05d: CCD hardware")},
    {30, error, lingo_text("status", "Scanner Error %05d: File format")},
    {33, error, lingo_text("status", "Scanner Error %05d: No image available")},
    {40, error, lingo_text("status", "Scanner Error %05d: No focus point found")},
    {44, error, lingo_text("status", "Scanner Error %05d: White balance failed")},
    {144, warning, lingo_text("status", "Scanner Warning %05d: Light level is low")},
    {180, warning, lingo_text("status", "Scanner Warning %05d: Deskew failed")},
    {1002, error, lingo_text("status", "API Error %05d: Missing IP address")},
    {1003, error, lingo_text("status", "API Error %05d: File open error or disk full")},
    {1005, error, lingo_text("status", "API Error %05d: Disconnect scanner")},
    {1007, error, lingo_text("status", "API Error %05d: Transfering preview")},
    {1008, error, lingo_text("status", "API Error %05d: Transfering image")},
    {1009, error, lingo_text("status", "API Error %05d: Get scan parameter")},
    {1012, error, lingo_text("status", "API Error %05d: Network connection failed")},
    {1013, error, lingo_text("status", "API Error %05d: Unknown host")},
    {1014, error, lingo_text("status", "API Error %05d: TCP/IP write")},
    {1015, error, lingo_text("status", "API Error %05d: TCP/IP read")},
    {1016, error, lingo_text("status", "API Error %05d: Socket")},
    {1017, error, lingo_text("status", "API Error %05d: TCP/IP write time out")},
    {1018, error, lingo_text("status", "API Error %05d: TCP/IP Read time out")},
    {1019, error, lingo_text("status", "API Error %05d: Invalid HTTP header")},
    {1020, error, lingo_text("status", "API Error %05d: Write image file or disk full")},
    {1021, error, lingo_text("status", "API Error %05d: Can't stat file")},
    {1022, error, lingo_text("status", "API Error %05d: TCP/IP write time out")},
    {1023, error, lingo_text("status", "API Error %05d: TCP/IP Read time out")},
    {1024, error, lingo_text("status", "API Error %05d: Not enough memory")},
    {1032, error, lingo_text("status", "API Error %05d: Contentype text required")},
    {1033, error, lingo_text("status", "API Error %05d: Contentype text required")},
    {1034, error, lingo_text("status", "API Error %05d: page not found")},
    {1035, error, lingo_text("status", "API Error %05d: Network connection timeout")},
    {1037, error, lingo_text("status", "Scan interupted")},
    {1038, warning, lingo_text("status", "No session id")},
    {1039, warning, lingo_text("status", "API Error %05d: Missing content type")},
    {1040, warning, lingo_text("status", "API Warning %05d: No status line available")},
    {1041, error, lingo_text("status", "API Error %05d: Url to long")},
    {1045, error, lingo_text("status", "API Error %05d: Socket gracefully closed")},
    {1046, error, lingo_text("status", "API Error %05d: Probably not a Skarvel device")},
    {1050, error, lingo_text("status", "API Error %05d: Tiff image > 4GB")},
    {1051, warning, lingo_text("status", "API Warning %05d: Tiff image > 4GB, truncated")},
    {1052, warning, lingo_text("status", "API Warning %05d: Jpeg image >= 65499 lines, truncated")},
    {1053, error, lingo_text("status", "API Error %05d: Invalid Location, check your network")},
    {1054, error, lingo_text("status", "API Error %05d: Write image file or disk full")},
    {1055, warning, lingo_text("status", "API Error %05d: Wrong host id")},
    {1056, warning, lingo_text("status", "API Error %05d: Options")},
    {1057, warning, lingo_text("status", "API Warning %05d: The scanner changed these settings")},
    {1058, warning,
     lingo_text("status", "API Warning %05d: The image has fewer lines than the scanner announced")},
    {1059, error,
     lingo_text("status", "API Error %05d: Another scanner answers at this address. Choose yours with Scan > "
                          "Choose scanner")},
    {1060, error,
     lingo_text("status",
                "API Error %05d: The connection broke while the scanner was being opened. If it says "
                "that it is in use, it will be free again after its time-out")},
    {1200, warning, lingo_text("status", "HTTP Status %05d: Status OK")},
    {1201, warning, lingo_text("status", "HTTP Status %05d: Created")},
    {1202, warning, lingo_text("status", "HTTP Status %05d: accepted")},
    {1204, warning, lingo_text("status", "HTTP Error %05d: No content")},
    {1301, warning, lingo_text("status", "HTTP Error %05d: Moved permanently")},
    {1302, warning, lingo_text("status", "HTTP Error %05d: Moved temporarily")},
    {1304, warning, lingo_text("status", "HTTP Error %05d: Not modified")},
    {1400, warning, lingo_text("status", "HTTP Error %05d: Bad request")},
    {1401, warning, lingo_text("status", "HTTP Error %05d: Unauthorized")},
    {1403, warning, lingo_text("status", "HTTP Error %05d: Forbidden")},
    {1404, warning, lingo_text("status", "HTTP Error %05d: Not found")},
    {1500, warning, lingo_text("status", "HTTP Error %05d: Internal server error")},
    {1501, warning, lingo_text("status", "HTTP Error %05d: Not implemented")},
    {1502, warning, lingo_text("status", "HTTP Error %05d: Bad gateway")},
    {1503, warning, lingo_text("status", "HTTP Error %05d: Service unavailable")},
    {1504, warning, lingo_text("status", "HTTP Error %05d: Gateway Timeout")},
    {1505, warning, lingo_text("status", "HTTP Error %05d: Request Timeout")},
    {2000, warning, lingo_text("status", "Scanner Warning")},
    {2001, error, lingo_text("status", "Scanner Error")},
    {9997, warning, lingo_text("status", "Scanner Error %05d: Create time")},
    {9998, warning, lingo_text("status", "Scanner Error %05d: Create id")},
    {9999, error, lingo_text("status", "Scanner Error %05d: Internal error")},
    {10001, error, lingo_text("status", "KTL Error %05d: ERROR")},
    {10002, error, lingo_text("status", "KTL Error %05d: Not enough memory for request")},
    {10006, error, lingo_text("status", "KTL Error %05d: Can't create config file")},
    {10007, error, lingo_text("status", "KTL Error %05d: Open config file")},
    {10008, error, lingo_text("status", "KTL Error %05d: can't create scan dir")},
    {10009, error, lingo_text("status", "KTL Error %05d: Not enough memory")},
    {10010, error, lingo_text("status", "KTL Error %05d: Reload, image file not found")},
    {10011, error, lingo_text("status", "KTL Error %05d: Can't get scanner info")},
    {10013, error, lingo_text("status", "KTL Error %05d: To much images. More than 65536")},
    {10014, error, lingo_text("status", "KTL Error %05d: can't create trace dir")},
    {10015, error, lingo_text("status", "KTL Error %05d: Job file ist locked")},
    {10016, error, lingo_text("status", "KTL Error %05d: Open job file")},
    {10017, warning, lingo_text("status", "KTL Warning %05d: Max images reached")},
    {10018, warning, lingo_text("status", "KTL Error %05d: Open finalize job file")},
    {10019, warning, lingo_text("status", "KTL Error %05d: Reading finalize job file")},
    {20001, message, lingo_text("status", "Connect scanner")},
    {20002, message, lingo_text("status", "Transfering preview")},
    {20003, message, lingo_text("status", "Transfer preview finished")},
    {20004, message, lingo_text("status", "Transfering image")},
    {20005, message, lingo_text("status", "Transfer image finished")},
    {20006, message, lingo_text("status", "ERROR: Transfer failed")},
    {20007, message, lingo_text("status", "Transfer interrupted")},
    {20008, message, lingo_text("status", "Ready")},
    {20009, message, lingo_text("status", "Set scan parameter")},
    {20010, message, lingo_text("status", "Start scan")},
    {20011, message, lingo_text("status", "Disconnect scanner")},
    {20012, message, lingo_text("status", "Press START button or insert document")},
    {20013, message, lingo_text("status", "Get scan parameter")},
    {20014, message, lingo_text("status", "Display preview image")},
    {20015, message, lingo_text("status", "Display image")},
    {20016, message, lingo_text("status", "Reload image")},
    {20017, message, lingo_text("status", "Scan stopped")},
    {20018, message, lingo_text("status", "Wait for rescan or delete. Press START button!")},
    {20019, message, lingo_text("status", "Waiting batch wait time")},
    {STATUS_BATCH_DELAY, message, lingo_text("status", "Batch delay %d")},
    {20022, warning, lingo_text("status", "Check preview %d")},
    {20023, warning, lingo_text("status", "Check image %d")},
    {20024, warning, lingo_text("status", "Scan %d")},
    {20025, warning, lingo_text("status", "Transfering thumbnail")},
    {20026, warning, lingo_text("status", "Transfer thumbnail finished")},
    {20027, warning, lingo_text("status", "Unknown status %d")},
    {20028, warning, lingo_text("status", "Check thumbnail %d")},
    {STATUS_BATCH_START_DELAY, message, lingo_text("status", "Batch start delay %d")},
};

// A binary search, which relies on the table rising by code: a new row put in the wrong place may
// not be found, and may hide others, without any message. Gives null for a code that has no row.
const status_t *find_status(int code) {
    const status_t *row = std::ranges::lower_bound(table, code, {}, &status_t::code);
    // The search gives the first row whose code is not smaller. For 3 that is the row of 4, so the
    // code must be compared again; for 20030 it is the end of the table, which must not be read.
    return row != std::end(table) && row->code == code ? row : nullptr;
}

// Codes whose number is a time that only the caller knows.
bool takes_seconds(int code) {
    // Without this exception the operator would read "Batch delay 20021", the code in place of the
    // seconds. A new text with a number that is not its own code must be added here too.
    return code == STATUS_BATCH_DELAY || code == STATUS_BATCH_START_DELAY;
}

// Each word is padded to nine characters, so that the codes printed after it stand in one column.
// Any class other than message and error counts as a warning.
const char *class_word(int typ) {
    return typ == STATUS_MESSAGE ? "MESSAGE: " : typ == STATUS_ERROR ? "ERROR::  " : "WARNING: ";
}

// The states of a scan; those not listed say nothing to the operator.
constexpr struct {
    // Several states may share a code: 0 and 1 both give 0, and 14 and 15 both ask for the START
    // button. The table is searched from front to back, so its order is free, but of two rows with
    // the same state only the first would count.
    int state, code;
} scan_states[] = {
    {0, 0},      {1, 0},      {2, 20001},  {3, 20009},  {4, 20010},  {6, 20025},  {7, 20026},
    {8, 20002},  {9, 20003},  {10, 20004}, {11, 20005}, {12, 20011}, {13, 20008}, {14, 20012},
    {15, 20012}, {18, 20028}, {19, 20022}, {20, 20023}, {21, 20024},
};

} // namespace

// The class is the result and the text goes to `text`, whose old content is replaced. Nothing here
// fails: a code without a row still gets a text and a class that can be shown.
int status_get_str(int code, std::string &text) {
    LogPrint(1, "status_get_str: code=>%d<\n", code);
    const status_t *row = find_status(code);
    // The text for an unknown code has a place as well and is filled in the same way, so 3 becomes
    // "Unknown status code 3".
    const char *found = row ? row->text.str() : lingo_get_string("status", "Unknown status code %d");
    LogPrint(1, "status_get_str: p=>%s<\n", found);
    // For 18 this gives "Scanner Error 00018: Paper jam". A batch delay keeps its %d, and the
    // caller passes the text on to status_format with the seconds.
    text = takes_seconds(code) ? found : status_format(found, code);
    return row ? row->typ : warning;
}

std::string status_text(int code) {
    std::string text;
    status_get_str(code, text);
    return text;
}

// Reads the places itself and does not use the text as a printf format, because a translation with
// a wrong or additional place would make printf read arguments that are not there. Understood are
// %d, with an optional width and leading zero, and %%. Anything else after a percent sign gives
// back the whole text unchanged.
std::string status_format(cstr text, int number) {
    std::string result;
    int places = 0;
    for (const char *c = text.c_str(); *c; c++) {
        if (*c != '%') {
            result += *c;
            continue;
        }
        // A percent sign at the very end leaves `c` on the closing zero. That is neither a digit,
        // a d nor a percent sign, so the function returns before the loop could step past the end.
        c++;
        // The zero must be noted before the digits are read, since the loop below takes it as a
        // digit that adds nothing to the width: %05d gives zero padding and width 5.
        bool zeros = *c == '0';
        int width = 0;
        // No further digit is read once the width has reached 100, so it stays below 1000 and
        // cannot overflow. In %1000d the loop stops before the last zero, which is not a d, and
        // the text is returned as it was.
        for (; ktl::is_digit(*c) && width < 100; c++)
            width = width * 10 + (*c - '0');
        // Only the first place is filled. A second one raises the count to 2, fails this test and
        // ends in the return below, so a text with two places comes back untouched and not half
        // filled.
        if (*c == 'd' && ++places == 1)
            result += ktl::format(zeros ? "%0*d" : "%*d", width, number);
        else if (*c == '%')
            result += '%';
        else
            return text.str();
    }
    // Without a place the source text is returned and not the copy, so a %% in it keeps both
    // signs. It turns into a single one only beside a filled place.
    return places == 1 ? result : text.str();
}

// Walks the table in its own order, so the list rises by code.
int status_print_msg(std::FILE *fp) {
    for (const status_t &row : table) {
        std::string text;
        // Goes through the normal lookup, so the list shows the texts as the operator gets them,
        // numbers filled in. Only the two batch delays appear with their %d. Each row also leaves
        // the two debug lines of that lookup.
        int typ = status_get_str(row.code, text);
        std::fprintf(fp, "KTL_MSG: %s%10d >%s<\n", class_word(typ), row.code, text.c_str());
    }
    return 0;
}

// The result is a code for status_get_str or status_text, not a text: state 10 gives 20004,
// "Transfering image".
int tvk_skv_scan_to_ktl_stat(int state) {
    for (const auto &row : scan_states)
        if (row.state == state)
            return row.code;
    // States without a row, such as 5, 16 and 17, end here. The number of the state is found only
    // in this report, because the text of 20027 takes the code as its number.
    ktl::report("tvk_skv_scan_to_ktl_stat: unknown code %d\n", state);
    return 20027;
}

// These numbers come from the image check and are not status codes, so they must not be looked up
// in the table. Zero and the size limit have their own texts; the rest are shown by number.
std::string ktl_get_img_err_str(int err) {
    if (err == 0)
        return lingo_get_string("status", "Ok");
    if (err == IMG_CHECK_TIFF_TOO_LARGE)
        return lingo_get_string("status", "ERROR: Tif image > 4GB");
    // Always eight hexadecimal digits: 255 becomes 000000ff, and the cast makes -1 appear as
    // ffffffff.
    std::string number = ktl::format("%08x", unsigned(err));
    // Both names carry the same number, so a translation may use either of them or both.
    return lingo_sym_get_str({{"ERRNO", number}, {"ERRNO_STR", number}}, "status",
                             "Unknown error %ERRNO% %ERRNO_STR%");
}

// The default for `at` is evaluated where the function is called, so the message names the
// caller's file and line. A wrapper around this function would have to pass its own caller's
// location on, or each report would point to the wrapper.
int ktl_prg_error(int code, std::source_location at) {
    // Only the file name is shown, without its folders; a name that has no slash is used whole.
    const char *slash = std::strrchr(at.file_name(), '/');
    std::string text =
        ktl::format("%s in file %s line %u\n", code == 1 ? "ERROR: Not enoug memory" : "Unknown Error",
                    slash ? slash + 1 : at.file_name(), unsigned(at.line()));
    LogPrint(1, "ktl_prg_error: %s", text.c_str());
    ktl::ui_port.message(text, TVK_STATUS_ERROR);
    return 0;
}
