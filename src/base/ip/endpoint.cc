/*
 * Writes endpoints and packets for readers: PacketDisplay passes each side to fmt_endpoint(),
 * which leaves the joining of address and port to SocketAddress.
 */
#include "ip/endpoint.h"

#include "ip/socket_address.h"

namespace ip {

std::string_view to_text(IPAddressType type) { return type == IPAddressType::v4 ? "IPv4" : "IPv6"; }

std::string fmt_endpoint(const ip::Address& address, std::optional<std::uint16_t> port) {
  // Port 0 is still written; only a missing port gives the bare address.
  return port ? ip::SocketAddress{address, *port}.to_text() : address.to_text();
}

std::string PacketDisplay::to_text() const {
  return std::string(protocol) + " " + fmt_endpoint(source, source_port) + " > " +
         fmt_endpoint(destination, destination_port);
}

}  // namespace ip
