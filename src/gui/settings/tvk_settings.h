// The settings bar: two collapsible rows of controls for the most used settings of a scanner.
//
// It handles the "signal-script-settings-" signals. Its GObject signal "settings_show" makes it sensitive for
// an argument other than null, and insensitive for null. For the main thread.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/parameters/skv_par.h"

#include <functional>
#include <gtk/gtk.h>

struct TvkSettings;
GType tvk_settings_get_type();
#define TVK_IS_SETTINGS(object) G_TYPE_CHECK_INSTANCE_TYPE(object, tvk_settings_get_type())

enum : int { TVK_SETTINGS_NO_FILE_BUTTONS = 1 };
GtkWidget *tvk_settings_new(int mode);

// Chooses the slot of the script module that "signal-script-settings-init" binds it to; the main program's
// bar also loads and saves the settings of job templates. Only the first call counts. Capture pad and scan
// tool call this, and publish their set in their slot, before they bind.
enum : int { TVK_SETTINGS_APP_KTL = 1, TVK_SETTINGS_APP_TOOL = 2, TVK_SETTINGS_APP_PAD = 3 };
void tvk_settings_set_app(GtkWidget *settings, int app);
// The job template that is proposed when template settings are loaded or saved.
void tvk_settings_set_templ_id(GtkWidget *settings, cstr id);

// Binds the bar and its windows to a set and runs the set's update. Without a set the bar is hidden.
void tvk_settings_set(GtkWidget *settings, std::shared_ptr<skv_par_t> par);
std::shared_ptr<skv_par_t> tvk_settings_get(GtkWidget *settings);
// Builds the controls anew, as is needed after the set's active mode changed.
void tvk_settings_refresh(GtkWidget *settings);

// Parameter strings; none without a set. Of the settings for a scan; of those with any of these flags; of
// those with any of these locks.
inline constexpr unsigned TVK_SETTINGS_ANY_FLAG = 0xFFFFFFFF;
std::optional<std::string> tvk_settings_get_par_str(GtkWidget *settings);
std::optional<std::string> tvk_settings_get_par_str_ext(GtkWidget *settings, unsigned flags);
std::optional<std::string> tvk_settings_get_par_str_fixed(GtkWidget *settings, unsigned mask);
// Takes the values over and updates the set. 0; 1 without a set or a string.
int tvk_settings_merge_par_str(GtkWidget *settings, cstr str);

// A stack of settings, which outlasts a change of the set. A pop brings back the newest; with `all` it only
// empties the stack.
void tvk_settings_push(GtkWidget *settings);
void tvk_settings_pop(GtkWidget *settings, bool all);

// What the two file buttons do while a set is bound, in place of asking for a settings template file. 0; 1
// for another `typ`.
enum : int { TVK_SETTINGS_LOAD_CB, TVK_SETTINGS_SAVE_CB, TVK_SETTINGS_LAST_CB };
using tvk_settings_cb_t = std::function<void(GtkWidget *settings)>;
int tvk_settings_set_func(GtkWidget *settings, int typ, tvk_settings_cb_t func);

// Opens or raises the window with all settings, laid out by `order` if there is one; or closes it.
void tvk_settings_parbox(GtkWidget *settings, cstr order, bool enable);

// They switch the bar's sensitivity, as during a batch; it stays on the screen.
void tvk_settings_show(GtkWidget *settings);
void tvk_settings_hide(GtkWidget *settings);
