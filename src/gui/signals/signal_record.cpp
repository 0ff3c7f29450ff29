/*
 * Collects statements as text while recording is on, and hands the finished program to the hotkey
 * editor or saves it to a file. The signals registered at the end switch the recording and add
 * loop and catch statements, while other code adds sent signals through
 * ktl_script_signal_record_add. All of them share one text buffer, one flag for the recording and
 * one for a loop that still lacks its end. Switching the recording on or off by signal empties the
 * buffer; ktl_script_signal_set_record alone keeps it.
 */
#include "gui/signals/signal_record.h"

#include "base/core/ascii.h"
#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "gui/signals/built_in.h"
#include "gui/signals/command.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/widget.h"

namespace {

bool recording = false;
std::string statements;
bool loop_is_open = false;
constexpr const char *end_of_loop = "until 1000000"; // it goes on until somebody stops the program

// Closes an open loop in the returned copy only, so a recording can be saved halfway and then go
// on inside its loop.
std::string recorded_program() {
    return statements + (loop_is_open ? std::string(end_of_loop) + ";\n" : "");
}

void forget_recording() {
    statements.clear();
    loop_is_open = false;
}

// The strings of hotkey programs have no escapes.
bool fits_in_quotes(cstr text) {
    return text.view().find_first_of("\"\r\n") == std::string_view::npos;
}

// Without a message, as a button or a key sends it, the other way.
void switch_recording(const script_signal_call_t &call) {
    std::string_view msg = cstr(call.msg).view();
    if (msg.starts_with("state=")) // from the editors' field
        msg.remove_prefix(std::string_view("state=").size());
    // "state=1" has become "1" by now, and a bare "state=" counts as no message.
    const bool other_way = msg.empty();
    if (msg == "1" || ktl::equal_ignoring_case(msg, "on") || (other_way && !recording)) {
        // An "on" during a recording also comes here and starts again with an empty program.
        forget_recording();
        ktl_script_signal_set_record(true);
    } else if (msg == "0" || ktl::equal_ignoring_case(msg, "off") || other_way) {
        // Recording ends before the editor's signal is sent, so that this signal is not added. The
        // program is copied before the buffer is cleared.
        ktl_script_signal_set_record(false);
        const std::string program = recorded_program();
        forget_recording();
        if (!program.empty()) // with the flags, or the key that stopped it would keep the editor shut
            ktl_script_signal_send("signal-ktl-edit-hotkey", " " + program, {.flags = call.flags});
    }
}

int save_recording(const script_signal_call_t &call) {
    // Neither an empty recording nor a cancelled dialog is an error: both answer 0.
    if (statements.empty())
        return 0;
    // Held weakly because it is needed again after the file dialog, for the status line.
    ktl::weak parent(call.parent ? call.parent : call.src);
    auto chosen = file_sel_write_ext(parent.get(), lingo_get_string("hotkey", "Select ktl signal file"),
                                     nullptr, nullptr, "ktl-signal");
    if (!chosen)
        return 0;
    const std::string &path = *chosen;

    atomic_file file(path);
    if (file.stream())
        std::fputs(recorded_program().c_str(), file.stream());
    // The stream may be null, in which case nothing was written; the error of the commit decides
    // what is reported.
    std::error_code error = file.commit();
    if (error)
        tvk_status_msg(parent.get(), tvk_status_get_icon(TVK_STATUS_ERROR),
                       lingo_get_string("hotkey", "The recording could not be saved")
                           + (":\n" + path + "\n" + error.message()));
    return error ? 1 : 0;
}

// A recording has one loop, which ends before its one catch section.
void record_repeat() {
    if (!recording)
        return;
    ktl_script_signal_set_sensitive("signal-script-record-repeat", false);
    ktl_script_signal_record_add("repeat", nullptr, true);
    loop_is_open = true;
}

void record_catch() {
    if (!recording)
        return;
    ktl_script_signal_set_sensitive("signal-script-record-repeat", false);
    ktl_script_signal_set_sensitive("signal-script-record-catch", false);
    // The loop's end has to stand before "catch". Clearing the flag keeps recorded_program from
    // adding a second "until".
    if (std::exchange(loop_is_open, false))
        ktl_script_signal_record_add(end_of_loop, nullptr, true);
    ktl_script_signal_record_add("catch", nullptr, true);
}

} // namespace

// The general update runs only on a real change, but the button's state and the sensitivities
// below are set each time. That makes repeat and catch usable again for a new recording.
void ktl_script_signal_set_record(bool on) {
    if (std::exchange(recording, on) != on)
        ktl_script_signal_update_sensitive();
    ktl_script_signal_update("signal-script-record", on ? "1" : "0");
    for (const char *signal : {"signal-script-settings-record", "signal-script-settings-record-save",
                               "signal-script-settings-record-restore", "signal-script-record-save",
                               "signal-script-record-repeat", "signal-script-record-catch"})
        ktl_script_signal_set_sensitive(signal, on);
}

bool ktl_script_signal_get_record() {
    return recording;
}

// A missing text answers 1 even when nothing is recorded; otherwise a call outside a recording is
// accepted and ignored.
int ktl_script_signal_record_add(cstr text, cstr msg, bool bare) {
    if (text.none())
        return 1;
    if (!recording)
        return 0;
    if (!bare && !(fits_in_quotes(text) && fits_in_quotes(msg))) {
        LogPrint(1, "SIGNAL_RECORD: ERROR a quote or line end cannot be recorded >%s<\n", text.c_str());
        return 1;
    }
    // Text a and message b become: signal "a" "b"; while a bare text gets just the semicolon.
    std::string line = bare ? text.str() : "signal \"" + text.str() + '"';
    if (!bare && !msg.none())
        line += " \"" + msg.str() + '"';
    line += ";\n";
    // The form is for the log alone: 1 is bare, 2 has a message, 3 has none.
    int form = bare ? 1 : msg.none() ? 3 : 2;
    LogPrint(1, "SIGNAL_RECORD(%d) %s", form, line.c_str());
    dbg_printf("SIGNAL_RECORD(%d) %s", form, line.c_str());
    statements += line;
    return 0;
}

// Empties the program but leaves the recording switched on or off as it was.
void ktl_script_signal_record_clear() {
    forget_recording();
}

void ktl::add_record_signals() {
    ktl_script_signal_add(
        nullptr, "signal-script-record",
        behind_right(nullptr, tvk_default_status_func(nullptr), "signal-script-record", switch_recording));
    ktl_script_signal_add(nullptr, "signal-script-record-save", save_recording);
    ktl_script_signal_add(nullptr, "signal-script-record-repeat", record_repeat);
    ktl_script_signal_add(nullptr, "signal-script-record-catch", record_catch);
    // They stay insensitive until ktl_script_signal_set_record switches them on.
    for (const char *while_recording : {"save", "repeat", "catch"})
        ktl_script_signal_set_sensitive(std::string("signal-script-record-") + while_recording, false);
    // Other messages do nothing, and outside a recording neither do these two.
    ktl_script_signal_add(nullptr, "signal-cmd", [](cstr msg) {
        if (msg == "record-catch")
            record_catch();
        else if (msg == "record-try")
            ktl_script_signal_record_add("try", nullptr, true);
    });
}
