// Stored secrets: reversible scrambling of configuration values, and the hash of user passwords.
#pragma once

#include "base/core/cstr.h"

#include <string>

// Printable form of a text and back. Keeps values from being read at a glance; it is no encryption.
std::string az_001_encrypt(cstr key, cstr text);
std::string az_001_decrypt(cstr key, cstr scrambled);
// The key that all programs of an installation share; a setting of the build.
const char *az_001_key();

// The traditional DES-based crypt(3), for any two salt characters: these and 11 characters of hash.
std::string ktl_crypt(cstr password, cstr salt);
