#pragma once

#include <memory>
#include <optional>
#include <variant>

#include "async/channel.h"
#include "daemon_status/daemon_status.h"
#include "ip/address.h"

namespace daemon_status {

struct ConnectionEstablished {
  std::optional<ip::Address> local_address;  // of the connection to the edge
};

// A progress report of one attempt to connect, for the connection actor.
using ConnectionStatus = std::variant<Connecting, ConnectionEstablished>;

// Reports the progress of an attempt to connect. Every task of the attempt has a copy, all copies
// report to one receiver, and any thread may use them. Reporting never waits and never fails, even
// when the receiver is gone.
class ConnectingStatusUpdater {
 public:
  explicit ConnectingStatusUpdater(async::UnboundedSender<ConnectionStatus> sender);

  // Stages can come in any order and can repeat. Logs the previous stage if it took long.
  void advance_stage(ConnectionStage stage) const;
  void connected(std::optional<ip::Address> local_address) const;

 private:
  struct Current;

  void send(ConnectionStatus status) const;

  async::UnboundedSender<ConnectionStatus> sender_;
  std::shared_ptr<Current> current_;
};

}  // namespace daemon_status
