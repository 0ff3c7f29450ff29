// The named signals of the image manager. Every handler gives 0 for success.
#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/text/min_lex.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/img-mng/img_mng_parts.h"
#include "gui/img-mng/img_view.h"
#include "gui/script/messages.h"
#include "gui/script/module.h"
#include "gui/signals/command.h"
#include "gui/toolkit/file_sel.h"
#include "gui/view/view.h"

namespace ktl::img_mng {

namespace {

constexpr std::size_t max_pushed_modes = 3;

constexpr trans_str_id_t mode_names[] = {{"append", IMG_MODE_APPEND},
                                         {"insert", IMG_MODE_INSERT},
                                         {"replace", IMG_MODE_REPLACE},
                                         {"insert_deleted", IMG_MODE_INSERT_DELETED},
                                         {"virtual_rescan", IMG_MODE_VIRTUAL_RESCAN}};

constexpr trans_str_id_t tab_names[] = {{"viewer", IMG_VIEW_VIEWER},
                                        {"properties", IMG_VIEW_PROPERTIES},
                                        {"text", IMG_VIEW_TEXT},
                                        {"message", IMG_VIEW_MESSAGE}};

int script_signal_img_mng_job_changed(TvkImgMng &self, const script_signal_call_t &call) {
    const bool opened = open_job(self, script_module_get_job_capture_path(0));
    if (call.user_data)
        *static_cast<int *>(call.user_data) = opened;
    return !opened;
}

int script_signal_img_mng_put_data(TvkImgMng &self, cstr msg) {
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    auto number = [&](const char *id, int otherwise = 0) {
        return min_lex_split_msg_get_int(fields, id, otherwise);
    };
    const std::string file = min_lex_split_msg_get_str(fields, "file");
    if (file.empty()) {
        say(self, lingo_get_string("img_mng", "Internal ERROR: No src file"), TVK_STATUS_ERROR);
        return 1;
    }
    return !tvk_img_mng_put_data(widget_of(self),
                                 {file, number("typ", IMG_DATA_PLACEHOLDER),
                                  number("action", IMG_ACTION_MOVE), number("format"), number("split_count"),
                                  number("split_page"), number("side"), std::uint32_t(number("scan_time"))});
}

int set_mode(TvkImgMng &self, cstr number_or_name) {
    const int mode =
        parse_int<int>(number_or_name.view()).value_or(trans_str_id(mode_names, number_or_name, 0));
    return !tvk_img_mng_set_mode(widget_of(self), mode);
}

int push_mode(TvkImgMng &self, bool pops_itself) {
    auto &m = self.m;
    if (m.pushed_modes.size() == max_pushed_modes) {
        LogPrint(1, "script_signal_img_mng_cmd: ERROR mode stack full\n");
        return 1;
    }
    m.pushed_modes.push_back(m.mode);
    if (pops_itself)
        m.auto_pop = decltype(m.auto_pop)::after_next;
    return 0;
}

double degrees_in(const min_lex_msg_t &fields) {
    return double(min_lex_split_msg_get_int(fields, "rotate", 0))
           / std::max(min_lex_split_msg_get_int(fields, "rotate_mult", 1), 1);
}

int script_signal_img_mng_cmd(TvkImgMng &self, cstr msg) {
    if (msg == "push-mode" || msg == "push-pop-mode")
        return push_mode(self, msg == "push-pop-mode");
    if (msg == "pop-mode")
        return !pop_mode(self);
    if (msg == "pop-mode-all") {
        self.m.pushed_modes.resize(std::min<std::size_t>(self.m.pushed_modes.size(), 1));
        pop_mode(self);
        return 0;
    }
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    if (min_lex_split_msg_get_id(fields, "set-mode-str"))
        return set_mode(self, min_lex_split_msg_get_str(fields, "set-mode-str"));
    if (min_lex_split_msg_get_id(fields, "rotate"))
        return rescan_page(self, false, degrees_in(fields));
    LogPrint(1, "script_signal_img_mng_cmd: ERROR unknown command >%s<\n", msg.c_str());
    return 1;
}

// A change to the pages that are there.
int change(TvkImgMng &self, const std::function<bool(img_store &)> &func) {
    if (!self.m.store || refuses(self))
        return 1;
    const bool done = written(self, func(*self.m.store));
    refresh(self);
    return !done;
}

int undo_rescan(TvkImgMng &self, bool all) {
    auto &m = self.m;
    if (!m.current)
        return 1;
    // First what was asked for last, which may still wait for its turn.
    const std::string page = m.store->entry(m.current).image.str();
    bool taken_back = false;
    while ((all || !taken_back) && m.work.take_back(page))
        taken_back = true;
    if (taken_back) {
        say(self, lingo_get_string("scan_status", "Ready"), TVK_STATUS_IDLE);
        refresh(self);
    }
    if (m.store->entry(m.current).image_version == 0 || (taken_back && !all))
        return !taken_back;
    return change(self, [&](img_store &store) {
        const auto undone = store.undo_rescan(m.current, all);
        if (undone)
            m.current = undone->place;
        if (undone && undone->parts_stay)
            say(self, lingo_get_string("img_mng", "The other half has been changed and stays"));
        return undone.has_value();
    });
}

int choose_and_import(TvkImgMng &self) {
    const ref alive(&self);
    if (!self.m.store)
        say(self, lingo_get_string("ktl", "INFO: no job loaded"));
    if (!self.m.store || refuses(self))
        return 1;
    const std::vector<std::string> files =
        file_sel_multiple_unix(widget_of(self), lingo_get_string("img_mng", "Import Images"),
                               ktl_env_get(nullptr, "MY_PICTURES_PATH"),
                               "*.jpg:*.jpeg:*.tif:*.tiff:*.png:*.bmp:*.pnm:*.pbm:*.pgm:*.ppm:"
                               "*.JPG:*.JPEG:*.TIF:*.TIFF:*.PNG:*.BMP:*.PNM:*.PBM:*.PGM:*.PPM");
    return files.empty() ? 0 : import_files(self, files);
}

int show_view_page(TvkImgMng &self, cstr msg) {
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    const int tab = trans_str_id(tab_names, min_lex_split_msg_get_str(fields, "tab", "viewer"), -1);
    const int viewer = min_lex_split_msg_get_int(fields, "viewer", -1); // from 0; none is the active one
    if (tab < 0 || viewer >= std::ssize(self.m.cells))
        return 1;
    tvk_img_view_show_tab(viewer < 0 ? current_cell(self) : self.m.cells[std::size_t(viewer)], tab);
    return 0;
}

void log_list(const TvkImgMng &self) {
    const auto &m = self.m;
    LogPrint(1, "img_mng: mode %d current %d locked %d\n", m.mode, m.current, int(m.locked));
    for (int place = 1; m.store && m.store->has(place); place++)
        LogPrint(1, "%s\n", img_list_describe(place, m.store->entry(place)).c_str());
}

} // namespace

void add_signals(TvkImgMng &self) {
    GtkWidget *widget = widget_of(self);
    auto &m = self.m;
    auto tell = [&self](cstr text, unsigned kind) {
        say(self, text, kind);
        return 0;
    };
    auto add = [&](const std::string &name, script_signal_func_t func) {
        add_command(widget, tell, name.starts_with("signal-") ? name : "signal-img-mng-" + name,
                    std::move(func));
    };

    add("signal-ktl-job-changed",
        [&self](const script_signal_call_t &call) { return script_signal_img_mng_job_changed(self, call); });
    add("begin", [widget] { return int(!tvk_img_mng_begin(widget)); });
    add("new-image", [widget](cstr msg) {
        const int format = min_lex_split_msg_get_int(min_lex_split_msg(msg), "format", 0);
        return int(!tvk_img_mng_new_image(widget, format));
    });
    add("put-data", [&self](cstr msg) { return script_signal_img_mng_put_data(self, msg); });
    add("commit", [widget] { return int(!tvk_img_mng_commit(widget)); });
    add("abort", [widget] { tvk_img_mng_abort(widget); });
    add("cmd", [&self](cstr msg) { return script_signal_img_mng_cmd(self, msg); });

    add("set-mode", [&self](cstr msg) { return set_mode(self, msg); });
    auto is_wanted = [&m](cstr msg, int mode) { // a key, unlike a button, does not know the state
        return msg == "toggle" ? m.mode != mode : bool(script_signal_check_on_off(msg));
    };
    for (const std::string verb : {"set", "toggle"}) {
        add(verb + "-insert-mode",
            [=](cstr msg) { return int(!tvk_img_mng_insert(widget, is_wanted(msg, IMG_MODE_INSERT))); });
        add(verb + "-replace-mode",
            [=](cstr msg) { return int(!tvk_img_mng_replace(widget, is_wanted(msg, IMG_MODE_REPLACE))); });
    }

    add("delete-image", [widget] { return int(!tvk_img_mng_del(widget, true)); });
    add("insert-deleted", [widget] { return int(!tvk_img_mng_insert_deleted(widget, 0)); });
    add("mark-all-images",
        [&self] { return change(self, [](img_store &store) { return store.set_marked(0, true); }); });
    add("unmark-images",
        [&self] { return change(self, [](img_store &store) { return store.set_marked(0, false); }); });
    add("purge-version-files", [&self] { return purge_versions(self); });
    add("signal-ktl-virtual-rescan-undo", [&self] { return undo_rescan(self, false); });
    add("signal-ktl-virtual-rescan-undo-all", [&self] { return undo_rescan(self, true); });

    add("import-images", [&self] { return choose_and_import(self); });
    add("duplicate-image", [&self] { return duplicate_page(self); });
    add("external-viewer", [&self] { return open_in_external_viewer(self); });
    if (!global_prop.old_vr)
        for (const char *name : {"signal-ktl-virtual-rescan-confirm", "signal-ktl-virtual-rescan"})
            add(name,
                [&self](cstr msg) { return rescan_page(self, true, degrees_in(min_lex_split_msg(msg))); });
    for (auto [name, degrees] : {std::pair{"turn-left", 270}, {"turn-right", 90}, {"turn-180", 180}})
        add(name, [&self, degrees = degrees] { return rescan_page(self, false, degrees); });
    add("signal-stop", [&self, &m] {
        if (m.work.is_running())
            say(self, lingo_get_string("img_mng", "Stopped"));
        m.work.stop();
    });

    for (const view_command_t &command : VIEW_COMMANDS)
        add(command.name, [&self, &command] {
            GtkWidget *view = current_view(self);
            if (view)
                command.run(view);
            return int(!view);
        });
    add("show-view-page", [&self](cstr msg) { return show_view_page(self, msg); });
    for (auto [name, tab] : tab_names)
        add(std::string("display-") + name,
            [&self, tab = tab] { tvk_img_view_show_tab(current_cell(self), tab); });
    add("set-viewer-x-y", [&self, &m](cstr msg) {
        const min_lex_msg_t fields = min_lex_split_msg(msg);
        set_grid(self, min_lex_split_msg_get_int(fields, "x", m.x),
                 min_lex_split_msg_get_int(fields, "y", m.y));
        store_grid(self);
    });
    add("refresh-all", [&self, &m] {
        flush_edits(self);
        if (m.names)
            m.names->changed(1);
        refresh(self, true);
    });
    add("debug", [&self] { log_list(self); });
    // Names may get or lose their extension, or hold the user's.
    for (const char *signal : {"signal-ktl-properties-changed", "signal-script-user-changed"})
        add(signal, [&self, &m, widget] {
            flush_edits(self);
            if (m.names)
                m.names->changed(m.store->count() + 1);
            refresh(self);
            tvk_img_mng_refresh_viewer(widget);
        });
    add("signal-workspace-save", [&self] { store_grid(self); });
    add("signal-workspace-load", [&self] { load_grid(self); });
}

} // namespace ktl::img_mng
