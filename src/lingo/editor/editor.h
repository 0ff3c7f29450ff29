// The translation editor's window, at the level of `lingo_global.admin_level`.
#pragma once

#include "base/formats/lingo_source.h"
#include "gui/toolkit/widget.h"
#include "lingo/settings.h"

#include <filesystem>

namespace ktl {

class lingo_window {
public:
    // Shows the window. Its settings are in the working folder, and are written when this goes.
    lingo_window();
    ~lingo_window();

    // False when the file cannot be read; there is no source then.
    bool load(const std::string &file);
    // Null once the translator has closed it.
    GtkWidget *widget() const { return window_.get(); }

private:
    using command = void (lingo_window::*)();

    // editor.cpp
    GtkWidget *menu_bar();
    GtkWidget *toolbar();
    GtkWidget *pages();
    void on(GtkWidget *source, const char *signal, command what);
    void show_screen_shot(const std::string &group);
    void show_file();
    void show_export_path();
    void show_only_untranslated(bool on);
    void set_status(cstr text);

    // editor_commands.cpp
    void open();
    void save();
    void save_as();
    void save_selected_languages();
    void export_catalogues();
    void import_catalogue();
    void settings();
    void help();
    void exit();
    // Takes the edits back into the source. False, and says so, when there is none.
    bool begin_command();
    bool may_discard();
    void write(const std::string &file);
    std::filesystem::file_time_type file_time() const;
    void tell(cstr text);
    void tell(cstr status, cstr text);

    lingo_ini_t ini_{"lingo.lingo-ini"};
    std::string file_;
    std::unique_ptr<lingo_source_t> source_;
    lingo_source_t stored_; // as the file was when it was read or written last, at this time
    std::filesystem::file_time_type stored_at_;
    bool changed_ = false;

    ref<GtkAccelGroup> accelerators_ = ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
    weak<> window_, table_; // there is a table as long as there is a source
    GtkWidget *edit_box_, *screen_shot_, *status_, *untranslated_item_, *untranslated_button_;
    GtkWidget *create_date_, *modify_date_, *file_label_, *export_path_;
};

} // namespace ktl

// Starts GTK and runs the editor until its window is closed. 0; 1 when the file cannot be read.
int lingo_run_editor(const std::optional<std::string> &file);
