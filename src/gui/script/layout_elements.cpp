#include "base/files/path.h"
#include "common/ktl_env.h"
#include "gui/script/builder_helpers.h"
#include "gui/script/tvk_script.h"
#include "gui/signals/tvk_status.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_top.h"
#include "gui/toolkit/widget.h"

#include <algorithm>

#include <set>

namespace {

constexpr int largest_size = 16384; // in pixels; X knows no windows of twice that

void request_size(GtkWidget *widget, ktl_script_size_t size) {
    gtk_widget_set_size_request(widget, std::clamp(size.width, -1, largest_size),
                                std::clamp(size.height, -1, largest_size));
}

GtkWidget *new_box(const ktl_script_item_t &item, GtkWidget *(*make)(gboolean, gint)) {
    return make(ktl_script_get_int(item, "homogeneous", 0) != 0,
                std::clamp(ktl_script_get_int(item, "spacing", 0), 0, largest_size));
}

GtkWidget *attach_or_pack(ktl_script_item_t &item, GtkWidget *parent, GtkWidget *child, const char *name) {
    item.widget = child;
    if (!ktl_script_add(*item.script, item, parent, child, name, KTL_SCRIPT_ADD_CONTAINER))
        return child;
    scr_print("tvk_%s_script: ERROR add(1) failed, try box\n", name);
    if (!ktl_script_attach(*item.script, item, parent, child, name, KTL_SCRIPT_ADD_BOX))
        scr_print("tvk_%s_script: ERROR add(2) failed\n", name);
    return item.widget;
}

GtkWidget *tvk_top_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *) {
    int width = ktl_script_get_int(item, "width", 600), height = ktl_script_get_int(item, "height", 480);
    if (script.verbose)
        scr_print("tvk_top_script: tvk_top_new: w=%d h=%d\n", width, height);
    GtkWidget *window = item.widget =
        tvk_top_new(std::min(width, largest_size), std::min(height, largest_size));
    script.flags |= KTL_SCRIPT_OWN_WINDOW;
    gtk_window_set_policy(GTK_WINDOW(window), ktl_script_get_int(item, "allow_shrink", 1),
                          ktl_script_get_int(item, "allow_grow", 1),
                          ktl_script_get_int(item, "auto_shrink", 0));
    if (!(script.flags & KTL_SCRIPT_SIDE_WINDOW))
        ktl::connect(window, "destroy", window, [] { misc_destroy(); });

    if (auto signal = ktl_script_get_str(item, "signal_destroy"))
        ktl_script_signal_add(
            window, signal, [window] { gtk_widget_destroy(window); }, &script);
    auto setup = [] {
        std::puts("tvk_top_setup: signal setup received");
        return 1;
    };
    ktl_script_signal_add(window, ktl_script_get_str(item, "signal_setup", "signal-setup"), setup, &script);

    if (auto title = ktl::shown_text(item, "title"))
        gtk_window_set_title(GTK_WINDOW(window), title->c_str());
    if (auto name = ktl_script_get_str(item, "name"))
        gtk_widget_set_name(window, name->c_str());
    if (ktl_script_get_int(item, "init_accel_group", 0)) {
        script.accel_group = gtk_accel_group_new();
        item.data = std::shared_ptr<void>(script.accel_group, g_object_unref);
    }
    if (script.accel_group)
        gtk_window_add_accel_group(GTK_WINDOW(window), script.accel_group);
    return window;
}

// A heading and space set a group apart, not a line around it.
GtkWidget *new_frame(const ktl_script_item_t &item) {
    GtkWidget *frame = gtk_frame_new(nullptr);
    gtk_frame_set_shadow_type(GTK_FRAME(frame), GTK_SHADOW_NONE);
    if (auto text = ktl::shown_text(item, "label"); !cstr(text).empty()) {
        GtkWidget *heading = ktl::label(text, "heading");
        gtk_misc_set_padding(GTK_MISC(heading), 0, 6);
        gtk_widget_show(heading);
        gtk_frame_set_label_widget(GTK_FRAME(frame), heading);
    }
    request_size(frame, {.width = ktl_script_get_int(item, "width", -1)});
    return frame;
}

GtkWidget *tvk_frame_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    return attach_or_pack(item, parent, new_frame(item), "frame");
}

GtkWidget *tvk_frame_top_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    return parent ? tvk_frame_script(script, item, parent) : item.widget = new_frame(item);
}

GtkWidget *tvk_hbox_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    return ktl_script_attach(script, item, parent, new_box(item, gtk_hbox_new), "hbox");
}

GtkWidget *tvk_vbox_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    return ktl_script_attach(script, item, parent, new_box(item, gtk_vbox_new), "vbox");
}

GtkWidget *tvk_box_skv_par_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    return ktl_script_attach(script, item, parent, gtk_vbox_new(TRUE, 0), "box_skv_par");
}

GtkWidget *tvk_notebook_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (!GTK_IS_CONTAINER(parent))
        ktl_script_printf_error(&script, "%s: ERROR: parent must be a GTK_BOX or GTK_CONTAINER\n", __func__);
    GtkWidget *notebook = gtk_notebook_new();
    g_object_set(notebook, "homogeneous", gboolean(ktl_script_get_int(item, "homogeneous", 0) != 0),
                 "scrollable", gboolean(ktl_script_get_int(item, "scrollable", 0) != 0), "enable-popup", TRUE,
                 nullptr);
    return attach_or_pack(item, parent, notebook, "notebook");
}

