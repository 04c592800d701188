#pragma once

#include "async/task.h"
#include "extension_commands/messages.h"

namespace extension_commands {

// A connection's end of one connect cycle, of a tunnel or of a session that only names resolvers.
// It is begun once, started for each attempt, and stopped. Copies stand for the same cycle.
class ProviderCycle {
 public:
  ProviderCycle() : senders_(ConnectCycleId::random()) {}

  const ConnectCycleId& id() const { return senders_.connect_cycle_id(); }
  const NeConnectSenders& senders() const { return senders_; }

  // Completes when the bus has the command. The result of the command is reported to the senders.
  async::Task<> begin(VpnConfiguration configuration) const;
  async::Task<> start(StartPayload payload) const;
  // Waits 15 seconds at most for the extension's report, and logs it.
  async::Task<> stop(std::string requester) const;

 private:
  NeConnectSenders senders_;
};

}  // namespace extension_commands
