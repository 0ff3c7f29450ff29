// Runs the examples of the manual and the references. The words behind an example's opening fence tell its
// language and what has to come of it, as in "hotkey pages=3".
#include "base/core/format.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/convert_hotkey.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_properties.h"
#include "img-name/index/index_builtin.h"
#include "img-name/index/index_script.h"
#include "img-name/name.h"
#include "test-gui/gui_test.h"
#include "test-images/images.h"
#include "test-ktl/workstation.h"
#include "test-support/run_tool.h"

#include <filesystem>
#include <gmock/gmock.h>
#include <map>
#include <regex>
#include <set>
#include <sstream>

using namespace ktl::test;

namespace {

struct example {
    std::string language, text;
    std::map<std::string, std::string> wants;
    std::string result; // of a "text" block that follows
};

std::vector<std::string> split(const std::string &text, char between) {
    std::vector<std::string> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, between);)
        parts.push_back(part);
    return parts;
}

std::string all_documents() {
    std::string text = read_file(KTL_DOCS_DIR "/manual.md");
    for (const auto &file : std::filesystem::directory_iterator(KTL_DOCS_DIR "/reference"))
        text += read_file(file.path());
    return text;
}

std::vector<example> examples(std::string_view language) {
    std::vector<example> found;
    std::string *block = nullptr;
    for (const std::string &line : split(all_documents(), '\n')) {
        if (!line.starts_with("```")) {
            if (block)
                *block += line + '\n';
        } else if (block) {
            block = nullptr;
        } else if (line == "```text") {
            block = &found.back().result;
        } else {
            const std::vector<std::string> words = split(line, ' ');
            block = &found.emplace_back(words[0].substr(3)).text;
            for (std::size_t i = 1; i < words.size(); i++)
                found.back().wants[split(words[i], '=').at(0)] = split(words[i], '=').at(1);
        }
    }
    std::erase_if(found, [&](const example &each) { return each.language != language; });
    EXPECT_FALSE(found.empty());
    return found;
}

// The image names of the first pages, a line each.
std::string names_by(const std::string &script, cstr function, int pages) {
    temp_dir folder;
    write_file(folder / "script", script);
    const auto name = name_new(folder / "script");
    name_sym_put_val(*name, "job_name", "atlas");
    name_sym_put_val(*name, "xmp_title", "Land & Sea");
    name_sym_put_val(*name, "page_number", 7);
    std::string names;
    for (int pos = 0; pos < pages; pos++) {
        std::string one;
        EXPECT_EQ(name_exec_script(name.get(), 0, function, {.pos = pos, .images = pages}, &one), 0)
            << name_get_error_str(name.get(), nullptr);
        names += one + '\n';
    }
    return names;
}

TEST(Examples, IndexStringsGiveTheirNames) {
    environment env;
    for (const example &each : examples("index"))
        for (const std::string &line : split(each.text, '\n')) {
            std::smatch sides;
            ASSERT_TRUE(std::regex_match(line, sides, std::regex("(.*?) +=> +(.*)"))) << line;
            index_list_t list;
            tvk_index_get_builtin_list(list);
            tvk_index_entry_gen_entry(list, sides.str(1), INDEX_CALL_SPRINTF, "example", "image_name");
            std::vector<index_list_entry_t> used;
            const std::string functions = tvk_index_gen_functions(list, used);
            EXPECT_EQ(names_by(tvk_index_gen_init_section(list) + functions, "example", 1),
                      sides.str(2) + '\n');
        }
}

TEST(Examples, NumberingScriptsGiveTheirNames) {
    environment env;
    for (const example &each : examples("numbering"))
        EXPECT_EQ(names_by(each.text, "exec", 4), each.result);
}

TEST(Examples, NameOnlySignalsThatExist) {
    std::set<std::string> known;
    for (const auto &row : script_signal_get_properties_table())
        known.insert(row.signal);
    const std::string text = all_documents();
    const std::regex signal("[\n`\"](signal-[a-z-]+)");
    for (std::sregex_iterator at(text.begin(), text.end(), signal), end; at != end; ++at)
        EXPECT_TRUE(known.contains(at->str(1))) << at->str(1);
}

class ExamplesInTheWindow : public gui_test {
protected:
    // Until the hotkey program that was started has ended.
    void expect_pages(workstation &station, const example &each) {
        ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
        ASSERT_TRUE(station.wait_for_scan_end());
        EXPECT_EQ(std::to_string(station.page_count()), each.wants.at("pages")) << each.text;
        if (!each.wants.contains("scans"))
            return;
        const std::vector<std::string> setting = split(each.wants.at("scans"), ':');
        EXPECT_TRUE(
            station.scanner.wait_for_line(ktl::format("%-22s %s", setting[0].c_str(), setting[1].c_str())));
    }

    temp_dir captures;
};

TEST_F(ExamplesInTheWindow, HotkeyProgramsScanTheirPages) {
    workstation station(captures.path());
    station.lay_on(1);
    signal_hotkey_pause_dialog.run = [](auto) { return 0; };
    for (const example &each : examples("hotkey")) {
        station.new_job();
        ASSERT_EQ(signal_hotkey_execute_str(
                      convert_hotkey_gen_str(convert_hotkey_to_signal(each.text, HOTKEY_APP_KTL))),
                  0);
        expect_pages(station, each);
    }
}

TEST_F(ExamplesInTheWindow, GuiScriptsBuildAndWork) {
    skip_window_checks(); // their texts are their own, not for the catalogue
    workstation station(captures.path());
    station.lay_on(1);
    for (const example &each : examples("gui")) {
        GtkWidget *built = show(tvk_script_from_mem(each.text, each.wants.at("root"), nullptr));
        ASSERT_TRUE(tvk_script_get_script(built)) << each.text;
        EXPECT_THAT(tvk_script_get_script(built)->error_list, testing::IsEmpty());
        if (each.wants.contains("click")) {
            click(built, each.wants.at("click"));
            expect_pages(station, each);
        }
        gtk_widget_destroy(built);
    }
}

class ExamplesInTheShell : public testing::Test {
protected:
    ExamplesInTheShell() {
        for (const char *name : {"image.jpg", "preview.jpg"})
            write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
    }

    void run(const std::string &commands, example each) {
        const tool_result ran = run_tool(
            {"/bin/bash", "-ec", "cd; PATH=$0:$PATH SCANNER=$1\n" + commands, KTL_BIN_DIR, scanner.host()});
        EXPECT_EQ(ran.status, 0) << each.text << ran.output;
        for (const std::string &file : split(each.wants["makes"], ','))
            EXPECT_TRUE(file_exists(home / file)) << file << '\n' << ran.output;
    }

    temp_home home;
    skv_srv scanner;
};

TEST_F(ExamplesInTheShell, SkvScriptsFetchTheirImages) {
    for (const example &each : examples("skv")) {
        write_file(home / "script", each.text);
        run("skv -ip $SCANNER -skv-script script", each);
    }
}

TEST_F(ExamplesInTheShell, CommandLinesMakeTheirFiles) {
    start_screen();
    for (const example &each : examples("sh"))
        run(each.text, each);
}

} // namespace
