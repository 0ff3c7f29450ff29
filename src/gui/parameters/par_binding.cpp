/*
 * Ties a widget to a set of scanner parameters that can be exchanged while the widget lives. The
 * owner is attached first, with its update function; bind then moves the observer from the old set
 * to the new one. Writing goes by name and respects locks, which depend on the entry's fixed flags
 * and the operator's modes.
 */
#include "gui/parameters/par_binding.h"

#include "base/core/numbers.h"
#include "gui/signals/modes_check.h"
#include "gui/toolkit/widget.h"

namespace {

bool may_change(const skv_par_entry_t &entry) {
    return entry.visible && !tvk_settings_is_locked(entry);
}

} // namespace

bool tvk_settings_is_locked(const skv_par_entry_t &entry) {
    // Compared for equality: an entry that is fixed for a further reason stays locked whatever the
    // modes say.
    const bool overrides =
        entry.fixed == SKV_PAR_FIXED_BY_USER && modes_check("DisableFixedSettings") && modes_check_enabled();
    return entry.fixed && !overrides;
}

void tvk_settings_unlock(skv_par_entry_t &entry) {
    // Only the user's lock is lifted. If another flag remains, the entry keeps its visibility and
    // its choices as they are.
    entry.fixed &= ~SKV_PAR_FIXED_BY_USER;
    if (entry.fixed)
        return;
    skv_par_entry_set_visible(&entry, 1);
    if (entry.typ_active & SKV_PAR_ENUM)
        skv_par_entry_enable_all_enum(&entry);
}

void tvk_settings_check_sensitive(GtkWidget *widget, const skv_par_entry_t &entry) {
    const bool lacks_right = entry.fixed == SKV_PAR_FIXED_BY_USER && modes_check_enabled();
    modes_set_sensitive(widget, may_change(entry), !lacks_right || !tvk_settings_is_locked(entry));
}

namespace ktl {

void par_binding::attach(GtkWidget *owner, std::function<void()> on_update) {
    owner_ = owner;
    on_update_ = std::move(on_update);
    connect(owner, "destroy", owner, [this] {
        // Unbinding must come first, because bind does nothing once destroyed_ is set and the
        // observer would stay registered.
        bind(nullptr);
        destroyed_ = true;
    });
}

void par_binding::bind(std::shared_ptr<skv_par_t> par) {
    if (destroyed_)
        return;
    if (par_ && par != par_)
        skv_par_clr_update_func(get(), observe, this);
    par_ = std::move(par);
    if (par_ && on_update_) // the set ignores a second registration
        skv_par_set_update_func(get(), observe, this);
}

int par_binding::observe(skv_par_t *, void *binding) {
    auto &self = *static_cast<par_binding *>(binding);
    // The update function may destroy the owner; this reference keeps it until the call is over.
    auto held = ref<GObject>::adopt(G_OBJECT(g_object_ref(self.owner_)));
    self.on_update_();
    return 0;
}

skv_par_entry_t *par_binding::entry(cstr name, unsigned modes) const {
    return modes ? skv_par_get_entry_ext(get(), name, modes) : skv_par_get_entry(get(), name);
}

void par_binding::write(cstr name, cstr value, unsigned modes) const {
    skv_par_entry_t *target = entry(name, modes);
    if (!target || tvk_settings_is_locked(*target))
        return;
    // Reached with a fixed entry only if the modes override the user's lock. The flags are cleared
    // while the value is set and put back below; a hidden entry keeps them throughout.
    std::uint32_t lifted = may_change(*target) ? std::exchange(target->fixed, 0) : 0;
    if (target->typ_active == SKV_PAR_ENUM)
        skv_par_entry_set_par_enum(target, value);
    else if (target->typ_active == SKV_PAR_STRING)
        skv_par_entry_set_par_string(target, value);
    else if (auto number = parse_int<int>(value.view()))
        skv_par_entry_set_par_range(target, *number);
    if (skv_par_entry_t *written = entry(name, SKV_PAR_ALL_MODES))
        written->fixed |= lifted;
}

void par_binding::update() const {
    skv_par_do_update(get(), 1);
}

} // namespace ktl
