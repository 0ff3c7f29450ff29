/*
 * Shows the settings dialog and carries its result into the source. Marks, export path and time
 * are written to the source or the settings at once, whereas names are typed into a copy, names_,
 * because the texts refer to their language by name. When the dialog closes, run() first takes
 * back names that clash, then renames the texts by comparing old names with new ones, and only
 * then stores the new names. A row has the same index in source_.languages, names_ and checks_, so
 * the three have to grow together.
 */
#include "lingo/editor/define.h"

#include "base/core/format.h"
#include "base/core/log.h"
#include "gui/toolkit/file_sel.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/message_box.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/tvk_popup.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <gdk/gdkkeysyms.h>

namespace {

class define_dialog {
public:
    define_dialog(lingo_source_t &source, lingo_ini_t &ini, const std::function<void()> &changed)
        : source_(source), ini_(ini), changed_(changed), names_(source.languages) {
        GtkWidget *window = window_.get();
        const auto &popup = TVK_POPUP(window)->m;
        gtk_table_set_row_spacings(table_, 6);
        gtk_table_set_col_spacings(table_, 6);
        attach(0, {ktl::label(lingo_get_string("define", "language"), "heading"),
                   ktl::label(lingo_get_string("define", "filename"), "heading"),
                   ktl::label(lingo_get_string("define", "edit?"), "heading")});
        // add_row() takes its index from checks_.size(), so this makes one row for each language.
        while (checks_.size() < source.languages.size())
            add_row();
        ktl::pack(popup.user_area,
                  {ktl::grow(ktl::column({GTK_WIDGET(table_), gtk_hseparator_new(), export_row(),
                                          is_admin_ ? whatsnew_row() : nullptr},
                                         12))});
        if (is_admin_)
            ktl::pack(popup.button_area,
                      {button(lingo_get_string("define", "Add"), [this] { add_language(); })});
        ktl::pack(popup.button_area,
                  {button(lingo_get_string("define", "Close"), [this] { loop_.quit(0); })});
        gtk_window_set_title(GTK_WINDOW(window), lingo_get_string("toolbar", "Settings"));
        gtk_window_set_resizable(GTK_WINDOW(window), FALSE);
        gtk_window_set_position(GTK_WINDOW(window), GTK_WIN_POS_CENTER);
        // Escape ends the loop as the Close button does. False passes other keys on, so that the
        // entries still receive what is typed.
        ktl::connect(window, "key-press-event", window, [this](GdkEventKey *press) {
            if (press->keyval != GDK_KEY_Escape)
                return false;
            loop_.quit(0);
            return true;
        });
        // Comes when the window is moved or resized, so ini_ holds the last position by the time
        // the dialog closes.
        ktl::connect(window, "configure-event", window, [this](GdkEvent *) {
            int x = 0, y = 0;
            gtk_window_get_position(GTK_WINDOW(window_.get()), &x, &y);
            ini_.define_x = x;
            ini_.define_y = y;
            return false;
        });
    }

    void run(GtkWidget *parent) {
        gtk_widget_show_all(gtk_bin_get_child(GTK_BIN(window_.get())));
        loop_.run(window_.get(), parent, 0);
        // The entries are not needed any more, since their handlers have kept names_ up to date.
        // Messages about names that clash then appear over the parent alone.
        gtk_widget_destroy(window_.get());
        // The order is fixed: a clash must be gone before the texts are renamed, or the texts of
        // two languages would fall together, and rename_texts() needs the old names, which the
        // loop below overwrites.
        keep_names_apart(parent);
        rename_texts();
        for (std::size_t i = 0; i < names_.size(); i++) {
            lingo_t &language = source_.languages[i];
            language.language = names_[i].language;
            language.file = names_[i].file;
            // A language "deutsch" with no file gets "deutsch.lingo".
            if (language.language.empty())
                language.file.clear(); // without a name it is none
            else if (language.file.empty())
                language.file = language.language + ".lingo";
        }
        lingo_settle_languages(source_);
    }

private:
    // Two languages of one name would share their texts.
    void keep_names_apart(GtkWidget *parent) {
        for (std::size_t i = 0; i < names_.size(); i++) {
            const std::string &old = source_.languages[i].language, name = names_[i].language;
            // An unchanged name is skipped, so the language that already has it keeps it. With A
            // and B, typing A for B puts B back. If both are changed to C, the first goes back to
            // A, after which C occurs once and the second keeps it. Swapping A and B passes, as
            // each name still occurs once.
            if (name.empty() || name == old || std::ranges::count(names_, name, &lingo_t::language) < 2)
                continue;
            // For a language that was just added the old name is empty, and run() then treats the
            // row as none.
            names_[i].language = old;
            tvk_status_msg(parent, nullptr,
                           lingo_get_string("define", "There is a language of this name:") + (' ' + name));
        }
    }

