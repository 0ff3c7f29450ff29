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
#define TVK_IS_IMG_MNG(widget) G_TYPE_CHECK_INSTANCE_TYPE(widget, tvk_img_mng_get_type())

// With x by y views.
GtkWidget *tvk_img_mng_new(int x, int y);
// Told when pages came, went or moved, and when their content or what is typed for them changed.
void tvk_img_mng_on_change(GtkWidget *widget, std::function<void()> changed);
// Also for its views. 1.
int tvk_img_mng_set_status_func(GtkWidget *widget, status_func_t func);
// Takes over the environment's display direction and the side of the scroll bar. 0.
int tvk_img_mng_refresh_viewer(GtkWidget *widget);
// Asks the operator for the number of views. 1 when it was changed.
int tvk_img_mng_change_windows(GtkWidget *widget);

// The scan transaction; typ, action and modes are those of img-list/img_store.h. A worker passes `thread` 1,
// and waits. Note that the results differ.
//
// 1 begun, 0 refused. Only a worker waits for an open transaction to end.
[[nodiscard]] int tvk_img_mng_begin(GtkWidget *widget, int format, int thread);
// 0 when the next page is ready for its data. Its place follows from the mode, and it is shown at the commit.
[[nodiscard]] int tvk_img_mng_new_image(GtkWidget *widget, int format, int disp, int pos, int thread);
// 0 when it is stored. While the GTK thread has a large file copied, the main loop goes on, without input.
[[nodiscard]] int tvk_img_mng_put_data(GtkWidget *widget, cstr file, int format, int split_count,
                                       int split_page, int side, std::uint32_t scan_time, int typ, int action,
                                       int thread, int changed);
// 1 when the pages are in the job; 0 when nothing is open, or it failed and was rolled back.
[[nodiscard]] int tvk_img_mng_commit(GtkWidget *widget, int thread);
// Always 1.
int tvk_img_mng_abort(GtkWidget *widget, int thread);

// For any thread.
int tvk_img_mng_trans_aktiv(GtkWidget *widget);
int tvk_img_mng_img_busy(GtkWidget *widget);         // data is being stored
int tvk_img_mng_set_lock(GtkWidget *widget, int on); // for the length of a scan; 1
int tvk_img_mng_get_images(GtkWidget *widget);       // of the job that was open last
// 1 when the job is full, or would be with so many pages more.
int tvk_img_mng_max_images(GtkWidget *widget, int more = 0);

// 1 when the mode is set. Replacing and rescanning need a current page.
int tvk_img_mng_set_mode(GtkWidget *widget, int mode);
int tvk_img_mng_get_mode(GtkWidget *widget);
// Switched off, both go back to appending.
int tvk_img_mng_insert(GtkWidget *widget, int on);
int tvk_img_mng_replace(GtkWidget *widget, int on);

// 1 when done. The deleted page can be put back until the next one is deleted or the job is closed: at place
// `pos`, for 0 where it was among the others, or in insert mode before the current page.
int tvk_img_mng_del(GtkWidget *widget, int ask);
int tvk_img_mng_insert_deleted(GtkWidget *widget, int pos);
// 0, or 1 when refused.
int tvk_img_mng_delete_all_messages(GtkWidget *widget);

// Waits, while the main loop goes on, until the pages that are being imported, copied, turned or cut are in
// the job, which would lose them if it were closed now. "signal-stop" and the program's end cut this short.
void tvk_img_mng_finish_work(GtkWidget *widget);

// Each makes a page the current one: 1, or 0 when refused or there is no page in that direction. Steps 0 are
// one screen of views; `pos` counts from 0; all stop at the ends.
int tvk_img_mng_move_forward(GtkWidget *widget, int steps);
int tvk_img_mng_move_back(GtkWidget *widget, int steps);
int tvk_img_mng_move_pos1(GtkWidget *widget);
int tvk_img_mng_move_end(GtkWidget *widget);
int tvk_img_mng_move_goto(GtkWidget *widget, int pos);
// 1 when there is such a page. The next is that after the last one found; at the end the result is 0 once,
// then the search starts over.
int tvk_img_mng_move_to_first_image(GtkWidget *widget);
int tvk_img_mng_move_to_next_image(GtkWidget *widget);
int tvk_img_mng_move_to_first_marked_image(GtkWidget *widget);
int tvk_img_mng_move_to_next_marked_image(GtkWidget *widget);
int tvk_img_mng_move_to_first_place_holder(GtkWidget *widget);
int tvk_img_mng_move_to_next_place_holder(GtkWidget *widget);
int tvk_img_mng_move_to_first_message(GtkWidget *widget);
int tvk_img_mng_move_to_next_message(GtkWidget *widget);

// Of the current page; 0 or nothing when there is none, or it has no such thing.
int tvk_img_mng_get_current_place(GtkWidget *widget); // from 1
int tvk_img_mng_get_current_image_format(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_current_image_file_name(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_current_special_file_name(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_current_display_name(GtkWidget *widget);
std::optional<std::string> tvk_img_mng_get_image_settings(GtkWidget *widget);
// It exists; nothing without a job.
std::optional<std::string> tvk_img_mng_get_tmp_dir(GtkWidget *widget);

// The name that the next page inherits: that of the page which it replaces, and with copying on that of the
// current page when inserting, else of the last.
std::optional<std::string> tvk_img_mng_get_next_user_name(GtkWidget *widget);
int tvk_img_mng_set_user_name_copy(GtkWidget *widget, int on); // 1

// The areas drawn on the current page, as gui/view/view.h gives and takes them.
int tvk_img_mng_tools_present(GtkWidget *widget);
std::vector<std::string> tvk_img_mng_get_parlist(GtkWidget *widget, unsigned flags);
std::optional<std::string> tvk_img_mng_get_save_str(GtkWidget *widget);
int tvk_img_mng_set_save_str(GtkWidget *widget, cstr text, int destroy);
