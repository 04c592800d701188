#include "forward_proxy/forward_proxy.h"

#include "async/select.h"
#include "async/task_set.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "events/span.h"
#include "forward_proxy/client_session.h"
#include "sockets/tcp.h"

namespace forward_proxy {
namespace {

constexpr int backlog = 1024;
// More wait to be accepted: the daemon has other uses for its descriptors.
constexpr std::size_t most_clients = 2048;
// Accepting fails for want of descriptors or memory, which clients that end give back.
constexpr std::chrono::milliseconds accept_pause(100);

class AcceptLoop {
 public:
  explicit AcceptLoop(ForwardProxy proxy) : proxy_(std::move(proxy)) {}

  async::Task<ConnectTcpError> run() {
    while (!fatal_) {
      co_await async::select_fair(
          async::on(clients_.size() < most_clients ? std::optional(accept()) : std::nullopt,
                    [this](auto client) { on_accepted(std::move(client)); }),
          async::on(clients_.next(), [this](auto ended) { on_ended(std::move(ended)); }));
    }
    co_return *fatal_;
  }

 private:
  using Clients = async::TaskMap<ip::SocketAddress, std::optional<ConnectTcpError>>;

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
    clients_.spawn(address, "proxy client",
                   serve_client(std::make_unique<async::TcpStream>(*std::move(client)), address,
                                &proxy_.connector, &log_limits_));
  }

  void on_ended(Clients::Ended ended) {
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
  Clients clients_;
};

}  // namespace

platform::Result<async::TcpSocket> ForwardProxy::bind(const ip::SocketAddress& address) {
  sockets::TcpSocketBuilder builder;
  builder.bind_address = address;
  builder.no_delay = builder.reuse_address = true;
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
