// Fields whose value is typed, or written for the operator: entry, path, command file, date, colour; and the
// line between fields.
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/tvk_time.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "gui/fields/scr_cfg.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/misc.h"

#include <unistd.h>

namespace {

constexpr unsigned timer_ms = 500;

void set_text(ScrCfg *field, cstr text) {
    gtk_entry_set_text(GTK_ENTRY(field->m.entry), ktl::valid_utf8(text.view()).c_str());
}

int characters(ScrCfg *field) {
    return gtk_entry_get_text_length(GTK_ENTRY(field->m.entry));
}

void set_tooltip(GtkWidget *widget, const ktl_script_item_t &item, cstr attribute) {
    if (std::optional<std::string> text = ktl::shown_text(item, attribute))
        gtk_widget_set_tooltip_text(widget, text->c_str());
}

// The number of characters at which the field is complete; 0 for any.
int fix_length(ScrCfg *field, const ktl_script_item_t &item) {
    field->m.length = std::max(ktl_script_get_int(item, "length", 0), 0);
    gtk_entry_set_max_length(GTK_ENTRY(field->m.entry), field->m.length);
    return field->m.length;
}

std::optional<std::string> required_text(const ktl_script_item_t &item, const char *attribute) {
    std::optional<std::string> text = ktl_script_get_str(item, attribute);
    if (!text)
        ktl_script_printf_error(item.script, "ERROR: tvk_%s_script: %s not defined\n", item.element.c_str(),
                                attribute);
    return text;
}

bool fill_entry(ScrCfg *field, ktl_script_item_t &item) {
    auto &m = field->m;
    const int length = ktl_script_get_int(item, "length", 0);
    const int min = length > 0 ? length : ktl_script_get_int(item, "min", 0);
    const int max = std::max(length > 0 ? length : ktl_script_get_int(item, "max", 0), 0); // 0: any length
    scr_cfg_add_entry(field, item, gtk_entry_new(), [field, min, max](const std::string &text) {
        scr_cfg_set_val(field, text);
        if (field->m.typ != SCR_CFG_TYP_INT && min != 0) {
            field->m.length_ok = characters(field) >= min;
            field->m.length = characters(field) == max ? max : 0;
        }
        scr_cfg_changed(field);
    });
    m.length_ok = min <= 0;
    gtk_entry_set_max_length(GTK_ENTRY(m.entry), max);
    gtk_widget_set_sensitive(m.entry, m.editable);
    if (length > 0)
        gtk_widget_set_tooltip_text(
            m.entry,
            ktl::format("%s %d", lingo_get_string("scr_cfg", "Text entry, length ="), length).c_str());
    else if (min != 0)
        gtk_widget_set_tooltip_text(m.entry, ktl::format("%s %d/%s",
                                                         lingo_get_string("scr_cfg", "Text entry, min/max ="),
                                                         min, max ? std::to_string(max).c_str() : "-")
                                                 .c_str());
    return true;
}

void browse(ScrCfg *field, bool for_folder) {
    ktl::weak<ScrCfg> still_there = field;
    const std::string path = gtk_entry_get_text(GTK_ENTRY(field->m.entry));
    std::optional<std::string> chosen =
        for_folder ? dir_sel(field->m.button, nullptr, cstr(path).not_empty())
                   : file_sel_read(field->m.button, nullptr, tvk_split_path(path), tvk_split_file_part(path));
    if (still_there && !cstr(chosen).empty())
        set_text(field, chosen);
}

bool fill_entry_browser(ScrCfg *field, ktl_script_item_t &item) {
    auto &m = field->m;
    scr_cfg_add_entry(field, item, gtk_entry_new(), [field](std::string text) {
        scr_cfg_set_val(field, tvk_path_to_unix(text));
        scr_cfg_changed(field, false);
    });
    std::string label = ktl::shown_text(item, "button_label").value_or(lingo_get_string("scr_cfg", "Browse"));
    m.button = scr_cfg_add(field, gtk_button_new_with_label(label.c_str()));
    set_tooltip(m.button, item, "button_tooltip");
    const bool for_folder = ktl_script_get_str(item, "browse") == "directory";
    ktl::connect(m.button, "clicked", field, [field, for_folder] { browse(field, for_folder); });
    gtk_widget_set_sensitive(m.entry, m.editable);
    gtk_widget_set_sensitive(m.button, m.editable);
    return true;
}

// A file that another program writes for the next job.
struct command_file {
    std::string path;
    bool reading = false;
    std::optional<std::string> taken; // what it held when the form took its values
};

// Lets the whole box load from the file. False when it is not there yet.
bool read_cmd_file(ScrCfg *field, command_file &file) {
    std::optional<std::string> text =
        check_file_exist_read(file.path) == 0 ? tvk_read_file_to_mem(file.path) : std::nullopt;
    auto cfg = text ? ktl_cfg_open(file.path, 0) : nullptr;
    if (!cfg || cfg->error) { // it may be half written
        LogPrint(1, "scr_cfg_cmd_file_read: INFO open ktl_cfg >%s< failed\n", file.path.c_str());
        return false;
    }
    ktl::weak<ScrCfg> still_there = field;
    auto &box = field->m.box->m;
    ktl_script_t *script = box.script;
    const std::string variable = box.ktl_cfg_var;
    void *own = ktl_script_var_get(script, "ktl-cfg-t", variable);
    ktl_script_var_set(script, "ktl-cfg-t", variable, cfg.get());
    file.reading = true;
    ktl_script_signal_send(box.signal_get_cfg, nullptr, {.script = script});
    file.reading = false;
    file.taken = text;
    if (still_there) {
        ktl_script_var_set(script, "ktl-cfg-t", variable, own);
        scr_cfg_changed(field, false);
    }
    return true;
}

bool fill_cmd_file(ScrCfg *field, ktl_script_item_t &item) {
    const std::optional<std::string> name = required_text(item, "file");
    if (!name)
        return false;
    scr_cfg_add_entry(field, item, gtk_entry_new(), [field](std::string text) {
        scr_cfg_set_val(field, text);
        auto &m = field->m;
        const bool was_ok = std::exchange(m.length_ok, m.length == 0 || characters(field) == m.length);
        if (was_ok || m.length_ok)
            scr_cfg_changed(field, false);
    });
    field->m.length_ok = fix_length(field, item) == 0;

    auto file = std::make_shared<command_file>(*name);
    // A form is loaded after it was shown, so the file's turn comes when the main loop runs again.
    auto await = [field, file, waits = ktl_script_get_int(item, "timer", 0) != 0] {
        if (!file->reading)
            field->m.timer.start(waits ? timer_ms : 0, [field, file, waits] {
                const bool is_new = field->m.box->m.script && !field->m.box->m.edit_mode;
                return is_new && !read_cmd_file(field, *file) && waits;
            });
    };
    ktl::connect(field, "show", field, await);
    ktl::connect(field, "cfg_value_changed", field, [field, await] {
        if (field->m.box->m.is_loading)
            await();
    });
    ktl::connect(field, "cfg_confirm", field, [file] {
        if (!file->taken || tvk_read_file_to_mem(file->path) != file->taken) // it is for another job
            return;
        LogPrint(1, "scr_cfg_cmd_file: delete cmd_file >%s<\n", file->path.c_str());
        if (tvk_unlink(file->path) != 0)
            LogPrint(1, "scr_cfg_cmd_file: ERROR: delete cmd_file >%s<\n", file->path.c_str());
    });
    return true;
}

bool fill_date(ScrCfg *field, ktl_script_item_t &item) {
    const std::optional<std::string> format = required_text(item, "format");
    if (!format)
        return false;
    scr_cfg_add_entry(field, item, gtk_entry_new(), [field](std::string text) {
        scr_cfg_set_val(field, text);
        scr_cfg_changed(field, false);
    });
    fix_length(field, item);
    field->m.length = 0; // always complete, and its clock must not take the focus away
    auto write = [field, format] {
        if (!field->m.box->m.edit_mode) // a job or page that exists keeps its date
            set_text(field, snprintf_date(1024, format, std::time(nullptr)));
        return true;
    };
    ktl::connect(field, "show", field, [field, write, runs = ktl_script_get_int(item, "timer", 0)] {
        if (runs && !field->m.timer.is_running())
            field->m.timer.start(timer_ms, write);
        else
            write();
    });
    // A form is loaded after it was shown: a new job would get no date, or that of the job before.
    ktl::connect(field, "cfg_value_changed", field, [field, write] {
        const ktl::ref box(field->m.box);
        if (!std::exchange(box->m.is_loading, false)) // writing leads here again
            return;
        write();
        box->m.is_loading = true;
    });
    return true;
}

bool fill_color(ScrCfg *field, ktl_script_item_t &item) {
    GtkColorButton *button = GTK_COLOR_BUTTON(scr_cfg_add(field, gtk_color_button_new()));
    gtk_widget_set_tooltip_text(GTK_WIDGET(button), lingo_get_string("common", "Choose a colour"));
    auto show = [button](cstr text) {
        if (GdkColor color; gdk_color_parse(text.empty() ? "black" : text.c_str(), &color))
            gtk_color_button_set_color(button, &color);
    };
    auto take = [field, button] {
        GdkColor color;
        gtk_color_button_get_color(button, &color);
        g_autofree char *text = gdk_color_to_string(&color);
        scr_cfg_set_val(field, text);
        scr_cfg_changed(field, false);
    };
    scr_cfg_on_value(field, show);
    ktl::connect(button, "color-set", field, take);
    scr_cfg_on_remote(field, item, [show, take](cstr text) {
        show(text);
        take();
    });
    gtk_widget_set_sensitive(field->m.entry, field->m.editable);
    return true;
}

bool fill_separator(ScrCfg *field, ktl_script_item_t &) {
    field->m.typ = SCR_CFG_TYP_SEPARATOR;
    field->m.ktl_env_var = false;
    gtk_widget_destroy(field->m.label);
    gtk_box_pack_start(GTK_BOX(field), gtk_hseparator_new(), TRUE, TRUE, 0);
    return true;
}

} // namespace

