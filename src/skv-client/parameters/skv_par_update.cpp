// What follows a change: the set is made consistent, and whoever shows it is told.
#include "base/core/log.h"
#include "skv-client/parameters/skv_par.h"
#include "skv-client/parameters/skv_par_check.h"

#include <algorithm>
#include <initializer_list>

namespace {

// For scanners without a rule file: how the settings that all of them know depend on each other.
class built_in_rules {
public:
    // With `only_changed`, a rule runs only if its trigger is marked dirty. Without it, having the
    // needed settings is enough.
    built_in_rules(skv_par_t &set, bool only_changed) : set_(set), only_changed_(only_changed) {}

    // The order matters. colour_mode() may replace the file format and the tiff compression, which
    // the later rules read. pdf_compression() must follow quality(): for a pdf, quality() hides
    // jpeg_quality, and pdf_compression() shows it again if the pdf is compressed as jpeg.
    void apply() {
        resolution();
        colour_mode();
        show_when(fileformat, {"tiff"}, tiff_compr);
        quality();
        document_size();
        show_when(docmode, {"3"}, docheight);
        document_mode();
        show_when(fileformat, {"pdf"}, xmp);
        show_when(colormode, {"lineart", "photo"}, invert);
        pdf_compression();
        show_when(colormode, {"lineart"}, despeckle);
        show_when(colormode, {"lineart"}, dyn_bright);
    }

private:
    using entry = skv_par_entry_t;

    // Null if the set has no such setting, which is normal because scanners differ. triggered()
    // sorts these cases out.
    entry *find(std::string_view name) const {
        auto at = std::ranges::find(set_.list, name, &entry::set);
        return at == set_.list.end() ? nullptr : at->get();
    }
    // A rule needs all its settings; the first one starts it.
    bool triggered(const entry *trigger, std::initializer_list<const entry *> needed) const {
        // The trigger is tested for null before its dirty mark is read. One absent setting in
        // `needed` switches the whole rule off, so a rule can use the settings it lists there
        // without testing them again.
        return trigger && std::find(needed.begin(), needed.end(), nullptr) == needed.end()
               && (!only_changed_ || trigger->dirty);
    }

    static bool is(const entry *setting, std::string_view value) { return setting->par == value; }
    static void show(std::initializer_list<entry *> settings, bool visible) {
        for (entry *setting : settings)
            skv_par_entry_set_visible(setting, visible);
    }
    static void enable(entry *setting, std::initializer_list<const char *> values) {
        for (const char *value : values)
            skv_par_entry_enable_enum(setting, value);
    }
    static void disable(entry *setting, std::initializer_list<const char *> values) {
        for (const char *value : values)
            skv_par_entry_disable_enum(setting, value);
    }
    void set(entry *setting, const char *value) {
        skv_par_set_par_enum_ext(&set_, setting->set, value, SKV_PAR_ALL_MODES);
    }
    // Call this after the choices have been enabled and disabled, since the check has to see the
    // new choices. The fallback should be one of those just enabled.
    void validate(entry *setting, const char *value) {
        if (!skv_par_entry_is_valid_par_set(setting))
            set(setting, value);
    }

    // The setting is visible exactly while the trigger has one of the values. With fileformat and
    // "tiff", tiff_compr shows for "tiff" and hides for "jpeg".
    void show_when(const entry *trigger, std::initializer_list<const char *> values, entry *setting) {
        if (triggered(trigger, {setting}))
            show({setting}, std::find(values.begin(), values.end(), trigger->par) != values.end());
    }

    // The same dpi setting can be a list of choices or a range, and dpi_mode picks which form is
    // active. Any other mode leaves the form as it is.
    void resolution() {
        if (!triggered(dpi_mode, {dpi}))
            return;
        if (is(dpi_mode, "fixed"))
            skv_par_set_typ_active(&set_, "dpi", SKV_PAR_ENUM);
        else if (is(dpi_mode, "flexible"))
            skv_par_set_typ_active(&set_, "dpi", SKV_PAR_RANGE);
    }

