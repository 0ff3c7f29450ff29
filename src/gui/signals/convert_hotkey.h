// Turns the commands of hotkey files ("ctrl scan single; move back;") into statements of a hotkey program; no
// GTK. Statements that are in the new language already stay what they are.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <string>
#include <vector>

// Whose keys they are.
enum : int { HOTKEY_APP_NONE = 0, HOTKEY_APP_KTL = 1, HOTKEY_APP_TOOL = 2, HOTKEY_APP_PAD = 3 };

// The one table of all command words, in any case. Each statement ends with ";". An unknown word costs the
// rest of its command, which `unknown` then names. Words that pad and scan tool have a signal of their own
// for give that one.
std::vector<std::string> convert_hotkey_to_signal(cstr text, int app = HOTKEY_APP_NONE,
                                                  std::string *unknown = nullptr);
// All in one text.
std::string convert_hotkey_gen_str(const std::vector<std::string> &list);
// Null is standard output.
void convert_hotkey_print_list(std::FILE *stream, const std::vector<std::string> &list, cstr name);

// The commands of a text, trimmed, each with its ";" and on one line; what follows the last ";" is left out.
std::vector<std::string> hotkey_split_cmds(cstr str);

// Converts a sample of every word, with traces.
int main_hotkey_translate(int argc, char **argv);
