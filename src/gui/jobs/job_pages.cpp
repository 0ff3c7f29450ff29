/*
 * Builds the notebook of the job window from one table of page kinds, and looks after what belongs
 * to the pages: their tab order, the rights to use them, the scanner shown and the properties
 * form. add_pages takes the stored order, makes a page for each kind that has a builder and lets
 * that builder fill a scrolled column inside it. The builders leave their widgets in job->m, which
 * saving and syncing read later. Page numbers are the keys of job->m.pages, while page names are
 * the widget names, so a page that GTK hands over can be turned back into its number.
 */
#include "base/core/report.h"
#include "base/files/path.h"
#include "base/text/tvk_text.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/ktl_scanner_cfg.h"
#include "gui/dialog/dialog_combo.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/editors/keys/hotkey_page.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/job-pages/functions/tvk_function.h"
#include "gui/job-pages/output/tvk_image_files.h"
#include "gui/job-pages/output/tvk_trace_log.h"
#include "gui/job-pages/variables/tvk_index.h"
#include "gui/jobs/job_window_parts.h"
#include "gui/scanners/device_finder.h"
#include "gui/script/exec.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/signals/modes_check.h"
#include "gui/templates/path_combo.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <algorithm>
#include <numeric>

namespace ktl::job_window {

namespace {

// The form is text that ktl_script loads when the page is built. Its cfg variable holds a cfg only
// while tell_properties sends a signal. The names signal-job-properties-set-cfg and
// signal-job-properties-changed are spelled again in the C++ code, and so is the key
// JobProperties.ConfirmJobName, which create reads; a change here must be made there too.
constexpr char properties_script[] = R"script(
version 1
no_check
variable "ktl-cfg-t" "cfg-job-properties";

item cfg_box job_properties_box {
  ktl_cfg = "cfg-job-properties";
  signal_set_cfg = "signal-job-properties-set-cfg";
  signal_get_cfg = "signal-job-properties-get-cfg";
  signal_changed = "signal-job-properties-changed";
  label_x = 240;

  item cfg_spin batch_start_delay {
    label = lingo_get_string("job-properties", "Batch scan start delay time (sec.)");
    var = "JobProperties.BatchStartDelayTime";
    remote = "JobProperties.BatchStartDelayTime";
    typ = "int"; min = 0; max = 20; steps = 1; value = 1; default_value = "1"; entry_x = 60;
  }
  item cfg_spin batch_delay {
    label = lingo_get_string("job-properties", "Batch scan delay time (sec.)");
    var = "JobProperties.BatchDelayTime";
    remote = "JobProperties.BatchDelayTime";
    typ = "int"; min = 0; max = 20; steps = 1; value = 1; default_value = "1"; entry_x = 60;
  }
  item cfg_spin image_delay {
    label = lingo_get_string("job-properties", "Image delay time (sec.)");
    var = "JobProperties.ImageDelayTime";
    remote = "JobProperties.ImageDelayTime";
    typ = "int"; min = 0; max = 20; steps = 1; value = 1; default_value = "1"; entry_x = 60;
  }
  item cfg_separator separator {}
  item cfg_combo scan_tool {
    label = lingo_get_string("job-properties", "Scan Tool open mode");
    var = "JobProperties.ScantoolOpenMode";
    remote = "JobProperties.ScantoolAlwaysOpen";
    typ = "int"; default_value = "0"; entry_x = 160;
    item cfg_combo_entry "off" { label = lingo_get_string("job-properties", "Off"); value = "0"; }
    item cfg_combo_entry "open" { label = lingo_get_string("job-properties", "Open"); value = "1"; }
  }
  item cfg_check confirm_job_name {
    label = lingo_get_string("job-properties", "Confirm job name");
    var = "JobProperties.ConfirmJobName";
    remote = "JobProperties.ConfirmJobName";
    typ = "int"; default_value = "0";
  }
  item cfg_check copy_user_name {
    label = lingo_get_string("job-properties", "Copy user name");
    var = "JobProperties.CopyUserName";
    remote = "JobProperties.CopyUserName";
    typ = "int"; default_value = "0";
  }
}
)script";

// The widget name is set here so that each field can be told apart by name, whatever the language
// of its label.
dialog_row_t add_entry(TvkJob *job, GtkWidget *box, cstr label, cstr name) {
    dialog_row_t row = tvk_dialog_add_entry(&job->parent, box, label);
    gtk_widget_set_name(row.field, name.c_str());
    return row;
}

// Text reaches this field only from the program. It is neither editable nor able to take the
// focus, so the Tab key passes over it to the next real input.
dialog_row_t add_display(TvkJob *job, GtkWidget *box, cstr label, cstr name) {
    dialog_row_t row = tvk_dialog_add_widget(&job->parent, box, gtk_entry_new(), label);
    gtk_widget_set_name(row.field, name.c_str());
    gtk_widget_set_name(row.row, "display");
    gtk_editable_set_editable(GTK_EDITABLE(row.field), FALSE);
    gtk_widget_set_can_focus(row.field, FALSE);
    return row;
}

// build_job and build_image_files test the same global setting with opposite results, so the spin
// button is made exactly once, on one page or the other. write_values reads it in both cases and
// relies on its being there.
void add_numbering_offset(TvkJob *job, GtkWidget *box) {
    job->m.spin_numbering_offset = add_numbering_start(box);
    tvk_dialog_watch(&job->parent, job->m.spin_numbering_offset, "value-changed");
}

// A page of another folder that can start the index test.
GtkWidget *add_testable(TvkJob *job, GtkWidget *box, GtkWidget *page, const std::string &signals,
                        bool checks) {
    // The signal names are put together from the prefix: "image-files" gives
    // "image-files-index-test" and, with `checks`, "image-files-check-error" as well.
    connect(page, (signals + "-index-test").c_str(), job, [job] { run_index_test(job); });
    // The function page passes false and gets the test signal alone; the image files and the trace
    // log also have their strings checked again when they ask for it.
    if (checks)
        connect(page, (signals + "-check-error").c_str(), job, [job] { check_index_strings(job); });
    pack(box, {grow(page)});
    return page;
}

// With large letters, or many rows, a page outgrows the screen, and would push the window's buttons off it.
GtkWidget *add_scrolling_box(GtkWidget *page) {
    // The height asked for is what the screen leaves after the rest of the window, kept between
    // 300 and 470. A screen of 768 lines leaves 298 and gets 300, one of 900 gets 430, and one of
    // 1080 leaves 610 but gets 470.
    constexpr int all_image_files = 470, rest_of_window = 470;
    const int least_height = std::clamp(gdk_screen_height() - rest_of_window, 300, all_image_files);
    GtkWidget *box = gtk_vbox_new(FALSE, 2), *scroller = scrolled_column(box);
    // The -1 leaves the width to the content. The height is a minimum, and since the scroller is
    // packed to grow, a taller window still shows more of the page.
    gtk_widget_set_size_request(scroller, -1, least_height);
    pack(page, {grow(scroller)});
    return box;
}

// The two index forms start out empty here; build_job_form and build_page_form give them their
// scripts and values, and do so again whenever the variables change.
void build_job(TvkJob *job, GtkWidget *page) {
    auto &m = job->m;
    m.job_indexe = job_index_form_new();
    m.page_indexe = page_index_form_new(GTK_WIDGET(job));
    // The page index form reports its changes through a callback of its own, which has to be
    // passed on so that the dialog counts them as edits.
    tvk_img_cmd_on_changed(m.page_indexe, [job] { tvk_dialog_set_changed(&job->parent, true); });
    GtkWidget *box = column({m.job_indexe, m.page_indexe});
    pack(page, {box});
    if (global_prop.numbering_offset_in_job_page)
        add_numbering_offset(job, box);
    pack(box, {gtk_hseparator_new()});

    dialog_row_t id = add_display(job, box, lingo_get_string("job", "Job id"), "job-id");
    m.entry_job_id = id.field;
    tvk_box_add_button(id.row, lingo_get_string("job", "_Browse"),
                       lingo_get_string("job", "Browse and load job file/s"), [job] { browse_jobs(job); });
    dialog_row_t templ = add_display(job, box, lingo_get_string("job", "Job template"), "job-template");
    m.entry_job_templ = templ.field;
    m.label_job_templ = templ.label;
    gtk_widget_set_sensitive(templ.field, FALSE);
    m.button_job_templ_change = tvk_box_add_button(templ.row, lingo_get_string("job", "_Change"),
                                                   lingo_get_string("job", "_Change default job template"),
                                                   [job] { change_template(job); });
    m.entry_job_info = add_entry(job, box, lingo_get_string("job", "Job info"), "job-info").field;
}

void build_scanner(TvkJob *job, GtkWidget *page) {
    auto &m = job->m;
    dialog_row_t id = add_display(job, page, lingo_get_string("job", "Scanner ID"), "scanner-id");
    m.entry_scanner_id = id.field;
    tvk_box_add_button(id.row, lingo_get_string("job", "S_elect/Add"),
                       lingo_get_string("job", "Select/Add scanner"), [job] {
                           // The chooser is a dialog, and the job window may be gone when it
                           // returns, so that is tested before a widget is touched. Without a
                           // choice the shown scanner stays as it is.
                           std::optional<std::string> chosen = choose_scanner(GTK_WIDGET(job));
                           if (chosen && !is_gone(job)) {
                               // Show first, store second: store_scanner_id takes the id from the
                               // entry that show_scanner has just filled.
                               show_scanner(job, chosen);
                               store_scanner_id(job);
                           }
                       });
    m.entry_scanner_name =
        add_display(job, page, lingo_get_string("job", "Scanner name"), "scanner-name").field;
    m.entry_ip = add_display(job, page, lingo_get_string("job", "Scanner address"), "scanner-address").field;
    m.entry_proxy = add_display(job, page, lingo_get_string("job", "Proxy address"), "proxy-address").field;
}

// The two combos are the operator's choice, which capture_root and finalize_path read when a job
// is made or saved. The field between them only displays a path.
void build_directories(TvkJob *job, GtkWidget *page) {
    auto &m = job->m;
    pack(page, {m.entry_capture_path = create_capture_path_combo()});
    m.entry_real_capture_path =
        add_display(job, page, lingo_get_string("job", "The loaded job is locatet at"), "capture-path").field;
    pack(page, {m.entry_finalize_path = create_finalize_path_combo()});
}

// The hotkey page tells of its edits by callback, as the page index form does. Its files are
// written at the end of write_definition.
void build_hotkeys(TvkJob *job, GtkWidget *page) {
    pack(page, {grow(job->m.box_hotkeys = tvk_hotkey_page_new())});
    tvk_hotkey_page_on_changed(job->m.box_hotkeys, [job] { tvk_dialog_set_changed(&job->parent, true); });
}

void build_job_index(TvkJob *job, GtkWidget *page) {
    pack(page, {grow(job->m.win_index_job = tvk_index_new())});
}

// Both index pages are the same kind of widget; this one has to be told that it holds page
// variables, while the one for the job keeps the type it was made with.
void build_page_index(TvkJob *job, GtkWidget *page) {
    pack(page, {grow(job->m.win_index_page = tvk_index_new())});
    tvk_index_set_index_typ(job->m.win_index_page, INDEX_TYP_PAGE);
}

void build_functions(TvkJob *job, GtkWidget *page) {
    job->m.win_function_list = add_testable(job, page, tvk_function_new(), "function", false);
    tvk_function_set_dialog(job->m.win_function_list, &job->parent);
}

// The order of the calls is the order of the rows: image path, formats, perhaps the numbering
// start, then the numbering order with its help. The combo is still empty here, and
// share_index_list fills it from the variables at hand.
void build_image_files(TvkJob *job, GtkWidget *page) {
    auto &m = job->m;
    add_index_string(job, page, IMAGE_PATH);
    m.box_image_files = add_testable(job, page, tvk_image_files_new(), "image-files", true);
    if (!global_prop.numbering_offset_in_job_page)
        add_numbering_offset(job, page);
    m.combo_numbering_order =
        tvk_dialog_add_combo_box(&job->parent, page, lingo_get_string("job", "Numbering order")).field;
    gtk_widget_set_name(m.combo_numbering_order, "numbering-order");

    m.text_numbering_order_help_view = gtk_text_view_new();
    // The view only shows text. With accepts-tab off, the Tab key moves the focus on instead of
    // being taken by the view.
    g_object_set(m.text_numbering_order_help_view, "editable", FALSE, "accepts-tab", FALSE, "cursor-visible",
                 FALSE, "wrap-mode", GTK_WRAP_WORD, "left-margin", 6, "right-margin", 6, nullptr);
    dialog_row_t help = tvk_box_add_widget(page, scrolled(m.text_numbering_order_help_view),
                                           lingo_get_string("job", "Numbering order help"));
    // A minimum of 44 pixels keeps the help readable on a full page, and the packing below lets it
    // take up whatever height is left.
    gtk_widget_set_size_request(help.field, -1, 44);
    gtk_box_set_child_packing(GTK_BOX(help.row), help.field, TRUE, TRUE, 2, GTK_PACK_START);
    // The lambda holds `m` by reference, which points into the job itself and not to the local
    // name, so it stays good after this method has returned.
    connect(m.combo_numbering_order, "changed", job, [&m] {
        // GtkTextBuffer takes only valid UTF-8, so the text is put through valid_utf8 first. An
        // order without help gives an empty string, which clears the help of the order chosen
        // before.
        std::string text = valid_utf8(tvk_dialog_combo_get_help(m.combo_numbering_order).value_or(""));
        gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(m.text_numbering_order_help_view)),
                                 text.c_str(), -1);
    });
}