    void rename_texts() {
        // Finds the old name in source_.languages and takes the new one from the same index of
        // names_. Each text is looked up once, so a swap of A and B does not turn a text back. A
        // name that is not in the list stays, and so does one whose entry was emptied.
        auto rename = [this](std::string &name) {
            const auto old = std::ranges::find(source_.languages, name, &lingo_t::language);
            if (old == source_.languages.end())
                return;
            if (const auto &now = names_[std::size_t(old - source_.languages.begin())].language; !now.empty())
                name = now;
        };
        // The default language is kept by name as well and has to follow the change.
        rename(source_.default_language);
        for (edit_t &group : source_.groups)
            for (item_t &item : group.items)
                for (std::vector<lingo_entry_t> *entries : {&item.languages, &item.comments})
                    for (lingo_entry_t &entry : *entries)
                        rename(entry.language);
    }

    GtkWidget *button(const char *label, std::function<void()> clicked) {
        GtkWidget *widget = gtk_button_new_with_label(label);
        ktl::set_min_width(widget, 100);
        ktl::connect(widget, "clicked", window_.get(), std::move(clicked));
        return widget;
    }

    // Row 0 holds the headings, so the language with index 0 is in row 1. The first two columns
    // share spare width; that of the check buttons does not grow.
    void attach(guint row, std::initializer_list<GtkWidget *> cells) {
        for (guint column = 0; GtkWidget * cell : cells) {
            gtk_table_attach(table_, cell, column, column + 1, row, row + 1,
                             column < 2 ? GtkAttachOptions(GTK_FILL | GTK_EXPAND) : GTK_FILL, GTK_FILL, 0, 0);
            // A row that is added while the dialog is open comes after the gtk_widget_show_all()
            // in run(), so its cells are shown here.
            gtk_widget_show(cell);
            column++;
        }
    }

    // The pointer to a member chooses which field of names_[row] the entry edits. The source
    // itself is not touched before the dialog closes.
    GtkWidget *name_entry(std::size_t row, std::string lingo_t::*name) {
        GtkWidget *entry = gtk_entry_new();
        gtk_widget_set_name(
            entry, ktl::format(name == &lingo_t::file ? "file-%zu" : "language-%zu", row + 1).c_str());
        gtk_widget_set_size_request(entry, 240, -1);
        gtk_editable_set_editable(GTK_EDITABLE(entry), is_admin_);
        // Filled before the handler is connected; otherwise the text made valid for display would
        // be written back to names_ although nobody typed it.
        gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(names_[row].*name).c_str());
        // Keeps the index and not a reference to the element, because add_language() may move the
        // elements of names_.
        ktl::connect(entry, "changed", window_.get(),
                     [=, this] { names_[row].*name = gtk_entry_get_text(GTK_ENTRY(entry)); });
        return entry;
    }

