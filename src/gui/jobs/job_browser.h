// The list of the workstation's jobs, in which one is chosen, finalized, deleted, found again or converted.
//
// A TvkDialog, filled when it is shown. Its run gives TVK_JOB_BROWSER_BUTTON_OPEN or _EDIT with a chosen job,
// or JOB_BROWSER_EXIT_CANCEL; finalizing and deleting go to the queue while it stays open.
#pragma once

#include <cstdint>
#include <gtk/gtk.h>
#include <optional>
#include <string>

enum : int { JOB_BROWSER_EXIT_CANCEL = 1 };

// What it offers.
enum : std::uint32_t {
    TVK_JOB_BROWSER_BUTTON_CANCEL = 0x1,
    TVK_JOB_BROWSER_BUTTON_OPEN = 0x2,
    TVK_JOB_BROWSER_BUTTON_EDIT = 0x4,
    TVK_JOB_BROWSER_BUTTON_FINALIZE = 0x8,
    TVK_JOB_BROWSER_BUTTON_FINALIZE_DELETE = 0x10,
    TVK_JOB_BROWSER_BUTTON_DELETE = 0x20,
    TVK_JOB_BROWSER_BUTTON_CONVERT_500 =
        0x80, // these two come with the job that needs them, whatever the policy
    TVK_JOB_BROWSER_BUTTON_SEARCH_CAPTURE = 0x100,
    TVK_JOB_BROWSER_CLICK_SELECT = 0x200, // a double click opens; and "Show all"
    TVK_JOB_BROWSER_CLICK_EDIT = 0x400,   // it edits instead
    TVK_JOB_BROWSER_MULTIPLE = 0x800,     // for clearing out: finalized jobs, several at once

    TVK_JOB_BROWSER_ALL_BUTTONS = 0x1bf
};

GType tvk_job_browser_get_type();
GtkWidget *tvk_job_browser_new();

void tvk_job_browser_set_policy(GtkWidget *widget, std::uint32_t policy); // adds these bits
void tvk_job_browser_clr_policy(GtkWidget *widget,
                                std::uint32_t policy); // the buttons follow when it is shown

// The page of the job window that goes with the choice.
void tvk_job_browser_set_page(GtkWidget *widget, int page);
int tvk_job_browser_get_page(GtkWidget *widget);
// Of the job that was acted on last.
std::optional<std::string> tvk_job_browser_get_job_file(GtkWidget *widget);
std::optional<std::string> tvk_job_browser_get_job_capture_path(GtkWidget *widget);

namespace ktl {

struct job_choice {
    int response;
    std::optional<std::string> job_file; // only with a job to open or edit
    int page;
};
// Runs a browser, modal over the window of `parent`, which may be null.
job_choice choose_job(GtkWidget *parent, std::uint32_t policy, int page);

} // namespace ktl
