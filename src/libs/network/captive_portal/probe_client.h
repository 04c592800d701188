// The small HTTP client of the probes: one connection for one exchange, under one deadline.

#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "async/tcp.h"
#include "async/time.h"
#include "dns_resolver/probe_resolver.h"
#include "error/io_error.h"
#include "http/message.h"
#include "tls/client_config.h"

namespace captive_portal {

struct ProbeError {
  enum Kind { NoAddresses, Protect, Bind, Connect, ServerName, Tls, Request, Http, Timeout };

  Kind kind;
  std::optional<error::Error> source = {};  // of all but NoAddresses and Timeout

  const error::Error* cause() const { return source ? &*source : nullptr; }
  std::string to_text() const;   // unable to connect: Connection refused (os error 111)
  std::string to_debug() const;  // Connect(Connection refused (os error 111))
};

template <class T = void>
using ProbeResult = std::expected<T, ProbeError>;

// What is done to each socket before it is used.
struct Plain {};
struct Protected {  // by the caller, and names are asked of these servers alone
  std::vector<ip::SocketAddress> dns_servers;
  dns_resolver::ProbeResolver::Protect protect;
};
struct Bound {  // to this address and its interface; the other family is not tried
  ip::Address address;
};
using SocketSetup = std::variant<Plain, Protected, Bound>;

struct ProbeRequest {
  std::optional<tls::ClientConfig> tls = {};  // the server must prove to be `host`
  http::Method method = {};
  std::string host;
  std::vector<ip::SocketAddress> addresses;
  std::string target;
  async::Duration time_limit;
  bool skip_body = false;
};

struct ProbeResponse {
  http::StatusCode status;
  http::HeaderMap headers;
  std::string body;  // empty when it was skipped, unreadable, too large or late
};

// Holds nothing between its calls but the resolver of a Protected set-up, which copies share. Any
// tasks may use it at once; it outlives what they await.
class ProbeClient {
 public:
  using KnownAddresses = std::optional<std::vector<ip::Address>>;

  explicit ProbeClient(SocketSetup setup = Plain{});

  const SocketSetup& setup() const { return setup_; }
  // The resolver of a Protected set-up that has servers.
  const std::optional<dns_resolver::ProbeResolver>& resolver() const { return resolver_; }

  // `host` may name another port. Known addresses take the lookup's place. Has no time limit.
  async::Task<error::IoResult<std::vector<ip::SocketAddress>>> resolve(std::string host,
                                                                       KnownAddresses known,
                                                                       std::uint16_t port) const;
  // Tries four addresses of each family at once. Fails as the last of them has.
  async::Task<ProbeResult<async::TcpStream>> connect(
      std::vector<ip::SocketAddress> addresses) const;
  // Follows no redirect, and judges no status.
  async::Task<ProbeResult<ProbeResponse>> request(ProbeRequest request) const;

 private:
  ProbeResult<> prepare(async::TcpSocket& socket) const;
  async::Task<error::IoResult<std::vector<ip::Address>>> resolve_protected(std::string name) const;

  SocketSetup setup_;
  std::optional<dns_resolver::ProbeResolver> resolver_;
};

}  // namespace captive_portal
