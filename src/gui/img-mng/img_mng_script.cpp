// The element "img_mng". Its handlers give 1 for success, unlike others.
#include "base/core/log.h"
#include "gui/img-mng/elements.h"
#include "gui/img-mng/img_mng.h"
#include "gui/img-mng/register.h"

namespace {

using message = ktl_script_img_mng_msg_t;

constexpr struct {
    const char *attribute, *signal;
    bool (*run)(GtkWidget *manager);
} commands[] = {{"signal_move_pos1", "img-mng-signal-move-pos1", tvk_img_mng_move_pos1},
                {"signal_move_end", "img-mng-signal-move-end", tvk_img_mng_move_end},
                {"signal_move_forward", "img-mng-signal-move-forward",
                 [](GtkWidget *w) { return tvk_img_mng_move_forward(w, 1); }},
                {"signal_move_back", "img-mng-signal-move-back",
                 [](GtkWidget *w) { return tvk_img_mng_move_back(w, 1); }},
                {"signal_del", "img-mng-signal-del", [](GtkWidget *w) { return tvk_img_mng_del(w, true); }},
                {"signal_insert_deleted", "signal-img-mng-insert-deleted",
                 [](GtkWidget *w) { return tvk_img_mng_insert_deleted(w, 0); }}};

constexpr struct {
    const char *word, *signal;
    int mode;
} modes[] = {{"insert", "signal-img-mng-insert", IMG_MODE_INSERT},
             {"replace", "img-mng-signal-replace", IMG_MODE_REPLACE},
             {"append", "img-mng-signal-append", IMG_MODE_APPEND}};

constexpr struct {
    const char *word, *signal;
    bool (*run)(GtkWidget *manager, const message &m);
} steps[] = {
    {"begin", "img-mng-signal-begin", [](GtkWidget *w, const message &) { return tvk_img_mng_begin(w); }},
    {"new_image", "img-mng-signal-new-image",
     [](GtkWidget *w, const message &m) { return tvk_img_mng_new_image(w, m.format); }},
    {"data", "img-mng-signal-data",
     [](GtkWidget *w, const message &m) {
         return tvk_img_mng_put_data(w, {cstr(m.name).optional(), m.typ, m.action, m.format, m.split_count,
                                         m.split_page, m.side, m.scan_time});
     }},
    {"commit", "img-mng-signal-commit",
     [](GtkWidget *w, const message &m) { return tvk_img_mng_commit(w, m.thread); }},
    {"abort", "img-mng-signal-abort", [](GtkWidget *w, const message &) {
         tvk_img_mng_abort(w);
         return true;
     }}};

} // namespace

GtkWidget *tvk_img_mng_script(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    GtkWidget *manager = ktl_script_attach(
        script, item, parent,
        tvk_img_mng_new(ktl_script_get_int(item, "views_x", 2), ktl_script_get_int(item, "views_y", 1)),
        "img_mng");
    if (!manager) {
        ktl_script_printf_error(&script, "ERROR: tvk_img_mng_script: can't add\n");
        return nullptr;
    }
    auto add = [&](const std::string &attribute, cstr otherwise, script_signal_func_t func) {
        const std::string signal = ktl_script_get_str(item, attribute, otherwise);
        ktl_script_signal_rem(manager, signal); // the manager may have one of this name itself
        ktl_script_signal_add(manager, signal, std::move(func), &script);
    };
    for (const auto &command : commands)
        add(command.attribute, command.signal, [manager, &command] { return int(command.run(manager)); });
    for (const auto &mode : modes)
        add(std::string("signal_") + mode.word, mode.signal,
            [manager, &mode](const script_signal_call_t &call) {
                const int active = GPOINTER_TO_INT(call.user_data);
                std::printf("tvk_img_mng_script_%s: active=%d\n", mode.word, active);
                std::fflush(stdout);
                return int(!active || tvk_img_mng_set_mode(manager, mode.mode));
            });
    for (const auto &step : steps)
        add(std::string("signal_") + step.word, step.signal,
            [manager, &step](const script_signal_call_t &call) {
                auto *sent = static_cast<message *>(call.user_data);
                const bool done = sent && step.run(manager, *sent);
                if (sent)
                    sent->ready = done ? message::answer::done : message::answer::failed;
                if (!done)
                    LogPrint(1, "tvk_img_mng_script_%s: error\n", step.word);
                return int(done);
            });
    tvk_img_mng_set_status_func(manager,
                                [signal = ktl_script_get_str(item, "signal_status", "signal-ktl-status-put")](
                                    cstr text, unsigned flags) {
                                    ktl_script_status_msg_t status{flags, text.c_str()};
                                    return ktl_script_signal_send(signal, nullptr, {.user_data = &status});
                                });
    return manager;
}

void ktl::register_img_mng() {
    ktl_script_register_element("img_mng", tvk_img_mng_script);
    ktl_script_register_element("scan_thread", tvk_scan_thread_script);
}
