/*
 * Builds a dialog for trying out script signals by hand. The left column holds radio buttons that
 * hand a program state to ktl_script_change_state; the rest is a scrolled area with a button for
 * each row of the signal properties table. The widgets are made once, when the dialog is
 * initialised, and the script buttons carry their signal themselves, so no click handler for them
 * is needed here.
 */
#include "gui/ktl/debug/tvk_script_signal_test.h"

#include "gui/dialog/tvk_dialog.h"
#include "gui/script/scr_button.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/layout.h"

namespace {

constexpr std::size_t buttons_a_column = 25;

GtkWidget *state_choice() {
    constexpr std::pair<const char *, const char *> states[] = {{"None", "state-none"},
                                                                {"Test", "state-test"},
                                                                {"Scan ready", "state-scan-ready"},
                                                                {"Scan active", "state-scan-active"},
                                                                {"Job mode", "state-job-mode"},
                                                                {"Viewer", "state-viewer"}};
    GtkWidget *column = ktl::column({}), *button = nullptr;
    // The first pass hands over a null button, which starts a new radio group; each later button
    // joins the group of the one before it.
    for (auto [label, state] : states) {
        button = gtk_radio_button_new_with_label_from_widget(GTK_RADIO_BUTTON(button), label);
        // GTK emits "toggled" both for the button that goes off and for the one that comes on, so
        // the test for active keeps a click to one state change. The first button is already
        // active when it is connected, so opening the dialog changes no state.
        ktl::connect(button, "toggled", button, [button, state = state] {
            if (gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(button)))
                ktl_script_change_state(state);
        });
        ktl::pack(column, {button});
    }
    return column;
}

GtkWidget *signal_button(const script_signal_properties_t &row) {
    // An inactive signal still shows in its place in the table, but as a plain insensitive button
    // with no signal set on it.
    if (!row.active)
        return gtk_widget_new(GTK_TYPE_BUTTON, "label", row.signal, "sensitive", FALSE, "relief",
                              GTK_RELIEF_NONE, nullptr);
    const bool toggles = row.typ == SIGNAL_TYP_TOGGLE || row.typ == SIGNAL_TYP_RADIO;
    GtkWidget *button = toggles ? scr_toggle_button_new() : scr_button_new();
    scr_button_set_label(button, row.signal);
    scr_button_set_signal(button, row.signal);
    if (row.typ == SIGNAL_TYP_RADIO)
        scr_toggle_button_set_radio(button, 1);
    return button;
}

GtkWidget *signal_buttons() {
    GtkWidget *columns = ktl::row({}), *column = nullptr;
    std::size_t count = 0;
    for (const script_signal_properties_t &row : script_signal_get_properties_table()) {
        // The count is tested before it is raised, so rows 0, 25 and 50 each begin a new column,
        // and `column` is set before the first button is packed.
        if (count++ % buttons_a_column == 0)
            ktl::pack(columns, {column = ktl::column({}, 4)});
        ktl::pack(column, {signal_button(row)});
    }
    GtkWidget *window = gtk_scrolled_window_new(nullptr, nullptr);
    gtk_scrolled_window_set_policy(GTK_SCROLLED_WINDOW(window), GTK_POLICY_AUTOMATIC, GTK_POLICY_ALWAYS);
    gtk_scrolled_window_add_with_viewport(GTK_SCROLLED_WINDOW(window), ktl::padded(columns, 6, 6));
    return window;
}

} // namespace

static void tvk_script_signal_test_init(TvkDialog *self) {
    tvk_dialog_set_title(self, "Script Signal Test");
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);
    gtk_window_set_default_size(GTK_WINDOW(self), 1000, 640);
    ktl::pack(tvk_dialog_get_user_area(self),
              {ktl::grow(ktl::row({state_choice(), ktl::grow(signal_buttons())}, 12))});
}

GType tvk_script_signal_test_get_type() {
    return ktl::widget_type<TvkDialog, tvk_script_signal_test_init>(TVK_TYPE_DIALOG, "TvkScriptSignalTest");
}

GtkWidget *tvk_script_signal_test_new() {
    return GTK_WIDGET(g_object_new(tvk_script_signal_test_get_type(), nullptr));
}
