/*
 * Builds the form for the index variables from a GUI script and exchanges values with its fields
 * through script signals. A new script first clears the old form, then is run, and then has its
 * signals passed on as GTK signals of this widget. The box that sent the last of them is
 * remembered, and the value getters read from it. For storing and filling, a ktl_cfg_t is bound to
 * a script variable just for the duration of one signal.
 */
#include "gui/templates/job_usr_var.h"

#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "gui/fields/scr_cfg_box.h"
#include "gui/script/exec.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

struct TvkJobUsrVar {
    GtkVBox parent;
    struct {
        std::unique_ptr<ktl_script_t> script; // outlasts the widgets built from it
        // A weak reference, because the box is destroyed with the form while this widget lives on.
        ktl::weak<> text_cfg_box;             // the box that sent the last signal
        int orientation = 1, label_x = -1, entry_x = -1, mode = JOB_USR_VAR_CREATE;
    } m;
};

namespace {

// The item a script must define to be usable. The same id finds the finished widget after the run.
constexpr const char *ROOT = "job_usr_var_vbox";
// Each passes on the script's signal of that name with "signal-" before it.
constexpr const char *form_signals[] = {"usr-var-length-ok", "usr-var-changed", "usr-var-clear"};

// The fallback when a job has no script that works. Its signal names must match those sent and
// received below, or the field would be neither stored nor filled.
constexpr const char *job_var_script = R"script(
version 1
no_check
variable "ktl-cfg-t" "ktl-cfg-job";
index_typ = 0;

item vbox job_usr_var_vbox {
  top = 1;
  item vbox job_usr_var_vbox {
    item frame job_usr_var_frame {
      item cfg_box job_usr_var_box {
        padding = 2;
        orientation = "horizontal";
        ktl_cfg = "ktl-cfg-job";
        signal_set_cfg = "signal-usr-var-set-cfg";
        signal_get_cfg = "signal-usr-var-get-cfg";
        signal_setup = "signal-usr-var-setup";
        signal_length_ok = "signal-usr-var-length-ok";
        signal_focus = "signal-usr-var-focus";
        signal_changed = "signal-usr-var-changed";
        signal_confirm = "signal-usr-var-confirm";

        item cfg_entry job_name {
          data_typ = 2;
          element = 1;
          label = lingo_get_string("job", "Job name");
          var = "job_name";
          label_x = 246;
          entry_x = 200;
          typ = "string";
          remote = "JobIndex.job_name";
          focus = 1;
          data = "%s";
        }
      }
    }
  }
}
)script";

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_job_usr_var_get_type(), TvkJobUsrVar)->m;
}

// To this form's fields only: several forms may be open.
int send(GtkWidget *widget, cstr signal, cstr msg = nullptr) {
    // Without a script the result is 1, which set_cfg reports as a failure.
    ktl_script_t *script = state(widget).script.get();
    return script ? ktl_script_signal_send(signal, msg, {.script = script}) : 1;
}

int send_with_cfg(GtkWidget *widget, cstr signal, ktl_cfg_t *cfg) {
    ktl::ref keep(widget); // a failure is told in a box
    // Looks the script up at each call instead of keeping a pointer to it across the signal.
    auto bind = [widget](ktl_cfg_t *value) {
        ktl_script_var_set(state(widget).script.get(), "ktl-cfg-t", "ktl-cfg-job", value);
    };
    bind(cfg);
    int result = send(widget, signal);
    // Unbound whatever the result, so that the script keeps no pointer to a cfg the caller may
    // destroy.
    bind(nullptr);
    return result;
}

// Any mode other than edit is sent as create.
void send_mode(GtkWidget *widget, int mode) {
    send(widget, "signal-usr-var-set-value", mode == JOB_USR_VAR_EDIT ? "mode=edit" : "mode=create");
}

// The old form goes first, so after an unusable script the widget is empty and the caller can try
// another one.
bool build(GtkWidget *widget, std::unique_ptr<ktl_script_t> script) {
    auto &m = state(widget);
    tvk_job_usr_var_clr_script(widget);
    if (!script || !ktl_script_search_item(script->item, ROOT))
        return false;
    m.script = std::move(script);
    // These settings must be in place before the script runs, since the run creates the widgets.
    // That is why a new orientation or width takes effect with the next script.
    ktl_script_setenv(m.script.get(), "cfg_box_orientation", std::to_string(m.orientation));
    for (auto [name, width] : {std::pair("cfg_box_label_x", m.label_x), {"cfg_box_entry_x", m.entry_x}})
        if (width > 0)
            ktl_script_setenv(m.script.get(), name, std::to_string(width));

    bool is_whole = ktl_script_exec(*m.script, ROOT, widget);
    // The script is tested again after the run, so that a form cleared meanwhile gives false and
    // not a null dereference.
    GtkWidget *fields = m.script ? ktl_script_search_widget_by_id(*m.script, ROOT) : nullptr;
    // Fields that the run has already put into a container are not packed a second time.
    if (fields && !gtk_widget_get_parent(fields)) // also a broken part, so that it is destroyed with the rest
        ktl::pack(widget, {fields});
    return is_whole && fields;
}

void pass_signals_on(GtkWidget *widget) {
    for (const char *signal : form_signals)
        ktl_script_signal_add(
            widget, std::string("signal-") + signal,
            [widget, signal](const script_signal_call_t &call) {
                // A signal from anything but a cfg box leaves the remembered box as it is.
                if (call.src && SCR_IS_CFG_BOX(call.src))
                    state(widget).text_cfg_box = call.src;
                // The script hands over a pointer to an int; without one the value is 0.
                g_signal_emit_by_name(widget, signal,
                                      call.user_data ? *static_cast<int *>(call.user_data) : 0);
            },
            state(widget).script.get());
}

