// What the files of the capture pad share.
#pragma once

#include "gui/pad/capture_pad.h"
#include "gui/signals/command.h"

namespace ktl::pad {

// ktl::add_command with the pad's status line. tvk_capture_pad_add_command also keeps commands apart.
void add_command(TvkCapturePad *pad, cstr signal, script_signal_func_t func);
void add_scan_commands(TvkCapturePad *pad);
void add_program_commands(TvkCapturePad *pad);
void set_rescan(TvkCapturePad *pad, bool on);

// The grid that the scanner's settings and the session ask for; during a scan it waits for the next call.
void capture_pad_viewer_update(TvkCapturePad *pad);
void set_focus(TvkCapturePad *pad, GtkWidget *view);
void show_page(GtkWidget *view, const pad_list_entry_t &page);
// The first pages, which are the next to be saved, each with its name.
void show_first_pages(TvkCapturePad *pad);

// The pad keeps what it has, and the operator is told, when the file cannot be read.
bool tvk_capture_pad_read_session(TvkCapturePad *pad);

// The files of the scans stay, even after a kill, as long as a page is not saved.
void keep_scans(TvkCapturePad *pad, bool on);
bool has_unsaved_pages(const TvkCapturePad *pad);
// True when all pages are saved, or the operator does without them.
bool may_drop_pages(TvkCapturePad *pad);
// A box that waits, unless the pad is gone.
void show_message(TvkCapturePad *pad, const char *icon, cstr text);
std::string no_folder_text(cstr folder);
// Asks before a destination that is missing is made. False when pages cannot go there.
bool has_destination(TvkCapturePad *pad);
// What earlier pads have left when the program ended: moved to the pictures, or deleted.
void offer_left_scans(TvkCapturePad *pad);

} // namespace ktl::pad
