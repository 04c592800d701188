#pragma once

#include <optional>

#include "async/rate_limit.h"
#include "events/log_cache.h"
#include "forward_proxy/connector.h"

namespace forward_proxy {

// For a client to say what it wants, from its first byte.
inline constexpr std::chrono::seconds greeting_time(30);

// Limits for the log lines that clients cause. The failure of a greeting may quote the client,
// whose destinations are nobody else's business: the main log only counts each kind of failure, and
// the private DNS log has the rest.
struct ClientLogLimits {
  async::RateLimit lines{100, std::chrono::seconds(1)};
  events::LogCache failed_greetings{std::chrono::minutes(1)};
};

// Serves one client from its greeting until its connection ends, and logs how that went wrong.
// Returns a failure only if that is fatal. What is pointed to outlives the task.
async::Task<std::optional<ConnectTcpError>> serve_client(std::shared_ptr<async::ByteStream> client,
                                                         ip::SocketAddress address,
                                                         const Connector* connector,
                                                         ClientLogLimits* log);

}  // namespace forward_proxy
