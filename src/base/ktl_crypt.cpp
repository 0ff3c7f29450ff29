#include "base/ktl_crypt.h"

#include <array>
#include <cstdint>
#include <utility>

static_assert(sizeof KTL_SCRAMBLER_KEY == 34 + 1);

const char *az_001_key() {
    return KTL_SCRAMBLER_KEY;
}

// The last byte comes first, each as two characters from "0" upwards: the high half doubled, the low half.
std::string az_001_encrypt(cstr key, cstr text) {
    std::string_view keys = key.view(), plain = text.view();
    std::string scrambled(2 * plain.size(), '\0');
    for (std::size_t i = 0; i < plain.size(); i++) {
        auto k = static_cast<unsigned char>(keys[i % keys.size()]);
        auto byte = static_cast<unsigned char>((plain[i] + k) ^ k);
        std::size_t pair = scrambled.size() - 2 * (i + 1);
        scrambled[pair] = char('0' + 2 * (byte >> 4));
        scrambled[pair + 1] = char('0' + (byte & 15));
    }
    return scrambled;
}

std::string az_001_decrypt(cstr key, cstr scrambled) {
    std::string_view keys = key.view(), pairs = scrambled.view();
    std::string plain;
    // An odd character, which only an edited file has, is the first one and left out.
    for (std::size_t i = 0; i < pairs.size() / 2; i++) {
        std::size_t pair = pairs.size() - 2 * (i + 1);
        auto byte = static_cast<unsigned char>((pairs[pair] - '0') / 2 * 16 | (pairs[pair + 1] - '0'));
        if (!byte)
            break;
        auto k = static_cast<unsigned char>(keys[i % keys.size()]);
        plain += char((byte ^ k) - k);
    }
    return plain;
}

