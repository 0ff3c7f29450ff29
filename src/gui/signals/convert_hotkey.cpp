/*
 * Translates the words of a hotkey text into statements, token by token. converter::run hands
 * words to take, which tries the commands with arguments first and then looks up the words
 * gathered so far in a fixed table; a ";" closes the command. Statements gather in a list and
 * words that fit nothing in a separate text, so one bad command does not stop the rest. Signal
 * names from the table are swapped for those of pad or scan tool on the way out. A loop whose end
 * the text does not state gets its "until" from a pending count.
 */
#include "gui/signals/convert_hotkey.h"

#include "base/core/ascii.h"
#include "base/text/tvk_text.h"
#include "gui/signals/signal_hotkey.h"

#include <algorithm>
#include <map>

namespace {

// A command that is a fixed row of words.
struct command {
    // In lower case with one blank between words, as converter::take builds the text that it
    // compares.
    std::string_view words;
    // Null for a command that is known but yields no statement.
    const char *signal;
    const char *msg = nullptr;
};

// Compared by the whole row, so the order of the rows is free. A row may also be the beginning of
// longer ones: "ctrl img replace" toggles by itself and leads on to "ctrl img replace on".
constexpr command commands[] = {
    {"ctrl ktl job_select", "signal-ktl-job-select"},
    {"ctrl ktl job_create_template", "signal-ktl-job-create-template"},
    {"ctrl ktl properties", "signal-ktl-properties"},
    {"ctrl ktl hotkey", "signal-ktl-edit-hotkey"},
    {"ctrl ktl create", "signal-ktl-job-create"},
    {"ctrl ktl create_quick", "signal-ktl-job-create-quick"},
    {"ctrl ktl exit", "signal-ktl-exit"},
    {"ctrl ktl finalize", "signal-ktl-finalize"},
    {"ctrl ktl finalize_and_delete", "signal-ktl-finalize-and-delete"},
    {"ctrl ktl finalize_marked", "signal-ktl-finalize-marked"},
    {"ctrl ktl finalize_marked_normal", "signal-ktl-finalize-marked-normal"},
    {"ctrl ktl finalize_without_placeholder", "signal-ktl-finalize-without-placeholder"},
    {"ctrl ktl help", "signal-ktl-help"},
    {"ctrl ktl info", "signal-ktl-about"},
    {"ctrl ktl setup", "signal-ktl-job-create"},
    {"ctrl img append", "signal-img-mng-set-replace-mode", "off"}, // and the insert mode
    {"ctrl img delete", "signal-img-mng-delete-image"},
    {"ctrl img insert_deleted", "signal-img-mng-insert-deleted"},
    {"ctrl img save", "signal-img-mng-save"},
    {"ctrl img windows", "signal-img-mng-window-count"},
    {"ctrl img replace", "signal-img-mng-toggle-replace-mode", "toggle"},
    {"ctrl img replace on", "signal-img-mng-set-replace-mode", "on"},
    {"ctrl img replace off", "signal-img-mng-set-replace-mode", "off"},
    {"ctrl img insert", "signal-img-mng-toggle-insert-mode", "toggle"},
    {"ctrl img insert on", "signal-img-mng-set-insert-mode", "on"},
    {"ctrl img insert off", "signal-img-mng-set-insert-mode", "off"},
    {"ctrl scan batch", "signal-ktl-batch-scan"},
    {"ctrl scan single", "signal-ktl-single-scan"},
    {"ctrl scan placeholder append", "signal-img-mng-append-placeholder"},
    {"ctrl scan placeholder insert", "signal-img-mng-insert-placeholder"},
    {"ctrl scan duplex", "signal-ktl-toggle-setting", "duplex:on+duplex:off"},
    {"ctrl scan duplex on", "signal-script-settings-set", "duplex:on"},
    {"ctrl scan duplex off", "signal-script-settings-set", "duplex:off"},
    {"ctrl scan rescan on", "signal-ktl-toggle-rescan", "on"},
    {"ctrl scan rescan off", "signal-ktl-toggle-rescan", "off"},
    {"ctrl scan scan_stop", "signal-ktl-scan-stop"},
    {"ctrl scan batch_stop", "signal-batch-stop"},
    {"ctrl scan ktl", "signal-ktl-show-ktl"},
    {"ctrl scan app", "signal-ktl-show-ktl"},
    {"ctrl scan capturepad", "signal-ktl-capturepad"},
    {"ctrl scan scantool", "signal-ktl-scantool"},
    {"ctrl scan stop", "signal-stop"},
    {"ctrl scan wait", "signal-ktl-toggle-setting", "scanmode:wait+scanmode:direct"},
    {"ctrl scan wait on", "signal-script-settings-set", "scanmode:wait"},
    {"ctrl scan wait off", "signal-script-settings-set", "scanmode:direct"},
    {"ctrl tool asplit on", "signal-tool-asplit", "on"},
    {"ctrl tool asplit off", "signal-tool-asplit", "off"},
    {"ctrl tool entire_image", "signal-tool-entire-image", "toggle"},
    {"ctrl tool hotkey", "signal-tool-edit-hotkey"},
    {"ctrl tool ktl", "signal-ktl-show-ktl"},
    {"ctrl tool kvq", "signal-ktl-show-ktl"},
    {"ctrl tool app", "signal-ktl-show-ktl"},
    {"ctrl tool change", "signal-tool-change"},
    {"ctrl tool destroy", "signal-tool-remove-selected"},
    {"ctrl tool destroy_all", "signal-tool-remove-all"},
    {"ctrl tool exit", "signal-tool-exit"},
    {"ctrl tool ext_hsplit", "signal-tool-ext-h-split"},
    {"ctrl tool ext_vsplit", "signal-tool-ext-v-split"},
    {"ctrl tool help", "signal-tool-help"},
    {"ctrl tool info", "signal-tool-about"},
    {"ctrl tool move", "signal-tool-move-image"},
    {"ctrl tool rect", "signal-tool-rectangle"},
    {"ctrl tool single", "signal-tool-single-scan"},
    {"ctrl tool rescan", "signal-ktl-toggle-rescan", "on"},
    {"ctrl tool rescan on", "signal-ktl-toggle-rescan", "on"},
    {"ctrl tool rescan off", "signal-ktl-toggle-rescan", "off"},
    {"ctrl tool single_rescan", "signal-tool-save-images-to-ktl"},
    {"ctrl tool save_to_ktl", "signal-tool-save-images-to-ktl"},
    {"ctrl tool stop", "signal-tool-scan-stop"},
    {"ctrl tool tool", "signal-ktl-scantool"},
    {"ctrl tool hsplit", "signal-tool-h-split"},
    {"ctrl tool vsplit", "signal-tool-v-split"},
    {"move back", "signal-img-mng-image-back"},
    {"move end", "signal-img-mng-move-end"},
    {"move forward", "signal-img-mng-image-forward"},
    {"move goto", "signal-img-mng-goto-image"},
    {"move pos1", "signal-img-mng-move-pos1"},
    {"move_doc eject", "signal-ktl-move-doc", "eject"},
    {"move_doc rewind", "signal-ktl-move-doc", "rewind"},
    {"view full_fit", "signal-img-mng-zomm-full-fit"},
    {"view x_fit", "signal-img-mng-zomm-x-fit"},
    {"view y_fit", "signal-img-mng-zomm-y-fit"},
    {"view zoom_121", "signal-img-mng-zomm-org"},
    {"view zoom_in", "signal-img-mng-zomm-plus"},
    {"view zoom_out", "signal-img-mng-zomm-minus"},
    {"save image", "signal-img-mng-save"},
    {"setting_ctrl push", "signal-script-settings-push"},
    {"setting_ctrl pop", "signal-script-settings-pop"},
    {"setting_ctrl pop_all", "signal-script-settings-pop-all"},
    {"wait scan_ready", nullptr}, // programs wait by themselves
    {"wait scan_stop", nullptr},
};

// The words after "set", and the variables that they mean.
const std::map<std::string, const char *> variables = {{"batch_delay", "batch_delay"},
                                                       {"batch_pause", "batch_delay"},
                                                       {"pause_batch", "batch_delay"},
                                                       {"pause_batch_start", "batch_start_delay"},
                                                       {"batch_start_delay", "batch_start_delay"},
                                                       {"pause_image", "image_delay"},
                                                       {"image_pause", "image_delay"},
                                                       {"finalize_flags", "finalize_flags"}};

// Names, and beginnings of names, that pad and scan tool have twins of.
constexpr struct {
    // HOTKEY_APP_NONE and HOTKEY_APP_KTL have no entries, so their signals keep the main names.
    int app;
    std::string_view main, own;
} twins[] = {{HOTKEY_APP_PAD, "signal-ktl-single-scan", "signal-pad-single-scan"},
             {HOTKEY_APP_PAD, "signal-ktl-batch-scan", "signal-pad-batch-scan"},
             {HOTKEY_APP_PAD, "signal-ktl-toggle-", "signal-pad-toggle-"},
             {HOTKEY_APP_PAD, "signal-ktl-scan-stop", "signal-pad-scan-stop"},
             {HOTKEY_APP_PAD, "signal-ktl-move-doc", "signal-pad-move-doc"},
             {HOTKEY_APP_PAD, "signal-ktl-job-create", "signal-pad-setup"},
             {HOTKEY_APP_PAD, "signal-ktl-properties", "signal-pad-properties"},
             {HOTKEY_APP_PAD, "signal-ktl-edit-hotkey", "signal-pad-edit-hotkey"},
             {HOTKEY_APP_PAD, "signal-ktl-exit", "signal-pad-exit"},
             {HOTKEY_APP_PAD, "signal-ktl-about", "signal-pad-about"},
             {HOTKEY_APP_PAD, "signal-ktl-help", "signal-pad-help"},
             {HOTKEY_APP_PAD, "signal-img-mng-save", "signal-pad-save-image"},
             {HOTKEY_APP_PAD, "signal-img-mng-zomm-", "signal-pad-zomm-"},
             {HOTKEY_APP_PAD, "signal-script-settings-", "signal-pad-settings-"},
             {HOTKEY_APP_TOOL, "signal-img-mng-zomm-", "signal-tool-zomm-"}};

// A twin that ends in "-" replaces just the beginning of a name; any other needs the whole name.
// For the pad, "signal-ktl-toggle-rescan" becomes "signal-pad-toggle-rescan" and
// "signal-ktl-job-create" becomes "signal-pad-setup", while "signal-ktl-job-create-quick" stays,
// as it is no exact match.
std::string own_name(std::string signal, int app) {
    for (const auto &twin : twins)
        if (twin.app == app
            && (twin.main.ends_with('-') ? signal.starts_with(twin.main) : signal == twin.main))
            return signal.replace(0, twin.main.size(), twin.own);
    return signal;
}

// The name "signal-tool-asplit" with the message "on" gives: signal "signal-tool-asplit" "on"; and
// without a message the ";" follows the name at once. Both texts go in as they are.
std::string statement(const std::string &signal, cstr msg, const char *gap = " ") {
    return "signal \"" + signal + '"' + (msg.none() ? "" : gap + ('"' + msg.str()) + '"') + ';';
}

class converter {
public:
    // Reads the text ahead with a second lexer to count its "until" words, because a "repeat" has
    // to know whether one is still to come before lex_ gets there.
    converter(cstr text, int app, bool verbose) : lex_(ktl::hotkey_lex(text)), app_(app), verbose_(verbose) {
        for (auto ahead = ktl::hotkey_lex(text); tvk_next_token(*ahead).id != LEX_EOF;)
            free_untils_ += tvk_current_token(*ahead).id == LEX_NAME
                            && ktl::to_lower(tvk_current_token(*ahead).lexeme) == "until";
    }

