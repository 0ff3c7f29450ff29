// The named things that a job's numbering script is generated from: variables, functions and index strings,
// and the files that hold them.
//
// Lists and entries are plain values; windows that show the same list share it through a pointer.
#pragma once

#include "base/core/cstr.h"

#include <cstdint>
#include <string>
#include <vector>

// The places where an entry may be used.
using index_wise_t = std::uint32_t;
enum : index_wise_t {
    INDEX_FOR_IMAGE_PATH = 0x1,
    INDEX_FOR_IMAGE_NAME = 0x2,
    INDEX_FOR_TRACE_PATH = 0x4,
    INDEX_FOR_TRACE_FILE = 0x8,
    INDEX_FOR_TRACE_ENTRY = 0x10,
    INDEX_FOR_TRACE_PREFIX = 0x20,
    INDEX_FOR_TRACE_POSTFIX = 0x40,
    INDEX_FOR_INDEX_PATH = 0x80,
    INDEX_FOR_CAPTURE_PATH = 0x100,
    INDEX_FOR_FINALIZE_BATCH = 0x200,
    INDEX_FOR_TEXT_PATH = 0x400,
    INDEX_FOR_TEXT_FILE = 0x800,
    INDEX_FOR_TEXT_ENTRY = 0x1000,
    INDEX_FOR_FOLPDF = 0x2000,
    INDEX_FOR_MPAGE_NAME = 0x4000,
    INDEX_FOR_TRACE_ENTRY_PREFIX = 0x8000,
    INDEX_FOR_TRACE_ENTRY_POSTFIX = 0x10000,
    INDEX_COMBO_PDF_META_DATA_SET = 0x20000, // COMBO: a function that is offered as a choice
    INDEX_FOR_JOB_INDEX = 0x40000,
    INDEX_FOR_PAGE_INDEX = 0x80000,
    INDEX_COMBO_NUMBERING_ORDER = 0x100000,
    INDEX_FOR_META_DATA_SET = 0x200000,
    INDEX_FOR_NUMBERING_ORDER = 0x400000,
    INDEX_FOR_JOB_NAME = 0x800000,
    INDEX_COMBO_TIF_META_DATA_SET = 0x1000000,
    INDEX_FOR_DATE_TIME = 0x2000000,
    INDEX_COMBO_TESS_META_DATA_SET = 0x4000000,
    INDEX_COMBO_TESS_MPAGE_META_DATA_SET = 0x8000000,

    INDEX_WISE_DEFAULT = 0x6dffff, // every kind of index string
    INDEX_WISE_ANY = 0xffffffff
};

enum : int { // where an entry comes from
    INDEX_TYP_NONE = 0,
    INDEX_TYP_SYSTEM = 1,
    INDEX_TYP_USER = 2,
    INDEX_TYP_BUILTIN = 3,
    INDEX_TYP_JOB = 4,
    INDEX_TYP_PAGE = 5
};

enum : int {
    INDEX_DATA_NONE = 0, // of a part: literal text
    INDEX_DATA_INT = 1,
    INDEX_DATA_STRING = 2,
    INDEX_DATA_INT_FUNC = 3,
    INDEX_DATA_STRING_FUNC = 4
};

enum : int {
    INDEX_STORAGE_NONE = 0,
    INDEX_STORAGE_PERSISTENT = 1,
    INDEX_STORAGE_LOCAL = 2,
    INDEX_STORAGE_EVOLVING = 3
};