void build_trace_log(TvkJob *job, GtkWidget *page) {
    job->m.box_trace_log = add_testable(job, page, tvk_trace_log_new(), "trace-log", true);
}

// The check button stands outside box_text_file, which holds the three strings and the test button
// together, so the box can be handled as a whole without touching the switch above it.
void build_text_files(TvkJob *job, GtkWidget *page) {
    auto &m = job->m;
    m.check_enable_text_file =
        tvk_dialog_add_check_button(&job->parent, page, lingo_get_string("job", "Enable text files"), nullptr)
            .field;
    gtk_widget_set_name(m.check_enable_text_file, "enable-text-files");
    // Turning text files on or off changes the definition that is shown, so the strings are
    // checked again at once.
    connect(m.check_enable_text_file, "toggled", job, [job] { check_index_strings(job); });
    pack(page, {m.box_text_file = gtk_vbox_new(FALSE, 2)});
    for (index_string which : {TEXT_PATH, TEXT_FILE, TEXT_ENTRY})
        add_index_string(job, m.box_text_file, which);
    GtkWidget *last_row = gtk_hbox_new(FALSE, 2);
    m.button_test_text_file =
        tvk_box_add_button(last_row, lingo_get_string("job", "Test"), lingo_get_string("job", "Index test"),
                           [job] { run_index_test(job); });
    // GTK_PACK_END moves the button to the far end of its row.
    gtk_box_set_child_packing(GTK_BOX(last_row), m.button_test_text_file, FALSE, FALSE, 2, GTK_PACK_END);
    pack(m.box_text_file, {last_row});
}

