// The image manager: the pages of the open job in a grid of views, and the way into the job for new pages.
//
// It opens the job of script_module_get_job_capture_path on "signal-ktl-job-changed". The current page is
// that of the active view. While the manager is locked or a transaction is open it refuses to move, to change
// its mode and to edit, with "Image manager busy" in the status line. For the GTK thread, except where a call
// says otherwise.
#pragma once

#include "gui/signals/tvk_status.h"
#include "img-list/img_store.h"

#include <gtk/gtk.h>

GType tvk_img_mng_get_type();

// With x by y views.
GtkWidget *tvk_img_mng_new(int x, int y);
// Told when pages came, went or moved, and when their content or what is typed for them changed.
void tvk_img_mng_on_change(GtkWidget *widget, std::function<void()> changed);
// What the views without a page say: while there is none at all, and behind the last one.
void tvk_img_mng_set_hints(GtkWidget *widget, cstr first_page, cstr next_page);
// Also for its views.
void tvk_img_mng_set_status_func(GtkWidget *widget, status_func_t func);
// Takes over the environment's display direction and the side of the scroll bar.
void tvk_img_mng_refresh_viewer(GtkWidget *widget);
// Asks the operator for the number of views. True when it was changed.
bool tvk_img_mng_change_windows(GtkWidget *widget);

// The scan transaction. A scan thread may make these calls too, and waits.
//
// False when refused. Only a thread waits for an open transaction to end.
[[nodiscard]] bool tvk_img_mng_begin(GtkWidget *widget);
// The next page, for its data. Its place follows from the mode, and it is shown at the commit.
[[nodiscard]] bool tvk_img_mng_new_image(GtkWidget *widget, int format);
// While the GTK thread has a large file copied, the main loop goes on, without input.
[[nodiscard]] bool tvk_img_mng_put_data(GtkWidget *widget, img_data_t data);
// True when the pages are in the job; false when nothing is open, or it failed and was rolled back. Those
// `of_scan` stay together until the next abort: when replacing, the others follow the first.
[[nodiscard]] bool tvk_img_mng_commit(GtkWidget *widget, bool of_scan = false);
void tvk_img_mng_abort(GtkWidget *widget);

// For any thread.
bool tvk_img_mng_trans_aktiv(GtkWidget *widget);
bool tvk_img_mng_img_busy(GtkWidget *widget); // data is being stored
// For the length of a scan. With `may_type` the operator can go on typing for the pages that he sees; else it
// is for the page to come.
void tvk_img_mng_set_lock(GtkWidget *widget, bool on, bool may_type = false);
int tvk_img_mng_get_images(GtkWidget *widget); // of the job that was open last
// Whether the job is full, or would be with so many pages more.
bool tvk_img_mng_max_images(GtkWidget *widget, int more = 0);
// How many pages the next scan of so many images would take the place of.
int tvk_img_mng_replaced(GtkWidget *widget, int images);
// In replace mode, when the current page's sheet has more than so many pages: what the scan that has just
// started brings goes behind them. Whether it does.
bool tvk_img_mng_spare_larger_sheet(GtkWidget *widget, int images);

// False when the mode is not set. Replacing and rescanning need a current page.
bool tvk_img_mng_set_mode(GtkWidget *widget, int mode);
int tvk_img_mng_get_mode(GtkWidget *widget);
// Switched off, both go back to appending.
bool tvk_img_mng_insert(GtkWidget *widget, bool on);
bool tvk_img_mng_replace(GtkWidget *widget, bool on);

// False when refused or failed. The deleted page can be put back until the next one is deleted or the job is
// closed: at place `pos`, for 0 where it was among the others, or in insert mode before the current page.
bool tvk_img_mng_del(GtkWidget *widget, bool ask);
bool tvk_img_mng_insert_deleted(GtkWidget *widget, int pos);
bool tvk_img_mng_delete_all_messages(GtkWidget *widget);

// Waits, while the main loop goes on, until the pages that are being imported, copied, turned or cut are in
// the job, which would lose them if it were closed now. "signal-stop" and the program's end cut this short.
void tvk_img_mng_finish_work(GtkWidget *widget);

// Each makes a page the current one, unless refused or there is no page in that direction. Steps 0 are one
// screen of views; `pos` counts from 0; all stop at the ends.
bool tvk_img_mng_move_forward(GtkWidget *widget, int steps);
bool tvk_img_mng_move_back(GtkWidget *widget, int steps);
bool tvk_img_mng_move_pos1(GtkWidget *widget);
bool tvk_img_mng_move_end(GtkWidget *widget);
bool tvk_img_mng_move_goto(GtkWidget *widget, int pos);
bool tvk_img_mng_has_marked_image(GtkWidget *widget);
// Whether there is such a page. The next is that after the last one found; at the end there is none once,
// then the search starts over.
bool tvk_img_mng_move_to_first_image(GtkWidget *widget);
bool tvk_img_mng_move_to_next_image(GtkWidget *widget);
bool tvk_img_mng_move_to_first_marked_image(GtkWidget *widget);
bool tvk_img_mng_move_to_next_marked_image(GtkWidget *widget);
bool tvk_img_mng_move_to_first_place_holder(GtkWidget *widget);
bool tvk_img_mng_move_to_next_place_holder(GtkWidget *widget);
bool tvk_img_mng_move_to_first_message(GtkWidget *widget);
bool tvk_img_mng_move_to_next_message(GtkWidget *widget);

// Of the current page; 0 or nothing when there is none, or it has no such thing.
int tvk_img_mng_get_current_image_format(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_current_image_file_name(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_current_special_file_name(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_current_display_name(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_image_settings(GtkWidget *widget);
// It exists; nothing without a job.
std::optional<std::string> tvk_img_mng_get_tmp_dir(GtkWidget *widget);

// The name that the next page inherits when copying is on: that of the current page when inserting or
// replacing, else of the last. A page that takes the place of another has the name of that one anyway.
std::optional<std::string> tvk_img_mng_get_next_user_name(GtkWidget *widget);
void tvk_img_mng_set_user_name_copy(GtkWidget *widget, bool on);

// The areas drawn on the current page, as gui/view/view.h gives and takes them.
bool tvk_img_mng_tools_present(GtkWidget *widget);
std::vector<std::string> tvk_img_mng_get_parlist(GtkWidget *widget, unsigned flags);
std::optional<std::string> tvk_img_mng_get_save_str(GtkWidget *widget);
// With `destroy` it cannot be undone.
void tvk_img_mng_set_save_str(GtkWidget *widget, cstr text, bool destroy);