// What the generator makes of an entry. Unless said otherwise `body` is an index string, and its text goes:
enum : int {
    INDEX_CALL_NONE = 0,                    // `init` and `body` are script code, of a function named `id`
    INDEX_CALL_SPRINTF = 1,                 // into the variable `var`
    INDEX_CALL_KOMPLETTE = 2,               // back to the caller, as the function's result
    INDEX_CALL_VERBATIM = 3,                // `init` and `body` are whole sections of the script
    INDEX_CALL_FPRINTF = 4,                 // into the stream `var`
    INDEX_CALL_APPEND_MULTI_PAGE_LIST = 5,  // to the end of the multi-page list `var`
    PRINTF_META_DATA_FILE = 6,              // into the page's metadata file
    PRINTF_TAG_DATA_FILE = 7,               // into the page's tag file
    INDEX_CALL_PREPEND_MULTI_PAGE_LIST = 8, // to the front of the multi-page list `var`
    INDEX_CALL_PRINTF_DATA_FILE = 9,        // as INDEX_CALL_NONE
    INDEX_CALL_SPRINTF_PATH = 10            // into the variable `var`, with slashes for backslashes
};

// The body of a metadata function that writes nothing.
inline constexpr char INDEX_NO_META_DATA[] = "<NoMetaDataSet></NoMetaDataSet>";

// A variable, a function, an index string, or one part of a split index string. An empty text is no text.
struct index_list_entry_t {
    std::uint32_t flags = 0; // free for editors
    int used = 0;            // not 0 once an index string refers to it
    int line = 0, offs = 0;  // where a part starts
    int error = 0;           // of a part
    std::string esc;         // escape mode, such as "xml"
    int null = 0;            // pad with zeros
    int len = 0;             // width
    int min = 0, max = 0;    // for a variable's editor
    std::string fmt;         // a part's conversion without "%" and zero flag, such as "4d" or ":xml:s"
    index_wise_t wise = 0;
    int typ = INDEX_TYP_NONE;
    int data_typ = INDEX_DATA_NONE;
    int storage_class = INDEX_STORAGE_NONE;
    int declare = 0; // the script declares it,
    int intern = 0;  // unless the language predefines it
    int hide = 0;    // no code is generated
    int locked = 0;  // against editing
    int call_typ = INDEX_CALL_NONE;
    std::string prompt;
    std::string id;  // what index strings call it, and the name of its function
    std::string var; // the variable; of a part, its literal text or the name as it was typed
    std::string def;
    std::string init;
    std::string body_pre, body, body_post;
    std::string help;
    std::string source; // names its code in the compiler's messages

    bool operator==(const index_list_entry_t &) const = default;
};

struct index_list_t {
    std::vector<index_list_entry_t> list;
};

// Without an `id` the entry takes its `var`; one with neither is refused with a log line.
void tvk_index_list_append(index_list_t &list, index_list_entry_t entry);
// Appends the function `function`, which hands the text of an index string to `variable`.
void tvk_index_entry_gen_entry(index_list_t &list, cstr index_string, int call_typ, cstr function,
                               cstr variable, cstr def = nullptr, cstr str_prepend = nullptr,
                               cstr str_append = nullptr);

// The first entry of this id, whatever its case; null also when that one has no bit of `mask`. Good until the
// list grows.
index_list_entry_t *index_list_search_entry_by_id(index_list_t &list, cstr id, index_wise_t mask);
const index_list_entry_t *index_list_search_entry_by_id(const index_list_t &list, cstr id, index_wise_t mask);

// One group for each id below `group`. Entries of one id share it: the later keys win, the first place stays.
// 0, or 1 and the old file is still there.
[[nodiscard]] int tvk_index_list_write_file(const index_list_t &list, cstr file, cstr group);

enum : int { INDEX_FILE_OK = 0, INDEX_FILE_MISSING = 1, INDEX_FILE_DAMAGED = 2 };
// Appends all entries of the file, or none.
int tvk_index_list_read_file(index_list_t &list, cstr file, cstr group);

// Append what is installed: variables that an operator may add to a job, and those plus functions.
void tvk_index_get_predefined_index_list(index_list_t &list);
void tvk_index_get_predefined_list(index_list_t &list);

// A variable's name from typed text: trimmed, with "_" before a leading digit, of less than `size` bytes.
std::string tvk_index_trim_var(cstr text, std::size_t size = 256);
