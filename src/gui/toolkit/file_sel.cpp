/*
 * Wraps GTK's file chooser for picking a folder, a file to read, a file to write or several files.
 * The public functions build a chooser with new_chooser, add a filter or a proposed name, and pass
 * it to choose, which runs it, collects the names and disposes of it, so a chooser serves for one
 * run. Questions about replacing a file go through ktl::may_write_file, either while the chooser
 * is open or, in file_sel_write_ext, after it has closed.
 */
#include "gui/toolkit/file_sel.h"

#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/files/path.h"
#include "base/text/lingo.h"
#include "base/text/tvk_text.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"

namespace {

GtkFileChooser *new_chooser(GtkFileChooserAction action, cstr title, cstr folder) {
    const char *accept = action == GTK_FILE_CHOOSER_ACTION_SAVE ? GTK_STOCK_SAVE : GTK_STOCK_OPEN;
    GtkWidget *dialog =
        gtk_file_chooser_dialog_new(title.c_str(), nullptr, action, GTK_STOCK_CANCEL, GTK_RESPONSE_CANCEL,
                                    accept, GTK_RESPONSE_ACCEPT, nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(dialog), GTK_RESPONSE_ACCEPT);
    // Left to itself it begins in "Recently Used", where nothing can be saved and a typed path loses its
    // head.
    const std::string start = tvk_path_to_unix(folder);
    // A folder that is empty, missing or no directory fails the test, and the chooser starts in
    // the home directory.
    gtk_file_chooser_set_current_folder(GTK_FILE_CHOOSER(dialog),
                                        g_file_test(start.c_str(), G_FILE_TEST_IS_DIR) ? start.c_str()
                                                                                       : g_get_home_dir());
    return GTK_FILE_CHOOSER(dialog);
}

void list_only(GtkFileChooser *chooser, cstr patterns) {
    if (patterns.empty())
        return;
    GtkFileFilter *filter = gtk_file_filter_new();
    std::string_view rest = patterns.view();
    // Each turn takes one piece off the front of rest. Empty pieces add no pattern, so
    // "*.tif::*.jpg" gives two, and a file is listed when it matches either.
    while (std::optional<std::string> pattern = tvk_get_sub_str(rest, ':'))
        if (!pattern->empty())
            gtk_file_filter_add_pattern(filter, pattern->c_str());
    gtk_file_chooser_set_filter(chooser, filter);
}

// GTK's chooser asks for the icons of its files in the background, and crashes when an answer arrives after
// its end. A hidden one asks for no more.
void destroy_when_quiet(const ktl::ref<GtkWidget> &dialog) {
    gtk_widget_hide(dialog.get());
    auto destroy = [](gpointer widget) -> gboolean {
        gtk_widget_destroy(GTK_WIDGET(widget));
        return G_SOURCE_REMOVE;
    };
    // The timer holds its own reference, so the widget's memory outlasts the caller's and is still
    // valid if something else destroys the dialog within the second. The reference is dropped when
    // the source is removed, after its single run.
    g_timeout_add_full(G_PRIORITY_LOW, 1000, destroy, g_object_ref(dialog.get()), g_object_unref);
}

std::vector<std::string> names_in(GtkFileChooser *chooser) {
    std::vector<std::string> chosen;
    GSList *names = gtk_file_chooser_get_filenames(chooser);
    // The strings are copied, because both the list and the names in it belong to the caller and
    // are freed below.
    for (GSList *name = names; name; name = name->next)
        chosen.emplace_back(static_cast<const char *>(name->data));
    g_slist_free_full(names, g_free);
    return chosen;
}

// Runs the chooser and disposes of it. The question before replacing is not left to GTK, which skips it when
// it has completed the typed name itself.
std::vector<std::string> choose(GtkFileChooser *chooser, GtkWidget *parent, bool asks = false) {
    // Keeps the object valid after the run even if the dialog was destroyed together with its
    // parent.
    ktl::ref dialog(GTK_WIDGET(chooser));
    // Shared with the handler, which lives as long as the chooser and so outlasts this function by
    // about a second.
    auto chosen = std::make_shared<std::vector<std::string>>();
    // Connected before the run starts, so it comes ahead of handlers connected later, and stopping
    // the emission keeps the response from them. The names are taken here, while the chooser is
    // still sure to exist.
    ktl::connect(chooser, "response", chooser, [chooser, chosen, asks](int response) {
        if (response != GTK_RESPONSE_ACCEPT)
            return;
        *chosen = names_in(chooser);
        if (asks && !chosen->empty() && !ktl::may_write_file(GTK_WIDGET(chooser), chosen->front()))
            g_signal_stop_emission_by_name(chooser, "response"); // it stays open for another name
    });
    // The response decides, not whether names were collected: after an accepted name that the
    // operator then declined to replace, followed by Cancel, chosen still holds that name.
    const bool accepted = ktl::run_gtk_dialog(dialog.get(), parent) == GTK_RESPONSE_ACCEPT;
    destroy_when_quiet(dialog);
    return accepted ? *chosen : std::vector<std::string>();
}

std::optional<std::string> choose_one(GtkFileChooser *chooser, GtkWidget *parent, bool asks = false) {
    std::vector<std::string> chosen = choose(chooser, parent, asks);
    return chosen.empty() ? std::nullopt : std::optional(chosen.front());
}

} // namespace

