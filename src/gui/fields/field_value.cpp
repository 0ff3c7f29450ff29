/*
 * Moves a field's value between field_value_t and a configuration, a symbol of the environment or
 * the shared counter files. Loading fills value and value_org, and storing compares the two to
 * learn whether the operator changed anything, so a store relies on the load before it. Keys are
 * put together from the field's groups and var, with extra items for a counter's switch and start
 * and for the previous value. A new job draws its number while it is loaded, which changes the
 * shared file at once.
 */
#include "gui/fields/field_value.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/path.h"
#include "common/ktl_env.h"
#include "common/shared_files.h"

namespace {

std::string key_of(const field_value_t &field) {
    return field.group0 + field.group + field.var;
}

// With group0 "a.", group "b.", var "c" and suffix "_on__" the key is "a.b.__c_on__". An empty var
// drops the leading underscores as well: "a.b._on__".
std::string hidden_key(const field_value_t &field, const std::string &group, const char *suffix) {
    return field.group0 + group + (field.var.empty() ? "" : "__") + field.var + suffix;
}

std::string on_key(const field_value_t &field) {
    return hidden_key(field, field.group_on, "_on__");
}

std::string start_key(const field_value_t &field) {
    return hidden_key(field, "local.", "_start__");
}

// The field's own group is left out: group0 "a.", group "b." and var "c" give
// "a.previous.c_previous".
std::string previous_key(const field_value_t &field) {
    return field.group0 + "previous." + field.var + "_previous";
}

// Sets the shared counter to what `next` makes of its number, of none when it is new, while no other program
// does. What it holds then.
std::optional<int> change_job_counter(const std::string &key,
                                      const std::function<int(std::optional<int> now)> &next) {
    // A job file can bring any name.
    if (KTL_ENV && !key.empty() && key.find_first_of("/\\") == key.npos && key.find("..") == key.npos) {
        // The key names both the file and the item in it, hence the ban on separators and ".."
        // above.
        const std::string file = gen_path({KTL_ENV->path_cfg_job_counter, key});
        // In the counters' folder, which workstations may share. One on the folder would hold on this only.
        const std::unique_ptr<tvk_lock_t> turn = ktl::wait_for_lock(KTL_ENV->path_cfg_job_counter + "/.");
        // The lock is held until the function returns, so reading, changing and writing are one
        // step. When the lock failed, the file is not even opened.
        if (auto cfg = turn->error ? nullptr : ktl_cfg_new(file, 0); cfg && !cfg->error) {
            // A stored 0 is a number, a missing item is none: `next` needs the difference to begin
            // a counter.
            const bool is_new = !ktl_cfg_search_item(&cfg->item, key);
            const int number =
                next(is_new ? std::nullopt : std::optional(ktl_cfg_id_get_int(&cfg->item, key, 0)));
            if (ktl_cfg_id_set_int(&cfg->item, key, number) == 0 && ktl_cfg_write(cfg.get()) == 0)
                return number;
        }
    }
    LogPrint(1, "scr_cfg: ERROR job counter >%s<\n", key.c_str());
    return std::nullopt;
}

// Fails without an environment, or when the symbol is empty and no default symbol is named.
// value_org keeps the symbol's own text, so a default used in its place counts as changed, and
// field_value_store writes it to the symbol.
bool load_symbol(field_value_t &field) {
    if (!KTL_ENV)
        return false;
    field.value_org = ktl_env_get(nullptr, field.var);
    if (!field.default_var.empty())
        field.value_default = ktl_env_get(nullptr, field.default_var);
    else if (field.value_org.empty())
        return false;
    field.value = field.value_org.empty() ? field.value_default : field.value_org;
    return true;
}

// A new counter begins at the default itself: with default "100" the first job gets 100 and the
// next 101. After a failure the job goes on with 0, and lacks_number tells that 0 from a real one.
int next_job_number(field_value_t &field) {
    const std::optional<int> number = change_job_counter(key_of(field), [&](std::optional<int> now) {
        // Added as unsigned because an overflow of int is undefined; the largest int wraps to the
        // smallest.
        return now ? int(unsigned(*now) + 1) : field_number(field.value_default);
    });
    field.lacks_number = !number;
    return number.value_or(0);
}

// For a new job counter each call uses up a number. Number types give a text even for a missing
// item, so the fallback to the default text in field_value_load concerns the other types.
std::string stored_text(field_value_t &field, ktl_cfg_handle_t root, bool edit_mode) {
    const std::string key = key_of(field);
    switch (field.typ) {
    case SCR_CFG_TYP_INT:
    case SCR_CFG_TYP_RANGE:
    case SCR_CFG_TYP_COUNTER:
        return std::to_string(ktl_cfg_id_get_int(root, key, field_number(field.value_default)));
    case SCR_CFG_TYP_JOB_COUNTER:
        return std::to_string(edit_mode ? ktl_cfg_id_get_int(root, key, 0) : next_job_number(field));
    case SCR_CFG_TYP_CRYPT:
        return ktl_cfg_id_get_crypt(root, key, nullptr);
    default:
        return ktl_cfg_id_get_str(root, key, "");
    }
}

} // namespace

