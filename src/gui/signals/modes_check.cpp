/*
 * Decides whether the current user may use a right or send a signal, and greys out widgets with
 * the reason in their tooltip. The list of rights is loaded on first use, and a second file sets
 * the switch that makes the rights count. general_answer settles the cases that need no look at a
 * single right; after it, the mask of the right is compared with the mode of the user.
 * modes_may_send translates a signal into rights and puts these to modes_check. Without user
 * management every question about a right is answered with yes.
 */
#include "gui/signals/modes_check.h"

#include "base/core/log.h"
#include "base/text/lingo.h"
#include "common/ktl_env.h"
#include "gui/signals/ktl_script_signal.h"
#include "gui/toolkit/widget.h"

#include <algorithm>
#include <cerrno>
#include <unistd.h>

namespace {

bool user_management = false, modes_on = false;
// Null until the list has been read. Null under user management means refusal in general_answer,
// not permission.
std::shared_ptr<ktl_cfg_t> rights;

// A signal may stand under several rights and then needs them all: signal-ktl-job-delete takes
// both DeleteJob and EnableFinalize.
const struct {
    const char *right;
    std::vector<const char *> signals;
} guarded[] = {
    {"SaveAsTemplate", {"signal-ktl-job-create-template"}},
    {"signal-ktl-job-create",
     {"signal-ktl-job-create", "signal-ktl-job-create-with-template", "signal-ktl-job-create-quick"}},
    {"signal-ktl-job-edit", {"signal-ktl-job-edit"}},
    {"DeleteJob",
     {"signal-ktl-job-delete", "signal-ktl-job-browser-delete", "signal-ktl-finalize-and-delete"}},
    {"Scanner", {"signal-ktl-scanner-select"}},
    {"EnableFinalize", // the queue deletes, too
     {"signal-ktl-finalize", "signal-ktl-finalize-merge", "signal-ktl-finalize-and-delete",
      "signal-ktl-finalize-marked", "signal-ktl-finalize-marked-normal",
      "signal-ktl-finalize-without-placeholder", "signal-ktl-job-delete", "signal-ktl-job-browser-delete"}},
    {"Hotkeys", // a recording ends in their editor
     {"signal-ktl-edit-hotkey", "signal-pad-edit-hotkey", "signal-tool-edit-hotkey", "signal-script-record"}},
    {"EnableParameterBox", {"signal-ktl-settings"}},
    {"ChangeTemplate", {"signal-ktl-save-template-settings", "signal-ktl-load-template-settings"}},
};

// Empty when the table does not know the signal, which modes_may_send tells apart from a signal
// whose rights are all held.
std::vector<cstr> rights_for(cstr signal) {
    std::vector<cstr> needed;
    for (const auto &[right, signals] : guarded)
        if (std::ranges::find(signals, signal.view()) != signals.end())
            needed.emplace_back(right);
    return needed;
}

// Only for reading: operators need not be able to write what restricts them.
std::shared_ptr<ktl_cfg_t> read_list(cstr file) {
    auto cfg = ktl_cfg_open_read(file);
    return cfg && !cfg->error ? cfg : nullptr;
}

// Whether a refusal offers a login. Not read with the rights, which come before the settings at the start.
bool login_check() {
    return ktl_env_cfg_get_int(nullptr, "KtlProperties.ModesCheckLogin", 0);
}

// modes_init returns 0 even when the list could not be read, so the pointer is what counts. While
// it is null, each call tries to load again.
bool have_rights() {
    modes_init();
    return rights != nullptr;
}

// Without creating the item: the default of one user's check would bind the next user.
const std::int64_t *find_right(cstr name, const char *item) {
    // Looks up paths such as UserMode.DeleteJob.mask. It uses the list unchecked, so have_rights
    // must have been true before. An item that holds no integer counts as absent.
    ktl_cfg_handle_t found = ktl_cfg_search_item(&rights->item, "UserMode." + name.str() + '.' + item);
    return found ? std::get_if<std::int64_t>(&found->data) : nullptr;
}

std::uint32_t read_right(cstr name, const char *item, std::uint32_t otherwise) {
    const std::int64_t *value = find_right(name, item);
    return value ? std::uint32_t(*value) : otherwise;
}

// The answer when the modes file does not have to be asked.
std::optional<std::uint32_t> general_answer(const char *function, cstr name) {
    if (!user_management)
        return 1;
    // Asked before the switch, because loading the rights is also what reads modes_on. A list that
    // cannot be read refuses.
    if (!have_rights())
        return 0;
    if (!modes_on)
        return 1;
    // Without a name the question is whether the user is a supervisor.
    if (!name.none())
        return std::nullopt;
    LogPrint(1, "%s(2): >< %08x:%08x\n", function, 1u << MODES_STORAGE_SUPERVISOR, modes_get_mode());
    return modes_is_supervisor();
}

// Its handler will ask, with modes_check_login, for somebody who has the right that this user lacks.
bool offers_login(cstr signal) {
    // The login stands in for EnableFinalize only, so deleting in the browser must already have
    // DeleteJob.
    return user_management && login_check()
           && (signal.view().starts_with("signal-ktl-finalize")
               || (signal == "signal-ktl-job-browser-delete" && modes_check("DeleteJob")))
           && !modes_check("EnableFinalize");
}

GQuark lacks_right() {
    return g_quark_from_static_string("ktl-lacks-right");
}

// Those of the widget and of all in it tell when it, or what holds it, is insensitive for lack of a right.
void extend_tooltips(GtkWidget *widget) {
    // Marks widgets that have the handler, since this runs again each time a right is missing and
    // would otherwise connect it twice.
    static const GQuark is_extended = g_quark_from_static_string("ktl-tooltip-extended");
    if (GTK_IS_CONTAINER(widget))
        gtk_container_forall(
            GTK_CONTAINER(widget), [](GtkWidget *child, gpointer) { extend_tooltips(child); }, nullptr);
    if (!gtk_widget_get_has_tooltip(widget) || g_object_get_qdata(G_OBJECT(widget), is_extended))
        return;
    g_object_set_qdata(G_OBJECT(widget), is_extended, widget);
    ktl::connect(widget, "query-tooltip", widget, [widget](int, int, gboolean, GtkTooltip *tooltip) {
        GtkWidget *holder = widget;
        // The mark is looked for when the tooltip is due, so a right that comes back needs no
        // disconnecting. Without a marked holder, false leaves the widget its usual tooltip.
        while (holder && !g_object_get_qdata(G_OBJECT(holder), lacks_right()))
            holder = gtk_widget_get_parent(holder);
        if (!holder)
            return false;
        g_autofree char *own = gtk_widget_get_tooltip_text(widget);
        const std::string reason = lingo_get_string("ktl", "You have no right to this command");
        gtk_tooltip_set_text(tooltip, own ? (own + ('\n' + reason)).c_str() : reason.c_str());
        return true;
    });
}

} // namespace

