#pragma once

#include <memory>
#include <optional>

#include "firewall/transaction.h"
#include "packet_filter/control.h"

namespace firewall {

// The only task that changes the packet filter. It loads nothing before the first `Start`.
// Transactions that arrive while it loads rules are answered together after the next load.
//
//   auto engine = FirewallEngine::create();
//   auto running = async::spawn("Firewall engine", std::move(engine->task));
//
// The task ends when the last commander has gone. Then, or when it is dropped, the rules go too.
struct FirewallEngine {
  FirewallCommander commander;
  async::Task<> task;

  // Nothing when the packet filter cannot be opened.
  static std::optional<FirewallEngine> create();
  static FirewallEngine create(std::unique_ptr<packet_filter::Control> control);
};

}  // namespace firewall
