/*
 * Supplies icons, mouse cursors and window logos from pictures built into the program, and lets
 * the files of an icon theme replace the icons. An icon's name is looked up in two tables, which
 * give the file name; the picture for that file comes from the theme or else from the built-in
 * data, and is kept in decoded until icon_de_init. Cursors and logos do not go through the theme
 * and are made once, on first use, then kept.
 */
#include "gui/toolkit/icon.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <map>
#include <unistd.h>

namespace {

// Several names may share a file, as "info" and "dlg_info" do, and then share one decoded picture.
// The lookup takes the first match, so a repeated name further down would never be reached.
constexpr icon_t icons[] = {
    {"switch-to-ktl", "ICON_switch_to_ktl"},
    {"hotkey", "ICON_hotkey_edit"},
    {"exit", "ICON_exit"},
    {"stop", "ICON_abort_job"},
    {"scan_stop", "ICON_scan_stop"},
    {"delete_file", "ICON_delete"},
    {"save_one_to_file", "ICON_scan"},
    {"save_to_file", "ICON_batch_scan"},
    {"rescan", "ICON_rescan"},
    {"scanner_settings", "ICON_properties"},
    {"tool", "ICON_job_dialog"},
    {"create_job", "ICON_create_job"},
    {"start", "ICON_wait_for_startbutton", 0},
    {"color_auto", "ICON_colormode_auto", 0},
    {"color", "ICON_colormode_truecolor"},
    {"photo", "ICON_colormode_photo"},
    {"indexed8", "ICON_colormode_indexed8"},
    {"binary", "ICON_colormode_lineart"},
    {"grayscale", "ICON_colormode_grayscale"},
    {"crop_descew", "ICON_crop_descew"},
    {"crop", "ICON_crop"},
    {"insert_deleted_file", "ICON_insert_deleted_image"},
    {"test", "ICON_test_icon", 0},
    {"flat", "ICON_docmode_0"},
    {"bookfold", "ICON_docmode_1"},
    {"folder", "ICON_docmode_2"},
    {"fixed_focus", "ICON_docmode_3", 0},
    {"glass_plate", "ICON_docmode_4"},
    {"auto_mode", "ICON_docmode_5"},
    {"v_mode", "ICON_docmode_6"},
    {"fit_to_height", "ICON_fit_to_height"},
    {"fit_to_width", "ICON_fit_to_width"},
    {"fit_to_window", "ICON_fit_to_screen"},
    {"zoom121", "ICON_zoom_original_size"},
    {"zoom_minus", "ICON_zoom_out"},
    {"zoom_plus", "ICON_zoom_in"},
    {"green_right", "ICON_green_right", 0},
    {"ok", "ICON_ok"},
    {"questionmark", "ICON_question_mark"},
    {"rot90", "ICON_rotation_90"},
    {"rot180", "ICON_rotation_180", 0},
    {"rot270", "ICON_rotation_270", 0},
    {"confirm", "ICON_confirm"},
    {"rot90scanner", "ICON_rotation_90_scanner"},
    {"rot180scanner", "ICON_rotation_180_scanner"},
    {"rot270scanner", "ICON_rotation_270_scanner"},
    {"splitting_auto", "ICON_splitting_auto"},
    {"splitting_left", "ICON_splitting_left"},
    {"splitting_no", "ICON_splitting_off"},
    {"splitting_right", "ICON_splitting_right"},
    {"window_count", "ICON_window_count"},
    {"dlg_error", "ICON_dialog_error"},
    {"dlg_warning", "ICON_dialog_warning"},
    {"dlg_question", "ICON_dialog_question"},
    {"dlg_info", "ICON_Information"},
    {"help", "ICON_Help", 0},
    {"file_open", "ICON_browse"},
    {"file_save", "ICON_storewell"},
    {"file_save_as", "ICON_storewell_as"},
    {"send_to_ktl", "ICON_send_to_ktl"},
    {"tvk_fragezeichen", "ICON_question_mark", 0},
    {"bi-dir", "ICON_bidirectional"},
    {"replace", "ICON_replace_mode"},
    {"insert_file", "ICON_insert_mode"},
    {"finalize", "ICON_finalize"},
    {"dpi-mode", "ICON_dpi_mode", 0},
    {"capturepad", "ICON_open_capturepad"},
    {"info", "ICON_Information"},
    {"double_view", "ICON_double_view"},
    {"move_image", "ICON_move_image"},
    {"tool_move", "ICON_tool_move"},
    {"tool_destroy", "ICON_destroy"},
    {"tool_destroy_all", "ICON_destroy_all"},
    {"tool_vsplit", "ICON_tool_split_line_v"},
    {"tool_hsplit", "ICON_tool_split_line_h"},
    {"tool_entire_image", "ICON_tool_entire_image"},
    {"tool_asplit", "ICON_tool_asplit"},
    {"tool_ext_vsplit", "ICON_tool_ext_vsplit"},
    {"tool_ext_hsplit", "ICON_tool_ext_hsplit"},
    {"tool_rect", "ICON_tool_rectangle"},
    {"tool_rectify", "ICON_tool_rectify"},
    {"scan_tool", "ICON_open_scantool"},
    {"single_rescan", "ICON_single_rescan", 0},
    {"docoutput", "ICON_docoutput", 0},
    {"edge", "ICON_edge", 0},
    {"duplex", "ICON_duplex"},
    {"scan-pause", "ICON_scan_pause", 0},
    {"external-image-viewer", "ICON_view"},
    {"job-select", "ICON_job_select"},
    {"job-create-quick", "ICON_create_job_quick"},
    {"job-create-template", "ICON_create_job_templ"},
    {"fullscreen", "ICON_full_screen"},
    {"undo-changes", "ICON_undo_changes"},
    {"close", "ICON_close"},
};

// Used by menus and scripts, but no part of the list that makers of themes get.
constexpr icon_t further_icons[] = {
    {"dlg_ask", "ICON_dialog_question"},
    {"job-delete", "ICON_job_delete"},
    {"job-edit", "ICON_job_dialog"},
    {"properties", "ICON_properties"},
    {"restore-template-settings", "ICON_restore_settings"},
    {"finalize-and-delete", "ICON_finalize_and_delete"},
    {"insert-scan", "ICON_insert_scan"},
    {"replace-scan", "ICON_replace_scan"},
    {"undo_all_changes", "ICON_undo_all_changes"},
    {"duplex_view", "ICON_double_view"},
};

// Hot spots, in the order of the kinds from CURSOR_MAGNIFIER on.
constexpr struct {
    const char *file;
    // Used for both coordinates: 8 means the point (8, 8).
    int hot;
} cursors[] = {
    {"cursor_magnifier", 8},
    {"cursor_4way", 8},
    {"cursor_ns", 8},
    {"cursor_we", 8},
    {"cursor_nesw", 8},
    {"cursor_nwse", 8},
    {"cursor_hsplit", 0},
    {"cursor_vsplit", 0},
    {"cursor_ext_hsplit", 0},
    {"cursor_ext_vsplit", 0},
    {"cursor_rectangle", 0},
    {"cursor_rectify", 0},
    {"cursor_fill_rect", 0},
    {"cursor_fill_border", 0},
    {"cursor_user_format", 0},
    {"cursor_delete_tool", 0},
    {"cursor_hand", 0},
    {"cursor_tool_move", 12},
    {"cursor_rotate_degree", 0},
};
// A kind added to the enum within this range needs a row at the same position here. The assertion
// notices a wrong count, but not a wrong order.
static_assert(std::size(cursors) == CURSOR_BUSY - CURSOR_MAGNIFIER);

// What the build made of an SVG: the lines of an XPM picture, or the bits and the mask of a cursor.
struct picture_t {
    const char *file;
    // Cursors use it as the height too, so their bitmaps must be square.
    int width;
    const char **xpm;
    const char *bits, *mask;
};
#include "pictures.inc"

// Keyed by file, not by icon name. The map owns a reference to each picture, and icon_get_pixbuf
// lends out the pointer.
std::map<std::string, ktl::ref<GdkPixbuf>> decoded;

// The file must be among pictures, because the result of the search is used without a test. A new
// name in the icon, cursor or logo tables therefore needs its picture there.
const picture_t &built_in(cstr file) {
    return *std::ranges::find(pictures, file, [](const picture_t &picture) { return cstr(picture.file); });
}

const icon_t *find_icon(cstr name) {
    // The main table comes first, so its entry wins over one of the same name in further_icons.
    for (std::span<const icon_t> table : {icon_table(), std::span<const icon_t>(further_icons)})
        for (const icon_t &icon : table)
            if (name == icon.name)
                return &icon;
    return nullptr;
}

// Gives null both when the theme has no such file and when the file cannot be decoded; either way
// icon_get_pixbuf falls back to the built-in picture.
GdkPixbuf *load_from_theme(const icon_t &icon) {
    std::string path = icon_theme_file(icon);
    if (path.empty())
        return nullptr;
    g_autoptr(GError) error = nullptr;
    // Scales the picture to fit the configured size and keeps its proportions; the built-in ones
    // are used in the size they have.
    GdkPixbuf *picture =
        gdk_pixbuf_new_from_file_at_size(path.c_str(), global_prop.icon_w, global_prop.icon_h, &error);
    if (!picture)
        LogPrint(1, "icon: ERROR >%s< %s\n", path.c_str(), error ? error->message : "");
    return picture;
}

GdkCursor *make_cursor(int typ) {
    if (typ == CURSOR_BUSY)
        return gdk_cursor_new(GDK_WATCH);
    // The kinds are counted from CURSOR_MAGNIFIER, which is row 0, so a kind below it has no row
    // here.
    auto [file, hot] = cursors[typ - CURSOR_MAGNIFIER];
    const picture_t &picture = built_in(file);
    // Each bitmap is released at the end of the statement that uses it; the finished cursor no
    // longer needs it.
    auto bitmap = [&](const char *bits) {
        return ktl::ref<GdkBitmap>::adopt(
            gdk_bitmap_create_from_data(nullptr, bits, picture.width, picture.width));
    };
    const GdkColor red = {0, 0xffff, 0, 0}, blue = {0, 0, 0, 0xffff};
    // Set bits are drawn red and clear ones blue, in both cases where the mask is set; elsewhere
    // the cursor is transparent.
    return gdk_cursor_new_from_pixmap(bitmap(picture.bits).get(), bitmap(picture.mask).get(), &red, &blue,
                                      hot, hot);
}

} // namespace

