// What is made of a translation source: the catalogues that programs load, and a list for spreadsheets.
#pragma once

#include "base/formats/lingo_source.h"

// Writes the catalogue of every language, under its file name; with `dest_folder` into the folder
// "LANGUAGE-edit" there. Only used items get in, with the default language's text where they have no entry.
// With `lingo_global.show_posnr` every text begins with its item's position. 0; 1, printed, when the source
// defines no language or a catalogue cannot be written: none is then left cut short.
[[nodiscard]] int split_file(const lingo_source_t &source, cstr dest_folder);

// A tab-separated row for every item. 0; 1, printed, when the file cannot be written.
[[nodiscard]] int to_excel_unicode_text(const lingo_source_t &source, cstr out_path);
