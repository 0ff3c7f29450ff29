/*
 * Shows the program's messages on a coloured line beside a pulsing bar, and asks the operator in a
 * popup where the flags want it. tvk_status_put wraps a message in a request for the GTK thread;
 * there put looks the widget up in the list of living ones, and put_status switches the animation,
 * writes the text and then opens a popup or passes news to ktl::on_message. The list has no lock,
 * so it must be touched on the GTK thread alone. Script signals join the same path.
 */
#include "gui/signals/tvk_status.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/tvk_status_line.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <strings.h>
#include <vector>

struct TvkStatus {
    GtkFrame parent;
    struct {
        GtkWidget *status_line, *progBar;
        unsigned app = SIGNAL_APP_KTL;
        ktl::timer animation;
        ktl::timer warning;          // as long as it runs, one stays
        std::function<void()> after; // shows what came meanwhile
        unsigned texts = 0;          // so many were put
    } m;
};

namespace {

constexpr unsigned popup_flags = TVK_STATUS_POPUP_YES_NO | TVK_STATUS_POPUP_OK;

// A worker thread names a widget by an address that it cannot keep alive; it counts only when found here.
// The last one is the default.
std::vector<gpointer> living;

// While a warning is being kept, a work or ready text waits, and a later one replaces it, so only
// the newest appears afterwards. Any other level ends the wait and shows at once. A waiting text
// is counted too, because put_status compares the count before and after a popup.
void show_text(TvkStatus *self, int level, cstr text) {
    auto &m = self->m;
    m.texts++;
    const bool can_wait = level == STATUS_LINE_WORK || level == STATUS_LINE_READY;
    if (m.warning.is_running() && can_wait) {
        m.after = [=, text = text.str()] { show_text(self, level, text); };
        return;
    }
    m.warning.stop();
    tvk_status_line_set_text(TVK_STATUS_LINE(m.status_line), level, text);
}

// The steps of a scan, which follow each other closely, would hide it at once.
void keep_warning(TvkStatus *self) {
    auto &m = self->m;
    m.after = nullptr;
    m.warning.start(2000, [&m] {
        // Stopped before the waiting text is shown, or show_text would find the timer running and
        // put the text off again.
        m.warning.stop();
        if (const auto show = std::exchange(m.after, nullptr))
            show();
        return false;
    });
}

void init(TvkStatus *self) {
    auto &m = self->m;
    m.status_line = tvk_status_line_new();
    gtk_widget_set_size_request(m.status_line, 20, -1);
    m.progBar = gtk_progress_bar_new();
    gtk_widget_set_size_request(m.progBar, 160, -1);
    gtk_progress_bar_set_pulse_step(GTK_PROGRESS_BAR(m.progBar), 0.025);
    GtkWidget *row = ktl::row({ktl::grow(m.status_line), ktl::own_height(m.progBar)});
    gtk_container_set_border_width(GTK_CONTAINER(row), 2);
    gtk_frame_set_shadow_type(GTK_FRAME(self), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(self), row);
    gtk_widget_show_all(row);
    show_text(self, STATUS_LINE_READY, " ");

    living.push_back(self);
    ktl::connect(self, "destroy", self, [self] {
        // The timers use this widget's state, so they must not outlive it. Once the address has
        // left the list, put treats a late request for it as one for an unknown widget.
        self->m.animation.stop();
        self->m.warning.stop();
        std::erase(living, self);
    });
    ktl_script_signal_add(self, "signal-ktl-status-put", tvk_status_msg_script_signal);
}

// Off wins when both flags are set. On leaves a running animation as it is, so repeated work
// messages do not restart it.
void animate(TvkStatus *self, unsigned flags) {
    auto *bar = GTK_PROGRESS_BAR(self->m.progBar);
    if (flags & TVK_STATUS_ANIMATE_OFF) {
        self->m.animation.stop();
        gtk_progress_bar_set_fraction(bar, 0);
    } else if (flags & TVK_STATUS_ANIMATE_ON && !self->m.animation.is_running()) {
        self->m.animation.start(100, [bar] {
            gtk_progress_bar_pulse(bar);
            return true;
        });
    }
}

int level_of(unsigned flags) {
    constexpr std::pair<unsigned, int> levels[] = {
        {TVK_STATUS_ERROR, STATUS_LINE_ERROR},       {TVK_STATUS_WARNING, STATUS_LINE_WARNING},
        {TVK_STATUS_QUESTION, STATUS_LINE_QUESTION}, {TVK_STATUS_INFO, STATUS_LINE_INFO},
        {TVK_STATUS_WORK, STATUS_LINE_WORK},         {TVK_STATUS_IDLE, STATUS_LINE_READY}};
    // The first match wins, so the order of the table is the order of precedence: WARNING together
    // with WORK gives the warning level.
    for (auto [flag, level] : levels)
        if (flags & flag)
            return level;
    return STATUS_LINE_NONE;
}

int put_status(TvkStatus *self, cstr msg, unsigned flags) {
    animate(self, flags);
    // This also strips the animation bits from flags for all that follows. ANIMATE_OFF alone
    // leaves 0, and any text is ignored; WORK with ANIMATE_ON leaves WORK, and the text is shown.
    // Flags that were 0 from the start still show their text, without a level.
    bool only_animation = flags && !(flags &= ~(TVK_STATUS_ANIMATE_ON | TVK_STATUS_ANIMATE_OFF));
    if (only_animation || msg.none())
        return 0;
    show_text(self, msg.empty() ? STATUS_LINE_NONE : level_of(flags), msg);
    if (!(flags & popup_flags)) {
        constexpr unsigned news = TVK_STATUS_INFO | TVK_STATUS_WARNING | TVK_STATUS_ERROR;
        if (ktl::on_message && flags & news && self == living.back())
            ktl::on_message(msg, flags);
        if (flags & TVK_STATUS_WARNING)
            keep_warning(self);
        return 0;
    }
    if (msg.empty()) {
        LogPrint(1, "tvk_status_put: no text for a popup\n");
        return 0;
    }

    ktl::weak status(self);
    // The popup lets other events through, so the widget may be destroyed or get new texts before
    // the answer comes. If the count is 7 here and a scan puts one more text, it is 8 afterwards
    // and "Ready" is not written over it.
    const unsigned texts = self->m.texts;
    int answer = 0;
    if (flags & TVK_STATUS_POPUP_YES_NO)
        // All of these end something, and Enter is soon pressed.
        answer = tvk_status_yes_no(GTK_WIDGET(self), tvk_status_get_icon(flags), msg, TVK_ANSWER_NO,
                                   TVK_ANSWER_NO);
    else
        tvk_status_msg_box(GTK_WIDGET(self), flags, msg);
    if (status && self->m.texts == texts) // else what came meanwhile stays, as from a scan that goes on
        show_text(self, STATUS_LINE_READY, lingo_get_string("common", "Ready"));
    return answer;
}

// Nothing when the widget is none of ours, or no longer.
std::optional<int> put(GtkWidget *widget, cstr msg, unsigned flags) {
    // Without any status bar the text goes to standard output when there is no display, else into
    // a message box, unless the program is ending. A question is not put as one here and gets 0.
    if (!widget && living.empty()) {
        LogPrint(1, "ERROR no status widget: >%s<\n", msg.c_str());
        if (!gdk_display_get_default()) // a command-line word
            std::printf("%s\n", msg.c_str());
        else if (!global_prop.ktl_exit)
            tvk_popup_run(tvk_msg_box(nullptr, msg.none() ? "Info" : msg), nullptr);
        return 0;
    }
    // The address is only compared until it is found, since it may belong to a destroyed widget.
    // For a null widget the branch above has made sure that the list has a last element.
    if (!widget || std::ranges::count(living, widget))
        return put_status(static_cast<TvkStatus *>(widget ? widget : living.back()), msg, flags);
    LogPrint(1, "tvk_status_put: %p is no status widget >%s<\n", widget, msg.c_str());
    return std::nullopt;
}

unsigned app_named(const std::string &name) {
    constexpr std::pair<const char *, unsigned> apps[] = {
        {"scantool", SIGNAL_APP_TOOL}, {"capturepad", SIGNAL_APP_PAD}, {"finalize", SIGNAL_APP_FINALIZE}};
    for (auto [its_name, app] : apps)
        if (strcasecmp(name.c_str(), its_name) == 0)
            return app;
    return SIGNAL_APP_KTL;
}

} // namespace

