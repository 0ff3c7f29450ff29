// Runs the examples of the manual and the references, each in the place that the text names for it. The words
// behind an example's opening fence tell its language and what has to come of it, as in "hotkey pages=3".
#include "base/core/format.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "finalize/create.h"
#include "finalize/exec.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/lua_ktl.h"
#include "gui/signals/signal_hotkey_thread.h"
#include "gui/signals/signal_properties.h"
#include "job/index_test.h"
#include "test-finalize/scanned_job.h"
#include "test-gui/list_rows.h"
#include "test-images/images.h"
#include "test-job-pages/page_test.h"
#include "test-ktl/workstation.h"
#include "test-support/run_tool.h"

#include <filesystem>
#include <gdk/gdkkeysyms.h>
#include <gmock/gmock.h>
#include <map>
#include <regex>
#include <set>
#include <sstream>

using namespace ktl::test;

namespace {

// One fenced block. A fence such as "hotkey pages=3" gives the language "hotkey" and
// wants["pages"] == "3"; result stays empty unless a "text" block comes before the next example.
struct example {
    std::string language, text;
    std::map<std::string, std::string> wants;
    std::string result; // of a "text" block that follows
};

// A separator at the end adds no empty part, and an empty text gives no parts at all, so whoever
// takes the first part needs a text that is not empty. Two blanks in a row give an empty part
// between them.
std::vector<std::string> split(const std::string &text, char between) {
    std::vector<std::string> parts;
    std::istringstream stream(text);
    for (std::string part; std::getline(stream, part, between);)
        parts.push_back(part);
    return parts;
}

// The files are joined without anything between them, so each has to end with a line break, or a
// fence at the start of the next is not seen. A directory has no fixed order: examples keep their
// order within a file, but not from one reference to another.
std::string all_documents() {
    std::string text = read_file(KTL_DOCS_DIR "/manual.md") + read_file(KTL_DOCS_DIR "/translation.md");
    for (const auto &file : std::filesystem::directory_iterator(KTL_DOCS_DIR "/reference"))
        text += read_file(file.path());
    return text;
}

// Walks through the lines with block as its only state: null between the blocks, else the string
// that takes the lines. The pointer leads into found and stays valid, because found grows only
// while block is null.
std::vector<example> examples(std::string_view language) {
    std::vector<example> found;
    std::string *block = nullptr;
    for (const std::string &line : split(all_documents(), '\n')) {
        if (!line.starts_with("```")) {
            if (block)
                *block += line + '\n';
        } else if (block) {
            // Inside a block, whatever begins with a fence closes it, even if words follow.
            block = nullptr;
        } else if (line == "```text") {
            // Goes to the example just before it, of whatever language, so a "text" block may not
            // be the first block of the documents. Two of them in a row are joined in one result.
            block = &found.back().result;
        } else {
            // The first word loses its three backticks and is the language, which is empty for a
            // bare fence. The other words need both a key and a value: "pages" or "pages=" makes
            // at(1) throw.
            const std::vector<std::string> words = split(line, ' ');
            block = &found.emplace_back(words[0].substr(3)).text;
            for (std::size_t i = 1; i < words.size(); i++)
                found.back().wants[split(words[i], '=').at(0)] = split(words[i], '=').at(1);
        }
    }
    // The other languages leave only now, since a "text" block must first find the example that it
    // follows.
    std::erase_if(found, [&](const example &each) { return each.language != language; });
    // Without this, a renamed fence would leave a test with an empty loop that passes.
    EXPECT_FALSE(found.empty());
    return found;
}

// Puts examples into a job that has no scanned pages of its own making here, and compares what the
// index strings and functions give with what the documents print.
class ExamplesInAJob : public page_test {
protected:
    // Results that show a job name, a title or a folder have to be written for these values.
    ExamplesInAJob() {
        job.set_value("job_name", "atlas");
        job.set_value("title", "Land & Sea");
        job.definition.image_path = "/out";
    }
    // Changes the definition file in the job's folder, not job.definition. A failure leaves only
    // this helper, and the test goes on with a failure noted.
    void start_numbering_at(int page) {
        ASSERT_EQ(ktl::update_definition_file(job.dir, "job-index", "",
                                              [page](ktl_cfg_handle_t index) {
                                                  ktl_cfg_id_set_int(index, "numbering_offset", page);
                                              }),
                  0);
    }
    // Of the first pages, a line each, as the button "Test" shows them.
    std::string names(const std::string &image_name, std::size_t pages) {
        // A reference, so the new name lands in the job's own first format.
        image_files_info_t &image = job.definition.formats[0];
        image.name = image_name;
        index_list_t list = tvk_job_get_index_list(job.definition);
        // The check comes first, so that a name which the program refuses fails with its message
        // and not just with a wrong result.
        EXPECT_EQ(tvk_image_files_check_name(image, list), "");
        job.use_formats({image.prefix});
        std::vector<std::string> files = split(job_index_test(job.dir).image_names, '\n');
        // Cuts off further pages. With fewer names than pages it adds empty ones, on which
        // substr(5) below throws, so a short list cannot pass.
        files.resize(pages);
        std::string names;
        // Five is the length of "/out/", from the image path that the constructor sets:
        // "/out/atlas-0007.jpg" becomes "atlas-0007". Another image path needs another number
        // here.
        for (const std::string &file : files)
            names += file.substr(5, file.rfind('.') - 5) + '\n';
        return names;
    }
    // With the setting for code.
    GtkWidget *functions_page() {
        // The first line of the example has three words with one blank between them; the second is
        // the key and the third its whole number, as in "int some_key 1". It is set before the
        // page is made.
        for (const example &each : examples("cfg")) {
            const std::vector<std::string> words = split(split(each.text, '\n').at(0), ' ');
            ktl_env_cfg_set_int(nullptr, "KtlProperties." + words.at(1), std::stoi(words.at(2)));
        }
        GtkWidget *page = show_page(tvk_function_new());
        tvk_function_set_index_list(page, index_list());
        EXPECT_EQ(tvk_function_read_file(page, job.dir), 1);
        return page;
    }
    // Adds one function as an operator would. The page writes it to the job's folder, and the
    // definition in memory then takes the list from the page, so that both hold the same.
    void add_function(GtkWidget *page, const std::string &name, const std::string &text,
                      const std::function<void(GtkWidget *)> &choose_kind) {
        // Has to stand before the click on "New", which brings up the editor that this waits for.
        when_shown("TvkFunctionEdit", [&](GtkWidget *editor) {
            choose_kind(editor);
            type(editor, "name", name);
            type(editor, "body", text);
            click(editor, "Save");
            click(editor, "Close");
        });
        click(page, "New");
        ASSERT_EQ(tvk_function_write_file(page, job.dir), 1);
        // Replaces the whole list. For that reason a test adds its functions on one and the same
        // page.
        job.definition.functions = tvk_function_get_functions(page);
    }
};

TEST_F(ExamplesInAJob, IndexStringsGiveTheirNamesAndTexts) {
    start_numbering_at(7);
    for (const example &each : examples("index"))
        for (const std::string &line : split(each.text, '\n')) {
            std::smatch sides;
            // The left side is as short as it can be and the blanks belong to the arrow, so
            // examples may align their arrows: "%d(page_number)   => 7" gives "%d(page_number)"
            // and "7". A line without an arrow, even an empty one, fails.
            ASSERT_TRUE(std::regex_match(line, sides, std::regex("(.*?) +=> +(.*)"))) << line;
            // With "of" on the fence the left side is an entry of the text files, else it is the
            // name of an image file.
            if (each.wants.contains("of")) {
                job.definition.text_files = {.on = true, .entry = sides[1]};
                job.save();
                // The line breaks on both sides make the result match a whole line and not a part
                // of a longer one.
                EXPECT_THAT(job_index_test(job.dir).texts, testing::HasSubstr("\n" + sides.str(2) + "\n"));
            } else {
                EXPECT_EQ(names(sides[1], 1), sides.str(2) + '\n');
            }
        }
}

TEST_F(ExamplesInAJob, FunctionsNameAndNumberFiles) {
    GtkWidget *page = functions_page();
    // A copy, because wants[] adds a missing key. An example without "kind" thus gets an empty one
    // and counts as a function for file names.
    for (example each : examples("numbering")) {
        const bool is_order = each.wants["kind"] == "order";
        add_function(page, each.wants["name"], each.text, [is_order](GtkWidget *editor) {
            choose(editor, "type", "Function");
            if (is_order)
                choose(editor, "kind", "Numbering order");
            else
                click(editor, "Use for File names");
        });
        // Set anew each time, or the order of one example would still number the files of the
        // next.
        job.definition.numbering_order = is_order ? each.wants["name"] : NUMBERING_ORDER_NORMAL;
        // An order shows in the page numbers, and another function in the text that it returns as
        // the name. The "text" block has to hold exactly four lines.
        EXPECT_EQ(names(is_order ? "%d(page_number)" : "%s(" + each.wants["name"] + "())", 4), each.result);
    }
}

TEST_F(ExamplesInAJob, FunctionsAreMetadataOfTheFiles) {
    // The functions are made in the page's job and then handed to this one, which can be
    // finalized.
    scanned_job scanned(env.home.path(), 1);
    scanned.set_value("title", "Land & Sea");
    GtkWidget *page = functions_page();
    // The word "of" serves twice: it is the function's name and picks its kind in the editor. A
    // value that is not in this map throws.
    const std::map<std::string, std::string> kinds = {{"folpdf", "Meta data"}, {"tif", "TIFF Meta data"}};
    for (const example &each : examples("metadata"))
        add_function(page, each.wants.at("of"), each.text,
                     [&](GtkWidget *editor) { choose(editor, "kind", kinds.at(each.wants.at("of"))); });
    scanned.definition.functions = job.definition.functions;
    // A format chooses the function that bears its prefix; only "pdf" takes that of "folpdf".
    for (image_files_info_t &format : scanned.definition.formats)
        format.meta_data.chosen = format.prefix == "pdf" ? "folpdf" : format.prefix;
    scanned.use_formats({"image", "folpdf", "tif"});
    scanned.enqueue();
    int outcome = 0;
    // The job has to be in the queue before its file is created, and the file has to exist before
    // it is executed.
    ASSERT_EQ(finalize_create_job_file(scanned.id), 0);
    ASSERT_EQ(finalize_exec_job_file(scanned.id, outcome), 0);
    // Here the metadata is XML, which writes "&" as "&amp;". The search in the raw bytes also
    // needs it to be stored without compression.
    for (const char *file : {"/book-multi-page.pdf", "/book-0001.jpg"})
        EXPECT_THAT(read_file(scanned.destination + file),
                    testing::HasSubstr("<dc:source>City Library, Land &amp; Sea</dc:source>"));
    // The TIFF file carries the same text plain, without XML escapes.
    EXPECT_THAT(read_file(scanned.destination + "/book-0001.tif"),
                testing::HasSubstr("City Library, Land & Sea"));
}

class ExamplesOfFinalize : public testing::Test {
protected:
    // Takes the job as the test has set it up through the whole queue. If the execution fails, its
    // log goes into the message.
    void finalize_and_expect(const example &each) {
        job.save();
        job.enqueue();
        int outcome = 0;
        ASSERT_EQ(finalize_create_job_file(job.id), 0);
        ASSERT_EQ(finalize_exec_job_file(job.id, outcome), 0) << read_file(job.in_capture("log/exec.log"));
        // An example without "makes" only has to run through with the result 0.
        if (each.wants.contains("makes")) {
            EXPECT_TRUE(file_exists(job.destination + '/' + each.wants.at("makes")));
        }
    }

