/*
 * Describes how managed networks are read and written as records, and tells why a check that was
 * read can still never succeed. The members of a check stand beside the network's name without a
 * tag, so what does not read as Tls becomes Unknown. Reading does not judge the values; fault does
 * that afterwards.
 */
#include "managed_networks/alternate_network.h"

#include "record/describe.h"
#include "text/hex.h"
#include "text/number.h"
#include "text/quote.h"

namespace managed_networks {

std::string Fingerprint::to_text() const { return text::to_hex(bytes); }
std::string Fingerprint::to_debug() const { return text::quoted(to_text()); }

// Any length is accepted: "00ff" gives two bytes, and fault reports that they are no SHA-256.
std::expected<Fingerprint, std::string> Fingerprint::from_text(std::string_view text) {
  auto bytes = text::from_hex(text);
  if (!bytes) return std::unexpected(bytes.error());
  return Fingerprint{*std::move(bytes)};
}

DESCRIBE_RECORD(Tls) {
  record.field("tls_sockaddr", tls_sockaddr);
  record.field("sha256", sha256);
}

DESCRIBE_UNION(AlternateNetworkCheck) {
  choice.untagged<Tls>();
  choice.untagged<Unknown>();
}

DESCRIBE_RECORD(AlternateNetwork) {
  record.objects_only();
  record.field("name", name);
  // One network that was entered wrongly must not cost the device its registration.
  record.field("check", check).flattened().lenient();
}

std::optional<ip::SocketAddress> AlternateNetworkCheck::get_ip_socket() const {
  auto* tls = std::get_if<Tls>(this);
  if (!tls) return std::nullopt;
  // A host name is not looked up. It fails to parse as an address and gives an empty result, as
  // Unknown does.
  auto address = ip::SocketAddress::from_text(tls->tls_sockaddr);
  return address ? std::optional(*address) : std::nullopt;
}

std::optional<std::string_view> AlternateNetworkCheck::fault() const {
  constexpr std::size_t digest_size = 32;
  const auto* tls = std::get_if<Tls>(this);
  if (!tls) return "its check cannot be read";
  const std::string_view server = tls->tls_sockaddr;
  // Without a colon, rfind gives npos, and adding 1 wraps to 0, so the whole text is tried:
  // "probe.corp" is no number. For "[fd00::1]" the rest is "1]", which is none either.
  if (!text::parse_natural(server.substr(server.rfind(':') + 1))) return "its server has no port";
  if (tls->sha256 && tls->sha256->bytes.size() != digest_size)
    return "its fingerprint is no SHA-256";
  return std::nullopt;
}

}  // namespace managed_networks