GType tvk_status_get_type() {
    return ktl::widget_type<TvkStatus, init>(GTK_TYPE_FRAME, "TvkStatusWidget");
}

GtkWidget *tvk_status_new() {
    return gtk_widget_new(tvk_status_get_type(), nullptr);
}

void tvk_status_set_app(GtkWidget *status, unsigned app) {
    g_return_if_fail(TVK_IS_STATUS(status));
    reinterpret_cast<TvkStatus *>(status)->m.app = app;
}

int tvk_status_put(GtkWidget *widget, cstr msg, unsigned flags) {
    // The request holds the text as an optional of its own, because a posted one may run after the
    // caller's string is gone, and because null (no text) must stay different from empty (clear
    // the line).
    auto request = [widget, text = msg.optional(), flags] { return put(widget, text, flags); };
    // Only this branch answers 1 for an unknown widget; another thread gets 0 for it.
    if (ktl::is_main_thread())
        return request().value_or(1);
    if (!(flags & popup_flags)) {
        ktl::post_to_main_thread(request);
        return 0;
    }
    auto answer = ktl::on_main_thread([&] { return request().value_or(0); });
    if (!answer)
        LogPrint(1, "tvk_status_put: ktl_exit=1 >%s<\n", msg.c_str());
    return answer.value_or(0);
}

