/*
 * Runs a modal dialog that reaches a scanner in a thread and yields its MAC address.
 * tvk_try_skv_connect() starts the first job, then a timer polls the thread through watch_thread()
 * and turns its outcome into a state, which set_state() maps to a text and a set of visible
 * widgets. Buttons either start another job, which brings the polling back to life, or call
 * finish(), which records the status and quits the loop. The result is read from the dialog after
 * the loop has ended.
 */
#include "gui/scanners/skv_connect.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/report.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/status_str.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/scanners/connect_thread.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"

namespace {

// Numbered from 1 without gaps, because set_state() finds the text and parts of a state at
// states[state - CONNECTING]: REFUSED is 4 and takes the entry at index 3. A new state needs its
// entry in that table at the same place.
enum state_t { CONNECTING = 1, TIMED_OUT, SUCCEEDED, REFUSED, WAKING, NOT_WOKEN, BAD_MAC, WARNED, GIVEN_UP };

// The parts that come and go with the state.
enum : unsigned { OK = 1, RETRY = 2, CLOSE = 4, ABORT = 8, OFFER = 16, PROGRESS = 32, MAC_ROW = 64 };

} // namespace

struct TvkSkvConnect {
    TvkDialog parent;
    struct {
        GtkWidget *label, *label_msg, *entry_mac, *progress_bar;
        // A part can have several widgets: OFFER has three buttons. The order counts too, since
        // set_state() gives the focus to the first button that is shown, so Retry is added before
        // Close and Yes before No.
        std::vector<std::pair<unsigned, GtkWidget *>> parts;
        std::string host, proxy, mac, advice;
        state_t state = CONNECTING;
        int status = SKV_CONNECT_STATUS_UNKNOWN;
        std::optional<connect_thread_t> connect_thread;
        ktl::timer progress_timer;
    } m;
};

