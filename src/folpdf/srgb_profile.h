// sRGB as an ICC profile: what the colours of a document mean that brings no profile of its own.
#pragma once

#include <string_view>

std::string_view sRGBcolorspace();
