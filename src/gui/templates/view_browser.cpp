/*
 * Shows a dialog with one row for each view folder, the user's own before the system's, and hands
 * back the name and path of the chosen one. The rows are read from disk at each "show", so a name
 * set beforehand can be preselected. The button, the menu and the list share choose, which copies
 * the selected row into view_name and view_path and ends the dialog with OK; the getters read
 * those two fields.
 */
#include "gui/templates/view_browser.h"

#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/templates/folder_browser.h"
#include "gui/toolkit/message_box.h"

struct TvkViewBrowser {
    TvkDialog parent;
    struct {
        ktl::list_view list;
        // The name serves both ways: before the run it says what to preselect, and choose replaces
        // it with the result.
        std::string view_name, view_path;
    } m;
};

namespace {

// COL_FOLDER is filled for each row and is what choose checks on disk; COL_VIEW_PATH stays empty
// for a folder whose job file could not be read.
enum { COL_VIEW_NAME, COL_SHORT_INFO, COL_VIEW_PATH, COL_FOLDER, COLUMNS };

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_view_browser_get_type(), TvkViewBrowser)->m;
}

// The installed view that a user's own one has come from and would else look like.
std::string as_installed(const std::string &info) {
    return lingo_get_string("view-browser", "As installed") + (info.empty() ? "" : ": " + info);
}

void add_views(ktl::list_view &list, const std::string &dir) {
    const std::string &own = KTL_ENV->path_view_custom;
    for (const std::string &name : ktl::folders_in(dir)) {
        // Passes over hidden folders and those of the CVS version control; the test is for a
        // prefix, so "CVS-old" is left out too.
        if (name.starts_with('.') || name.starts_with("CVS"))
            continue;
        const std::string path = gen_path({dir, name});
        if (std::shared_ptr<ktl_cfg_t> job = ktl::read_folder_file(path, "job")) {
            const std::string info = ktl_cfg_id_get_str(&job->item, "KTL.ShortInfo", "");
            // True for a system view when the user has a folder of the same name: with "a4" in
            // both places and the info "Grey", the system row reads "As installed: Grey".
            const bool has_own = dir != own && tvk_exists(gen_path({own, name}));
            list.append({{COL_VIEW_NAME, ktl_cfg_id_get_str(&job->item, "KTL.Name", "")},
                         {COL_SHORT_INFO, has_own ? as_installed(info) : info},
                         {COL_VIEW_PATH, path},
                         {COL_FOLDER, path}});
        } else {
            // Without COL_VIEW_PATH the choice of this row gives a name but no path.
            list.append({{COL_VIEW_NAME, name}, {COL_FOLDER, path}});
        }
    }
}

void fill(TvkViewBrowser *self) {
    auto &m = self->m;
    m.list.clear();
    add_views(m.list, KTL_ENV->path_view_custom);
    add_views(m.list, KTL_ENV->path_view_system);
    // The name to preselect may be a view's name or the full path of its folder. An empty one must
    // select nothing, since a view without KTL.Name has an empty name and would match.
    for (int column : {COL_VIEW_NAME, COL_FOLDER})
        if (auto row = m.list.find(column, m.view_name); row && !m.view_name.empty())
            m.list.select(*row);
}

void choose(TvkViewBrowser *self) {
    auto &m = self->m;
    std::optional<ktl::list_view::row> row = m.list.first_selected();
    // The folder may have been deleted since the list was filled. Its row then goes and the dialog
    // stays open for another choice; the name is read before the row is removed because the
    // message needs it.
    if (row && !tvk_exists(m.list.text(*row, COL_FOLDER))) {
        const std::string name = m.list.text(*row, COL_VIEW_NAME);
        m.list.remove(*row);
        tvk_status_msg_box(
            GTK_WIDGET(self), TVK_STATUS_WARNING,
            lingo_sym_get_str({{"VIEW", name}}, "view-browser", "The view \"%VIEW%\" is no longer there."));
        return;
    }
    m.view_name = row ? m.list.text(*row, COL_VIEW_NAME) : "";
    m.view_path = row ? m.list.text(*row, COL_VIEW_PATH) : "";
    tvk_dialog_quit(&self->parent, TVK_DIALOG_OK);
}

} // namespace

static void tvk_view_browser_init(TvkViewBrowser *self) {
    ktl::list_view &list = self->m.list;
    auto take_row = [self] { choose(self); };
    tvk_dialog_set_title(&self->parent, lingo_get_string("view-browser", "Select User View"));
    GtkWidget *select = ktl::set_up_folder_browser(&self->parent, list, COLUMNS, take_row);
    ktl::add_browser_cancel_button(&self->parent, "tvk_view_browser_cancel: exit = VIEW_BROWSER_EXIT_CANCEL");
    list.add_text_column(lingo_get_string("view-browser", "KTL View name"), COL_VIEW_NAME);
    list.add_text_column(lingo_get_string("view-browser", "Info"), COL_SHORT_INFO);
    list.set_menu({{lingo_get_string("job-templ-browser", "Select"), select, take_row}});
    list.on_selection(
        [&list, select] { gtk_widget_set_sensitive(select, list.first_selected().has_value()); });
    // Filling waits until here because the name to preselect is set after construction.
    ktl::connect(self, "show", self, [self] { fill(self); });
}

GType tvk_view_browser_get_type() {
    return ktl::widget_type<TvkViewBrowser, tvk_view_browser_init>(TVK_TYPE_DIALOG, "TvkViewBrowser");
}

GtkWidget *tvk_view_browser_new() {
    return GTK_WIDGET(g_object_new(tvk_view_browser_get_type(), nullptr));
}

void tvk_view_browser_set_view_name(GtkWidget *widget, cstr view_name) {
    state(widget).view_name = view_name.str();
    if (!view_name.none())
        tvk_dialog_set_changed(TVK_DIALOG(widget), true);
}

// After a cancel this is still the name that was set before the run, as choose has not replaced
// it.
std::optional<std::string> tvk_view_browser_get_view_name(GtkWidget *widget) {
    return cstr(state(widget).view_name).not_empty();
}

std::optional<std::string> tvk_view_browser_get_view_path(GtkWidget *widget) {
    return cstr(state(widget).view_path).not_empty();
}
