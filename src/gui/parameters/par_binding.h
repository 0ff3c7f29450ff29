// What every control of a scanner setting needs: its tie to the set, and the rule of who may change what.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/parameters/skv_par.h"

#include <functional>
#include <gtk/gtk.h>

// The lock of a job or of the parameter list. While user management is on, the right "DisableFixedSettings"
// overrides it.
inline constexpr unsigned SKV_PAR_FIXED_BY_USER = 2;

bool tvk_settings_is_locked(const skv_par_entry_t &entry);
// Takes the operator's lock away, and with it what only the locked value was offered for.
void tvk_settings_unlock(skv_par_entry_t &entry);
// Sensitive when the setting is visible and has no lock that holds for the current user.
void tvk_settings_check_sensitive(GtkWidget *widget, const skv_par_entry_t &entry);

namespace ktl {

// A member of a widget: holds a set and follows its updates, until the widget is destroyed.
class par_binding {
public:
    par_binding() = default;
    par_binding(const par_binding &) = delete;
    ~par_binding() { bind(nullptr); }

    // Once, when the widget is made. It is held while `on_update` runs.
    void attach(GtkWidget *owner, std::function<void()> on_update);
    // In place of the set before; null for none. Does not call `on_update`.
    void bind(std::shared_ptr<skv_par_t> par);

    const std::shared_ptr<skv_par_t> &shared() const { return par_; }
    skv_par_t *get() const { return par_.get(); }
    explicit operator bool() const { return bool(par_); }

    // In these modes, or else in the active one; null when there is none. Rules may remove an entry at any
    // update, so it is never kept.
    skv_par_entry_t *entry(cstr name, unsigned modes = 0) const;
    // The operator's choice, which passes a lock that does not hold for him. No update yet.
    void write(cstr name, cstr value, unsigned modes = 0) const;
    // Runs the rules and tells every observer, this one too.
    void update() const;

private:
    static int observe(skv_par_t *, void *binding);

    GtkWidget *owner_ = nullptr;
    bool destroyed_ = false;
    std::function<void()> on_update_;
    std::shared_ptr<skv_par_t> par_;
};

// Raises a flag for as long as it lives: a widget sets its own controls and must not take that for a click.
class [[nodiscard]] raised {
public:
    explicit raised(bool &flag) : flag_(flag), before_(flag) { flag = true; }
    raised(const raised &) = delete;
    ~raised() { flag_ = before_; }

private:
    bool &flag_;
    bool before_;
};

} // namespace ktl
