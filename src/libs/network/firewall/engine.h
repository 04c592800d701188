#pragma once

#include <memory>
#include <optional>

#include "firewall/transaction.h"
#include "packet_filter/control.h"

namespace firewall {

// The one task that changes the packet filter. It loads nothing before the first `Start`, and
// answers all transactions that have come while it was busy with one load.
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