    // For example, a tiff with g4 is switched to jpeg when the mode becomes truecolor, and one
    // with jpeg is switched to g4 when it becomes lineart. A mode not named here changes nothing.
    void colour_mode() {
        if (!triggered(colormode, {fileformat, tiff_compr}))
            return;
        if (is(colormode, "truecolor") || is(colormode, "grayscale")) {
            skv_par_entry_enable_all_enum(fileformat);
            enable(tiff_compr, {"jpeg"});
            disable(tiff_compr, {"g4"});
            if (is(fileformat, "tiff") && is(tiff_compr, "g4"))
                set(tiff_compr, "jpeg");
            show({aexp, aexp_black}, true);
        } else if (is(colormode, "indexed8")) {
            // Formats are narrowed first and checked afterwards, so that a jpeg or pnm chosen
            // earlier gives way to tiff.
            disable(fileformat, {"jpeg", "pnm"});
            enable(fileformat, {"tiff", "pdf"});
            validate(fileformat, "tiff");
            set(tiff_compr, "none");
            disable(tiff_compr, {"g4", "jpeg"});
            enable(tiff_compr, {"none"});
            show({aexp, aexp_black}, true);
        } else if (is(colormode, "photo") || is(colormode, "lineart")) {
            skv_par_entry_enable_all_enum(fileformat);
            disable(tiff_compr, {"jpeg"});
            enable(tiff_compr, {"g4"});
            if (is(fileformat, "tiff") && is(tiff_compr, "jpeg"))
                set(tiff_compr, "g4");
            show({aexp, aexp_black}, false);
        }
    }

    // tiff_compr is tested because quality() can get here through fileformat alone, in a set
    // without tiff compression. Callers make sure that fileformat exists.
    bool writes_jpeg_tiff() const { return tiff_compr && is(fileformat, "tiff") && is(tiff_compr, "jpeg"); }

    // Jpeg quality depends on two settings, so either of them can start the rule. The second half
    // does not need tiff_compr and so also serves sets that lack it.
    void quality() {
        if (triggered(tiff_compr, {fileformat, jpeg_quality}))
            show({jpeg_quality, preview_jpeg_quality}, is(fileformat, "jpeg") || writes_jpeg_tiff());
        if (!triggered(fileformat, {jpeg_quality}))
            return;
        if (is(fileformat, "jpeg") || writes_jpeg_tiff())
            show({jpeg_quality, preview_jpeg_quality}, true);
        else
            show({jpeg_quality}, false);
    }

    // "user" shows the four area fields and hides the removal settings, and "auto" does the
    // reverse. Any other size hides both groups.
    void document_size() {
        if (!triggered(docsize, {}))
            return;
        for (const char *name : {"user_x", "user_y", "user_w", "user_h"})
            skv_par_set_visible(&set_, name, is(docsize, "user"));
        for (const char *name :
             {"tr_removalleft", "tr_removalright", "tr_removalheight", "tr_fillmode", "tr_removalmode"})
            skv_par_set_visible(&set_, name, is(docsize, "auto"));
    }

    // Mode "1" only hides docsize and leaves its choices alone. The other modes set the choices
    // first and then show it.
    void document_mode() {
        if (!triggered(docmode, {docsize}))
            return;
        if (is(docmode, "1")) {
            show({docsize}, false);
            return;
        }
        if (is(docmode, "5") || is(docmode, "6")) {
            // Everything is disabled before the three sizes are enabled. The other way round,
            // nothing would be left to choose.
            skv_par_entry_disable_all_enum(docsize);
            enable(docsize, {"maxl", "maxp", "auto"});
            validate(docsize, "auto");
        } else {
            skv_par_entry_enable_all_enum(docsize);
        }
        show({docsize}, true);
    }

