#include "cfg/ktl_cfg_tools.h"

#include "base/core/numbers.h"
#include "base/process/argv.h"

#include <algorithm>
#include <cstdarg>

namespace {

// A line, seen at once by whoever watches the tool.
[[gnu::format(printf, 1, 2)]] void say(const char *format, ...) {
    va_list args;
    va_start(args, format);
    std::vprintf(format, args);
    va_end(args);
    std::putchar('\n');
    std::fflush(stdout);
}

int usage() {
    static const char *const lines[] = {
        "usage: ",
        "--------------------------------------------------",
        "cfg: -file filename -id identifier -get",
        "cfg: -file filename -id identifier -val value -set",
        "",
        "cfg: -replace src-file dst-file",
        "options: ",
        "--------------------------------------------------",
        "-file    - filename",
        "-id      - id",
        "-val     - value",
        "-def     - value",
        "-set     - set id to value",
        "-get     - get value from id",
        "-void    -",
        "-char    -",
        "-int     -",
        "-string  -",
        "-double  -",
        "-print   -",
    };
    for (const char *line : lines)
        say("%s", line);
    say("ktl-cfg-test: ->exit<-");
    return 0;
}

enum : int {
    OPT_UNKNOWN = 0,
    OPT_ID,
    OPT_FILE,
    OPT_SET,
    OPT_VAL,
    OPT_DEF,
    OPT_PRINT,
    OPT_GET,
    OPT_GET_INT,
    OPT_REPLACE
};
constexpr int OPT_TYPE = 100; // and the type itself

constexpr trans_str_id_t options[] = {
    {"-id", OPT_ID},
    {"-file", OPT_FILE},
    {"-set", OPT_SET},
    {"-val", OPT_VAL},
    {"-def", OPT_DEF},
    {"-void", OPT_TYPE + KTL_CFG_TYP_VOID},
    {"-char", OPT_TYPE + KTL_CFG_TYP_CHAR},
    {"-int", OPT_TYPE + KTL_CFG_TYP_INT},
    {"-string", OPT_TYPE + KTL_CFG_TYP_STRING},
    {"-crypt", OPT_TYPE + KTL_CFG_TYP_CRYPT},
    {"-double", OPT_TYPE + KTL_CFG_TYP_DOUBLE},
    {"-print", OPT_PRINT},
    {"-get", OPT_GET},
    {"-get-int", OPT_GET_INT},
    {"-replace", OPT_REPLACE},
};

int to_int(const std::string &text) {
    return ktl::read_c_int(text, 10).value_or(0);
}

// Says why a step failed; the tool goes on with the next word.
bool succeeded(int code, const char *step) {
    if (code)
        say("ERROR: %s ktl-cfg file", step);
    return code == 0;
}

struct wrong_words {};

void require(bool given) {
    if (!given)
        throw wrong_words{};
}

std::string take(argv_t &args) {
    std::string text;
    require(argv_get_str(args, text) == ARGV_OK);
    return text;
}

class tool {
public:
    void run(argv_t args) {
        // The type may follow the value.
        bool secret = std::ranges::any_of(args, [](cstr word) { return word == "-crypt"; });
        while (!args.empty()) {
            std::string word = args.front();
            int option = check_argv_str_to_num(args, options, OPT_UNKNOWN);
            switch (option) {
            case OPT_FILE:
                file_ = take(args);
                say("ARG_FILE: ->%s<-", file_->c_str());
                break;
            case OPT_ID:
                id_ = take(args);
                say("ARG_ID  : ->%s<-", id_->c_str());
                break;
            case OPT_VAL:
                val_ = take(args);
                say("ARG_VAL : ->%s<-", secret ? "***" : val_->c_str());
                break;
            case OPT_DEF:
                def_ = take(args);
                say("ARG_DEF : ->%s<-", def_->c_str());
                break;
            case OPT_SET:
                say("ARG_SET :");
                require(file_ && id_ && val_);
                set();
                break;
            case OPT_GET:
                say("ARG_GET :");
                require(file_ && id_);
                get();
                break;
            case OPT_GET_INT:
                say("ARG_GET_INT :");
                require(file_ && id_);
                get_int();
                break;
            case OPT_PRINT:
                say("ARG_PRINT :");
                require(file_.has_value());
                print();
                break;
            case OPT_REPLACE: {
                say("ARG_REPLACE :");
                std::string source = take(args);
                replace(source, take(args));
                break;
            }
            case OPT_UNKNOWN:
                say("ARG_NOT_FOUND : ->%s<-", word.c_str());
                throw wrong_words{};
            default:
                say("ARG_TYP : ->%s<-", word.c_str() + 1);
                typ_ = option - OPT_TYPE;
            }
        }
    }

private:
    void set() {
        say("----- do_set: open config file ->%s<-", file_->c_str());
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(*file_, 255);
        if (!succeeded(cfg->error, "open"))
            return;
        say("----- do_set: get handle ->%s<-", id_->c_str());
        if (typ_ == KTL_CFG_TYP_VOID)
            ktl_cfg_get_handle(&cfg->item, *id_);
        else
            succeeded(ktl_cfg_id_set(&cfg->item, *id_, typ_, new_value()), "set value in");
        say("----- do_set: free ktl_config struct");
        succeeded(ktl_cfg_write(cfg.get()), "write");
        say("----- do_set: exit");
    }

