/*
 * Builds a one-line widget from a combo box of folders and the buttons Browse and Default, and
 * keeps an item of the main configuration in step with the active folder. The vector history
 * mirrors the rows of the combo box index for index, and paths are read from there. Browse,
 * Default, loading and tvk_path_combo_show_path meet in activate, which adds the folder if need be
 * and selects its row; the "changed" signal then writes the setting. The history file is read at
 * the first "show" and merged with the rows at "destroy".
 */
#include "gui/templates/path_combo.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/cfg_keys.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/misc.h"

#include <algorithm>
#include <ctime>

namespace {

struct used_folder {
    std::string path;
    long time; // when it was added
};

} // namespace

struct TvkPathCombo {
    GtkHBox parent;
    struct {
        tvk_path_combo_setup_t setup;
        ktl::weak<GtkComboBox> combo;
        // Entry i belongs to row i of the combo box, so whatever adds or removes one must do the
        // same to the other at the same index.
        std::vector<used_folder> history; // its rows
        // Set by the first load; it stops a second one and lets store write.
        bool is_loaded;
    } m;
};

namespace {

constexpr std::size_t MAX_ENTRIES = 17;

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_path_combo_get_type(), TvkPathCombo)->m;
}

std::string history_file(const tvk_path_combo_setup_t &setup) {
    return gen_path({KTL_ENV->path_all_cfg, setup.file});
}

std::string configured_folder(const tvk_path_combo_setup_t &setup) {
    std::string folder = ktl_env_cfg_get_str(nullptr, setup.cfg_id, "");
    return folder.empty() ? ktl_env_get(nullptr, setup.env_id) : folder;
}

// The path is converted before the search because history holds converted paths. A folder already
// listed keeps its row and its time. Selecting another row emits "changed", which writes the
// setting.
void activate(GtkWidget *widget, cstr folder) {
    auto &m = state(widget);
    // The weak pointer is null once the combo box is gone, which can happen while the chooser of
    // browse is open.
    if (folder.empty() || !m.combo)
        return;
    tvk_path_combo_add_entry(widget, folder, std::time(nullptr));
    auto row = std::ranges::find(m.history, tvk_path_to_unix(folder), &used_folder::path);
    gtk_combo_box_set_active(m.combo.get(), row - m.history.begin());
}

// Missing values read as an empty path and time 0. While loading, tvk_path_combo_add_entry passes
// over the empty path; time 0 makes a folder one of the first to be dropped.
std::vector<used_folder> stored_history(const ktl_cfg_t &cfg) {
    std::vector<used_folder> history;
    for (const auto &item : cfg.item.items)
        if (item->typ == KTL_CFG_TYP_GROUP)
            history.push_back(
                {ktl_cfg_id_get_str(item.get(), "path", ""), ktl_cfg_id_get_int(item.get(), "time", 0)});
    return history;
}

void load(GtkWidget *widget) {
    auto &m = state(widget);
    // The flag is set before the work, so a later "show" leaves the rows as they are.
    if (std::exchange(m.is_loaded, true))
        return;
    if (std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(history_file(m.setup)))
        for (const used_folder &folder : stored_history(*cfg))
            tvk_path_combo_add_entry(widget, folder.path, folder.time);
    // Also one that the history lacks, or showing this would change where jobs go.
    activate(widget, configured_folder(m.setup));
    // With no folder configured, activate has done nothing. The first row is then taken and
    // becomes the setting through "changed".
    if (!tvk_path_combo_get_path(widget) && !m.history.empty())
        gtk_combo_box_set_active(m.combo.get(), 0);
}

void store(GtkWidget *widget) {
    const auto &m = state(widget);
    if (!m.is_loaded) // it would replace the history with nothing
        return;
    int error = ktl::update_shared_cfg([&m](int mode) {
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(history_file(m.setup), mode);
        std::vector<used_folder> history = m.history; // and what others have added meanwhile
        // This reads the items that are freed below, so it must come first. For a folder in both
        // lists the entry of this widget stays.
        for (const used_folder &folder : stored_history(*cfg))
            if (!std::ranges::count(history, folder.path, &used_folder::path))
                history.push_back(folder);
        // The oldest go first: 17 folders here and 3 others from the file make 20, so the three
        // with the smallest times are dropped.
        while (history.size() > MAX_ENTRIES)
            history.erase(std::ranges::min_element(history, {}, &used_folder::time));
        ktl_cfg_free_all_items(cfg.get());
        for (int row = 0; const used_folder &folder : history) {
            ktl_cfg_handle_t group = ktl_cfg_get_add_group(&cfg->item, ktl::format("path%02d", row++));
            ktl_cfg_id_set_str(group, "path", folder.path);
            ktl_cfg_id_set_int(group, "time", folder.time);
        }
        return cfg;
    });
    if (error)
        LogPrint(1, "tvk_path_combo: ERROR %d write history\n", error);
}

void browse(GtkWidget *widget) {
    // The chooser runs while the widget may be destroyed; this reference keeps the memory that
    // setup refers to until the end.
    ktl::ref keep(widget);
    const tvk_path_combo_setup_t &setup = state(widget).setup;
    std::optional<std::string> folder = dir_sel(
        widget, setup.browser_title, tvk_path_combo_get_path(widget).value_or(configured_folder(setup)));
    if (folder)
        LogPrint(1, "select_path_cb: >%s<\n", folder->c_str());
    else
        LogPrint(1, "select_path_cb: nil\n");
    // A cancelled choice comes here as well and ends at the latest in activate, which ignores an
    // empty folder.
    if (ktl::may_use_folder(widget, folder))
        activate(widget, folder);
}

