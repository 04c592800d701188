// The requests of a tunnel's owner to its running loop. Each is answered once.

#pragma once

#include <optional>
#include <variant>

#include "async/oneshot.h"
#include "tunnel_protocol/tunnel_protocol.h"

namespace tunnel_loop {

namespace message {

struct Stats {
  async::OneshotSender<std::optional<vayl_stats::VaylStats>> reply;
};
struct EnableConnectionLog {
  async::OneshotSender<tunnel_protocol::ConnectionLogState> reply;
};
struct DisableConnectionLog {
  async::OneshotSender<tunnel_protocol::ConnectionLogState> reply;
};
struct FlushConnectionLog {
  async::OneshotSender<bool> reply;
};
// A snapshot every second, for an hour.
struct EnableFrequentConnectionStats {
  async::OneshotSender<std::monostate> reply;
};
struct DisableFrequentConnectionStats {
  async::OneshotSender<std::monostate> reply;
};

}  // namespace message

using ConnectionMessage =
    std::variant<message::Stats, message::EnableConnectionLog, message::DisableConnectionLog,
                 message::FlushConnectionLog, message::EnableFrequentConnectionStats,
                 message::DisableFrequentConnectionStats>;

}  // namespace tunnel_loop
