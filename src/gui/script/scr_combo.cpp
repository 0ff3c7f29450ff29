/*
 * Provides the drop-down selectors for views, job templates and scanners. One class, selector,
 * does the work for all three, and a constant selector_kind supplies the functions that list, read
 * and store. Rows come from configuration files and the selected row from the settings. A user's
 * choice passes through changed(), which may refuse it, stores it and sends the kind's signal, and
 * other selectors of that kind follow this signal. The lock_ flag tells the selector's own changes
 * from the user's, so nearly every path checks it first.
 */
#include "gui/script/scr_combo.h"

#include "base/core/log.h"
#include "base/core/report.h"
#include "base/files/dir.h"
#include "base/files/path.h"
#include "base/text/min_lex.h"
#include "common/cfg_keys.h"
#include "common/global_prop.h"
#include "common/ktl_env.h"
#include "common/share_folders.h"
#include "gui/script/builder_helpers.h"
#include "gui/script/signal_control.h"
#include "gui/signals/hotkey.h"
#include "gui/signals/modes_check.h"
#include "gui/signals/signal_record.h"
#include "gui/toolkit/layout.h"
#include "gui/toolkit/main_thread.h"
#include "gui/toolkit/misc.h"
#include "gui/toolkit/slow_work.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <filesystem>