GtkWidget *tvk_notebook_vbox_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *page = item.widget = new_box(item, gtk_vbox_new);
    gtk_container_set_border_width(GTK_CONTAINER(page), 12);
    if (GTK_IS_NOTEBOOK(parent)) {
        auto text = ktl::shown_text(item, "label");
        gtk_notebook_insert_page(GTK_NOTEBOOK(parent), page, text ? gtk_label_new(text->c_str()) : nullptr,
                                 ktl_script_get_int(item, "position", -1));
    } else {
        ktl_script_printf_error(&script, "%s: ERROR: parent must be a GTK_NOTEBOOK\n", __func__);
        ktl::keep_unattached(item);
    }
    return page;
}

GtkWidget *tvk_label_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    auto text = ktl::shown_text(item, ktl_script_get_attr(item, "name") ? "name" : "text");
    if (!text)
        scr_print("tvk_label_script: WARNING: no name given\n");
    item.widget = ktl::label(text.value_or("Unknown label"));
    ktl_script_check_set_tooltip(item);
    request_size(item.widget, ktl_script_get_wh(item).value_or(ktl_script_size_t{}));
    return ktl_script_attach(script, item, parent, item.widget, "label");
}

GtkWidget *tvk_status_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *status = ktl_script_attach(script, item, parent, tvk_status_new(), "status");
    if (auto signal = ktl_script_get_str(item, "signal"); signal && status)
        ktl_script_signal_add(status, signal, tvk_status_msg_script_signal, &script);
    return status;
}

GtkWidget *tvk_image_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    if (GtkWidget *image = ktl_script_image_new_from_file(script, ktl_script_get_str(item, "file")))
        return ktl_script_attach(script, item, parent, image, "image");
    ktl_script_printf_error(&script, "ERROR: tvk_image_script: image file missing\n");
    return nullptr;
}

GtkWidget *tvk_dir_sel_script(ktl_script_t &, ktl_script_item_t &, GtkWidget *parent) {
    return parent;
}

// The chooser runs while the script is built, and the window may go meanwhile.
GtkWidget *choose_file(const ktl_script_item_t &item, GtkWidget *parent, bool to_write) {
    ktl::weak still_there(parent);
    auto title = ktl::shown_text(item, ktl_script_get_attr(item, "entry") ? "entry" : "title");
    auto folder = ktl_script_get_str(item, "path");
    if (auto file = to_write ? file_sel_write(nullptr, title, folder, nullptr)
                             : file_sel_read(nullptr, title, folder, nullptr))
        std::printf("file >%s<\n", file->c_str());
    return still_there.get();
}

GtkWidget *tvk_file_sel_read_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    return ktl_script_get_attr(item, "signal") ? choose_file(item, parent, false) : parent;
}

GtkWidget *tvk_file_sel_write_script(ktl_script_t &, ktl_script_item_t &item, GtkWidget *parent) {
    return choose_file(item, parent, true);
}

GtkWidget *tvk_script_container_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    static std::set<std::pair<std::string, std::string>> being_built; // file and root
    if (!KTL_ENV) {
        scr_print("tvk_script_container_script: ERROR no ktl_env\n");
        return nullptr;
    }
    std::string name = ktl_script_get_str(item, "script", "");
    const std::pair part(tvk_add_file_ext(gen_path({KTL_ENV->path_view_custom, name}), "ktl-scr"),
                         ktl_script_get_str(item, "root", name));
    if (name.empty() || !being_built.insert(part).second) {
        ktl_script_printf_error(&script, "%s: ERROR: line %s %s\n", __func__, item.info.c_str(),
                                name.empty() ? "script missing" : "script includes itself");
        return nullptr;
    }
    GtkWidget *box = tvk_script_from_file(part.first, part.second, nullptr);
    being_built.erase(part);
    if (auto size = ktl_script_get_wh(item); size && (size->width > 0 || size->height > 0))
        request_size(box, *size);
    return ktl_script_attach(script, item, parent, box, "script_container");
}

} // namespace

void ktl::register_layout_elements() {
    static constexpr std::pair<const char *, ktl_script_builder> builders[] = {
        {"top", tvk_top_script},
        {"frame", tvk_frame_script},
        {"frame_top", tvk_frame_top_script},
        {"hbox", tvk_hbox_script},
        {"vbox", tvk_vbox_script},
        {"box_skv_par", tvk_box_skv_par_script},
        {"notebook", tvk_notebook_script},
        {"notebook_vbox", tvk_notebook_vbox_script},
        {"label", tvk_label_script},
        {"status", tvk_status_script},
        {"image", tvk_image_script},
        {"dir_sel", tvk_dir_sel_script},
        {"file_sel_read", tvk_file_sel_read_script},
        {"file_sel_write", tvk_file_sel_write_script},
        {"script_container", tvk_script_container_script}};
    for (auto [element, builder] : builders)
        ktl_script_register_element(element, builder);
}
