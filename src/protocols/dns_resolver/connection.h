// Connections to one server, and who opens them.

#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "async/task.h"
#include "async/time.h"
#include "dns/message.h"
#include "dns_resolver/config.h"
#include "dns_resolver/net_error.h"
#include "platform/result.h"
#include "tls/client_config.h"

namespace dns_resolver {

// Carries many queries at once, for any tasks. Whoever asks keeps it alive meanwhile.
class Connection {
 public:
  virtual ~Connection() = default;

  // The response to `query`, whatever its code. The id on the wire is the connection's choice.
  // Fails with a timeout at `deadline`.
  virtual async::Task<Result<dns::Message>> send(dns::Message query, async::Instant deadline) = 0;
  // Whether the connection takes no more queries.
  virtual bool is_closed() const = 0;
};

class ConnectionProvider {
 public:
  virtual ~ConnectionProvider() = default;

  // Fails with a timeout at `deadline`.
  virtual async::Task<Result<std::shared_ptr<Connection>>> new_connection(
      NameServer server, async::Instant deadline) = 0;
};

struct ConnectionSettings {
  // For servers over TLS and HTTPS.
  std::optional<tls::ClientConfig> tls = {};
  // Gets each new socket before it sends anything, on any thread: to bind it to an interface. The
  // query fails if that does.
  using Protect = std::function<platform::Result<>(int socket, const ip::SocketAddress& server)>;
  Protect protect = {};
  // Asked before each request over HTTPS, for further headers; it must limit its own time. Those
  // that HTTP does not allow are left out.
  using Headers = std::vector<std::pair<std::string, std::string>>;
  std::function<async::Task<Headers>()> headers = {};
};

// Speaks all protocols.
std::shared_ptr<ConnectionProvider> standard_provider(ConnectionSettings settings = {});

}  // namespace dns_resolver
