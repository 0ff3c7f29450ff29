// The commands on the job's pages: moving among them, placeholders, saving one as a file.
#include "gui/ktl/commands.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/core/report.h"
#include "base/files/copy.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/min_lex.h"
#include "cfg/ktl_cfg_tools.h"
#include "gui/dialog/dialog_rows.h"
#include "gui/dialog/tvk_dialog.h"
#include "gui/img-mng/img_mng.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/geometry.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/slow_work.h"
#include "image/tvk_img_check.h"
#include "img-list/img_store.h"

namespace ktl::main_window {

namespace {

using move_func = bool (*)(GtkWidget *img_mng);

// These signals give 1 when the manager has moved.
constexpr std::pair<const char *, move_func> moves[] = {
    {"signal-img-mng-move-pos1", tvk_img_mng_move_pos1},
    {"signal-img-mng-move-end", tvk_img_mng_move_end},
    {"signal-img-mng-page-forward", [](GtkWidget *pages) { return tvk_img_mng_move_forward(pages, 0); }},
    {"signal-img-mng-page-back", [](GtkWidget *pages) { return tvk_img_mng_move_back(pages, 0); }},
    {"signal-img-mng-image-forward", [](GtkWidget *pages) { return tvk_img_mng_move_forward(pages, 1); }},
    {"signal-img-mng-image-back", [](GtkWidget *pages) { return tvk_img_mng_move_back(pages, 1); }},
    {"signal-img-mng-window-count", tvk_img_mng_change_windows}};

// A search that finds its page makes the signal give 0. One that does not shows not_found and
// gives result_then, which is 1 for goto-first-placeholder alone; the other six signals give 0
// either way, so their senders cannot tell a miss from a hit by the result.
constexpr struct {
    const char *signal;
    move_func search;
    lingo_text not_found;
    int result_then = 0;
} searches[] = {{"signal-img-mng-goto-first-message", tvk_img_mng_move_to_first_message,
                 lingo_text("img_mng", "No message present")},
                {"signal-img-mng-goto-next-message", tvk_img_mng_move_to_next_message,
                 lingo_text("img_mng", "No more messages present")},
                {"signal-img-mng-goto-first-image", tvk_img_mng_move_to_first_image,
                 lingo_text("img_mng", "No image present")},
                {"signal-img-mng-goto-first-marked-image", tvk_img_mng_move_to_first_marked_image,
                 lingo_text("img_mng", "No marked image present")},
                {"signal-img-mng-goto-next-marked-image", tvk_img_mng_move_to_next_marked_image,
                 lingo_text("img_mng", "No more marked images present")},
                {"signal-img-mng-goto-first-placeholder", tvk_img_mng_move_to_first_place_holder,
                 lingo_text("img_mng", "No placeholder present"), 1},
                {"signal-img-mng-goto-next-placeholder", tvk_img_mng_move_to_next_place_holder,
                 lingo_text("img_mng", "No more placeholder present")}};

// Takes the position from the message, or asks the operator when the message has no pos. Gives 0
// without moving when the dialog brought no position from 1 up.
int go_to_page(TvkKtl *ktl, cstr msg) {
    const min_lex_msg_t fields = min_lex_split_msg(msg);
    const bool is_named = min_lex_split_msg_get_id(fields, "pos");
    // Positions count from 1 here and from 0 in the manager. A message is forced into range, so
    // pos=0 or pos=-3 becomes 1 and goes to index 0, while a typed 0 stays 0 and is dropped below.
    const int pos =
        is_named ? std::max(min_lex_split_msg_get_int(fields, "pos", 1), 1) : tvk_move_hotkey_get_pos(ktl);
    // The dialog runs a main loop of its own, in which the window may have been destroyed, so this
    // is checked before the manager is touched.
    return pos >= 1 && !ktl->m.destroyed ? tvk_img_mng_move_goto(ktl->m.img_mng, pos - 1) : 0;
}

// None when it cannot be written.
std::optional<std::string> img_mng_gen_placeholder_info(GtkWidget *pages) {
    const auto folder = tvk_img_mng_get_tmp_dir(pages);
    const std::string file = gen_path({folder, "placeholder-info"});
    ktl_cfg_t info;
    ktl_cfg_id_set_str(&info.item, "user_name", tvk_img_mng_get_next_user_name(pages).value_or(""));
    ktl_cfg_id_set_str(&info.item, "format", "placeholder");
    // The folder is tested first: without one the path above is no use and nothing is written. The
    // name is the same each time, so a file left from an earlier placeholder is replaced.
    return folder && replace_cfg_file(info, file) == 0 ? std::optional(file) : std::nullopt;
}

// The number of the step that failed, else 0.
int store_placeholder(GtkWidget *pages, bool with_info) {
    // The placeholder's own data comes without a file, hence the optional.
    auto put = [&](cstr file, int typ, int action) {
        return tvk_img_mng_put_data(pages, {file.optional(), typ, action, IMG_TYPE_PLACEHOLDER});
    };
    // Written before the sheet is begun, so a failure here leaves nothing to abort. It is not
    // fatal either: with no info, step 3 is skipped and the placeholder is stored without it.
    const auto info = with_info ? img_mng_gen_placeholder_info(pages) : std::nullopt;
    if (!tvk_img_mng_begin(pages))
        return 1;
    // The chain stops at the first step that fails, and the order is the one the manager gets: new
    // image, info, placeholder, commit. If the info is refused, for instance, the result is 3 and
    // neither the placeholder nor the commit is sent.
    const int failed = !tvk_img_mng_new_image(pages, IMG_TYPE_PLACEHOLDER)                    ? 2
                       : info && !put(info, IMG_DATA_INFO, IMG_ACTION_MOVE)                   ? 3
                       : !put(nullptr, IMG_DATA_PLACEHOLDER, 0) || !tvk_img_mng_commit(pages) ? 4
                                                                                              : 0;
    // A begun sheet must not stay open after a failure. A refused begin has returned 1 above and
    // needs no abort.
    if (failed)
        tvk_img_mng_abort(pages);
    return failed;
}

// Mode 0 is the manager's present one.
int add_placeholder(TvkKtl *ktl, const char *operation, int mode) {
    GtkWidget *pages = ktl->m.img_mng;
    // Kept so that the operator's mode comes back after this one placeholder. With mode 0 it is
    // set to itself, just to learn whether the manager refuses.
    const int before = tvk_img_mng_get_mode(pages);
    // Setting the mode is also what a manager refuses during a scan.
    if (!tvk_img_mng_set_mode(pages, mode ? mode : before))
        return 1;
    // Mode 0 counts as not replacing and so writes the info; the append command passes 0 only when
    // the manager is not in replace mode.
    const int failed = store_placeholder(pages, mode != IMG_MODE_REPLACE);
    if (failed)
        report("%s: ERROR(%d)\n", operation, failed);
    // Also after a failed store, or the operator's next scan would run in the borrowed mode.
    if (mode)
        tvk_img_mng_set_mode(pages, before);
    // The sender gets 0 or 1; the number of the step goes into the report alone.
    return failed != 0;
}

// None, and the operator is told, when the current page has no file.
std::optional<std::string> current_file(TvkKtl *ktl) {
    // A special file goes before the image file. A placeholder has no image to offer, so without a
    // special file it ends in the error below.
    auto file = tvk_img_mng_get_current_special_file_name(ktl->m.img_mng);
    if (!file && tvk_img_mng_get_current_image_format(ktl->m.img_mng) != IMG_TYPE_PLACEHOLDER)
        file = tvk_img_mng_get_current_image_file_name(ktl->m.img_mng);
    if (!file) {
        LogPrint(1, "img_mng_save_cb: no image present -> return\n");
        show_error(ktl, lingo_get_string("img_mng", "ERROR: no image present"));
    }
    return file;
}

void img_mng_save_cb(TvkKtl *ktl) {
    const auto source = current_file(ktl);
    if (!source)
        return;
    const char *extension = tvk_get_img_ext(tvk_img_mng_get_current_image_format(ktl->m.img_mng));
    const auto name = tvk_img_mng_get_current_display_name(ktl->m.img_mng);
    const auto chosen = file_sel_write_ext(GTK_WIDGET(ktl), lingo_get_string("toolbar 0", "Save Image As"),
                                           ktl_env_get(nullptr, "MY_PICTURES_PATH"),
                                           tvk_add_file_ext(name, extension), extension);
    // No choice, no copy, and the remembered folder stays as it was.
    if (!chosen)
        return;
    // Remembered before the copy, so the next dialog starts in this folder even if the copy fails.
    ktl_env_set(nullptr, SYM_PATH, "MY_PICTURES_PATH", tvk_split_path(chosen));
    int error = 0;
    // The lambda works on this function's locals and error is read right after, so the call must
    // not return before the copy is done.
    run_beside_main_loop([&] { error = tvk_copy_file(source, chosen, 0); });
    if (error) {
        LogPrint(1, "img_mng_save_cb: ERROR copy image\n");
        show_error(ktl, lingo_get_string("img_mng", "ERROR: copy image"));
    }
}

} // namespace

void add_page_commands(TvkKtl *ktl) {
    GtkWidget *pages = ktl->m.img_mng;
    for (auto [signal, move] : moves)
        add_command(ktl, signal, [pages, move = move] { return int(move(pages)); });
    // The lambda keeps a reference to its row, which is good for the program's whole life because
    // the table is static. A copy of the row made in the loop would not be.
    for (const auto &row : searches)
        add_command(ktl, row.signal, [ktl, pages, &row] {
            if (row.search(pages))
                return 0;
            show_notice(ktl, row.not_found.str());
            return row.result_then;
        });
    // The outcome goes into the int that the sender passes as user_data, if it passes one. Unlike
    // the searches above, a miss shows no notice.
    add_command(ktl, "signal-img-mng-goto-next-image", [pages](const script_signal_call_t &call) {
        const int found = tvk_img_mng_move_to_next_image(pages);
        if (call.user_data)
            *static_cast<int *>(call.user_data) = found;
    });
    add_command(ktl, "signal-img-mng-goto-image", [ktl](cstr msg) { return go_to_page(ktl, msg); });
    add_command(ktl, "signal-img-mng-delete-all-messages",
                [pages] { tvk_img_mng_delete_all_messages(pages); });
    add_command(ktl, "signal-img-mng-delete-message", [] {}); // stored programs may send it
    add_command(ktl, "signal-img-mng-save", [ktl] { img_mng_save_cb(ktl); });
    add_command(ktl, "signal-img-mng-print", [ktl] { current_file(ktl); });
    add_command(ktl, "signal-img-mng-append-placeholder", [ktl, pages] {
        // In replace mode an append would overwrite the current page, so append mode is borrowed
        // for this one placeholder and replace mode is restored afterwards.
        const bool would_cost_a_page = tvk_img_mng_get_mode(pages) == IMG_MODE_REPLACE;
        return add_placeholder(ktl, "img_mng_append_place_holder", would_cost_a_page ? IMG_MODE_APPEND : 0);
    });
    add_command(ktl, "signal-img-mng-insert-placeholder",
                [ktl] { return add_placeholder(ktl, "img_mng_insert_place_holder", IMG_MODE_INSERT); });
    add_command(ktl, "signal-img-mng-replace-with-placeholder", [ktl] {
        return add_placeholder(ktl, "img_mng_replace_with_place_holder", IMG_MODE_REPLACE);
    });
}

} // namespace ktl::main_window