GtkWidget *new_combo() {
    GtkWidget *combo = gtk_combo_box_text_new();
    gtk_widget_set_size_request(combo, dialog_get_entry_x_size(), -1);
    // Frees the list but not the renderers, which belong to the combo box.
    g_autoptr(GList) cells = gtk_cell_layout_get_cells(GTK_CELL_LAYOUT(combo));
    g_object_set(cells->data, "ellipsize", PANGO_ELLIPSIZE_START, nullptr); // paths differ at their ends
    return combo;
}

} // namespace

GType tvk_path_combo_get_type() {
    return ktl::widget_type<TvkPathCombo>(GTK_TYPE_HBOX, "TvkPathCombo");
}

GtkWidget *tvk_path_combo_new(tvk_path_combo_setup_t setup) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_path_combo_get_type(), nullptr));
    auto &m = state(widget);
    m.setup = std::move(setup);
    dialog_row_t row = tvk_box_add_widget(widget, new_combo(), m.setup.label);
    gtk_box_set_child_packing(GTK_BOX(widget), row.row, FALSE, FALSE, 0, GTK_PACK_START);
    gtk_widget_set_name(row.field, m.setup.file.c_str());
    m.combo = GTK_COMBO_BOX(row.field);
    tvk_box_add_button(row.row, lingo_get_string("job", "_Browse"), m.setup.tooltip,
                       [widget] { browse(widget); });
    tvk_box_add_button(row.row, lingo_get_string("job", "_Default"),
                       lingo_get_string("job", "Reset to default"),
                       [widget, &m] { activate(widget, ktl_env_get(nullptr, m.setup.def_id)); });

    // Appending rows leaves the active one alone, so reading the history writes nothing here. With
    // no active row the setting stays as it was.
    ktl::connect(row.field, "changed", widget, [widget, &m] {
        if (std::optional<std::string> folder = tvk_path_combo_get_path(widget))
            ktl_env_cfg_set_str(nullptr, m.setup.cfg_id, folder);
    });
    ktl::connect(widget, "show", widget, [widget] { load(widget); });
    // The work is done from history and setup, so it does not matter if the combo box is gone by
    // now.
    ktl::connect(widget, "destroy", widget, [widget] { store(widget); });
    return widget;
}

GtkWidget *create_capture_path_combo() {
    return tvk_path_combo_new({.label = lingo_get_string("job", "Capture directory top"),
                               .tooltip = lingo_get_string("job", "Select capture directory"),
                               .browser_title = lingo_get_string("job", "Select capture directory"),
                               .file = "capture-path-list",
                               .cfg_id = cfg_key::capture_path,
                               .env_id = "KTL_PATH_IMAGE",
                               .def_id = "DEFAULT_IMAGE_PATH"});
}

GtkWidget *create_finalize_path_combo() {
    return tvk_path_combo_new(
        {.label = lingo_get_string("job", "Finalize path"),
         .tooltip = lingo_get_string("job", "Select finalize path. (Variable: finalize_path)"),
         .browser_title = lingo_get_string("job", "Browse Finalize path"),
         .file = "image-path-list",
         .cfg_id = cfg_key::finalize_path,
         .env_id = "KTL_PATH_FINALIZED_IMAGES",
         .def_id = "DEFAULT_FINALIZED_IMAGES_PATH"});
}

void tvk_path_combo_add_entry(GtkWidget *widget, cstr path, long time) {
    auto &m = state(widget);
    std::string folder = tvk_path_to_unix(path);
    if (folder.empty() || std::ranges::count(m.history, folder, &used_folder::path))
        return;
    GtkComboBoxText *combo = GTK_COMBO_BOX_TEXT(m.combo.get());
    if (m.history.size() >= MAX_ENTRIES) {
        std::optional<std::string> active = tvk_path_combo_get_path(widget);
        // Since false sorts before true, the active folder is the last choice whatever its age:
        // with the active one at time 10 and others at 20 and 30, the one at 20 is removed.
        auto oldest = std::ranges::min_element(m.history, {}, [&active](const used_folder &each) {
            return std::pair(each.path == active, each.time);
        });
        // Taken before the erase, which invalidates the iterator.
        int row = oldest - m.history.begin();
        m.history.erase(oldest);
        gtk_combo_box_text_remove(combo, row);
    }
    m.history.push_back({folder, time});
    // The text is for display and can differ from a path that is not valid UTF-8, which is why the
    // path is never read back from the combo box.
    gtk_combo_box_text_append_text(combo, ktl::valid_utf8(folder).c_str());
}

std::optional<std::string> tvk_path_combo_get_path(GtkWidget *widget) {
    const auto &m = state(widget);
    int row = m.combo ? gtk_combo_box_get_active(m.combo.get()) : -1;
    return row < 0 ? std::nullopt : std::optional(m.history[row].path);
}

void tvk_path_combo_show_path(GtkWidget *widget, cstr path) {
    const tvk_path_combo_setup_t &setup = state(widget).setup;
    // Read first, because activate overwrites the setting through "changed": with /a configured
    // and /b shown, the item becomes /b for a moment and the last line puts /a back.
    std::string configured = configured_folder(setup);
    activate(widget, path.empty() ? cstr(configured) : path);
    ktl_env_cfg_set_str(nullptr, setup.cfg_id, configured);
}
