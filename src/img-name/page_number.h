// Forms of page numbers, and the orders in which the pages of a folded magazine reach the scanner.
#pragma once

#include <string>

// "error" outside 1 to 3899.
std::string int2roman(int value);
// a to z, then aa, ab and so on; "error" outside 1 to 1000000.
std::string int2letter(int value, bool upper);

// The number of the page scanned at `position`, from 0, of `images`; `offset` is that of the first page. Only
// an even count gives every number once.
int img_name_magazine_simplex(int position, int images, int offset);
int img_name_magazine_duplex(int position, int images, int offset);
