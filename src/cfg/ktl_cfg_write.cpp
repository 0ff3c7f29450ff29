#include "cfg/ktl_cfg_text.h"

#include "base/core/log.h"
#include "base/core/numbers.h"
#include "base/formats/ktl_crypt.h"
#include "base/text/lex_text.h"

#include <cinttypes>
#include <cmath>

namespace {

struct writer {
    std::FILE *fp;
    int groups = 0, elements = 0;

    void items(const ktl_cfg_item_t &group, int indent) {
        for (const std::unique_ptr<ktl_cfg_item_t> &item : group.items) {
            // A deleted item leaves its blanks behind.
            std::fprintf(fp, "%*s", indent, "");
            if (item->deleted)
                continue;
            elements++;
            write(*item, indent);
        }
    }

    void write(const ktl_cfg_item_t &item, int indent) {
        std::string name = lex_name(item.id, ktl_cfg_keywords());
        const char *id = name.c_str();
        int id_length = int(name.size());
        const auto *integer = std::get_if<std::int64_t>(&item.data);
        std::int64_t number = integer ? *integer : 0;
        switch (item.typ) {
        case KTL_CFG_TYP_VOID:
            std::fprintf(fp, "void %s\n", id);
            break;
        case KTL_CFG_TYP_CHAR:
            std::fprintf(fp, "char %s '%s'\n", id, character(integer ? char(number) : 'A').c_str());
            break;
        case KTL_CFG_TYP_INT:
            std::fprintf(fp, "int %s %" PRId64 "\n", id, number);
            break;
        case KTL_CFG_TYP_UINT:
            std::fprintf(fp, "uint %s %" PRId64 "\n", id, number);
            break;
        case KTL_CFG_TYP_INT64:
            std::fprintf(fp, "int64 %s %" PRId64 "\n", id, number);
            break;
        case KTL_CFG_TYP_UINT64:
            std::fprintf(fp, "uint64 %s %" PRIu64 "\n", id, std::uint64_t(number));
            break;
        case KTL_CFG_TYP_DOUBLE: {
            // The reader wants a point, which a plain "0" for nan would not have.
            const auto *value = std::get_if<double>(&item.data);
            double finite = value && std::isfinite(*value) ? *value : 0;
            std::fprintf(fp, "double %s %s\n", id, ktl::format_double(finite).c_str());
            break;
        }
        case KTL_CFG_TYP_STRING:
            std::fprintf(fp, "string %s  ", id);
            text(item, indent + id_length + 9);
            break;
        case KTL_CFG_TYP_CRYPT:
            std::fprintf(fp, "crypt %s  ", id);
            text(item, indent + 2 * id_length + 9);
            break;
        case KTL_CFG_TYP_LINGO:
            std::fprintf(fp, "lingo %s  ", id);
            lingo(std::get_if<ktl_cfg_lingo_t>(&item.data));
            break;
        case KTL_CFG_TYP_ENABLE:
            std::fprintf(fp, "enable \"%s\"\n", lex_esc_str(item.id).c_str());
            break;
        case KTL_CFG_TYP_DISABLE:
            std::fprintf(fp, "disable \"%s\"\n", lex_esc_str(item.id).c_str());
            break;
        case KTL_CFG_TYP_GROUP:
            groups++;
            std::fprintf(fp, "group  \"%s\" {\n", lex_esc_str(item.id).c_str());
            items(item, indent + 2);
            std::fprintf(fp, "%*s}\n", indent, "");
            break;
        }
    }

    // Only what cannot stand between the quotes as it is.
    static std::string character(char c) {
        switch (c) {
        case '\\':
            return "\\\\";
        case '\r':
            return "\\r";
        case '\0':
            return "\\0";
        default:
            return {c};
        }
    }

    void text(const ktl_cfg_item_t &item, int indent) {
        const auto *value = std::get_if<std::string>(&item.data);
        std::string text = value ? *value : "";
        if (item.typ == KTL_CFG_TYP_CRYPT)
            text = az_001_encrypt(az_001_key(), text);
        lex_write_split_str_by_sep(fp, indent, text, '\n', true);
    }

    void lingo(const ktl_cfg_lingo_t *value) {
        if (!value) {
            std::fputs("lingo_get_string(\"unknown-group\",\"unknown-string\")\n", fp);
            return;
        }
        std::fputs(value->info.empty() ? "lingo_get_string(" : "lingo_get(", fp);
        if (!value->info.empty()) {
            lex_write_str(fp, value->info);
            std::fputs(", ", fp);
        }
        lex_write_str(fp, value->group);
        std::fputs(", ", fp);
        lex_write_str(fp, value->string);
        std::fputs(")\n", fp);
    }
};

} // namespace

int ktl_cfg_write_func(std::FILE *fp, ktl_cfg_t &cfg) {
    std::fprintf(fp, "/* do not edit */\nversion=%d\n", cfg.version);
    writer out{fp};
    out.items(cfg.item, 0);
    cfg.groups = out.groups;
    cfg.elements = out.elements;
    LogPrint(1, "ktl_cfg_write_func: %d:%d\n", cfg.groups, cfg.elements);
    return KTL_CFG_OK;
}
