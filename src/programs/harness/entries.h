// The words of ktl-test that belong to no module. Each gets its word and those after it, and gives the exit
// status.
#pragma once

#include "base/process/argv.h"

#include <gtk/gtk.h>

namespace ktl::harness {

// Without a window
int copy_variables(argv_t args);
int merge_rights(argv_t args);
int signal_registry(argv_t args);
int tiff_to_jpeg(argv_t args);
int list_folder(argv_t args);
int trace_log_calc(argv_t args);
int check_file_list(argv_t args);
int encode_query(argv_t args);
int scan_on_this_machine(argv_t args);

// With a display; they return when their window is closed
int run_dialog(gpointer dialog); // any
int rights_dialog(argv_t args);
int user_dialog(argv_t args);
int meta_data_dialog(argv_t args);
int notebook_window(argv_t args);
int print_screen_size(argv_t args);
int font_dialog(argv_t args);
int wise_window(argv_t args);
int trace_log_dialog(argv_t args);
int image_files_dialog(argv_t args);
int choose_images(argv_t args);
int var_box_window(argv_t args);

} // namespace ktl::harness
