/*
 * Puts a page's picture, properties, text and messages into a notebook, with the page index form
 * beside it. tvk_img_view_show stores the page in the cell's state, and the helpers then read it
 * from there to load the picture, fill the open tab and fill the form. Edits go back through the
 * events, with the id of the page held at that moment. A caller therefore has to flush before it
 * shows another page or clears the cell, or typed text would no longer belong to the page held.
 */
#include "gui/img-mng/img_view.h"

#include "base/text/lingo.h"
#include "gui/dialog/source_view.h"
#include "gui/dialog/tvk_index_text.h"
#include "gui/img-mng/img_cmd.h"
#include "gui/signals/tvk_var_box.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/widget.h"
#include "gui/view/view.h"
#include "image/tvk_img_check.h"
#include "img-list/page_info.h"
#include "img-name/image_info.h"
#include "img-name/img_msg.h"
#include "img-name/page_path.h"

// The parent has to stay the first member, since GObject casts treat a pointer to the cell as one
// to its GtkHBox.
struct TvkImgView {
    GtkHBox parent;
    struct {
        GtkWidget *tabs, *view, *text, *message, *form_box, *form;
        ktl::ref<GtkListStore> properties;
        img_view_events_t events;
        // Empty until the first show and after a clear; the edit handlers report nothing while it
        // is.
        std::optional<img_view_page_t> page;
        bool has_form = false;
    } m;
};

