#pragma once

#include <optional>

#include "async/rate_limit.h"
#include "forward_proxy/connector.h"

namespace forward_proxy {

// For a client to say what it wants, from its first byte.
inline constexpr std::chrono::seconds greeting_time(30);

// Serves one client from its greeting until its connection ends, and logs how that went wrong,
// unless too many did. Answers only a failure that is fatal. What is pointed to outlives the task.
async::Task<std::optional<ConnectTcpError>> serve_client(std::unique_ptr<async::ByteStream> client,
                                                         ip::SocketAddress address,
                                                         const Connector* connector,
                                                         async::RateLimit* log_lines);

}  // namespace forward_proxy
