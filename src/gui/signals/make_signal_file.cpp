// Run by the build: writes the signal file that the hotkey editors read, from the built-in table.
#include "base/core/format.h"
#include "base/text/lingo.h"
#include "cfg/ktl_cfg.h"
#include "gui/signals/signal_help.h"
#include "gui/signals/signal_properties.h"

#include <filesystem>
#include <map>

namespace {

// Items of the GUI script in which a message is edited, one for each key of the message.
std::string item(const char *element, lingo_text label, const std::string &rest) {
    // The label goes out as a call, not as finished text, so it is translated where the script is
    // evaluated and not during the build. Nothing is escaped: a double quote in a label would end
    // the string early.
    return ktl::format("item %s { label = lingo_get_string(\"%s\", \"%s\"); %s } ", element, label.group,
                       label.text, rest.c_str());
}

// An input item tied to one message key. For "name" with the preset "default" the braces hold the
// label, then var = "name"; default_value = "default"; and at last the rest, which must therefore
// be complete statements with their own semicolons.
std::string field(const char *element, const char *key, lingo_text label, const char *preset,
                  const std::string &rest = "") {
    return item(element, label, ktl::format("var = \"%s\"; default_value = \"%s\"; ", key, preset) + rest);
}

// The first row is also the preset, so rows must not be empty. For "state" the default value
// becomes "on", and both entries are nested inside the braces of the combo.
std::string choice(const char *key, lingo_text label,
                   std::initializer_list<std::pair<const char *, lingo_text>> rows) {
    std::string entries;
    for (auto [value, text] : rows)
        entries += item("cfg_combo_entry", text, ktl::format("value = \"%s\";", value));
    return field("cfg_combo", key, label, rows.begin()->first, entries);
}

// These strings are built at program start in the order of their definition. They must stay above
// the table that copies them, or it would take them before they exist.
const std::string optional = "on_off = 1;";
const std::string state =
    choice("state", lingo_text("ktl-signals", "Switch it"),
           {{"on", lingo_text("ktl-signals", "On")}, {"off", lingo_text("ktl-signals", "Off")}});
const std::string name = field("cfg_entry", "name", lingo_text("ktl-signals", "Name"), "default");
const std::string placeholder = choice("placeholder", lingo_text("ktl-signals", "Placeholder"),
                                       {{"after", lingo_text("ktl-signals", "After the image")},
                                        {"before", lingo_text("ktl-signals", "Before the image")}});

// Keyed by signal name. A message with several keys is made by joining fields, as with x and y. An
// entry whose name is not in the properties table has no effect, because the lookups start from
// that table's rows.
const std::map<std::string, std::string> fields = {
    {"signal-img-mng-set-replace-mode", state},
    {"signal-img-mng-toggle-replace-mode", state},
    {"signal-img-mng-set-insert-mode", state},
    {"signal-img-mng-toggle-insert-mode", state},
    {"signal-ktl-toggle-rescan", state},
    {"signal-pad-toggle-rescan", state},
    {"signal-ktl-fullscreen", state},
    {"signal-script-record", state},
    {"signal-save-settings", name},
    {"signal-restore-settings", name},
    {"signal-img-mng-save-mask", name},
    {"signal-img-mng-restore-mask", name},
    {"signal-tool-save-mask", name},
    {"signal-tool-restore-mask", name},
    {"signal-ktl-single-scan-with-placeholder", placeholder},
    {"signal-ktl-batch-scan-with-placeholder", placeholder},
    {"signal-ktl-single-scan",
     field("cfg_check", "scantool", lingo_text("ktl-signals", "With the scan tool's areas"), "1")},
    {"signal-ktl-status-line", field("cfg_entry", "msg", lingo_text("ktl-signals", "Text"), "")},
    {"signal-img-mng-goto-image",
     field("cfg_spin", "pos", lingo_text("ktl-signals", "Position"), "1", "min = 1;" + optional)},
    {"signal-img-mng-set-viewer-x-y",
     field("cfg_spin", "x", lingo_text("ktl-signals", "Columns"), "2", "min = 1;")
         + field("cfg_spin", "y", lingo_text("ktl-signals", "Rows"), "1", "min = 1;")},
    {"signal-img-mng-show-view-page",
     choice("tab", lingo_text("ktl-signals", "Tab"),
            {{"viewer", lingo_text("ktl-signals", "Image")},
             {"properties", lingo_text("ktl-signals", "Properties")},
             {"text", lingo_text("ktl-signals", "Text")},
             {"message", lingo_text("ktl-signals", "Messages")}})
         + field("cfg_spin", "viewer", lingo_text("ktl-signals", "View, counted from 0"), "0", optional)},
    {"signal-set-variable",
     field("cfg_spin", "batch_delay", lingo_text("ktl-signals", "Seconds between scans"), "0", optional)
         + field("cfg_spin", "batch_start_delay", lingo_text("ktl-signals", "Seconds before a batch"), "0",
                 optional)
         + field("cfg_spin", "image_delay", lingo_text("ktl-signals", "Seconds between images"), "0",
                 optional)
         + field("cfg_spin", "finalize_flags", lingo_text("ktl-signals", "Flags for finalizing"), "0",
                 optional)}};

// Consulted only for signals without fields; a name entered in both tables gets the fields editor.
const std::map<std::string, int> other_editors = {
    {"signal-script-settings-set", SIGNAL_EDITOR_SETTINGS},
    {"signal-skv-scan-add-par-list", SIGNAL_EDITOR_SETTINGS},
    {"signal-ktl-scanner-select", SIGNAL_EDITOR_SCANNER_ID},
    {"signal-ktl-job-create-with-template", SIGNAL_EDITOR_JOB_TEMPLATE},
    {"signal-ktl-job-create-quick", SIGNAL_EDITOR_JOB_TEMPLATE},
    {"signal-cmd", SIGNAL_EDITOR_TEXT},
    {"signal-debug-cmd", SIGNAL_EDITOR_TEXT},
    {"signal-img-mng-cmd", SIGNAL_EDITOR_TEXT},
    {"signal-ktl-cmd", SIGNAL_EDITOR_TEXT},
    {"signal-ktl-job-edit", SIGNAL_EDITOR_TEXT},
    {"signal-open-url", SIGNAL_EDITOR_TEXT},
    {"signal-script-settings-file", SIGNAL_EDITOR_TEXT}};

// The first match wins: fields, then the explicit table, then the type of the signal. A toggle
// that is in neither table still gets a text editor, any other signal none.
int editor_of(const script_signal_properties_t &row) {
    if (fields.contains(row.signal))
        return SIGNAL_EDITOR_FIELDS;
    if (other_editors.contains(row.signal))
        return other_editors.at(row.signal);
    return row.typ == SIGNAL_TYP_TOGGLE ? SIGNAL_EDITOR_TEXT : SIGNAL_EDITOR_NONE;
}

// Fills the configuration in memory and writes it at the very end, so a failure on the way leaves
// no file from here.
bool write_texts(const std::string &file) {
    auto cfg = ktl_cfg_new(file, 0);
    for (const auto &row : script_signal_get_properties_table()) {
        const char *help = signal_help(row.signal);
        // A signal without a help text fails the build, so a new row in the properties table needs
        // its text in signal_help.cpp as well.
        if (!help) {
            std::fprintf(stderr, "error: signal_help.cpp has no text for %s\n", row.signal);
            return false;
        }
        ktl_cfg_handle_t group = ktl_cfg_get_add_group(&cfg->item, row.signal);
        ktl_cfg_id_set_lingo(group, "button_text", "button;", "ktl-signals", row.label);
        ktl_cfg_id_set_lingo(group, "tooltip_text", "tooltip;", "ktl-signals", help);
        ktl_cfg_id_set_int(group, "message_editable", editor_of(row));
        // The same condition under which editor_of answers with the fields editor, so that this
        // editor finds its message box and no other signal carries one.
        if (fields.contains(row.signal))
            ktl_cfg_id_set_str(group, "messages",
                               "item cfg_box \"message-box\" { " + fields.at(row.signal) + '}');
    }
    return ktl_cfg_write(cfg.get()) == 0;
}

} // namespace

// Exit codes are 0 for a written file, 1 for a failure and 2 for a wrong number of arguments.
int main(int argc, char **argv) {
    if (argc != 2)
        return 2;
    std::string file = argv[1];
    // Starting without a file keeps entries of an earlier build out; removing one that does not
    // exist is no error.
    std::filesystem::remove(file);
    // The order matters: the signal table is written only once the texts are in the file, and not
    // at all when they failed.
    bool written = write_texts(file) && script_signal_cfg_write(file) == 0;
    std::filesystem::remove(file + ".tmp");
    // A half-written result must not stay behind, or a later build could take it for finished.
    if (!written)
        std::filesystem::remove(file);
    return written ? 0 : 1;
}
