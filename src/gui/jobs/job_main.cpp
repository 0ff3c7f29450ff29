/*
 * Runs single job windows, browsers and editors from the command line, along with conversion,
 * index parsing and printing. main_ktl_job looks up each word in a table of options and runs its
 * function at once, so options take effect from left to right and share one value string and two
 * flags. The dialog tests own their window through scoped_dialog, which lets them print its
 * results after it has closed. ktl_job_opens_window keeps a separate word list, to be extended
 * together with that table.
 */
#include "gui/jobs/job_main.h"

#include "base/core/log.h"
#include "base/process/argv.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/functions/small_editors.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "gui/job-pages/strings/tvk_index_list.h"
#include "gui/job-pages/variables/tvk_index.h"
#include "gui/jobs/job_browser.h"
#include "gui/jobs/job_forms.h"
#include "gui/jobs/job_window.h"
#include "gui/jobs/register.h"
#include "gui/scanners/skv_connect.h"
#include "gui/templates/file_name_select.h"
#include "gui/templates/job_templ_browser.h"
#include "gui/templates/job_usr_var.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"
#include "img-name/index/index_string.h"
#include "job/convert.h"

#include <algorithm>

namespace {

using ktl::scoped_dialog;

void test_job_window() {
    constexpr trans_str_id_t responses[] = {{"CANCEL", JOB_EXIT_CANCEL},
                                            {"VIEWER", JOB_EXIT_VIEWER},
                                            {"SELECT", JOB_EXIT_SELECT},
                                            {"FINALIZE", JOB_EXIT_FINALIZE},
                                            {"FINALIZE_DELETE", JOB_EXIT_FINALIZE_DELETE},
                                            {"DELETE", JOB_EXIT_DELETE}};
    for (int response = 0; response != JOB_EXIT_CANCEL;) {
        std::puts("main_job: start test, exit with Cancel");
        // A new window for each round, so nothing carries over from the previous one. It lives to
        // the end of the round, and its job file can be read after run has hidden it.
        scoped_dialog window(tvk_job_new());
        tvk_dialog_set_policy(TVK_DIALOG(window.get()), TVK_DIALOG_CENTER);
        response = window.run(nullptr);
        std::printf("main_job: JOB_EXIT_%s\n", trans_id_str(responses, response, "NULL"));
        if (std::optional<std::string> file = tvk_job_get_job_file(TVK_JOB(window.get())))
            std::printf("main_job: job_file         >%s<\n", file->c_str());
    }
}

void test_job_browser() {
    for (;;) {
        std::puts("main_job_browser: start test, exit with Cancel");
        ktl::job_choice choice = ktl::choose_job(nullptr, TVK_JOB_BROWSER_ALL_BUTTONS, JOB_PAGE_JOB);
        // No job file means that nothing was chosen, which is the way out of the loop.
        if (!choice.job_file)
            break;
        std::printf("job browser %s\njob file >%s<\n",
                    choice.response == TVK_JOB_BROWSER_BUTTON_OPEN ? "OPEN" : "EDIT",
                    choice.job_file->c_str());
    }
    std::puts("job browser CANCEL");
}

void test_template_browser() {
    scoped_dialog browser(tvk_job_templ_browser_new());
    if (browser.run(nullptr) == TVK_DIALOG_OK)
        std::printf("job template browser >%s< OK\n",
                    cstr(tvk_job_templ_browser_get_templ_path(browser.get())).c_str());
    else
        std::puts("job template browser CANCEL");
}

void test_user_variables() {
    constexpr char file[] = "test.ktl-cfg";
    std::shared_ptr<ktl_cfg_t> values = ktl_cfg_new(file, 0);
    if (values->error) {
        std::printf("error open ktl_cfg >%s<\n", file);
        return;
    }
    scoped_dialog scope(tvk_dialog_new());
    TvkDialog *dialog = TVK_DIALOG(scope.get());
    GtkWidget *form = tvk_job_usr_var_new();
    gtk_container_add(GTK_CONTAINER(dialog->m.user_area), form);
    // Two signals share one handler body. Each copy keeps its own label, a string literal that
    // stays valid for as long as the handler does.
    for (auto [signal, name] : {std::pair("usr-var-length-ok", "length_ok"), {"usr-var-changed", "changed"}})
        ktl::connect(form, signal, form, [form, what = name](int value) {
            std::printf("-------->job_usr_var_%s 0x%p %d\n", what, form, value);
        });
    tvk_dialog_add_button(dialog, nullptr, "_Ok", nullptr,
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_OK); });
    tvk_job_usr_var_set_script(form, nullptr, JOB_USR_VAR_CREATE);
    tvk_job_usr_var_get_cfg(form, values.get());
    int response = scope.run(nullptr);
    // If the window was destroyed while it ran, the form went with it and must not be read.
    // Otherwise the values are read back even after Cancel; no write to the file follows here.
    if (!dialog->m.destroyed)
        tvk_job_usr_var_set_cfg(form, values.get());
    std::puts(response == TVK_DIALOG_OK ? "usr var OK" : "usr var CANCEL");
}

