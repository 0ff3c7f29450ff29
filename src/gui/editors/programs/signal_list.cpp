#include "gui/editors/programs/signal_list.h"

#include "base/text/lingo.h"
#include "common/global_prop.h"
#include "gui/editors/parts.h"
#include "gui/editors/programs/signal_file.h"
#include "gui/script/messages.h"
#include "gui/signals/signal_properties.h"
#include "gui/toolkit/layout.h"

#include <algorithm>

using namespace ktl::editors;

namespace {

enum : unsigned { SIGNAL_FLAG_WORD = 64, SIGNAL_APP_FOCUS = 4 };

} // namespace

struct TvkSignalList {
    GtkVBox parent;
    struct {
        searched_table table;
        unsigned app_select = SIGNAL_APP_ALL;
        mask_t policy = mask_t(SIGNAL_FLAG_USER) | SIGNAL_FLAG_WORD;
    } m;
};

namespace {

enum {
    COL_COUNT,
    COL_APP,
    COL_APP_ID,
    COL_VERSION,
    COL_ICON,
    COL_SIGNAL_TRANSLATED,
    COL_SIGNAL,
    COL_TOOLTIP_TEXT,
    COL_MSG_EDITABLE,
    COL_CMD,
    COL_FLAGS
};

constexpr struct {
    const char *word;
    lingo_text function;
    int cmd, editable;
} words[] = {{"try", lingo_text("hotkey-cmd", "Try"), SIGNAL_HOTKEY_CMD_TRY, 0},
             {"catch", lingo_text("hotkey-cmd", "Catch"), SIGNAL_HOTKEY_CMD_CATCH, 0},
             {"repeat", lingo_text("hotkey-cmd", "Repeat"), SIGNAL_HOTKEY_CMD_REPEAT, 0},
             {"until", lingo_text("hotkey-cmd", "Until"), SIGNAL_HOTKEY_CMD_UNTIL, 1},
             {"pause", lingo_text("hotkey-cmd", "Pause"), SIGNAL_HOTKEY_CMD_PAUSE, 1}};

// Nothing comes of sending these. They have their rows for the programs and signal files that name them.
constexpr std::string_view idle_signals[] = {"signal-test",
                                             "signal-tool-save-image",
                                             "signal-tool-settings",
                                             "signal-tool-set-one-rectangle",
                                             "signal-tool-set-one-hsplit",
                                             "signal-tool-set-one-vsplit",
                                             "signal-tool-set-one-ext-hsplit",
                                             "signal-tool-set-one-ext-vsplit"};

auto &state(GtkWidget *list) {
    return G_TYPE_CHECK_INSTANCE_CAST(list, tvk_signal_list_get_type(), TvkSignalList)->m;
}

bool is_listed(TvkSignalList *self, GtkTreeIter row) {
    auto &m = self->m;
    GtkListStore *store = m.table.store.get();
    auto app = value_at<unsigned>(store, row, COL_APP_ID);
    bool of_all = app == SIGNAL_APP_COMMON || app == SIGNAL_APP_FOCUS || app == SIGNAL_APP_COMMAND;
    return (m.policy == ~mask_t() || value_at<unsigned>(store, row, COL_FLAGS) & m.policy)
           && (of_all || m.app_select == SIGNAL_APP_ALL || m.app_select == app)
           && (m.table.matches(text_at(store, row, COL_SIGNAL))
               || m.table.matches(text_at(store, row, COL_SIGNAL_TRANSLATED)));
}

void append(GtkListStore *store, int count, int cmd, const signal_info &info) {
    std::string function = info.function(), tooltip = info.tooltip_markup();
    gtk_list_store_insert_with_values(
        store, nullptr, -1, COL_COUNT, count, COL_APP, ktl_script_app_id_to_str(info.app), COL_APP_ID,
        info.app, COL_VERSION, info.since_version, COL_ICON, info.picture(), COL_SIGNAL_TRANSLATED,
        (function.empty() ? info.signal : function).c_str(), COL_SIGNAL, info.signal.c_str(),
        COL_TOOLTIP_TEXT, tooltip.empty() ? nullptr : tooltip.c_str(), COL_MSG_EDITABLE,
        info.message_editable, COL_CMD, cmd, COL_FLAGS, info.flags, -1);
}

void add_columns(GtkWidget *view) {
    bool maker = global_prop.tvk_mode;
    if (maker)
        add_column(view, lingo_get_string("signal-edit", "Cnt"), COL_COUNT, true);
    add_column(view, lingo_get_string("signal-edit", "App"), COL_APP, true);
    if (maker)
        add_column(view, lingo_get_string("signal-edit", "Version"), COL_VERSION, true);
    add_column(view, lingo_get_string("signal-edit", "Icon"), COL_ICON, false, shown_as::picture);
    add_column(view, lingo_get_string("signal-edit", "Function"), COL_SIGNAL_TRANSLATED, true);
    if (maker) {
        add_column(view, lingo_get_string("signal-edit", "Signal"), COL_SIGNAL, true);
        add_column(view, lingo_get_string("signal-edit", "Msg"), COL_MSG_EDITABLE, true);
    }
    gtk_tree_view_set_tooltip_column(GTK_TREE_VIEW(view), COL_TOOLTIP_TEXT);
}

GtkWidget *app_buttons(TvkSignalList *self) {
    constexpr std::pair<const char *, int> apps[] = {
        {"ALL", SIGNAL_APP_ALL}, {"KTL", SIGNAL_APP_KTL}, {"TOOL", SIGNAL_APP_TOOL}, {"PAD", SIGNAL_APP_PAD}};
    GtkWidget *buttons = ktl::row({}), *radio = nullptr;
    for (auto [name, app] : apps) {
        radio = gtk_radio_button_new_with_label_from_widget(GTK_RADIO_BUTTON(radio), name);
        ktl::pack(buttons, {radio});
        ktl::connect(radio, "toggled", self, [&m = self->m, radio, chosen = app] {
            if (gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(radio))) {
                m.app_select = chosen;
                m.table.refilter();
            }
        });
    }
    return buttons;
}

} // namespace

