// Wakes a sleeping scanner by a packet that everybody on its network sees.
#pragma once

#include "base/core/cstr.h"

#include <array>
#include <cstdint>
#include <string>
#include <vector>

enum : int { WAKE_OK = 0, WAKE_NO_MAC = 1, WAKE_NO_SOCKET = 2, WAKE_NOT_SENT = 3, WAKE_USAGE = 4 };

using magic_packet_t = std::array<std::uint8_t, 102>;
magic_packet_t createMagicPacket(const std::array<std::uint8_t, 6> &mac);

// `mac` has twelve hexadecimal digits, with or without ":" between the pairs. The packet goes to the given
// addresses, else to all networks of this machine: 0 when one of them took it.
int wake_on_lan(cstr mac, const std::vector<std::string> &addresses = {});

// The same as a command: a MAC address without ":" and perhaps a broadcast address.
int main_windows_wakeonlan(int argc, const char *const *argv);