void build_properties(TvkJob *job, GtkWidget *page) {
    // `script` is a reference to the member, so the loaded script stays with the job after this
    // method. tell_properties needs the same script later to reach this form.
    auto &script = job->m.script_job_properties = ktl_script_load_from_mem(properties_script);
    GtkWidget *box = gtk_vbox_new(FALSE, 0);
    pack(page, {box});
    ktl_script_exec(*script, "job_properties_box", box);
    ktl_script_signal_add(
        job, "signal-job-properties-changed", [job] { tvk_dialog_set_changed(&job->parent, true); },
        script.get());
}

// The file dialog gets the folder from KTL_PATH_FINALIZE_BATCH_FILES and the present text of the
// entry. The lambda copies the entry pointer, because `batch` ends with this method.
void build_finalize(TvkJob *job, GtkWidget *page) {
    dialog_row_t batch = add_entry(job, page, lingo_get_string("job", "Finalize batch"), "finalize-batch");
    job->m.entry_finalize_batch = batch.field;
    tvk_box_add_button(batch.row, lingo_get_string("job", "_Browse"),
                       lingo_get_string("job", "Select finalize batch"), [entry = batch.field] {
                           tvk_dialog_read_file_sel(
                               entry, ktl_env_get(nullptr, "KTL_PATH_FINALIZE_BATCH_FILES"), text_of(entry),
                               lingo_get_string("job", "Select Finalize Batch"), false);
                       });
}

