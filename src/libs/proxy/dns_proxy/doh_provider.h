#pragma once

#include <memory>
#include <optional>
#include <string>

#include "dns_proxy/health.h"
#include "dns_resolver/connection.h"

namespace dns_proxy {

// The access token that an organisation's resolver wants to see. Called on any thread.
class DohJwtCache {
 public:
  virtual ~DohJwtCache() = default;

  // Asked before every request, which waits for it: it must limit its own time.
  virtual async::Task<std::optional<std::string>> get_jwt() = 0;
  // The resolver has refused the token.
  virtual void invalidate_jwt() = 0;
};

// Opens connections for DNS over HTTPS. Their requests carry the access token, and how each ends is
// counted, logged and told to the health tracker.
class MultiplexedDohProvider final : public dns_resolver::ConnectionProvider {
 public:
  // The cache may be null.
  MultiplexedDohProvider(std::shared_ptr<DohJwtCache> jwt_cache, DohHealthTracker health_tracker,
                         std::optional<ip::SocketAddress> bind_address);

  async::Task<dns_resolver::Result<std::shared_ptr<dns_resolver::Connection>>> new_connection(
      dns_resolver::NameServer server, async::Instant deadline) override;

 private:
  struct Shared;
  class ConnectionStats;
  class HttpConnection;

  const std::shared_ptr<Shared> shared_;
  const std::optional<ip::SocketAddress> bind_address_;
  const std::shared_ptr<dns_resolver::ConnectionProvider> transport_;
};

}  // namespace dns_proxy