    // A command that leaves path_ empty needs no ";" before the next one: "repeat 10 move back;"
    // gives both the loop and the move.
    std::vector<std::string> run() {
        while (tvk_token_look_ahead(*lex_).id != LEX_EOF) {
            if (auto word = ktl::hotkey_lex_word(*lex_))
                take(ktl::to_lower(*word));
            else if (tvk_next_token(*lex_).id == ';')
                end_command();
        }
        // The text may stop without a ";" or inside a loop, so both are closed here as well.
        end_command();
        close_repeat();
        return list_;
    }

    // The commands that were left out, with commas between them.
    const std::string &unknown() const { return unknown_; }

private:
    // path_ holds the earlier words of the command. Commands with arguments count only where path_
    // is empty, variables only straight after "set"; everything else is joined to path_ and looked
    // up. That ends in one of three ways: a full command, the beginning of one, or an unknown
    // word.
    void take(const std::string &word) {
        trace("STRING/ID", word);
        if (path_.empty() ? take_first(word) : path_ == "set " && take_variable(word))
            return;
        // "ctrl kvq" reads as "ctrl ktl". As a later word, in "ctrl tool kvq", it stays, since
        // that has a row of its own.
        const std::string words = path_ + (path_ == "ctrl " && word == "kvq" ? "ktl" : word);
        auto found = std::ranges::find(commands, words, &command::words);
        // "set" goes on with a name from `variables`, which the table does not hold. The blank in
        // the comparison keeps "ctrl ktl finalize" from counting as the beginning of "ctrl ktl
        // finalize_marked".
        bool may_go_on = words == "set" || std::ranges::any_of(commands, [&](const command &each) {
                             return each.words.starts_with(words + ' ');
                         });
        int next = tvk_token_look_ahead(*lex_).id;
        // A row that has longer ones is complete only when the command ends here: "ctrl img
        // replace;" toggles, but in "ctrl img replace on;" the next word decides.
        if (found != std::end(commands) && (!may_go_on || next == ';' || next == LEX_EOF)) {
            // path_ is kept, so that other last words may follow: "move back end;" gives the
            // signals of "move back" and of "move end".
            append_command(*found);
            is_cut_short_ = false;
        } else if (may_go_on) {
            path_ = words + ' ';
            is_cut_short_ = true;
        } else {
            trace("not found", word);
            leave_out(path_ + word);
            // Eats the ";" too, so end_command does not run for this command and the state has to
            // be reset here. "no such words;" leaves just "no" in unknown_, as the other words are
            // skipped.
            for (int id = 0; id != ';' && id != LEX_EOF;)
                id = tvk_next_token(*lex_).id;
            path_.clear();
            is_cut_short_ = false;
        }
    }