void scr_cfg_add_entry(ScrCfg *field, const ktl_script_item_t &item, GtkWidget *entry,
                       std::function<void(std::string text)> typed) {
    scr_cfg_add(field, entry, true);
    set_tooltip(entry, item, "entry_tooltip");
    gtk_entry_set_invisible_char(GTK_ENTRY(entry), '*');
    gtk_entry_set_visibility(GTK_ENTRY(entry),
                             ktl_script_get_int(item, "visibility", field->m.typ != SCR_CFG_TYP_CRYPT));
    ktl::connect(entry, "changed", field, [entry, typed] { typed(ktl::line_in(entry)); });
    scr_cfg_on_value(field, [field](std::string value) { set_text(field, value); });
    scr_cfg_on_remote(field, item, [field](cstr text) { set_text(field, text); });
}

void ktl::register_text_fields() {
    scr_cfg_register<fill_entry>("cfg_entry", "ScrCfgEntry");
    scr_cfg_register<fill_entry_browser>("cfg_entry_browser", "ScrCfgEntryBrowser");
    scr_cfg_register<fill_cmd_file>("cfg_cmd_file", "ScrCfgCmdFile");
    scr_cfg_register<fill_date>("cfg_date", "ScrCfgDate");
    scr_cfg_register<fill_color>("cfg_color", "ScrCfgColor");
    scr_cfg_register<fill_separator>("cfg_separator", "ScrCfgSeparator");
}
