// Built-ins that put formatted text somewhere, and those for files.
#include "base/files/misc_io.h"
#include "base/text/tvk_text.h"
#include "img-name/builtins/builtin.h"
#include "img-name/predefined.h"

#include <algorithm>

namespace {

// A pointer is only a number to a script, so a stream is found by it and never made of it.
bool points_to(const builtin_call &call, const std::FILE *stream) {
    // The args array counts from zero, while text(), number() and is() count from one: args[0]
    // here is the script's parameter 1.
    return call.args[0].val == reinterpret_cast<std::uintptr_t>(stream);
}

auto find_own_stream(const builtin_call &call) {
    return std::ranges::find_if(call.name.streams,
                                [&](const ktl::unique_file &own) { return points_to(call, own.get()); });
}

// Null for any other pointer.
std::FILE *find_stream(const builtin_call &call) {
    // The command stream has its own entry and is tried before the script's own streams, so a
    // script can write to it although it never opened it.
    const name_sym_t *commands = name_sym_get(call.name, NAME_COMMAND_STREAM);
    if (commands && points_to(call, commands->stream))
        return commands->stream;
    auto own = find_own_stream(call);
    return own == call.name.streams.end() ? nullptr : own->get();
}

builtin_result do_printf(const builtin_call &call) {
    // The formatted text goes out as it is. A percent sign that came in through an argument is not
    // read as a conversion again.
    std::fputs(name_print(call, 1).c_str(), stdout);
    return {};
}

builtin_result do_sprintf(const builtin_call &call) {
    // name_print returns a finished string before the target is assigned, so the target may also
    // be an argument: with x = "a", sprintf(x, "%s%s", x, x) leaves "aa". The 1 does not tell
    // whether formatting ran to its end.
    call.text(1) = name_print(call, 2);
    return 1;
}

builtin_result do_msprintf(const builtin_call &call) {
    return name_print(call, 1);
}

// Gives a function that formats from parameter 1 into a fixed script variable. It keeps only the
// pointer to the variable's name, which must therefore outlive the table; the literals passed
// below do.
auto print_into(const char *variable) {
    return [variable](const builtin_call &call) -> builtin_result {
        name_sym_put_val(call.name, variable, name_print(call, 1));
        return 1;
    };
}

builtin_result do_fopen(const builtin_call &call) {
    std::FILE *stream = tvk_fopen(call.text(1), call.text(2).c_str());
    // Only an open stream is recorded, and the record is what find_own_stream searches later.
    // After a failed open the script gets a null pointer, which do_fprintf and do_fclose accept.
    if (stream)
        call.name.streams.emplace_back(stream);
    return stream;
}

builtin_result do_fprintf(const builtin_call &call) {
    // A null pointer, as a failed fopen returns it, gives a quiet 0. Without this test it would
    // fall through to find_stream and be reported as no open file.
    if (points_to(call, nullptr))
        return 0;
    std::FILE *stream = find_stream(call);
    if (!stream)
        return call.fail("ERROR: do_fprintf par 1 is no open file\n", -1);
    // The stream may buffer, so a full disk can go unnoticed here and show up only in the flush of
    // do_fclose.
    if (std::fputs(name_print(call, 2).c_str(), stream) == EOF)
        return call.fail("ERROR: do_fprintf write failed\n", -1);
    return 1;
}

builtin_result do_fclose(const builtin_call &call) {
    if (points_to(call, nullptr))
        return 0;
    std::FILE *stream = find_stream(call);
    if (!stream)
        return call.fail("ERROR: do_fclose par 1 is no open file\n", -1);
    // The command file stays open: its owner goes on writing it.
    bool written = std::fflush(stream) == 0;
    if (auto own = find_own_stream(call); own != call.name.streams.end()) {
        // release() comes first so that the owner does not close the stream a second time when it
        // is erased. fclose stands left of the && so that it runs even when the flush has failed.
        written = std::fclose(own->release()) == 0 && written;
        call.name.streams.erase(own);
    }
    return written ? 0 : call.fail("ERROR: do_fclose write failed\n", -1);
}

builtin_result do_unlink(const builtin_call &call) {
    // The outcome is dropped: the script gets 0 whether or not there was a file to remove.
    tvk_unlink(call.text(1));
    return 0;
}

builtin_result do_read_file(const builtin_call &call) {
    const std::string &path = call.text(1);
    // A pipe would keep the run waiting, and a device could fill all memory.
    if (struct stat status{};
        tvk_stat(path, status) == 0
        && (!S_ISREG(status.st_mode) || std::size_t(status.st_size) > name_longest_text))
        return call.fail("ERROR: do_read_file no plain file or too long >" + path + "<\n", "");
    // A path whose stat fails gets here too and is left to the reader. A file of exactly
    // name_longest_text bytes still passes the check above.
    return cstr(tvk_read_file_to_mem(path)).str();
}

} // namespace

std::vector<builtin_t> name_output_builtins() {
    using namespace builtin_rule;
    // Both names share do_sprintf, because the escape is chosen inside the format, between colons,
    // and not by the function called. Only the reports differ.
    auto like_sprintf = [](const char *name) {
        const std::string who = std::string("do_") + name;
        return builtin_t{name,
                         do_sprintf,
                         {1, any_number, "ERROR: " + who + " : zu wenig parameter, anzahl=%d\n"},
                         {string_arg(1, who, -1)}};
    };
    // The functions read text(n) without testing the type, so a row has to demand the type of each
    // parameter read that way. Formats need no such demand, since name_print tests them itself.
    return {
        {"printf", do_printf, at_least(1, "do_printf", {})},
        like_sprintf("sprintf"),
        like_sprintf("sprintf_escape"),
        {"fopen",
         do_fopen,
         takes(2, 2, "do_fopen"),
         {{2, NAME_SYM_TYP_STR, "ERROR: do_fopen mode string\n", -1},
          {1, NAME_SYM_TYP_STR, "ERROR: do_fopen expected file name\n", -1}}},
        {"fprintf",
         do_fprintf,
         at_least(1, "do_fprintf"),
         {{1, NAME_SYM_TYP_PTR, "ERROR: do_fprintf par 1 ptr expected\n", -1}}},
        {"fclose",
         do_fclose,
         takes(1, 1, "do_fclose"),
         {{1, NAME_SYM_TYP_PTR, "ERROR: do_fclose par 1 ptr expected\n", -1}}},
        {"unlink",
         do_unlink,
         takes(1, 1, "do_unlink"),
         {{1, NAME_SYM_TYP_STR, "ERROR: do_unlink expected string\n", -1}}},
        {"msprintf", do_msprintf, at_least(1, "do_msprintf"), {string_arg(1, "msprintf", "")}},
        {"read_file",
         do_read_file,
         traced({1, 1, "do_read_file: falsche anzahl parameter, anzahl=%d\n"}),
         {string_arg(1, "read_file", "")}},
        {"build_image_name", print_into("image_name"), at_least(1, "do_image", {})},
        {"build_trace_entry", print_into("__var_trace_log_entry__"), at_least(1, "do_trace_entry", {})},
    };
}
