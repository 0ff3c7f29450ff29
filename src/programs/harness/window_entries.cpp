#include "entries.h"

#include "base/core/format.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/job-pages/functions/small_editors.h"
#include "gui/job-pages/output/meta_data.h"
#include "gui/job-pages/output/tvk_image_files.h"
#include "gui/job-pages/output/tvk_trace_log.h"
#include "gui/signals/tvk_var_box.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/users/user_management.h"
#include "img-name/index/index_script.h"
#include "job/job_strings.h"
#include "job/meta_data_pdf.h"

namespace ktl::harness {

namespace {

TvkDialog *dialog_around(GtkWidget *page, cstr title) {
    TvkDialog *dialog = TVK_DIALOG(tvk_dialog_new());
    tvk_dialog_set_title(dialog, title);
    gtk_window_set_resizable(GTK_WINDOW(dialog), TRUE);
    pack(tvk_dialog_get_user_area(dialog), {grow(page)});
    return dialog;
}

int run_window(GtkWidget *content, cstr title) {
    const ref window(gtk_window_new(GTK_WINDOW_TOPLEVEL));
    gtk_window_set_title(GTK_WINDOW(window.get()), title.c_str());
    gtk_window_set_default_size(GTK_WINDOW(window.get()), 800, 600);
    gtk_container_add(GTK_CONTAINER(window.get()), padded(content, 12, 12));
    modal_loop().run(window.get(), nullptr, 0);
    gtk_widget_destroy(window.get());
    return 0;
}

constexpr const char *meta_folder = "/tmp/test-meta-data-pdf", *meta_entries = "meta-data-pdf-entrys";

bool build_meta_data_script() {
    index_list_t functions;
    return tvk_meta_data_pdf_get_function(functions, meta_folder, meta_entries, "unknown") == 0
           && tvk_index_list_write_file(functions, gen_path({meta_folder, "meta-data-pdf--list"}),
                                        "FunctionList")
                  == 0
           && index_build_name_script(functions, meta_folder, "num-script") == 0;
}

} // namespace

int run_dialog(gpointer dialog) {
    tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog), nullptr, true);
    return 0;
}

int rights_dialog(argv_t) {
    tvk_modes_dialog_run(nullptr, "./test-modes-list");
    return 0;
}

int user_dialog(argv_t) {
    KTL_ENV->file_src_user_list = "./test-src-user-list";
    KTL_ENV->file_dst_user_list = "./test-dst-user-list";
    KTL_ENV->file_src_modes_list = "./test-src-modes-list";
    KTL_ENV->file_dst_modes_list = "./test-dst-modes-list";
    tvk_user_list_dialog_run(nullptr);
    return 0;
}

int meta_data_dialog(argv_t args) {
    auto *editor = TVK_META_DATA_PDF(tvk_meta_data_pdf_new());
    TvkDialog *dialog = dialog_around(GTK_WIDGET(editor), args[0]);
    const std::string file = gen_path({meta_folder, meta_entries});
    auto add_button = [dialog](const char *label, const char *name, std::function<bool()> act) {
        tvk_dialog_add_button(dialog, nullptr, label, nullptr, [=] {
            std::puts(name);
            if (cre_dir(nullptr, meta_folder) != 0 || !act())
                std::printf("%s: ERROR\n", name);
        });
    };
    add_button("Save", "save_cb", [&] { return tvk_meta_data_pdf_save(editor, file) == 0; });
    add_button("Read", "read_cb", [&] { return tvk_meta_data_pdf_read(editor, file, "unknown") == 0; });
    add_button("Function", "function_cb", build_meta_data_script);
    return run_dialog(dialog);
}

int notebook_window(argv_t args) {
    GtkWidget *notebook = gtk_widget_new(GTK_TYPE_NOTEBOOK, "scrollable", TRUE, nullptr);
    for (const std::string page : {"Page 1", "Page 2"}) {
        GtkWidget *entry = gtk_entry_new();
        gtk_entry_set_text(GTK_ENTRY(entry), (page + " Entry 1").c_str());
        gtk_notebook_append_page(GTK_NOTEBOOK(notebook), padded(column({entry}), 12, 12),
                                 gtk_label_new(page.c_str()));
        connect(notebook, "switch-page", entry, [notebook, entry, page] {
            if (!gtk_widget_get_mapped(notebook)) // its first page
                return;
            gtk_widget_set_sensitive(entry, TRUE);
            gtk_entry_set_text(GTK_ENTRY(entry), ("Switch " + page + " Entry 1").c_str());
        });
    }
    return run_window(notebook, args[0]);
}

int print_screen_size(argv_t) {
    std::printf("diplay width  (pixel) %d\n", gdk_screen_width());
    std::printf("diplay height (pixel) %d\n", gdk_screen_height());
    std::printf("diplay width  (mm)    %d\n", gdk_screen_width_mm());
    std::printf("diplay height (mm)    %d\n", gdk_screen_height_mm());
    return 0;
}

int font_dialog(argv_t) {
    const ref dialog(gtk_font_selection_dialog_new("Select Text Font"));
    if (run_gtk_dialog(dialog.get(), nullptr) == GTK_RESPONSE_OK) {
        const std::unique_ptr<char, decltype(&g_free)> name(
            gtk_font_selection_dialog_get_font_name(GTK_FONT_SELECTION_DIALOG(dialog.get())), g_free);
        std::printf("fontname string  >%s<\n", name ? name.get() : "");
    }
    gtk_widget_destroy(dialog.get());
    return 0;
}

int wise_window(argv_t args) {
    return run_window(tvk_wise_edit_new(), args[0]);
}

int trace_log_dialog(argv_t args) {
    constexpr const char *file = "./index-strings", *tmp_file = "./index-strings.tmp";
    auto *page = TVK_TRACE_LOG(tvk_trace_log_new());
    const ref dialog(dialog_around(GTK_WIDGET(page), args[0]));
    const auto strings = ktl_cfg_new(file, 0);
    tvk_trace_log_set(page, tvk_trace_log_read_index_strings(*strings));
    tvk_dialog_run_with_toplevel(dialog.get(), nullptr, false);
    if (dialog->m.destroyed)
        return 0;
    index_list_t functions;
    tvk_trace_log_get_function_list(tvk_trace_log_get(page), functions);
    gtk_widget_destroy(GTK_WIDGET(dialog.get()));
    if (strings->error || tvk_index_list_write_file(functions, tmp_file, "IndexStrings.Default") != 0)
        return 1;
    ktl_cfg_replace(&ktl_cfg_new(tmp_file, 0)->item, &strings->item);
    return ktl_cfg_write(strings.get()) != 0;
}

int image_files_dialog(argv_t args) {
    return run_dialog(dialog_around(tvk_image_files_new(), args[0]));
}

int choose_images(argv_t args) {
    for (const std::string &file : file_sel_multiple_unix(
             nullptr, args[0], nullptr, "*.jpg:*.jpeg:*.tif:*.tiff:*.bmp:*.pbm:*.pgm:*.ppm:*.png"))
        std::printf("file >%s<\n", file.c_str());
    return 0;
}

int var_box_window(argv_t args) {
    std::printf("%s:%d\n", __func__, __LINE__);
    GtkWidget *box = cstr(args[0]) == "var-hbox" ? tvk_var_hbox_new() : tvk_var_vbox_new();
    for (const char *label : {"Test 1", "Test 2"})
        tvk_var_box_pack_start(box, gtk_button_new_with_label(label), false, false, 0);
    return run_window(box, args[0]);
}

} // namespace ktl::harness