void run_in_top_window(GtkWidget *page, const char *name, int width) {
    GtkWidget *window = tvk_top_new(width, 480);
    gtk_widget_set_name(window, name);
    gtk_container_add(GTK_CONTAINER(window), page);
    ktl::connect(window, "destroy", nullptr, [] { misc_destroy(); });
    gtk_widget_show_all(window);
    // Blocks in the main loop, so the destroy handler has to be connected before this point.
    ktl_gtk_main();
}

void main_index(int index_typ) {
    GtkWidget *page = tvk_index_new();
    tvk_index_set_index_typ(page, index_typ);
    run_in_top_window(page, "TvkIndexTest", 648);
}

void parse_index(cstr text) {
    // The same text goes through three call types, so their results can be compared line by line.
    // Each returned string lives until its printf has finished.
    for (int call_typ : {INDEX_CALL_SPRINTF, INDEX_CALL_KOMPLETTE, INDEX_CALL_FPRINTF})
        std::printf("main_parse_index: >%s<\n", cstr(tvk_index_parse(nullptr, nullptr, "index_parse_test",
                                                                     text, INDEX_WISE_DEFAULT, 0, call_typ))
                                                    .c_str());
}

void test_file_name_select() {
    scoped_dialog dialog(tvk_file_name_select_new());
    if (dialog.run(nullptr) == TVK_DIALOG_OK)
        std::printf("%s\n\n%s\n\n", cstr(tvk_file_name_select_get_name(dialog.get())).c_str(),
                    cstr(tvk_file_name_select_get_short_comment(dialog.get())).c_str());
    else
        std::puts("file_name_select CANCEL");
}

void test_index_browser(cstr file) {
    // Declared before the browser, so it is destroyed after it and outlasts any use the browser
    // makes of it.
    index_list_t list;
    tvk_index_list_read_file(list, file, "IndexList");
    scoped_dialog browser(tvk_index_browser_new());
    tvk_index_browser_set_wise(browser.get(), INDEX_WISE_DEFAULT);
    tvk_index_browser_set_list(browser.get(), list, 1);
    if (browser.run(nullptr) == TVK_DIALOG_OK)
        tvk_index_browser_get_script_item(browser.get());
}

void test_external_edit() {
    // The temporary dialog is destroyed at the end of this statement, before the result is
    // printed.
    bool ok = scoped_dialog(tvk_external_edit_new()).run(nullptr) == TVK_DIALOG_OK;
    std::puts(ok ? "external edit >result< OK" : "external edit CANCEL");
}

void open_own_log() {
    // The log that is already open is closed first, so later messages go to the new one.
    LogClose();
    LogOpen("job-log", LOG_OPEN_NEW | LOG_OPEN_STDOUT, "job-widget-test");
}

