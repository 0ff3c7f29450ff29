/*
 * Checks a shown window for layout and keyboard faults in English and German, and takes pictures
 * of it when KTL_SCREENSHOTS is set. check_window calls window_faults for each language, which
 * swaps the labels' texts for translations, measures and inspects the visible widgets, and puts
 * the texts back on return. The pictures come last, because they run the main loop, in which the
 * window may be destroyed or another may appear. Hence the weak pointers there and the guard
 * against taking pictures within pictures.
 */
#include "test-gui/window_check.h"

#include "base/text/lingo.h"
#include "gui/toolkit/widget.h"
#include "test-gui/gui_test.h"

#include <algorithm>
#include <filesystem>
#include <gdk/gdkkeysyms.h>
#include <set>

namespace ktl::test {

namespace {

// The width is that of the test screen, and the height leaves 68 of its 768 rows free. A window of
// exactly this size passes.
constexpr int max_width = 1366, max_height = 700;

// Outside a test running_test() is null as well, so with this initial value windows shown there
// are not checked.
const testing::TestInfo *unchecked_test = nullptr;

const testing::TestInfo *running_test() {
    return testing::UnitTest::GetInstance()->current_test_info();
}

// For each built-in text what the groups that have it make of it.
using translations = std::map<std::string, std::set<std::string>>;

// Read from the catalogue once for each language and then kept. The returned reference stays valid
// when another language is added, as a std::map does not move its elements.
const translations &translations_into(const std::string &language) {
    static std::map<std::string, translations> loaded;
    translations &all = loaded[language];
    if (all.empty())
        for (auto catalogue = lingo_new(KTL_ROOT_DIR "/share/languages/" + language);
             const lingo_catalogue_entry_t &entry : catalogue->lingo)
            if (entry.text)
                all[entry.key.substr(entry.key.find(':') + 1)].insert(*entry.text);
    EXPECT_FALSE(all.empty()) << "no catalogue: " << language;
    return all;
}

// "_Save" gives "s" and "Save" gives 0. The text is escaped first, because an "&" or "<" in it
// would be taken for markup.
gunichar mnemonic_of(const std::string &text) {
    gunichar key = 0;
    g_autofree char *markup = g_markup_escape_text(text.c_str(), -1);
    pango_parse_markup(markup, -1, '_', nullptr, nullptr, &key, nullptr);
    return g_unichar_tolower(key);
}

// Shows the labels of a window in a language while it lives. A label does not know its group, so it gets the
// longest of its translations.
class translated_labels {
public:
    translated_labels(GtkWidget *window, const std::string &language) {
        const translations &known = translations_into(language);
        for (GtkWidget *widget : visible_widgets(window)) {
            if (!GTK_IS_LABEL(widget) || gtk_label_get_use_markup(GTK_LABEL(widget)))
                continue;
            GtkLabel *label = GTK_LABEL(widget);
            // This is the text with its underscore, as the catalogue's keys have it, and not the
            // displayed one.
            auto found = known.find(gtk_label_get_label(label));
            if (found == known.end())
                continue;
            const std::string &text = *std::ranges::max_element(found->second, {}, &std::string::size);
            // If the translations disagree about the mnemonic, the label's real one is unknown.
            // With "D_atei" and "_Datei", one of two matches the chosen text's "a", so the label
            // is left out of the mnemonic checks.
            if (std::ranges::count(found->second, mnemonic_of(text), mnemonic_of)
                != std::ssize(found->second))
                unsure_.insert(widget);
            if (text != found->first) {
                changed_.push_back({label, found->first, text});
                gtk_label_set_label(label, text.c_str());
            }
        }
    }
    // Puts a text back only if the label is alive and still shows the translation, so a text that
    // the program has set since is kept.
    ~translated_labels() {
        for (const auto &[label, before, after] : changed_)
            if (label && after == gtk_label_get_label(label.get()))
                gtk_label_set_label(label.get(), before.c_str());
    }

