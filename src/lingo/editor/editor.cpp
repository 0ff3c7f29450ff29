/*
 * Builds the main window with its menu, toolbar and pages, fills it from a source file and runs
 * the GTK loop. Widgets call commands of lingo_window through on(), which clears the status line
 * first. load() replaces the source together with the table that edits it; the table points into
 * the source, so it must go first and handlers have to cope with there being none. The state of
 * the filter for untranslated items lives in the menu's item, and the toolbar's button is kept
 * equal to it.
 */
#include "lingo/editor/editor.h"

#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/path.h"
#include "common/ktl_home.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "lingo/editor/tvk_tab_edit.h"

#include <gdk/gdkkeysyms.h>

namespace ktl {

namespace {

// One row serves both a menu item and a toolbar button. menu_bar() combines the key with ALT,
// which the tooltip spells out, so the two have to be changed together.
constexpr struct {
    tab_edit_move move;
    const char *stock;
    guint key;
    lingo_text label, tooltip;
} moves[] = {
    {tab_edit_move::first, GTK_STOCK_GOTO_TOP, GDK_Home, lingo_text("neu", "First"),
     lingo_text("toolbar", "First (ALT+Home)")},
    {tab_edit_move::previous, GTK_STOCK_GO_UP, GDK_Up, lingo_text("neu", "Previous"),
     lingo_text("toolbar", "Previous (ALT+Up)")},
    {tab_edit_move::next, GTK_STOCK_GO_DOWN, GDK_Down, lingo_text("neu", "Next"),
     lingo_text("toolbar", "Next (ALT+Down)")},
    {tab_edit_move::last, GTK_STOCK_GOTO_BOTTOM, GDK_End, lingo_text("neu", "Last"),
     lingo_text("toolbar", "Last (ALT+End)")},
};

// Keeps a reference to the weak pointer and not the table of the moment, so the handler acts on
// the table that load() made last and does nothing while there is none. The pointer passed in must
// therefore outlive the widget's signals.
void moves_cursor(GtkWidget *source, const char *signal, const weak<> &table, tab_edit_move move) {
    connect(source, signal, source, [&table, move] {
        if (table)
            tvk_tab_edit_move(table.get(), move);
    });
}

void set_label(GtkWidget *label, cstr text) {
    // GTK labels take UTF-8 only, while file names may hold other bytes.
    gtk_label_set_text(GTK_LABEL(label), valid_utf8(text.view()).c_str());
}

} // namespace

lingo_window::lingo_window() : window_(gtk_window_new(GTK_WINDOW_TOPLEVEL)) {
    lingo_global.doc_dir = gen_path({ktl_get_exe_path(), "share/ktl/doc"});
    // Without admin rights the position numbers are on at the start, whatever was set before; the
    // toolbar's button can still switch them off.
    if (lingo_global.admin_level == 0)
        lingo_global.show_posnr = true;
    GtkWindow *window = GTK_WINDOW(widget());
    gtk_window_set_title(window, "Trelvik language editor version 1.4");
    gtk_window_set_position(window, GTK_WIN_POS_CENTER);
    gtk_window_set_default_size(window, 1280, 680);
    gtk_window_add_accel_group(window, accelerators_.get());
    // GDK_HINT_MIN_SIZE makes GTK look at the two minimum fields only. It copies them, so a local
    // variable will do; the cast is needed because the parameter is not const.
    const GdkGeometry least = {.min_width = 800, .min_height = 600};
    gtk_window_set_geometry_hints(window, nullptr, const_cast<GdkGeometry *>(&least), GDK_HINT_MIN_SIZE);

    // These labels must exist before the rows below put them into the window. Cutting in the
    // middle keeps the start of a path and its file name visible, and a long path does not widen
    // the window.
    for (GtkWidget **value : {&create_date_, &modify_date_, &file_label_, &export_path_, &status_}) {
        *value = label("");
        gtk_label_set_ellipsize(GTK_LABEL(*value), PANGO_ELLIPSIZE_MIDDLE);
    }
    gtk_misc_set_padding(GTK_MISC(status_), 8, 2);
    GtkWidget *about_file =
        row({grow(form({{lingo_get_string("common", "File:"), file_label_},
                        {lingo_get_string("common", "Export path:"), export_path_}})),
             grow(form({{lingo_get_string("common", "Create date:"), create_date_},
                        {lingo_get_string("common", "Modification date:"), modify_date_}}))},
            12);
    gtk_container_add(GTK_CONTAINER(window),
                      column({menu_bar(), toolbar(), padded(about_file, 12, 2), grow(pages()), status_}, 2));
    // True keeps GTK from destroying the window by itself, so that closing it goes through exit()
    // like the menu and the toolbar.
    connect(window, "delete-event", window, [this](GdkEvent *) {
        LogPrint(1, "exit (delete_event)\n");
        exit();
        return true;
    });
    gtk_widget_show_all(widget());
}

lingo_window::~lingo_window() {
    // After the main loop the window may be gone already; after a failed load in
    // lingo_run_editor() it is still there.
    if (window_)
        gtk_widget_destroy(widget());
    std::ignore = ini_.file.write(); // it has said so; no text is lost with the settings
}

// The status is cleared before the command runs, so that a message which the command sets stays
// visible.
void lingo_window::on(GtkWidget *source, const char *signal, command what) {
    connect(source, signal, widget(), [this, what] {
        set_status("");
        (this->*what)();
    });
}

GtkWidget *lingo_window::menu_bar() {
    GtkWidget *bar = gtk_menu_bar_new(), *menu = nullptr;
    // Sets `menu`, to which separator() and add() append. The order of the calls below is
    // therefore the order of the menus and their items.
    auto begin = [&](const char *title) {
        GtkWidget *item = gtk_menu_item_new_with_mnemonic(title);
        gtk_menu_item_set_submenu(GTK_MENU_ITEM(item), menu = gtk_menu_new());
        gtk_container_add(GTK_CONTAINER(bar), item);
    };
    auto separator = [&] { gtk_container_add(GTK_CONTAINER(menu), gtk_separator_menu_item_new()); };
    // A key of 0 gives no accelerator, and a key without a modifier is used with ALT. Without a
    // command the item is only made, and the caller connects it.
    auto add = [&](const char *text, const char *stock, command what, guint key = 0,
                   GdkModifierType with = GDK_MOD1_MASK) {
        GtkWidget *item = gtk_image_menu_item_new_with_label(text);
        gtk_image_menu_item_set_image(GTK_IMAGE_MENU_ITEM(item),
                                      gtk_image_new_from_stock(stock, GTK_ICON_SIZE_MENU));
        if (key)
            gtk_widget_add_accelerator(item, "activate", accelerators_.get(), key, with, GTK_ACCEL_VISIBLE);
        if (what)
            on(item, "activate", what);
        gtk_container_add(GTK_CONTAINER(menu), item);
        return item;
    };

    begin(lingo_get_string("menu", "_File"));
    add(lingo_get_string("toolbar", "Load"), GTK_STOCK_OPEN, &lingo_window::open, GDK_o, GDK_CONTROL_MASK);
    add(lingo_get_string("neu", "Save"), GTK_STOCK_SAVE, &lingo_window::save, GDK_s, GDK_CONTROL_MASK);
    add(lingo_get_string("neu", "Save as"), GTK_STOCK_SAVE_AS, &lingo_window::save_as, GDK_s);
    separator();
    add(lingo_get_string("neu", "Exit programm"), GTK_STOCK_QUIT, &lingo_window::exit, GDK_x);

    begin(lingo_get_string("menu", "Mo_ve"));
    // No command is passed, since moves_cursor() connects the item; going through on() would need
    // a method for each move.
    for (const auto &step : moves)
        moves_cursor(add(step.label.str(), step.stock, nullptr, step.key), "activate", table_, step.move);

    const bool admin = lingo_global.admin_level > 0;
    begin(admin ? lingo_get_string("menu", "_Export/Import") : lingo_get_string("menu", "_Export"));
    add(lingo_get_string("toolbar", "Export to language files (*.lingo)"), GTK_STOCK_CONVERT,
        &lingo_window::export_catalogues);
    if (admin) {
        separator();
        add(lingo_get_string("toolbar", "Import language file (*.lingo)"), GTK_STOCK_REVERT_TO_SAVED,
            &lingo_window::import_catalogue);
        separator();
        add(lingo_get_string("menu", "Save selected language file(*.lingo-src)"), GTK_STOCK_COPY,
            &lingo_window::save_selected_languages);
    }

    begin(lingo_get_string("menu", "Ex_tras"));
    untranslated_item_ =
        gtk_check_menu_item_new_with_label(lingo_get_string("toolbar", "Display not translated items"));
    // Runs for a click as well as for a change that comes from the toolbar's button.
    connect(untranslated_item_, "toggled", widget(), [this] {
        show_only_untranslated(gtk_check_menu_item_get_active(GTK_CHECK_MENU_ITEM(untranslated_item_)));
    });
    gtk_container_add(GTK_CONTAINER(menu), untranslated_item_);

    begin(lingo_get_string("menu", "Set_up"));
    add(lingo_get_string("toolbar", "Setting"), GTK_STOCK_PROPERTIES, &lingo_window::settings);
    return bar;
}

GtkWidget *lingo_window::toolbar() {
    GtkWidget *bar = row({}, 0);
    auto separator = [&] { pack(bar, {padded(gtk_vseparator_new(), 6, 4)}); };
    // Without a command the button is returned unconnected, which the moves and the two toggle
    // buttons need.
    auto add = [&](const char *stock, const char *tooltip, command what, bool toggles = false) {
        GtkWidget *button = stock_button(stock, tooltip, GTK_ICON_SIZE_LARGE_TOOLBAR, toggles);
        if (what)
            on(button, "clicked", what);
        pack(bar, {button});
        return button;
    };
    add(GTK_STOCK_OPEN, lingo_get_string("toolbar", "Load (Ctrl+O)"), &lingo_window::open);
    add(GTK_STOCK_SAVE, lingo_get_string("toolbar", "Save (Ctrl+S)"), &lingo_window::save);
    add(GTK_STOCK_SAVE_AS, lingo_get_string("toolbar", "Save as (ALT+S)"), &lingo_window::save_as);
    separator();
    for (const auto &step : moves)
        moves_cursor(add(step.stock, step.tooltip.str(), nullptr), "clicked", table_, step.move);
    separator();
    add(GTK_STOCK_CONVERT, lingo_get_string("toolbar", "Export to language files (*.lingo)"),
        &lingo_window::export_catalogues);
    if (lingo_global.admin_level > 0) {
        add(GTK_STOCK_REVERT_TO_SAVED,
            lingo_get_string("toolbar", "Import converted language file (*.lingo)"),
            &lingo_window::import_catalogue);
        add(GTK_STOCK_COPY, lingo_get_string("toolbar", "Save selected languages (*.lingo-src)"),
            &lingo_window::save_selected_languages);
    }
    auto *numbers = GTK_TOGGLE_BUTTON(
        add(GTK_STOCK_INDEX, lingo_get_string("toolbar", "Display position number"), nullptr, true));
    // Set before the handler is connected, so it only shows the value and does not write it.
    gtk_toggle_button_set_active(numbers, lingo_global.show_posnr);
    connect(numbers, "toggled", widget(),
            [numbers] { lingo_global.show_posnr = gtk_toggle_button_get_active(numbers); });
    separator();
    add(GTK_STOCK_PROPERTIES, lingo_get_string("toolbar", "Settings"), &lingo_window::settings);
    untranslated_button_ =
        add(GTK_STOCK_MISSING_IMAGE, lingo_get_string("toolbar", "Display only not translated items"),
            nullptr, true);
    // Only hands its state to the menu's item, whose handler does the work and sets this button in
    // turn. The circle ends there, because GTK emits no "toggled" when the state stays the same.
    connect(untranslated_button_, "toggled", widget(), [this] {
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(untranslated_item_),
                                       gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(untranslated_button_)));
    });
    separator();
    add(GTK_STOCK_INFO, lingo_get_string("toolbar", "Help"), &lingo_window::help);
    add(GTK_STOCK_QUIT, lingo_get_string("toolbar", "Exit"), &lingo_window::exit);
    return padded(bar, 6, 0);
}

