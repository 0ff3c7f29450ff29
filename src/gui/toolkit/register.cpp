/*
 * Fills ui_port with functions that use GTK, so that callers of that table need no windows of
 * their own. The three that open a box go through on_main_thread and use its result; their
 * closures refer to the caller's arguments, which live until the call returns. The two for colours
 * answer directly.
 */
#include "gui/toolkit/register.h"

#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/ktl_remote_ctrl.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

namespace {

// Each may be called by any thread.

void message(cstr text, unsigned flags) {
    ktl::on_main_thread([&] { return tvk_popup_run(tvk_status_msg_box(nullptr, flags, text), nullptr); });
}

int question(cstr text, const std::vector<ktl::ui_answer> &answers, int otherwise) {
    // -1 stands for no answer, whether the call gave no result or the box returned it. No entry of
    // `answers` may therefore use -1 as its id.
    int id = ktl::on_main_thread([&] {
                 return tvk_status_ask(nullptr, tvk_status_get_icon(TVK_STATUS_QUESTION), text, answers);
             }).value_or(-1);
    return id == -1 ? otherwise : id;
}

std::optional<std::string> save_file(cstr title, cstr name, cstr) {
    // The result is an optional within an optional; value_or makes one nullopt of both empty
    // cases.
    return ktl::on_main_thread([&] { return file_sel_write(nullptr, title, nullptr, name); })
        .value_or(std::nullopt);
}

ktl::rgb button_color() {
    const GtkStyle *themed =
        gtk_rc_get_style_by_paths(gtk_settings_get_default(), nullptr, nullptr, GTK_TYPE_BUTTON);
    // A theme need not have a style for buttons; GTK's default style then stands in.
    const GdkColor &color = (themed ? themed : gtk_widget_get_default_style())->bg[GTK_STATE_NORMAL];
    return {color.red, color.green, color.blue};
}

std::optional<ktl::rgb> color_by_name(cstr name) {
    GdkColor color;
    if (!gdk_color_parse(name.c_str(), &color))
        return std::nullopt;
    return ktl::rgb{color.red, color.green, color.blue};
}

} // namespace

void ktl::register_toolkit() {
    ui_port.message = message;
    ui_port.question = question;
    ui_port.save_file = save_file;
    ui_port.button_color = button_color;
    ui_port.start_remote_ctrl = ktl_remote_ctrl_server_init;
    ui_port.color_by_name = color_by_name;
}