// What is known of a page. The defaults serve the kinds that have only a number and a name: they
// have no position, no right and no builder, and nothing may try to build them.
struct page_kind {
    int number;
    const char *name;
    // Text of the tab, translated when add_pages calls str().
    lingo_text label = {};
    // The key under which the tab position is kept, and the right needed to use the page. A null
    // `right` means that the page is open to everyone.
    const char *position_key = nullptr, *right = nullptr;
    int position = -1; // at first
    void (*build)(TvkJob *job, GtkWidget *page) = nullptr;
};

// Those that the window has come first, in the order that replaces a faulty one.
constexpr int built_pages = 12;
// The first built_pages rows need a position key, a position and a builder, and their positions
// must be 0 to 11 with none used twice. By default the tabs thus run job, scanner, job index, page
// index, image files, hotkeys and so on. A new page goes in before the settings row, takes
// position 12 and raises built_pages to 13.
constexpr page_kind page_kinds[] = {
    {JOB_PAGE_JOB, "job", lingo_text("job", "Job"), "TvkJob.JobPageJob", nullptr, 0, build_job},
    {JOB_PAGE_SCANNER, "scanner", lingo_text("job", "Scanner"), "TvkJob.JobPageScanner", "Scanner", 1,
     build_scanner},
    {JOB_PAGE_DIRECTORIES, "directories", lingo_text("job", "Directories"), "TvkJob.JobPageCaptureDirectory",
     "Directorys", 8, build_directories},
    {JOB_PAGE_HOTKEYS, "hotkeys", lingo_text("job", "Hotkeys"), "TvkJob.JobPageHotkeys", "Hotkeys", 5,
     build_hotkeys},
    {JOB_PAGE_JOB_INDEX, "job_index", lingo_text("job", "Job index"), "TvkJob.JobPageJobIndex", "JobIndexe",
     2, build_job_index},
    {JOB_PAGE_PAGE_INDEX, "page_index", lingo_text("job", "Page index"), "TvkJob.JobPagePageIndex",
     "PageIndexe", 3, build_page_index},
    {JOB_PAGE_FUNCTION_LIST, "function_list", lingo_text("job", "Functions"), "TvkJob.JobPageFunctionList",
     "Functions", 9, build_functions},
    {JOB_PAGE_IMAGE_NAMES, "image_names", lingo_text("job", "Image files"), "TvkJob.JobPageImageNames",
     "ImageNames", 4, build_image_files},
    {JOB_PAGE_TRACE_LOG, "trace_log", lingo_text("job", "Trace log"), "TvkJob.JobPageTraceLog", "TraceLog",
     10, build_trace_log},
    {JOB_PAGE_TEXT_FILE, "text_file", lingo_text("job", "Text files"), "TvkJob.JobPageTextFile", "TextFiles",
     11, build_text_files},
    {JOB_PAGE_FINALIZE, "finalize", lingo_text("job", "Finalize"), "TvkJob.JobPageFinalize", "Finalize", 6,
     build_finalize},
    {JOB_PAGE_PROPERTIES, "properties", lingo_text("job", "Properties"), "TvkJob.JobPageProperties",
     "Properties", 7, build_properties},
    {JOB_PAGE_SETTINGS, "settings"},
    {JOB_PAGE_PORTABLE_SIGNER, "portable_signer"},
    {JOB_PAGE_JSIGN_PDF, "jsign_pdf"}};

