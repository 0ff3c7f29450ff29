/*
 * Shows and stores the one setting that decides whether waiting jobs start by themselves. The
 * dialog reads it from the file into a configuration in memory, which the scripted fields read and
 * write through signals; Ok copies a changed value back to the file. finalize_read_properties()
 * carries the stored value into the queue and into the program's own settings, if these share the
 * file.
 */
#include "gui/queue/finalize_prop.h"

#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "finalize/exec.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/queue/tvk_finalize.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/message_box.h"

namespace {

// `var` and `remote` name the same key as `auto_start` below; if one is renamed, the dialog no
// longer reads what the field has written. The default of 1 agrees with the fallback in
// stored_auto_start().
constexpr const char *script = R"script(
version 1
no_check
variable "ktl-cfg-t" "cfg-finalize-properties";

item vbox "script-finalize-properties" {
  add = "box";
  item cfg_box finalize_properties_box {
    add = "box";
    padding = 5;
    ktl_cfg = "cfg-finalize-properties";
    signal_set_cfg = "signal-finalize-properties-set-cfg";
    signal_get_cfg = "signal-finalize-properties-get-cfg";
    signal_default = "signal-finalize-properties-default";
    signal_changed = "signal-finalize-properties-changed";

    item cfg_check finalize_properties_finalize_auto_start {
      label = lingo_get_string("finalize-properties", "Finalize auto start");
      var = "FinalizeProperties.FinalizeAutoStart";
      remote = "FinalizeProperties.FinalizeAutoStart";
      label_x = 240;
      entry_x = 60;
      typ = "int";
      default_value = "1";
    }
  }
}
)script";

constexpr const char *auto_start = "FinalizeProperties.FinalizeAutoStart";

std::string properties_file() {
    return gen_path({KTL_ENV->path_user_cfg, "finalize.ktl-cfg"});
}

// None when the file cannot be read.
std::optional<int> stored_auto_start() {
    const std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(properties_file());
    // Three cases: no configuration at all counts as 1, one with an error gives none, and a
    // readable one gives its value, or 1 where the key is absent.
    return cfg && cfg->error ? std::nullopt
                             : std::optional(cfg ? ktl_cfg_id_get_int(&cfg->item, auto_start, 1) : 1);
}

// Without the lock, which the program "finalize" holds as long as it runs.
bool store_auto_start(int typed) {
    const std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(properties_file(), 0);
    // Both calls report success as 0. The file is not written when the value could not be set.
    return ktl_cfg_id_set_int(&cfg->item, auto_start, typed) == 0 && ktl_cfg_write(cfg.get()) == 0;
}

} // namespace

// `parent` has to stay the first member, since GObject treats a pointer to the instance as a
// pointer to its parent type.
struct TvkFinalizeProp {
    TvkDialog parent;
    struct {
        ktl_cfg_t shown; // the fields write all that they have, so it has no file
    } m;
};

static void tvk_finalize_prop_init(TvkFinalizeProp *self) {
    TvkDialog *dialog = &self->parent;
    tvk_dialog_set_title(dialog, lingo_get_string("finalize-prop", "FINALIZE Properties"));
    GtkWidget *fields = tvk_script_from_mem(script, "script-finalize-properties", nullptr);
    gtk_container_add(GTK_CONTAINER(tvk_dialog_get_user_area(dialog)), fields);

    // Points into the dialog itself, so the Ok handler may keep it as long as the dialog exists.
    ktl_cfg_item_t *values = &self->m.shown.item;
    // A damaged file is shown as 1, like a missing one.
    const int shown = stored_auto_start().value_or(1);
    ktl_cfg_id_set_int(values, auto_start, shown);
    // The value has to be in `shown` before this, because the signal that follows makes the fields
    // fetch it from there.
    tvk_script_var_set(fields, "ktl-cfg-t", "cfg-finalize-properties", &self->m.shown);
    ktl_script_signal_send("signal-finalize-properties-get-cfg");

    tvk_dialog_add_default_button(dialog, lingo_get_string("ktl-prop", "_Ok"),
                                  lingo_get_string("ktl-prop", "Ok"), [dialog, values, shown] {
                                      if (ktl_script_signal_send("signal-finalize-properties-set-cfg") != 0)
                                          return; // the fields have said why
                                      const int typed = ktl_cfg_id_get_int(values, auto_start, shown);
                                      // An unchanged value is not written. With a damaged file
                                      // `shown` is 1, so Ok on 1 closes the dialog and leaves the
                                      // file as it is. If writing fails, the dialog stays open.
                                      if (typed == shown || store_auto_start(typed)) {
                                          finalize_prop.start_auto = 1; // the command line has had its say
                                          tvk_dialog_quit(dialog, TVK_DIALOG_OK);
                                      } else
                                          tvk_status_msg(GTK_WIDGET(dialog), icon_get("dlg_error"),
                                                         lingo_get_string("dialog", "ERROR: open cfg file"));
                                  });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("ktl-prop", "_Default"),
                          lingo_get_string("ktl-prop", "Set default values"),
                          [] { ktl_script_signal_send("signal-finalize-properties-default"); });
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("ktl-prop", "_Cancel"),
                          lingo_get_string("ktl-prop", "Close this window without changes"),
                          [dialog] { tvk_dialog_quit(dialog, TVK_DIALOG_CANCEL); });
}

GType tvk_finalize_prop_get_type() {
    return ktl::widget_type<TvkFinalizeProp, tvk_finalize_prop_init>(TVK_TYPE_DIALOG, "TvkFinalizeProp");
}

GtkWidget *tvk_finalize_prop_new() {
    return GTK_WIDGET(g_object_new(tvk_finalize_prop_get_type(), nullptr));
}

void finalize_read_properties(GtkWidget *finalize) {
    const std::optional<int> stored = stored_auto_start();
    if (!stored)
        return;
    // Both must be set: a stored 1 with `start_auto` 0 gives 0. Ok in the dialog sets `start_auto`
    // to 1, after which the stored value decides alone.
    tvk_finalize_set_start_auto(finalize, *stored && finalize_prop.start_auto);
    // The program "finalize" keeps its own settings in the same file, and writes them over it at its end.
    ktl_cfg_t *own = ktl_env_get_cfg_ptr(nullptr);
    // Without this the value held since the start would replace the new one when the program ends.
    // Settings that are absent or kept in another file are left alone.
    if (own && own->cfg && tvk_same_file(own->cfg->cfg, properties_file()))
        ktl_env_cfg_set_int(nullptr, auto_start, *stored);
}
