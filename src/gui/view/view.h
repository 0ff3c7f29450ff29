// One page on the screen: a bar, the picture with its areas, and a strip that names it.
//
// Files are decoded on another thread, and no larger than the zoom needs. Everything here is for the main
// thread, but tvk_view_busy.
#pragma once

#include "gui/signals/tvk_status.h"
#include "gui/view/tools.h"

struct TvkView;
GType tvk_view_get_type();

// Its settings are kept under `cfg_name`, if it has one. `tools` are the TOOL_ kinds enabled at once.
GtkWidget *tvk_view_new(cstr cfg_name, unsigned tools);
void tvk_view_set_cfg_name(GtkWidget *view, cstr name);

// Fit, zoom and full screen. In the main window also the tools that crop and split, and the buttons of the
// virtual rescan.
enum : unsigned { VIEW_APP_KTL = 8, VIEW_APP_PAD = 16, VIEW_APP_SCAN_TOOL = 32, VIEW_APP_VIEWER = 256 };
void tvk_view_create_toolbar_top(GtkWidget *view, unsigned app);
// Whether this view's page can be changed, and whether it has changes to take back.
void tvk_view_set_vr_buttons_sensitive(GtkWidget *view, bool on, bool has_changes);
// Name and place of the selected area, at the side.
void tvk_view_create_toolbox(GtkWidget *view);
// Duplicate and remove, on the right button.
void tvk_view_set_popup_menu(GtkWidget *view);
// Plus, minus, 1 and 0 zoom; F11 fills the screen.
void tvk_view_set_accel_keys(GtkWidget *view, GtkAccelGroup *group);
// Where a page that cannot be shown is reported, beside the view itself.
void tvk_view_set_status_func(GtkWidget *view, status_func_t func);

// ---- The page

struct view_page_t {
    std::string preview; // shown until the zoom needs more; may be empty
    std::string image;
    int width = 0, height = 0; // of the image; 0 reads them from its file
};
// Takes the place of the page shown or still loading. The areas stay.
void tvk_view_show(GtkWidget *view, const view_page_t &page);
// No page, but a text in its place, or nothing.
void tvk_view_cleanup(GtkWidget *view, cstr text = nullptr);

// The argument of the signals "put_preview" and "put_image", which both show its file. They only borrow it;
// null empties the view. They are for other threads, through thread_signal_emit; no program sends them.
struct TvkViewImage {
    int typ = 3; // 2 preview, 3 image
    int overwrite = 1;
    std::optional<std::string> name;
    std::string file; // it may be gone when its turn comes, which is no error
    int preview_width = 0, preview_height = 0, image_width = 0, image_height = 0;
};

// From a new page until it is drawn or has failed.
bool tvk_view_busy(GtkWidget *view);
bool tvk_view_if_image_present(GtkWidget *view);
// The file shown; empty for none.
std::string tvk_view_get_image_name(GtkWidget *view);
// Off, every file is loaded in full.
void tvk_view_set_display_preview(GtkWidget *view, bool on);

// ---- Zoom and place

enum : int { VIEW_FIT_NONE = 0, VIEW_FIT_WHOLE = 2, VIEW_FIT_WIDTH = 3, VIEW_FIT_HEIGHT = 4 };
void tvk_view_set_fit(GtkWidget *view, int fit); // anything else is 1:1
void tvk_view_zoom_minus(GtkWidget *view);
void tvk_view_zoom_org(GtkWidget *view);
void tvk_view_zoom_plus(GtkWidget *view);
void tvk_view_zoom_x_fit(GtkWidget *view);
void tvk_view_zoom_y_fit(GtkWidget *view);
void tvk_view_zoom_full_fit(GtkWidget *view);
// Onto the whole screen, or back. Escape brings it back too.
void tvk_view_set_fullscreen(GtkWidget *view);
// By tenths of what is visible.
void tvk_view_move_left(GtkWidget *view, int step = 1);
void tvk_view_move_right(GtkWidget *view, int step = 1);
void tvk_view_move_up(GtkWidget *view, int step = 1);
void tvk_view_move_down(GtkWidget *view, int step = 1);

// What every window offers for its view; its signals end in these names.
struct view_command_t {
    const char *name;
    void (*run)(GtkWidget *view);
};
inline constexpr view_command_t VIEW_COMMANDS[] = {
    {"zomm-minus", tvk_view_zoom_minus},
    {"zomm-org", tvk_view_zoom_org},
    {"zomm-plus", tvk_view_zoom_plus},
    {"zomm-x-fit", tvk_view_zoom_x_fit},
    {"zomm-y-fit", tvk_view_zoom_y_fit},
    {"zomm-full-fit", tvk_view_zoom_full_fit},
    {"fullscreen", tvk_view_set_fullscreen},
    {"image-left", [](GtkWidget *view) { tvk_view_move_left(view); }},
    {"image-right", [](GtkWidget *view) { tvk_view_move_right(view); }},
    {"image-up", [](GtkWidget *view) { tvk_view_move_up(view); }},
    {"image-down", [](GtkWidget *view) { tvk_view_move_down(view); }}};

// ---- One of several views

void tvk_view_set_active(GtkWidget *view, bool on); // it gets an edge
bool tvk_view_get_active(GtkWidget *view);
void tvk_view_set_focus_cb(GtkWidget *view, std::function<void()> on_click);
// Gives the keyboard to the picture.
void tvk_view_grab_focus(GtkWidget *view);

// ---- The strip

void tvk_view_set_name(GtkWidget *view, cstr name);
// The text as its name; marked, it stands out, and none reads "No name".
void tvk_view_set_selected(GtkWidget *view, cstr text, bool marked);
void tvk_view_set_viewer_nr(GtkWidget *view, int number);
// The file's name stands where no other was given.
void tvk_view_set_display_file_name(GtkWidget *view, bool on);
// The entry in which the operator names the page.
std::string tvk_view_edit_get(GtkWidget *view);
void tvk_view_edit_set(GtkWidget *view, cstr text);
void tvk_view_edit_active(GtkWidget *view, bool on); // in the active view it also takes the focus
void tvk_view_edit_del(GtkWidget *view);

// ---- Areas

tool_root_t &tvk_view_get_tool_root(GtkWidget *view);
void tvk_view_set_tools(GtkWidget *view, unsigned kinds);
void tvk_view_clr_tools(GtkWidget *view, unsigned kinds);
// The kinds that cover the whole image come and go at once.
void tvk_view_set_active_tool(GtkWidget *view, unsigned kind, bool on);
void tvk_view_destroy_tools(GtkWidget *view);
void tvk_view_set_direction(GtkWidget *view, int direction);
void tvk_view_set_skv_par(GtkWidget *view, std::shared_ptr<skv_par_t> par);

// With flag 1 a line for the scan engine for each resulting page. Flag 2 asks for those of the page before it
// is cropped, of which these tools make none.
std::vector<std::string> tvk_view_gen_parlist(GtkWidget *view, bool mirror, int side, cstr extra,
                                              unsigned flags);
// None without areas.
std::optional<std::string> tvk_view_get_save_str(GtkWidget *view);
std::vector<std::string> tvk_view_gen_save_list(GtkWidget *view);
// Takes the place of all areas. With flag 1 it can be undone.
void tvk_view_set_save_str(GtkWidget *view, cstr save_str, unsigned flags);