std::optional<std::string> dir_sel(GtkWidget *widget, cstr title, cstr folder) {
    return choose_one(new_chooser(GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER, title, folder), widget);
}

std::optional<std::string> file_sel_read(GtkWidget *widget, cstr title, cstr folder, cstr name,
                                         cstr patterns) {
    GtkFileChooser *chooser = new_chooser(GTK_FILE_CHOOSER_ACTION_OPEN, title, folder);
    list_only(chooser, patterns);
    // A chooser for opening can propose only a file that exists, by selecting it.
    std::string file = tvk_path_to_unix(name);
    // A bare name is taken from the start folder: "a.tif" with /data becomes /data/a.tif. With no
    // folder either, the path stays relative and the test below skips it; with no name, it leads
    // to a folder, which is no regular file.
    if (!g_path_is_absolute(file.c_str()))
        file = gen_path({tvk_path_to_unix(folder), file});
    if (g_path_is_absolute(file.c_str()) && g_file_test(file.c_str(), G_FILE_TEST_IS_REGULAR))
        gtk_file_chooser_set_filename(chooser, file.c_str());
    return choose_one(chooser, widget);
}

std::optional<std::string> file_sel_write(GtkWidget *widget, cstr title, cstr folder, cstr name,
                                          file_sel_replace replace) {
    GtkFileChooser *chooser = new_chooser(GTK_FILE_CHOOSER_ACTION_SAVE, title, folder);
    // GTK takes the proposed name as UTF-8 text, whereas a file name may hold other bytes.
    if (!name.empty())
        gtk_file_chooser_set_current_name(chooser, ktl::valid_utf8(tvk_path_to_unix(name)).c_str());
    return choose_one(chooser, widget, replace == file_sel_replace::ask);
}

std::optional<std::string> file_sel_write_ext(GtkWidget *widget, cstr title, cstr folder, cstr name,
                                              cstr ext) {
    // The widget may be destroyed while the chooser runs; the later question then gets a null
    // parent rather than a dangling one.
    ktl::weak parent(widget);
    // The chooser must not ask, since the extension may still change which file is meant: for "a"
    // and ".tif" the question has to be about "a.tif".
    std::optional<std::string> chosen =
        file_sel_write(widget, title, folder, name, file_sel_replace::caller_asks);
    if (!chosen || !tvk_split_file(chosen))
        return std::nullopt;
    std::string file = tvk_add_file_ext(chosen, ext);
    // A refusal ends in none; unlike in choose, the chooser is already closed and does not offer
    // another try.
    return ktl::may_write_file(parent.get(), file) ? std::optional(file) : std::nullopt;
}

std::vector<std::string> file_sel_multiple_unix(GtkWidget *widget, cstr title, cstr folder, cstr patterns) {
    LogPrint(1, "file_sel_multiple_unix:\n");
    GtkFileChooser *chooser = new_chooser(GTK_FILE_CHOOSER_ACTION_OPEN, title, folder);
    gtk_file_chooser_set_select_multiple(chooser, TRUE);
    list_only(chooser, patterns);
    std::vector<std::string> chosen = choose(chooser, widget);
    // Logs 1 when nothing was chosen and 0 otherwise.
    LogPrint(1, "file_sel_multiple_unix: ret %d\n", chosen.empty());
    return chosen;
}

bool ktl::may_write_file(GtkWidget *parent, cstr path) {
    constexpr int overwrite = 8, cancel = 6;
    // A new file needs no question. For an existing one, an answer other than overwrite counts as
    // a refusal.
    if (!g_file_test(path.c_str(), G_FILE_TEST_EXISTS))
        return true;
    // It need not be the name that was typed.
    const std::string question = lingo_get_string("hotkey", "File exist: Overwrite ?") + ('\n' + path.str());
    return tvk_status_ask(parent, tvk_status_get_icon(TVK_STATUS_QUESTION), question,
                          {{lingo_get_string("hotkey", "Overwrite"), overwrite},
                           {lingo_get_string("hotkey", "Cancel"), cancel}},
                          cancel)
           == overwrite;
}

bool ktl::may_use_folder(GtkWidget *parent, cstr folder) {
    const bool fits = tvk_path_fits_command(folder);
    if (!fits)
        tvk_error_box(
            parent,
            lingo_get_string(
                "common", "ERROR: The name of a folder may hold no quotation mark, backslash or line break"));
    return fits;
}
