#include "gui/editors/programs/hotkey_source.h"

#include "base/core/format.h"
#include "base/core/report.h"
#include "base/files/atomic_file.h"
#include "base/text/lex_text.h"
#include "cfg/ktl_cfg.h"

namespace ktl {

namespace {

std::string statement(const hotkey_step &step) {
    if (step.cmd == SIGNAL_HOTKEY_CMD_SIGNAL)
        return "signal " + hotkey_string(step.signal)
               + (step.msg.empty() ? "" : ' ' + hotkey_string(step.msg));
    if (step.msg.empty())
        return step.signal;
    return step.signal + ' '
           + (step.cmd == SIGNAL_HOTKEY_CMD_PAUSE ? hotkey_pause_string(step.msg) : step.msg);
}

std::string text_line(const char *start, cstr text) {
    return format("%s \"%s\"\n", start, lex_esc_str(text).c_str());
}

std::string steps_text(const hotkey_steps &steps) {
    std::string text = "      group \"cmd-list\" {\n";
    int number = 0;
    for (const hotkey_step &step : steps) {
        text += format("        group \"cmd-%d\" {\n          int    typ %d\n", ++number, step.cmd);
        if (!step.signal.empty())
            text += text_line("          string cmd ", step.signal);
        if (!step.msg.empty())
            text += text_line("          string msg    ", step.msg);
        text += format("        }  /* group \"cmd-%d\" */\n", number);
    }
    return text + "      }  /* group \"cmd-list\" */\n";
}

std::string key_text(const hotkey_source_key &key) {
    return format("    group \"key-%d\" {\n", key.link) + text_line("      string language_group ", key.group)
           + text_line("      string language_text ", key.text)
           + format("      uint   key_state     %u\n      int    key_value     %d\n", key.state, key.key)
           + text_line("      string key_button_id", key.button_id)
           + (key.steps.empty() ? "" : steps_text(key.steps))
           + format("    }  /* group \"key-%d\" */\n", key.link);
}

std::string page_text(const hotkey_source_page &page) {
    std::string text = format("  group \"page-%d\" {\n", page.link)
                       + text_line("    string language_group ", page.group)
                       + text_line("    string language_text ", page.text)
                       + format("    int    key_focus %d\n", page.key_focus);
    for (const hotkey_source_key &key : page.keys)
        text += key_text(key);
    return text + format("  } /* group \"page-%d\" */\n", page.link);
}

hotkey_source_key read_key(ktl_cfg_handle_t group, int link) {
    hotkey_source_key key{.group = ktl_cfg_id_get_str(group, "language_group", ""),
                          .text = ktl_cfg_id_get_str(group, "language_text", ""),
                          .link = link,
                          .state = ktl_cfg_id_get_uint(group, "key_state", 0),
                          .key = ktl_cfg_id_get_int(group, "key_value", 0),
                          .button_id = ktl_cfg_id_get_str(group, "key_button_id", "")};
    ktl_cfg_group_foreach(group, nullptr, [&](ktl_cfg_handle_t list) {
        ktl_cfg_group_foreach(list, nullptr, [&](ktl_cfg_handle_t step) {
            key.steps.push_back({ktl_cfg_id_get_int(step, "typ", 0), ktl_cfg_id_get_str(step, "cmd", ""),
                                 ktl_cfg_id_get_str(step, "msg", "")});
        });
    });
    return key;
}

int replace_file(const char *function, cstr file, const std::string &text) {
    atomic_file out(file);
    if (out.stream())
        std::fputs(text.c_str(), out.stream());
    if (!out.commit())
        return 0;
    report("%s:%d: ERROR: Open file >%s<\n", function, __LINE__, file.c_str());
    return 1;
}

} // namespace

std::optional<hotkey_steps> read_hotkey_program(cstr text) {
    signal_hotkey_t program;
    if (signal_hotkey_parse_str(program, text) != 0)
        return std::nullopt;
    hotkey_steps steps;
    for (const signal_hotkey_instr_t &instr : program.instr)
        if (instr.list)
            steps.push_back({instr.cmd, instr.signal, instr.msg.value_or("")});
    return steps;
}

std::vector<int> hotkey_indents(const hotkey_steps &steps) {
    std::vector<int> indents;
    int indent = 0;
    for (const hotkey_step &step : steps) {
        if (step.cmd == SIGNAL_HOTKEY_CMD_UNTIL || step.cmd == SIGNAL_HOTKEY_CMD_CATCH)
            indent = std::max(indent - 4, 0);
        indents.push_back(indent);
        if (step.cmd == SIGNAL_HOTKEY_CMD_REPEAT || step.cmd == SIGNAL_HOTKEY_CMD_TRY)
            indent += 4;
    }
    return indents;
}

std::string hotkey_program_text(const hotkey_steps &steps) {
    std::string text;
    std::vector<int> indents = hotkey_indents(steps);
    for (std::size_t i = 0; i < steps.size(); i++)
        text += std::string(indents[i], ' ') + statement(steps[i]) + ";\n";
    return text;
}

bool hotkey_source_key::operator==(const hotkey_source_key &other) const {
    return std::tie(group, text, state, key, button_id, steps)
           == std::tie(other.group, other.text, other.state, other.key, other.button_id, other.steps);
}

bool hotkey_source_page::operator==(const hotkey_source_page &other) const {
    return std::tie(group, text, keys) == std::tie(other.group, other.text, other.keys);
}

std::optional<hotkey_source> read_hotkey_source(cstr file) {
    auto cfg = ktl_cfg_open_read(file);
    if (!cfg || cfg->error)
        return std::nullopt;
    hotkey_source source{ktl_cfg_id_get_int(&cfg->item, "user-view-src.page_focus", 0)};
    int keys = 0;
    ktl_cfg_group_foreach(&cfg->item, "user-view-src", [&](ktl_cfg_handle_t group) {
        hotkey_source_page page{.group = ktl_cfg_id_get_str(group, "language_group", ""),
                                .text = ktl_cfg_id_get_str(group, "language_text", ""),
                                .link = int(source.pages.size()) + 1,
                                .key_focus = ktl_cfg_id_get_int(group, "key_focus", 0)};
        ktl_cfg_group_foreach(group, nullptr,
                              [&](ktl_cfg_handle_t key) { page.keys.push_back(read_key(key, ++keys)); });
        source.pages.push_back(std::move(page));
    });
    return source;
}

int write_hotkey_source(const hotkey_source &source, cstr file) {
    std::string text =
        format("/* do not edit */\nversion=0\n\ngroup \"user-view-src\" {\n  int page_focus %d\n",
               source.page_focus);
    for (const hotkey_source_page &page : source.pages)
        text += page_text(page);
    return replace_file("tvk_hotkey_list_save", file, text + "}  /* group \"user-view-src\" */\n/* EOF */\n");
}

int write_hotkey_program(const hotkey_steps &steps, cstr file) {
    return replace_file("tvk_hotkey_list_save_cmd_file", file, hotkey_program_text(steps));
}

} // namespace ktl