    // A command that stops at a mere beginning, such as "ctrl scan;", is left out under the words
    // it has. After a complete one the flag is false and path_ is simply dropped.
    void end_command() {
        if (std::exchange(is_cut_short_, false))
            leave_out(tvk_str_trim(path_));
        path_.clear();
    }

    void leave_out(const std::string &words) { unknown_ += (unknown_.empty() ? "" : ", ") + words; }

    // The commands that take arguments.
    bool take_first(const std::string &word) {
        if (word == "signal") {
            auto name = ktl::hotkey_lex_word(*lex_);
            if (!name)
                leave_out(word);
            // Four strings "a" "b" "c" "d" give two statements, "a" with the message "b" and "c"
            // with "d". Only a quoted string starts another pair. The names are taken as they
            // stand, without a look at the twins.
            while (name) {
                append(statement(*name, ktl::hotkey_lex_word(*lex_)));
                // Older files send several in one command.
                name =
                    tvk_token_look_ahead(*lex_).id == LEX_STRING ? ktl::hotkey_lex_word(*lex_) : std::nullopt;
            }
        } else if (word == "setting" || word == "setting_list") {
            // A quoted list is read as one word; the unquoted form has to be put together from its
            // tokens, and "setting" goes that way even when quoted. An empty result counts as no
            // message, so append_setting leaves the command out.
            const bool is_quoted = tvk_token_look_ahead(*lex_).id == LEX_STRING;
            append_setting(word, "signal-script-settings-set",
                           is_quoted && word == "setting_list" ? ktl::hotkey_lex_word(*lex_)
                                                               : cstr(settings_text()).not_empty());
        } else if (word == "setting_file") {
            append_setting(word, "signal-script-settings-file", ktl::hotkey_lex_word(*lex_));
        } else if (word == "pause") {
            auto text = ktl::hotkey_lex_word(*lex_);
            append(text ? "pause \"" + *text + "\";" : "pause;");
        } else if (word == "repeat") {
            // The statement "repeat;" carries no count, so it is held back for the end of the
            // loop: "repeat 10; pause; catch;" gives "repeat;", "pause;", "until 10;" and
            // "catch;".
            pending_count_ = number();
            // Each "repeat" claims one "until" of the text, whether it has a count or not. With no
            // "until" left and no count, the loop ends with "until 1000000;".
            if (free_untils_-- <= 0 && !pending_count_)
                pending_count_ = "1000000";
            append("repeat;");
        } else if (word == "until") {
            auto count = number();
            append(count ? "until " + *count + ';' : "until;");
            // The loop has its end now, so close_repeat must not add a second one.
            pending_count_.reset();
        } else if (word == "try" || word == "catch") {
            // An open loop has to end before this statement, or its "until" would land in the next
            // block.
            close_repeat();
            append(word + ';');
        } else if (word == "catch_break") {
            append("catch_break;");
        } else {
            return false;
        }
        return true;
    }

