/*
 * Builds a notebook with one hotkey editor per program and ties each editor to a fixed file name
 * in a job's folder. The pairs of editor and file, made once when the widget is set up, drive the
 * signal connections, the loading and the saving. Saving lets the editors write first and then
 * adds an empty file where a program still has none. The folder is passed in with each call and
 * not kept.
 */
#include "gui/editors/keys/hotkey_page.h"

#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/editors/keys/tvk_hotkey.h"
#include "gui/signals/convert_hotkey.h"
#include "gui/signals/hotkey.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/widget.h"

struct TvkHotkeyPage {
    GtkHBox parent;
    struct {
        std::vector<std::pair<GtkWidget *, const char *>> editors; // each with its file
    } m;
};

namespace {

// The order here is the order of the tabs, so the first entry is the tab that opens.
constexpr struct {
    lingo_text tab;
    int app;
    const char *file;
} programs[] = {{lingo_text("job", "KTL"), HOTKEY_APP_KTL, "ktl-hotkeys"},
                {lingo_text("job", "Capture Pad"), HOTKEY_APP_PAD, "pad-hotkeys"},
                {lingo_text("job", "Scan Tool"), HOTKEY_APP_TOOL, "tool-hotkeys"}};

auto &editors_of(GtkWidget *page) {
    return G_TYPE_CHECK_INSTANCE_CAST(page, tvk_hotkey_page_get_type(), TvkHotkeyPage)->m.editors;
}

} // namespace

static void tvk_hotkey_page_init(TvkHotkeyPage *self) {
    GtkNotebook *notebook = GTK_NOTEBOOK(gtk_notebook_new());
    g_object_set(notebook, "homogeneous", TRUE, "scrollable", TRUE, "enable-popup", TRUE, nullptr);
    for (const auto &program : programs) {
        GtkWidget *editor = tvk_hotkey_new();
        tvk_hotkey_set_app(editor, program.app);
        gtk_container_set_border_width(GTK_CONTAINER(editor), 12);
        gtk_notebook_append_page(notebook, editor, gtk_label_new(program.tab.str()));
        self->m.editors.emplace_back(editor, program.file);
    }
    ktl::pack(GTK_WIDGET(self), {ktl::grow(GTK_WIDGET(notebook))});
    gtk_widget_show_all(GTK_WIDGET(notebook));
    // GTK does not switch to a page whose child is hidden, so the editors are shown before this
    // can run.
    ktl::connect(self, "show", self, [notebook] { gtk_notebook_set_current_page(notebook, 0); });
}

GType tvk_hotkey_page_get_type() {
    return ktl::widget_type<TvkHotkeyPage, tvk_hotkey_page_init>(GTK_TYPE_HBOX, "TvkHotkeyPage");
}

GtkWidget *tvk_hotkey_page_new() {
    return GTK_WIDGET(g_object_new(tvk_hotkey_page_get_type(), nullptr));
}

void tvk_hotkey_page_on_changed(GtkWidget *page, std::function<void()> changed) {
    for (auto [editor, file] : editors_of(page))
        ktl::connect(editor, "hotkey_changed", page, changed);
}

void tvk_hotkey_page_read_files(GtkWidget *page, cstr dir) {
    for (auto [editor, file] : editors_of(page))
        tvk_hotkey_load_file(editor, gen_path({dir, file}));
}

int tvk_hotkey_page_write_files(GtkWidget *page, cstr dir) {
    // Or-ing the results lets the remaining files be written after one fails: 0, 1, 0 gives 1.
    int failed = 0;
    for (auto [editor, file] : editors_of(page))
        failed |= tvk_hotkey_write_file(editor, gen_path({dir, file}));
    // A job without one of them would open with an error each time.
    for (const auto &program : programs)
        if (std::string file = gen_path({dir, program.file}); check_file_exist_read(file) == 1) {
            // An editor that failed to load and has no rows returns 0 without writing, so its file
            // can still be absent here.
            auto none = hotkey_new();
            none->app = program.app;
            failed |= hotkey_write_file(*none, file);
        }
    return failed;
}
