/*
 * Opens a TLS stream in two steps, a TCP connection to the first address that answers and a
 * handshake over it, and reports which of them failed. It can also give the SHA-256 digest of the
 * certificate that the peer presented.
 */
#include "tls_utilities/connect.h"

#include <fmt/format.h>
#include <openssl/sha.h>

#include <charconv>

#include "async/lookup.h"
#include "async/tcp.h"
#include "async/time.h"
#include "error/try.h"

namespace tls_utilities {
namespace {

// For an address that does not answer, as long as there are others. Often one family of addresses
// leads nowhere, and callers give few seconds for all.
constexpr std::chrono::seconds longest_wait{1};

async::Task<error::Result<async::TcpStream>> connect_tcp(std::string endpoint) {
  // The last colon, since an IPv6 address has others: "[::1]:443" gives "[::1]" and 443.
  auto colon = endpoint.rfind(':');
  if (colon == endpoint.npos) co_return std::unexpected("invalid socket address");
  std::uint16_t port = 0;
  const char* end = endpoint.data() + endpoint.size();
  // The whole rest must be a number that fits 16 bits; "443x", "70000" and an empty port are
  // refused.
  if (auto read = std::from_chars(&endpoint[colon + 1], end, port);
      read.ec != std::errc() || read.ptr != end) {
    co_return std::unexpected("invalid port value");
  }
  std::string host = endpoint.substr(0, colon);
  // The brackets only set the address off from the port and are no part of it.
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  auto addresses = CO_TRY(co_await async::lookup_host(host, port));
  error::Error last = "could not resolve to any address";
  for (const ip::SocketAddress& address : addresses) {
    // The last one has the time that the caller has.
    auto limit = &address == &addresses.back() ? async::never : async::after(longest_wait);
    auto stream = co_await async::timeout_at(limit, async::TcpStream::connect(address));
    if (stream && *stream) co_return std::move(**stream);
    // Only the latest failure is kept, so the caller hears of the last address.
    last = stream ? error::Error(stream->error()) : "connection timed out";
  }
  co_return std::unexpected(last);
}

}  // namespace

async::Task<std::expected<tls::Stream, std::string>> connect_tls(NetworkHost host,
                                                                 tls::ClientConfig config) {
  auto failed = [](std::string_view step, const std::string& reason) {
    return std::unexpected(fmt::format("FailedToConnect({}({}))", step, reason));
  };
  auto tcp = co_await connect_tcp(host.address);
  if (!tcp) co_return failed("TcpConnectionFailed", tcp.error().to_text());
  // The certificate is for `server_name`, which may differ from the address that was dialled.
  auto stream = co_await tls::Stream::connect(std::move(config), host.server_name,
                                              std::make_unique<async::TcpStream>(std::move(*tcp)));
  if (!stream) co_return failed("TlsHandshakeFailed", stream.error().to_text());
  co_return std::move(*stream);
}

std::optional<Digest> certificate_digest(const tls::Stream& stream) {
  const auto chain = stream.peer_certificates();
  if (chain.empty()) return std::nullopt;
  Digest digest;
  // The chain begins with the peer's own certificate; the others are not part of the digest.
  SHA256(chain.front().data(), chain.front().size(), digest.data());
  return digest;
}

}  // namespace tls_utilities