namespace {

// The name is what the user sees; the value is what is compared and stored. Names may repeat
// without harm to the lookup in select(), which goes by value.
struct choice {
    std::string name, value;
};
using choices = std::vector<choice>;

// What tells the three selectors apart.
struct selector_kind {
    // The signal has three uses: it is sent after a choice, it makes every selector of the kind
    // select anew, and its state decides whether the selector is usable.
    const char *changed_signal, *changed_msg;
    const char *list_signal; // asks for a new list; may be null
    // When null, no right is asked for and the state alone decides.
    const char *right;       // may be null
    // Also runs beside the main loop, from read_anew, so the list functions read files and return
    // plain data without touching a widget.
    choices (*list)();
    // Differs from current_value only for scanners, where a new list shows the last scanner
    // remembered rather than the one now set.
    std::string (*first_value)(); // to show in a new list
    std::string (*current_value)();
    void (*store)(const std::string &value);
    bool (*refuses)() = nullptr; // a choice that could not be used now, after telling why
};

// Compares bytes, so "Zebra" comes before "apple". Rows with equal names keep the order in which
// they were listed.
choices sorted(choices rows) {
    std::ranges::stable_sort(rows, {}, &choice::name);
    return rows;
}

// A folder that gives no listing counts as an empty one.
std::vector<std::string> entries_of(const std::string &folder) {
    return dir_list(folder).value_or(std::vector<std::string>());
}

// The callers have already changed the setting in memory, and a failed write does not take that
// back.
void write_settings() {
    if (ktl_env_cfg_write(nullptr))
        LogPrint(1, "scr_combo: ERROR the choice holds for this run only\n");
}

// Views

choices list_views() {
    choices views;
    for (auto &[name, folder] :
         ktl::share_folders(KTL_ENV->path_view_custom, KTL_ENV->path_view_system, "job"))
        views.push_back({name, folder});
    return views;
}

// The view is known by the last part of its path: "/x/views/night" gives "night". That has to
// match the value of a row for the row to be selected.
std::string current_view() {
    return tvk_split_file_part(KTL_ENV->path_view_active).value_or("default");
}

// The members not named here stay null: this selector has no list signal, asks for no right and
// refuses nothing.
constexpr selector_kind view_kind{.changed_signal = "signal-ktl-load-user-view",
                                  .list = list_views,
                                  .first_value = current_view,
                                  .current_value = current_view,
                                  .store = [](const std::string &view) { ktl_env_choose_view(view); }};

// Templates

choices list_templates() {
    choices templates;
    for (const std::string &entry : entries_of(KTL_ENV->path_job_templates)) {
        std::string folder = gen_path({KTL_ENV->path_job_templates, entry});
        auto local = ktl_cfg_open_read(gen_path({folder, "job-local"}));
        // Only an explicit 0 hides a template. Without the file or the entry it is listed.
        if (local && !ktl_cfg_id_get_int(&local->item, "JobLocal.QuickSelectCombo", 1))
            continue;
        // An entry without a readable job file, such as a stray file in the folder, is left out.
        if (auto job = ktl_cfg_open_read(gen_path({folder, "job"}))) {
            std::string name = ktl_cfg_id_get_str(&job->item, cfg_key::job_template_name, "");
            templates.push_back({name, entry});
        }
    }
    return templates;
}

std::string current_template() {
    return ktl_env_cfg_get_str(nullptr, cfg_key::last_template_id, "default");
}

// By its id, which names its folder; recorded keys may have its name.
void set_template(const std::string &wanted) {
    // Ids are searched before names, so a template whose name equals another's id cannot take its
    // place. A text that matches neither is stored as it stands, and the selector then shows its
    // first row.
    const choices templates = list_templates();
    auto found = std::ranges::find(templates, wanted, &choice::value);
    if (found == templates.end())
        found = std::ranges::find(templates, wanted, &choice::name);
    ktl_env_cfg_set_str(nullptr, cfg_key::last_template_id, found == templates.end() ? wanted : found->value);
    write_settings();
}

// Only a choice made in the selector is recorded. The handler of "signal-script-set-templ" calls
// set_template directly, so playing back a recorded key does not record it again.
void store_template(const std::string &id) {
    set_template(id);
    ktl_script_signal_record_add("signal-script-set-templ", id);
}

constexpr selector_kind template_kind{.changed_signal = "signal-script-templ-changed",
                                      .list_signal = "signal-script-templ-list-changed",
                                      .right = "signal-ktl-job-create",
                                      .list = list_templates,
                                      .first_value = current_template,
                                      .current_value = current_template,
                                      .store = store_template};

// Scanners

constexpr const char *no_scanner = "0000000000", *pseudo_scanner = "0000000001";

// Without the list file there are no rows. An entry that is not a string, or is empty, is passed
// over, and one whose definition cannot be opened is reported while the rest are still listed.
choices list_scanners() {
    choices scanners;
    auto list = ktl_cfg_open_read(KTL_ENV->file_scanner_list);
    if (!list)
        return scanners;
    ktl_cfg_foreach(&list->item, "ScannerList", [&](ktl_cfg_handle_t item) {
        const auto *id = std::get_if<std::string>(&item->data);
        if (item->typ != KTL_CFG_TYP_STRING || !id || id->empty())
            return;
        std::string path = gen_path({KTL_ENV->path_cfg_scanner, *id});
        if (auto definition = ktl_cfg_open_read(path))
            scanners.push_back({ktl_cfg_id_get_str(&definition->item, "name", ""), *id});
        else
            ktl::report("scanner_list_foreach: ERROR open >%s<\n", path.c_str());
    });
    return sorted(scanners);
}

void store_scanner(const std::string &id) {
    ktl_env_cfg_set_str(nullptr, cfg_key::scanner_id, id);
    // The last scanner survives a choice of pseudo_scanner. With "0000000005" remembered, choosing
    // "0000000001" changes scanner_id only, and the next refill selects "0000000005" again if it
    // is listed.
    if (id != pseudo_scanner)
        ktl_env_cfg_set_str(nullptr, cfg_key::last_scanner_id, id);
    write_settings();
    ktl_script_signal_record_add("signal-ktl-scanner-select",
                                 ktl::build_message({{"ScannerId", id}, {"connect", "yes"}}));
}

constexpr selector_kind scanner_kind{
    .changed_signal = "signal-script-scanner-changed",
    .changed_msg = "connect=yes",
    .list_signal = "signal-script-scanner-list-changed",
    .list = list_scanners,
    .first_value = [] { return ktl_env_cfg_get_str(nullptr, cfg_key::last_scanner_id, no_scanner); },
    .current_value = [] { return ktl_env_cfg_get_str(nullptr, cfg_key::scanner_id, no_scanner); },
    .store = store_scanner,
    .refuses =
        [] {
            // Asked before anything is stored, so a refusal leaves the settings as they were.
            const bool scan = ktl_script_signal_get_current_state() == SCRIPT_SIGNAL_STATE_SCAN_ACTIVE;
            return misc_check_scan_hotkey_active(nullptr, scan, SIGNAL_FROM_HOTKEY);
        }};

// The state and behaviour of all three classes.
class selector {
public:
    // To be called once, before any other method. The kind is kept by pointer and must outlive the
    // widget, as the constants above do.
    void init(GtkWidget *box, const selector_kind &kind);
    // False keeps it insensitive, whatever the state.
    void set_sensitive(bool sensitive);
    GtkWidget *new_menu_entry(cstr label);

private:
    void apply_sensitivity();
    void refill();
    void read_anew();
    void show(const choices &rows);
    void select(const std::string &value);
    void changed();

