// What the reader and the writer of configuration files share.
#pragma once

#include "base/text/tvk_lex.h"
#include "cfg/ktl_cfg.h"

enum : int {
    KTL_CFG_KW_VERSION = 20001,
    KTL_CFG_KW_VOID,
    KTL_CFG_KW_CHAR,
    KTL_CFG_KW_INT,
    KTL_CFG_KW_UINT,
    KTL_CFG_KW_INT64,
    KTL_CFG_KW_UINT64,
    KTL_CFG_KW_STRING,
    KTL_CFG_KW_DOUBLE,
    KTL_CFG_KW_GROUP,
    KTL_CFG_KW_LINGO,
    KTL_CFG_KW_CRYPT,
    KTL_CFG_KW_LINGO_GET,
    KTL_CFG_KW_LINGO_GET_STRING,
    KTL_CFG_KW_EDITABLE,
    KTL_CFG_KW_ENABLE,
    KTL_CFG_KW_DISABLE
};
const tvk_keytab_t &ktl_cfg_keywords();

// A new last item, whatever names the group holds already.
ktl_cfg_handle_t ktl_cfg_append(ktl_cfg_item_t &group, int typ, std::string name);