status_func_t tvk_default_status_func(GtkWidget *widget) {
    return [widget](cstr msg, unsigned flags) { return tvk_status_put(widget, msg, flags); };
}

int tvk_status_func_call(const status_func_t &func, cstr msg, unsigned flags) {
    // Read once, at the first call, so a later change of the setting has no effect in the running
    // program.
    static const bool pedantic = ktl_env_cfg_get_int(nullptr, "DebugFlags.PedanticMode", 0);
    if (func)
        return func(msg, flags);
    if (!pedantic) {
        LogPrint(1, "WARNING: %s:%d no status func\n", __FILE__, __LINE__);
        return tvk_status_put(nullptr, msg, flags);
    }
    // The caller's own message goes only to the log here; the operator sees the internal error
    // instead.
    LogPrint(1, "WARNING: %s:%d no status func >%s<\n", __FILE__, __LINE__, msg.c_str());
    tvk_status_put(nullptr, "INTERNAL ERROR: tvk_status_func_call, no status func",
                   TVK_STATUS_DISPLAY | TVK_STATUS_POPUP_OK | TVK_STATUS_ERROR);
    return 0;
}

void tvk_status_print_flags(std::FILE *stream, unsigned flags) {
    constexpr const char *names[] = {"DISPLAY",
                                     "POPUP_YES_NO",
                                     "POPUP_OK",
                                     "NONE",
                                     "IDLE",
                                     "WORK",
                                     "INFO",
                                     "WARNING",
                                     "ERROR",
                                     "QUESTION",
                                     "FATAL\nTVK_STATUS_ANIMATE_ON",
                                     "ANIMATE_OFF"};
    // The index is the bit number, so the table must keep the order of the bits: 0x60 has bits 5
    // and 6 and prints WORK and INFO. Bit 10 prints two lines, because its entry holds two names.
    for (unsigned bit = 0; bit < std::size(names); bit++)
        if (flags >> bit & 1)
            std::fprintf(stream, "TVK_STATUS_%s\n", names[bit]);
    std::fflush(stream);
}

int tvk_status_msg_script_signal(const script_signal_call_t &call) {
    if (!std::ranges::count(living, call.dst))
        return 1;
    if (!call.msg) {
        if (const auto *request = static_cast<const ktl_script_status_msg_t *>(call.user_data))
            return tvk_status_put(call.dst, request->ptr, request->display);
        LogPrint(1, "tvk_status_msg_script_signal: neither message nor data\n");
        return 0;
    }
    min_lex_msg_t fields = min_lex_split_msg(call.msg);
    unsigned app = app_named(min_lex_split_msg_get_str(fields, "app"));
    // A message for an app that this bar does not listen to is no error: it is skipped with 0.
    if (fields.empty() || !(reinterpret_cast<TvkStatus *>(call.dst)->m.app & app))
        return 0;
    // Without a "msg" field the text is null, and then the message can do no more than switch the
    // animation.
    auto text = min_lex_split_msg_take(fields, "msg");
    return tvk_status_put(call.dst, text ? text->val : std::nullopt,
                          min_lex_split_msg_get_int(fields, "flags", 0));
}