namespace {

bool standalone = false, auto_close = false;

constexpr int RESPONSE_CLOSED = 2;
constexpr int TEXT_WIDTH = 420;

constexpr struct {
    lingo_text text;
    unsigned parts;
} states[] = {
    {lingo_text("skv_connect", "Connecting to scanner."), ABORT | PROGRESS},
    {lingo_text("skv_connect", "Timeout, wakeup ?"), OFFER | MAC_ROW},
    {lingo_text("skv_connect", "Connection successfull"), 0},
    {lingo_text("skv_connect", "Connection failed, wakeup ?"), OFFER | MAC_ROW},
    {lingo_text("skv_connect", "Wakeup scanner."), ABORT | PROGRESS | MAC_ROW},
    {lingo_text("skv_connect", "Wakeup failed !"), RETRY | CLOSE | MAC_ROW},
    {lingo_text("skv_connect", "Invalid mac address, retry ?"), OFFER | MAC_ROW},
    {lingo_text("skv_connect", "Warning !"), OK},
    {lingo_text("skv_connect", "Connection failed."), CLOSE},
};

void set_state(TvkSkvConnect *self, state_t state, const std::string &detail = "") {
    auto &m = self->m;
    m.state = state;
    const auto &[text, parts] = states[state - CONNECTING];
    gtk_label_set_text(GTK_LABEL(m.label), text.str());
    // A scanner can say more than the screen holds.
    gtk_label_set_text(GTK_LABEL(m.label_msg), ktl::valid_utf8(tvk_str_trim(detail).substr(0, 600)).c_str());
    // Tells the listener about states that wait for the operator. CONNECTING and WAKING have ABORT
    // and SUCCEEDED has no parts, so these three stay silent.
    if (ktl::on_message && parts && !(parts & ABORT))
        ktl::on_message(text.str() + ('\n' + detail), TVK_STATUS_QUESTION);
    for (auto [part, widget] : m.parts)
        ktl::set_shown(widget, parts & part);
    gtk_widget_set_sensitive(m.entry_mac, FALSE);
    for (auto [part, widget] : m.parts)
        if (parts & part && GTK_IS_BUTTON(widget))
            return gtk_widget_grab_focus(widget); // for Return: the one that had it is hidden now
}

// Stops the timer first, so that no further tick looks at the thread of a dialog that is ending.
// The response goes to the dialog's loop, but tvk_try_skv_connect() goes by the status alone.
void finish(TvkSkvConnect *self, int status, int response) {
    self->m.progress_timer.stop();
    self->m.status = status;
    tvk_dialog_quit(&self->parent, response);
}

void start(TvkSkvConnect *self, connect_thread_t::job_t job) {
    auto &m = self->m;
    set_state(self, job == connect_thread_t::CONNECT ? CONNECTING : WAKING);
    // Replaces the thread of the job before, and with it that job's session and error, so whatever
    // is needed from them has to be read earlier.
    m.connect_thread.emplace(job, m.host, m.proxy, m.mac);
}

// A scanner's host name ends in its MAC address.
std::string mac_of(const skv_info_t &info, const std::string &otherwise) {
    // The last 12 characters are taken: "skv-020000000001" gives "020000000001", while "scanner"
    // with 7 characters, or no name at all, leaves the address as it was.
    constexpr std::size_t DIGITS = 12;
    std::string name = info.r_hostname.value_or("");
    return name.size() < DIGITS ? otherwise : name.substr(name.size() - DIGITS);
}

void accept(TvkSkvConnect *self) {
    self->m.mac = mac_of(self->m.connect_thread->session().info, self->m.mac);
    set_state(self, SUCCEEDED);
    finish(self, SKV_CONNECT_STATUS_CONNECTED, TVK_DIALOG_OK);
}

void on_failure(TvkSkvConnect *self) {
    auto &m = self->m;
    int error = m.connect_thread->error();
    LogPrint(1, "connect_check_status: entry %d\n", error);
    if (error == 0) // the thread never came to ask
        return finish(self, SKV_CONNECT_STATUS_FAILED, TVK_DIALOG_OK);

    const tvk_skv_t *session = &m.connect_thread->session();
    LogPrint(1, "connect_check_status: %d >%s<\n", error, skv_get_status1(session));
    std::string text;
    bool timed_out = error == SKV_API_ERR_CONNECT_TIMEOUT;
    // status_get_str() comes first because it also fills `text`; with the operands swapped a
    // timeout would skip it and lose the message.
    bool is_error = status_get_str(error, text) == STATUS_ERROR || timed_out;
    text = skv_build_status_text(session, text);
    LogPrint(1, "skv_connect ->%s< %08x\n", text.c_str(), is_error ? 0x105 : 0x85);

    // Trailing blanks go first, so "No answer\n" becomes "No answer", an empty line and the
    // advice. For a text of blanks alone find_last_not_of() gives npos, and npos + 1 is 0, which
    // leaves an empty string.
    if (is_error && !m.advice.empty())
        text = text.substr(0, text.find_last_not_of(" \t\r\n") + 1) + "\n\n" + m.advice;
    // Worked out before set_state() overwrites m.state. After a failed wakeup it is false, so
    // waking is not offered again until Retry has gone through CONNECTING.
    bool may_wake = global_prop.scanner_wakeup && m.state == CONNECTING;
    if (m.state == WAKING)
        set_state(self, NOT_WOKEN, text);
    else
        set_state(self, !is_error ? WARNED : !may_wake ? GIVEN_UP : timed_out ? TIMED_OUT : REFUSED, text);
    // With auto_close a timeout on CONNECTING goes straight to WAKE_UP when waking is on; if that
    // fails too, may_wake is false and the dialog ends here with its status unchanged. A refused
    // connection that may be woken still waits for an answer.
    if (auto_close && !may_wake)
        finish(self, m.status, RESPONSE_CLOSED);
    else if (auto_close && timed_out)
        start(self, connect_thread_t::WAKE_UP);
}

void watch_thread(TvkSkvConnect *self) {
    auto &m = self->m;
    // Once an outcome has been handled the state is one that waits, and ticks do nothing until
    // start() sets CONNECTING or WAKING again. Without this the same failure would be handled at
    // each tick.
    if (m.state != CONNECTING && m.state != WAKING)
        return;
    gtk_progress_bar_pulse(GTK_PROGRESS_BAR(m.progress_bar));
    connect_thread_t::status_t status = m.connect_thread->status();
    if (status == connect_thread_t::RUNNING)
        return;
    LogPrint(1, "skv_connect_timer: status=%d error=%d\n", status, m.connect_thread->error());
    if (status == connect_thread_t::CONNECTED)
        accept(self);
    else if (status == connect_thread_t::INVALID_MAC)
        set_state(self, BAD_MAC);
    else
        on_failure(self);
}

void add_buttons(TvkSkvConnect *self) {
    auto &m = self->m;
    auto add = [self](unsigned part, const char *label, const char *tip, std::function<void()> action) {
        self->m.parts.emplace_back(part, tvk_dialog_add_button(&self->parent, nullptr, label, tip, action));
    };
    add(OK, lingo_get_string("skv_connect", "Ok"), lingo_get_string("skv_connect", "Exit this box"),
        [self] { accept(self); });
    add(RETRY, lingo_get_string("skv_connect", "Retry"),
        lingo_get_string("skv_connect", "Retry connect to scanner"),
        [self] { start(self, connect_thread_t::CONNECT); });
    add(CLOSE, lingo_get_string("skv_connect", "Close"), lingo_get_string("skv_connect", "Close dialog"),
        [self] {
            if (standalone)
                finish(self, SKV_CONNECT_STATUS_CLOSED, RESPONSE_CLOSED);
            else
                finish(self, SKV_CONNECT_STATUS_ABORT, TVK_DIALOG_CANCEL);
        });
    add(ABORT, lingo_get_string("skv_connect", "Abort"), lingo_get_string("skv_connect", "Abort connection"),
        [self] { finish(self, SKV_CONNECT_STATUS_ABORT, TVK_DIALOG_CANCEL); });
    add(OFFER, lingo_get_string("skv_connect", "Y_es"), lingo_get_string("skv_connect", "Yes, try to wakeup"),
        [self] {
            self->m.mac = gtk_entry_get_text(GTK_ENTRY(self->m.entry_mac));
            start(self, connect_thread_t::WAKE_UP);
        });
    add(OFFER, lingo_get_string("skv_connect", "_No"), lingo_get_string("skv_connect", "No, exit dialog"),
        [self] { finish(self, SKV_CONNECT_STATUS_FAILED, TVK_DIALOG_CANCEL); });
    add(OFFER, lingo_get_string("skv_connect", "_Change mac."),
        lingo_get_string("skv_connect", "Change mac address"), [&m] {
            gtk_widget_set_sensitive(m.entry_mac, TRUE);
            gtk_widget_grab_focus(m.entry_mac);
        });
}

const char *status_name(int status) {
    // Covers 0 to 3. SKV_CONNECT_STATUS_CLOSED is 5, has no name here and is reported as UNKNOWN.
    constexpr const char *names[] = {"UNKNOWN", "CONNECTED", "FAILED", "ABORT"};
    return names[status <= SKV_CONNECT_STATUS_ABORT ? status : SKV_CONNECT_STATUS_UNKNOWN];
}

} // namespace