    // Reads the number after the name: "set pause_image 2;" becomes the message "image_delay=2".
    // Without a number the command is left out as "set pause_image". False means that the word is
    // no variable, and take then treats it as unknown.
    bool take_variable(const std::string &word) {
        auto found = variables.find(word);
        if (found == variables.end())
            return false;
        auto value = number();
        append_setting(path_ + word, "signal-set-variable",
                       value ? std::optional(found->second + ('=' + *value)) : std::nullopt);
        // The words are dealt with, number or not. If the flag stayed set, end_command would
        // report them as left out.
        is_cut_short_ = false;
        // With another variable next, path_ stays "set ", so "set batch_delay 2 image_pause 3;"
        // sets both. Otherwise the next word starts a command of its own.
        if (!variables.contains(ktl::to_lower(tvk_token_look_ahead(*lex_).lexeme)))
            path_.clear();
        return true;
    }

    // Takes the next token only if it is a number, so any other stays for the caller.
    std::optional<std::string> number() {
        if (tvk_token_look_ahead(*lex_).id != LEX_NUMBER)
            return std::nullopt;
        return tvk_next_token(*lex_).lexeme;
    }

    // Not escaped: the compiler takes a string as it stands.
    std::string settings_text() {
        // Joins tokens up to the first that cannot belong to a setting, which stays unread. A
        // comma turns into "+", and a separator at the start or right after another is dropped:
        // "duplex:on, , scanmode:wait" gives "duplex:on+scanmode:wait".
        for (std::string text;; tvk_next_token(*lex_)) {
            const tvk_token_t &token = tvk_token_look_ahead(*lex_);
            if (token.id == '+' || token.id == ',')
                text += text.empty() || text.ends_with('+') ? "" : "+";
            else if (token.id == ':' || token.id == '-')
                text += char(token.id);
            else if (token.id == LEX_NAME || token.id == LEX_STRING || token.id == LEX_NUMBER)
                text += token.lexeme;
            else
                return text;
        }
    }

