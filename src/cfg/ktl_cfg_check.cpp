#include "cfg/ktl_cfg.h"

#include "base/core/log.h"

namespace {

// Which of two items of one name has to go. Null when that is not plain: a string and something else, or an
// empty string.
ktl_cfg_handle_t poorer(ktl_cfg_handle_t earlier, ktl_cfg_handle_t later) {
    if (earlier->typ != KTL_CFG_TYP_STRING)
        return later;
    const auto *first = std::get_if<std::string>(&earlier->data);
    const auto *second = std::get_if<std::string>(&later->data);
    if (later->typ != KTL_CFG_TYP_STRING || !first || !second || first->empty() || second->empty())
        return nullptr;
    return second->size() < first->size() ? later : earlier;
}

void check_group(ktl_cfg_handle_t group) {
    std::vector<ktl_cfg_handle_t> items, superfluous;
    ktl_cfg_group_foreach(group, nullptr, check_group);
    ktl_cfg_var_foreach(group, nullptr, [&](ktl_cfg_handle_t item) {
        if (item->typ != KTL_CFG_TYP_VOID)
            items.push_back(item);
    });
    for (std::size_t later = 1; later < items.size(); later++) {
        for (std::size_t earlier = 0; earlier < later; earlier++) {
            const char *name = items[later]->id.c_str();
            if (items[earlier]->id != items[later]->id)
                continue;
            LogPrint(1, "check_doublette_foreach: Doublette found >%s<\n", name);
            dbg_printf("check_doublette_foreach: Doublette found >%s<\n", name);
            if (ktl_cfg_handle_t item = poorer(items[earlier], items[later]))
                superfluous.push_back(item);
        }
    }
    for (ktl_cfg_handle_t item : superfluous)
        item->deleted = 1;
}

} // namespace

int ktl_cfg_check(cstr file) {
    std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open(file, 0);
    if (!cfg)
        return KTL_CFG_OK;
    ktl_cfg_check_doublette(cfg.get());
    return ktl_cfg_write(cfg.get());
}

int ktl_cfg_check_doublette(ktl_cfg_t *cfg) {
    if (!cfg)
        return 1;
    check_group(&cfg->item);
    return 0;
}
