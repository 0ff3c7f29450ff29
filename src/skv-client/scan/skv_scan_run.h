// What the files that make up the scan engine's thread share.
//
// A run is a row of steps. A step that fails, a callback that says so and a hard stop throw skv_scan_end,
// which unwinds to the clean-up; whatever there was to report is reported by then.
#pragma once

#include "skv-client/scan/skv_scan.h"

#include <chrono>
#include <functional>

struct skv_scan_end {};

// The whole run, from the join of the one before to the stop callback.
void skv_scan_run(tvk_skv_scan_t &scan, int image_nr);
// The counters and cursors that each run begins with.
void skv_scan_reset_counters(tvk_skv_scan_t &scan);

// Calls a slot with the status or error code that belongs to it. An empty slot gives 0.
int skv_scan_call(tvk_skv_scan_t &scan, int id, int code = 0);
// The same for a callback that ends the run with a result other than 0.
void skv_scan_ask(tvk_skv_scan_t &scan, int id, int code = 0);

// Reports a failure and ends the run. A warning is none: it is kept until the sheet is there.
void skv_scan_step(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step);
// The same, but a failure is left to the caller.
int skv_scan_try(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step);
void skv_scan_warn(tvk_skv_scan_t &scan, int code, const std::string &details);
// For a step whose failure is an answer: gives its code and reports nothing.
int skv_scan_probe(tvk_skv_scan_t &scan, const char *name, const std::function<int()> &step);
// For a step that fails without the scanner, or cannot do without what it was asked for: keeps the scanner's
// last answer from making it a warning.
int skv_scan_own_error(tvk_skv_scan_t &scan, int code);

// Sleeps. A hard stop ends it at once, and the run.
void skv_scan_pause(tvk_skv_scan_t &scan, std::chrono::milliseconds time);

int skv_scan_check_image(tvk_skv_scan_t &scan); // 33: there is no image
// Fetches everything that the mode asks for of one image.
void skv_scan_fetch(tvk_skv_scan_t &scan);
// The path for the current image's file of a kind; a file that lies there is deleted.
std::string skv_scan_new_file(const tvk_skv_scan_t &scan, const char *extension, unsigned dir_flag);
int skv_scan_write_info(tvk_skv_scan_t &scan);