namespace {

using cell_state = decltype(TvkImgView::m);

cell_state &state(GtkWidget *cell) {
    return G_TYPE_CHECK_INSTANCE_CAST(cell, tvk_img_view_get_type(), TvkImgView)->m;
}

std::string file_of(const img_view_page_t &page, page_file kind) {
    return page_path(page.capture, kind, page.entry.image.str());
}

GtkTextBuffer *buffer_of(GtkWidget *text_view) {
    return gtk_text_view_get_buffer(GTK_TEXT_VIEW(text_view));
}

// Both views start read-only. show_details makes the text editable while there is a page, and the
// messages stay as they are. Without accepts-tab, the Tab key moves the focus on instead of
// entering a tab.
GtkWidget *for_page_text(GtkWidget *view, cstr name) {
    gtk_widget_set_name(view, name.c_str());
    g_object_set(view, "wrap-mode", GTK_WRAP_WORD_CHAR, "left-margin", 6, "right-margin", 6, "editable",
                 FALSE, "accepts-tab", FALSE, nullptr);
    return view;
}

void set_text(GtkWidget *text_view, const std::string &text) {
    gtk_text_buffer_set_text(buffer_of(text_view), ktl::valid_utf8(text).c_str(), -1);
    // Filling the buffer marks it as modified. The flag is cleared again because
    // tvk_img_view_flush takes it to mean that the operator typed something.
    gtk_text_buffer_set_modified(buffer_of(text_view), FALSE);
}

GtkWidget *properties_new(cell_state &m) {
    // The new store comes with a reference, which m.properties takes over; the tree view holds one
    // of its own.
    m.properties = ktl::ref<GtkListStore>::adopt(gtk_list_store_new(2, G_TYPE_STRING, G_TYPE_STRING));
    GtkWidget *list = gtk_tree_view_new_with_model(GTK_TREE_MODEL(m.properties.get()));
    gtk_widget_set_name(list, "page-properties");
    gtk_tree_view_set_headers_visible(GTK_TREE_VIEW(list), FALSE);
    for (int column : {0, 1})
        gtk_tree_view_insert_column_with_attributes(GTK_TREE_VIEW(list), -1, "", gtk_cell_renderer_text_new(),
                                                    "text", column, nullptr);
    return list;
}

void show_properties(cell_state &m) {
    gtk_list_store_clear(m.properties.get());
    std::shared_ptr<ktl_cfg_t> info = m.page ? ktl_cfg_open_read(file_of(*m.page, page_file::info)) : nullptr;
    if (!info)
        return;
    ktl_cfg_var_foreach(&info->item, nullptr, [&](ktl_cfg_handle_t item) {
        std::string value;
        // Values of another type keep their row, with an empty value. A text ends at its first
        // line break or after 2000 bytes: "a\nb" gives "a", and 5000 bytes without a break give
        // 2000. The cut can split a character, so valid_utf8 has to come after it.
        if (const auto *number = std::get_if<std::int64_t>(&item->data))
            value = std::to_string(*number);
        else if (const auto *text = std::get_if<std::string>(&item->data))
            value = text->substr(0, std::min<std::size_t>(text->find('\n'), 2000));
        gtk_list_store_insert_with_values(m.properties.get(), nullptr, G_MAXINT, 0,
                                          ktl::valid_utf8(item->id).c_str(), 1,
                                          ktl::valid_utf8(value).c_str(), -1);
    });
}

// Only the open tab is filled.
void show_details(cell_state &m) {
    const int tab = gtk_notebook_get_current_page(GTK_NOTEBOOK(m.tabs));
    // The viewer is tab 0, so the tab strip is hidden there and shown on the other three.
    gtk_notebook_set_show_tabs(GTK_NOTEBOOK(m.tabs), tab > IMG_VIEW_VIEWER);
    if (tab == IMG_VIEW_PROPERTIES) {
        show_properties(m);
    } else if (tab == IMG_VIEW_TEXT) {
        gtk_text_view_set_editable(GTK_TEXT_VIEW(m.text), m.page.has_value());
        // Typing that is not yet reported survives a refresh of the page. Filling the buffer here
        // would lose both the text and the flag that tvk_img_view_flush goes by.
        if (!gtk_text_buffer_get_modified(buffer_of(m.text)))
            set_text(m.text, m.page
                                 ? page_info_get(file_of(*m.page, page_file::info), "user_text").value_or("")
                                 : "");
    } else if (tab == IMG_VIEW_MESSAGE) {
        // Without a page this is an empty text, not a missing one, so the notice below appears
        // just for a page that has no history.
        const auto history =
            m.page ? tvk_usr_msg_read_history(m.page->capture, m.page->entry.image.str()) : "";
        set_text(m.message, history.value_or(lingo_get_string("img_mng", "No message present")));
    }
}

// Needs m.page to be set. A placeholder has its label shown in place of a picture, and no file is
// handed to the viewer.
void show_picture(cell_state &m) {
    const img_list_entry_t &entry = m.page->entry;
    tvk_view_destroy_tools(m.view); // they were drawn on another picture
    if (entry.flag & IMG_FLAG_PLACEHOLDER)
        return tvk_view_cleanup(m.view, lingo_get_string("img_mng", "Placeholder"));
    view_page_t picture{.image = file_of(*m.page, page_file::image)};
    if (entry.flag & IMG_FLAG_PREVIEW)
        picture.preview = file_of(*m.page, page_file::preview);
    // Of these the viewer has only the preview to go by.
    if (entry.format == IMG_TYPE_PDF || entry.format == IMG_TYPE_JP2)
        if (auto info = image_info_read(file_of(*m.page, page_file::info))) {
            picture.width = info->image_width;
            picture.height = info->image_height;
        }
    tvk_view_show(m.view, picture);
}

// Just an entry counts as typing; with the focus on a button of the form, new values may still be
// filled in.
bool is_typing_in(GtkWidget *form) {
    GtkWindow *window = ktl::window_of(form);
    GtkWidget *focus = window ? gtk_window_get_focus(window) : nullptr;
    return focus && GTK_IS_ENTRY(focus) && gtk_widget_is_ancestor(focus, form);
}

// A form that can be used has the values of its page. Whoever is typing in it goes on, also while pages
// before this one have them computed anew.
void show_form(cell_state &m, bool is_same_page) {
    // The sensitivity is read before it is set below. If another page arrives unready, the form is
    // disabled, so when that page is shown again as ready, a leftover focus does not pass for
    // typing and the values are loaded. An unready refresh of the same page leaves a form in use
    // enabled and untouched.
    const bool is_ready = m.page && m.page->index_ready,
               is_typing = is_same_page && gtk_widget_get_sensitive(m.form) && is_typing_in(m.form);
    if (m.has_form && is_ready && !is_typing)
        if (std::shared_ptr<ktl_cfg_t> values = ktl_cfg_open_read(file_of(*m.page, page_file::cmd)))
            tvk_img_cmd_get_cfg(m.form, values.get());
    gtk_widget_set_sensitive(m.form, is_ready || is_typing);
}

} // namespace