GtkWidget *lingo_window::pages() {
    edit_box_ = column({});
    gtk_container_set_border_width(GTK_CONTAINER(edit_box_), 6);
    screen_shot_ = gtk_image_new();
    GtkWidget *pictures = gtk_scrolled_window_new(nullptr, nullptr), *notebook = gtk_notebook_new();
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(pictures), GTK_POLICY_AUTOMATIC, GTK_POLICY_AUTOMATIC);
    // An image cannot scroll by itself, so it needs the viewport that this call puts around it.
    gtk_scrolled_window_add_with_viewport(GTK_SCROLLED_WINDOW(pictures), screen_shot_);
    gtk_notebook_append_page(GTK_NOTEBOOK(notebook), edit_box_,
                             gtk_label_new(lingo_get_string("common", "Language Edit")));
    gtk_notebook_append_page(GTK_NOTEBOOK(notebook), pictures,
                             gtk_label_new(lingo_get_string("common", "Screen Shot")));
    // "map" comes whenever the page becomes visible, also on the way back from the screen shots,
    // so the list gets the focus again. Before a file is loaded there is no table.
    connect(edit_box_, "map", widget(), [this] {
        if (table_)
            tvk_tab_edit_list_focus(table_.get());
    });
    return padded(notebook, 6, 0);
}