    // The compression depends on three settings, and a change to any of them starts the rule. Each
    // test names the other two as needed, so all three exist below this point.
    void pdf_compression() {
        if (!triggered(colormode, {fileformat, pdf_compr}) && !triggered(fileformat, {colormode, pdf_compr})
            && !triggered(pdf_compr, {colormode, fileformat}))
            return;
        show({pdf_compr}, is(fileformat, "pdf"));
        // For other formats the visibility of jpeg_quality stays as quality() left it.
        if (!is(fileformat, "pdf"))
            return;
        // Stays false for lineart, photo and indexed8, where jpeg is disabled, so the quality
        // settings are hidden for them.
        bool with_quality = false;
        if (is(colormode, "lineart")) {
            disable(pdf_compr, {"jpeg"});
            enable(pdf_compr, {"g4", "none"});
            validate(pdf_compr, "g4");
        } else if (is(colormode, "photo")) {
            disable(pdf_compr, {"jpeg"});
            enable(pdf_compr, {"g4", "none"});
            validate(pdf_compr, "none");
        } else if (is(colormode, "indexed8")) {
            disable(pdf_compr, {"jpeg", "g4"});
            enable(pdf_compr, {"none"});
            validate(pdf_compr, "none");
        } else {
            // Reached by the remaining modes, such as truecolor and grayscale.
            enable(pdf_compr, {"none", "jpeg"});
            disable(pdf_compr, {"g4"});
            validate(pdf_compr, "jpeg");
            if (!jpeg_quality)
                return;
            // Read after validate(), which may just have changed the value: a pdf with g4 that
            // turns to truecolor falls back to jpeg, and its quality must then show.
            with_quality = is(pdf_compr, "jpeg");
        }
        show({jpeg_quality, preview_jpeg_quality}, with_quality);
    }

    // Must stay declared ahead of the pointers below: members are initialised in this order, and
    // find() reads the set.
    skv_par_t &set_;
    bool only_changed_;

    // Borrowed from the set's list and looked up once. The object lives for a single
    // skv_par_check, so the entries must not be removed while apply() runs.
    entry *dpi_mode = find("dpi_mode"), *dpi = find("dpi");
    entry *colormode = find("colormode"), *fileformat = find("fileformat");
    entry *tiff_compr = find("tiff_compr"), *pdf_compr = find("pdf_compr");
    entry *jpeg_quality = find("jpeg_quality"), *preview_jpeg_quality = find("preview_jpeg_quality");
    entry *docsize = find("docsize"), *docheight = find("docheight"), *docmode = find("docmode");
    entry *xmp = find("xmp"), *invert = find("invert"), *despeckle = find("despeckle");
    entry *dyn_bright = find("dyn_bright"), *aexp = find("aexp"), *aexp_black = find("aexp_black");
};

using update_list = std::vector<skv_par_update_t>;

// A registration is identified by function and data together, so one function may be registered
// for several windows.
update_list::iterator find_update(update_list &list, int (*func)(skv_par_t *, void *), void *data) {
    return std::find_if(list.begin(), list.end(), [&](const skv_par_update_t &update) {
        return update.func == func && update.data == data;
    });
}

// `list` is a pointer to member, so that one body serves both lists. A duplicate is logged and not
// added, yet the result is 0, and the callback still runs once per update.
int add_update(skv_par_t *set, update_list skv_par_t::*list, int (*func)(skv_par_t *, void *), void *data) {
    if (!set) {
        LogPrint(1, "skv_par_set_update_func: ERROR skv null ptr\n");
        return 1;
    }
    if (find_update(set->*list, func, data) != (set->*list).end())
        LogPrint(1, "skv_par_set_update_func: WARNING double func && data\n");
    else
        (set->*list).push_back({func, data});
    return 0;
}

int remove_update(skv_par_t *set, update_list skv_par_t::*list, int (*func)(skv_par_t *, void *),
                  void *data) {
    if (!set)
        return 1;
    // Removing something that was never registered, or was removed already, also counts as
    // success.
    if (auto at = find_update(set->*list, func, data); at != (set->*list).end())
        (set->*list).erase(at);
    return 0;
}

// A call may remove itself and others, such as those of a window that closes.
void call_updates(skv_par_t &set, update_list &list) {
    // The loop walks over a copy, because erasing from the live list inside a callback would
    // invalidate its iterators. Callbacks added meanwhile are not called until the next update.
    for (const skv_par_update_t &update : update_list(list)) {
        // The live list is asked again before each call, since an earlier callback may have
        // removed this one and its data may be gone.
        if (!update.func || find_update(list, update.func, update.data) == list.end())
            continue;
        LogPrint(1, "skv_par_do_update: %p %p %p\n", static_cast<void *>(&set),
                 reinterpret_cast<void *>(update.func), update.data);
        update.func(&set, update.data);
    }
}

} // namespace