// A text of nothing but blanks counts as none.
std::optional<std::string> trimmed(cstr text) {
    return cstr(tvk_str_trim(text)).not_empty();
}

} // namespace

// The class takes its signals from the same array as pass_signals_on, so a name added there is
// both registered and passed on.
GType tvk_job_usr_var_get_type() {
    return ktl::widget_type<TvkJobUsrVar>(GTK_TYPE_VBOX, "TvkJobUsrVar", [](gpointer klass) {
        for (const char *signal : form_signals)
            ktl::add_signals(klass, {signal}, G_TYPE_INT);
    });
}

GtkWidget *tvk_job_usr_var_new() {
    return GTK_WIDGET(g_object_new(tvk_job_usr_var_get_type(), nullptr));
}

void tvk_job_usr_var_set_orientation(GtkWidget *widget, int orientation) {
    state(widget).orientation = orientation;
}

void tvk_job_usr_var_set_label_entry_x(GtkWidget *widget, int label_x, int entry_x) {
    state(widget).label_x = label_x;
    state(widget).entry_x = entry_x;
}

bool tvk_job_usr_var_set_script(GtkWidget *widget, cstr script, int mode) {
    if (script.none())
        LogPrint(1, "usr_var_set_script: entry >NULL< 0x%p\n", widget);
    else
        LogPrint(1, "usr_var_set_script: entry 0x%p >%s<\n", widget, script.c_str());
    ktl::ref keep(widget);
    bool has_file = !script.empty() && check_file_exist_read(script) == 0;
    // The job's own file is tried first. If it is missing, cannot be loaded or builds an
    // incomplete form, the built-in script follows, and its build clears what the first attempt
    // left.
    if (!(has_file && build(widget, ktl_script_load_from_file(script)))
        && !build(widget, ktl_script_load_from_mem(job_var_script))) {
        ktl::report("usr_var_set_script: ERROR: load script file\n");
        tvk_status_msg_box(widget, TVK_STATUS_ERROR, lingo_get_string("job", "ERROR: load script file"));
        return false;
    }
    // Must follow the build, because the handlers are tied to the new script and the clearing
    // removes the earlier ones.
    pass_signals_on(widget);
    // The mode is also stored, so that take_over can return to it.
    send_mode(widget, state(widget).mode = mode);
    gtk_widget_show_all(widget);
    // Signals sent during the setup may have set the box. Forgetting it makes the getters give
    // none until the form sends another.
    state(widget).text_cfg_box = nullptr;
    LogPrint(1, "usr_var_set_script: exit 0x%p\n", widget);
    return true;
}

// The order matters: first the handlers, so that dying widgets reach none of them, then the
// widgets, and last the script they were built from.
void tvk_job_usr_var_clr_script(GtkWidget *widget) {
    ktl_script_signal_rem_dst(widget);
    ktl::destroy_children(widget);
    state(widget).script.reset();
}

const char *tvk_get_default_job_index_script() {
    return job_var_script;
}

bool tvk_job_usr_var_is_disable_create_button(GtkWidget *widget) {
    const ktl_script_t *script = state(widget).script.get();
    return script && ktl_script_get_int(*script->tree, "disable_create_button", 0);
}

bool tvk_job_usr_var_set_cfg(GtkWidget *widget, ktl_cfg_t *cfg) {
    return send_with_cfg(widget, "signal-usr-var-set-cfg", cfg) == 0;
}

void tvk_job_usr_var_get_cfg(GtkWidget *widget, ktl_cfg_t *cfg) {
    send_with_cfg(widget, "signal-usr-var-get-cfg", cfg);
}

// The edit mode holds just while the fields are filled. A form in create mode is sent "mode=edit",
// then the values, then "mode=create" again.
void tvk_job_usr_var_take_over(GtkWidget *widget, ktl_cfg_t &cfg) {
    ktl::ref keep(widget);
    send_mode(widget, JOB_USR_VAR_EDIT);
    tvk_job_usr_var_get_cfg(widget, &cfg);
    send_mode(widget, state(widget).mode);
}

void tvk_job_usr_var_set_focus(GtkWidget *widget) {
    send(widget, "signal-usr-var-focus");
}

void tvk_job_usr_var_confirm(GtkWidget *widget) {
    send(widget, "signal-usr-var-confirm");
}

void tvk_job_usr_var_clear(GtkWidget *widget) {
    send(widget, "signal-usr-var-clear");
}

// None too when the remembered box has been destroyed.
std::optional<std::string> tvk_job_usr_var_get_val(GtkWidget *widget) {
    GtkWidget *box = state(widget).text_cfg_box.get();
    return box ? trimmed(scr_cfg_box_get_val(box)) : std::nullopt;
}

std::optional<std::string> tvk_job_usr_var_get_var_val(GtkWidget *widget, cstr var) {
    GtkWidget *box = state(widget).text_cfg_box.get();
    return box ? trimmed(scr_cfg_box_get_var_val(box, var)) : std::nullopt;
}

// Not trimmed, so blanks in the data are kept.
std::optional<std::string> tvk_job_usr_var_get_data(GtkWidget *widget) {
    GtkWidget *box = state(widget).text_cfg_box.get();
    return box ? cstr(scr_cfg_box_get_data(box)).not_empty() : std::nullopt;
}
