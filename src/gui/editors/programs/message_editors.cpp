/*
 * Chooses a small modal prompt by the command of a step and by the kind of editor its signal
 * names, and returns the message that was entered. The prompts share one convention: none means
 * that the step keeps its message, while an empty string is a new, empty message. Those with an
 * entry pass through edit_field, which reads it when the prompt confirms; the settings and scanner
 * prompts add a button that first writes a choice into that entry. No state is kept between calls.
 */
#include "gui/editors/programs/message_editors.h"

#include "base/core/numbers.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/editors/parts.h"
#include "gui/fields/scr_cfg_box.h"
#include "gui/parameters/par_binding.h"
#include "gui/parameters/tvk_parbox.h"
#include "gui/scanners/device_finder.h"
#include "gui/script/exec.h"
#include "gui/script/messages.h"
#include "gui/script/module.h"
#include "gui/signals/signal_properties.h"
#include "gui/templates/job_templ_browser.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/session/http_req.h"

namespace ktl::editors {

namespace {

using answer = std::optional<std::string>;

// The text is set in the callback alone. A prompt that ends without calling it leaves none, and
// callers hand that on as no change.
answer edit_field(GtkWidget *parent, const char *title, GtkWidget *field, GtkWidget *beside = nullptr) {
    answer text;
    run_prompt(parent, title, row({grow(field), beside}), [&] { text = entry_text(field); });
    return text;
}

// An entry, and a button that fills it from a choice.
answer edit_with_select(GtkWidget *parent, const char *title, cstr text, int width,
                        answer (*choose)(GtkWidget *entry)) {
    GtkWidget *entry = prompt_entry(text, width);
    GtkWidget *select = button(entry, lingo_get_string("common", "Select"), nullptr, [entry, choose] {
        // The chooser may run a loop of its own, during which the prompt can be destroyed. The
        // weak pointer is tested after it, so a late choice is not written into a dead entry.
        weak alive(entry);
        if (answer chosen = choose(entry); chosen && alive)
            gtk_entry_set_text(GTK_ENTRY(entry), valid_utf8(*chosen).c_str());
    });
    return edit_field(parent, title, entry, select);
}

// The settings that the operator locks, in a copy of the scanner's, are those of the message.
answer choose_settings(GtkWidget *entry) {
    // The same number goes into the merge below and into the text made at the end. The two calls
    // must agree, or the settings read from the message would not be those written back.
    constexpr unsigned locked = 2;
    auto settings = script_module_get_skv_par(SCRIPT_SLOT_KTL);
    if (!settings) {
        tvk_msg_box(entry, lingo_get_string("common", "Please connect to the scanner"));
        return std::nullopt;
    }
    // The window works on a duplicate, so what is changed or locked in it does not reach the
    // parameters of the scanner.
    auto copy = skv_par_dup(settings.get());
    // Locks that the scanner's own settings carry are taken off the copy first. Otherwise they
    // would end up in the message though nobody chose them here. This has to come before the
    // merge, which puts on those of the present message.
    for (const auto &setting : settings->list)
        if (setting->fixed)
            tvk_settings_unlock(*skv_par_get_entry_ext(copy.get(), setting->set, SKV_PAR_ALL_MODES));
    skv_par_merge_par_str_fixed(copy.get(), entry_text(entry), locked);
    ref window(tvk_parbox_top_new(TVK_PARBOX_LOCK_COLUMN | TVK_PARBOX_NO_ALL_BUTTON | TVK_PARBOX_ALL
                                  | TVK_PARBOX_SELECT_BUTTON | TVK_PARBOX_NO_CLOSE_BUTTON));
    gtk_widget_set_name(window.get(), "TvkHotkeyListParBoxTop");
    gtk_widget_set_size_request(window.get(), 400, 640);
    tvk_parbox_top_set_label_fixed(window.get(), lingo_get_string("common", "Select"));
    tvk_parbox_top_set(window.get(), copy);
    modal_loop().run(window.get(), entry, 0);
    gtk_widget_destroy(window.get());
    // The copy is held here and can still be read after the window is destroyed. With nothing
    // locked the text is empty and becomes none, so the entry keeps what it had.
    return cstr(skv_par_gen_str_fixed(copy.get(), locked)).not_empty();
}

answer edit_scanner_id(GtkWidget *parent, cstr msg) {
    answer id = edit_with_select(parent, lingo_get_string("hotkey", "ScannerID"),
                                 min_lex_split_msg_get_str(min_lex_split_msg(msg), "ScannerId"),
                                 dialog_get_button_x_size(), choose_scanner);
    // An emptied entry counts as no change. Otherwise the message is built anew from two pairs,
    // the id and "connect" with "yes"; other parts of the old message are not carried over.
    return cstr(id).empty() ? std::nullopt : answer(build_message({{"ScannerId", id}, {"connect", "yes"}}));
}

// There is no entry here and the old message is not shown. The id is fetched before the browser is
// destroyed, and leaving it without OK gives none.
answer choose_template(GtkWidget *parent) {
    ref browser(tvk_job_templ_browser_new());
    answer id;
    if (tvk_dialog_run_with_toplevel(TVK_DIALOG(browser.get()), parent, false) == TVK_DIALOG_OK)
        id = tvk_job_templ_browser_get_templ_id(browser.get());
    gtk_widget_destroy(browser.get());
    return id ? answer(skv_encode_querry("template", id)) : std::nullopt;
}

// The script of the signal builds its widgets into `content`, which is then shown in the prompt.
// Without usable fields the prompt still appears, but confirming it leaves none and the message
// stays.
answer edit_in_fields(GtkWidget *parent, cstr msg, cstr script_text) {
    auto script = script_text.empty() ? nullptr : ktl_script_load_from_mem(script_text);
    GtkWidget *content = column({}), *fields = nullptr;
    if (script) {
        ktl_script_setenv(script.get(), "cfg_box_label_x", "220");
        ktl_script_setenv(script.get(), "cfg_box_entry_x", "240");
        if (ktl_script_exec(*script, "message-box", content))
            fields = ktl_script_search_widget_by_id(*script, "message-box");
    }
    // The macro is false for null too, so this one test covers a missing script, one that failed
    // and a widget of another type.
    if (!G_TYPE_CHECK_INSTANCE_TYPE(fields, scr_cfg_box_get_type()))
        fields = nullptr;
    if (fields) {
        // The defaults go in first, so that the values of the message are written over them and
        // not the reverse. A text like "a=1" is passed on as it is, a bare word becomes "state=on"
        // or "state=off", and an empty message leaves the defaults.
        scr_cfg_box_default(fields);
        if (msg.view().find('=') != std::string_view::npos)
            scr_cfg_box_set_var_val_str(fields, msg);
        else if (!msg.empty()) // a switch is recorded as a bare word or number
            scr_cfg_box_set_var_val_str(fields, script_signal_check_on_off(msg) ? "state=on" : "state=off");
    }
    answer text;
    run_prompt(parent, lingo_get_string("hotkey", "Edit Message"), content, [&] {
        if (fields)
            text = scr_cfg_box_get_var_val_str(fields).value_or("");
    });
    return text;
}

} // namespace

std::optional<std::string> edit_message(GtkWidget *parent, const hotkey_step &step, const signal_info &info) {
    // The count is handled before the signal's kind of editor is looked at. An empty message
    // starts the field at 2, "5" starts it at 5, and text that is no number at 0.
    if (step.cmd == SIGNAL_HOTKEY_CMD_UNTIL)
        return edit_field(parent, lingo_get_string("hotkey", "Edit Repeat Count"),
                          prompt_spin(step.msg.empty() ? 2 : read_c_int(step.msg, 10).value_or(0), 1000));
    // A pause is edited as plain text whatever the signal file says. Kinds without a case of their
    // own, such as an unknown number in that file, also fall to the raw entry below.
    switch (step.cmd == SIGNAL_HOTKEY_CMD_PAUSE ? SIGNAL_EDITOR_TEXT : info.message_editable) {
    case SIGNAL_EDITOR_NONE:
        return std::nullopt;
    case SIGNAL_EDITOR_FIELDS:
        return edit_in_fields(parent, step.msg, info.messages);
    case SIGNAL_EDITOR_SETTINGS:
        return edit_with_select(parent, lingo_get_string("hotkey", "Settings"), step.msg,
                                3 * dialog_get_button_x_size(), choose_settings);
    case SIGNAL_EDITOR_SCANNER_ID:
        return edit_scanner_id(parent, step.msg);
    case SIGNAL_EDITOR_JOB_TEMPLATE:
        return choose_template(parent);
    default:
        return edit_field(parent, lingo_get_string("hotkey", "Edit Raw Message String"),
                          prompt_entry(step.msg, 480));
    }
}

} // namespace ktl::editors
