/*
 * Checks a scrambler that can be undone and a password hash that cannot. Random texts go through
 * the scrambler and back, and random passwords are hashed both here and by crypt_r of the system,
 * which must agree. The fixed seeds give the same data in every run.
 */
#include "base/ktl_crypt.h"

#include <crypt.h>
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
        // Scrambled text has an even length; one extra character in front must not disturb the
        // result.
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

TEST(PasswordHash, IsThatOfTheSystem) {
    const std::string alphabet = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
    std::mt19937 random(2);
    for (char first : alphabet) {
        std::string salt = {first, alphabet[random() % 64]};
        std::string password;
        // Lengths from 0 to 10 go past the 8 characters that the traditional hash takes into
        // account.
        for (unsigned length = random() % 11; password.size() < length;)
            password += char(1 + random() % 255);
        // crypt_r needs its data cleared before the first use.
        crypt_data data{};
        EXPECT_STREQ(ktl_crypt(password, salt).c_str(), ::crypt_r(password.c_str(), salt.c_str(), &data));
    }
}

TEST(PasswordHash, TakesAnySalt) {
    // These characters have the values of "3" and "q".
    EXPECT_EQ(ktl_crypt("secret", ":\xe4rest"), ":\xe4" + ktl_crypt("secret", "3q").substr(2));
    EXPECT_EQ(ktl_crypt("secret", "a").substr(0, 2), "aa");
    // Even without a salt there are 2 characters for it and 11 for the hash.
    EXPECT_EQ(ktl_crypt("secret", "").size(), 13u);
}