    GtkWidget *box_ = nullptr;
    GtkComboBoxText *combo_ = nullptr;
    const selector_kind *kind_ = nullptr;
    // Matches the combo box row for row, so its active index is also an index here. Names are kept
    // as read; only the copies on screen are made valid UTF-8.
    choices rows_;
    bool lock_ = false; // it changes its own rows or selection: no echo
    // The first is the caller's wish, the second follows the state of the signal. Both must hold.
    bool sensitive_ = true, usable_ = true;
};

void selector::init(GtkWidget *box, const selector_kind &kind) {
    box_ = box;
    kind_ = &kind;
    GtkWidget *combo = gtk_combo_box_text_new();
    combo_ = GTK_COMBO_BOX_TEXT(combo);
    // The width follows the dialog scale, 195 pixels at 1.5; -1 leaves the height to GTK.
    gtk_widget_set_size_request(combo, int(130 * global_prop.dialog_scale), -1);
    gtk_combo_box_set_focus_on_click(GTK_COMBO_BOX(combo), FALSE);
    ktl::ignore_wheel(combo);
    GtkWidget *holder = ktl::own_height(combo);
    gtk_alignment_set_padding(GTK_ALIGNMENT(holder), 0, 0, 3, 3);
    gtk_widget_show_all(holder);
    ktl::pack(box, {ktl::grow(holder)});
    ktl::connect(combo, "changed", box, [this] { changed(); });
    // The combo box opens from an inner button, so the press has to be caught there. Returning
    // false lets the press go on and open the list, by then filled anew.
    const auto watch = [](GtkWidget *button, gpointer self) {
        ktl::connect(button, "event", button, [self = static_cast<selector *>(self)](GdkEvent *event) {
            if (event->type == GDK_BUTTON_PRESS)
                self->read_anew();
            return false;
        });
    };
    // Must be forall: the button is an internal child, which gtk_container_foreach would pass
    // over.
    gtk_container_forall(GTK_CONTAINER(combo), watch, this);

    // The selector also receives the signal it sends itself; lock_ is set then, and select()
    // returns at once.
    ktl_script_signal_add(box, kind.changed_signal, [this] { select(kind_->current_value()); });
    if (kind.list_signal)
        ktl_script_signal_add(box, kind.list_signal, [this] { refill(); });
    if (kind.right)
        ktl_script_signal_add(box, "signal-script-user-changed", [this] { apply_sensitivity(); });
    ktl_script_signal_add_widget(box, kind.changed_signal, SIGNAL_UPDATE_SENSITIVE,
                                 [this](const script_signal_update_t &update) {
                                     usable_ = update.entry.usable();
                                     apply_sensitivity();
                                 });
    // Comes last because it needs the combo box and the kind. The "changed" handler is already
    // connected, but the lock keeps it quiet during the filling.
    refill();
}

void selector::set_sensitive(bool sensitive) {
    sensitive_ = sensitive;
    apply_sensitivity();
}

GtkWidget *selector::new_menu_entry(cstr label) {
    // The menu is built from rows_, which may be out of date by now.
    read_anew();
    GtkWidget *menu = gtk_menu_new();
    for (int row = 0; row < std::ssize(rows_); row++) {
        GtkWidget *item = gtk_check_menu_item_new_with_label(ktl::valid_utf8(rows_[row].name).c_str());
        gtk_check_menu_item_set_draw_as_radio(GTK_CHECK_MENU_ITEM(item), TRUE);
        // Has to come before the handler below is connected: switching a check item on emits
        // "activate", which would otherwise count as a choice while the menu is being built.
        gtk_check_menu_item_set_active(GTK_CHECK_MENU_ITEM(item),
                                       row == gtk_combo_box_get_active(GTK_COMBO_BOX(combo_)));
        // Goes through the combo box, so a choice from the menu is checked, stored and sent by
        // changed() like any other.
        ktl::connect(item, "activate", box_,
                     [this, row] { gtk_combo_box_set_active(GTK_COMBO_BOX(combo_), row); });
        gtk_menu_shell_append(GTK_MENU_SHELL(menu), item);
    }
    GtkWidget *entry = gtk_menu_item_new_with_label(label.c_str());
    // Taken once, as the menu is built; the entry does not follow later changes of the box.
    gtk_widget_set_sensitive(entry, gtk_widget_is_sensitive(box_));
    gtk_menu_item_set_submenu(GTK_MENU_ITEM(entry), menu);
    return entry;
}

// Called whenever one of its inputs changes: the caller's wish, the state of the signal or, for a
// kind with a right, the user.
void selector::apply_sensitivity() {
    modes_set_sensitive(box_, sensitive_ && usable_, !kind_->right || modes_check(kind_->right));
}

void selector::refill() {
    // While a choice is being stored and sent, its rows must stay as they are. Without the
    // environment there is nothing to list.
    if (lock_ || !KTL_ENV)
        return;
    show(kind_->list());
    select(kind_->first_value());
}

// Before it is opened: a colleague may have made an entry, or removed one. When the home's server does not
// answer, it shows what it has.
void selector::read_anew() {
    // The main loop may go on during the question, so afterwards the box can be gone or a choice
    // under way. No member is touched until both have been ruled out.
    const ktl::weak box(box_);
    const std::optional<choices> rows = ktl::ask_beside_main_loop(kind_->list);
    if (!rows || !box || lock_)
        return;
    show(*rows);
    // Unlike refill, it keeps to the value in force, since opening the list must not suggest
    // another.
    select(kind_->current_value());
}

void selector::show(const choices &rows) {
    // Clearing drops the active row and makes GTK emit "changed". The lock is opened at the end,
    // not restored, so callers must not hold it; both check it beforehand. They also select a row
    // afterwards, since none is active then.
    lock_ = true;
    rows_ = rows;
    gtk_list_store_clear(GTK_LIST_STORE(gtk_combo_box_get_model(GTK_COMBO_BOX(combo_))));
    for (const choice &row : rows_)
        gtk_combo_box_text_append_text(combo_, ktl::valid_utf8(row.name).c_str());
    lock_ = false;
}

// The first row stands in for a value that has none, without being stored.
void selector::select(const std::string &value) {
    if (lock_ || rows_.empty())
        return;
    auto row = std::ranges::find(rows_, value, &choice::value);
    lock_ = true;
    // With the values a, b and c, "c" gives row 2 and an unknown "x" gives row 0.
    gtk_combo_box_set_active(GTK_COMBO_BOX(combo_), row == rows_.end() ? 0 : int(row - rows_.begin()));
    lock_ = false;
}

void selector::changed() {
    int row = gtk_combo_box_get_active(GTK_COMBO_BOX(combo_));
    // A row of -1 means that nothing is selected, so there is no value to store.
    if (lock_ || row < 0)
        return;
    // The selector lives inside the box, so these references keep its members valid even if a
    // handler takes the bar apart.
    const ktl::ref combo(combo_);
    const ktl::ref box(box_);
    // Telling the user why may take the combo box away, so the old row is put back only while it
    // is still there.
    if (ktl::weak shown(combo_); kind_->refuses && kind_->refuses()) {
        if (shown)
            select(kind_->current_value());
        return;
    }
    // Besides stopping the echo, this keeps refill and read_anew from replacing rows_ while store
    // still works with a reference to one of its strings.
    lock_ = true;
    kind_->store(rows_[std::size_t(row)].value);
    ktl_script_signal_send(kind_->changed_signal, kind_->changed_msg, {.src = box_});
    lock_ = false;
    // The signal may have rebuilt the bar, and GTK goes on using the combo box after this handler.
    ktl::post_to_main_thread([combo] {});
}

// With the parent first, a widget pointer can be cast to this struct. The three types derived from
// it add no members, so the same cast serves them all.
struct selector_box {
    GtkHBox parent;
    selector m;
};

void set_remote(GtkWidget *combo, cstr id, int typ) {
    ktl::signal_control::of(combo).set_remote(id, typ, [](GtkWidget *, int) {});
}

template <GtkWidget *(*make)()>
GtkWidget *build_selector(ktl_script_t &script, ktl_script_item_t &item, GtkWidget *parent) {
    // The item gets its widget before it is attached, because the tooltip call is given only the
    // item.
    GtkWidget *box = item.widget = make();
    ktl_script_check_set_tooltip(item);
    set_remote(box, ktl_script_get_str(item, "remote"), REMOTE_COMBO);
    reinterpret_cast<selector_box *>(box)->m.set_sensitive(ktl_script_get_int(item, "sensitive", 1));
    return ktl_script_attach(script, item, parent, box, item.element);
}

} // namespace

