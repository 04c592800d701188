#pragma once

#include "firewall/transaction.h"
#include "registration/edge_endpoints.h"

namespace firewall {

// The exceptions in the firewall through which one attempt to connect reaches the edge, one for
// each transport. Dropping the window removes its remaining exceptions without waiting for that.
//
// The engine has one list of endpoints for each transport, so a new window replaces the exceptions
// of an earlier one.
class EdgeFirewallWindow {
 public:
  // Completes when all exceptions are in force. After a failure there are none. Other changes that
  // are due can go into the same transaction.
  static async::Task<Result<EdgeFirewallWindow>> open(
      std::vector<registration::VaylSocketAddrPair> endpoints, FirewallCommander firewall,
      std::vector<Protocol> transports, FirewallTransactionBuilder together_with = {});

  EdgeFirewallWindow(EdgeFirewallWindow&& other) noexcept;
  ~EdgeFirewallWindow();

  // Removes all exceptions but the winner's, which stays for the tunnel even when the window is
  // dropped.
  async::Task<Result<>> settle(std::optional<Protocol> winner,
                               FirewallTransactionBuilder together_with = {});

 private:
  explicit EdgeFirewallWindow(FirewallCommander firewall) : firewall_(std::move(firewall)) {}

  FirewallCommander firewall_;
  std::vector<Protocol> holes_;
};

}  // namespace firewall