namespace {

// DES by the tables of the standard, which count bits from 1 at the most significant end.

constexpr std::uint8_t key_choice_1[] = {57, 49, 41, 33, 25, 17, 9,  1,  58, 50, 42, 34, 26, 18,
                                         10, 2,  59, 51, 43, 35, 27, 19, 11, 3,  60, 52, 44, 36,
                                         63, 55, 47, 39, 31, 23, 15, 7,  62, 54, 46, 38, 30, 22,
                                         14, 6,  61, 53, 45, 37, 29, 21, 13, 5,  28, 20, 12, 4};
constexpr std::uint8_t key_choice_2[] = {14, 17, 11, 24, 1,  5,  3,  28, 15, 6,  21, 10, 23, 19, 12, 4,
                                         26, 8,  16, 7,  27, 20, 13, 2,  41, 52, 31, 37, 47, 55, 30, 40,
                                         51, 45, 33, 48, 44, 49, 39, 56, 34, 53, 46, 42, 50, 36, 29, 32};
constexpr std::uint8_t key_shifts[] = {1, 1, 2, 2, 2, 2, 2, 2, 1, 2, 2, 2, 2, 2, 2, 1};
constexpr std::uint8_t expansion[] = {32, 1,  2,  3,  4,  5,  4,  5,  6,  7,  8,  9,  8,  9,  10, 11,
                                      12, 13, 12, 13, 14, 15, 16, 17, 16, 17, 18, 19, 20, 21, 20, 21,
                                      22, 23, 24, 25, 24, 25, 26, 27, 28, 29, 28, 29, 30, 31, 32, 1};
constexpr std::uint8_t round_permutation[] = {16, 7, 20, 21, 29, 12, 28, 17, 1,  15, 23, 26, 5,  18, 31, 10,
                                              2,  8, 24, 14, 32, 27, 3,  9,  19, 13, 30, 6,  22, 11, 4,  25};
constexpr std::uint8_t final_permutation[] = {40, 8, 48, 16, 56, 24, 64, 32, 39, 7, 47, 15, 55, 23, 63, 31,
                                              38, 6, 46, 14, 54, 22, 62, 30, 37, 5, 45, 13, 53, 21, 61, 29,
                                              36, 4, 44, 12, 52, 20, 60, 28, 35, 3, 43, 11, 51, 19, 59, 27,
                                              34, 2, 42, 10, 50, 18, 58, 26, 33, 1, 41, 9,  49, 17, 57, 25};
constexpr std::uint8_t substitution[8][64] = {
    {14, 4,  13, 1, 2,  15, 11, 8, 3, 10, 6, 12, 5,  9,  0,  7,  0,  15, 7,  4,  14, 2,
     13, 1,  10, 6, 12, 11, 9,  5, 3, 8,  4, 1,  14, 8,  13, 6,  2,  11, 15, 12, 9,  7,
     3,  10, 5,  0, 15, 12, 8,  2, 4, 9,  1, 7,  5,  11, 3,  14, 10, 0,  6,  13},
    {15, 1,  8,  14, 6,  11, 3,  4, 9,  7,  2, 13, 12, 0,  5,  10, 3,  13, 4,  7, 15, 2,
     8,  14, 12, 0,  1,  10, 6,  9, 11, 5,  0, 14, 7,  11, 10, 4,  13, 1,  5,  8, 12, 6,
     9,  3,  2,  15, 13, 8,  10, 1, 3,  15, 4, 2,  11, 6,  7,  12, 0,  5,  14, 9},
    {10, 0,  9,  14, 6, 3,  15, 5,  1,  13, 12, 7, 11, 4,  2,  8,  13, 7, 0,  9, 3, 4,
     6,  10, 2,  8,  5, 14, 12, 11, 15, 1,  13, 6, 4,  9,  8,  15, 3,  0, 11, 1, 2, 12,
     5,  10, 14, 7,  1, 10, 13, 0,  6,  9,  8,  7, 4,  15, 14, 3,  11, 5, 2,  12},
    {7, 13, 14, 3, 0, 6,  9, 10, 1,  2, 8,  5, 11, 12, 4,  15, 13, 8,  11, 5, 6, 15,
     0, 3,  4,  7, 2, 12, 1, 10, 14, 9, 10, 6, 9,  0,  12, 11, 7,  13, 15, 1, 3, 14,
     5, 2,  8,  4, 3, 15, 0, 6,  10, 1, 13, 8, 9,  4,  5,  11, 12, 7,  2,  14},
    {2,  12, 4, 1,  7,  10, 11, 6, 8, 5,  3, 15, 13, 0,  14, 9,  14, 11, 2,  12, 4,  7,
     13, 1,  5, 0,  15, 10, 3,  9, 8, 6,  4, 2,  1,  11, 10, 13, 7,  8,  15, 9,  12, 5,
     6,  3,  0, 14, 11, 8,  12, 7, 1, 14, 2, 13, 6,  15, 0,  9,  10, 4,  5,  3},
    {12, 1,  10, 15, 9,  2,  6, 8,  0, 13, 3,  4,  14, 7,  5, 11, 10, 15, 4, 2, 7, 12,
     9,  5,  6,  1,  13, 14, 0, 11, 3, 8,  9,  14, 15, 5,  2, 8,  12, 3,  7, 0, 4, 10,
     1,  13, 11, 6,  4,  3,  2, 12, 9, 5,  15, 10, 11, 14, 1, 7,  6,  0,  8, 13},
    {4, 11, 2,  14, 15, 0,  8,  13, 3, 12, 9,  7, 5,  10, 6,  1,  13, 0,  11, 7,  4, 9,
     1, 10, 14, 3,  5,  12, 2,  15, 8, 6,  1,  4, 11, 13, 12, 3,  7,  14, 10, 15, 6, 8,
     0, 5,  9,  2,  6,  11, 13, 8,  1, 4,  10, 7, 9,  5,  0,  15, 14, 2,  3,  12},
    {13, 2, 8,  4, 6, 15, 11, 1,  10, 9,  3, 14, 5,  0,  12, 7,  1,  15, 13, 8, 10, 3,
     7,  4, 12, 5, 6, 11, 0,  14, 9,  2,  7, 11, 4,  1,  9,  12, 14, 2,  0,  6, 10, 13,
     15, 3, 5,  8, 2, 1,  14, 7,  4,  10, 8, 13, 15, 12, 9,  0,  3,  5,  6,  11}};

template <std::size_t Count>
std::uint64_t pick_bits(std::uint64_t value, int width, const std::uint8_t (&places)[Count]) {
    std::uint64_t result = 0;
    for (int place : places)
        result = result << 1 | (value >> (width - place) & 1);
    return result;
}

std::array<std::uint64_t, 16> key_schedule(std::uint64_t key) {
    std::array<std::uint64_t, 16> round_keys;
    std::uint64_t chosen = pick_bits(key, 64, key_choice_1);
    std::uint64_t c = chosen >> 28, d = chosen & 0xfffffff;
    for (int round = 0; round < 16; round++) {
        int shift = key_shifts[round];
        c = (c << shift | c >> (28 - shift)) & 0xfffffff;
        d = (d << shift | d >> (28 - shift)) & 0xfffffff;
        round_keys[round] = pick_bits(c << 28 | d, 56, key_choice_2);
    }
    return round_keys;
}

// `salt` marks the bits that change places between the halves of the expanded block.
std::uint64_t round_function(std::uint64_t half, std::uint64_t round_key, std::uint64_t salt) {
    std::uint64_t wide = pick_bits(half, 32, expansion);
    std::uint64_t swapped = (wide >> 24 ^ wide) & salt;
    wide ^= swapped << 24 | swapped;
    wide ^= round_key;
    std::uint64_t result = 0;
    for (int box = 0; box < 8; box++) {
        unsigned bits = wide >> (42 - 6 * box) & 63;
        unsigned row = (bits >> 4 & 2) | (bits & 1), column = bits >> 1 & 15;
        result = result << 4 | substitution[box][16 * row + column];
    }
    return pick_bits(result, 32, round_permutation);
}

// Any character has a value; only those of the hash alphabet have one of their own.
unsigned salt_value(signed char c) {
    int value = c;
    if (value > 'Z')
        value -= 6;
    if (value > '9')
        value -= 7;
    return unsigned(value - '.') & 63;
}

char hash_character(unsigned value) {
    return "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"[value];
}

} // namespace

