// The command words "ctrl" and "tool".
#include "base/core/ascii.h"
#include "base/core/log.h"
#include "common/global_prop.h"
#include "gui/settings/control_bar.h"
#include "gui/settings/hotkey_words.h"
#include "gui/toolkit/misc.h"

namespace {

using ktl::bar_command;
using ktl::bar_word;

// Takes null, so that the result of a lookup can be passed on untested. GTK emits "toggled" only
// on a change, so "on" for a pressed toggle does nothing.
void press(GtkWidget *toggle, bool on) {
    if (toggle)
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(toggle), on);
}

void click_if_shown(const bar_command &command, const char *icon) {
    if (GtkWidget *button = ktl::bar_find(command.bar, icon, true))
        gtk_button_clicked(GTK_BUTTON(button));
}

// "on", "off", or else over.
void switch_toggle(const bar_command &command, const char *icon, bool echo) {
    // An empty result means that neither "on" nor "off" followed. The click then flips the toggle,
    // whereas a given word sets a definite state and can be repeated without harm.
    if (auto on = command.on_or_off(echo))
        press(ktl::bar_find(command.bar, icon), *on);
    else
        click_if_shown(command, icon);
}

// What the user's rights hide, no key does either.
void send_if_shown(const bar_command &command, const char *icon, const char *signal) {
    // The button serves only as the test; the signal is sent directly, so it may differ from the
    // one the button itself sends.
    if (ktl::bar_find(command.bar, icon, true))
        command.send(signal);
}

void switch_rescan(const bar_command &command) {
    // Passes the wanted state along as the text "1" or "0" and leaves the toggle alone. Unlike
    // switch_toggle() it has no flipping form: a missing word is answered with the syntax.
    if (auto on = command.on_or_off(true))
        command.send("signal-ktl-toggle-rescan", *on ? "1" : "0");
    else
        ktl::print_expected(command.hotkey, "ctrl scan rescan on|off");
}

void switch_wait(const bar_command &command) {
    auto on = command.on_or_off(true);
    auto par = ktl::bar_skv_par(command.bar);
    // Nothing is written without a clear on or off, or when the bar has no set.
    if (!on || !par)
        return;
    // "on" becomes "wait" and "off" becomes "direct", written for all modes at once. The update
    // after it makes the change known.
    skv_par_set_par_enum_ext(par.get(), "scanmode", *on ? "wait" : "direct", SKV_PAR_ALL_MODES);
    skv_par_do_update(par.get(), 1);
}

void add_placeholder(const bar_command &command) {
    // The token is consumed whatever it is; one that fits neither word ends the command without a
    // signal.
    const tvk_token_t &token = tvk_next_token(*command.hotkey.lex);
    std::string where = ktl::to_lower(token.lexeme);
    if (where != "append" && where != "insert")
        return;
    // Echoes the word as it was typed, while the comparison uses the lower-case copy: "APPEND" is
    // printed so and still appends.
    hotkey_printf(command.hotkey, "%s ", token.lexeme.c_str());
    command.send(where == "append" ? "signal-img-mng-append-placeholder"
                                   : "signal-img-mng-insert-placeholder");
}

// Appending is the state in which neither inserting nor replacing is pressed, so both toggles are
// released. Either may be missing from the bar, which press() tolerates.
void append_pages(const bar_command &command) {
    press(ktl::bar_find(command.bar, "insert_file"), false);
    press(ktl::bar_find(command.bar, "replace"), false);
}

// Older commands name columns and rows, which choose nothing.
void change_windows(const bar_command &command) {
    tvk_lex_t &lex = *command.hotkey.lex;
    // Looks ahead before it reads, so that a token which is no number stays for whoever reads
    // next. At most two are skipped: "windows 2 3" and "windows" send the same signal.
    for (int i = 0; i < 2 && tvk_token_look_ahead(lex).id == LEX_NUMBER; i++)
        tvk_next_token(lex);
    command.send("signal-img-mng-window-count");
}

