// The languages that the OCR program can read: one for each ".traineddata" file in its folder.
#pragma once

#include "base/core/cstr.h"

#include <cstdio>
#include <optional>
#include <string>
#include <vector>

struct key_val_t {
    std::string key, val;
};

// The folder of those files: the configured one, or after an update of the OCR program, whose version stands
// in the folder's name, the newest that there is.
std::string find_tessdata(const std::string &configured = "/usr/share/tesseract-ocr/4.00/tessdata");
// What books are read in until somebody chooses: the language of the interface where its data is installed,
// else English.
std::string default_ocr_language();
// Codes with their names in the user's language, sorted by name. None when the folder cannot be read.
std::optional<std::vector<key_val_t>> get_tesseract_key_val_list(cstr path);
// The same as texts to translate, for the translation tool: 0, or 1.
int generate_tesseract_lingo_list_file(std::FILE *fp, cstr path);
