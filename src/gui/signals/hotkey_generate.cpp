#include "gui/signals/hotkey_generate.h"

#include "base/core/format.h"
#include "base/core/report.h"
#include "base/files/atomic_file.h"
#include "base/net/tvk_inet.h"
#include "base/text/lex_text.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg.h"
#include "gui/signals/signal_hotkey.h"

#include <algorithm>
#include <glib.h>

namespace {

using group_t = ktl_cfg_handle_t;

std::vector<group_t> groups_of(group_t parent) {
    std::vector<group_t> groups;
    for (const auto &item : parent->items)
        if (item->typ == KTL_CFG_TYP_GROUP && !item->deleted)
            groups.push_back(item.get());
    return groups;
}

std::string text_of(group_t group, const char *id, const char *otherwise = "") {
    return ktl_cfg_id_get_str(group, id, otherwise);
}

std::string button_id(group_t key) {
    return text_of(key, "key_button_id", "Unknown Id");
}

// The arguments of a translation; none when one is empty, which no parser takes.
std::optional<std::string> title_of(group_t group) {
    std::string language_group = text_of(group, "language_group"), text = text_of(group, "language_text");
    if (language_group.empty() || text.empty())
        return std::nullopt;
    return '"' + lex_esc_str(language_group) + "\", \"" + lex_esc_str(text) + '"';
}

// In the language of hotkey programs, without ";".
std::string statement_of(group_t command) {
    std::string cmd = text_of(command, "cmd"), msg = text_of(command, "msg");
    switch (ktl_cfg_id_get_int(command, "typ", 0)) {
    case SIGNAL_HOTKEY_CMD_SIGNAL:
        return "signal \"" + cmd + '"' + (msg.empty() ? "" : ' ' + ktl::hotkey_string(msg));
    case SIGNAL_HOTKEY_CMD_PAUSE:
        return " pause " + (msg.empty() ? "" : ktl::hotkey_pause_string(msg) + ' ');
    case SIGNAL_HOTKEY_CMD_REPEAT:
        return " repeat ";
    case SIGNAL_HOTKEY_CMD_UNTIL:
        return " until " + msg + ' ';
    case SIGNAL_HOTKEY_CMD_TRY:
        return " try ";
    case SIGNAL_HOTKEY_CMD_CATCH:
        return " catch ";
    default:
        return ' ' + cmd + ' ';
    }
}

// Each as a string on a line of its own; a reader joins them.
std::string statement_lines(group_t list, int indent, const char *end) {
    std::string lines;
    for (group_t command : groups_of(list))
        if (!text_of(command, "cmd").empty())
            lines +=
                ktl::format("%*s\"%s%s\"\n", indent, "", lex_esc_str(statement_of(command)).c_str(), end);
    return lines;
}

std::string label_line(group_t group, const char *start) {
    auto title = title_of(group);
    return title ? start + ("  lingo_get_string(" + *title) + ");\n" : "";
}

// Tells when the button can be used. That of a single command can be when the command can, such as a stop
// during a scan.
std::string carrier(group_t key) {
    std::vector<group_t> commands;
    for (group_t list : groups_of(key))
        std::ranges::copy(groups_of(list), std::back_inserter(commands));
    const bool is_single =
        commands.size() == 1 && ktl_cfg_id_get_int(commands[0], "typ", 0) == SIGNAL_HOTKEY_CMD_SIGNAL;
    return is_single ? text_of(commands[0], "cmd") : "signal-state-job-ready-viewer";
}

std::string sidebar_button(group_t key) {
    std::string text = R"(            item button {
              add         = "box";
              homogeneous = 0;
              expand      = 0;
              fill        = 0;
)" + label_line(key, "              label       =");
    text += "              signal      = \"" + lex_esc_str(carrier(key)) + "\";\n";
    text += "              button_id   = \"" + lex_esc_str(button_id(key)) + "\";\n";
    for (group_t list : groups_of(key))
        text += "              signal_prg      = \"\"\n" + statement_lines(list, 32, "")
                + std::string(32, ' ') + "\"\";\n";
    return text + "            }\n";
}

