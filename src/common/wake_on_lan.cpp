/*
 * Turns a MAC address into a magic packet and sends it as an IPv4 datagram to one or more
 * broadcast addresses. wake_on_lan and the command main_windows_wakeonlan both read the digits
 * with read_mac and hand the six bytes to send_packet, which tries the addresses in turn. They
 * differ in what they take: the first drops colons and wants exactly twelve digits, the second
 * drops nothing and does not look beyond the twelfth.
 */
#include "common/wake_on_lan.h"

#include "base/core/file_io.h"
#include "base/core/format.h"
#include "base/core/log.h"
#include "base/core/numbers.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstdio>
#include <ifaddrs.h>
#include <net/if.h>
#include <optional>
#include <sys/socket.h>

namespace {

using mac_address = std::array<std::uint8_t, 6>;

// The number of pairs of digits read, up to the six of an address.
int read_mac(std::string_view digits, mac_address &mac) {
    // Pair n needs 2n + 2 digits: of "00112" two pairs are read and the last digit is left. Bytes
    // beyond the count returned are not written, so the address may be used only when the count is
    // 6.
    std::size_t pairs = 0;
    for (; pairs < mac.size() && digits.size() >= 2 * pairs + 2; pairs++) {
        std::optional<std::uint8_t> byte = ktl::parse_int<std::uint8_t>(digits.substr(2 * pairs, 2), 16);
        if (!byte)
            break;
        mac[pairs] = *byte;
    }
    return int(pairs);
}

// Of every network that this machine is on, and the one that stands for all of them.
std::vector<std::string> broadcast_addresses() {
    std::vector<std::string> addresses;
    ifaddrs *interfaces = nullptr;
    ::getifaddrs(&interfaces);
    for (const ifaddrs *i = interfaces; i; i = i->ifa_next) {
        char text[INET_ADDRSTRLEN];
        // ifa_broadaddr shares its storage with the peer address of a point-to-point link, so
        // IFF_BROADCAST has to be tested before it is read.
        if (i->ifa_flags & IFF_UP && i->ifa_flags & IFF_BROADCAST && i->ifa_broadaddr
            && i->ifa_broadaddr->sa_family == AF_INET
            && ::inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in *>(i->ifa_broadaddr)->sin_addr, text,
                           sizeof text))
            addresses.push_back(text);
    }
    ::freeifaddrs(interfaces);
    // Added whatever the loop has found, so the list is never empty.
    addresses.push_back("255.255.255.255");
    return addresses;
}

// 0 when one of the addresses took the packet.
int send_packet(const mac_address &mac, const std::vector<std::string> &addresses) {
    ktl::unique_fd fd(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    int on = 1;
    // Without SO_BROADCAST the system refuses to send to a broadcast address.
    if (!fd || ::setsockopt(fd.get(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on) != 0)
        return WAKE_NO_SOCKET;
    magic_packet_t packet = createMagicPacket(mac);
    // One success is enough: when only the second of three addresses takes the packet, the result
    // is WAKE_OK, and a later failure does not change it.
    int result = WAKE_NOT_SENT;
    for (const std::string &text : addresses) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(9);
        bool sent = ::inet_pton(AF_INET, text.c_str(), &address.sin_addr) == 1
                    && ::sendto(fd.get(), packet.data(), packet.size(), 0,
                                reinterpret_cast<const sockaddr *>(&address), sizeof address)
                           == ssize_t(packet.size());
        LogPrint(1, "wake_on_lan: >%s< %s\n", text.c_str(), sent ? "sent" : "ERROR not sent");
        if (sent)
            result = WAKE_OK;
    }
    // WAKE_OK means that the system took the packet, not that a machine woke up: UDP brings no
    // answer.
    return result;
}

} // namespace

magic_packet_t createMagicPacket(const mac_address &mac) {
    magic_packet_t packet;
    // Six bytes 0xff, then the address sixteen times: 6 + 16 * 6 = 102. The loop ends only on an
    // exact hit, so the size less six must stay a multiple of six.
    auto end = std::fill_n(packet.begin(), mac.size(), 0xff);
    while (end != packet.end())
        end = std::ranges::copy(mac, end).out;
    return packet;
}

int wake_on_lan(cstr mac, const std::vector<std::string> &addresses) {
    std::string digits = mac.str();
    std::erase(digits, ':');
    mac_address address;
    int result = WAKE_NO_MAC;
    // The length is tested as well because read_mac stops after six pairs and would not notice
    // digits too many.
    if (digits.size() == 12 && read_mac(digits, address) == 6)
        result = send_packet(address, addresses.empty() ? broadcast_addresses() : addresses);
    if (result)
        LogPrint(1, "wake_on_lan: ERROR %d >%s<\n", result, mac.c_str());
    return result;
}

int main_windows_wakeonlan(int argc, const char *const *argv) {
    auto say = [](const std::string &line) {
        std::puts(line.c_str());
        std::fflush(stdout);
    };
    say("wakeonlan start");
    if (argc < 2) {
        say("Usage:\n./wakeonlan <mac address> (<broadcast address>)");
        return WAKE_USAGE;
    }
    mac_address m;
    // In "00:11" the second pair would be ":1", so an address with colons ends here with too few
    // pairs.
    if (int pairs = read_mac(argv[1], m); pairs < 6) {
        say(ktl::format("Invalid mac address was given. %d >%s<", pairs, argv[1]));
        return WAKE_NO_MAC;
    }
    say(ktl::format("Packet will be sent to %02x:%02x:%02x:%02x:%02x:%02x", m[0], m[1], m[2], m[3], m[4],
                    m[5]));
    in_addr given;
    // A second argument that is no dotted IPv4 address gives way to the default; the line said
    // next shows which address is used.
    std::string broadcast =
        argc > 2 && ::inet_pton(AF_INET, argv[2], &given) == 1 ? argv[2] : "192.168.255.255";
    say(ktl::format("Broadcast address %s will be used.", broadcast.c_str()));
    int result = send_packet(m, {broadcast});
    say(result == WAKE_OK          ? "Wake up packet was sent."
        : result == WAKE_NO_SOCKET ? "Failed to setup a broadcast socket."
                                   : "Failed to send the wake up packet.");
    return result;
}