// Asks for a position and gives the number as typed, without a range check; the caller has to
// refuse what is below 1. Cancel and text that is no number give -1.
int tvk_move_hotkey_get_pos(TvkKtl *ktl) {
    // Holds the dialog until the function returns, since the handlers and the run below use the
    // bare pointer.
    const ktl::ref alive(TVK_DIALOG(tvk_dialog_new()));
    TvkDialog *dialog = alive.get();
    gtk_widget_set_name(GTK_WIDGET(dialog),
                        ktl_cfg_build_name_with_toplevel(GTK_WIDGET(ktl), {"GetImagePos"}).c_str());
    tvk_dialog_set_title(dialog, lingo_get_string("ktl-signals", "Go to image"));
    tvk_dialog_set_policy(dialog, TVK_DIALOG_CENTER);
    GtkWidget *entry = gtk_entry_new();
    gtk_widget_set_name(entry, "image-position");
    ktl::pack(tvk_dialog_get_user_area(dialog),
              {ktl::label(lingo_get_string("hotkey", "Please enter image position")), entry});
    // Stays -1 unless accept runs. The handlers write to this local, which works because the
    // dialog is run to its end before the function returns.
    int pos = -1;
    // Shared by the Enter key in the entry and the Ok button. Unreadable text closes the dialog
    // too, with -1 as after a cancel.
    auto accept = [&pos, dialog, entry] {
        pos = ktl::read_c_int(gtk_entry_get_text(GTK_ENTRY(entry)), 10).value_or(-1);
        tvk_dialog_quit(dialog, TVK_DIALOG_OK);
    };
    ktl::connect(entry, "activate", dialog, accept);
    tvk_dialog_add_default_button(dialog, lingo_get_string("common", "_Ok"), nullptr, accept);
    tvk_dialog_add_button(dialog, nullptr, lingo_get_string("common", "_Cancel"), nullptr,
                          [dialog] { tvk_dialog_cancel(dialog); });
    tvk_dialog_run_with_toplevel(dialog, GTK_WIDGET(ktl), true);
    return pos;
}