    // Stands before the job, which is made in its home folder.
    environment env;
    scanned_job job{env.home.path(), 2};
};

TEST_F(ExamplesOfFinalize, AScriptWorksOnEveryPage) {
    for (const example &each : examples("batch")) {
        // Each example overwrites the script of the one before, under the same path.
        write_file(env.home / "script", each.text);
        job.definition.finalize_batch = env.home / "script";
        finalize_and_expect(each);
    }
}

TEST_F(ExamplesOfFinalize, AFormatMakesItsFiles) {
    for (const example &each : examples("image-format")) {
        write_file(env.home / "Skarvel 6.00/custom/image-formats/own.image-format", each.text);
        // Read again after the format file was written, so that the list of formats includes the
        // new one. This drops what was changed in memory only.
        job.definition = job_definition_read(job.dir).value();
        // The new format is expected as the ninth, behind eight others. If the number of formats
        // before it changes, this index has to change too.
        job.use_formats({job.definition.formats.at(8).prefix});
        finalize_and_expect(each);
    }
}

TEST_F(ExamplesOfFinalize, TheSignerSignsThePdf) {
    // In place of Java: "-jar", the signer, the PDF file, and what else the signer gets.
    write_file(env.home / "java", "#!/bin/sh\n(cat \"$3\"; echo %signed) >\"$3..pdf\"\n");
    // The script is started as a program by its path and so needs the right to execute.
    std::filesystem::permissions(env.home / "java", std::filesystem::perms::owner_all);
    // Only the path of Java changes and the rest runs as printed. If an example names another
    // path, nothing is replaced and the mark at the end of the PDF is missing.
    for (const example &each : examples("signing")) {
        write_file(job.dir + "/jsign-pdf",
                   std::regex_replace(each.text, std::regex("/usr/bin/java"), env.home / "java"));
        job.use_formats({"folpdf"});
        finalize_and_expect(each);
        // The mark stands behind the content of the PDF, so the signer's output must have taken
        // the place of the unsigned file.
        EXPECT_TRUE(read_file(job.destination + "/book-multi-page.pdf").ends_with("%signed\n"));
    }
}

TEST(Examples, ShowItemsAsTheTranslationSourceHasThem) {
    const std::string source = read_file(KTL_DOCS_DIR "/../share/ktl.lingo-src");
    // The block is compared as a whole with its blanks and line breaks, so a changed item in the
    // source also needs a change in the documents.
    for (const example &each : examples("lingo"))
        EXPECT_THAT(source, testing::HasSubstr(each.text));
}

TEST(Examples, NameOnlySignalsThatExist) {
    std::set<std::string> known;
    for (const auto &row : script_signal_get_properties_table())
        known.insert(row.signal);
    // Kept in a variable, since the iterator below points into this text and to the expression.
    const std::string text = all_documents();
    // The character before the name sorts out words that only contain it: in "-signal-test-file" a
    // hyphen stands there, so that option is not taken for a signal.
    const std::regex signal("[\n`\"](signal-[a-z-]+)");
    for (std::sregex_iterator at(text.begin(), text.end(), signal), end; at != end; ++at)
        EXPECT_TRUE(known.contains(at->str(1))) << at->str(1);
}

class ExamplesInTheWindow : public gui_test {
protected:
    // Until the hotkey program that was started has ended.
    void expect_pages(workstation &station, const example &each) {
        // The program ends first and the scan after it, since its last scan may still be under
        // way. Only then is the number of pages final.
        ASSERT_TRUE(wait_until([] { return !signal_hotkey_running(); }));
        ASSERT_TRUE(station.wait_for_scan_end());
        EXPECT_EQ(std::to_string(station.page_count()), each.wants.at("pages")) << each.text;
        if (!each.wants.contains("scans"))
            return;
        // "scans=dpi:300" becomes a line in which "dpi" is filled up to 22 columns, then a blank
        // and "300". Both sides of the colon are needed.
        const std::vector<std::string> setting = split(each.wants.at("scans"), ':');
        EXPECT_TRUE(
            station.scanner.wait_for_line(ktl::format("%-22s %s", setting[0].c_str(), setting[1].c_str())));
    }