struct option {
    const char *word, *help;
    std::function<void()> run;
    // Null for a word that stands alone. If set, it is the placeholder in the usage text and also
    // tells main_ktl_job to read one more argument.
    const char *value = nullptr; // what follows the word
};

int usage(std::span<const option> options, int result) {
    std::puts("job widget test programm\nusage");
    for (const option &each : options)
        std::printf("  %-18s %-7s %s\n", each.word, cstr(each.value).c_str(), each.help);
    // Hands back the caller's result, so that printing the usage and choosing the exit code fit
    // into one return.
    return result;
}

} // namespace

bool ktl_job_opens_window(argv_t args) {
    // Left out are the words that work without a window: -log, -parse-index, -convert-all-jobs,
    // -convert-job and -ignore-converted. A new option that opens a window has to be added here as
    // well as in main_ktl_job.
    constexpr std::string_view words[] = {
        "-job",        "-job-browser", "-job-templ-browser", "-usr-var", "-job-index",
        "-page-index", "-image-index", "-file-name-select",  "-connect", "-print-test",
        "-index-edit", "-external",    "-function-edit"};
    // The projection to string_view compares text; bare char pointers would be compared by
    // address. Every argument is looked at, including one that is the value of another option.
    return std::ranges::find_first_of(args, words, {}, [](const char *arg) { return std::string_view(arg); })
           != args.end();
}

int main_ktl_job(int argc, char **argv) {
    ktl::register_jobs();
    // Shared by the option functions through references, so they see the state at the moment they
    // run. "-ignore-converted -convert-all-jobs" passes true, while the reverse order passes
    // false.
    bool ignore_converted = false, failed = false;
    std::string value;
    const option options[] = {
        {"-log", "log to job-log and standard output", open_own_log},
        {"-job", "job window", test_job_window},
        {"-job-browser", "job browser", test_job_browser},
        {"-job-templ-browser", "template browser", test_template_browser},
        {"-usr-var", "job index form, on test.ktl-cfg", test_user_variables},
        {"-job-index", "list of job index variables", [] { main_index(INDEX_TYP_JOB); }},
        {"-page-index", "list of page index variables", [] { main_index(INDEX_TYP_PAGE); }},
        {"-image-index", "the same", [] { main_index(INDEX_TYP_PAGE); }},
        {"-parse-index", "print the code of an index string", [&] { parse_index(value); }, "STRING"},
        {"-file-name-select", "name of a new template", test_file_name_select},
        {"-convert-all-jobs", "convert all older jobs and templates",
         [&] { failed |= convert_all_jobs(ignore_converted) != 0; }},
        {"-convert-job", "convert one older job", [&] { failed |= convert_job(value) != 0; }, "FILE"},
        {"-ignore-converted", "convert those again that were converted", [&] { ignore_converted = true; }},
        {"-connect", "connect to a scanner", [=] { main_skv_connect(argc, argv); }},
        {"-print-test", "print an image", print_test},
        {"-index-edit", "browse an index list", [&] { test_index_browser(value); }, "FILE"},
        {"-external", "editor of outside programs", test_external_edit},
        {"-function-edit", "list of functions",
         [] { run_in_top_window(tvk_function_new(), "TvkFunctionEditor", 640); }}};

    // Skips the program name, so argc must be at least 1.
    argv_t args = argv_t(argv, argc).subspan(1);
    // The body runs at least once: with no arguments the word matches no option, and the usage is
    // returned with 1.
    do {
        std::string word;
        argv_get_str(args, word);
        auto chosen = std::ranges::find(options, word, &option::word);
        if (chosen == std::end(options))
            return usage(options, 1);
        // The value is fetched before run, because the functions read the shared string. It keeps
        // its content until another option with a value replaces it.
        if (chosen->value && argv_get_str(args, value) != ARGV_OK)
            return usage(options, 0);
        chosen->run();
    } while (!args.empty());
    // One failed conversion is enough for 1; the options after it have still been run.
    return failed;
}