int field_number(cstr text) {
    return ktl::read_c_int(text, 10).value_or(0);
}

bool field_value_load(field_value_t &field, ktl_cfg_t *cfg, bool edit_mode) {
    if (field.ktl_env_var)
        return load_symbol(field);
    if (!cfg || field.typ == SCR_CFG_TYP_SEPARATOR)
        return false;
    if (field.typ == SCR_CFG_TYP_COUNTER) {
        field.value_on = ktl_cfg_id_get_int(&cfg->item, on_key(field), 0) != 0;
        field.value_start = ktl_cfg_id_get_int(&cfg->item, start_key(field), 0);
    }
    // Who clears a field of a job or page that exists means that it is empty. What a template stores empty
    // was never filled in.
    const bool is_cleared = edit_mode && ktl_cfg_search_item(&cfg->item, key_of(field));
    std::string text = stored_text(field, &cfg->item, edit_mode);
    // Both get the same text, so an untouched default is no change. With default "A4" and an item
    // stored empty, a new job gets "A4" and an edited one "".
    field.value = field.value_org = text.empty() && !is_cleared ? field.value_default.value_or("") : text;
    return true;
}

bool field_value_store(field_value_t &field, ktl_cfg_t *cfg, bool edit_mode) {
    const std::string text = field.value.value_or("");
    const bool is_changed = text != field.value_org;
    if (field.ktl_env_var) { // it was loaded expanded: an unchanged one keeps its "$(NAME)"
        if (is_changed && ktl_env_set(nullptr, SYM_PATH, field.var, text) != 0)
            return false;
        // Reached after success only, so a failed write still counts as a change next time.
        field.value_org = text;
        return true;
    }
    if (!cfg || field.typ == SCR_CFG_TYP_SEPARATOR)
        return true;

    // An item of another type is left over from a variable that the operator has redefined.
    auto set = [&](const std::string &key, int typ, const ktl_cfg_value_t &value) {
        // A group found under the key is not deleted, and the store fails.
        int error = ktl_cfg_id_set(&cfg->item, key, typ, value);
        if (error == KTL_CFG_ERR_TYP && ktl_cfg_search_item(&cfg->item, key)->typ != KTL_CFG_TYP_GROUP) {
            ktl_cfg_delete_item_by_id(&cfg->item, key);
            error = ktl_cfg_id_set(&cfg->item, key, typ, value);
        }
        return error == 0;
    };
    auto set_int = [&](const std::string &key, int number) {
        return set(key, KTL_CFG_TYP_INT, std::int64_t{number});
    };
    const std::string key = key_of(field);
    const int number = field_number(text);
    switch (field.typ) {
    case SCR_CFG_TYP_INT:
    case SCR_CFG_TYP_RANGE:
        return set_int(key, number) && set_int(previous_key(field), number);
    // The counter's number depends on page_indexe_init, its copy under "previous." does not. The
    // chain stops at the first failure, and what was set before it stays set.
    case SCR_CFG_TYP_COUNTER:
        return (!field.page_indexe_init || set_int(key, number)) && set_int(on_key(field), field.value_on)
               && set_int(start_key(field), field.value_start) && set_int(previous_key(field), number);
    case SCR_CFG_TYP_JOB_COUNTER:
        // A corrected number is for this job alone when others have drawn theirs since: they would be given
        // twice.
        if (!edit_mode && is_changed && !change_job_counter(key, [&](std::optional<int> now) {
                // Say the job drew 41 and the operator makes it 50. A counter still at 41 becomes
                // 50, and the next job gets 51; one that has moved on to 43 stays at 43.
                return now && *now != field_number(field.value_org) ? *now : number;
            }))
            return false;
        // From here on the corrected text is the original, so storing it again leaves the shared
        // counter alone.
        field.value_org = text;
        return set_int(key, number);
    case SCR_CFG_TYP_CRYPT:
        return set(key, KTL_CFG_TYP_CRYPT, text);
    default:
        return set(key, KTL_CFG_TYP_STRING, text) && set(previous_key(field), KTL_CFG_TYP_STRING, text);
    }
}

std::string field_fill_template(cstr data, cstr value) {
    std::string filled;
    bool is_placed = false;
    for (std::string_view rest = data.view(); !rest.empty();) {
        // The exchange runs only at a "%s", so the first takes the value and later ones are copied
        // as they stand. "%%" is used up as a pair, so "%%s" gives a plain "%s". With value "5",
        // "a %s %% %s" becomes "a 5 % %s".
        const bool is_value = rest.starts_with("%s") && !std::exchange(is_placed, true);
        filled += is_value ? value.view() : rest.substr(0, 1);
        rest.remove_prefix(is_value || rest.starts_with("%%") ? 2 : 1);
    }
    return filled;
}
