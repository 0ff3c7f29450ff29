/*
 * Carries typed and counted variables from page to page, each page having a configuration file
 * with a group per template. A step takes the values of the page before, or the job's start values
 * for the first page, merges them with what was typed on the page itself, runs the numbering
 * functions and stores the outcome. The subgroup "typed" marks persistent values that begin on a
 * page; unmarked ones are copies that the next step renews. Editing, removing and inserting pages
 * change these files alone, so inherited values on the pages behind stay as they were until a step
 * runs for them.
 */
#include "img-list/page_index.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "common/ktl_home.h"
#include "img-list/page_files.h"
#include "img-name/index/index_list.h"
#include "img-name/name.h"

#include <map>
#include <ranges>

using namespace ktl::pages;

namespace {

constexpr const char *counting = "__func_page_indexe__";
// A step stores these classes before the functions run, and the evolving and previous ones
// afterwards.
constexpr std::uint32_t typed_classes = NAME_SYM_PERSISTENT | NAME_SYM_LOCAL;
constexpr std::uint32_t page_classes = typed_classes | NAME_SYM_EVOLVING | NAME_SYM_PREVIOUS;

// Two local values make a counter begin anew: "__X_on__" and "__X_start__" are the parts of "__X". Any other
// variable is a whole by itself.
std::string_view without_part(std::string_view variable) {
    // "__X_on__" loses its last five characters and gives "__X". Callers compare the result with
    // the argument to tell a counter's part from a whole variable. The view points into the
    // argument, which has to outlive it.
    for (std::string_view part : {"_on__", "_start__"})
        if (variable.starts_with("__") && variable.ends_with(part))
            return variable.substr(0, variable.size() - part.size());
    return variable;
}

bool is_empty(const ktl_cfg_value_t &value) {
    return value == ktl_cfg_value_t() || value == ktl_cfg_value_t("");
}

bool is_same(const ktl_cfg_value_t &a, const ktl_cfg_value_t &b) {
    return a == b || (is_empty(a) && is_empty(b));
}

// What a variable makes of a value that was typed while it was of the other type. None when it cannot hold
// it.
std::optional<ktl_cfg_value_t> converted(const ktl_cfg_value_t &value, bool to_number) {
    // A number 12 becomes "12" and the text "12" becomes 12. Nothing typed becomes 0 for a number
    // and stays empty for a text. Only a text that parse_int() refuses, such as "xii", gives no
    // result.
    const auto *number = std::get_if<std::int64_t>(&value);
    if (!to_number)
        return number ? std::to_string(*number) : value;
    if (number || is_empty(value))
        return number ? *number : std::int64_t(0);
    const auto *text = std::get_if<std::string>(&value);
    const std::optional<int> read = text ? ktl::parse_int<int>(*text) : std::nullopt;
    return read ? std::optional<ktl_cfg_value_t>(std::int64_t(*read)) : std::nullopt;
}

// A page's values, or the job's start values.
class value_file {
public:
    // The configuration may be null, as when a page has no file: find() and values() then come
    // back empty. set() dereferences it, so whoever changes values has to test cfg() first.
    value_file(std::shared_ptr<ktl_cfg_t> cfg, cstr templ) : cfg_(std::move(cfg)), templ_(templ.str()) {}