void switch_auto_split(const bar_command &command) {
    // Without the toggle no on or off is asked for. With it, a missing word changes nothing, since
    // there is no flipping form here as in switch_toggle().
    GtkWidget *toggle = ktl::bar_find(command.bar, "tool_asplit", true);
    if (auto on = toggle ? command.on_or_off(false) : std::nullopt)
        press(toggle, *on);
}

void raise_window(const bar_command &command) {
    // A bar that is not inside a window has none to raise.
    if (GtkWindow *window = ktl::window_of(command.bar))
        gtk_window_present(window);
}

// A row names either the signal to send or, with null in its place, a function that handles the
// word and reads what follows it. Several words may share a signal, as "ktl" and "app" do. The
// lambdas capture nothing, so that they convert to plain function pointers and the table can be
// constexpr.
constexpr bar_word scan_words[] = {
    {"single", "signal-ktl-single-scan"},
    {"batch", "signal-ktl-batch-scan"},
    {"scan_stop", "signal-ktl-scan-stop"},
    {"placeholder", nullptr, add_placeholder},
    {"duplex", nullptr, [](const bar_command &command) { switch_toggle(command, "duplex", true); }},
    {"rescan", nullptr, switch_rescan},
    {"wait", nullptr, switch_wait},
    {"capturepad", "signal-ktl-capturepad"},
    {"scantool", "signal-ktl-scantool"},
    {"ktl", "signal-ktl-show-ktl"},
    {"app", "signal-ktl-show-ktl"},
    {"stop", "signal-stop"},
    {"batch_stop", "signal-batch-stop"},
};

// Here the toggles are switched without echo, unlike "duplex" in the scan table. The word "insert"
// works the button with the icon "insert_file".
constexpr bar_word img_words[] = {
    {"replace", nullptr, [](const bar_command &command) { switch_toggle(command, "replace", false); }},
    {"insert", nullptr, [](const bar_command &command) { switch_toggle(command, "insert_file", false); }},
    {"append", nullptr, append_pages},
    {"delete", "signal-img-mng-delete-image"},
    {"insert_deleted", "signal-img-mng-insert-deleted"},
    {"save", "signal-img-mng-save"},
    {"windows", nullptr, change_windows},
};

constexpr bar_word ktl_words[] = {
    {"exit", "signal-ktl-exit"},
    {"setup", "signal-ktl-job-create"},
    {"create", "signal-ktl-job-create"},
    {"create_quick", "signal-ktl-job-create-quick"},
    {"job_select", "signal-ktl-job-select"},
    {"job_create_template", "signal-ktl-job-create-template"},
    {"help", "signal-ktl-help"},
    {"info", nullptr, [](const bar_command &command) { send_if_shown(command, "info", "signal-ktl-about"); }},
    {"properties", "signal-ktl-properties"},
    {"finalize", nullptr,
     [](const bar_command &command) { send_if_shown(command, "finalize", "signal-ktl-finalize"); }},
    {"finalize_and_delete", nullptr,
     [](const bar_command &command) {
         send_if_shown(command, "finalize", "signal-ktl-finalize-and-delete");
     }},
    {"finalize_marked_normal", "signal-ktl-finalize-marked-normal"},
    {"finalize_marked", "signal-ktl-finalize-marked"},
    {"finalize_without_placeholder", "signal-ktl-finalize-without-placeholder"},
    {"hotkey", "signal-ktl-edit-hotkey"},
};