    void append_command(const command &found) {
        if (!found.signal)
            return;
        std::string text = statement(own_name(found.signal, app_), found.msg);
        // Both modes have to go off, so this command puts two statements into a single entry of
        // the list.
        if (found.words == "ctrl img append")
            text += statement("signal-img-mng-set-insert-mode", "off", "  ");
        append(text);
    }

    void append_setting(const std::string &words, const char *signal, const std::optional<std::string> &msg) {
        if (msg)
            append(statement(own_name(signal, app_), msg, "  "));
        else
            leave_out(words);
    }

    // The older language has its count after "repeat", and no word for the end of the loop.
    void close_repeat() {
        // Does nothing when the text gave the loop its own end, as "until" has cleared the count
        // by then.
        if (pending_count_)
            append("until " + *pending_count_ + ';');
        pending_count_.reset();
    }

    void append(const std::string &text) {
        trace("append", text);
        list_.push_back(text);
    }

    void trace(const char *what, const std::string &text) const {
        if (verbose_)
            std::printf("INFO: %s >%s<\n", what, text.c_str());
    }

    std::unique_ptr<tvk_lex_t> lex_;
    int app_;
    bool verbose_;
    std::string path_;          // the words so far that a command goes on from, each with a blank
    bool is_cut_short_ = false; // they are no command yet
    std::string unknown_;
    // The count of an open loop whose "until" is still to be written.
    std::optional<std::string> pending_count_;
    int free_untils_ = 0; // of the text, that no "repeat" has claimed: such a loop has an end of its own
    std::vector<std::string> list_;
};

} // namespace