    temp_dir captures;
};

TEST_F(ExamplesInTheWindow, HotkeyProgramsScanTheirPages) {
    workstation station(captures.path());
    station.lay_on(1);
    // A pause in an example is answered at once, as nobody is there to close the dialog.
    signal_hotkey_pause_dialog.run = [](auto) { return 0; };
    hotkey_t &keys = *station.ktl->m.hotkey;
    for (const example &each : examples("hotkey")) {
        // A new job and an empty key list for each example, so that neither pages nor keys of the
        // last one count.
        station.new_job();
        hotkey_free_key_list(keys);
        hotkey_set_key(keys, GDK_KEY_F11, 0, each.text, nullptr, nullptr);
        settle();
        // The key press goes to the window under the pointer.
        xdotool(pointer_to(station.ktl->m.status, 5, 5));
        xdotool({"key", "F11"});
        // Before the program has begun it is not running either, so expect_pages could take that
        // for its end. A first page shows that it did begin.
        ASSERT_TRUE(wait_until([&] { return station.page_count() > 0; })) << each.text;
        expect_pages(station, each);
    }
}

TEST_F(ExamplesInTheWindow, LuaScriptsTurnTheirPages) {
    workstation station(captures.path());
    for (const example &each : examples("lua")) {
        station.new_job();
        for (int sheet : {1, 2, 3, 4})
            station.scan(sheet);
        write_file(captures / "turn.lua", each.text);
        // The answer is laid ready before the signal that asks for the file.
        choose_when_asked(captures / "turn.lua");
        EXPECT_EQ(ktl_script_signal_send("signal-ktl-lua-load"), 0);
        ASSERT_TRUE(wait_until([] { return !lua_ktl_running(); }));
        // A turned page leaves its former image under a name that ends with "-00", so the number
        // of such files is the number of turned pages.
        auto turned = [images = station.ktl->m.job_capture_path.value() + "/images/0000"] {
            return std::ranges::count_if(std::filesystem::directory_iterator(images), [](const auto &file) {
                return file.path().string().ends_with("-00"); // as it was before
            });
        };
        // The files may still be on their way when the script has ended, so the number is waited
        // for.
        EXPECT_TRUE(wait_until([&] { return std::to_string(turned()) == each.wants.at("turned"); }))
            << each.text;
    }
}

TEST_F(ExamplesInTheWindow, AViewHasItsSidebarAndMenu) {
    skip_window_checks(); // their texts are their own, not for the catalogue
    workstation station(captures.path());
    station.lay_on(1);
    const std::string view = KTL_ENV->path_view_custom + "/maps", job = view + "/job";
    std::filesystem::copy(KTL_ENV->path_view_system + "/default", view,
                          std::filesystem::copy_options::recursive);
    // The copy would otherwise bear the name of the default view, and the browser is asked for a
    // row "maps".
    write_file(job, std::regex_replace(read_file(job), std::regex("Name \"default\""), "Name \"maps\""));
    // The files of all the examples have to be in place before the view is selected. Each example
    // needs "file", and then either "shows" or "click".
    for (const example &each : examples("gui"))
        write_file(view + "/scripte/" + each.wants.at("file"), each.text);
    when_shown("TvkViewBrowser", [](GtkWidget *browser) {
        select_row(browser, "maps");
        click(browser, "Select");
    });
    ktl_script_signal_send("signal-ktl-select-user-view");
    for (const example &each : examples("gui")) {
        if (each.wants.contains("shows")) {
            EXPECT_TRUE(find(station.window, each.wants.at("shows")));
            continue;
        }
        // The job stays the same from one click to the next, so "pages" means the sum up to then.
        click(station.window, each.wants.at("click"));
        ASSERT_TRUE(wait_until([&] { return station.page_count() > 0; }));
        expect_pages(station, each);
    }
}

TEST_F(ExamplesInTheWindow, HelpOpensTheManualInAnotherViewer) {
    workstation station(captures.path());
    const std::string manual = captures / "manual.pdf", opened = captures / "opened",
                      settings = env.home / ".Skarvel 6.00/cfg/ktl.cfg", path = ::getenv("PATH");
    write_file(manual, "%PDF-1.4");
    ::setenv("PATH", (captures.path() + ':' + path).c_str(), 1);
    // The folder with the viewer is first in PATH, so a viewer of that name on the machine is not
    // started instead.
    for (const example &each : examples("symbols")) {
        const std::string viewer = captures / each.wants.at("opens");
        // This viewer only notes the file that it was to open.
        write_file(viewer, "#!/bin/sh\necho \"$1\" >\"" + opened + "\"\n");
        std::filesystem::permissions(viewer, std::filesystem::perms::owner_all);
        write_file(settings, read_file(settings) + each.text);
        ktl_sym_append_read_file(*KTL_ENV->ktl_sym, settings); // as the next start does
        choose_when_asked(manual);
        xdotool(pointer_to(station.ktl->m.status, 5, 5));
        xdotool({"key", "F1"});
        // The file exists before echo has filled it, so its content is waited for too, with the
        // line break that echo adds.
        ASSERT_TRUE(wait_until([&] { return file_exists(opened) && read_file(opened) == manual + '\n'; }));
    }
    ::setenv("PATH", path.c_str(), 1);
}

class ExamplesInTheShell : public testing::Test {
protected:
    // The scanner hands out these two files as its image and its preview.
    ExamplesInTheShell() {
        for (const char *name : {"image.jpg", "preview.jpg"})
            write_jpeg(scanner.folder() / name, {.width = 300, .height = 420});
    }

