#include "gui/signals/hotkey.h"

#include "base/core/log.h"
#include "base/files/atomic_file.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_lex.h"
#include "base/text/tvk_text.h"

namespace {

enum : int {
    HOTKEY = 20000,
    VERSION,
    APP,
    APP_SCANTOOL,
    APP_CAPTUREPAD,
    APP_KTL,
    REMOTE_CTRL,
    CATCH,
    REPEAT,
    LINGO_GET,
    LINGO_GET_STRING
};

constexpr struct {
    int app, keyword;
    const char *word;
} apps[] = {{HOTKEY_APP_KTL, APP_KTL, "app_ktl"},
            {HOTKEY_APP_TOOL, APP_SCANTOOL, "app_scantool"},
            {HOTKEY_APP_PAD, APP_CAPTUREPAD, "app_capturepad"}};

const tvk_keytab_t &hotkey_keywords() {
    static const tvk_keytab_t keywords = {{"hotkey", HOTKEY},
                                          {"version", VERSION},
                                          {"app", APP},
                                          {"app_scantool", APP_SCANTOOL},
                                          {"app_capturepad", APP_CAPTUREPAD},
                                          {"app_ktl", APP_KTL},
                                          {"remote_ctrl", REMOTE_CTRL},
                                          {"catch", CATCH},
                                          {"repeat", REPEAT},
                                          {"lingo_get", LINGO_GET},
                                          {"lingo_get_string", LINGO_GET_STRING}};
    return keywords;
}

class reader {
public:
    reader(hotkey_t &hotkey, std::string_view text) : hotkey_(hotkey) {
        tvk_lex_set_buf(*lex_, tvk_lex_buf_mem_new(text));
    }

    void run() {
        for (int id; (id = next_id()) != LEX_EOF;) {
            if (id == LEX_HEX) {
                read_binding();
                continue;
            }
            tvk_next_token(*lex_);
            if (id == HOTKEY)
                read_head();
            else if (id == VERSION)
                read_version();
            else if (id == APP)
                read_app();
        }
    }

private:
    int next_id() { return tvk_token_look_ahead(*lex_).id; }
    bool accept(int id) { return next_id() == id && tvk_next_token(*lex_).id == id; }
    unsigned read_hex() { return std::strtoul(tvk_next_token(*lex_).lexeme.c_str(), nullptr, 16); }

    void read_head() {
        hotkey_.count++;
        id_.reset();
        if (accept(LINGO_GET) || accept(LINGO_GET_STRING))
            name_ = tvk_lex_lingo_get_string(*lex_);
        else
            name_ = cstr(lex_get_str(*lex_)).not_empty();
        if (!accept(REMOTE_CTRL))
            return;
        if (next_id() != LEX_STRING)
            LogPrint(1, "hotkey_read_file: error remote ctrl cmd expected\n");
        id_ = tvk_next_token(*lex_).lexeme;
        LogPrint(1, "hotkey_read_file: remote id(1) >%s<\n", id_->c_str());
    }

    void read_binding() {
        unsigned key = read_hex();
        if (next_id() == LEX_HEX)
            state_ = read_hex();
        if (auto command = lex_get_concat_str(*lex_)) {
            if (!id_ && hotkey_.app)
                id_ = hotkey_gen_remote_ctrl_id(hotkey_.app, state_, key);
            hotkey_set_key(hotkey_, key, state_, command, name_, id_);
        }
        name_.reset();
        id_.reset();
    }

    void read_version() {
        if (next_id() != LEX_DECIMAL) {
            LogPrint(1, "hotkey_read_file: error version expecting numeric\n");
            return;
        }
        hotkey_.version = lex_get_int(*lex_).value_or(0);
        LogPrint(1, "hotkey_read_file: version %d\n", hotkey_.version);
    }

    void read_app() {
        for (const auto &each : apps)
            if (accept(each.keyword))
                hotkey_.app = each.app;
    }

    hotkey_t &hotkey_;
    std::unique_ptr<tvk_lex_t> lex_ = tvk_lex_new(&hotkey_keywords(), LEX_ESCAPES | LEX_SKIP_LF);
    std::optional<std::string> name_, id_; // of the binding that comes next
    unsigned state_ = 0;                   // stays for a key that names none
};

void write_binding(std::FILE *stream, const hotkey_key_t &key) {
    std::fputs("hotkey", stream);
    if (key.name)
        lex_write_str(stream, key.name);
    else
        std::fputs("\"\"", stream);
    if (key.remote_ctrl_id) {
        std::fputs("\n        remote_ctrl ", stream);
        lex_write_str(stream, key.remote_ctrl_id);
    }
    std::fprintf(stream, "\n        0x%04x 0x%08x\n", key.key, key.state);
    lex_write_split_str_by_sep(stream, 8, key.str, ';', false);
    std::fputs("\n", stream);
}

} // namespace

int hotkey_read_file(hotkey_t &hotkey, cstr file, bool free_keys) {
    LogPrint(1, "hotkey_read_file: entry\n");
    auto text = tvk_read_file_to_mem(file);
    if (!text) {
        LogPrint(1, "hotkey_read_file: ERROR %s\n",
                 file.none() ? "file null ptr" : "open file or not enough memory");
        return 1;
    }
    if (free_keys)
        hotkey_free_key_list(hotkey);
    reader(hotkey, *text).run();
    LogPrint(1, "hotkey_read_file: exit\n");
    return 0;
}

int hotkey_write_file(const hotkey_t &hotkey, cstr file) {
    atomic_file out(file);
    if (std::FILE *stream = out.stream()) {
        std::fputs("version 1\n", stream);
        for (const auto &each : apps)
            if (each.app == hotkey.app)
                std::fprintf(stream, "app %s\n", each.word);
        for (const auto &key : hotkey.list_key)
            if (!key->str.empty())
                write_binding(stream, *key);
    }
    if (!out.commit())
        return 0;
    LogPrint(1, "hotkey_write_file: ERROR open file %s\n", file.c_str());
    return 1;
}

int hotkey_check_app(cstr file, int *version) {
    hotkey_t hotkey;
    if (hotkey_read_file(hotkey, file, false) != 0)
        return HOTKEY_APP_KTL;
    if (version)
        *version = hotkey.version;
    return hotkey.app;
}