static void tvk_skv_connect_init(TvkSkvConnect *self) {
    auto &m = self->m;
    auto &areas = self->parent.m;
    tvk_dialog_set_policy(&self->parent, TVK_DIALOG_CENTER);

    m.label = ktl::label("", "heading");
    m.label_msg = ktl::label("");
    gtk_misc_set_alignment(GTK_MISC(m.label_msg), 0, 0);
    g_object_set(m.label_msg, "wrap", TRUE, "wrap-mode", PANGO_WRAP_WORD_CHAR, nullptr);
    gtk_widget_set_size_request(m.label_msg, TEXT_WIDTH, -1);
    m.entry_mac = gtk_entry_new();
    gtk_widget_set_name(m.entry_mac, "mac");
    gtk_widget_set_size_request(m.entry_mac, 150, -1);
    GtkWidget *box_mac =
        ktl::row({ktl::label(lingo_get_string("skv_connect", "Mac address")), m.entry_mac}, 12);
    GtkWidget *texts = ktl::column({m.label, ktl::grow(m.label_msg), box_mac});
    ktl::pack(areas.user_area, {ktl::grow(texts)});
    // Room for the usual states, so that it does not jump; a long message makes it larger.
    ktl::connect(
        self, "size-request", self,
        [](GtkRequisition *size) {
            *size = {std::max(size->width, 450), std::max(size->height, 200)};
        },
        true);

    gtk_box_set_homogeneous(GTK_BOX(areas.button_area), FALSE);
    add_buttons(self);
    m.progress_bar = gtk_progress_bar_new();
    // With one pulse at each tick of 100 ms the block moves by the bar's length in about 1 / 0.075
    // = 13 ticks, or 1.3 seconds.
    gtk_progress_bar_set_pulse_step(GTK_PROGRESS_BAR(m.progress_bar), 0.075);
    GtkWidget *progress = ktl::own_height(m.progress_bar);
    gtk_box_pack_start(GTK_BOX(areas.button_area), progress, TRUE, TRUE, 4);
    m.parts.insert(m.parts.end(), {{PROGRESS, progress}, {MAC_ROW, box_mac}});

    // The timer goes first, as watch_thread() uses the thread without asking whether there is one.
    ktl::connect(self, "destroy", self, [&m] {
        m.progress_timer.stop();
        m.connect_thread.reset();
    });
}

