// The local DNS proxy, as a connection starts it.
//
//   auto stopped = spawn("Run DNS", serve_dns(configuration, std::move(shared),
//   std::move(sockets)));

#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "async/channel.h"
#include "async/semaphore.h"
#include "async/tcp.h"
#include "async/udp.h"
#include "dns_proxy/proxy.h"

namespace dns_proxy {

// The primary upstream.
struct DnsConfiguration {
  settings::DnsMode mode = settings::DnsMode::DnsOverHttps;
  std::vector<ip::Address> upstream_addresses;
  std::optional<std::string> upstream_name = {};  // needed for HTTPS and TLS
  bool tunnel_doh = false;                        // if there is a tunnel
  std::optional<async::BroadcastSender<dns_log::DnsLogEntry>> log_sender = {};
};

// Optional parts that the connection provides to the proxy.
struct SharedDnsProxyConfig {
  // The search list and the options in it are those of the default fallback.
  dns_resolver::SystemConfig system = {};
  // Where what must go through the tunnel is sent from; none without a tunnel.
  std::optional<ip::SocketAddress> tun_address = {};
  std::vector<ip::Address> tunnel_addresses = {};
  std::vector<FallbackDomain> fallback_domains = {};
  // If empty, queries for fallback domains without their own servers are refused.
  std::optional<async::WatchReceiver<FallbackServers>> fallback_updates = {};
  // Keeps the queries to these servers out of the tunnel. Empty without one.
  dns_resolver::ConnectionSettings::Protect protect_fallback = {};
  std::shared_ptr<DohJwtCache> jwt_cache = nullptr;
  SharedTlsFailure tls_failure = nullptr;
  AnswerHook answer_hook = {};
  HealthProbe health_probe = {};
  // Given back when the sockets are closed, so that the next proxy can bind their addresses.
  std::optional<async::Semaphore::Permit> bind_permit = {};
};

// A datagram that the tunnel's packet loop has taken out of the traffic, or is to put into it.
struct DnsChannelMessage {
  std::string payload;
  ip::SocketAddress source;
  ip::SocketAddress destination;
};
using DnsChannelQuery = DnsChannelMessage;
using DnsChannelResponse = DnsChannelMessage;

// Queries are answered side by side. Listeners are best made by sockets::TcpSocketBuilder with
// `no_delay` and `reuse_address`.
struct DnsSockets {
  std::vector<async::UdpSocket> udp;
  std::vector<async::TcpListener> tcp;
};
// Queries are answered one after the other.
struct DnsChannel {
  async::Receiver<DnsChannelQuery> queries;
  async::Sender<DnsChannelResponse> responses;
};
using DnsServeMethod = std::variant<DnsSockets, DnsChannel>;

struct DnsServeError {
  enum class Kind : std::uint8_t { DnsStubDied, ResolveError, NoTunnelForDNS, ChannelClosed };
  Kind kind;
  std::optional<dns_resolver::NetError> error = {};  // of the first two

  std::string to_text() const;
  std::string to_debug() const;
};

// Serves until that is no longer possible, and tells why. Dropping the task stops the proxy: when
// the drop returns, its queries have ended, its sockets are closed and the permit is free.
async::Task<DnsServeError> serve_dns(
    DnsConfiguration configuration, SharedDnsProxyConfig shared, DnsServeMethod method,
    std::shared_ptr<DefaultClientSlot> default_client = std::make_shared<DefaultClientSlot>());

}  // namespace dns_proxy
