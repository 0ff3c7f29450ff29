// The inside of the job window, for the files that it is made of.
//
// The pages show the definition that lies in the working folder, and write it back there. Whatever tells the
// operator of a failure runs the main loop, after which the window may be gone.
#pragma once

#include "base/text/lingo.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/jobs/job_forms.h"
#include "gui/jobs/job_window.h"
#include "gui/script/script.h"
#include "gui/templates/folder_browser.h"
#include "img-list/img_list.h"
#include "job/job_definition.h"
#include "job/job_work.h"

#include <array>
#include <map>

enum class job_state_t { no_job, new_job, loaded };

struct TvkJob {
    TvkDialog parent;
    struct {
        GtkWidget *notebook, *job_status;
        std::map<int, GtkWidget *> pages; // by their JOB_PAGE_ number
        int page_shown;

        GtkWidget *job_indexe, *page_indexe; // the two forms
        GtkWidget *entry_job_id, *entry_job_templ, *label_job_templ, *entry_job_info, *spin_numbering_offset;
        GtkWidget *entry_scanner_id, *entry_scanner_name, *entry_ip, *entry_proxy;
        GtkWidget *entry_capture_path, *entry_real_capture_path, *entry_finalize_path;
        GtkWidget *box_hotkeys, *win_index_job, *win_index_page, *win_function_list, *box_image_files,
            *box_trace_log;
        GtkWidget *combo_numbering_order, *text_numbering_order_help_view;
        GtkWidget *check_enable_text_file, *box_text_file, *entry_finalize_batch;
        std::array<GtkWidget *, 4> index_entries; // by ktl::job_window::index_string
        std::unique_ptr<ktl_script_t> script_job_properties;

        GtkWidget *button_job_templ_change, *button_test_text_file;
        GtkWidget *button_open, *button_create, *button_finalize, *button_finalize_delete, *button_delete;
        GtkWidget *button_viewer, *button_save_as_template;
        GtkWidget *button_export; // may be null

        ktl::work_folder work;
        job_state_t job_state;
        std::optional<ktl::job_place> place; // of the job that was loaded or created
        std::unique_ptr<tvk_lock_t> lock;    // on the one that was loaded
        std::string job_templ_id, job_templ_name, str_job_name;
        std::shared_ptr<index_list_t> index_list;
        job_definition_t as_loaded;
        std::optional<std::string> finalize_path_as_loaded;
        ktl::folder_states seen_templates; // when it was loaded
        bool name_ok;                      // the job index form is filled in as it should be
        bool index_error;                  // an index string is faulty
        bool filling;                      // what changes now is not the operator's doing
    } m;
};

namespace ktl::job_window {

enum index_string { IMAGE_PATH, TEXT_PATH, TEXT_FILE, TEXT_ENTRY };

// Bits of global_prop.tvk_mode.
enum : int { MODE_EXPORT = 0x80, MODE_VAR_LIST = 0x4000 };

inline bool is_gone(TvkJob *job) {
    return job->parent.m.destroyed;
}

// job_window.cpp

void update_buttons(TvkJob *job);
void set_title(TvkJob *job);
// Asks when there are edits; true when they may go.
bool may_discard(TvkJob *job);
// Shows the error; always false.
bool fail(TvkJob *job, cstr text);
std::string text_of(GtkWidget *entry);
void set_text(GtkWidget *entry, cstr text);

// job_pages.cpp: how the pages look

void add_pages(TvkJob *job);
void store_page_order(TvkJob *job);
// Who may create jobs but not edit them can give a job that exists another name, and no more.
void apply_page_rights(TvkJob *job);
void show_scanner(TvkJob *job, cstr scanner_id);
void store_scanner_id(TvkJob *job);
// Sends a signal to the fields of the properties page, which work on `properties`. True when all went well.
bool tell_properties(TvkJob *job, cstr signal, ktl_cfg_t &properties);

// job_sync.cpp: what they hold

// Adds the row of an index string, with its "Edit".
void add_index_string(TvkJob *job, GtkWidget *box, index_string which);
// The first faulty index string of all pages goes to the status line, and bars the buttons.
void check_index_strings(TvkJob *job);

job_definition_t definition_shown(TvkJob *job);
// Those parts that no page reads by itself.
void show_definition(TvkJob *job, const job_definition_t &definition);
// Builds a form anew from the working folder, with these values.
void build_job_form(TvkJob *job, ktl_cfg_t &values);
void build_page_form(TvkJob *job, ktl_cfg_t &values);

// These give false after a message.
// Writes the variables and functions that were edited, and makes the forms follow.
[[nodiscard]] bool write_lists(TvkJob *job);
[[nodiscard]] bool build_name_script(TvkJob *job);

void run_index_test(TvkJob *job);
void switch_page(TvkJob *job, int page);

// job_load.cpp

void load_templ(TvkJob *job, cstr templ_id);
void browse_jobs(TvkJob *job);
void change_template(TvkJob *job);

// job_save.cpp: the buttons that write

// All pages and forms, into the working folder. False after a message.
[[nodiscard]] bool write_definition(TvkJob *job);
// Saves the loaded job where that is needed, and ends the run with a JOB_EXIT_ code.
void finish(TvkJob *job, int response);
void create(TvkJob *job);
void save_as_templ(TvkJob *job);

// job_exchange.cpp

void export_loaded_job(TvkJob *job);
void import_chosen_job(TvkJob *job);

} // namespace ktl::job_window
