// Asking the edge for its trace page, at addresses that the caller knows. Each call makes one
// request on a connection of its own; what a failure means is for the caller to say.

#pragma once

#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "async/task.h"
#include "async/time.h"
#include "edge/location.h"
#include "http_client/error.h"
#include "ip/socket_address.h"

namespace connectivity_check {

struct ConnectivityCheckMetadata {
  std::optional<ip::SocketAddress> proxy_local_addr = {};  // a SOCKS5 proxy to go through

  std::string to_debug() const;
};

struct TraceError {
  struct ParseError {
    std::string reason;
  };
  std::variant<ParseError, http_client::Error> cause;

  // Null when the answer was not a trace page.
  const http_client::Error* http_error() const { return std::get_if<http_client::Error>(&cause); }
  std::string to_debug() const;
};

// The check that has failed.
struct TraceFailed {
  enum Kind : std::uint8_t { NetworkTraceOutsideTunnel, NetworkTraceInsideTunnel, Dns };
  Kind kind;
  std::optional<TraceError> error = {};  // of the second

  std::string to_debug() const;
};

template <class T = void>
using Checked = std::expected<T, TraceFailed>;
using Traced = std::expected<edge::TraceResult, TraceError>;

// The time that each check has at the moment.
async::Duration check_timeout();

// The status of the response does not count, only its page. Trusts the built-in roots alone.
async::Task<Traced> do_trace(std::vector<ip::Address> addresses, async::Duration timeout,
                             ConnectivityCheckMetadata metadata, std::string host);

// Both functions log their failure.
async::Task<Traced> inside_tunnel_connectivity(std::vector<ip::Address> addresses,
                                               ConnectivityCheckMetadata metadata = {});
async::Task<Checked<edge::TraceResult>> outside_tunnel_connectivity(
    std::vector<ip::Address> addresses, ConnectivityCheckMetadata metadata = {});

}  // namespace connectivity_check
