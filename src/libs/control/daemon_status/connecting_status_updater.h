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

// What one attempt to connect reports to the connection actor.
using ConnectionStatus = std::variant<Connecting, ConnectionEstablished>;

// Through it the code that connects reports how far it is. Every task of an attempt has a copy; the
// copies report to one receiver, and from any thread. Reporting never waits, and it does not matter
// whether the receiver is still there.
class ConnectingStatusUpdater {
 public:
  explicit ConnectingStatusUpdater(async::UnboundedSender<ConnectionStatus> sender);

  // Any stage may follow any other, also itself. Logs a stage before it that took long.
  void advance_stage(ConnectionStage stage) const;
  void connected(std::optional<ip::Address> local_address) const;

 private:
  struct Current;

  void send(ConnectionStatus status) const;

  async::UnboundedSender<ConnectionStatus> sender_;
  std::shared_ptr<Current> current_;
};

}  // namespace daemon_status