// The last field of "asplit" is a condition, the same switch by which new_control_bar() leaves its
// button out. It has to be a function because the table is constexpr while global_prop is read at
// run time.
constexpr bar_word tool_words[] = {
    {"single", "signal-pad-single-scan"}, // not the signal of its button
    {"stop", "signal-stop"},
    {"rescan", nullptr, switch_rescan},
    {"single_rescan", "signal-tool-save-images-to-ktl"},
    {"save_to_ktl", "signal-tool-save-images-to-ktl"},
    {"kvq", "signal-ktl-show-ktl"},
    {"ktl", "signal-ktl-show-ktl"},
    {"app", "signal-ktl-show-ktl"},
    {"move", "signal-tool-move-image"},
    {"change", "signal-tool-change"},
    {"destroy", "signal-tool-remove-single"},
    {"destroy_all", "signal-tool-remove-all"},
    {"vsplit", "signal-tool-v-split"},
    {"hsplit", "signal-tool-h-split"},
    {"asplit", nullptr, switch_auto_split, [] { return global_prop.asplit != 0; }},
    {"entire_image", nullptr,
     [](const bar_command &command) { click_if_shown(command, "tool_entire_image"); }},
    {"ext_vsplit", "signal-tool-ext-v-split"},
    {"ext_hsplit", "signal-tool-ext-h-split"},
    {"rect", "signal-tool-rectangle"},
    {"hotkey", "signal-tool-edit-hotkey"},
    {"info", "signal-tool-about"},
    {"help", "signal-tool-help"},
    {"exit", "signal-tool-exit"},
    {"tool", nullptr, raise_window},
};

} // namespace

// Like the three functions below, it supplies just the table and the syntax text; the reading and
// the choice of the row are left to run_bar_word(), whose result is returned.
int tvk_scan_ctrl_hotkey(hotkey_t &hotkey, GtkWidget *bar) {
    return ktl::run_bar_word(
        hotkey, bar, {__func__, scan_words, "ctrl scan {single|batch|rescan|wait|capturepad|stop|app}"});
}

int tvk_img_ctrl_hotkey(hotkey_t &hotkey, GtkWidget *bar) {
    return ktl::run_bar_word(
        hotkey, bar,
        {__func__, img_words, "ctrl img {replace|insert|delete|insert_deleted|save|group|append|windows}"});
}

int tvk_ktl_ctrl_hotkey(hotkey_t &hotkey, GtkWidget *bar) {
    return ktl::run_bar_word(
        hotkey, bar,
        {__func__, ktl_words,
         "ctrl ktl exit|setup|info|help|properties|finalize|finalize_and_delete|hotkey}"});
}

// An entry point of its own: tvk_ctrl_hotkey() does not lead here.
int tvk_tool_ctrl_hotkey(hotkey_t &hotkey, GtkWidget *bar) {
    return ktl::run_bar_word(
        hotkey, bar,
        {__func__, tool_words,
         "tool single|rescan|single_rescan|stop|app|move|change|destroy|destroy_all|vsplit|"
         "hsplit|asplit [on|off]|entire_image|ext_vsplit|ext_hsplit|rect|info|help|exit}"});
}

// Reads the word that names the bar and hands the rest of the statement to that bar's function.
// For "ctrl scan rescan on" the word here is "scan", the scan table then finds "rescan", and
// switch_rescan() reads "on" and sends "1".
int tvk_ctrl_hotkey(hotkey_t &hotkey, GtkWidget *ctrl) {
    auto word = ktl::read_bar_word(hotkey, __func__);
    if (!word)
        return 0;
    // "kvq" is accepted as another name of the same bar.
    if (word == "ktl" || word == "kvq")
        return tvk_ktl_ctrl_hotkey(hotkey, tvk_ctrl_get_bar(ctrl, TVK_CTRL_KTL));
    if (word == "img")
        return tvk_img_ctrl_hotkey(hotkey, tvk_ctrl_get_bar(ctrl, TVK_CTRL_IMG));
    if (word == "scan")
        return tvk_scan_ctrl_hotkey(hotkey, tvk_ctrl_get_bar(ctrl, TVK_CTRL_SCAN));
    // A word that names no bar is logged, answered with the accepted ones and reported as 1; a
    // missing word has already returned 0.
    LogPrint(1, "tvk_ctrl_hotkey: unexpected >%s<\n", word->c_str());
    ktl::print_expected(hotkey, "ctrl {ktl|img|scan}");
    return 1;
}