static void tvk_img_view_init(TvkImgView *self) {
    auto &m = self->m;
    GtkWidget *cell = GTK_WIDGET(self);
    m.view = tvk_view_new("ImgMng", 0); // until a tool is chosen, dragging moves the page
    tvk_view_create_toolbar_top(m.view, VIEW_APP_KTL);
    tvk_view_set_popup_menu(m.view);
    tvk_view_edit_del(m.view);
    GtkWidget *editor = tvk_index_text_new();
    m.text = for_page_text(TVK_INDEX_TEXT(editor)->m.text_view, "page-text");
    m.message = for_page_text(gtk_text_view_new(), "page-messages");
    ktl::connect(m.text, "focus-out-event", self, [cell] { return tvk_img_view_flush(cell), false; });

    m.tabs = gtk_notebook_new();
    g_object_set(m.tabs, "show-tabs", FALSE, "show-border", FALSE, "can-focus", FALSE, nullptr);
    const std::pair<GtkWidget *, const char *> tabs[] = {
        {ktl::column({ktl::grow(m.view)}), lingo_get_string("img_mng", "Viewer")},
        {ktl::scrolled(properties_new(m)), lingo_get_string("img_mng", "Properties")},
        {editor, lingo_get_string("img_mng", "Text")},
        {ktl::scrolled(m.message), lingo_get_string("img_mng", "Messages")}};
    for (auto [content, label] : tabs)
        gtk_notebook_append_page(GTK_NOTEBOOK(m.tabs), content, gtk_label_new(label));

    m.form = tvk_img_cmd_new();
    tvk_img_cmd_set_orientation(m.form, 1);
    tvk_img_cmd_on_changed(m.form, [&m] {
        if (m.page)
            m.events.index_edited(m.page->entry.image.str(), m.form);
    });
    m.form_box = tvk_var_box_new();
    tvk_var_box_set_cfg_name(m.form_box, "ImgMngIndexe");
    tvk_var_box_set_pos(m.form_box, 0);
    tvk_var_box_pack_start(m.form_box, m.form, false, false, 0);
    gtk_widget_show(m.form);

    gtk_box_set_spacing(GTK_BOX(self), 6);
    // The holder keeps the box, which shows itself with its workspace, away in a job without page index.
    ktl::pack(cell, {ktl::grow(m.tabs), ktl::row({m.form_box})});
    // GTK refuses to switch to a notebook page whose child is hidden, so the contents must be
    // shown before a tab can be opened.
    gtk_widget_show_all(m.tabs);
    ktl::set_shown(gtk_widget_get_parent(m.form_box), false);
    // show_details asks the notebook for its current page, which GTK changes in the signal's
    // default handler, so this has to run after that one.
    ktl::connect(
        m.tabs, "switch-page", self, [&m] { show_details(m); }, true);
}

GType tvk_img_view_get_type() {
    return ktl::widget_type<TvkImgView, tvk_img_view_init>(GTK_TYPE_HBOX, "TvkImgView");
}

GtkWidget *tvk_img_view_new(img_view_events_t events) {
    GtkWidget *cell = GTK_WIDGET(g_object_new(tvk_img_view_get_type(), nullptr));
    // The callback is copied out before the events are moved away; afterwards it could be empty.
    // text_edited and index_edited are called without a check, so the caller has to supply both.
    tvk_view_set_focus_cb(state(cell).view, events.clicked);
    state(cell).events = std::move(events);
    return cell;
}

GtkWidget *tvk_img_view_get_view(GtkWidget *cell) {
    return state(cell).view;
}

void tvk_img_view_set_form(GtkWidget *cell, cstr script, cstr templ) {
    auto &m = state(cell);
    m.has_form = tvk_img_cmd_set_script(m.form, script, templ);
    ktl::set_shown(gtk_widget_get_parent(m.form_box), m.has_form);
}

void tvk_img_view_show(GtkWidget *cell, const img_view_page_t &page) {
    auto &m = state(cell);
    // The old page is kept for comparison. With the same id and image version the picture stays as
    // it is, while a new version of the same id loads it again. After a clear there is no old
    // page, so the picture is always loaded.
    const std::optional<img_view_page_t> before = std::exchange(m.page, page);
    const bool is_same_page = before && before->entry.image.str() == page.entry.image.str();
    if (!is_same_page || before->entry.image_version != page.entry.image_version)
        show_picture(m);
    tvk_view_set_name(m.view, page.name);
    tvk_view_set_vr_buttons_sensitive(m.view, page.editable && page.entry.flag & IMG_FLAG_IMAGE,
                                      page.can_undo);
    show_details(m);
    show_form(m, is_same_page);
}

void tvk_img_view_clear(GtkWidget *cell, cstr text) {
    auto &m = state(cell);
    // Comes before the helpers below, which take the missing page as the sign to empty the open
    // tab and disable the form.
    m.page.reset();
    tvk_view_cleanup(m.view, text);
    tvk_view_destroy_tools(m.view);
    tvk_view_set_name(m.view, "");
    tvk_view_set_vr_buttons_sensitive(m.view, false, false);
    show_details(m);
    show_form(m, false);
}

bool tvk_img_view_has_field(GtkWidget *cell, GtkWidget *widget) {
    const auto &m = state(cell);
    return widget == m.text || gtk_widget_is_ancestor(widget, m.form);
}

void tvk_img_view_show_tab(GtkWidget *cell, int tab) {
    // The change of tab raises switch-page, whose handler fills the newly opened tab.
    gtk_notebook_set_current_page(GTK_NOTEBOOK(state(cell).tabs), tab);
}

void tvk_img_view_flush(GtkWidget *cell) {
    auto &m = state(cell);
    // Done before the early return, so a number typed in the form is taken even when the text is
    // untouched.
    ktl::take_typed_number(m.form);
    GtkTextBuffer *buffer = buffer_of(m.text);
    if (!gtk_text_buffer_get_modified(buffer))
        return;
    // Cleared before the report, so that the focus-out following an explicit flush does not send
    // the same text again. Without a page the text is not reported.
    gtk_text_buffer_set_modified(buffer, FALSE);
    if (m.page)
        m.events.text_edited(m.page->entry.image.str(), ktl::text_of(buffer));
}
