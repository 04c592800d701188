/*
 * Opens one new connection to the origin of a URL. dial() finds the addresses, reaches one of them
 * directly or through the SOCKS5 proxy, and for https lays TLS over the stream, where the
 * handshake also settles the version of HTTP. Each step hands its result to the next by value, and
 * the first step to fail ends the dial. The options are only read, through a pointer that must
 * stay valid until the task ends.
 */
#include "http_client/dial.h"

#include <netinet/in.h>
#include <netinet/tcp.h>

#include "async/lookup.h"
#include "error/try.h"
#include "http_client/socks5.h"
#include "platform/socket_options.h"
#include "tls/stream.h"

namespace http_client {
namespace {

using Addresses = std::vector<ip::SocketAddress>;

// Looks at pinned addresses first, then at an address written in the URL, then asks the resolver
// of the options or else the system. The URL must have a host and a known port, or value() throws.
async::Task<error::Result<Addresses>> addresses_of(const Options* options, url::Url url) {
  const std::uint16_t port = url.port_or_default().value();
  const std::string host = url.host().value();
  if (auto pinned = options->pinned.find(host); pinned != options->pinned.end()) {
    Addresses addresses = pinned->second;
    for (ip::SocketAddress& address : addresses) {
      if (url.port() || address.port == 0) address.port = port;
    }
    co_return addresses;
  }
  if (auto address = url.address()) co_return Addresses{{*address, port}};
  if (!options->resolver) co_return co_await async::lookup_host(host, port);
  const std::vector<ip::Address> found = CO_TRY(co_await options->resolver(host));
  Addresses addresses;
  for (const ip::Address& address : found) addresses.push_back({address, port});
  co_return addresses;
}

struct Connected {
  std::unique_ptr<async::ByteStream> stream;
  ip::SocketAddress remote;
};

async::Task<error::Result<Connected>> connect_directly(const Options* options,
                                                       Addresses addresses) {
  async::TcpStream tcp = CO_TRY(
      co_await connect_in_order(std::move(addresses), options->socket_hook), "tcp connect error");
  // Messages are written whole; holding back their ends only costs a round trip.
  std::ignore = platform::set_option(tcp.descriptor().get(), IPPROTO_TCP, TCP_NODELAY, 1);
  // Read before the stream is moved from.
  const ip::SocketAddress remote = tcp.peer();
  co_return Connected{std::make_unique<async::TcpStream>(std::move(tcp)), remote};
}

async::Task<error::Result<Connected>> connect_by_proxy(const Options* options, Addresses targets) {
  // Reported only if there are no targets; otherwise the failure of the last one takes its place.
  error::Error failure = "no address to connect to";
  for (const ip::SocketAddress& target : targets) {
    // Each target needs a new connection to the proxy, as a refused one cannot be used again. If
    // the proxy itself cannot be reached, the other targets are not tried.
    Connected proxy =
        CO_TRY(co_await connect_directly(options, Addresses(1, *options->socks5_proxy)));
    auto connected = co_await socks5_connect(proxy.stream.get(), target);
    // The remote address is the target's, not the proxy's.
    if (connected) co_return Connected{std::move(proxy.stream), target};
    failure = connected.error();
  }
  co_return std::unexpected(failure.context("socks connect error"));
}

}  // namespace

async::Task<error::Result<Connection>> dial(const Options* options, url::Url url) {
  const bool is_secure = url.scheme() == "https";
  if (is_secure && !options->tls) co_return std::unexpected("the client has no TLS configuration");

  Addresses addresses = CO_TRY(co_await addresses_of(options, url), "dns error");
  auto* const connect = options->socks5_proxy ? connect_by_proxy : connect_directly;
  Connected connected = CO_TRY(co_await connect(options, std::move(addresses)));
  if (!is_secure)
    co_return Connection{http1::Connection(std::move(connected.stream)), connected.remote};

  // The name comes from the URL, whatever address was pinned or resolved, so the certificate is
  // checked against what the caller asked for.
  tls::ServerName server =
      CO_TRY(tls::ServerName::from_text(url.address() ? url.address()->to_text() : *url.host()));
  std::vector<std::string> protocols = {"http/1.1"};
  // In front, because the list is in order of preference.
  if (options->offer_http2) protocols.insert(protocols.begin(), "h2");
  tls::Stream secured = CO_TRY(co_await tls::Stream::connect(
      *options->tls, std::move(server), std::move(connected.stream), std::move(protocols)));
  auto stream = std::make_unique<tls::Stream>(std::move(secured));
  // Any other outcome, also a server that chose no protocol, means HTTP/1.1.
  if (stream->protocol() == "h2")
    co_return Connection{http2::Connection::start(std::move(stream)), connected.remote};
  co_return Connection{http1::Connection(std::move(stream)), connected.remote};
}

}  // namespace http_client