    void add_row() {
        const std::size_t row = checks_.size();
        GtkWidget *check = checks_.emplace_back(gtk_check_button_new());
        gtk_widget_set_name(check, ("edit-" + std::to_string(row + 1)).c_str());
        // Set before "toggled" is connected, so that building the row does not report a change.
        gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(check), source_.languages[row].flag);
        ktl::connect(check, "toggled", window_.get(), [this, row] { toggled(row); });
        attach(guint(row + 1), {name_entry(row, &lingo_t::language), name_entry(row, &lingo_t::file), check});
    }

    void add_language() {
        LogPrint(1, "define_button_add\n");
        // Both lists must have the new element before add_row() reads it at the new index.
        source_.languages.emplace_back();
        names_.emplace_back();
        add_row();
    }

    // The first two that are marked stay so.
    void toggled(std::size_t row) {
        const bool on = gtk_toggle_button_get_active(GTK_TOGGLE_BUTTON(checks_[row]));
        LogPrint(1, "define toggle button ->%s<-\n", on ? "on" : "off");
        source_.languages[row].flag = on;
        // Counts in the order of the rows, not of the clicks. With rows 1 and 3 marked, marking 2
        // clears 3; with 1 and 2 marked, marking 4 clears 4 again. Clearing a button emits
        // "toggled", so this method runs again for that row, which clears its flag and calls
        // changed_ once more.
        for (std::size_t i = 0, marked = 0; i < checks_.size(); i++)
            if (source_.languages[i].flag && ++marked > 2)
                gtk_toggle_button_set_active(GTK_TOGGLE_BUTTON(checks_[i]), FALSE);
        changed_();
    }

    GtkWidget *export_row() {
        GtkWidget *entry = gtk_entry_new();
        gtk_editable_set_editable(GTK_EDITABLE(entry), FALSE);
        gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(ini_.dst_dir.value_or("")).c_str());
        auto browse = [this, entry] {
            LogPrint(1, "browse_dst_dir\n");
            const std::optional<std::string> folder =
                dir_sel(entry, lingo_get_string("define", "Browse destination directory"), ini_.dst_dir);
            // Nothing was chosen, so the path stays as it was.
            if (!folder)
                return;
            std::printf("dst dir >%s<\n", folder->c_str());
            gtk_entry_set_text(GTK_ENTRY(entry), ktl::valid_utf8(*folder).c_str());
            // Keeps the folder as it was chosen; only the entry shows the form made valid for
            // display.
            ini_.dst_dir = folder;
            changed_();
        };
        return ktl::row({ktl::label(lingo_get_string("define", "Export path")), ktl::grow(entry),
                         button(lingo_get_string("define", "Browse"), browse)});
    }

    GtkWidget *whatsnew_row() {
        // The range is that of the field, so the value fits when the handler converts it from
        // double.
        GtkWidget *spin = gtk_spin_button_new_with_range(0, UINT32_MAX, 1);
        gtk_spin_button_set_value(GTK_SPIN_BUTTON(spin), source_.whatsnew);
        ktl::connect(spin, "value-changed", window_.get(), [this, spin] {
            source_.whatsnew = std::uint32_t(gtk_spin_button_get_value(GTK_SPIN_BUTTON(spin)));
        });
        return ktl::row({ktl::label(lingo_get_string("define", "Whatsnew time")), spin});
    }

    lingo_source_t &source_;
    lingo_ini_t &ini_;
    // A reference, so the caller's function has to outlive the dialog. In define_open() it does,
    // as the dialog ends within the call.
    const std::function<void()> &changed_;
    const bool is_admin_ = lingo_global.admin_level > 0;
    std::vector<lingo_t> names_; // as they are typed
    std::vector<GtkWidget *> checks_;
    ktl::ref<GtkWidget> window_{tvk_popup_new()};
    // Made with one row; gtk_table_attach() enlarges the table as languages are added.
    GtkTable *table_ = GTK_TABLE(gtk_table_new(1, 3, FALSE));
    ktl::modal_loop loop_;
};

} // namespace

void define_open(GtkWidget *parent, lingo_source_t &source, lingo_ini_t &ini,
                 const std::function<void()> &changed) {
    define_dialog(source, ini, changed).run(parent);
}