std::span<const icon_t> icon_table() {
    return icons;
}

GtkWidget *icon_get(cstr name) {
    // The image takes its own reference to the picture, so it survives icon_de_init. An unknown
    // name is logged, while none is taken as a wish for no icon and passes silently.
    if (GdkPixbuf *picture = icon_get_pixbuf(name))
        return gtk_image_new_from_pixbuf(picture);
    if (!name.none())
        LogPrint(1, "icon_get: WARNING icon >%s< not found\n", name.c_str());
    return nullptr;
}

GdkPixbuf *icon_get_pixbuf(cstr name) {
    const icon_t *icon = find_icon(name);
    if (!icon)
        return nullptr;
    // The first request creates an empty entry, which is filled below. Later ones find it filled,
    // so a changed theme or icon size shows up only after icon_de_init has cleared the map.
    ktl::ref<GdkPixbuf> &kept = decoded[icon->file];
    if (!kept) {
        GdkPixbuf *themed = load_from_theme(*icon);
        kept = ktl::ref<GdkPixbuf>::adopt(themed ? themed : icon_new_built_in(*icon));
    }
    // The pointer is borrowed: a caller must not release it, and needs a reference of its own to
    // use it beyond icon_de_init.
    return kept.get();
}

// Skips both theme and map; the caller owns the new picture.
GdkPixbuf *icon_new_built_in(const icon_t &icon) {
    return gdk_pixbuf_new_from_xpm_data(built_in(icon.file).xpm);
}

