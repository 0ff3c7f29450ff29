/*
 * Shows one item's comment and translation in up to two languages, and writes back what was typed.
 * tvk_text_set fills the buffers under the filling flag, so a later "changed" signal means an edit
 * by the translator; it marks the pane and calls edited. tvk_text_update copies marked panes into
 * the item. Both tvk_text_set and tvk_text_clear call it before they let go of the item, so edits
 * reach the item they were made for.
 */
#include "lingo/editor/tvk_text.h"

#include "base/core/format.h"
#include "base/core/report.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"
#include "lingo/texts.h"

#include <algorithm>

namespace {

// One text field, bound to either the comments or the translations of an item through the member
// pointer. language and edited together say where the buffer has to be written, and whether it
// must be.
struct pane_t {
    std::vector<lingo_entry_t> item_t::*entries;
    lingo_text title;
    GtkWidget *caption = nullptr;
    GtkTextBuffer *buffer = nullptr;
    std::string language; // not the entry itself, which an import moves
    bool edited = false;
};

struct language_frame_t {
    GtkWidget *box = nullptr;
    pane_t panes[2] = {{&item_t::comments, lingo_text("text", "Comment")},
                       {&item_t::languages, lingo_text("text", "Translation")}};
};

} // namespace

struct Tvktext {
    GtkFrame parent;
    struct {
        GtkWidget *description, *title, *name, *used_view;
        language_frame_t frames[2];
        // Belongs to the source, and is null while nothing is selected.
        item_t *item;
        bool filling;
        std::function<void()> edited;
    } m;
};
struct TvktextClass {
    GtkFrameClass parent;
};
G_DEFINE_TYPE(Tvktext, tvk_text, GTK_TYPE_FRAME)

namespace {

auto &state(GtkWidget *widget) {
    return G_TYPE_CHECK_INSTANCE_CAST(widget, tvk_text_get_type(), Tvktext)->m;
}

// Adds an empty entry when the item has none in the pane's language, and showing the item is
// enough for that. The reference holds only until the same list grows, so it is used at once and
// not kept.
lingo_entry_t &entry_of(item_t &item, const pane_t &pane) {
    std::vector<lingo_entry_t> &entries = item.*pane.entries;
    auto entry = std::ranges::find(entries, pane.language, &lingo_entry_t::language);
    return entry != entries.end() ? *entry : entries.emplace_back(pane.language);
}

GtkWidget *text_view(const std::string &name) {
    GtkWidget *view = gtk_text_view_new();
    gtk_widget_set_name(view, name.c_str());
    gtk_text_view_set_wrap_mode(GTK_TEXT_VIEW(view), GTK_WRAP_WORD_CHAR);
    gtk_text_view_set_left_margin(GTK_TEXT_VIEW(view), 4);
    return view;
}

GtkWidget *pane_new(Tvktext *self, pane_t &pane, const std::string &name, int height) {
    GtkWidget *view = text_view(name), *scrolled = ktl::scrolled(view);
    gtk_widget_set_size_request(scrolled, -1, height);
    pane.caption = ktl::label("");
    pane.buffer = gtk_text_view_get_buffer(GTK_TEXT_VIEW(view));
    ktl::connect(pane.buffer, "changed", self, [self, &pane] {
        // gtk_text_buffer_set_text emits "changed" as well. Without this test, merely selecting an
        // item would mark it as edited.
        if (self->m.filling)
            return;
        pane.edited = true;
        self->m.edited();
    });
    return ktl::column({pane.caption, ktl::grow(scrolled)}, 2);
}

GtkWidget *fixed_entry() {
    GtkWidget *entry = gtk_entry_new();
    gtk_editable_set_editable(GTK_EDITABLE(entry), FALSE);
    return entry;
}

void show_places(GtkWidget *view, const std::vector<std::string> &places, int position) {
    std::string text;
    // The places are checked even when there is no view, so invalid ones are still reported at
    // admin level 0.
    for (const std::string &place : places)
        text += lingo_check_utf8("tvk_text_set", position, "used", place) + '\n';
    if (view)
        gtk_text_buffer_set_text(gtk_text_view_get_buffer(GTK_TEXT_VIEW(view)), text.c_str(), -1);
}

} // namespace

static void tvk_text_class_init(TvktextClass *klass) {
    ktl::class_state<Tvktext>(klass);
}

