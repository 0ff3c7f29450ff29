/*
 * Asks for a number in a small modal dialog and waits for the answer in a loop of its own. A key
 * filter keeps most unsuitable characters out, but pasted text gets past it, so the text is parsed
 * and checked again on OK. Cancelling and an unreadable number both give an empty result.
 */
#include "gui/parameters/value_dialog.h"

#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "gui/parameters/settings_lingo.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <cmath>
#include <gdk/gdkkeysyms.h>

namespace ktl {

namespace {

// Keys that write nothing, such as the arrows, all pass.
bool is_refused(const GdkEventKey &event) {
    gunichar character = gdk_keyval_to_unicode(event.keyval);
    // Alt combinations pass, so that the mnemonics of the buttons work.
    if (!g_unichar_isprint(character) || event.state & GDK_MOD1_MASK)
        return false;
    std::u32string_view accepted = event.state & GDK_CONTROL_MASK ? U"avx" : U"+,-./0123456789\\";
    return accepted.find(character) == accepted.npos;
}

// "+1 250,5" becomes 1250.5. Blanks go first, so that a plus behind them is still found at the
// start. The comparison also turns NaN away.
std::optional<double> read_number(std::string text) {
    std::ranges::replace(text, ',', '.');
    std::erase(text, ' ');
    auto number = parse_double(std::string_view(text).substr(text.starts_with('+')));
    return number && std::abs(*number) < 1e9 ? number : std::nullopt;
}

} // namespace

std::optional<double> ask_slider_value(GtkWidget *parent, cstr setting, cstr text, bool typed) {
    const char *tip = nullptr;
    std::string title = setting.empty() ? lingo_get_string("setting", "Scale Value")
                                        : valid_utf8(settings_lingo_get_short(setting, nullptr, &tip));
    // The reference keeps the dialog's memory valid if its parent is destroyed, and the dialog
    // with it, while the loop runs.
    ref dialog(gtk_dialog_new_with_buttons(
        title.c_str(), window_of(parent), GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT),
        lingo_get_string("common", "_Ok"), GTK_RESPONSE_OK, lingo_get_string("common", "_Cancel"),
        GTK_RESPONSE_CANCEL, nullptr));
    gtk_window_set_position(GTK_WINDOW(dialog.get()), GTK_WIN_POS_MOUSE);
    gtk_container_set_border_width(GTK_CONTAINER(dialog.get()), 6);

    GtkWidget *entry = gtk_entry_new();
    gtk_widget_set_name(entry, "slider-value");
    gtk_widget_set_tooltip_text(entry, tip);
    gtk_entry_set_text(GTK_ENTRY(entry), text.c_str());
    pack(gtk_dialog_get_content_area(GTK_DIALOG(dialog.get())), {padded(entry, 5, 5)});

    modal_loop loop;
    std::optional<double> number;
    auto respond = [&](int response) {
        if (response == GTK_RESPONSE_OK)
            number = read_number(gtk_entry_get_text(GTK_ENTRY(entry)));
        loop.quit(response);
    };
    connect(dialog.get(), "response", dialog.get(), respond);
    connect(entry, "activate", dialog.get(), [&] { respond(GTK_RESPONSE_OK); });
    connect(entry, "key-press-event", dialog.get(), [](GdkEventKey *event) { return is_refused(*event); });

    gtk_widget_show_all(dialog.get());
    gtk_widget_grab_focus(entry);
    // Taking the focus selects the text, so the next key would replace the digit that opened the
    // dialog.
    if (typed)
        gtk_editable_set_position(GTK_EDITABLE(entry), -1);
    loop.run_shown(dialog.get(), GTK_RESPONSE_CANCEL);
    gtk_widget_destroy(dialog.get());
    return number;
}

} // namespace ktl