std::string icon_theme_file(const icon_t &icon) {
    // Without an environment there is no theme folder to look in, and the empty path leads to the
    // built-in picture.
    if (!KTL_ENV)
        return {};
    // The order matters: when the theme has a file in both formats, the SVG is taken.
    for (const char *extension : {".svg", ".png"})
        if (std::string path = gen_path({KTL_ENV->path_icon_active, icon.file}) + extension; tvk_exists(path))
            return path;
    return {};
}

void icon_de_init() {
    decoded.clear();
}

void icon_list(std::FILE *stream) {
    for (const icon_t &icon : icons)
        std::fprintf(stream, "ICON_FILE_LIST: >%s<\n", icon.file);
}

void cursor_set(GtkWidget *widget, int typ) {
    // Starts out as null pointers; a cursor is made when its kind is first asked for and then
    // shared by the windows that use it.
    static GdkCursor *made[CURSOR_LAST];
    // A widget has no window until it is realized, so a call before that changes nothing and
    // leaves a line in the log.
    if (!widget || !gtk_widget_get_window(widget)) {
        LogPrint(1, "WARNING: cursor_set: no %s\n", widget ? "Window" : "Widget");
        return;
    }
    // Another value, such as CURSOR_NONE, sets a null cursor, with which the window shows that of
    // its parent. The range also guards the index into made.
    bool is_own = typ > CURSOR_NONE && typ < CURSOR_LAST;
    if (is_own && !made[typ])
        made[typ] = make_cursor(typ);
    gdk_window_set_cursor(gtk_widget_get_window(widget), is_own ? made[typ] : nullptr);
}

GList *ktl_get_logo_list() {
    // Built at the first call and handed to later callers as the same list, so they must neither
    // free nor change it.
    static GList *list = nullptr;
    if (!list)
        for (const char *file : {"logo_16", "logo_24", "logo_32", "logo_48", "logo_128"})
            list = g_list_append(list, gdk_pixbuf_new_from_xpm_data(built_in(file).xpm));
    return list;
}
