#include "base/formats/ktl_crypt.h"

#include <crypt.h>
#include <stdexcept>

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

// Any character has a value; the 64 of the hash alphabet stand for it.
char salt_character(signed char c) {
    int value = c;
    if (value > 'Z')
        value -= 6;
    if (value > '9')
        value -= 7;
    return "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"[(value - '.') & 63];
}

} // namespace

std::string ktl_crypt(cstr password, cstr salt) {
    // Without any salt the hash would begin with a NUL and equal every other such hash.
    std::string salts = salt.empty() ? ".." : salt.str().substr(0, 2);
    salts.resize(2);
    // The system refuses salts outside its alphabet, and stored hashes have such.
    const char accepted[] = {salt_character(salts[0]), salt_character(salts[1]), '\0'};
    // Only eight characters count, and the system refuses 512.
    const std::string counting = password.str().substr(0, 8);
    crypt_data data{};
    std::string_view hash = ::crypt_r(counting.c_str(), accepted, &data);
    if (!hash.starts_with(accepted))
        throw std::runtime_error("no DES-based crypt(3) on this system");
    return std::string{salts[0], salts[1] ? salts[1] : salts[0]} + std::string(hash.substr(2));
}
