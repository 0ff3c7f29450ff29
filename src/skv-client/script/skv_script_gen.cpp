#include "base/core/ascii.h"
#include "base/core/file_io.h"
#include "base/core/log.h"
#include "base/files/misc_io.h"
#include "base/text/lex_text.h"
#include "base/text/tvk_text.h"
#include "skv-client/script/skv_script.h"

#include <fcntl.h>

namespace {

// What a recorded line says, as a line of a script.
std::string script_line(std::string_view recorded) {
    const auto lex = tvk_lex_new(nullptr, LEX_ESCAPES | LEX_KEEP_ESCAPES);
    tvk_lex_set_buf(*lex, tvk_lex_buf_mem_new(recorded));
    std::string line;
    for (;;) {
        const tvk_token_t &token = tvk_next_token(*lex);
        if (token.id == LEX_EOF)
            return line;
        if (token.id == LEX_STRING)
            line += "  \"" + lex_esc_str(token.lexeme) + '"';
        else if (token.lexeme.empty() && token.id < LEX_NAME)
            line += {' ', ' ', static_cast<char>(token.id)};
        else
            line += "  " + token.lexeme;
    }
}

std::optional<std::string> generate(cstr log) {
    const ktl::unique_file in(tvk_fopen(log, "r"));
    if (!in)
        return std::nullopt;
    constexpr std::string_view mark = "skv_script:";
    std::string script, last;
    bool repeated = false;
    // Line by line, since anything can stand in the others: quotes that do not close, or "/*".
    while (const auto text = tvk_get_line(in.get())) {
        const std::size_t at = ktl::to_lower(*text).find(mark);
        if (at == text->npos)
            continue;
        const std::string line = script_line(std::string_view(*text).substr(at + mark.size()));
        if (ktl::equal_ignoring_case(line, "  cmd_repeated")) {
            // The replayed command repeats itself.
            repeated = true;
            continue;
        }
        // How a request went; as a statement it would end the script.
        if (line.starts_with("  get_ext_all  exit"))
            continue;
        if (!repeated || line != last)
            script += line + '\n';
        repeated = false;
        last = line;
    }
    return std::ferror(in.get()) ? std::nullopt : std::optional(script);
}

} // namespace

int skv_script_gen(cstr log, cstr out) {
    // The whole script first: a log that cannot be read leaves an earlier script as it is.
    const auto script = generate(log.none() ? cstr("scan.log") : log);
    if (!script) {
        dbg_printf("skv_script_gen: lex_buf_new: ERROR not enough memory\n");
        return 1;
    }
    if (out.none())
        return std::fputs(script->c_str(), stdout) < 0 || std::fflush(stdout) != 0;
    if (tvk_write_mem_to_file(out, *script, O_WRONLY | O_CREAT | O_TRUNC, 0666) >= 0)
        return 0;
    dbg_printf("skv_script_gen: ERROR open dst >%s<\n", out.c_str());
    return 1;
}