GType tvk_skv_connect_get_type() {
    return ktl::widget_type<TvkSkvConnect, tvk_skv_connect_init>(TVK_TYPE_DIALOG, "TvkSkvConnect");
}

std::optional<std::string> tvk_try_skv_connect(GtkWidget *parent, cstr host, cstr proxy, cstr mac,
                                               int *status, cstr advice) {
    LogPrint(1, "tvk_try_skv_connect: entry >%s<\n", host.c_str());
    // Keeps the structure alive after the dialog is destroyed, as m.status and m.mac are read once
    // the loop is over.
    ktl::ref dialog(static_cast<TvkSkvConnect *>(g_object_new(tvk_skv_connect_get_type(), nullptr)));
    TvkSkvConnect *self = dialog.get();
    auto &m = self->m;
    m.host = host.str();
    m.proxy = proxy.str();
    m.mac = mac.str();
    m.advice = advice.str();
    gtk_entry_set_text(GTK_ENTRY(m.entry_mac), ktl::valid_utf8(m.mac).c_str());
    tvk_dialog_set_title(&self->parent,
                         ktl::format("%s - %s", lingo_get_string("skv_connect", "Connect To Scanner"),
                                     host.none() ? "nirvana" : host.c_str()));
    self->parent.m.loop.needs_operator = false;
    // Before the timer, whose ticks need the thread that start() makes.
    start(self, connect_thread_t::CONNECT);
    m.progress_timer.start(100, [self] {
        watch_thread(self);
        return true;
    });
    tvk_dialog_run_with_toplevel(&self->parent, parent, true);
    LogPrint(1, "tvk_try_skv_connect: after g_main_loop_run\n");

    if (status)
        *status = m.status;
    ktl::report("skv_connect_close: SKV_CONNECT_STATUS_%s\n", status_name(m.status));
    LogPrint(1, "tvk_try_skv_connect: exit\n");
    // A connected scanner can give an empty string, when neither its host name nor the caller had
    // an address; callers have to tell that from none.
    return m.status == SKV_CONNECT_STATUS_CONNECTED ? std::optional(m.mac) : std::nullopt;
}

void tvk_skv_connect_set_standalone(bool on) {
    standalone = on;
}

void tvk_skv_connect_set_auto_close(bool on) {
    auto_close = on;
}

int main_skv_connect(int, char **) {
    tvk_try_skv_connect(nullptr, ktl::format("127.0.0.1:%d", KTL_ENV->skv_srv_port), nullptr, "020000000001");
    return 0;
}
