/*
 * Describes the fields of a settings dialog in a script held in memory and builds them into a
 * TvkDialog when the instance is initialised. The fields and the C++ code meet by name: one signal
 * loads the fields from the configuration, one stores them, one sets the defaults. Ok and Apply
 * share one function, which stores first, then reads the properties again and then announces the
 * change. Ok closes the dialog after a successful store and leaves it open otherwise. The
 * configuration has to be bound to the script's variable before the loading signal is sent.
 */
#include "gui/ktl/tvk_ktl_prop.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"

namespace {

// The signal names, the root item "script-ktl-properties" and the variable "cfg-ktl-properties"
// are repeated in the C++ code below, so a rename has to be made in both places. The combo values
// are what is stored, not positions in the list: AfterFinalizeDialog offers 1, 4 and 5 with the
// same labels as in KtlStartup and leaves out 2 and 3. Renumbering would give another meaning to
// configurations that exist already.
constexpr const char *script = R"script(
version 1
no_check
variable "ktl-cfg-t" "cfg-ktl-properties";

item vbox "script-ktl-properties" {
  padding = 5;
  item cfg_box ktl_properties_box {
    ktl_cfg = "cfg-ktl-properties";
    signal_set_cfg = "signal-ktl-properties-set-cfg";
    signal_get_cfg = "signal-ktl-properties-get-cfg";
    signal_default = "signal-ktl-properties-default";
    signal_changed = "signal-ktl-properties-changed";
    label_x = 240;
    entry_x = 240;

    item cfg_check DisplayDirection {
      label = lingo_get_string("ktl-properties", "Display reverse");
      var = "KtlProperties.DisplayDirection"; remote = "KtlProperties.DisplayReverse";
      typ = "int"; default_value = "0"; entry_x = 60;
    }
    item cfg_combo ScrollbarGravity {
      label = lingo_get_string("ktl-properties", "Scrollbar position");
      var = "KtlProperties.ScrollbarGravity"; remote = "KtlProperties.ScrollbarGravity";
      typ = "int"; default_value = "1";
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Top"); value = "0"; }
      item cfg_combo_entry { label = lingo_get_string("job-properties", "Bottom"); value = "1"; }
      item cfg_combo_entry { label = lingo_get_string("job-properties", "Left"); value = "2"; }
      item cfg_combo_entry { label = lingo_get_string("job-properties", "Right"); value = "3"; }
    }
    item cfg_separator { padding = 2; }
    item cfg_combo KtlStartup {
      label = lingo_get_string("ktl-properties", "KTL start");
      var = "KtlProperties.KtlStartup"; remote = "KtlProperties.KtlStartup";
      typ = "int"; default_value = "1";
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Pre job mode"); value = "1"; }
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Load last job"); value = "2"; }
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Edit last job"); value = "3"; }
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Create job dialog"); value = "4"; }
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Job browser"); value = "5"; }
    }
    item cfg_combo AfterFinalizeDialog {
      label = lingo_get_string("ktl-properties", "Action after finalize dialog");
      var = "KtlProperties.AfterFinalizeDialog"; remote = "KtlProperties.AfterFinalizeDialog";
      typ = "int"; default_value = "1";
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Pre job mode"); value = "1"; }
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Create job dialog"); value = "4"; }
      item cfg_combo_entry { label = lingo_get_string("ktl-properties", "Job browser"); value = "5"; }
    }
    item cfg_share_combo LANGUAGE_FILE {
      label = lingo_get_string("ktl-properties", "Language");
      entry_tooltip = lingo_get_string("setup", "Language");
      var = "LANGUAGE_FILE"; ktl_env_var = 1; share = "languages"; default_value = "english";
    }
    item cfg_share_combo USER_ICON {
      label = lingo_get_string("ktl-properties", "Select Icon Set");
      entry_tooltip = lingo_get_string("setup", "Select Icon Set");
      var = "USER_ICON"; ktl_env_var = 1; share = "icons"; default_value = "2021";
    }
    item cfg_separator { padding = 2; }
    item cfg_color BgErrorColor {
      label = lingo_get_string("ktl-properties", "Error color");
      var = "KtlProperties.BgErrorColor"; remote = "KtlProperties.BgErrorColor";
      default_value = "#ff0000"; entry_x = 60;
    }
    item cfg_color BgWarningColor {
      label = lingo_get_string("ktl-properties", "Warning color");
      var = "KtlProperties.BgWarningColor"; remote = "KtlProperties.BgWarningColor";
      default_value = "#ff7e00"; entry_x = 60;
    }
    item cfg_color BgInfoColor {
      label = lingo_get_string("ktl-properties", "Info color");
      var = "KtlProperties.BgInfoColor"; remote = "KtlProperties.BgInfoColor";
      default_value = "#ffd306"; entry_x = 60;
    }
    item cfg_color BgQuestionColor {
      label = lingo_get_string("ktl-properties", "Question color");
      var = "KtlProperties.BgQuestionColor"; remote = "KtlProperties.BgQuestionColor";
      default_value = "#895eb1"; entry_x = 60;
    }
    item cfg_color BgWorkColor {
      label = lingo_get_string("ktl-properties", "Work color");
      var = "KtlProperties.BgWorkColor"; remote = "KtlProperties.BgWorkColor";
      default_value = "#047bcb"; entry_x = 60;
    }
    item cfg_color BgReadyColor {
      label = lingo_get_string("ktl-properties", "Ready color");
      var = "KtlProperties.BgReadyColor"; remote = "KtlProperties.BgReadyColor";
      default_value = "#63b832"; entry_x = 60;
    }
    item cfg_separator { padding = 2; }
    item cfg_check VarBoxHideOpenClose {
      label = lingo_get_string("ktl-properties", "Hide Open/Close Button");
      var = "KtlProperties.VarBoxHideOpenClose"; remote = "KtlProperties.VarBoxHideOpenClose";
      typ = "int"; default_value = "0"; entry_x = 60;
    }
    item cfg_separator { padding = 2; }
    item cfg_check SaveWorkspaceImmediately {
      label = lingo_get_string("ktl-properties", "Save Workspace Immediately");
      var = "KtlProperties.SaveWorkspaceImmediately"; remote = "KtlProperties.SaveWorkspaceImmediately";
      typ = "int"; default_value = "1"; entry_x = 60;
    }
    item cfg_separator { padding = 2; }
    item cfg_check DisplayImageExtensions {
      label = lingo_get_string("ktl-properties", "Display image extensions");
      var = "KtlProperties.DisplayImageExtensions"; remote = "KtlProperties.DisplayImageExtensions";
      typ = "int"; default_value = "1"; entry_x = 60;
    }
    item cfg_separator { padding = 2; }
    item cfg_entry_browser USER_IMAGE_VIEWER {
      label = lingo_get_string("ktl-properties", "External viewer");
      var = "USER_IMAGE_VIEWER"; ktl_env_var = 1; remote = "ExternalViewer";
      typ = "string"; browse = "file"; default_value = ""; default_env = "SYSTEM_IMAGE_VIEWER";
    }
  }
}
)script";

