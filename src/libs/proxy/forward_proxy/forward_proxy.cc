#include "forward_proxy/forward_proxy.h"

#include <algorithm>
#include <map>

#include "async/select.h"
#include "async/task_set.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "forward_proxy/client_connection.h"
#include "forward_proxy/client_session.h"
#include "sockets/tcp.h"

namespace forward_proxy {
namespace {

constexpr int backlog = 1024;
// The daemon has other uses for its descriptors. The last place is always wanted: the client that
// has been quiet for longest loses its own, and more clients wait while all are active.
constexpr std::size_t most_clients = 2048;
constexpr std::chrono::seconds quiet_time(10);
// A client that has left looks as if it had only finished speaking, until its system refuses a
// keep-alive probe.
constexpr std::chrono::seconds keepalive_time(60);
// Accepting fails for want of descriptors or memory, which clients that end give back.
constexpr std::chrono::milliseconds accept_pause(100);

class AcceptLoop {
 public:
  explicit AcceptLoop(ForwardProxy proxy) : proxy_(std::move(proxy)) {}

  async::Task<ConnectTcpError> run() {
    while (!fatal_) {
      const async::Instant full_until = make_room();
      const bool is_full = full_until > async::now();
      co_await async::select_fair(
          async::on(is_full ? std::nullopt : std::optional(accept()),
                    [this](auto client) { on_accepted(std::move(client)); }),
          async::on(is_full ? std::optional(async::sleep_until(full_until)) : std::nullopt, [] {}),
          async::on(clients_.empty() ? std::nullopt : std::optional(sweep_.tick()),
                    [this](async::Instant) { end_failed_connections(); }),
          async::on(clients_.next(), [this](auto ended) { on_ended(std::move(ended)); }));
    }
    co_return *fatal_;
  }

 private:
  using Clients = async::TaskMap<ip::SocketAddress, std::optional<ConnectTcpError>>;

  // Ends the connection that is missed the least if no place is left. Returns when it is worth
  // another try: at once, unless all clients are active.
  async::Instant make_room() {
    const async::Instant now = async::now();
    if (clients_.size() < most_clients) return now;
    async::Instant next_quiet = async::never;
    auto quietest = connections_.end();
    for (auto client = connections_.begin(); client != connections_.end(); ++client) {
      const async::Instant quiet_from = client->second->last_move() + quiet_time;
      if (quiet_from > now) {
        next_quiet = std::min(next_quiet, quiet_from);
      } else if (quietest == connections_.end() ||
                 client->second->rank() < quietest->second->rank()) {
        quietest = client;
      }
    }
    if (quietest == connections_.end()) return next_quiet;
    if (auto suppressed = full_log_.should_log("full")) {
      LOG_WARN("The proxy has too many clients, and ends those that are quiet")
          .with("trace_log_count", *suppressed);
    }
    clients_.remove(quietest->first);
    connections_.erase(quietest);
    return now;
  }

  void end_failed_connections() {
    std::erase_if(connections_, [this](const auto& client) {
      if (!client.second->has_failed()) return false;
      clients_.remove(client.first);
      return true;
    });
  }

  async::Task<platform::Result<async::TcpStream>> accept() {
    if (paused_until_) co_await async::sleep_until(*paused_until_);
    co_return co_await proxy_.listener.accept();
  }

  void on_accepted(platform::Result<async::TcpStream> client) {
    if (!client) {
      if (!paused_until_)
        LOG_WARN("Failed to accept a proxy client").with("error", error::IoError(client.error()));
      paused_until_ = async::after(accept_pause);
      return;
    }
    paused_until_.reset();
    // If the address is in use again, its earlier connection is dead, whatever its upstream thinks.
    ip::SocketAddress address = client->peer();
    if (clients_.contains(address))
      LOG_DEBUG("Proxy connection task cancelled").with("local_addr", address);
    auto connection = std::make_shared<ClientConnection>(*std::move(client));
    connections_.insert_or_assign(address, connection);
    clients_.spawn(address, "proxy client",
                   serve_client(std::move(connection), address, &proxy_.connector, &log_limits_));
  }

  void on_ended(Clients::Ended ended) {
    connections_.erase(ended.key);
    if (ended.outcome) {
      fatal_ = *std::move(ended.outcome);
    } else {
      LOG_WARN("Proxy connection task panicked: {}", ended.outcome.error())
          .with("local_addr", ended.key);
    }
  }

  ForwardProxy proxy_;
  std::optional<async::Instant> paused_until_;  // set from a failed accept to the next good one
  std::optional<ConnectTcpError> fatal_;
  ClientLogLimits log_limits_;
  events::LogCache full_log_{std::chrono::minutes(1)};
  std::map<ip::SocketAddress, std::shared_ptr<ClientConnection>> connections_;  // by address
  async::Interval sweep_{keepalive_time, async::MissedTicks::delay};
  Clients clients_;
};

}  // namespace

platform::Result<async::TcpSocket> ForwardProxy::bind(const ip::SocketAddress& address) {
  sockets::TcpSocketBuilder builder;
  builder.bind_address = address;
  builder.no_delay = builder.reuse_address = true;
  builder.keepalive_time = keepalive_time;
  return builder.create_and_bind();
}

platform::Result<ForwardProxy> ForwardProxy::listen(async::TcpSocket socket, Connector connector) {
  auto listener = TRY(std::move(socket).listen(backlog));
  return ForwardProxy{std::move(listener), std::move(connector)};
}

async::Task<error::IoError> run(ForwardProxy proxy) {
  SPAN_INFO(span, "run");
  AcceptLoop loop(std::move(proxy));
  ConnectTcpError fatal = co_await loop.run();
  co_return error::IoError(error::IoKind::other,
                           "Proxy encountered fatal error: " + fatal.to_text());
}

}  // namespace forward_proxy