std::vector<std::string> convert_hotkey_to_signal(cstr text, int app, std::string *unknown) {
    converter one(text, app, false);
    std::vector<std::string> list = one.run();
    // Also overwritten when nothing was left out, then with an empty text.
    if (unknown)
        *unknown = one.unknown();
    return list;
}

std::string convert_hotkey_gen_str(const std::vector<std::string> &list) {
    std::string text;
    for (const std::string &each : list)
        text += each;
    return text;
}

void convert_hotkey_print_list(std::FILE *stream, const std::vector<std::string> &list, cstr name) {
    stream = stream ? stream : stdout;
    std::fprintf(stream, "SIGNAL_LIST: %s: start\n", name.c_str());
    for (const std::string &each : list)
        std::fprintf(stream, "  SIGNAL_LIST: %s: >%s<\n", name.c_str(), each.c_str());
    std::fprintf(stream, "SIGNAL_LIST: %s: end\n", name.c_str());
    std::fflush(stream);
}

// The text `pause "a;b"; move back` gives one command, `pause "a;b";`, because the first ";"
// stands in quotes and the last words have none after them. A quote that is not closed keeps all
// that follows from being split.
std::vector<std::string> hotkey_split_cmds(cstr str) {
    std::vector<std::string> list;
    std::string current;
    bool quoted = false;
    for (char c : str.view()) {
        // A quote right after a backslash neither opens nor closes a string.
        if (c == '"' && !current.ends_with('\\'))
            quoted = !quoted;
        current += c == '\r' || c == '\n' ? ' ' : c;
        if (c == ';' && !quoted)
            list.push_back(tvk_str_trim(std::exchange(current, {})));
    }
    return list;
}

// The sample starts with the commands that take arguments, in good and bad forms. The loops then
// add every row of both tables, so a new row is covered without a change here.
int main_hotkey_translate(int, char **) {
    std::string sample = R"(try; repeat 10; pause; pause "Turn the page"; catch; catch_break; repeat; until 3;
        signal "signal-test"; signal "signal-test" hello; no such words; ctrl nothing; set batch_delay;
        setting colormode:truecolor+resolution:300; setting_list "fileformat:jpeg"; setting_file book;)";
    for (const command &each : commands)
        sample += std::string(each.words) + ';';
    for (const auto &[word, variable] : variables)
        sample += "set " + word + " 2;";
    convert_hotkey_print_list(stdout, converter(sample, HOTKEY_APP_NONE, true).run(), nullptr);
    return 0;
}
