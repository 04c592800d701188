#pragma once

#include <optional>
#include <string>

#include "async/channel.h"
#include "async/task.h"
#include "tunnel_loop/messages.h"

namespace tunnel_loop {

// Asks a running connection, from any thread. Each answer is empty when the connection has ended,
// or has not answered in 50 milliseconds; flushing may take 30 seconds.
class ConnectionCommander {
 public:
  using LogState = tunnel_protocol::ConnectionLogState;
  static constexpr std::size_t channel_capacity = 100;

  explicit ConnectionCommander(async::Sender<ConnectionMessage> sender)
      : sender_(std::move(sender)) {}

  async::Task<std::optional<vayl_stats::VaylStats>> stats() const;
  async::Task<std::optional<LogState>> set_connection_log(bool enabled) const;
  async::Task<std::optional<bool>> flush_connection_log() const;
  async::Task<bool> set_frequent_connection_stats(bool enabled) const;  // whether it has answered

 private:
  async::Sender<ConnectionMessage> sender_;
};

}  // namespace tunnel_loop
