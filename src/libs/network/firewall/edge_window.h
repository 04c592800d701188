#pragma once

#include "firewall/transaction.h"
#include "registration/edge_endpoints.h"

namespace firewall {

// The holes through which one attempt to connect reaches the edge, one for each transport. Dropping
// the window closes those that it still has, without waiting for that.
//
// The engine knows one list of endpoints for each transport: a later window replaces what an
// earlier one has left.
class EdgeFirewallWindow {
 public:
  // Completes when all holes are open. After a failure none is.
  static async::Task<Result<EdgeFirewallWindow>> open(
      std::vector<registration::VaylSocketAddrPair> endpoints, FirewallCommander firewall,
      std::vector<Protocol> transports);

  EdgeFirewallWindow(EdgeFirewallWindow&& other) noexcept;
  ~EdgeFirewallWindow();

  // Closes all holes but the winner's, which stays open for the tunnel also when the window goes.
  async::Task<Result<>> settle(std::optional<Protocol> winner);

 private:
  explicit EdgeFirewallWindow(FirewallCommander firewall) : firewall_(std::move(firewall)) {}

  FirewallCommander firewall_;
  std::vector<Protocol> holes_;
};

}  // namespace firewall