    ktl_cfg_t *cfg() const { return cfg_.get(); }
    const std::string &templ() const { return templ_; }
    ktl_cfg_handle_t find(cstr group) const {
        return cfg_ ? ktl_cfg_search_item(&cfg_->item, ktl_cfg_build_name({templ_, group})) : nullptr;
    }
    ktl_cfg_handle_t find(cstr group, cstr variable) const {
        return ktl_cfg_search_child(find(group), variable);
    }
    // Const because it changes the shared configuration and not this object: every value_file made
    // from the same configuration sees the new value. An item of the other type is marked as
    // deleted first, so that the variable goes on with one of the type asked for.
    void set(cstr group, cstr variable, int typ, const ktl_cfg_value_t &value) const {
        ktl_cfg_handle_t items = ktl_cfg_get_add_group(&cfg_->item, ktl_cfg_build_name({templ_, group}));
        if (ktl_cfg_handle_t old = ktl_cfg_search_child(items, variable); old && old->typ != typ)
            old->deleted = 1;
        ktl_cfg_id_set(items, variable, typ, value);
    }
    void remove(cstr group, cstr variable) const {
        if (ktl_cfg_handle_t item = find(group, variable))
            item->deleted = 1;
    }
    // A variable of the job, such as its title, may be asked for on the pages too. It keeps the job's value
    // where a page has none.
    void load(name_t &name, std::uint32_t classes) const {
        // The texts are saved before ktl_cfg_values_to_symtab() writes into the symbols, and put
        // back where the page's item is empty. A job title "A" thus stays "A" on a page whose own
        // title is empty.
        std::vector<std::pair<name_sym_t *, std::string>> kept;
        for (const auto &[id, value] : values("persistent")) {
            name_sym_t *sym = name_sym_get(name, id);
            if (!sym || sym->typ != NAME_SYM_TYP_STR || sym->flags & page_classes)
                continue;
            name.set_by_pages.insert(id);
            if (is_empty(value))
                kept.emplace_back(sym, sym->text);
        }
        if (cfg_)
            ktl_cfg_values_to_symtab(cfg_.get(), templ_, name, classes);
        for (auto &[sym, text] : kept)
            sym->text = text;
    }
    // The plain items of a group by their names. An empty text is read back as none.
    std::map<std::string, ktl_cfg_value_t> values(cstr group) const {
        // The result is a copy, so callers such as fit() may set and remove items of the group
        // while they go through it. Deleted items are passed over because remove() and set() just
        // mark them and leave them in place.
        std::map<std::string, ktl_cfg_value_t> all;
        if (ktl_cfg_handle_t items = find(group))
            for (const auto &item : items->items)
                if (!item->deleted)
                    all[item->id] = is_empty(item->data) ? ktl_cfg_value_t() : item->data;
        return all;
    }
    // Takes over a group of another file, but for the items that the group `except` names.
    void take(const value_file &other, cstr group, ktl_cfg_handle_t except) const {
        // Overwrites items of the same name and leaves those that the other file lacks. With the
        // "typed" group as `except`, the page's own values survive while the inherited ones are
        // renewed.
        if (ktl_cfg_handle_t items = other.find(group))
            for (const auto &item : items->items)
                if (item->typ != KTL_CFG_TYP_GROUP && !item->deleted
                    && !ktl_cfg_search_child(except, item->id))
                    set(group, item->id, item->typ, item->data);
    }
    // Takes what was typed before a variable changed its type. What it cannot hold counts as never typed.
    void fit(const name_t &name) const {
        for (const char *group : {"persistent", "local", "evolving", "previous"})
            for (const auto &[variable, value] : values(group)) {
                // Variables that the script does not know are left alone, as are those that
                // already have the right type.
                const name_sym_t *sym = name_sym_get(name, variable);
                const bool to_number = sym && sym->typ == NAME_SYM_TYP_INT;
                if (!sym || to_number == std::holds_alternative<std::int64_t>(value))
                    continue;
                // An empty value becomes the number 0 only if someone typed it; otherwise it is
                // dropped, or a page would show a 0 that nobody entered.
                const bool counts = !is_empty(value) || find("typed", variable);
                if (const auto fitting = counts ? converted(value, to_number) : std::nullopt) {
                    set(group, variable, to_number ? KTL_CFG_TYP_INT : KTL_CFG_TYP_STRING, *fitting);
                } else {
                    // The mark goes together with the value. Without it, take() fills the variable
                    // from the page before again.
                    remove(group, variable);
                    remove("typed", variable);
                }
            }
    }

