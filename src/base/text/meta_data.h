// Texts for metadata packets.
#pragma once

#include "base/core/cstr.h"

#include <string>

// What "skv:" stands for, the prefix of everything that scanners tell.
inline constexpr char SKV_XMP_NAMESPACE[] = "urn:skv:scanner:1.0";

// With the five special characters of XML as entities, and without the characters that it cannot hold.
std::string meta_data_xml_escape(cstr text);

// A time-based identifier; `node` is 12 hexadecimal digits. No two calls of a process give the same.
std::string meta_data_gen_uuid(cstr node);
