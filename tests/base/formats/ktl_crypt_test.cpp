#include "base/formats/ktl_crypt.h"

#include <gtest/gtest.h>
#include <random>

TEST(Scrambler, GivesEveryTextBack) {
    std::mt19937 random(1);
    std::string text;
    EXPECT_EQ(az_001_encrypt(az_001_key(), text), "");
    for (int length = 1; length <= 100; length++) {
        text += char(1 + random() % 255);
        std::string scrambled = az_001_encrypt(az_001_key(), text);
        EXPECT_EQ(scrambled.size(), 2 * text.size());
        EXPECT_EQ(scrambled.find_first_not_of("0123456789:;<=>?@ABCDEFGHIJKLMN"), std::string::npos);
        EXPECT_EQ(az_001_decrypt(az_001_key(), scrambled), text);
        EXPECT_EQ(az_001_decrypt(az_001_key(), "7" + scrambled), text);
    }
}

// Stored values have to stay readable.
TEST(Scrambler, KeepsItsForm) {
    // ('a' + 'K') ^ 'K' = 0xe7, ('b' + 'e') ^ 'e' = 0xa2, the last byte first.
    EXPECT_EQ(az_001_encrypt("Key", "ab"), "D2L7");
    EXPECT_EQ(std::string(az_001_key())
                  .find_first_not_of("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789$/"),
              std::string::npos);
}

// Stored hashes have to stay valid.
TEST(PasswordHash, IsTheTraditionalOneForAnySalt) {
    struct {
        const char *password, *salt, *hash;
    } cases[] = {
        {"rasmuslerdorf", "rl", "rl.3StKT.4T8M"},
        {"", "ab", "abmF1QH4PEr.E"},
        {"12345678", "./", "./qw5JW./79Vg"},
        {"12345678 and more", "./", "./qw5JW./79Vg"},
        {"s\xe4ge\x80", "Zz", "ZzOAQusGaRZ9Q"},
        // Characters outside the alphabet have the values of others, here of "3" and "q".
        {"secret", "3q", "3qSZeqJT3LgA2"},
        {"secret", ":\xe4rest", ":\xe4SZeqJT3LgA2"},
        {"secret", "%\x7f", "%\x7fKhvjv8pPiu2"},
        {"secret", "a", "aaHgU7acIJ11I"},
        {"secret", "", "..EBVOMug1tuI"},
    };
    for (const auto &c : cases)
        EXPECT_EQ(ktl_crypt(c.password, c.salt), c.hash) << c.salt;
    EXPECT_EQ(ktl_crypt("12345678" + std::string(504, 'x'), "./"), "./qw5JW./79Vg");
}