    // A page keeps what it shows when a variable changes between persistent and local. The parts of a counter
    // mean something else then.
    void move_to_class(const name_sym_t &sym, bool was_persistent, const value_file &before) const {
        // `was_persistent` tells whether the page had the persistent item before take() ran. If
        // so, it is what the page showed and becomes its local value; if not, it has just come
        // from the page before and must go. Both items are looked up before either is changed.
        ktl_cfg_handle_t local = find("local", sym.key), persistent = find("persistent", sym.key);
        const bool is_whole = without_part(sym.key) == sym.key;
        if (sym.flags & NAME_SYM_LOCAL && !local && persistent) {
            if (was_persistent && is_whole)
                set("local", sym.key, persistent->typ, persistent->data);
            else // that of another page
                remove("persistent", sym.key);
        } else if (sym.flags & NAME_SYM_PERSISTENT && local) {
            // A local value becomes a typed one only where it differs from what would be
            // inherited. With 5 on the page before, a local 5 is simply dropped and a local 7
            // begins here. If nothing can be inherited, any value that is not empty begins here.
            // The local item goes in each case.
            ktl_cfg_handle_t inherited = before.find("persistent", sym.key);
            if (is_whole && (inherited ? !is_same(inherited->data, local->data) : !is_empty(local->data)))
                begin("persistent", sym.key, local->typ, local->data);
            remove("local", sym.key);
        }
    }

    // Each value is given with its template, group and type, so that it can be put into another
    // page's file as it is.
    std::vector<page_index_value> beginnings() const {
        std::vector<page_index_value> all;
        for (const char *group : {"persistent", "local"})
            for (const auto &[variable, value] : values(group))
                if (begins(group, variable))
                    all.push_back({templ_, group, variable, find(group, variable)->typ, value});
        return all;
    }
    // A persistent value begins where it has the mark. Among local ones only the parts of a
    // counter can begin, and both do as soon as either is something other than 0: with "__X_on__"
    // at 1 and "__X_start__" at 0, both are reported, so the pair travels together. Other local
    // variables belong to their page alone.
    bool begins(cstr group, cstr variable) const {
        if (group == "persistent")
            return find("typed", variable);
        const std::string counter(without_part(variable.view()));
        auto is_set = [&](const char *part) {
            ktl_cfg_handle_t value = find(group, counter + part);
            return value && value->data != ktl_cfg_value_t(std::int64_t(0));
        };
        return counter != variable.view() && (is_set("_on__") || is_set("_start__"));
    }
    // Notes a persistent value as typed on this page. Older programs also noted those without a text when
    // another one was typed, and such pages keep the names that this gave them.
    void begin(cstr group, cstr variable, int typ, const ktl_cfg_value_t &value) const {
        set(group, variable, typ, value);
        // Without this mark the next step would overwrite the value with that of the page before.
        if (group == "persistent")
            set("typed", variable, KTL_CFG_TYP_INT, std::int64_t(1));
    }

private:
    std::shared_ptr<ktl_cfg_t> cfg_;
    std::string templ_;
};

std::shared_ptr<ktl_cfg_t> open_page(cstr capture, cstr image) {
    return ktl_cfg_open_read(page_path(capture, page_file::cmd, image));
}

// The start values are laid out like those of a page, so they can stand in for the page before the
// first.
value_file read_start(cstr job_files_path, cstr templ) {
    return {ktl_cfg_open_read(gen_path({job_files_path, "page-index"})), templ};
}

// Null when the image has no path or its folder cannot be made. A configuration may also come with
// its `error` set, which change_page() and page_index_edit() test before they change anything.
std::shared_ptr<ktl_cfg_t> open_for_change(cstr capture, cstr image) {
    const std::string path = page_path(capture, page_file::cmd, image);
    return !path.empty() && make_folder_for(capture, path) ? ktl_cfg_new(path, 0) : nullptr;
}

// The values of all templates that a job has worked with.
std::vector<value_file> all_of(const std::shared_ptr<ktl_cfg_t> &cfg) {
    std::vector<value_file> files;
    if (cfg)
        ktl_cfg_group_foreach(&cfg->item, nullptr,
                              [&](ktl_cfg_handle_t templ) { files.emplace_back(cfg, templ->id); });
    return files;
}

// Writes the whole configuration with all its templates, so it does not matter which template
// `values` was made for.
bool write(const value_file &values, cstr image) {
    if (ktl_cfg_write(values.cfg()) == 0)
        return true;
    LogPrint(1, "page_index: ERROR write the values of %s\n", image.c_str());
    return false;
}

// Calls `change` for each value with those that the page has for its template, and writes them.
void change_page(cstr capture, cstr image, const std::vector<page_index_value> &values,
                 const std::function<void(const value_file &own, const page_index_value &value)> &change) {
    // With no values the file is not even opened, and no folder is made for it.
    const std::shared_ptr<ktl_cfg_t> cfg = values.empty() ? nullptr : open_for_change(capture, image);
    if (!cfg || cfg->error)
        return;
    for (const page_index_value &value : values)
        change({cfg, value.templ}, value);
    write({cfg, ""}, image);
}

void begin_on(cstr capture, cstr image, const std::vector<page_index_value> &values) {
    change_page(capture, image, values, [](const value_file &own, const page_index_value &value) {
        own.begin(value.group, value.variable, value.typ, value.value);
    });
}

std::vector<page_index_value> beginnings_of(cstr capture, cstr image) {
    std::vector<page_index_value> all;
    for (const value_file &own : all_of(open_page(capture, image)))
        std::ranges::move(own.beginnings(), std::back_inserter(all));
    return all;
}

// To what their declarations say; texts that a script computes begin empty.
void reset(name_t &name, std::uint32_t classes) {
    name_sym_default_values(name, classes);
    // Typed variables get their declared text back, while the others keep what the call above gave
    // them.
    for (name_sym_t &sym : name.symbols)
        if (sym.flags & typed_classes)
            sym.text = sym.default_text;
}

// X_previous takes what X holds now.
void keep_as_previous(name_t &name) {
    // For "no_previous" the nine characters of the suffix are cut off and the value of "no" is
    // copied. Where there is no such source, or it has no value, the copy stays as it is. The
    // values of the page before must be loaded at this moment.
    constexpr std::string_view suffix = "_previous";
    for (name_sym_t &copy : name.symbols)
        if (copy.flags & NAME_SYM_PREVIOUS && copy.key.ends_with(suffix))
            if (name_sym_t *source = name_sym_get(name, copy.key.substr(0, copy.key.size() - suffix.size())))
                if (std::optional<name_value_t> value = name_sym_value(*source))
                    name_sym_set(name, &copy, *value);
}

} // namespace

