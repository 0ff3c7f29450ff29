/*
 * Offers two ways to change the command line held in an entry. The picker fills a list dialog with
 * the commands for one program plus those for all, asks for missing arguments as a command is
 * added, and writes the list back when it is closed with Select. The other way converts the line
 * to statements, lets the operator edit them in a blocking dialog, and joins the result into one
 * line again. Both split a line with hotkey_split_cmds, and both leave the entry alone when the
 * operator cancels.
 */
#include "gui/editors/keys/command_picker.h"

#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/dialog/tvk_list_sel.h"
#include "gui/editors/parts.h"
#include "gui/editors/programs/hotkey_edit.h"
#include "gui/signals/convert_hotkey.h"
#include "gui/signals/signal_hotkey.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"

#include <span>

namespace ktl::editors {

namespace {

// A command that ends in a semicolon is complete and is added as it stands. One without it, such
// as "repeat n", is a placeholder that complete() recognizes by its exact text, so a change to
// either must be made in both places.
struct offer {
    const char *command;
    lingo_text help;
};

// The tables are constexpr and hold no translated text; the help is looked up with str() when a
// picker is filled.
constexpr offer of_scan_tool[] = {
    {"ctrl tool single;", lingo_text("hotkey", "Start single scan")},
    {"ctrl tool rescan;", lingo_text("hotkey", "Switch to rescan mode")},
    {"ctrl tool single_rescan;", lingo_text("hotkey", "Single rescan")},
    {"ctrl tool save_to_ktl;", lingo_text("hotkey", "Save to KTL")},
    {"ctrl tool stop;", lingo_text("hotkey", "Stop scanning")},
    {"ctrl tool ktl;", lingo_text("hotkey", "Switch to ktl")},
    {"ctrl tool tool;", lingo_text("hotkey", "Switch to Scantool")},
    {"ctrl tool move;", lingo_text("hotkey", "Move image")},
    {"ctrl tool change;", lingo_text("hotkey", "Change selected tool")},
    {"ctrl tool destroy;", lingo_text("hotkey", "Delete selected tool")},
    {"ctrl tool destroy_all;", lingo_text("hotkey", "Delete all tools")},
    {"ctrl tool vsplit;", lingo_text("hotkey", "Split image vertical")},
    {"ctrl tool hsplit;", lingo_text("hotkey", "Split image horizontal")},
    {"ctrl tool rect;", lingo_text("hotkey", "Rectangles")},
    {"ctrl tool info;", lingo_text("hotkey", "About")},
    {"ctrl tool help;", lingo_text("hotkey", "Help")},
    {"ctrl tool exit;", lingo_text("hotkey", "Exit ScanTool")},
    {"view zoom_in;", lingo_text("hotkey", "Zoom in")},
    {"view zoom_121;", lingo_text("hotkey", "Original size")},
    {"view zoom_out;", lingo_text("hotkey", "Zoom out")},
    {"view x_fit;", lingo_text("hotkey", "X fit")},
    {"view full_fit;", lingo_text("hotkey", "Full fit")},
    {"view y_fit;", lingo_text("hotkey", "Y fit")},
};

// Some commands here, such as "ctrl scan single;", are also in the table of the main program. They
// do not show up twice, as a picker takes just one of the three program tables.
constexpr offer of_pad[] = {
    {"ctrl ktl info;", lingo_text("hotkey", "Info")},
    {"ctrl ktl help;", lingo_text("hotkey", "Help")},
    {"ctrl ktl exit;", lingo_text("hotkey", "Close Ketterly")},
    {"ctrl scan single;", lingo_text("hotkey", "Start single scan")},
    {"ctrl scan wait on;", lingo_text("hotkey", "Set wait on start button")},
    {"ctrl scan wait off;", lingo_text("hotkey", "Clear wait on Start button")},
    {"ctrl scan wait;", lingo_text("hotkey", "Toggle wait on start button")},
    {"ctrl scan stop;", lingo_text("hotkey", "Stop scanning")},
    {"ctrl scan rescan on;", lingo_text("hotkey", "Rescan modus on")},
    {"ctrl scan rescan off;", lingo_text("hotkey", "Rescan modus off")},
    {"save image;", lingo_text("hotkey", "Save image/s to ktl")},
};

// "pause" and "set batch_delay n" are the two placeholders in this table. Their arguments are
// asked for when they are added.
constexpr offer of_main_program[] = {
    {"ctrl ktl setup;", lingo_text("hotkey", "Open job dialog")},
    {"ctrl ktl create;", lingo_text("hotkey", "Open create job dialog")},
    {"ctrl ktl create_quick;", lingo_text("hotkey", "Create job with current template")},
    {"ctrl ktl finalize;", lingo_text("hotkey", "Finalize job")},
    {"ctrl ktl finalize_and_delete;", lingo_text("hotkey", "Finalize and delete job")},
    {"ctrl ktl finalize_marked;", lingo_text("hotkey", "Finalize marked images")},
    {"ctrl ktl finalize_marked_normal;", lingo_text("hotkey", "Finalize marked images in normal order")},
    {"ctrl ktl finalize_without_placeholder;", lingo_text("hotkey", "Finalize_without placeholder")},
    {"ctrl ktl info;", lingo_text("hotkey", "Info")},
    {"ctrl ktl help;", lingo_text("hotkey", "Help")},
    {"ctrl ktl exit;", lingo_text("hotkey", "Close Ketterly")},
    {"ctrl scan single;", lingo_text("hotkey", "Start single scan")},
    {"ctrl scan batch;", lingo_text("hotkey", "Start batch scan")},
    {"ctrl scan scan_stop;", lingo_text("hotkey", "Scan stop")},
    {"pause", lingo_text("hotkey", "Pause hotkey execution")},
    {"ctrl scan placeholder append;", lingo_text("hotkey", "Append placeholder")},
    {"ctrl scan wait on;", lingo_text("hotkey", "Set wait on start button")},
    {"ctrl scan wait off;", lingo_text("hotkey", "Clear wait on Start button")},
    {"ctrl scan capturepad;", lingo_text("hotkey", "Open capturepad")},
    {"ctrl scan scantool;", lingo_text("hotkey", "Open scantool")},
    {"ctrl scan stop;", lingo_text("hotkey", "Stop scanning")},
    {"ctrl scan rescan on;", lingo_text("hotkey", "Rescan modus on")},
    {"ctrl scan rescan off;", lingo_text("hotkey", "Rescan modus off")},
    {"ctrl scan duplex;", lingo_text("hotkey", "Toggle duplex scan")},
    {"wait scan_stop;", lingo_text("hotkey", "Wait for scan stop")},
    {"wait scan_ready;", lingo_text("hotkey", "Wait for scan ready")},
    {"set batch_delay n", lingo_text("hotkey", "Pause in sec. between scans in batch mode")},
    {"ctrl img delete;", lingo_text("hotkey", "Delete selected image")},
    {"ctrl img insert_deleted;", lingo_text("hotkey", "Insert last deleted image")},
    {"signal \"signal-img-mng-turn-left\";", lingo_text("hotkey", "Turn selected image left")},
    {"signal \"signal-img-mng-turn-right\";", lingo_text("hotkey", "Turn selected image right")},
    {"signal \"signal-img-mng-turn-180\";", lingo_text("hotkey", "Turn selected image by 180 degrees")},
    {"ctrl img insert;", lingo_text("hotkey", "Toggle insert mode")},
    {"ctrl img insert on;", lingo_text("hotkey", "Insert mode on")},
    {"ctrl img insert off;", lingo_text("hotkey", "Insert mode off")},
    {"ctrl img replace;", lingo_text("hotkey", "Toggle replace mode")},
    {"ctrl img replace on;", lingo_text("hotkey", "Replace mode on")},
    {"ctrl img replace off;", lingo_text("hotkey", "Replace mode off")},
    {"ctrl img append;", lingo_text("hotkey", "Append mode on/off")},
    {"ctrl img windows;", lingo_text("hotkey", "Change image view window count")},
    {"ctrl img save;", lingo_text("hotkey", "Save selected image")},
    {"move pos1;", lingo_text("hotkey", "Move to first image")},
    {"move end;", lingo_text("hotkey", "Move to last image")},
    {"move forward;", lingo_text("hotkey", "Move one image forward")},
    {"move back;", lingo_text("hotkey", "Move one image back")},
    {"move goto;", lingo_text("hotkey", "Move to image position")},
};

// These follow the program's own commands in each picker. "setting_list" is a name for the list
// alone: complete() turns it into a "setting" statement with the text that the operator types.
constexpr offer of_all[] = {
    {"setting_list", lingo_text("hotkey", "Settings list")},
    {"setting_file", lingo_text("hotkey", "Settings from settings file")},
    {"setting_ctrl push;", lingo_text("hotkey", "Put the settings aside")},
    {"setting_ctrl pop;", lingo_text("hotkey", "Bring the settings back that were put aside")},
    {"move_doc eject;", lingo_text("hotkey", "Eject the document from the scanner")},
    {"move_doc rewind;", lingo_text("hotkey", "Move the document back to its beginning")},
    {"repeat;", lingo_text("hotkey", "Repeat the following statements (Until file end. Indefinitely)")},
    {"repeat n", lingo_text("hotkey", "Repeat the following statements (Until file end.)")},
};

// A code other than the two tested here gets the commands of the main program. The spans point
// into static tables, so they stay valid for as long as the program runs.
std::span<const offer> offers_of(int app) {
    if (app == HOTKEY_APP_TOOL)
        return of_scan_tool;
    if (app == HOTKEY_APP_PAD)
        return of_pad;
    return of_main_program;
}

// Asks for what a picked command lacks. A prompt that is closed without Ok leaves nothing to add.
void complete(GtkWidget *picker, std::string &command) {
    // The command is emptied first and built again only when the prompt is confirmed, so each
    // other way out leaves it empty and nothing is added. A count of 12 turns "repeat n" into
    // "repeat 12;".
    auto ask = [&](const char *words, const char *question, GtkWidget *field, bool quoted = false) {
        command.clear();
        GtkWidget *line = GTK_IS_SPIN_BUTTON(field) ? row({field}) : field;
        run_prompt(picker, nullptr, column({label(question), line}), [&] {
            // A spin button is a GtkEntry too, so its number is read as text in the same way.
            // Quoting is asked for only by "pause", whose message is free text; the settings
            // string goes in just as typed.
            command = words + (quoted ? hotkey_string(entry_text(field)) : entry_text(field)) + ';';
        });
    };
    // The comparisons are with the whole text of an offer. A command that matches none of them,
    // such as "move end;", passes through unchanged.
    if (command == "setting_file") {
        if (auto file = file_sel_read(picker, lingo_get_string("hotkey", "Load Settings File"),
                                      ktl_env_get(nullptr, "KTL_PATH_SET_TEMPL"), nullptr))
            command = "setting_file " + hotkey_string(file) + ';';
        else
            command.clear(); // the bare word would take the next command for its file
    } else if (command == "repeat n") {
        ask("repeat ", lingo_get_string("hotkey", "Please insert repeat count"), prompt_spin(0, 1000000));
    } else if (command == "set batch_delay n") {
        // The unit is seconds, and the field limits the delay to a minute.
        ask("set batch_delay ", lingo_get_string("hotkey", "Please insert batch delay time (Sec.)"),
            prompt_spin(0, 60));
    } else if (command == "setting_list") {
        ask("setting ", lingo_get_string("hotkey", "Please insert settings string"), prompt_entry("", -1));
    } else if (command == "pause") {
        ask("pause ", lingo_get_string("hotkey", "Please insert message text (Optional)"),
            prompt_entry("", -1), true);
    }
}

const char *title() {
    return lingo_get_string("hotkey", "Select HotKey Commands");
}

} // namespace

// The picker is returned while still open, so the result reaches the entry later, through the
// handler of "list_sel_close". Until then the entry keeps its old text.
GtkWidget *show_command_picker(GtkWidget *entry, int app) {
    GtkWidget *picker = tvk_list_sel_new();
    gtk_widget_set_name(picker, ktl_cfg_build_name_with_toplevel(entry, {"TvkListSel"}).c_str());
    tvk_dialog_set_title(TVK_DIALOG(picker), title());
    tvk_dialog_set_transient_parent(TVK_DIALOG(picker), entry, true);
    // The program's own commands come first, then the common ones. The span around of_all is
    // spelled out because both elements of the braced list must have the same type.
    for (std::span<const offer> offers : {offers_of(app), std::span<const offer>(of_all)})
        for (const offer &each : offers)
            tvk_list_sel_add_sel(picker, each.command, each.help.str());
    // The list starts with what the entry already holds, so the operator extends or rearranges the
    // present line. These commands already have their arguments; the callback set next is for
    // those that the operator adds.
    tvk_list_sel_add_list(picker, hotkey_split_cmds(entry_text(entry)));
    tvk_list_sel_add_add_cb(picker, [picker](std::string &command) { complete(picker, command); });
    // This runs while the picker is being destroyed, when its list can still be read.
    connect(picker, "list_sel_close", entry, [picker, entry](TvkListSelData *result) {
        // The entry changes only after Select and only if the list has something in it, so
        // emptying the list does not clear the entry. Picking "view x_fit;" and "move end;" gives
        // "view x_fit; move end; ", with the closing blank.
        if (std::string commands = tvk_list_sel_get_str(picker); result->flag && !commands.empty())
            gtk_entry_set_text(GTK_ENTRY(entry), valid_utf8(commands).c_str());
        if (GtkWindow *window = window_of(entry))
            gtk_window_present(window);
    });
    // The picker's handlers work on the entry, so the picker must not stay open after it.
    connect(entry, "destroy", picker, [picker] { gtk_widget_destroy(picker); });
    gtk_widget_show_all(picker);
    return picker;
}

void edit_as_program(GtkWidget *entry, int app) {
    // The dialog runs a loop of its own, during which the entry may be destroyed. The weak pointer
    // is tested before the result is written back.
    weak target(entry);
    ref dialog(tvk_hotkey_edit_new());
    tvk_dialog_set_title(TVK_DIALOG(dialog.get()), title());
    // The dialog edits statements in signal form, so the entry's commands are converted for this
    // program first. The converted form is also what goes back into the entry, even if the
    // operator changes nothing before Ok.
    std::vector<std::string> statements = convert_hotkey_to_signal(entry_text(entry), app);
    convert_hotkey_print_list(stdout, statements, nullptr);
    tvk_hotkey_edit_set_hotkey_str(dialog.get(), convert_hotkey_gen_str(statements));
    if (tvk_dialog_run_with_toplevel(TVK_DIALOG(dialog.get()), entry, false) == TVK_DIALOG_OK && target) {
        std::string line;
        // The entry has a single line, so the program is split into statements and each is put
        // behind the last with a blank. Unlike in the picker, an empty result is written too, and
        // so an emptied program clears the entry.
        for (const std::string &statement : hotkey_split_cmds(tvk_hotkey_edit_get_hotkey_str(dialog.get())))
            line += statement + ' ';
        gtk_entry_set_text(GTK_ENTRY(entry), valid_utf8(line).c_str());
    }
    // The dialog is still there after its loop has ended and has to be destroyed here; `dialog`
    // holds the reference that keeps the pointer valid until then.
    gtk_widget_destroy(dialog.get());
}

} // namespace ktl::editors