struct ScrViewCombo : selector_box {};
struct ScrTemplCombo : selector_box {};
struct ScrScannerCombo : selector_box {};

static void scr_view_combo_init(ScrViewCombo *self) {
    // Without a row of properties the signal would be usable in no state.
    ktl_script_signal_properties_list_add({.signal = view_kind.changed_signal});
    // Has to follow the line above, since init already begins to watch the state of this signal.
    self->m.init(GTK_WIDGET(self), view_kind);
}

GType scr_view_combo_get_type() {
    return ktl::widget_type<ScrViewCombo, scr_view_combo_init>(GTK_TYPE_HBOX, "ScrViewCombo");
}

static void scr_templ_combo_init(ScrTemplCombo *self) {
    self->m.init(GTK_WIDGET(self), template_kind);
    // Lets a recorded or scripted key choose a template by id or name; without an argument it is
    // "default". The signal sent afterwards makes every template selector, this one included, show
    // the new value.
    ktl_script_signal_add(self, "signal-script-set-templ", [](cstr name) {
        set_template(name.optional().value_or("default"));
        ktl_script_signal_send(template_kind.changed_signal);
    });
}

GType scr_templ_combo_get_type() {
    return ktl::widget_type<ScrTemplCombo, scr_templ_combo_init>(GTK_TYPE_HBOX, "ScrTemplCombo");
}

