/*
 * Gives the hexadecimal digest of a text, of which only the first bytes up to a limit count.
 * Without a text it takes the current date instead.
 */
#include "folpdf/folpdf.h"

#include "base/core/format.h"

#include <ctime>
#include <openssl/evp.h>
#include <stdexcept>

namespace {

std::string calc_sum(const EVP_MD *type, cstr text, std::size_t longest, int count) {
    std::string input(text.view().substr(0, longest));
    // The count tells apart digests made at the same date; 0 adds nothing.
    if (text.none())
        input = folpdf_date(std::time(nullptr)) + (count ? ktl::format("%d", count) : "");
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    if (!EVP_Digest(input.data(), input.size(), digest, &size, type, nullptr))
        throw std::runtime_error("this system's libcrypto refuses a digest");
    std::string digits;
    for (unsigned i = 0; i < size; i++)
        digits += ktl::format("%02x", digest[i]);
    return digits;
}

} // namespace

std::string folpdf_calc_md5sum(cstr text, int count) {
    return calc_sum(EVP_md5(), text, 1024, count);
}

std::string folpdf_calc_sha256sum(cstr text, int count) {
    // One byte more than the other two; changing it would alter the digest of any longer text.
    return calc_sum(EVP_sha256(), text, 1025, count);
}

std::string folpdf_calc_sha512sum(cstr text, int count) {
    return calc_sum(EVP_sha512(), text, 1024, count);
}
