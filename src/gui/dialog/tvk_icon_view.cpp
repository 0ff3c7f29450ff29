/*
 * Compares the program's built-in icons with those of the active theme, side by side in a scrolled
 * sheet. The sheet is rebuilt as a whole by refresh, which walks the icon table and makes one row
 * for each icon shown: file name, built-in picture, theme picture. Init, the size buttons and the
 * Refresh button all go through it, and the size buttons first change the width it reads.
 */
#include "base/core/format.h"
#include "base/core/report.h"
#include "common/ktl_env.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/small_dialogs.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"

// A tool for whoever draws a theme; its texts are not translated.
struct TvkIconView {
    TvkDialog parent;
    struct {
        GtkWidget *main_hbox;
        int width = 48;
    } m;
};

namespace {

constexpr int ROWS = 20;
// Lies beyond OK (0) and CANCEL (1), so whoever runs the dialog can tell Close from both.
constexpr int RESPONSE_CLOSE = 2;

GtkWidget *cell(GtkWidget *widget, const char *tip, int width, int height) {
    gtk_widget_set_tooltip_text(widget, tip);
    gtk_widget_set_size_request(widget, width, height);
    return widget;
}

// Takes over the caller's reference. The image holds one of its own, so the picture is freed along
// with the image; pass only a picture that nobody else will release.
GtkWidget *image_of(GdkPixbuf *picture) {
    return gtk_image_new_from_pixbuf(ktl::ref<GdkPixbuf>::adopt(picture).get());
}

// Gives a cell in every case, so the columns stay aligned: a stop sign when the theme has no file,
// the picture when it loads, a "no" sign when loading fails. Loading keeps the proportions: at
// size 48 a picture of 200x100 becomes 48x24, inside a cell that still asks for 48x48.
GtkWidget *theme_picture(const icon_t &icon, int size) {
    std::string file = icon_theme_file(icon);
    if (file.empty()) {
        ktl::report("ICON_VIEW: Missing >%s<\n", icon.file);
        return cell(gtk_image_new_from_stock(GTK_STOCK_MEDIA_STOP, GTK_ICON_SIZE_BUTTON), "Missing icon",
                    size, size);
    }
    g_autoptr(GError) error = nullptr;
    if (GdkPixbuf *picture = gdk_pixbuf_new_from_file_at_size(file.c_str(), size, size, &error)) {
        ktl::report("ICON_VIEW: >%s<\n", file.c_str());
        return cell(image_of(picture), "New icon", size, size);
    }
    std::printf("icon_view %s\n", error ? error->message : "");
    return cell(gtk_image_new_from_stock(GTK_STOCK_NO, GTK_ICON_SIZE_BUTTON), "Error load icon", size, size);
}

void refresh(TvkIconView *self) {
    auto &m = self->m;
    // The old rows have to go first, or the new columns would be added beside them.
    ktl::destroy_children(m.main_hbox);
    GtkWidget *column = nullptr;
    int count = 0;
    for (const icon_t &icon : icon_table()) {
        if (!(icon.flags & 1))
            continue;
        // Entries without the flag were skipped before counting, so the columns fill without gaps:
        // 45 shown icons give columns of 20, 20 and 5. The first shown icon has count 0 and so
        // creates the first column before anything is packed into it.
        if (count++ % ROWS == 0)
            ktl::pack(m.main_hbox, {column = ktl::column({}, 2)});
        GtkWidget *name = gtk_entry_new();
        g_object_set(name, "text", icon.file, "editable", FALSE, nullptr);
        ktl::pack(column,
                  {ktl::row({ktl::own_height(cell(name, "Filename", 180, -1)),
                             cell(image_of(icon_new_built_in(icon)), "Original icon", m.width, m.width),
                             theme_picture(icon, m.width)})});
    }
    // GTK widgets start hidden, and a refresh may come long after the dialog itself was shown.
    gtk_widget_show_all(m.main_hbox);
}

} // namespace

static void tvk_icon_view_init(TvkIconView *self) {
    TvkDialog *dialog = &self->parent;
    const std::string folder = KTL_ENV ? KTL_ENV->path_icon_active : "";
    tvk_dialog_set_title(dialog, "Icon View");
    gtk_window_set_resizable(GTK_WINDOW(self), TRUE);

    self->m.main_hbox = ktl::row({}, 12);
    GtkScrolledWindow *sheet = GTK_SCROLLED_WINDOW(gtk_scrolled_window_new(nullptr, nullptr));
    gtk_scrolled_window_set_policy(sheet, GTK_POLICY_AUTOMATIC, GTK_POLICY_ALWAYS);
    gtk_scrolled_window_add_with_viewport(sheet, ktl::padded(self->m.main_hbox, 6, 6));
    gtk_box_set_homogeneous(GTK_BOX(dialog->m.user_area), FALSE);
    ktl::pack(dialog->m.user_area,
              {ktl::label("Possible Icon Formats: PNG, SVG"),
               ktl::label("User Icon Location: \"" + folder + "\""), ktl::grow(GTK_WIDGET(sheet))});

    // Cancel, unlike quit, also closes the dialog when it was only shown and not run.
    GtkWidget *close = tvk_dialog_add_button(dialog, nullptr, "Close", nullptr,
                                             [dialog] { tvk_dialog_cancel(dialog, RESPONSE_CLOSE); });
    gtk_widget_grab_focus(close);
    // Each button captures its size by value, as the loop variable is gone when it is clicked.
    for (int size : {24, 32, 48, 64})
        tvk_dialog_add_button(dialog, nullptr, ktl::format("%dx%d", size, size), nullptr, [self, size] {
            self->m.width = size;
            refresh(self);
        });
    tvk_dialog_add_button(dialog, nullptr, "Refresh", "Lock for new icons:  " + folder,
                          [self] { refresh(self); });
    refresh(self);
}

GType tvk_icon_view_get_type() {
    return ktl::widget_type<TvkIconView, tvk_icon_view_init>(TVK_TYPE_DIALOG, "TvkIconView");
}

GtkWidget *tvk_icon_view_new() {
    return GTK_WIDGET(g_object_new(tvk_icon_view_get_type(), nullptr));
}