bool lingo_window::load(const std::string &file) {
    if (table_)
        gtk_widget_destroy(table_.get()); // it points into the source
    gtk_image_clear(GTK_IMAGE(screen_shot_));
    file_ = file;
    lingo_global.source_dir = tvk_split_path(file).value_or("");
    // Noted before reading: if the file is written in between, it is newer than this time and not
    // hidden behind it.
    stored_at_ = file_time();
    source_ = lingo_read_file(file);
    changed_ = false;
    // Called before the test, so that after a failed read the labels are emptied and do not go on
    // showing the previous file.
    show_file();
    // The window stays usable without a source: the old table is destroyed and table_ is empty.
    if (!source_)
        return false;
    // The table works on *source_ itself, so source_ must not be replaced while the table exists.
    // Its first callback notes a change, the second shows the picture of a group.
    table_ = tvk_tab_edit_new(*source_, {accelerators_.get(), [this] { changed_ = true; },
                                         [this](const std::string &group) { show_screen_shot(group); }});
    stored_ = *source_; // now without the marks of earlier changes
    pack(edit_box_, {grow(table_.get())});
    // The filter outlasts a change of file; the new table has to be told of it.
    if (gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(untranslated_button_)))
        tvk_tab_edit_empty(table_.get(), true);
    tvk_tab_edit_list_focus(table_.get());
    return true;
}