void modes_enable_user_management(bool on) {
    user_management = on;
}

int modes_init() {
    if (!user_management || rights || !KTL_ENV)
        return 0;
    rights = read_list(KTL_ENV->file_dst_modes_list);
    LogPrint(1, "modes_init: exit %p:%08x >%s<\n", rights.get(), modes_get_mode(),
             KTL_ENV->file_dst_modes_list.c_str());
    // Runs even if the list of rights failed to load, so the switch is known either way.
    modes_init_user_check();
    return 0;
}

int modes_reinit() {
    // Without dropping the list first, modes_init would find it and return at once.
    modes_deinit();
    return modes_init();
}

int modes_deinit() {
    rights.reset();
    return 0;
}

void modes_init_user_check() {
    if (!user_management || !KTL_ENV)
        return;
    const std::string &file = KTL_ENV->file_dst_user_list;
    if (auto users = read_list(file)) {
        // A readable list without this item turns the modes off.
        modes_on = ktl_cfg_id_get_int(&users->item, "UserList.enable", 0);
    } else {
        LogPrint(1, "modes_init_user_check: can't open >%s<\n", file.c_str());
        // Only a file that is known to be missing turns the modes off. One that exists but cannot
        // be read, or a failure such as EACCES, leaves them on.
        modes_on = ::access(file.c_str(), F_OK) == 0 || errno != ENOENT;
    }
    LogPrint(1, "modes_init_user_check: enable modes = %d >%s<\n", modes_on, file.c_str());
}

