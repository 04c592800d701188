#include "dns_proxy/doh_provider.h"

#include <fmt/chrono.h>

#include "events/log.h"
#include "text/format.h"
#include "tls_utilities/tls.h"

namespace dns_proxy {
namespace {

using async::Task;
using dns_resolver::Connection;
using dns_resolver::ConnectionSettings;
using dns_resolver::NetError;
using dns_resolver::Result;
using Kind = NetError::Kind;

constexpr std::uint16_t forbidden = 403;

Task<ConnectionSettings::Headers> jwt_headers(std::shared_ptr<DohJwtCache> cache) {
  ConnectionSettings::Headers headers;
  if (auto token = co_await cache->get_jwt())
    headers.emplace_back("qz-authorization", *std::move(token));
  co_return headers;
}

ConnectionSettings settings_with(std::shared_ptr<DohJwtCache> cache) {
  ConnectionSettings settings{.tls = tls_utilities::owned_fips_client_config()};
  if (cache) settings.headers = [cache] { return jwt_headers(cache); };
  return settings;
}

}  // namespace

// What all connections of a provider have in common.
struct MultiplexedDohProvider::Shared {
  const std::shared_ptr<DohJwtCache> jwt_cache;
  const DohHealthTracker health_tracker;
  // These errors come with every query for as long as they last, so only the first is a warning.
  std::atomic<bool> tls_error_logged = false;
  std::atomic<bool> ipv4_unreachable_logged = false;
  std::atomic<bool> ipv6_unreachable_logged = false;
};

// Counts what happens on one connection, or in the attempt to open it. Logs that when it goes.
class MultiplexedDohProvider::ConnectionStats {
 public:
  ConnectionStats(std::shared_ptr<Shared> shared, const ip::Address& server)
      : shared_(std::move(shared)), ip_(server) {}

  ~ConnectionStats() {
    bool only_unreachable =
        no_connection_errors_ == 1 && attempted_queries_ == 0;  // so nothing else can have happened
    if (only_unreachable) {
      LOG_TRACE("Ending DoH connection").with("stats", to_text());
    } else {
      LOG_DEBUG("Ending DoH connection").with("stats", to_text());
    }
  }

  void record_attempt() { ++attempted_queries_; }

  void record_response() {
    ++successful_queries_;
    shared_->health_tracker.record_success();
  }

  void record_and_log_net_error(const NetError& error, ErrorSource source) {
    if (count(error, source)) {
      LOG_WARN("DoH error encountered")
          .with("error", error.to_debug())
          .with("ip", ip_)
          .with("error_source", source);
    } else {
      LOG_TRACE("DoH error encountered")
          .with("error", error.to_debug())
          .with("ip", ip_)
          .with("error_source", source);
    }
    if (error.http_status() == forbidden && shared_->jwt_cache)
      shared_->jwt_cache->invalidate_jwt();
  }

 private:
  // True if the error deserves a warning.
  bool count(const NetError& error, ErrorSource source) {
    if (error.is_unreachable()) {
      ++no_connection_errors_;
      auto& logged =
          ip_.is_v4() ? shared_->ipv4_unreachable_logged : shared_->ipv6_unreachable_logged;
      return !logged.exchange(true);
    }
    switch (error.kind()) {
      case Kind::tls:
        ++certificate_errors_;
        shared_->health_tracker.record_tls_error(error.is_of_dates());
        return !shared_->tls_error_logged.exchange(true);
      case Kind::timeout:
        ++timeout_errors_;
        shared_->health_tracker.record_timeout(source);
        return true;
      case Kind::http_status:
        ++http_errors_;
        return true;
      case Kind::fixed_message:
      case Kind::message:
        ++msg_errors_;
        break;
      case Kind::io:
        ++io_errors_;
        break;
      default:
        ++proto_errors_;
    }
    return source == ErrorSource::Establishment;
  }

  std::string to_text() const {
    return fmt::format(
        "establish_time:{:%F %T} +00:00:00, ip:{}, attempted_queries:{}, successful_queries:{}, "
        "certificate_errors:{}, timeout_errors:{}, no_connection_errors:{}, proto_errors:{}, "
        "io_errors:{}, msg_errors:{}, http_errors:{}",
        fmt::gmtime(establish_time_.time_since_epoch() / std::chrono::seconds(1)), ip_,
        attempted_queries_.load(), successful_queries_.load(), certificate_errors_.load(),
        timeout_errors_.load(), no_connection_errors_.load(), proto_errors_.load(),
        io_errors_.load(), msg_errors_.load(), http_errors_.load());
  }

  const std::shared_ptr<Shared> shared_;
  const ip::Address ip_;
  const timing::WallTime establish_time_ = async::wall_now();
  std::atomic<std::uint64_t> attempted_queries_ = 0, successful_queries_ = 0;
  std::atomic<std::uint64_t> certificate_errors_ = 0, timeout_errors_ = 0,
                             no_connection_errors_ = 0, proto_errors_ = 0, io_errors_ = 0,
                             msg_errors_ = 0, http_errors_ = 0;
};

class MultiplexedDohProvider::HttpConnection final : public Connection {
 public:
  HttpConnection(std::shared_ptr<Connection> connection, std::unique_ptr<ConnectionStats> stats)
      : connection_(std::move(connection)), stats_(std::move(stats)) {}

  Task<Result<dns::Message>> send(dns::Message query, async::Instant deadline) override {
    stats_->record_attempt();
    auto response = co_await connection_->send(std::move(query), deadline);
    if (response) {
      stats_->record_response();
    } else {
      stats_->record_and_log_net_error(response.error(), ErrorSource::Query);
    }
    co_return response;
  }

  bool is_closed() const override { return connection_->is_closed(); }

 private:
  const std::shared_ptr<Connection> connection_;
  const std::unique_ptr<ConnectionStats> stats_;
};

MultiplexedDohProvider::MultiplexedDohProvider(std::shared_ptr<DohJwtCache> jwt_cache,
                                               DohHealthTracker health_tracker,
                                               std::optional<ip::SocketAddress> bind_address)
    : shared_(std::make_shared<Shared>(jwt_cache, std::move(health_tracker))),
      bind_address_(bind_address),
      transport_(dns_resolver::standard_provider(settings_with(jwt_cache))) {}

Task<Result<std::shared_ptr<Connection>>> MultiplexedDohProvider::new_connection(
    dns_resolver::NameServer server, async::Instant deadline) {
  if (server.protocol != dns_resolver::Protocol::https) {
    co_return std::unexpected(NetError(
        Kind::message,
        fmt::format("MultiplexedDohProvider only supports HTTPS, got {}", server.protocol)));
  }
  auto stats = std::make_unique<ConnectionStats>(shared_, server.address.address);
  server.bind_address = bind_address_;
  auto connection = co_await transport_->new_connection(std::move(server), deadline);
  if (!connection) {
    stats->record_and_log_net_error(connection.error(), ErrorSource::Establishment);
    co_return connection;
  }
  co_return std::make_shared<HttpConnection>(*std::move(connection), std::move(stats));
}

}  // namespace dns_proxy