    bool knows_mnemonic(GtkWidget *label) const { return !unsure_.contains(label); }

private:
    struct change {
        weak<GtkLabel> label;
        std::string before, after;
    };
    std::vector<change> changed_;
    std::set<GtkWidget *> unsure_;
};

std::string text_of(GtkWidget *root) {
    for (GtkWidget *widget : visible_widgets(root))
        if (GTK_IS_LABEL(widget) && *gtk_label_get_text(GTK_LABEL(widget)))
            return gtk_label_get_text(GTK_LABEL(widget));
    return {};
}

bool is_cut_off(GtkWidget *widget) {
    if (!GTK_IS_BUTTON(widget) && !GTK_IS_LABEL(widget) && !GTK_IS_BOX(widget) && !GTK_IS_TABLE(widget))
        return false;
    int fixed = -1;
    gtk_widget_get_size_request(widget, &fixed, nullptr);
    // Concerns only widgets with a fixed width. One fixed at 80 that needs 120 is cut off when it
    // is given 90, as the larger of 80 and 90 is too small, but not when it is given 130.
    return fixed > 0 && widget->requisition.width > std::max(fixed, widget->allocation.width)
           && !text_of(widget).empty();
}

// A check box is explained by the label beside it, and the buttons of lists, combos and toolbars are GTK's
// own.
bool lacks_tooltip(GtkWidget *widget) {
    if (!GTK_IS_BUTTON(widget) || (GTK_IS_CHECK_BUTTON(widget) && !gtk_bin_get_child(GTK_BIN(widget)))
        || GTK_IS_TOOLBAR(gtk_widget_get_parent(widget)) || !text_of(widget).empty())
        return false;
    // A tooltip on a parent will do, because GTK asks the parents in turn when the widget has
    // none.
    for (GtkWidget *each = widget; each; each = gtk_widget_get_parent(each))
        if (gtk_widget_get_has_tooltip(each) || GTK_IS_COMBO_BOX(each) || GTK_IS_TREE_VIEW(each))
            return false;
    return true;
}

// A text view that cannot have the focus claims it all the same, and so it stays on the widget before.
bool traps_tab(GtkWidget *widget) {
    if (!GTK_IS_TEXT_VIEW(widget))
        return false;
    GtkTextView *view = GTK_TEXT_VIEW(widget);
    // An editable view may take Tab as text. In a read-only one that accepts it, the key would
    // neither type nor move the focus.
    return !gtk_widget_get_can_focus(widget)
           || (!gtk_text_view_get_editable(view) && gtk_text_view_get_accepts_tab(view));
}

// Not when they are in different menus, or on different pages of a notebook.
bool seen_together(GtkWidget *one, GtkWidget *other) {
    // An open or closed menu has a toplevel of its own, which sets its items apart from the window
    // and from other menus.
    if (gtk_widget_get_toplevel(one) != gtk_widget_get_toplevel(other))
        return false;
    // Climbs from the one widget and, at each notebook whose page it is on, looks for the other on
    // the remaining pages. A tab's label is no page and gives -1, so it counts as seen with all of
    // them.
    for (GtkWidget *page = one; GtkWidget *book = gtk_widget_get_parent(page); page = book)
        if (GTK_IS_NOTEBOOK(book) && gtk_notebook_page_num(GTK_NOTEBOOK(book), page) >= 0)
            for (int n = 0; GtkWidget *beside = gtk_notebook_get_nth_page(GTK_NOTEBOOK(book), n); n++)
                if (beside != page && gtk_widget_is_ancestor(other, beside))
                    return false;
    return true;
}

// GTK then opens the menu and never runs the command.
bool hides_accelerator(guint key, GtkWidget *window) {
    // Mod1, usually Alt, is the modifier that a mnemonic is pressed with by default.
    for (GSList *group = gtk_accel_groups_from_object(G_OBJECT(window)); group; group = group->next)
        if (gtk_accel_group_query(GTK_ACCEL_GROUP(group->data), key, GDK_MOD1_MASK, nullptr))
            return true;
    return false;
}

void keep_pictures(GtkWidget *window, const std::string &language, const std::string &folder) {
    const weak<> alive(window);
    std::string name = gtk_widget_get_name(window);
    if (const testing::TestInfo *test = running_test())
        name += std::string("-") + test->test_suite_name() + "." + test->name();
    // Names of parameterised tests contain slashes, which would make folders of the file name.
    std::ranges::replace(name, '/', '-');
    std::filesystem::create_directories(folder + "/" + language);
    // The labels are translated for one picture at a time. settle() runs the main loop, so the
    // window is tested again before it is drawn.
    auto keep = [&](const std::string &page) {
        const translated_labels labels(window, language);
        settle();
        if (alive && gtk_widget_get_mapped(window))
            screenshot(window, folder + "/" + language + "/" + name + page + ".png");
    };
    // Collected before pages are turned. The pointers are weak because a notebook may be destroyed
    // while a picture is taken.
    std::vector<weak<GtkNotebook>> books;
    for (GtkWidget *widget : visible_widgets(window))
        if (GTK_IS_NOTEBOOK(widget) && gtk_widget_get_mapped(widget))
            books.emplace_back(GTK_NOTEBOOK(widget));
    keep("");
    for (const weak<GtkNotebook> &book : books) {
        const int current = book ? gtk_notebook_get_current_page(book.get()) : 0;
        for (int page = 0; book && page < gtk_notebook_get_n_pages(book.get()); page++) {
            gtk_notebook_set_current_page(book.get(), page);
            keep("-" + std::to_string(page));
        }
        if (book)
            gtk_notebook_set_current_page(book.get(), current);
    }
}

// Goes by each widget's own flag and not by what is on the screen, so the contents of notebook
// pages that are turned away are included. A parent comes before its children.
void collect_visible(GtkWidget *widget, gpointer all) {
    if (!gtk_widget_get_visible(widget))
        return;
    static_cast<std::vector<GtkWidget *> *>(all)->push_back(widget);
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(GTK_CONTAINER(widget), collect_visible, all);
    // A submenu is not a child of its item. Its own flag is not asked, so the items of a closed
    // menu are found too.
    if (GTK_IS_MENU_ITEM(widget))
        if (GtkWidget *menu = gtk_menu_item_get_submenu(GTK_MENU_ITEM(widget)))
            gtk_container_forall(GTK_CONTAINER(menu), collect_visible, all);
}

} // namespace

std::vector<GtkWidget *> visible_widgets(GtkWidget *root) {
    std::vector<GtkWidget *> all;
    collect_visible(root, &all);
    return all;
}

std::vector<std::string> window_faults(GtkWidget *window, const std::string &language) {
    GtkWidget *content = gtk_bin_get_child(GTK_BIN(window));
    if (!content)
        return {};
    // Has to live until the return: the sizes, texts and mnemonics below are then those of the
    // language.
    const translated_labels labels(content, language);
    std::vector<std::string> faults;
    GtkRequisition needed;
    gtk_widget_size_request(window, &needed);
    if (needed.width > max_width || needed.height > max_height)
        faults.push_back("needs " + std::to_string(needed.width) + " x " + std::to_string(needed.height));
    // The labels seen so far by their key. A label is compared with the earlier ones before it is
    // added, so a pair is reported once.
    std::multimap<guint, GtkWidget *> mnemonics;
    for (GtkWidget *widget : visible_widgets(content)) {
        if (is_cut_off(widget))
            faults.push_back("cut off: " + text_of(widget));
        if (lacks_tooltip(widget))
            faults.push_back(std::string("no tooltip: ") + gtk_widget_get_name(widget));
        if (traps_tab(widget))
            faults.push_back(std::string("Tab stays in ") + gtk_widget_get_name(widget));
        if (!GTK_IS_LABEL(widget) || !labels.knows_mnemonic(widget))
            continue;
        const guint key = gtk_label_get_mnemonic_keyval(GTK_LABEL(widget));
        // GTK's value for a label without a mnemonic.
        if (key == GDK_KEY_VoidSymbol)
            continue;
        // Labels in menus have another toplevel and are passed over.
        if (gtk_widget_get_toplevel(widget) == window && hides_accelerator(key, window))
            faults.push_back("its mnemonic is a command's key: " + text_of(widget));
        // Two labels with the same text may share a key.
        for (auto [other, end] = mnemonics.equal_range(key); other != end; ++other)
            if (text_of(widget) != text_of(other->second) && seen_together(widget, other->second))
                faults.push_back("one mnemonic: " + text_of(other->second) + ", " + text_of(widget));
        mnemonics.emplace(key, widget);
    }
    return faults;
}

// Holds for the running test only, as the next one has another TestInfo.
void skip_window_checks() {
    unchecked_test = running_test();
}

void check_window(GtkWidget *window) {
    if (running_test() == unchecked_test)
        return;
    if (GTK_IS_FILE_CHOOSER(window) || GTK_IS_FONT_SELECTION_DIALOG(window))
        return; // GTK's own
    const weak<> alive(window);
    for (const char *language : {"english", "german"})
        for (const std::string &fault : window_faults(window, language))
            ADD_FAILURE() << gtk_widget_get_name(window) << " in " << language << ": " << fault;
    static bool taking_pictures = false; // that runs the main loop, in which the next window may come
    const char *folder = std::getenv("KTL_SCREENSHOTS");
    // The guard is taken only when a folder is set. A window that appears during the pictures is
    // still checked for faults but gets no pictures itself.
    if (!folder || std::exchange(taking_pictures, true))
        return;
    for (const char *language : {"english", "german"})
        if (alive)
            keep_pictures(window, language, folder);
    taking_pictures = false;
}

} // namespace ktl::test