std::string sidebar(const std::vector<group_t> &views) {
    std::string text = R"(version 1
no_check

  item top   "script-sidebar-top"  {
    default_destroy = 1;
    x_pos = 10;
    y_pos = 20;
    width = 400;
    height = 600;
    allow_grow = 1;
    allow_shrink = 0;
    auto_shrink = 0;
    signal_setup =  "signal-setup";
    title =  lingo_get_string("sidebar", "KtlSideBar");
    name =  "Sidebar";
    init_accel_group = 0;
    init_icon = 1;
    init_cursor = 1;
    item frame_top   "script-sidebar"  {
      homogeneous = 0;
      expand = 0;
      fill = 0;
      width = 240;
      item notebook   "script-ktl-sidebar"  {
        homogeneous = 0;
        expand      = 0;
        fill        = 0;
        scrollable  = 1;
)";
    for (group_t view : views) {
        text += "        item notebook_vbox   \"side_bar_note_book_main\"  {\n"
                + label_line(view, "          label =");
        text += R"(          homogeneous = 1;
          item vbox   "vbox"  {
            spacing     = 0;
            homogeneous = 0;
            expand      = 0;
            fill        = 0;
            top         = 0;
)";
        for (group_t key : groups_of(view))
            text += sidebar_button(key);
        text += "          }\n        }\n";
    }
    return text + "    }\n  }\n"; // the end of the text closes the top item
}

std::string html(const std::vector<group_t> &views) {
    std::string text, address = "http://" + tvk_inet_get_local_ip() + ":8080/ktl-remote";
    for (group_t view : views)
        for (group_t key : groups_of(view)) {
            std::string group = text_of(key, "language_group"), english = text_of(key, "language_text");
            g_autofree char *link = g_markup_printf_escaped("  <a href=\"%s?%s\">%s<br></a><br>\n\n",
                                                            address.c_str(), button_id(key).c_str(),
                                                            lingo_get_string(group.c_str(), english.c_str()));
            text += link;
        }
    return text;
}

std::string hotkey_file(const std::vector<group_t> &views) {
    std::string text = "version 2\n";
    for (group_t view : views)
        for (group_t key : groups_of(view)) {
            auto title = title_of(key);
            text += title ? "hotkey lingo_get(\"label;\", " + *title + ")\n" : "hotkey \"\"\n";
            text += ktl::format("        0x%04x 0x%08x\n", ktl_cfg_id_get_int(key, "key_value", 0),
                                ktl_cfg_id_get_uint(key, "key_state", 0));
            for (group_t list : groups_of(key))
                text += statement_lines(list, 7, ";");
            text += '\n';
        }
    return text;
}

int generate(const char *function, cstr list_file, cstr output,
             std::string (*form)(const std::vector<group_t> &)) {
    auto fail = [function](cstr file) {
        ktl::report("%s:%d ERROR Open >%s<\n", function, __LINE__, file.c_str());
        return 1;
    };
    auto list = ktl_cfg_open_read(list_file);
    if (!list || list->error)
        return fail(list_file);
    group_t views = ktl_cfg_search_item(&list->item, "user-view-src");
    atomic_file file(output);
    if (file.stream())
        std::fputs(form(views ? groups_of(views) : std::vector<group_t>()).c_str(), file.stream());
    return file.commit() ? fail(output) : 0;
}

} // namespace

int tvk_hotkey_sidebar_generate(cstr list_file, cstr output) {
    return generate(__func__, list_file, output, sidebar);
}

int tvk_hotkey_html_generate(cstr list_file, cstr output) {
    return generate(__func__, list_file, output, html);
}

int tvk_hotkey_generate(cstr list_file, cstr output) {
    return generate(__func__, list_file, output, hotkey_file);
}