// A variable of the previous class is enough by itself, since a step has to fill it even when no
// function has a body.
bool page_index_is_used(name_t &name) {
    // Typed variables give the function no body, but bring a form, and their values are carried on too.
    return name.user_page_indexe || name_function_has_body(name, counting)
           || std::ranges::any_of(name.symbols,
                                  [](auto &symbol) { return symbol.flags & NAME_SYM_PREVIOUS; });
}

// First settles what the page's file holds, then runs the functions on the script's symbols, and
// stores their results last. Nothing reaches the disk before the final write, so an early return
// leaves the file as it was.
bool page_index_step(name_t &name, cstr previous, cstr image, int place) {
    if (!page_index_is_used(name))
        return true;
    const std::string &templ = name.active_template;
    const value_file before = previous.empty() ? read_start(name.job_files_path, templ)
                                               : value_file(open_page(name.capture_path, previous), templ);
    const value_file own(open_for_change(name.capture_path, image), templ);
    if (!own.cfg()) {
        LogPrint(1, "page_index_step: ERROR open the values of %s\n", image.c_str());
        return false;
    }
    auto stored = [&] {
        return std::array{own.values("persistent"), own.values("local"), own.values("evolving"),
                          own.values("previous")};
    };
    // Taken before fit(), so that a value converted to another type counts as a change and gets
    // written.
    const auto old_values = stored();
    // The values of `before` are fitted in memory and not written back; both files must have the
    // right types before they are merged.
    before.fit(name);
    own.fit(name);
    // Noted before take() adds the inherited values, because move_to_class() could not tell them
    // from the page's own afterwards.
    const auto persistent = own.values("persistent");
    own.take(before, "persistent", own.find("typed"));
    for (const name_sym_t &sym : name.symbols)
        if (sym.flags & typed_classes)
            own.move_to_class(sym, persistent.contains(sym.key), before);
    // The job's start values are read at most once, and only if a local variable still has no item
    // after the moves between classes.
    std::optional<value_file> start;
    for (const name_sym_t &sym : name.symbols)
        if (sym.flags & NAME_SYM_LOCAL && !own.find("local", sym.key)) {
            if (!start)
                start = read_start(name.job_files_path, templ);
            if (ktl_cfg_handle_t value = start->find("local", sym.key))
                own.set("local", sym.key, value->typ, value->data);
        }

    // Whatever ran before, and in whichever order, must not show in the result.
    reset(name, NAME_SYM_EVOLVING | typed_classes);
    before.load(name, NAME_SYM_EVOLVING | typed_classes);
    // Has to happen while the symbols hold the values of the page before. After the next two lines
    // the typed ones are those of this page, and X_previous would get the wrong page's value.
    // Evolving variables are not reset again, so the functions count on from them: if the page
    // before ended with 4, they find 4.
    keep_as_previous(name);
    reset(name, typed_classes);
    own.load(name, typed_classes);
    // Gives the file an item for every typed variable, declared defaults included. It comes before
    // the functions run, so what they assign to such a variable is not stored as if it had been
    // typed.
    ktl_cfg_values_from_symtab(*own.cfg(), templ, name, typed_classes);
    // Places count from 1 and positions from 0: the page at place 1 has position 0. The member and
    // the script's own variable are kept equal.
    name.image_pos = place - 1;
    name_sym_put_val(name, "image_pos", place - 1);
    name.error = NAME_ERR_NONE;
    // The user's function is skipped when the counting one has left an error.
    for (const char *function : {counting, "__func_user_page_indexe__"})
        if (!name.error && name_has_function(name, function))
            name_exec(name, function);
    if (name.error == NAME_ERR_STOPPED) // the page keeps the values that it had
        return false;

    ktl_cfg_values_from_symtab(*own.cfg(), templ, name, NAME_SYM_EVOLVING | NAME_SYM_PREVIOUS);
    // After an error other than a stop the values are still stored, yet the result is false. An
    // unchanged page is not written.
    return (stored() == old_values || write(own, image)) && !name.error;
}