static void tvk_text_init(Tvktext *self) {
    ktl::init_state(self);
    auto &m = self->m;
    m.description = ktl::label("", "dim");
    gtk_label_set_ellipsize(GTK_LABEL(m.description), PANGO_ELLIPSIZE_END);
    m.title = fixed_entry();
    gtk_widget_set_name(m.title, "title");
    // Null unless the level is 2, and so tested in tvk_text_set before use. In the same way
    // used_view is made only above level 0, and show_places tests it.
    m.name = lingo_global.admin_level == 2 ? fixed_entry() : nullptr;
    GtkWidget *texts = ktl::column({m.description, m.title, m.name});
    // The numbers go into the widget names: comment1 and translation1 for the first language,
    // comment2 and translation2 for the second.
    for (int number = 1; language_frame_t & frame : m.frames) {
        frame.box = ktl::column(
            {pane_new(self, frame.panes[0], ktl::format("comment%d", number), 40),
             ktl::grow(pane_new(self, frame.panes[1], ktl::format("translation%d", number), 56))});
        ktl::pack(texts, {ktl::grow(frame.box)});
        ktl::set_shown(frame.box, false);
        number++;
    }
    GtkWidget *places = nullptr;
    if (lingo_global.admin_level > 0) {
        m.used_view = text_view("places");
        gtk_widget_set_sensitive(m.used_view, FALSE);
        places = ktl::scrolled(m.used_view);
        gtk_widget_set_size_request(places, 220, -1);
    }
    gtk_frame_set_shadow_type(GTK_FRAME(self), GTK_SHADOW_NONE);
    gtk_container_add(GTK_CONTAINER(self), ktl::row({ktl::grow(texts), places}));
}

GtkWidget *tvk_text_new(std::function<void()> edited) {
    GtkWidget *widget = GTK_WIDGET(g_object_new(tvk_text_get_type(), nullptr));
    state(widget).edited = std::move(edited);
    return widget;
}

void tvk_text_set(GtkWidget *widget, const lingo_source_t &source, item_t &item, cstr group, int position) {
    auto &m = state(widget);
    // Must run while m.item and the panes' languages are still the old ones; later it would write
    // the old text into the new item.
    tvk_text_update(widget);
    m.item = &item;
    m.filling = true;
    const lingo_pair languages = misc_select_edit_lingo(source);
    for (std::size_t i = 0; i < languages.size(); i++) {
        // An unselected language leaves its panes hidden with their old text. That text is not
        // written anywhere, as the update above has cleared their edited marks.
        ktl::set_shown(m.frames[i].box, !languages[i].empty());
        if (languages[i].empty())
            continue;
        for (pane_t &pane : m.frames[i].panes) {
            pane.language = languages[i];
            const std::string caption = ktl::format("%s \"%s\"", pane.title.str(), pane.language.c_str());
            const std::string text = ktl::lingo_entry_text(entry_of(item, pane));
            gtk_label_set_text(GTK_LABEL(pane.caption), ktl::valid_utf8(caption).c_str());
            gtk_text_buffer_set_text(pane.buffer,
                                     lingo_check_utf8("tvk_text_set", position, "text", text).c_str(), -1);
        }
    }
    m.filling = false;
    show_places(m.used_view, item.used_texts, position);
    // Item ok in group main at position 3 gives "(3)  main:ok"; without a group name it is
    // "unknown group:ok".
    const std::string title = group.empty()
                                  ? ktl::format("unknown group:%s", item.id.c_str())
                                  : ktl::format("(%d)  %s:%s", position, group.c_str(), item.id.c_str());
    gtk_label_set_text(GTK_LABEL(m.description), ktl::valid_utf8(item.description.value_or("")).c_str());
    gtk_entry_set_text(GTK_ENTRY(m.title), ktl::valid_utf8(title).c_str());
    if (m.name)
        gtk_entry_set_text(GTK_ENTRY(m.name), ktl::valid_utf8(item.id).c_str());
}

void tvk_text_clear(GtkWidget *widget) {
    auto &m = state(widget);
    // Comes before the item is set to null, since an update without an item drops the edits.
    tvk_text_update(widget);
    m.item = nullptr;
    for (language_frame_t &frame : m.frames)
        ktl::set_shown(frame.box, false);
    show_places(m.used_view, {}, 0);
}

void tvk_text_update(GtkWidget *widget) {
    auto &m = state(widget);
    for (language_frame_t &frame : m.frames)
        for (pane_t &pane : frame.panes) {
            // The mark is cleared even when there is no item, so a second call writes nothing.
            // Panes without an edit are passed over, and their entries keep the lines they had.
            if (!std::exchange(pane.edited, false) || !m.item)
                continue;
            char *text = nullptr;
            // GObject returns a copy of the text, which has to be freed here.
            g_object_get(pane.buffer, "text", &text, nullptr);
            entry_of(*m.item, pane).lines = ktl::lingo_entry_lines(text);
            g_free(text);
            m.item->changed = 1;
        }
}

// GTK takes only valid UTF-8, so texts pass through here on their way to the widgets. The source
// keeps its own bytes until the pane is edited; then the corrected text replaces them.
std::string lingo_check_utf8(const char *where, int position, const char *what, const std::string &text) {
    std::string valid = ktl::valid_utf8(text);
    if (valid != text)
        ktl::report("INFO: %s: pos=%d invalid utf8 %s >%s<\n", where, position, what, text.c_str());
    return valid;
}
