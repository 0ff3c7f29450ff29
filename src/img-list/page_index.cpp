#include "img-list/page_index.h"

#include "base/core/log.h"
#include "base/files/path.h"
#include "cfg/ktl_cfg_tools.h"
#include "img-list/page_files.h"
#include "img-name/name.h"

#include <map>

using namespace ktl::pages;

namespace {

constexpr const char *counting = "__func_page_indexe__";

// A page's values, or the job's start values.
class value_file {
public:
    value_file(std::shared_ptr<ktl_cfg_t> cfg, cstr templ) : cfg_(std::move(cfg)), templ_(templ.str()) {}

    ktl_cfg_t *cfg() const { return cfg_.get(); }
    ktl_cfg_handle_t find(cstr group) const {
        return cfg_ ? ktl_cfg_search_item(&cfg_->item, ktl_cfg_build_name({templ_, group})) : nullptr;
    }
    ktl_cfg_handle_t make(cstr group) const {
        return ktl_cfg_get_add_group(&cfg_->item, ktl_cfg_build_name({templ_, group}));
    }
    // A variable of the job, such as its title, may be asked for on the pages too. It keeps the job's value
    // where a page has none.
    void load(name_t &name, std::uint32_t classes) const {
        constexpr std::uint32_t of_pages =
            NAME_SYM_PERSISTENT | NAME_SYM_LOCAL | NAME_SYM_EVOLVING | NAME_SYM_PREVIOUS;
        std::vector<std::pair<name_sym_t *, std::string>> kept;
        for (const auto &[id, value] : values("persistent")) {
            name_sym_t *sym = name_sym_get(name, id);
            if (!sym || sym->typ != NAME_SYM_TYP_STR || sym->flags & of_pages)
                continue;
            name.set_by_pages.insert(id);
            if (const auto *text = std::get_if<std::string>(&value); !text || text->empty())
                kept.emplace_back(sym, sym->text);
        }
        if (cfg_)
            ktl_cfg_values_to_symtab(cfg_.get(), templ_, name, classes);
        for (auto &[sym, text] : kept)
            sym->text = text;
    }
    // The plain items of a group by their names.
    std::map<std::string, ktl_cfg_value_t> values(cstr group) const {
        std::map<std::string, ktl_cfg_value_t> all;
        if (ktl_cfg_handle_t items = find(group))
            for (const auto &item : items->items)
                all[item->id] = item->data;
        return all;
    }
    // Takes over a group of another file, but for the items that the group `except` names.
    void take(const value_file &other, cstr group, ktl_cfg_handle_t except = nullptr) const {
        if (ktl_cfg_handle_t items = other.find(group))
            for (const auto &item : items->items)
                if (item->typ != KTL_CFG_TYP_GROUP && !(except && ktl_cfg_search_child(except, item->id)))
                    ktl_cfg_id_set(make(group), item->id, item->typ, item->data);
    }
    bool is_typed(cstr variable) const {
        ktl_cfg_handle_t typed = find("typed");
        return typed && ktl_cfg_search_child(typed, variable);
    }
    bool set_typed(const ktl_cfg_item_t &value) const {
        return ktl_cfg_id_set(make("persistent"), value.id, value.typ, value.data) == 0
               && ktl_cfg_id_set_int(make("typed"), value.id, 1) == 0;
    }

private:
    std::shared_ptr<ktl_cfg_t> cfg_;
    std::string templ_;
};

value_file read_page(const name_t &name, cstr templ, cstr image) {
    return {ktl_cfg_open_read(page_path(name.capture_path, page_file::cmd, image)), templ};
}

value_file read_start(const name_t &name) {
    return {ktl_cfg_open_read(gen_path({name.job_files_path, "page-index"})), name.active_template};
}

std::shared_ptr<ktl_cfg_t> open_for_change(cstr capture, cstr image) {
    const std::string path = page_path(capture, page_file::cmd, image);
    return !path.empty() && make_folder_for(capture, path) ? ktl_cfg_new(path, 0) : nullptr;
}

// Calls `change` for every persistent value that was typed on the page `image`. When one of the results is
// true the values of the page `next` are written, and the result is true.
bool change_next(cstr capture, cstr image, cstr next,
                 const std::function<bool(const value_file &next, const ktl_cfg_item_t &typed)> &change) {
    const std::shared_ptr<ktl_cfg_t> source = ktl_cfg_open_read(page_path(capture, page_file::cmd, image));
    std::shared_ptr<ktl_cfg_t> target;
    bool changed = false;
    auto change_group = [&](ktl_cfg_handle_t templ) {
        const value_file typed(source, templ->id);
        for (const auto &[variable, flag] : typed.values("typed"))
            if (ktl_cfg_handle_t value = typed.find("persistent." + variable)) {
                target = target ? target : open_for_change(capture, next);
                changed |= target && !target->error && change({target, templ->id}, *value);
            }
    };
    if (source)
        ktl_cfg_group_foreach(&source->item, nullptr, change_group);
    if (changed && ktl_cfg_write(target.get()) != 0)
        LogPrint(1, "page_index: ERROR write the values of %s\n", next.c_str());
    return changed;
}

// X_previous takes what X holds now.
void keep_as_previous(name_t &name) {
    constexpr std::string_view suffix = "_previous";
    for (name_sym_t &copy : name.symbols)
        if (copy.flags & NAME_SYM_PREVIOUS && copy.key.ends_with(suffix))
            if (name_sym_t *source = name_sym_get(name, copy.key.substr(0, copy.key.size() - suffix.size())))
                if (std::optional<name_value_t> value = name_sym_value(*source))
                    name_sym_set(name, &copy, *value);
}

} // namespace

