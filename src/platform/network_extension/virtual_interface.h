// Inside the packet-tunnel extension: the tunnel device that the system has made for it, and the
// settings that the system applies on its behalf. All of this blocks.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/result.h"
#include "routing/prefix.h"

namespace network_extension {

struct TunnelNetworkSettings {
  std::vector<routing::Prefix> addresses;
  // If several routes contain a destination, the longest counts; of two equal, the excluded one.
  std::vector<routing::Prefix> included_routes;
  std::vector<routing::Prefix> excluded_routes;
  std::uint16_t mtu = 0;
  std::vector<std::string> dns_servers;  // for all queries; without any, the resolver is left alone
  std::vector<std::string> search_domains;
};

// The device of a tunnel. Its descriptor is open in this process while this object lives, and can
// be found by the device's name. For one thread at a time.
class VirtualInterface {
 public:
  // `provider` is the extension's identifier, by which others find the device in the configuration
  // store. Routes that are enforced also win over those of the local networks.
  static platform::Result<VirtualInterface> create(std::string provider, bool enforces_routes);
  VirtualInterface(VirtualInterface&&) noexcept;
  ~VirtualInterface();

  const std::string& name() const;
  // Replaces the settings; std::nullopt withdraws them. Destinations that old and new ones send the
  // same way are not disturbed. A failure leaves some of each, until the next call.
  platform::Result<> apply(const std::optional<TunnelNetworkSettings>& settings);

  // For the system, while no extension runs: undoes what one that has died could not.
  static void clear_leftovers();

 private:
  class Applied;
  explicit VirtualInterface(std::unique_ptr<Applied> applied);

  std::unique_ptr<Applied> applied_;
};

}  // namespace network_extension
