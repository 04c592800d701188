#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "ip/socket_address.h"
#include "record/record.h"

// A pair of addresses from the service, one of each family.
namespace registration {

// For descriptions of fields that take one family: .as(address_text, address_from<true>)
inline std::string address_text(const ip::Address& address) { return address.to_text(); }
template <bool v6>
std::expected<ip::Address, std::string> address_from(std::string text) {
  auto address = ip::Address::from_text(text);
  if (address && address->is_v6() == v6) return *address;
  return std::unexpected(v6 ? "invalid IPv6 address syntax" : "invalid IPv4 address syntax");
}

// The device's own addresses in the tunnel.
struct VaylEndpoint {
  ip::Address v4;
  ip::Address v6{0, 0, 0, 0, 0, 0, 0, 0};
  RECORD(VaylEndpoint);
};

// The addresses and ports of the tunnel's edge.
struct VaylSocketAddrPair {
  ip::SocketAddress v4;
  ip::SocketAddress v6{.address{0, 0, 0, 0, 0, 0, 0, 0}};
  RECORD(VaylSocketAddrPair);
};

// ---- The tunnel as the device API describes it ----

struct VaylInterface {
  VaylEndpoint addresses;
  RECORD(VaylInterface);
};

struct VaylServerEndpoint {
  ip::SocketAddress v4;
  ip::SocketAddress v6{.address{0, 0, 0, 0, 0, 0, 0, 0}};
  std::optional<std::vector<std::uint16_t>> ports;  // in place of the ports above
  RECORD(VaylServerEndpoint);
};

struct VaylServer {
  std::string public_key;
  VaylServerEndpoint endpoint;
  RECORD(VaylServer);
};

}  // namespace registration
