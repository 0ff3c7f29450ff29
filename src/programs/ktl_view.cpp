// The page viewer in a window of its own.
#include "windowed_program.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/ktl_home.h"
#include "gui/scanners/register.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/icon.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/toolbar.h"
#include "gui/toolkit/widget.h"
#include "gui/view/view.h"

#include <algorithm>

namespace {

bool is_among(std::string_view word, std::initializer_list<std::string_view> words) {
    return std::ranges::find(words, word) != words.end();
}

class viewer {
public:
    viewer() {
        GtkWidget *toolbar = gtk_toolbar_new(), *status = tvk_status_new();
        gtk_toolbar_set_style(GTK_TOOLBAR(toolbar), GTK_TOOLBAR_BOTH);
        auto add_button = [&](cstr label, cstr tooltip, cstr icon, auto clicked) {
            ktl::connect(tvk_toolbar_append_element(toolbar, GTK_TOOLBAR_CHILD_BUTTON, nullptr, label,
                                                    tooltip, icon_get(icon)),
                         "clicked", window_, clicked);
        };
        add_button(lingo_get_string("viewer", "Load"), lingo_get_string("viewer", "Load image"), "job-select",
                   [this] { browse(); });
        add_button(lingo_get_string("viewer", "Reload"), lingo_get_string("viewer", "Reload image"), "rescan",
                   [this] { chosen_ ? load(chosen_) : browse(); });

        const auto keys = ktl::ref<GtkAccelGroup>::adopt(gtk_accel_group_new());
        gtk_window_add_accel_group(GTK_WINDOW(window_), keys.get());
        tvk_view_set_accel_keys(view_, keys.get());
        tvk_view_create_toolbar_top(view_, VIEW_APP_VIEWER);
        tvk_view_set_active_tool(view_, TOOL_MOVE_IMAGE, true);
        tvk_view_edit_del(view_);
        tvk_status_set_app(status, VIEW_APP_VIEWER);
        tvk_view_set_status_func(view_, report_ = tvk_default_status_func(status));

        gtk_container_add(GTK_CONTAINER(window_), ktl::column({toolbar, ktl::grow(view_), status}, 0));
        gtk_window_set_title(GTK_WINDOW(window_), "KtlView 0.5 " __DATE__);
        gtk_window_set_default_size(GTK_WINDOW(window_), 800, 600);
        gtk_window_set_position(GTK_WINDOW(window_), GTK_WIN_POS_CENTER);
        ktl::connect(window_, "delete-event", window_, [] {
            ktl::end_main_loops();
            return true;
        });
        gtk_widget_show_all(window_);
        tvk_view_grab_focus(view_);
    }

    // Takes the place of a load that is under way. None empties the view.
    void load(std::optional<std::string> file) {
        chosen_ = file;
        if (file)
            LogPrint(1, "browse_image ->%s<-\n", file->c_str());
        report_("", TVK_STATUS_DISPLAY | TVK_STATUS_NONE); // of the file before
        tvk_view_cleanup(view_);
        tvk_view_set_name(view_, file);
        tvk_view_show(view_, {.image = file.value_or("")});
    }

private:
    void browse() { load(file_sel_read(window_, nullptr, nullptr, nullptr)); }

    GtkWidget *const window_ = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget *const view_ = tvk_view_new("view00", 0);
    status_func_t report_;
    std::optional<std::string> chosen_;
};

} // namespace

int main(int argc, char **argv) {
    auto first_word = [&] { return argc > 1 ? argv[1] : ""; };
    if (is_among(first_word(), {"-?", "-h", "-help", "/?", "/h", "/help"}))
        return 0;
    if (is_among(first_word(), {"-version"})) {
        std::puts("ktl-view version 0.5 date " __DATE__);
        return 0;
    }
    std::printf("%s:%d start\n", __FILE__, __LINE__);
    // The workstation may have folders that the environment does not tell; without them its operator would
    // pass for a new user.
    for (int word = 2; word + 1 < argc; word += 2)
        if (is_among(argv[word], {"-home"}))
            ktl_set_home(argv[word + 1]);
        else if (is_among(argv[word], {"-cfg"}))
            ktl_set_cfg_path(argv[word + 1]);
    ktl::windowed_program program(argc, argv,
                                  {.log_id = "VIEW_LOG_FILE",
                                   .cfg_id = "VIEW_CFG_FILE",
                                   .user_agent = "view_test_prg",
                                   .check_first = true,
                                   .registrations = ktl::register_scanners});
    viewer window;
    if (!is_among(first_word(), {"", "-file", "-image", "-draw", "-view"}))
        window.load(first_word());
    program.run();
}