static void tvk_signal_list_init(TvkSignalList *self) {
    searched_table &table = self->m.table;
    table.create(self, lingo_get_string("common", "Search"),
                 {G_TYPE_INT, G_TYPE_STRING, G_TYPE_UINT, G_TYPE_INT, GDK_TYPE_PIXBUF, G_TYPE_STRING,
                  G_TYPE_STRING, G_TYPE_STRING, G_TYPE_INT, G_TYPE_INT, G_TYPE_UINT},
                 [self](GtkTreeIter row) { return is_listed(self, row); });
    add_columns(table.view);
    gtk_box_set_spacing(GTK_BOX(self), 6);
    ktl::pack(GTK_WIDGET(self), {table.search_line, app_buttons(self), ktl::grow(ktl::scrolled(table.view))});

    auto emitting = [self](const char *signal) { return [=] { g_signal_emit_by_name(self, signal); }; };
    ktl::connect(table.view, "row-activated", self, emitting("signal-append"));
    set_context_menu(table.view, self, [emitting]() -> std::vector<menu_entry> {
        return {{lingo_get_string("common", "Insert"), emitting("signal-insert")},
                {lingo_get_string("common", "Append"), emitting("signal-append")}};
    });
}

GType tvk_signal_list_get_type() {
    return ktl::widget_type<TvkSignalList, tvk_signal_list_init>(
        GTK_TYPE_VBOX, "TvkSignalList", [](gpointer klass) {
            ktl::add_signals(klass, {"signal-insert", "signal-append"});
        });
}

GtkWidget *tvk_signal_list_new() {
    return GTK_WIDGET(g_object_new(tvk_signal_list_get_type(), nullptr));
}

void tvk_signal_list_load(GtkWidget *list, ktl_cfg_t *signals) {
    auto &m = state(list);
    GtkListStore *store = m.table.store.get();
    gtk_list_store_clear(store);
    for (const auto &each : words)
        append(store, 0, each.cmd,
               {.signal = each.word,
                .app = SIGNAL_APP_COMMAND,
                .flags = SIGNAL_FLAG_WORD,
                .since_version = 560,
                .button_text = {.group = each.function.group, .string = each.function.text},
                .message_editable = each.editable});
    int count = 0;
    if (signals)
        ktl_cfg_group_foreach(&signals->item, nullptr, [&](ktl_cfg_handle_t group) {
            signal_info info = read_signal_info(group);
            if (std::ranges::count(idle_signals, info.signal))
                return;
            count += (info.flags & m.policy) != 0;
            append(store, count, SIGNAL_HOTKEY_CMD_SIGNAL, info);
        });
}

void tvk_signal_list_set_policy(GtkWidget *list, mask_t policy) {
    state(list).policy = policy;
    state(list).table.refilter();
}

std::optional<ktl::hotkey_step> tvk_signal_list_get(GtkWidget *list) {
    searched_table &table = state(list).table;
    std::optional<GtkTreeIter> shown = selected_row(table.view);
    if (!shown)
        return std::nullopt;
    GtkTreeIter row = table.in_store(*shown);
    return ktl::hotkey_step{value_at(table.store.get(), row, COL_CMD),
                            text_at(table.store.get(), row, COL_SIGNAL)};
}
