/*
 * Fills and empties lists of scanner settings. A string is stored as it stands unless it begins
 * with "parameter"; then it is read as fields that end with a semicolon. The entry is built first
 * and moved into the list last.
 */
#include "base/core/log.h"
#include "base/text/min_lex.h"
#include "skv-client/scan/skv_scan.h"

namespace {

enum : int { PARAMETER = 1, SETTINGS = 2, INFO_FILE = 3, FRONT = 4, BACK = 5 };
constexpr trans_str_id_t parameter_ids[] = {{"parameter", PARAMETER},
                                            {"settings", SETTINGS},
                                            {"info_file", INFO_FILE},
                                            {"front", FRONT},
                                            {"back", BACK}};

} // namespace

int skv_scan_par_add_par_str(tvk_skv_scan_par_t *list, cstr str, int side) {
    if (!list || str.none()) {
        LogPrint(1, "skv_scan_par_add_par_str: INFO null pointer\n");
        return 1;
    }
    tvk_skv_scan_par_entry_t entry{side, str.str(), std::nullopt};
    std::string_view cursor = str.view();
    if (!cursor.starts_with("parameter")) {
        list->par_list.push_back(std::move(entry));
        return 0;
    }

    bool has_settings = false;
    const auto value = [&] {
        std::string text;
        tvk_min_lex_get_str(cursor, text);
        tvk_min_lex_find_char(cursor, ';');
        return text;
    };
    while (const int id = tvk_min_lex_get_id_delimiter(cursor, parameter_ids, ';')) {
        switch (id) {
        case PARAMETER:
            break;
        case SETTINGS:
            entry.par_str = value();
            has_settings = true;
            break;
        case INFO_FILE:
            // Several info_file fields add up, joined by a line break.
            entry.par_info = entry.par_info ? *entry.par_info + "\n" + value() : value();
            break;
        case FRONT:
        case BACK:
            // The field wins over the argument: front gives 0, back gives 1.
            entry.side = id == BACK;
            break;
        default:
            tvk_min_lex_find_char(cursor, ';');
        }
    }
    // Without a settings field nothing is added, and the result is still 0.
    if (has_settings)
        list->par_list.push_back(std::move(entry));
    return 0;
}

void skv_scan_par_del_par_strings(tvk_skv_scan_par_t *list) {
    if (list)
        *list = {};
}
