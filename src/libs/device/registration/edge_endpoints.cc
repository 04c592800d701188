/*
 * Describes the tunnel's addresses as records whose v4 and v6 fields are kept as text. Each such
 * field is read by a converter bound to one family, so an address cannot end up in the field of
 * the other.
 */
#include "registration/edge_endpoints.h"

#include "record/describe.h"

namespace registration {
namespace {

std::string socket_text(const ip::SocketAddress& address) { return address.to_text(); }

template <bool v6>
std::expected<ip::SocketAddress, std::string> socket_from(std::string text) {
  auto address = ip::SocketAddress::from_text(text);
  // An address that parses but belongs to the other family gets the same error as text that does
  // not parse.
  if (address && address->address.is_v6() == v6) return *address;
  return std::unexpected(v6 ? "invalid IPv6 socket address syntax"
                            : "invalid IPv4 socket address syntax");
}

}  // namespace

DESCRIBE_RECORD(VaylEndpoint) {
  // The template argument must match the field: false takes IPv4 only, true IPv6 only.
  record.field("v4", v4).as(address_text, address_from<false>);
  record.field("v6", v6).as(address_text, address_from<true>);
}

DESCRIBE_RECORD(VaylSocketAddrPair) {
  record.field("v4", v4).as(socket_text, socket_from<false>);
  record.field("v6", v6).as(socket_text, socket_from<true>);
}

DESCRIBE_RECORD(VaylInterface) { record.field("addresses", addresses); }

DESCRIBE_RECORD(VaylServerEndpoint) {
  record.field("v4", v4).as(socket_text, socket_from<false>);
  record.field("v6", v6).as(socket_text, socket_from<true>);
  record.field("ports", ports);
}

DESCRIBE_RECORD(VaylServer) {
  record.field("public_key", public_key);
  record.field("endpoint", endpoint);
}

}  // namespace registration