    ktl_cfg_value_t new_value() const {
        switch (typ_) {
        case KTL_CFG_TYP_CHAR:
            return val_->c_str()[0];
        case KTL_CFG_TYP_INT:
            return to_int(*val_);
        case KTL_CFG_TYP_DOUBLE:
            return ktl::parse_double(*val_).value_or(0);
        default:
            return *val_;
        }
    }

    void get() {
        say("do_get: open config file ->%s<-", file_->c_str());
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(*file_, 255);
        if (!succeeded(cfg->error, "open"))
            return;
        say("do_get: get handle id ->%s<-", id_->c_str());
        if (def_)
            say("do_get: default ->%s<-", def_->c_str());
        ktl_cfg_value_t value;
        ktl_cfg_id_get(&cfg->item, *id_, typ_, value, default_value());
        switch (typ_) {
        case KTL_CFG_TYP_VOID:
            say("do_get: void");
            break;
        case KTL_CFG_TYP_CHAR:
            say("do_get: char    ->%c<-", char(std::get<std::int64_t>(value)));
            break;
        case KTL_CFG_TYP_INT:
            say("do_get: int     ->%d<-", int(std::get<std::int64_t>(value)));
            break;
        case KTL_CFG_TYP_DOUBLE:
            say("do_get: double  ->%s<-", ktl::format_double(std::get<double>(value)).c_str());
            break;
        default: {
            const auto *text = std::get_if<std::string>(&value);
            say("do_get: string  ->%s<-", text ? text->c_str() : "");
        }
        }
        say("do_get: free ktl_config struct");
        succeeded(ktl_cfg_write(cfg.get()), "write");
        say("do_get: exit");
    }

    ktl_cfg_value_t default_value() const {
        int number = def_ ? to_int(*def_) : 0;
        switch (typ_) {
        case KTL_CFG_TYP_VOID:
            return {};
        case KTL_CFG_TYP_CHAR:
        case KTL_CFG_TYP_INT:
            return number;
        case KTL_CFG_TYP_DOUBLE:
            return double(number);
        default:
            return def_ ? ktl_cfg_value_t(*def_) : ktl_cfg_value_t();
        }
    }

    void get_int() {
        say("do_get_2: open config file ->%s<-", file_->c_str());
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_new(*file_, 255);
        if (!succeeded(cfg->error, "open"))
            return;
        say("do_get_2: id ->%s<-", id_->c_str());
        int number = ktl_cfg_id_get_int(&cfg->item, *id_, def_ ? to_int(*def_) : 0);
        say("do_get_2: int    ->%d<-", number);
        say("do_get_2: free ktl_config struct");
        cfg.reset();
        say("do_get_2: exit");
    }

    void print() {
        say("----- do_print: open config file ->%s<-", file_->c_str());
        std::shared_ptr<ktl_cfg_t> cfg = ktl_cfg_open_read(*file_);
        if (!succeeded(!cfg || cfg->error, "open"))
            return;
        ktl_cfg_write_func(stdout, *cfg);
        say("----- do_print: free ktl_config struct");
        cfg.reset();
        say("----- do_print: exit");
    }

    static void replace(cstr source, cstr target) {
        std::shared_ptr<ktl_cfg_t> src = ktl_cfg_open_read(source);
        std::shared_ptr<ktl_cfg_t> dst = src ? ktl_cfg_open(target, 255) : nullptr;
        if (!dst) {
            say("ERROR: %s:%d open >%s<", "do_replace", __LINE__, src ? target.c_str() : source.c_str());
            return;
        }
        if (!succeeded(src->error ? src->error : dst->error, "open"))
            return;
        ktl_cfg_replace(&src->item, &dst->item);
        succeeded(ktl_cfg_write(dst.get()), "write");
    }

    std::optional<std::string> file_, id_, val_, def_;
    int typ_ = KTL_CFG_TYP_VOID;
};

} // namespace

int main_ktl_cfg(int argc, char **argv) {
    if (argc < 2)
        return usage();
    say("ktl-cfg-test: ->entry<-");
    try {
        tool().run({argv + 1, std::size_t(argc - 1)});
    } catch (const wrong_words &) {
        return usage();
    }
    say("ktl-cfg-test: ->exit<-");
    return 0;
}

int main_ktl_cfg_debug(int argc, char **argv) {
    if (argc < 2)
        return usage();
    for (argv_t args(argv + 1, std::size_t(argc - 1)); !args.empty();) {
        std::string word = args.front(), file;
        int option = check_argv_str_to_num(args, options, OPT_UNKNOWN);
        if (option == OPT_UNKNOWN)
            say("ARG_NOT_FOUND : ->%s<-", word.c_str());
        if (option == OPT_UNKNOWN || (option == OPT_FILE && argv_get_str(args, file) != ARGV_OK))
            return usage();
        if (option == OPT_FILE) {
            succeeded(ktl_cfg_check(file), "check");
            say("ARG_FILE: ->%s<-", file.c_str());
        }
    }
    say("ktl-cfg-test: ->exit<-");
    return 0;
}