    // Bash gets the folder of the programs as $0 and the scanner as $1, and "cd" leads to the
    // test's home. With -e the first command that fails ends the example.
    void run(const std::string &commands, example each) {
        const tool_result ran = run_tool(
            {"/bin/bash", "-ec", "cd; PATH=$0:$PATH SCANNER=$1\n" + commands, KTL_BIN_DIR, scanner.host()});
        EXPECT_EQ(ran.status, 0) << each.text << ran.output;
        // "makes=a.pdf,b.pdf" names two files. Without "makes" the list is empty and only the exit
        // status counts.
        for (const std::string &file : split(each.wants["makes"], ','))
            EXPECT_TRUE(file_exists(home / file)) << file << '\n' << ran.output;
    }

    temp_home home;
    skv_srv scanner;
};

TEST_F(ExamplesInTheShell, SkvScriptsFetchTheirImages) {
    for (const example &each : examples("skv")) {
        write_file(home / "script", each.text);
        // $SCANNER is left for bash to fill in, from the assignment that run puts before the
        // commands.
        run("skv -ip $SCANNER -skv-script script", each);
    }
}

TEST_F(ExamplesInTheShell, CommandLinesMakeTheirFiles) {
    // Among the commands may be programs with windows, which need a screen.
    start_screen();
    for (const example &each : examples("sh"))
        run(each.text, each);
}

} // namespace
