// The command line of `lingo`.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>

// Runs the editor on a source file, or without one; its exit status.
using lingo_editor = std::function<int(const std::optional<std::string> &file)>;

// Carries out the words that follow the program's name. The exit status: 1 when a command failed or the words
// make no sense.
int lingo_edit(std::span<const std::string> words, const lingo_editor &edit);