// Loops over this span may use position_key and build without a null test, since it ends before
// the rows that lack them.
constexpr std::span<const page_kind> built_kinds(page_kinds, built_pages);

// By position.
std::map<int, const page_kind *> stored_order() {
    // The position is the key, so two pages stored at the same place overwrite each other and
    // leave the map one short, which the test below notices.
    std::map<int, const page_kind *> order;
    for (const page_kind &kind : built_kinds)
        order[ktl_env_cfg_get_int(nullptr, kind.position_key, kind.position)] = &kind;
    // Twelve different whole numbers from 0 to 11 can only be all of them, so size, first and last
    // key are enough to prove that there is no gap. If two pages are both stored at 3, the map has
    // 11 entries and the order is refused.
    if (order.size() == built_pages && order.begin()->first == 0 && order.rbegin()->first == built_pages - 1)
        return order;
    report("tvk_job_init: WARNING wrong pages\n");
    order.clear();
    // Each page gets the present size of the map as its position: the job page 0, the scanner page
    // 1, up to 11.
    for (const page_kind &kind : built_kinds)
        order.emplace(order.size(), &kind);
    return order;
}

} // namespace

// Fills the notebook in three steps that must keep their order: append all pages, measure the
// tabs, then listen for page changes.
void add_pages(TvkJob *job) {
    auto &m = job->m;
    GtkNotebook *notebook = GTK_NOTEBOOK(m.notebook);
    for (auto [position, kind] : stored_order()) {
        GtkWidget *page = m.pages[kind->number] = gtk_vbox_new(FALSE, 2);
        gtk_container_set_border_width(GTK_CONTAINER(page), 12);
        // The name is more than a label for styles: the handler below gets only the widget and
        // finds the page number by this name.
        gtk_widget_set_name(page, kind->name);
        gtk_widget_show(page);
        gtk_notebook_append_page(notebook, page, gtk_label_new(kind->label.str()));
        gtk_notebook_set_tab_reorderable(notebook, page, TRUE);
        kind->build(job, add_scrolling_box(page));
        // GtkNotebook shows the first page added to it. No handler is connected yet, so page_shown
        // is set by hand here, for the first switch_page to know which page was left.
        if (position == 0)
            m.page_shown = kind->number;
    }
    GtkRequisition all_tabs;
    // Measured while the tabs cannot scroll, so the width covers all of them. On a screen 1920
    // wide the limit is 1728, and wider tabs get arrows; otherwise they would force the window to
    // their own width.
    gtk_widget_size_request(m.notebook, &all_tabs);
    gtk_notebook_set_scrollable(notebook, all_tabs.width > gdk_screen_width() * 9 / 10);
    auto switched = [job](GtkWidget *page) {
        switch_page(job, tvk_job_page_str_to_id(gtk_widget_get_name(page)));
    };
    // Connected last, because adding the first page already makes GTK switch to it, and
    // switch_page would then run while widgets of later pages are missing.
    connect(notebook, "switch-page", job, switched, true);
}

