/*
 * Finds the tunnel's interface by reading the state of network services in the dynamic store. The
 * daemon's own service is tried first, then those of the packet-tunnel extension, and both are
 * read in the same way. What the extension last said is kept for the whole process behind a mutex,
 * so an answer can depend on earlier calls.
 */
#include "network_info/tunnel_interface.h"

#include <mutex>

#include "network_info/dynamic_store.h"
#include "network_info/own_service.h"
#include "routing/links.h"
#include "routing/routes.h"

namespace network_info {

namespace {

constexpr std::string_view extension_identifier = "com.quorvane.vayl.PacketTunnel";
constexpr std::string_view status_connected = "2";

// Looks at the last entry only: if that is of the other family, the result is empty even when an
// earlier one would fit.
std::optional<ip::Address> last_address(const std::optional<Dictionary>& entity, bool v6) {
  auto addresses = addresses_of(entity, "Addresses");
  if (addresses.empty() || addresses.back().is_v6() != v6) return std::nullopt;
  return addresses.back();
}

// The IPv4 entry decides: without an interface name there, or once that interface has no index,
// the service counts as absent, whatever its IPv6 entry says. Missing addresses only leave their
// field empty.
std::optional<VaylTunnelInterface> from_state(const DynamicStore& store, const ServiceId& id) {
  auto v4 = store.service_state(id, "IPv4");
  auto name = text_of(v4, "InterfaceName");
  auto index = name ? routing::index_of(*name) : std::nullopt;
  if (!index) return std::nullopt;
  return VaylTunnelInterface{
      *name,
      *index,
      {last_address(v4, false), last_address(store.service_state(id, "IPv6"), true)}};
}

// The extension's service is at times connected without saying where: what it said last holds then.
std::optional<VaylTunnelInterface> find_packet_tunnel(const DynamicStore& store) {
  std::optional<VaylTunnelInterface> found;
  bool connected = false;
  for (const ServiceId& id : store.vpn_services_with_provider(extension_identifier)) {
    if (!found) found = from_state(store, id);
    connected |= text_of(store.service_state(id, "VPN"), "Status") == status_connected;
  }
  static std::mutex mutex;
  // Allocated and never freed, so no destructor runs at exit while another thread still reads it.
  static auto& last = *new std::optional<VaylTunnelInterface>();
  std::lock_guard lock(mutex);
  // A find replaces the memory, and no find without a connected service clears it. Only a
  // connected service that names no interface leaves the old value, which is then returned.
  if (found || !connected) last = found;
  return last;
}

}  // namespace

std::string TunnelInterfaceAddresses::to_text() const {
  return "IPv4: " + (v4 ? v4->to_text() : "") + ", IPv6: " + (v6 ? v6->to_text() : "");
}

std::optional<VaylTunnelInterface> VaylTunnelInterface::find() {
  auto store = DynamicStore::open();
  return store ? find(*store) : std::nullopt;
}

std::optional<VaylTunnelInterface> VaylTunnelInterface::find(const DynamicStore& store) {
  // The daemon's own entry may be left from a crash; its interface has gone then.
  if (auto own = from_state(store, own_service_id)) return own;
  return find_packet_tunnel(store);
}

bool VaylTunnelInterface::has_route_to_ip(const ip::Address& address) const {
  return routing::interface_towards(routing::Prefix::host(address.bytes())) == index;
}

std::string VaylTunnelInterface::to_text() const {
  return "Interface Index: " + std::to_string(index) + "\nInterface Name: " + name +
         "\nInterface Addresses: " + addresses.to_text() + "\n";
}

}  // namespace network_info