std::string ktl_crypt(cstr password, cstr salt) {
    std::uint64_t key = 0;
    std::string_view typed = password.view();
    for (std::size_t i = 0; i < 8; i++)
        key = key << 8 | (i < typed.size() ? (typed[i] & 127) << 1 : 0);

    // Without any salt the hash would begin with a NUL and equal every other such hash.
    std::string salts = salt.empty() ? ".." : salt.str().substr(0, 2);
    salts.resize(2);
    std::uint64_t salt_bits = 0;
    for (int i = 0; i < 12; i++)
        salt_bits |= std::uint64_t(salt_value(salts[i / 6]) >> (i % 6) & 1) << (23 - i);

    // The initial permutation leaves zeros as they are, and undoes the final one of the encryption before.
    std::uint64_t left = 0, right = 0;
    std::array<std::uint64_t, 16> round_keys = key_schedule(key);
    for (int time = 0; time < 25; time++) {
        for (std::uint64_t round_key : round_keys) {
            left ^= round_function(right, round_key, salt_bits);
            std::swap(left, right);
        }
        std::swap(left, right);
    }
    std::uint64_t block = pick_bits(left << 32 | right, 64, final_permutation);

    std::string hash{salts[0], salts[1] ? salts[1] : salts[0]};
    for (int shift = 58; shift >= 4; shift -= 6)
        hash += hash_character(block >> shift & 63);
    return hash + hash_character(block << 2 & 63);
}