void lingo_window::show_screen_shot(const std::string &group) {
    const std::string &folder = lingo_global.screenshot_dir;
    // For the group "menu" and the folder "/data" this is "/data/ScreenShots/menu.jpg"; without a
    // folder it is relative to the working directory. If the file cannot be loaded, GTK shows its
    // icon for a broken image.
    const std::string file = (folder.empty() ? "" : folder + '/') + "ScreenShots/" + group + ".jpg";
    std::printf("file >%s<\n", file.c_str());
    gtk_image_set_from_file(GTK_IMAGE(screen_shot_), file.c_str());
}

void lingo_window::show_file() {
    set_label(file_label_, source_ ? file_ : "");
    set_label(create_date_, source_ ? source_->create_date.value_or("Unknown") : "");
    // Blank means that no source is loaded, "Unknown" that the source carries no time.
    set_label(modify_date_, !source_         ? ""
                            : source_->mtime ? sprintf_date("%Y-%m-%d %H:%M:%S", source_->mtime)
                                             : "Unknown");
}

void lingo_window::show_export_path() {
    set_label(export_path_, ini_.dst_dir);
}

// The menu's item holds the state, the bar's button follows it.
void lingo_window::show_only_untranslated(bool on) {
    if (table_) {
        tvk_tab_edit_empty(table_.get(), on);
    } else if (on) {
        set_status(lingo_get_string("common", "Nothing to do"));
        // Clearing the item emits "toggled", which calls this method again with false and switches
        // the button off. Returning here keeps the outer call, where `on` is still true, from
        // switching the button on again below.
        return gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(untranslated_item_), FALSE);
    }
    // The button's handler passes the same state back to the item, which changes nothing and so
    // ends the exchange.
    gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(untranslated_button_), on);
}

void lingo_window::set_status(cstr text) {
    // The label goes with the window, so a status set after that has to be dropped.
    if (window_)
        set_label(status_, text);
}

} // namespace ktl

int lingo_run_editor(const std::optional<std::string> &file) {
    // GTK has to be initialised before the constructor below makes the first widget.
    ktl_gtk_init(nullptr, nullptr);
    ktl::lingo_window editor;
    // Without a file the editor starts empty. When a load fails, the destructor of `editor`
    // removes the window and writes the settings, and the main loop is never entered.
    if (file && !editor.load(*file)) {
        std::puts("Error in language file");
        return 1;
    }
    // Connected only now, so that the window destroyed after a failed load does not call
    // misc_destroy().
    ktl::connect(editor.widget(), "destroy", nullptr, [] { misc_destroy(); });
    ktl_gtk_main();
    return 0;
}