static void scr_scanner_combo_init(ScrScannerCombo *self) {
    self->m.init(GTK_WIDGET(self), scanner_kind);
}

GType scr_scanner_combo_get_type() {
    return ktl::widget_type<ScrScannerCombo, scr_scanner_combo_init>(GTK_TYPE_HBOX, "ScrScannerCombo");
}

GtkWidget *scr_view_combo_new() {
    return GTK_WIDGET(g_object_new(scr_view_combo_get_type(), nullptr));
}

GtkWidget *scr_templ_combo_new() {
    return GTK_WIDGET(g_object_new(scr_templ_combo_get_type(), nullptr));
}

GtkWidget *scr_scanner_combo_new() {
    return GTK_WIDGET(g_object_new(scr_scanner_combo_get_type(), nullptr));
}

void scr_combo_set_visible(GtkWidget *combo, int visible) {
    ktl::signal_control::of(combo).set_visible(visible);
}

void scr_combo_set_remote(GtkWidget *combo, cstr remote) {
    set_remote(combo, remote, REMOTE_TOGGLE);
}

// The cast is unchecked, so the widget must be one of the three selectors made here.
GtkWidget *scr_combo_new_menu_entry(GtkWidget *combo, cstr label) {
    return reinterpret_cast<selector_box *>(combo)->m.new_menu_entry(label);
}

// Each instance of the builder template differs only in the function that makes its widget.
void ktl::register_combo_elements() {
    ktl_script_register_element("view_combo", build_selector<scr_view_combo_new>, "scr_view_combo_script");
    ktl_script_register_element("templ_combo", build_selector<scr_templ_combo_new>, "scr_templ_combo_script");
    ktl_script_register_element("scanner_combo", build_selector<scr_scanner_combo_new>,
                                "scr_scanner_combo_script");
}
