/*
 * Makes one attempt to recognise a network through a TLS handshake and turns the outcome into a
 * kind and a detail. perform_check chooses between comparing the digest of the server's
 * certificate and a verified handshake whose success is itself the answer, and runs either under
 * one time limit. Both open their stream through try_connect, whose error text becomes the detail
 * that to_text puts in parentheses.
 */
#include "managed_network_probe/check.h"

#include <algorithm>

#include "events/log.h"
#include "text/enum_table.h"
#include "text/quote.h"
#include "tls/stream.h"
#include "tls_utilities/check.h"
#include "tls_utilities/connect.h"
#include "tls_utilities/network_host.h"
#include "tls_utilities/unsafe_config.h"

namespace managed_network_probe {

namespace {

using async::Task;
using Result = AlternateNetworkCheckResult;

std::string wrapped(std::string_view name, std::string_view inner) {
  return std::string(name) + "(" + std::string(inner) + ")";
}

// A failure is the detail of the check's result.
Task<std::expected<tls::Stream, std::string>> try_connect(std::string endpoint,
                                                          tls::ClientConfig config) {
  auto host = tls_utilities::NetworkHost::from_host(endpoint);
  // The error is nested by the result's own name later, as in
  // FailedToGetFingerprint(FailedToParseNetworkHost(InvalidServerName)).
  if (!host) co_return std::unexpected(wrapped("FailedToParseNetworkHost", to_debug(host.error())));
  co_return co_await tls_utilities::connect_tls(*host, std::move(config));
}

Task<Result> check_connection(std::string name, std::string endpoint, tls::ClientConfig config) {
  auto stream = co_await try_connect(endpoint, std::move(config));
  if (!stream) co_return Result{Result::FailedToEstablishTlsConnection, stream.error()};
  // The handshake has already decided the result, so a failed shutdown changes nothing. Waiting
  // for it still counts towards the time limit of perform_check.
  std::ignore = co_await stream->shutdown();
  LOG_DEBUG("endpoint valid").with("name", name).with("network_host", endpoint);
  co_return Result{Result::TLSConnectionSucceeded, name};
}

// Nobody need have issued the certificate, but the server has proved that it holds its key.
Task<Result> check_fingerprint(std::string name, std::string endpoint,
                               managed_networks::Fingerprint expected) {
  auto stream =
      co_await try_connect(endpoint, tls_utilities::no_client_or_fips_validation_config());
  if (!stream) co_return Result{Result::FailedToGetFingerprint, stream.error()};
  auto digest = tls_utilities::certificate_digest(*stream);
  if (!digest) co_return Result{Result::FailedToGetFingerprint, "CertificateChainEmpty"};
  std::ignore = co_await stream->shutdown();

  // The lengths are compared too, so an empty or shortened fingerprint is a mismatch and not a
  // match of the first bytes.
  bool matches = std::ranges::equal(*digest, expected.bytes);
  LOG_DEBUG("fingerprint {}", matches ? "matched" : "mismatch for network detection")
      .with("name", name)
      .with("network_host", endpoint);
  co_return matches ? Result{Result::FingerprintMatched, name}
                    : Result{Result::FingerprintMismatch, ""};
}

}  // namespace

TlsConfiguration TlsConfiguration::standard() {
  // The time limit is not set here and keeps its default of five seconds.
  return {.config = tls_utilities::TlsConnectionCheck().config};
}

std::string Result::to_text() const {
  // The texts stand in the order of Kind, which picks them, so a new kind needs its text at the
  // same place. The one for TimedOut has its parentheses already, because that result carries no
  // detail.
  constexpr text::EnumTable<Kind> names{
      {"FingerprintMatched", "TLSConnectionSucceeded", "FailedToGetFingerprint",
       "FailedToGetFingerprint(Timeout)", "FailedToEstablishTlsConnection", "FingerprintMismatch",
       "NotSupported"}};
  // A network's name is quoted, as in FingerprintMatched("office"). The detail of a failure is
  // nested text of the same form and goes in as it is.
  if (detected()) return wrapped(names[kind], text::quoted(detail));
  return detail.empty() ? names[kind] : wrapped(names[kind], detail);
}

Task<Result> perform_check(managed_networks::AlternateNetwork network,
                           TlsConfiguration configuration) {
  const auto* check = std::get_if<managed_networks::Tls>(&network.check);
  if (!check) co_return Result{.kind = Result::NotSupported};
  // The limit covers connecting, handshake and shutdown together, not each of them.
  auto result = co_await async::timeout(
      configuration.timeout,
      check->sha256 ? check_fingerprint(network.name, check->tls_sockaddr, *check->sha256)
                    : check_connection(network.name, check->tls_sockaddr, configuration.config));
  // No value means that the time ran out before the check had a result.
  co_return result.value_or(Result{.kind = Result::TimedOut});
}

}  // namespace managed_network_probe
