/*
 * Asks a server over HTTPS whether to disconnect and turns failures into an error with a kind and
 * a detail. The URL is checked and the request built before a connection is opened; then the
 * certificate's fingerprint is compared, and only after that is the request sent and the JSON
 * read. A failing step ends the exchange at once with its error. One timeout spans the whole of
 * it, and the outcome is logged before it is returned.
 */
#include "actor_emergency_disconnect/external_signal.h"

#include <fmt/format.h>

#include "actor_emergency_disconnect/signal_document.h"
#include "async/time.h"
#include "error/try.h"
#include "events/log.h"
#include "http1/connection.h"
#include "text/enum_table.h"
#include "tls_utilities/connect.h"
#include "tls_utilities/unsafe_config.h"
#include "url/passwords.h"

namespace actor_emergency_disconnect {

using async::Task;
using Error = ExternalEmergencySignalError;
using Configuration = settings::ExternalEmergencyDisconnectConfiguration;

namespace {

// Covers connecting, the handshake and reading the answer together, not each of them.
constexpr auto time_for_check = std::chrono::seconds(10);

std::unexpected<Error> failure(Error::Kind kind, std::string detail = "") {
  return std::unexpected(Error{kind, std::move(detail)});
}

// Without the brackets that a URL has around an IPv6 address.
std::expected<tls_utilities::NetworkHost, Error> host_of(const url::Url& url) {
  // Without TLS there would be no certificate to compare.
  if (url.scheme() != "https")
    return failure(Error::InvalidUrl, "URL must use HTTPS scheme, got: " + url.scheme());
  const auto address = url.address();
  if (!address) return failure(Error::InvalidUrl, "Invalid host");
  const auto port = url.port_or_default();
  if (!port) return failure(Error::InvalidUrl, "Invalid port");
  auto host = tls_utilities::NetworkHost::create(address->to_text(), *port);
  if (!host) return failure(Error::InvalidUrl, std::string(to_text(host.error())));
  return *std::move(host);
}

// Call it after host_of has accepted the URL, as the host is dereferenced unchecked. Only the path
// is sent, not the query: "/signal?x" asks for "/signal", and an empty path for "/".
std::expected<http::Request, Error> request_for(const url::Url& url) {
  auto request = http::Request::create(http::Method::get(), url.path().empty() ? "/" : url.path());
  if (!request) return failure(Error::InvalidUrl, std::string(to_text(request.error())));
  // The host header names a port only if the URL does.
  const std::string port = url.port() ? fmt::format(":{}", *url.port()) : "";
  std::ignore = request->headers.append("host", *url.host() + port);
  std::ignore = request->headers.append("user-agent", "Vayl for macOS");
  return *std::move(request);
}

Task<std::expected<std::string, Error>> fetch(std::unique_ptr<async::ByteStream> stream,
                                              http::Request request) {
  auto response = co_await http1::Connection(std::move(stream)).send(std::move(request));
  if (!response) co_return failure(Error::RequestError, response.error().to_debug());
  // Redirects are not followed: a 302 ends here as an HttpError.
  if (!response->status.is_success()) {
    LOG_WARN("External emergency signal returned HTTP error status: {}", response->status);
    co_return failure(Error::HttpError, response->status.to_debug());
  }
  // The limit keeps a server from filling the memory with an endless body.
  auto body = co_await response->body.read_to_end(longest_signal_document);
  if (!body) co_return failure(Error::RequestError, body.error().to_debug());
  // A success without content, such as a 204, says neither yes nor no and so is an error.
  if (body->empty()) co_return failure(Error::Other, "Didn't get any data from endpoint");
  co_return *std::move(body);
}

Task<ExternalSignal> request_with_fingerprint(Configuration signal) {
  // Refers into the parameter, which the coroutine's frame keeps alive across the awaits below.
  const url::Url& url = signal.signal_url.url();
  auto host = CO_TRY(host_of(url));
  auto request = CO_TRY(request_for(url));
  auto stream = co_await tls_utilities::connect_tls(
      std::move(host), tls_utilities::no_client_or_fips_validation_config());
  if (!stream) co_return failure(Error::NetworkError, stream.error());
  auto digest = tls_utilities::certificate_digest(*stream);
  if (!digest) co_return failure(Error::NetworkError, "CertificateChainEmpty");
  // This comparison decides who the server is, so nothing may be sent before it. Lengths are
  // compared too: a shortened fingerprint does not match.
  if (!std::ranges::equal(*digest, signal.certificate_fingerprint))
    co_return failure(Error::FingerprintMismatched);

  auto document =
      CO_TRY(co_await fetch(std::make_unique<tls::Stream>(*std::move(stream)), std::move(request)));
  // The value must be a JSON boolean; the string "true" ends as InvalidJson.
  auto response = record::from_json<EmergencyDisconnectSignalResponse>(document);
  if (response) co_return response->emergency_disconnect;
  LOG_ERROR("Failed to parse JSON response").with("err", response.error());
  co_return failure(Error::InvalidJson, response.error().to_text());
}

}  // namespace

// The names stand in the order of Kind, so a new kind needs its name at the same place. Without a
// detail the bare name is shown, as in "FingerprintMismatched".
std::string Error::to_text() const {
  constexpr text::EnumTable<Kind> names{{"RequestError", "InvalidUrl", "HttpError", "InvalidJson",
                                         "NetworkError", "FingerprintMismatched", "Timeout",
                                         "Other"}};
  if (kind == HttpError) return "HttpError { status: " + detail + " }";
  return detail.empty() ? names[kind] : fmt::format("{}({})", names[kind], detail);
}

Task<ExternalSignal> check_signal(Configuration signal) {
  // Taken before the configuration is moved away below, and without passwords because it goes to
  // the log.
  const std::string url = url::without_passwords(signal.signal_url.to_text());
  LOG_DEBUG("Checking external emergency signal at: {}", url);
  auto answer =
      co_await async::timeout(time_for_check, request_with_fingerprint(std::move(signal)));
  // The outer result is empty when time ran out; otherwise it holds the exchange's own result,
  // which may itself be an error.
  ExternalSignal result = answer ? *std::move(answer) : failure(Error::Timeout);
  if (!result) {
    LOG_ERROR("Failed to check external emergency signal")
        .with("error", result.error())
        .with("url", url);
  } else if (*result) {
    LOG_WARN("External emergency signal indicates DISCONNECT (emergency_disconnect: true)");
  } else {
    LOG_INFO("External emergency signal indicates NORMAL OPERATION (emergency_disconnect: false)");
  }
  co_return result;
}

}  // namespace actor_emergency_disconnect
