/*
 * Keeps two parallel lists: rows with text and value, and a GTK list store with the text alone for
 * display. Row n of one is row n of the other, so the active index of the combo leads straight to
 * the value, and adding or clearing must touch both. Users fill the combo, choose a row by its
 * value and read the value back when "par-changed" comes.
 */
#include "gui/parameters/tvk_par_combo.h"

#include "base/core/ascii.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <vector>

struct TvkParCombo {
    GtkComboBox parent;
    struct row {
        std::string text, value; // the value as the scanner spells it, whatever its encoding
    };
    struct {
        std::vector<row> rows;
        ktl::ref<GtkListStore> store;
    } m;
};

static auto &state_of(GtkWidget *combo) {
    return G_TYPE_CHECK_INSTANCE_CAST(combo, tvk_par_combo_get_type(), TvkParCombo)->m;
}

static void tvk_par_combo_init(TvkParCombo *self) {
    self->m.store = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(1, G_TYPE_STRING));
    // GTK emits "changed" for a choice made by the program too, so "par-changed" does not prove a
    // click.
    ktl::connect(self, "changed", self, [self] { g_signal_emit_by_name(self, "par-changed"); });
}

GType tvk_par_combo_get_type() {
    return ktl::widget_type<TvkParCombo, tvk_par_combo_init>(
        GTK_TYPE_COMBO_BOX, "TvkParCombo", [](gpointer klass) { ktl::add_signals(klass, {"par-changed"}); });
}

GtkWidget *tvk_par_combo_new() {
    GtkWidget *combo = GTK_WIDGET(g_object_new(tvk_par_combo_get_type(), "focus-on-click", FALSE, nullptr));
    gtk_combo_box_set_model(GTK_COMBO_BOX(combo), GTK_TREE_MODEL(state_of(combo).store.get()));
    GtkCellRenderer *cell = gtk_cell_renderer_text_new();
    gtk_cell_layout_pack_start(GTK_CELL_LAYOUT(combo), cell, TRUE);
    gtk_cell_layout_add_attribute(GTK_CELL_LAYOUT(combo), cell, "text", 0);
    return combo;
}

void tvk_par_combo_add(GtkWidget *combo, cstr text, cstr value) {
    auto &m = state_of(combo);
    // GTK needs UTF-8, so the text is made valid for display, while the value keeps its bytes for
    // comparing and writing back.
    m.rows.push_back({ktl::valid_utf8(text.view()), value.str()});
    gtk_list_store_insert_with_values(m.store.get(), nullptr, -1, 0, m.rows.back().text.c_str(), -1);
}

void tvk_par_combo_clear(GtkWidget *combo) {
    auto &m = state_of(combo);
    // Deselected while the rows still exist, so a handler that asks for the value now gets none
    // instead of an index into emptied rows.
    gtk_combo_box_set_active(GTK_COMBO_BOX(combo), -1);
    gtk_list_store_clear(m.store.get());
    m.rows.clear();
}

void tvk_par_combo_set_active_par(GtkWidget *combo, cstr value) {
    const auto &rows = state_of(combo).rows;
    auto row = std::ranges::find_if(
        rows, [&](const auto &each) { return ktl::equal_ignoring_case(each.value, value.view()); });
    // With the values "Auto", "Off" and "On", "off" gives 1 and an unknown "none" gives 0.
    int index = row == rows.end() ? 0 : int(row - rows.begin());
    // An empty combo stays without a choice, and a row that is active already is not set again, so
    // no signal goes out.
    if (!rows.empty() && index != gtk_combo_box_get_active(GTK_COMBO_BOX(combo)))
        gtk_combo_box_set_active(GTK_COMBO_BOX(combo), index);
}

std::optional<std::string> tvk_par_combo_get_active_par(GtkWidget *combo) {
    int index = gtk_combo_box_get_active(GTK_COMBO_BOX(combo));
    return index < 0 ? std::nullopt : std::optional(state_of(combo).rows[index].value);
}

bool tvk_par_combo_search(GtkWidget *combo, cstr text) {
    return std::ranges::any_of(state_of(combo).rows, [&](const auto &row) {
        return ktl::contains_lowered(row.text, text) || ktl::contains_lowered(row.value, text);
    });
}

bool ktl::contains_lowered(cstr text, cstr part) {
    // `part` is compared as it stands, so a capital letter in it matches nothing; an empty one is
    // found in any text.
    g_autofree char *lowered = g_utf8_strdown(valid_utf8(text.view()).c_str(), -1);
    return std::strstr(lowered, part.c_str());
}