// The operator can drag tabs, so the notebook is asked where each page is now. All twelve pages
// are in it, which gives the gapless set of positions that stored_order asks for.
void store_page_order(TvkJob *job) {
    for (const page_kind &kind : built_kinds)
        ktl_env_cfg_set_int(nullptr, kind.position_key,
                            gtk_notebook_page_num(GTK_NOTEBOOK(job->m.notebook), job->m.pages[kind.number]));
}

void apply_page_rights(TvkJob *job) {
    // A loaded job needs the edit right on top of the right for each page. For a new job the
    // page's own right is enough.
    const bool may_edit = job->m.job_state != job_state_t::loaded || modes_check("signal-ktl-job-edit");
    // The job page has no right of its own and stays usable, even for an operator who may not edit
    // a loaded job.
    for (const page_kind &kind : built_kinds)
        modes_set_sensitive(job->m.pages[kind.number], true,
                            !kind.right || (may_edit && modes_check(kind.right)));
}

// Name, address and proxy are read from the scanner's own file, so the id is all a caller has to
// know. Nothing is stored here; that is left to store_scanner_id.
void show_scanner(TvkJob *job, cstr scanner_id) {
    auto &m = job->m;
    ktl_scanner_cfg_t scanner = ktl_scanner_cfg_read_file(nullptr, scanner_id);
    set_text(m.entry_scanner_id, scanner_id);
    set_text(m.entry_scanner_name, scanner.name);
    set_text(m.entry_ip, scanner.host);
    set_text(m.entry_proxy, scanner.proxy);
    set_title(job);
}

