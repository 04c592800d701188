/*
 * Opens the firewall to the edge's endpoints for the transports being tried, and closes what is
 * not needed. The window remembers one hole for each transport; settle keeps the winner's and
 * closes the rest, while a window destroyed unsettled closes them all.
 */
#include "firewall/edge_window.h"

#include <algorithm>
#include <utility>

#include "error/try.h"
#include "events/log.h"

namespace firewall {

async::Task<Result<EdgeFirewallWindow>> EdgeFirewallWindow::open(
    std::vector<registration::VaylSocketAddrPair> endpoints, FirewallCommander firewall,
    std::vector<Protocol> transports, FirewallTransactionBuilder together_with) {
  std::vector<ip::SocketAddress> addresses;
  for (const auto& pair : endpoints) {
    for (const ip::SocketAddress& each : {pair.v4, pair.v6}) {
      // An unspecified address stands for a family that the pair lacks.
      if (!each.address.is_unspecified()) addresses.push_back(each);
    }
  }
  // The window records its holes first, because the engine keeps them even if it fails to load the
  // rules.
  EdgeFirewallWindow window(firewall);
  for (Protocol transport : transports) {
    // A transport listed twice gets one hole.
    if (std::ranges::count(window.holes_, transport) != 0) continue;
    window.holes_.push_back(transport);
    together_with.allow_tunnel(transport, addresses);
  }
  // On failure the window is destroyed here, and its destructor closes the recorded holes.
  CO_TRY(co_await together_with.commit(firewall));
  co_return window;
}

// The source is left without holes, so only the new window closes them.
EdgeFirewallWindow::EdgeFirewallWindow(EdgeFirewallWindow&& other) noexcept
    : firewall_(std::move(other.firewall_)), holes_(std::exchange(other.holes_, {})) {}

EdgeFirewallWindow::~EdgeFirewallWindow() {
  FirewallTransactionBuilder closing;
  for (Protocol hole : holes_) {
    LOG_DEBUG("Reverting edge firewall hole on drop").with("reverting", hole);
    // An empty list closes the hole.
    closing.allow_tunnel(hole, {});
  }
  closing.fire_and_forget(firewall_);
}

async::Task<Result<>> EdgeFirewallWindow::settle(std::optional<Protocol> winner,
                                                 FirewallTransactionBuilder together_with) {
  // Emptied before the commit, so that the destructor leaves the winner's hole open. With holes
  // for Udp and Tcp and the winner Udp, only Tcp is closed; without a winner, both are.
  for (Protocol hole : std::exchange(holes_, {})) {
    if (hole == winner) continue;
    LOG_DEBUG("Reverting unused edge firewall hole")
        .with("winner", winner ? "Some(" + std::string(to_text(*winner)) + ")" : "None")
        .with("reverting", hole);
    together_with.allow_tunnel(hole, {});
  }
  return together_with.commit(firewall_);
}

}  // namespace firewall