// A `previous` of 0 means the first page. It gets a blank entry whose empty image name makes the
// step use the job's start values. An entry that cannot be read fails the step instead, so that
// counting does not begin anew in the middle of the list.
bool img_mng_file_list_nth_func(file_list_t &list, file_list_pos_t previous, file_list_pos_t slot,
                                name_t &name) {
    if (!page_index_is_used(name))
        return true;
    const int place = list.nth.nth;
    const auto before = previous ? img_list_get_entry(list, previous) : img_list_entry_t{};
    const auto page = img_list_get_entry(list, slot);
    return before && page && page_index_step(name, before->image.str(), page->image.str(), place);
}

void page_indexe_read_result(name_t &name, cstr templ, cstr image) {
    const value_file own(open_page(name.capture_path, image), templ);
    // Leaves before the reset, so the symbols keep what they hold when the page has no file.
    if (!own.cfg())
        return;
    reset(name, page_classes); // what it lacks is not that of the page before
    own.load(name, page_classes);
}

// `store` fills a configuration in memory, so that just what was typed gets the mark, and not all
// that the page has inherited. A cleared field arrives as an item without a value and is marked
// too, which makes the emptiness hold from this page on.
bool page_index_edit(cstr capture, cstr templ, cstr image, const std::function<void(ktl_cfg_t &)> &store) {
    const value_file own(open_for_change(capture, image), templ), typed(std::make_shared<ktl_cfg_t>(), templ);
    if (!own.cfg() || own.cfg()->error)
        return false;
    store(*typed.cfg());
    for (const char *group : {"persistent", "local"})
        for (const auto &[variable, value] : typed.values(group))
            own.begin(group, variable, typed.find(group, variable)->typ, value);
    return write(own, image);
}

// Without a source file there is nothing to copy, which counts as success and leaves the target
// alone. Removing the parts of counters changes the source in memory only, as it is not written
// back. Persistent values are not copied.
bool page_index_copy_local(cstr from, cstr to) {
    const std::shared_ptr<ktl_cfg_t> values = ktl_cfg_open_read(from);
    if (!values)
        return true;
    const std::shared_ptr<ktl_cfg_t> copy = ktl_cfg_new(to, 0);
    for (const value_file &source : all_of(values)) {
        for (const auto &[variable, value] : source.values("local"))
            if (without_part(variable) != variable) // a counter's start, or that it has none here
                source.remove("local", variable);
        value_file(copy, source.templ()).take(source, "local", nullptr);
    }
    return write({copy, ""}, to);
}

