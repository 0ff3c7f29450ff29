// Telling the operator something, and asking him. For the main thread only.
//
// A box opens over the window of `parent` and takes over `icon`, which may be null. A call that waits runs
// the main loop meanwhile, so anything may be destroyed when it returns; it does return, as if the box had
// been closed, when that window is destroyed or the program ends.
#pragma once

#include "base/core/cstr.h"
#include "common/ui_port.h"

#include <functional>
#include <gtk/gtk.h>
#include <vector>

// The icon for TVK_STATUS_ flags: error, warning, question, else information.
GtkWidget *tvk_status_get_icon(unsigned flags);

// These wait when there is a parent; without one the box stays open on its own.
void tvk_status_msg(GtkWidget *parent, GtkWidget *icon, cstr msg);
void tvk_status_msg2(GtkWidget *parent, GtkWidget *icon, cstr msg, bool save_log_file);
// TVK_ANSWER_YES or TVK_ANSWER_NO. Without a parent `flag` at once, or no for 0. The keyboard starts on the
// answer `preset`.
int tvk_status_yes_no(GtkWidget *parent, GtkWidget *icon, cstr msg, int flag = TVK_ANSWER_NO,
                      int preset = TVK_ANSWER_YES);

// The same with a function that is called once when the box goes, however it does. The result is the box
// while it is open, so null after waiting. An error's box offers to save the log.
GtkWidget *tvk_status_msg_box(GtkWidget *parent, unsigned flags, cstr msg, std::function<void()> closed = {});
void tvk_error_box(gpointer parent, cstr msg);
GtkWidget *tvk_status_yes_no_box(GtkWidget *parent, GtkWidget *icon, cstr msg,
                                 std::function<void(int answer)> closed);

// Always waits. The id of the answer pressed; -1 when the box was closed otherwise. The keyboard starts on
// the answer with the id `preset`, else on the first.
int tvk_status_ask(GtkWidget *parent, GtkWidget *icon, cstr msg, const std::vector<ktl::ui_answer> &answers,
                   int preset = -1);

// Always waits: 1 for yes, else 0. The keyboard starts on no. While one such question is open, another raises
// it and gives 0.
int tvk_yes_no(GtkWidget *parent, cstr msg);

// The one shared message, modal; does not wait. While it is open a further call only raises it.
GtkWidget *tvk_msg_box(GtkWidget *parent, cstr msg);
// Shows a popup, such as that one, and waits until it is closed. Its status then.
int tvk_popup_run(GtkWidget *popup, GtkWidget *parent);

// Tells which outside programs OCR output lacks, with OPTION_ bits for those that are there; PDFtk is needed
// only for documents of several pages. 1 after that, 0 when nothing is missing.
int check_tesseract_options(GtkWidget *parent, bool mpage, std::uint32_t options);
int check_tesseract(GtkWidget *parent, bool mpage); // with those of the environment

namespace ktl {

// Set where nobody sits at the screen. Hears of all that an operator would be told in a box or, with the
// flags of that text, in the program's status line, and of every window that waits for him: with
// TVK_STATUS_QUESTION where nothing goes on without an answer.
extern std::function<void(cstr text, unsigned flags)> on_message;

// That somebody else has changed this since it was shown, and that it was left so.
void tell_changed_meanwhile(gpointer parent, const std::vector<std::string> &theirs);

// A titled window with these widgets one below the other and an OK button.
GtkWidget *notice_new(cstr title, const std::vector<GtkWidget *> &lines);
void run_notice(GtkWidget *notice, GtkWidget *parent); // waits, and destroys it

} // namespace ktl