int skv_par_set_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data) {
    return add_update(set, &skv_par_t::update_list, func, data);
}

int skv_par_clr_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data) {
    return remove_update(set, &skv_par_t::update_list, func, data);
}

int skv_par_set_after_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data) {
    return add_update(set, &skv_par_t::after_update_list, func, data);
}

int skv_par_clr_after_update_func(skv_par_t *set, int (*func)(skv_par_t *, void *), void *data) {
    return remove_update(set, &skv_par_t::after_update_list, func, data);
}

// Switching the lock off does not run the updates that were skipped. The caller must ask for one.
int skv_par_set_update_lock(skv_par_t *set, int on) {
    if (!set)
        return 1;
    set->update_lock = on;
    return 0;
}

// Passing 0 for dirty keeps the marks that the entries already have.
int skv_par_do_update(skv_par_t *set, unsigned flags) {
    return skv_par_do_update_with_dirty_flags(set, flags, 0);
}

int skv_par_do_update_with_dirty_flags(skv_par_t *set, unsigned flags, unsigned dirty) {
    if (!set)
        return 1;
    // A locked set returns 0 as well, and its dirty marks stay for a later update.
    if (set->update_lock)
        return 0;
    LogPrint(1, "skv_par_do_update: entry\n");
    // Empty, and so no protection, if no shared_ptr owns the set.
    std::shared_ptr<skv_par_t> keep =
        set->weak_from_this().lock(); // a callback may drop the last other owner
    // Marking every entry makes the built-in rules run even when `flags` limits them to changed
    // settings.
    if (dirty) {
        for (const auto &entry : set->list)
            entry->dirty = int(dirty);
    }
    if (set->check_par) {
        LogPrint(1, "skv_par_do_update: par check\n");
        skv_par_check(set, flags);
    }
    // The check comes first so that callbacks see a consistent set. The second list starts when
    // the whole first list is done.
    call_updates(*set, set->update_list);
    call_updates(*set, set->after_update_list);
    // Cleared last, so that callbacks can still see what changed. Marks made by the callbacks
    // themselves go too, and an update started inside a callback clears them before the outer one
    // has finished.
    for (const auto &entry : set->list)
        entry->dirty = 0;
    LogPrint(1, "skv_par_do_update: exit\n");
    return 0;
}

// Nonzero `flags` limits the built-in rules to changed settings. If the set has a par_check, that
// decides instead, its result is returned and `flags` is not used.
int skv_par_check(skv_par_t *set, unsigned flags) {
    if (!set) {
        LogPrint(1, "skv_par_check: skv_par null ptr exit(1)\n");
        return 1;
    }
    if (set->par_check) {
        int result = skv_par_check_exec(set, SKV_PAR_CHECK_PARAMETER_CHECK);
        LogPrint(1, "skv_par_check: par check exit(2)\n");
        return result;
    }
    built_in_rules(*set, flags != 0).apply();
    return 0;
}
