/*
 * Writes page numbers as Roman numerals or letters, and maps a scan position in a folded magazine
 * to its page. The functions share no state, and each result depends on the arguments alone.
 */
#include "img-name/page_number.h"

#include <cstdint>
#include <utility>

std::string int2roman(int value) {
    static constexpr std::pair<int, const char *> symbols[] = {
        {1000, "M"}, {900, "CM"}, {500, "D"}, {400, "CD"}, {100, "C"}, {90, "XC"}, {50, "L"},
        {40, "XL"},  {10, "X"},   {9, "IX"},  {5, "V"},    {4, "IV"},  {1, "I"}};
    if (value < 1 || value > 3899)
        return "error";
    std::string numeral;
    // Needs the largest amount first, with pairs such as CM as entries of their own: 1994 gives M,
    // CM, XC, IV.
    for (auto [amount, symbol] : symbols) {
        for (; value >= amount; value -= amount)
            numeral += symbol;
    }
    return numeral;
}

std::string int2letter(int value, bool upper) {
    if (value < 1 || value > 1000000)
        return "error";
    std::string letters;
    // The digits run from 1 to 26 without a zero, hence value - 1: 28 gives b, then 1 gives a, so
    // "ab".
    for (; value > 0; value = (value - 1) / 26)
        letters.insert(letters.begin(), char((upper ? 'A' : 'a') + (value - 1) % 26));
    return letters;
}

// Both in 64 bits: a script may pass any numbers.
int img_name_magazine_simplex(int position, int images, int offset) {
    const std::int64_t p = position, n = images, half = n / 2;
    const bool odd = p % 2 != 0;
    std::int64_t page;
    // With offset 1, eight images give 4, 5, 2, 7, 6, 3, 8, 1.
    if (p >= half)
        page = odd ? n - p : p + 2;
    else if (n % 4 == 0)
        page = odd ? half + p : half - p;
    else if (p <= 0)
        page = half + 1;
    else
        page = odd ? half - p : half + p;
    return int(page + offset - 1);
}

int img_name_magazine_duplex(int position, int images, int offset) {
    const std::int64_t p = position, n = images;
    const bool half_sheet = n % 4 != 0; // it lies in the middle and is scanned first
    const std::int64_t of_sheet[] = {(n + p) / 2 + 2, (n - p) / 2 + 1, (n - p) / 2, (n + p) / 2};
    // With offset 1, eight images give 6, 4, 3, 5, 8, 2, 1, 7. The mask keeps the index within 0
    // to 3 even for a negative position.
    std::int64_t page = of_sheet[(half_sheet ? p - 2 : p) & 3];
    if (half_sheet && p < 2)
        page = p < 0 ? 0 : n / 2 + 1 - p;
    return int(page + offset - 1);
}