bool modes_check_enabled() {
    return user_management && modes_on;
}

void modes_set_enable_modes(bool on) {
    modes_init(); // or the first check would read the switch over it
    // Holds until modes_init_user_check reads the file again, as after modes_reinit.
    modes_on = on;
}

std::uint32_t modes_check(cstr name) {
    if (auto answer = general_answer(__func__, name))
        return *answer;
    // A right without a mask takes the user's own mode and so is granted to any mode but 0.
    mask_t mode = modes_get_mode(), mask = read_right(name, "mask", mode);
    // With mask 6, mode 2 and flags 4 the result is 4; with mode 1 it is 0. Flags are at least 1,
    // so that a stored 0 does not look like a refusal.
    std::uint32_t flags = std::max(read_right(name, "flags", 1), 1u), result = mask & mode ? flags : 0;
    LogPrint(1, "modes_check(%s): >%s< f=%08x:m=%08x:c=%08x (%d)\n", result ? "READY" : "FAIL ", name.c_str(),
             flags, mask, mode, result);
    return result;
}

std::uint32_t modes_check_login(GtkWidget *parent, cstr name) {
    if (auto answer = general_answer(__func__, name))
        return *answer;
    if (!login_check()) {
        LogPrint(1, "modes_check_login(3): >%s< %08x\n", name.c_str(), modes_get_mode());
        return modes_check(name);
    }
    LogPrint(1, "modes_check_login: login_check is enabled\n");
    mask_t mask = read_right(name, "mask", modes_get_mode());
    LogPrint(1, "modes_check_login(1): >%s< %08x:%08x\n", name.c_str(), mask, modes_get_mode());
    if (!(mask & modes_get_mode())) {
        LogPrint(1, "modes_check_login: tmp login\n");
        ktl_script_signal_send("signal-ktl-login-temp", "0x00000002", {.parent = parent});
    }
    // The mode is read anew, so that a login made during the send counts. The answer here is 1 or
    // 0, not the flags that modes_check gives.
    return (mask & modes_get_mode()) != 0;
}

// A missing mask counts as 0 here, while modes_check would grant such a right.
bool modes_mode_exist(cstr name) {
    return !user_management || (have_rights() && read_right(name, "mask", 0) != 0);
}

bool modes_may_send(cstr signal, bool by_hotkey) {
    // Must come first: the checks below would refuse the signal before its handler could offer the
    // login.
    if (offers_login(signal))
        return true;
    // An additional condition for hotkeys; whoever meets it still needs the rights from the table.
    if (by_hotkey && (signal == "signal-ktl-finalize" || signal == "signal-ktl-finalize-and-delete")
        && !modes_check("Finalize"))
        return false;
    if (const auto needed = rights_for(signal); !needed.empty())
        return std::ranges::all_of(needed, [](cstr right) { return modes_check(right) != 0; });
    // Unlike modes_mode_exist this counts a right that was taken from everybody.
    const bool is_guarded = user_management && have_rights() && find_right(signal, "mask");
    return !is_guarded || modes_check(signal);
}

bool modes_is_supervisor() {
    return !user_management || modes_get_mode() & 1u << MODES_STORAGE_SUPERVISOR;
}

void modes_show_right(GtkWidget *widget, bool has_right) {
    // The widget itself serves as a non-null mark, and null takes the mark away.
    g_object_set_qdata(G_OBJECT(widget), lacks_right(), has_right ? nullptr : widget);
    if (has_right)
        return;
    // extend_tooltips passes over widgets without a tooltip, so this one needs it switched on
    // beforehand.
    gtk_widget_set_has_tooltip(widget, TRUE);
    extend_tooltips(widget);
}

void modes_set_sensitive(GtkWidget *widget, bool sensitive, bool has_right) {
    // A widget that is insensitive for another reason gets no mark, and its tooltip does not blame
    // a right.
    gtk_widget_set_sensitive(widget, sensitive && has_right);
    modes_show_right(widget, has_right);
}
