#pragma once

#include <memory>

#include "split_tunnel/active_config.h"

namespace split_tunnel {

// The addresses that the split tunnel's host names have had. It outlasts connections, since
// programs keep an answer longer than that, and only grows: to forget them, take a new one. Copies
// share the addresses; for any thread.
class DynamicSplitTunnelCache {
 public:
  DynamicSplitTunnelCache();

  void retain_addresses(std::span<const ip::Address> addresses) const;
  std::vector<ip::Address> snapshot() const;  // in ascending order

  // The routing with these addresses among its networks.
  TunnelRouting widen_subnets(TunnelRouting routing) const;

 private:
  struct Shared;
  std::shared_ptr<Shared> shared_;
};

}  // namespace split_tunnel
