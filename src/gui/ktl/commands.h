// The main window's commands by theme, and what their files share.
//
// A theme is one file with one add_ function, which the window's construction calls.
#pragma once

#include "gui/ktl/tvk_ktl.h"
#include "gui/signals/ktl_script_signal.h"

struct skv_par_t;

namespace ktl::main_window {

void add_view_commands(TvkKtl *ktl);
void add_scan_commands(TvkKtl *ktl);
void add_virtual_rescan_commands(TvkKtl *ktl);
void add_scanner_commands(TvkKtl *ktl);
void add_settings_commands(TvkKtl *ktl);
void add_scan_tool_commands(TvkKtl *ktl);
void add_page_commands(TvkKtl *ktl);
void add_pad_commands(TvkKtl *ktl);
void add_job_commands(TvkKtl *ktl);
void add_job_window_commands(TvkKtl *ktl);
void add_program_commands(TvkKtl *ktl);
void bind_keys(TvkKtl *ktl);
void add_editor_commands(TvkKtl *ktl); // once the table of keys is there

// A handler for as long as the window lives, behind the right that guards its signal. The window's record
// outlasts the call.
void add_command(TvkKtl *ktl, cstr signal, script_signal_func_t func);
// One that is refused, with the result 0, during a scan and beside a hotkey program that did not send it.
void add_guarded_command(TvkKtl *ktl, cstr signal, script_signal_func_t func);
// That guard, for the flags of a signal.
bool is_busy(TvkKtl *ktl, std::uint32_t flags);

// Boxes over the window that wait, and texts in its status line.
void show_error(TvkKtl *ktl, cstr text);
void show_info(TvkKtl *ktl, cstr text);
void show_notice(TvkKtl *ktl, cstr text);  // in the line and in a box
void show_hint(TvkKtl *ktl, cstr text);    // in the line only
void show_warning(TvkKtl *ktl, cstr text); // there too
void show_ready(TvkKtl *ktl);
// Tells of the jobs that have ended and, as long as they are in the queue, of those that have failed or
// cannot start: whoever asked for one may have been away.
void tell_of_queue(TvkKtl *ktl);

// Shows the bars, and those of their buttons, that fit the mode, the view and the program's switches.
void update_bars(TvkKtl *ktl);

// Takes the mode, with the state, the bars and the title that belong to it.
void enter_mode(TvkKtl *ktl, int mode);

// The handler itself; or, for a signal that changes the job, one that ends the hotkey program which sent it
// when the job is not the one that it asked for: what follows in it would go into the wrong book.
script_signal_func_t check_job_after(TvkKtl *ktl, cstr signal, script_signal_func_t func);
// Lives as long as a command is at work on the job, which may wait in a loop. The steps of
// after_job_commands, such as a logout, do not come in between: they run at once without such a command, or
// behind it.
class job_command {
public:
    explicit job_command(TvkKtl *ktl) : ktl_(ktl) { ktl->m.job_commands++; }
    ~job_command();
    job_command(const job_command &) = delete;

private:
    ref<TvkKtl> ktl_;
};
void after_job_commands(TvkKtl *ktl, std::function<void()> step);

// Runs `change` as the one change of the job. 1, without running it, while another one is under way.
int change_job(TvkKtl *ktl, const std::function<int()> &change);
// For a command of the operator: closes the job, unless he keeps hotkeys that are not saved yet. 0 when it is
// closed.
[[nodiscard]] int leave_job(TvkKtl *ktl);
// The form of a job that is closed, in place of a request that needs the job to be changed first. The job
// opens again unless the operator sends it on its way.
void change_closed_job(TvkKtl *ktl, const std::string &job_file, cstr page);
// tvk_ktl_scanner_setup, inside such a change.
int set_up_scanner(TvkKtl *ktl, bool connect);
// Takes over all settings that are not locked.
void apply_settings(TvkKtl *ktl, cstr settings);
// Merges the job's settings into `par`, which may be null, and takes the scan tool's areas.
void load_settings(TvkKtl *ktl, skv_par_t *par, cstr scanner_id);

// Reads the window's keys from a file and builds the row of their buttons. 0; 1 when it cannot be read.
int load_hotkeys(TvkKtl *ktl, cstr file);

struct scan_request {
    bool batch = false;
    bool physical = true;      // else the scanner delivers the sheet that it holds
    bool with_scantool = true; // with its areas, if it is open
    scan_cb_t::placeholder place_holder = scan_cb_t::placeholder::none;
    const char *store_mode = nullptr; // of the image manager, for this scan only
};
// Starts a scan into the job, behind the guard. False, and all is as it was, when it did not start.
bool start_scan(TvkKtl *ktl, const scan_request &request, std::uint32_t flags);
void set_rescan(TvkKtl *ktl, bool on);
// Sets the image manager's mode until end_scan_preparations; false when it refuses.
bool push_store_mode(TvkKtl *ktl, const char *mode);
// Undoes what was set up for one scan, when that is over or did not start.
void end_scan_preparations(TvkKtl *ktl);
void end_virtual_rescan(TvkKtl *ktl);

// The id of the simulated scanner on this machine, and of the one chosen.
inline constexpr const char *VIRTUAL_SCANNER_ID = "0000000001";
std::string current_scanner_id();
// Stores the choice, and sets the scanner up when a job is open.
void use_scanner(TvkKtl *ktl, const std::string &id, bool connect);

} // namespace ktl::main_window

// Opens a job for scanning. As tvk_ktl_open_job; but 0 for no name and for a job that is being finalized, and
// 1, silently, for a file that is not there.
int tvk_load_job_common(TvkKtl *ktl, cstr job_file);

// What the operator chose to follow a finalize or a deletion, two seconds later.
void ktl_finalize_delete_job_select_next(TvkKtl *ktl, std::uint32_t flags);

// Ends the program, behind the guard and a question unless ktl_exit_quick is set.
void ktl_exit_cb(TvkKtl *ktl, std::uint32_t flags);

// The file buttons of a settings bar, the scan tool's too: settings and areas from and to a template file.
void settings_load_cb(TvkKtl *ktl, GtkWidget *settings);
void settings_save_cb(TvkKtl *ktl, GtkWidget *settings);

// Asks for the place of a page, counted from 1; -1 for no answer.
int tvk_move_hotkey_get_pos(TvkKtl *ktl);
