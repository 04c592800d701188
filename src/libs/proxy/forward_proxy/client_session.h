#pragma once

#include <optional>

#include "forward_proxy/connector.h"

namespace forward_proxy {

// Serves one client from its greeting until its connection ends, and logs how that went wrong.
// Answers only a failure that is fatal. The connector outlives the task.
async::Task<std::optional<ConnectTcpError>> serve_client(std::unique_ptr<async::ByteStream> client,
                                                         ip::SocketAddress address,
                                                         const Connector* connector);

}  // namespace forward_proxy