// False when the fields could not store their values, and have said why.
bool apply(GtkWidget *dialog) {
    // A result other than 0 ends the whole step: nothing is read again and nobody is told of a
    // change. With Ok the dialog then stays open, so the operator can correct the entry.
    if (ktl_script_signal_send("signal-ktl-properties-set-cfg") != 0)
        return false;
    // Stands between the store and the signals, so that a handler which looks at the properties
    // finds the new values and not those from before the dialog.
    ktl_env_read_properties(nullptr);
    // The results are dropped, since the values are stored by now and a handler that fails can't
    // take that back. The signals go out in this order, with the dialog as their source. The third
    // one makes the main window build its menu and toolbar again, and its sidebar unless that is
    // being kept.
    for (const char *signal : {"signal-ktl-properties-changed", "signal-finalize-properties-changed",
                               "signal-ktl-load-user-view", "signal-workspace-load"})
        ktl_script_signal_send(signal, nullptr, {.src = dialog});
    // Tells of the store alone, not of whether the handlers above succeeded.
    return true;
}

} // namespace

// GObject runs this for each new instance, after the TvkDialog part of it has been initialised, so
// the dialog's title, user area and buttons can be used here.
static void tvk_ktl_prop_init(TvkDialog *dialog) {
    tvk_dialog_set_title(dialog, lingo_get_string("ktl-prop", "KTL Properties"));
    // The second argument picks the item of the script to build, and has to be the name of its
    // outermost vbox.
    GtkWidget *fields = tvk_script_from_mem(script, "script-ktl-properties", nullptr);
    // From here on the container owns the fields, and they are destroyed with the dialog.
    gtk_container_add(GTK_CONTAINER(tvk_dialog_get_user_area(dialog)), fields);
    // The cfg_box names this variable as its ktl_cfg, so the pointer is set before the signal asks
    // the box to load its fields. Without a configuration both steps are left out, and the dialog
    // opens with the fields as the script built them.
    if (ktl_cfg_t *cfg = ktl_env_get_cfg_ptr(nullptr)) {
        tvk_script_var_set(fields, "ktl-cfg-t", "cfg-ktl-properties", cfg);
        ktl_script_signal_send("signal-ktl-properties-get-cfg");
    }
    // The default button, which Enter activates. The lambdas hold the plain dialog pointer; they
    // belong to buttons inside that dialog.
    tvk_dialog_add_default_button(dialog, lingo_get_string("ktl-prop", "_Ok"),
                                  lingo_get_string("ktl-prop", "Ok"), [dialog] {
                                      // The dialog's run gives TVK_DIALOG_OK on this path alone,
                                      // so a caller that gets it can rely on the values being
                                      // stored and announced.
                                      if (apply(GTK_WIDGET(dialog)))
                                          tvk_dialog_quit(dialog, TVK_DIALOG_OK);
                                  });
    // Sends neither the storing signal nor an announcement. Those come with Ok or Apply.
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("ktl-prop", "_Default"),
                          lingo_get_string("ktl-prop", "Set default values"),
                          [] { ktl_script_signal_send("signal-ktl-properties-default"); });
    // Offered when all bits of tvk_mode are set. A mode of ~1, which lacks just the lowest bit,
    // leaves the button out, and Ok is then the one button that stores. The result of apply is not
    // needed here, as the dialog stays open either way.
    if (global_prop.tvk_mode == ~0)
        tvk_dialog_add_button(dialog, nullptr, lingo_get_string("ktl-prop", "_Apply"),
                              lingo_get_string("ktl-prop", "Apply changes"),
                              [dialog] { apply(GTK_WIDGET(dialog)); });
    // Leaves without storing the fields. What an earlier Apply has stored and announced stays in
    // force.
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("ktl-prop", "_Cancel"),
                          lingo_get_string("ktl-prop", "Close this window"),
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL); });
}

// With TVK_TYPE_DIALOG as the parent type, the result can be passed to all functions that take a
// TvkDialog.
GType tvk_ktl_prop_get_type() {
    return ktl::widget_type<TvkDialog, tvk_ktl_prop_init>(TVK_TYPE_DIALOG, "TvkKtlProp");
}

// The init function has run when gtk_widget_new returns, so the caller gets a dialog with its
// fields and buttons in place and has just to run it.
GtkWidget *tvk_ktl_prop_new() {
    return gtk_widget_new(tvk_ktl_prop_get_type(), nullptr);
}
