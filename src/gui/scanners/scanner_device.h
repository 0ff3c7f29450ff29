// What the scanner dialogs do with a scanner and its definition file. Free of widgets, for any thread.
#pragma once

#include "base/core/cstr.h"
#include "skv-client/session/skv.h"

#include <map>

namespace ktl {

std::shared_ptr<tvk_skv_t> scanner_session(cstr host, cstr proxy);

// Text items of a definition file, by key.
using scanner_items = std::map<std::string, std::string>;

// What the session's scanner tells about itself, and "mac2" when it has a second address that answers. None
// when it does not answer.
std::optional<scanner_items> describe_scanner(tvk_skv_t &session);

// Sends the wake-up packet. That for a scanner on this machine does not leave it.
void wake_scanner(cstr host, cstr mac);

// Adds what the scanner with this address has told, unless the file has another address by now. False when it
// cannot be written.
[[nodiscard]] bool store_scanner_items(cstr file, cstr host, const scanner_items &items);
// The definition file of a scanner.
std::string scanner_file(cstr id);
// The current time as ten digits, or the next that no scanner has.
std::string unused_scanner_id();

} // namespace ktl
