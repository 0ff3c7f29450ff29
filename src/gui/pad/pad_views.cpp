// The grid of views, and which page each one shows.
#include "gui/pad/pad_parts.h"

#include "base/core/log.h"
#include "gui/toolkit/layout.h"
#include "gui/view/view.h"

using namespace ktl::pad;

namespace {

GtkWidget *new_view(TvkCapturePad *pad) {
    auto &m = pad->m;
    GtkWidget *view = tvk_view_new("TvkViewCapturePad", 0);
    tvk_view_create_toolbar_top(view, VIEW_APP_PAD);
    tvk_view_set_display_file_name(view, m.displayFileName);
    tvk_view_set_focus_cb(view, [pad, view] { set_focus(pad, view); });
    tvk_view_set_active_tool(view, TOOL_NORMAL, true);
    tvk_view_set_status_func(view, m.status_func);
    if (m.standalone) // its names are the session's
        tvk_view_edit_del(view);
    // Added before it is numbered, so the numbers start at 1 and follow the order of creation,
    // which is also the order of the pages.
    m.views.push_back(view);
    tvk_view_set_viewer_nr(view, int(m.views.size()));
    return view;
}

} // namespace

namespace ktl::pad {

void set_focus(TvkCapturePad *pad, GtkWidget *view) {
    pad->m.active_view = view;
    for (GtkWidget *each : pad->m.views)
        tvk_view_set_active(each, each == view);
}

void show_page(GtkWidget *view, const pad_list_entry_t &page) {
    tvk_view_show(view, {page.preview, page.image, page.image_width, page.image_height});
}

// View n shows page n; pages beyond the last view stay in the list unseen, and views without a
// page are emptied. In a stand-alone pad the name comes from the session, otherwise from the text
// kept in the page. The index into the session's names holds because the grid has at most 2 x 2
// views, as many as PAD_MAX_VIEWS.
void show_first_pages(TvkCapturePad *pad) {
    const auto &m = pad->m;
    keep_scans(pad, has_unsaved_pages(pad));
    for (std::size_t n = 0; n < m.views.size(); n++) {
        GtkWidget *view = m.views[n];
        const pad_list_entry_t *page = n < m.pad_list.size() ? &m.pad_list[n] : nullptr;
        if (page)
            show_page(view, *page);
        else
            tvk_view_cleanup(view);
        tvk_view_set_name(view, page && m.standalone ? m.session.names[n] : "");
        if (!m.standalone) {
            tvk_view_edit_set(view, page ? page->text : "");
            tvk_view_edit_active(view, page);
        }
    }
}

void capture_pad_viewer_update(TvkCapturePad *pad) {
    const auto &m = pad->m;
    // A running scan puts its pages into these views, so they are not rebuilt under it;
    // scan_stopped calls again.
    if (m.destroyed || !m.skv_par || m.scanner->is_running())
        return;
    // Split pages lie side by side and the two sides of a sheet one above the other. Duplex alone
    // gives 1 x 2, duplex with splitting 2 x 2, one view for each image of a sheet.
    const int x = skv_par_enum_is_set(m.skv_par.get(), "splitting", "auto") ? 2 : 1;
    const int y = skv_par_enum_is_set(m.skv_par.get(), "duplex", "on") ? 2 : 1;
    if (x == m.displays_x && y == m.displays_y && m.direction == m.session.direction)
        return;
    LogPrint(1, "tvk_capture_pad_viewer_update: set displays to %dx%d\n", x, y);
    tvk_capture_pad_set_displays(pad, x, y);
}

} // namespace ktl::pad

void tvk_capture_pad_set_displays(TvkCapturePad *pad, int x, int y) {
    auto &m = pad->m;
    tvk_capture_pad_get_img_list(pad); // the typed names would go with the views
    // The list is emptied before the widgets are destroyed, so that it holds no pointers to dead
    // views. The active view is replaced below, once new ones exist.
    m.views.clear();
    ktl::destroy_children(m.view_box);
    m.displays_x = std::clamp(x, 1, 2);
    m.displays_y = std::clamp(y, 1, 2);
    m.direction = m.session.direction;
    // Packing from the end reverses rows and columns alike: in a 2 x 2 grid the first view then
    // sits at the bottom right. The views are still created in the order of the pages.
    auto pack = m.direction == 1 ? gtk_box_pack_end : gtk_box_pack_start;
    for (int row = 0; row < m.displays_y; row++) {
        GtkWidget *views = gtk_hbox_new(TRUE, 2);
        pack(GTK_BOX(m.view_box), views, TRUE, TRUE, 0);
        for (int column = 0; column < m.displays_x; column++)
            pack(GTK_BOX(views), new_view(pad), TRUE, TRUE, 0);
    }
    gtk_widget_show_all(m.view_box);
    set_focus(pad, m.views[0]);
    show_first_pages(pad);
}

// Brings the typed names into the list before handing it out. Only pages that have a view are
// touched; the others keep their text.
pad_list_t &tvk_capture_pad_get_img_list(TvkCapturePad *pad) {
    auto &m = pad->m;
    for (std::size_t n = 0; n < std::min(m.views.size(), m.pad_list.size()); n++)
        m.pad_list[n].text = tvk_view_edit_get(m.views[n]);
    return m.pad_list;
}

void tvk_capture_pad_del_saved_images(TvkCapturePad *pad) {
    // The names are fetched before anything is erased, because the remaining pages move up to
    // other views. If the first two of three are saved, the third goes to view 1 and takes its
    // name along.
    std::erase_if(tvk_capture_pad_get_img_list(pad), [](const pad_list_entry_t &page) { return page.saved; });
    show_first_pages(pad);
}