// What `next` begins by itself wins. A counter is judged as a whole: if `next` has "__X_on__" at
// 1, it takes neither part of "__X" from the page that goes. The caller has to keep the result,
// since page_index_take_back() needs it for undoing this.
std::vector<page_index_value> page_index_hand_on(cstr from, cstr gone, cstr capture, cstr next) {
    if (next.empty())
        return {};
    std::vector<page_index_value> taken = beginnings_of(from, gone);
    std::erase_if(taken, [cfg = open_page(capture, next)](const page_index_value &value) {
        return value_file(cfg, value.templ).begins(value.group, value.variable);
    });
    begin_on(capture, next, taken);
    return taken;
}

void page_index_take_back(cstr capture, cstr next, const std::vector<page_index_value> &taken) {
    std::vector<page_index_value> unchanged = taken;
    // A counter is given back whole or not at all. If "__X_on__" 1 and "__X_start__" 5 were taken
    // and the start is now 7, both stay. The parts are looked up in `taken` because `unchanged` is
    // being rearranged while this runs.
    std::erase_if(unchanged, [&, cfg = open_page(capture, next)](const page_index_value &value) {
        return std::ranges::any_of(taken, [&](const page_index_value &part) {
            ktl_cfg_handle_t present = value_file(cfg, part.templ).find(part.group, part.variable);
            return without_part(part.variable) == without_part(value.variable)
                   && !(present && is_same(present->data, part.value));
        });
    });
    change_page(capture, next, unchanged, [](const value_file &own, const page_index_value &value) {
        // For a persistent value losing the mark is enough, as the next step replaces the value
        // with the inherited one. The parts of a counter are set to 0 and not removed: for a
        // missing local item the step would fetch the job's start value, and the counter might
        // begin here again.
        own.remove("typed", value.variable);
        if (value.group == "local")
            own.set(value.group, value.variable, value.typ, std::int64_t(0));
    });
}

// Without this, a persistent value typed on the added page would flow on into the pages behind it.
// Starts of counters are left out, as are values that `next` begins by itself.
void page_index_hold(cstr capture, cstr added, cstr next, const std::vector<std::string> &before) {
    std::vector<page_index_value> held = beginnings_of(capture, added);
    std::erase_if(held, [cfg = open_page(capture, next)](const page_index_value &value) {
        return value.group != "persistent"
               || value_file(cfg, value.templ).begins(value.group, value.variable);
    });
    for (page_index_value &value : held) {
        // What a page has in its file may be out of date: the value is that of the page where it begins.
        value_file source = read_start(gen_path({capture, "job", value.templ}), value.templ);
        // Goes backwards to the nearest page where the value begins: if it was typed on the first
        // and third of three pages, that of the third counts. Where none has it, the job's start
        // value remains.
        for (const std::string &image : before | std::views::reverse)
            if (const value_file page(open_page(capture, image), value.templ);
                page.begins(value.group, value.variable)) {
                source = page;
                break;
            }
        ktl_cfg_handle_t present = source.find(value.group, value.variable);
        // If the source has no such item, `next` gets an empty value that is marked as typed, so
        // it does not inherit that of the added page.
        value.value = present ? present->data : ktl_cfg_value_t();
    }
    if (!next.empty())
        begin_on(capture, next, held);
}

// Only a change to a number can lose texts; for any other type the result is empty. If the third
// page has "xii", the result has "3: xii", while "12" is not reported because it can be converted.
std::vector<std::string> page_index_lost(cstr capture, cstr templ, cstr variable, int data_typ) {
    std::vector<std::string> lost;
    const std::unique_ptr<file_list_t> list = img_list_open(ktl_gen_file_list_path(capture));
    const auto pages = list ? img_list_get_pages(*list) : std::nullopt;
    for (int place = 0; const img_list_page_t &page : pages.value_or(std::vector<img_list_page_t>())) {
        place++;
        const value_file own(open_page(capture, page.entry.image.str()), templ);
        ktl_cfg_handle_t value = own.find("local", variable);
        // A persistent text is reported just where it was typed; otherwise every page that
        // inherited it would be listed too.
        if (!value && own.begins("persistent", variable))
            value = own.find("persistent", variable);
        if (value && !converted(value->data, data_typ == INDEX_DATA_INT))
            lost.push_back(std::to_string(place) + ": " + std::get<std::string>(value->data));
    }
    return lost;
}
