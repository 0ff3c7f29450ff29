/*
 * Turns an item's attributes into things GTK can show: pictures, icons, tooltips, keys and
 * readable text. An image name goes through find_picture, first in the script's folder and then in
 * the active icon folder; a still picture comes from a cache that lasts as long as the program,
 * while a moving GIF is loaded anew for each widget. The functions for tooltip, key and unattached
 * widgets work on item.widget, so a builder has to set it before calling them.
 */
#include "gui/script/builder_helpers.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/signals/key_press.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

#include <map>
#include <tuple>

namespace {

constexpr int largest_picture = 4096; // in pixels

// Tries the endings in their order and takes the first that names a regular file; with "save", ""
// and ".svg" that is "save" before "save.svg".
std::optional<std::string> find_picture(cstr folder, cstr name, std::initializer_list<const char *> endings) {
    if (folder.empty())
        return std::nullopt;
    for (const char *ending : endings)
        if (auto path = tvk_path_to_unix(gen_path({folder, name}) + ending);
            g_file_test(path.c_str(), G_FILE_TEST_IS_REGULAR))
            return path;
    return std::nullopt;
}

// A sidebar shows the same few pictures on hundreds of buttons, and is rebuilt often.
GdkPixbuf *still_picture(const std::string &path, int width, int height) {
    // Entries are never dropped, so a file that changes on disk keeps its old picture until the
    // program ends. There is no lock: stay on one thread.
    static std::map<std::tuple<std::string, int, int>, ktl::ref<GdkPixbuf>> loaded;
    // A new key gets an empty entry at once. A failed load leaves it empty, so the next call tries
    // the file again and logs again.
    auto &picture = loaded[{path, width, height}];
    if (!picture) {
        GError *error = nullptr;
        picture =
            ktl::ref<GdkPixbuf>::adopt(gdk_pixbuf_new_from_file_at_size(path.c_str(), width, height, &error));
        if (!picture)
            LogPrint(1, "ktl_script_image_new_from_file ERROR load >%s< %s\n", path.c_str(),
                     error ? error->message : "");
        g_clear_error(&error);
    }
    // Borrowed: the cache keeps its reference, and each image widget takes its own.
    return picture.get();
}

} // namespace

GtkWidget *ktl_script_image_new_from_file(const ktl_script_t &script, cstr name, int width, int height) {
    if (name.empty()) {
        scr_print("ktl_script_image_new_from_file: WARNING: no image name\n");
        return nullptr;
    }
    auto path = find_picture(script.path_top, name, {"", ".svg", ".png", ".gif"});
    if (!path && KTL_ENV)
        path = find_picture(KTL_ENV->path_icon_active, name, {".svg", ".png", ".gif"});
    if (!path)
        return nullptr;

    // A moving GIF keeps its own size. One with a single frame goes on to the scaled path below.
    if (path->ends_with(".gif")) {
        auto film =
            ktl::ref<GdkPixbufAnimation>::adopt(gdk_pixbuf_animation_new_from_file(path->c_str(), nullptr));
        if (film && !gdk_pixbuf_animation_is_static_image(film.get()))
            return gtk_image_new_from_animation(film.get());
    }
    // Replaces the height too: -1 by 40 becomes icon_w by icon_h.
    if (width < 1) {
        width = global_prop.icon_w;
        height = global_prop.icon_h;
    }
    // With height -1 only the width limits the picture, which keeps its proportions; a width of
    // 10000 is cut to 4096.
    GdkPixbuf *picture = still_picture(*path, std::min(width, largest_picture),
                                       height < 1 ? -1 : std::min(height, largest_picture));
    return picture ? gtk_image_new_from_pixbuf(picture) : nullptr;
}

std::optional<std::string> ktl_script_get_icon(const ktl_script_item_t &item, cstr signal) {
    // An "icon" that is present but empty gives none, which lets an item suppress the icon of its
    // signal.
    if (auto own = ktl_script_get_str(item, "icon"))
        return cstr(own).not_empty();
    return signal.empty() ? std::nullopt : cstr(script_signal_get_properties(signal).icon).not_empty();
}

GtkWidget *ktl_script_get_icon_image(const ktl_script_item_t &item, cstr signal) {
    // Once "image" is present it decides alone: if its file is not found the result is null,
    // without falling back to the icon.
    if (auto file = ktl_script_get_str(item, "image"))
        return ktl_script_image_new_from_file(*item.script, file, ktl_script_get_int(item, "image_w", -1),
                                              ktl_script_get_int(item, "image_h", -1));
    auto icon = ktl_script_get_icon(item, signal);
    return icon ? icon_get(icon) : nullptr;
}

void ktl_script_check_set_tooltip(const ktl_script_item_t &item) {
    if (auto text = ktl::shown_text(item, "tooltip"))
        gtk_widget_set_tooltip_text(item.widget, text->c_str());
}

void ktl_script_check_add_key(const ktl_script_item_t &item, cstr signal) {
    if (!item.script->accel_group || signal.empty())
        return;
    const auto &properties = script_signal_get_properties(signal);
    bool own = !ktl_script_get_int(item, "hotkey_enable", 1);
    // 0 stands for no key, so an item with "hotkey_enable" 0 and no "key" gets no accelerator at
    // all.
    guint key = own ? ktl_script_get_uint(item, "key").value_or(0) : properties.key;
    int modifier = own ? ktl_script_get_int(item, "modifier", 0) : properties.modifier;
    const ktl::key_press press = ktl::key_press{key, unsigned(modifier)}.plain();
    if (key)
        gtk_widget_add_accelerator(item.widget, "activate", item.script->accel_group, press.key,
                                   GdkModifierType(press.state), GTK_ACCEL_VISIBLE);
}

std::optional<std::string> ktl::shown_text(const ktl_script_item_t &item, cstr id) {
    auto text = ktl_script_get_str(item, id);
    return text ? std::optional(valid_utf8(*text)) : std::nullopt;
}

void ktl::keep_unattached(ktl_script_item_t &item) {
    // Sinking the floating reference makes the item an owner. The deleter destroys the widget
    // first, so that others let go of it, and then gives up this reference.
    item.data = std::shared_ptr<void>(g_object_ref_sink(item.widget), [](void *widget) {
        gtk_widget_destroy(static_cast<GtkWidget *>(widget));
        g_object_unref(widget);
    });
}
