// The record of a view, for the files of this folder.
#pragma once

#include "gui/view/draw.h"
#include "gui/view/view.h"
#include "image/load/tvk_img_load.h"

struct TvkView {
    GtkFrame parent;
    struct {
        GtkWidget *column, *middle;
        GtkWidget *canvas; // the picture with its scroll bars; it moves into the full-screen window
        GtkWidget *bar_across, *bar_down;
        GtkWidget *name_label, *entry, *size_label;
        ktl::ref<TvkDraw> draw;
        ktl::weak<> full_screen;
        bool is_destroyed = false;

        // Bars and boxes bring themselves up to date here, after any change.
        std::vector<std::function<void()>> followers;
        bool is_following = false;
        bool vr_sensitive = true, has_changes = false;
        bool has_popup_menu = false;

        std::string cfg_name;
        std::string name;
        bool is_marked = false, shows_file_name = false;
        std::optional<int> viewer_nr;
        std::function<void()> on_click;
        status_func_t status_func;

        view_page_t page;
        bool display_preview = true;
        bool can_sharpen = false; // the image file may have more pixels than the picture shown
        std::atomic<bool> busy = false;
        std::shared_ptr<tvk_img_load_t> load; // the one whose result counts
        ktl::timer later;
    } m;
};

#define TVK_VIEW(object) G_TYPE_CHECK_INSTANCE_CAST(object, tvk_view_get_type(), TvkView)

namespace ktl::view {

// Lets the strip, the scroll bars and the followers show the view's state.
void refresh(TvkView *self);
// After a change of zoom: loads a sharper picture, or frees what is sharper than needed.
void adapt_picture(TvkView *self);
void stop_loading(TvkView *self);
void show_popup_menu(TvkView *self, const GdkEventButton &event);

} // namespace ktl::view
