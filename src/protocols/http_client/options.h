#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "http/headers.h"
#include "http_client/tcp_race.h"
#include "tls/client_config.h"

namespace http_client {

// The addresses of a host name, best first. Called on any thread.
using Resolver =
    std::function<async::Task<error::Result<std::vector<ip::Address>>>(std::string host)>;

struct RedirectPolicy {
  // A redirect is the answer.
  static RedirectPolicy none() { return {.follows = false}; }

  bool follows = true;
  unsigned limit = 10;  // one more is a failure
  // False where bodies hold secrets: a redirect that wants one sent to another origin is the
  // answer.
  bool carries_body_to_others = true;
  // False where the answer must come over TLS: a redirect from https to http is a failure.
  bool leaves_tls = true;
};

struct Options {
  std::optional<tls::ClientConfig> tls;  // without it there is no https
  bool offer_http2 = true;               // over TLS; the server chooses

  // For requests that have no header of that name. "accept: */*" is one unless it stands here.
  http::HeaderMap default_headers;
  RedirectPolicy redirects;
  // For a request from its first lookup to the end of the last response's body.
  async::Duration timeout = async::Duration::max();
  // A connection that was not used for this long is not used again.
  async::Duration idle_timeout = std::chrono::seconds(90);

  // Hosts, in lower case, that are never looked up. A port in the URL goes before the one here,
  // and the scheme's stands in for 0.
  std::map<std::string, std::vector<ip::SocketAddress>> pinned;
  Resolver resolver;  // empty: the system's
  SocketHook socket_hook;
  // For all connections. It is told addresses, never names.
  std::optional<ip::SocketAddress> socks5_proxy;
};

}  // namespace http_client