bool page_index_is_used(name_t &name) {
    // Typed variables give the function no body, but bring a form, and their values are carried on too.
    return name.user_page_indexe || name_function_has_body(name, counting)
           || std::ranges::any_of(name.symbols,
                                  [](auto &symbol) { return symbol.flags & NAME_SYM_PREVIOUS; });
}

bool page_index_step(name_t &name, cstr previous, cstr image, int place) {
    if (!page_index_is_used(name))
        return true;
    const std::string &templ = name.active_template;
    const value_file before = previous.empty() ? read_start(name) : read_page(name, templ, previous);
    const value_file own(open_for_change(name.capture_path, image), templ);
    if (!own.cfg()) {
        LogPrint(1, "page_index_step: ERROR open the values of %s\n", image.c_str());
        return false;
    }
    auto stored = [&] {
        return std::array{own.values("persistent"), own.values("local"), own.values("evolving"),
                          own.values("previous")};
    };
    const auto old_values = stored();
    if (!own.find("local"))
        own.take(read_start(name), "local");
    own.take(before, "persistent", own.find("typed"));

    // Whatever ran before, and in whichever order, must not show in the result.
    name_sym_default_values(name, NAME_SYM_EVOLVING | NAME_SYM_PERSISTENT | NAME_SYM_LOCAL);
    before.load(name, NAME_SYM_EVOLVING | NAME_SYM_PERSISTENT | NAME_SYM_LOCAL);
    keep_as_previous(name);
    name_sym_default_values(name, NAME_SYM_LOCAL);
    own.load(name, NAME_SYM_PERSISTENT | NAME_SYM_LOCAL);
    name.image_pos = place - 1;
    name_sym_put_val(name, "image_pos", place - 1);
    name.error = NAME_ERR_NONE;
    for (const char *function : {counting, "__func_user_page_indexe__"})
        if (!name.error && name_has_function(name, function))
            name_exec(name, function);
    if (name.error == NAME_ERR_STOPPED) // the page keeps the values that it had
        return false;

    ktl_cfg_values_from_symtab(*own.cfg(), templ, name, NAME_SYM_EVOLVING | NAME_SYM_PREVIOUS);
    if (stored() == old_values || ktl_cfg_write(own.cfg()) == 0)
        return !name.error;
    LogPrint(1, "page_index_step: ERROR write the values of %s\n", image.c_str());
    return false;
}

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
    read_page(name, templ, image)
        .load(name, NAME_SYM_EVOLVING | NAME_SYM_PERSISTENT | NAME_SYM_LOCAL | NAME_SYM_PREVIOUS);
}

bool page_index_edit(cstr capture, cstr templ, cstr image, const std::function<void(ktl_cfg_t &)> &store) {
    const value_file own(open_for_change(capture, image), templ);
    if (!own.cfg() || own.cfg()->error)
        return false;
    std::map<std::string, ktl_cfg_value_t> old_values = own.values("persistent");
    store(*own.cfg());
    for (const auto &[variable, value] : own.values("persistent"))
        if (old_values[variable] != value)
            ktl_cfg_id_set_int(own.make("typed"), variable, 1);
    return ktl_cfg_write(own.cfg()) == 0;
}

bool page_index_hand_on(cstr capture, cstr from, cstr next) {
    return change_next(capture, from, next, [](const value_file &own, const ktl_cfg_item_t &typed) {
        return !own.is_typed(typed.id) && own.set_typed(typed);
    });
}

void page_index_take_back(cstr capture, cstr to, cstr next) {
    change_next(capture, to, next, [](const value_file &own, const ktl_cfg_item_t &typed) {
        return own.is_typed(typed.id) && own.values("persistent")[typed.id] == typed.data
               && ktl_cfg_delete_item_by_id(own.find("typed"), typed.id) == 0;
    });
}

void page_index_hold(cstr capture, cstr added, cstr next) {
    change_next(capture, added, next, [](const value_file &own, const ktl_cfg_item_t &typed) {
        ktl_cfg_handle_t present = own.find("persistent." + typed.id);
        return present && !own.is_typed(typed.id) && present->data != typed.data && own.set_typed(*present);
    });
}