void store_scanner_id(TvkJob *job) {
    constexpr char no_scanner[] = "0000000000", simulated_scanner[] = "0000000001";
    // Spaces around the id are dropped, and an empty field becomes 0000000000, so an id is stored
    // in any case.
    std::string id = cstr(tvk_str_trim(text_of(job->m.entry_scanner_id))).not_empty().value_or(no_scanner);
    ktl_env_cfg_set_str(nullptr, cfg_key::scanner_id, id);
    // 0000000001 becomes the current scanner but not the last one, so the id remembered from
    // before is kept.
    if (id != simulated_scanner)
        ktl_env_cfg_set_str(nullptr, cfg_key::last_scanner_id, id);
}

// Lends `properties` to the script for the length of one signal. The variable is cleared again
// whatever the result, because the cfg may be a temporary, as in write_definition, and the script
// must not keep a pointer to it. A result of 0 counts as success.
bool tell_properties(TvkJob *job, cstr signal, ktl_cfg_t &properties) {
    ktl_script_t *script = job->m.script_job_properties.get();
    ktl_script_var_set(script, "ktl-cfg-t", "cfg-job-properties", &properties);
    int result = ktl_script_signal_send(signal, nullptr, {.script = script});
    ktl_script_var_set(script, "ktl-cfg-t", "cfg-job-properties", nullptr);
    return result == 0;
}

} // namespace ktl::job_window

// Looks through all kinds, also those without a page. Their numbers do no harm in
// tvk_job_show_page, which ignores a number that is not in the map.
int tvk_job_page_str_to_id(cstr page_str) {
    for (const auto &kind : ktl::job_window::page_kinds)
        if (page_str == kind.name)
            return kind.number;
    return JOB_PAGE_JOB;
}

void tvk_job_show_page(TvkJob *job, int page) {
    // Looked up with find, since operator[] would add an empty entry for an unknown number.
    auto found = job->m.pages.find(page);
    if (found == job->m.pages.end() || ktl::job_window::is_gone(job))
        return;
    GtkNotebook *notebook = GTK_NOTEBOOK(job->m.notebook);
    // The tab's place is asked for at this moment because tabs can be moved. Changing the page
    // emits switch-page, so switch_page runs just as if the operator had clicked the tab.
    gtk_notebook_set_current_page(notebook, gtk_notebook_page_num(notebook, found->second));
}
