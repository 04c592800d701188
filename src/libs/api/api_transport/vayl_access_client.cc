/*
 * Performs the two Access exchanges, fetching a JWT and refreshing credentials, and reports both
 * as the ApiResult or BackoffError that other clients give. VaylAccessClient::request picks the
 * exchange, and both send through access_request. Failures are first expressed as a VaylApiError,
 * whose is_retryable then decides between Transient and Permanent. A refused service token takes a
 * separate path, so that it ends as an invalidated registration and not as a plain request
 * failure.
 */
#include "api_transport/vayl_access_client.h"

#include <fmt/format.h>

#include <ranges>

#include "api_endpoints/new_registration.h"
#include "api_transport/vayl_api_error.h"
#include "async/blocking.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "http_client/client.h"
#include "tls_utilities/tls.h"
#include "url/escape.h"

namespace api_transport {
namespace {

using api_endpoints::AccessCredentials;
using api_request::AccessRequestFailed;
using api_request::BackoffError;
using async::Task;
using Outcome = std::expected<ApiResult, BackoffError>;

// The organisation may inspect the traffic of a device that is enrolled.
tls::ClientConfig platform_tls() {
  // A platform verifier that cannot be set up does not stop the request. The fallback knows only
  // its built-in roots, so a host whose certificate comes from an organisation's own root may then
  // fail.
  auto config = tls_utilities::owned_fips_platform_client_config();
  if (config) return *config;
  LOG_WARN("Failed to initialize the platform TLS verifier; using the built-in roots instead")
      .with("err", config.error());
  return tls_utilities::owned_fips_client_config();
}

Task<http_client::Result<http_client::Response>> access_request(std::string url,
                                                                AccessCredentials credentials,
                                                                http_client::Options options) {
  // Overwrites any timeout in the options, so callers choose just the TLS configuration and the
  // redirect policy.
  options.timeout = dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::api_request);
  return http_client::Client(std::move(options))
      .get(url)
      .header("user-agent", user_agent)
      .header("qz-access-client-id", credentials.client_id)
      .header("qz-access-client-secret", credentials.client_secret.reveal())
      .send();
}

// Always yields an error, which refused_token relies on when it reads the outcome. A 503 becomes
// Transient with no set pause, a 404 Permanent; the text and the timeout flag are the same in
// both.
Outcome map_access_error(std::string_view operation, const VaylApiError& error) {
  AccessRequestFailed failed{fmt::format("Access {} failed: {}", operation, error.to_text()),
                             error.is_timeout()};
  if (error.is_retryable()) {
    LOG_WARN("Access request failed (retryable), will retry").with("operation", operation);
    return std::unexpected(api_request::Transient{failed, std::nullopt});
  }
  LOG_ERROR("Access request failed").with("operation", operation);
  return std::unexpected(api_request::Permanent{failed});
}

std::string form_decoded(std::string_view part) {
  std::string text(part);
  // Must come before unescaping, or an escaped plus would turn into a space as well: "a+b%2Bc" has
  // to become "a b+c".
  std::ranges::replace(text, '+', ' ');
  return url::unescape(text);
}

// The first parameter with the name wins, and the name is decoded before it is compared. Only the
// first '=' splits a pair, so "token=a=b" gives "a=b". A bare "token" gives an empty string, which
// is not the same as no token.
std::optional<std::string> token_in(std::string_view query) {
  for (auto piece : std::views::split(query, '&')) {
    const std::string_view pair(piece);
    const std::size_t name_end = std::min(pair.find('='), pair.size());
    if (form_decoded(pair.substr(0, name_end)) == "token")
      return form_decoded(pair.substr(std::min(name_end + 1, pair.size())));
  }
  return std::nullopt;
}

// The error says that the token was refused, for whoever examines a device that does not enrol.
Outcome refused_token(const VaylApiError& error) {
  // Called for its log line and for its choice between Transient and Permanent; its error is then
  // replaced by the refusal. A redirect without a token is thus Transient and a 401 Permanent.
  const Outcome failure = map_access_error("get JWT", error);
  const api_request::ForceNoRetry refusal{api_request::DetectedInvalidatedRegistration{
      registration::RegistrationInvalidatedReason::ServiceTokenMismatch}};
  if (std::holds_alternative<api_request::Transient>(failure.error()))
    return std::unexpected(api_request::Transient{refusal, std::nullopt});
  return std::unexpected(api_request::Permanent{refusal});
}

// Other failures, such as a 500 or an unreadable redirect, say nothing about the token and must
// not invalidate the registration.
bool is_refusal(const VaylApiError& error) {
  const auto* answer = std::get_if<ApiFailure>(&error);
  return std::holds_alternative<AccessJwtNotIssued>(error) ||
         (answer && (answer->code == 401 || answer->code == 403));
}

// The answer sends a browser on to the client's own URL, with the token.
std::expected<std::string, VaylApiError> jwt_in(const http_client::Response& response) {
  if (response.status.is_server_error()) {
    LOG_WARN("Access JWT request got server error").with("status", response.status);
    return std::unexpected(ApiFailure{response.status});
  }
  // A 200 with a login page ends here. Its status is neither a refusal nor retryable, so the
  // request fails for good.
  if (!response.status.is_redirection()) {
    LOG_ERROR("Access JWT response was not a redirect").with("status", response.status);
    return std::unexpected(ApiFailure{response.status});
  }
  const auto& locations = response.headers.values("location");
  if (locations.empty()) {
    LOG_ERROR("Access JWT response missing Location header");
    return std::unexpected(InvalidResponse());
  }
  auto location = locations.front().text();
  if (!location) {
    return std::unexpected(
        AccessAuthError{fmt::format("HeaderError: {}", text::of(location.error()))});
  }
  auto url = url::Url::from_text(*location);
  if (!url) {
    LOG_ERROR("Failed to parse Access redirect URL").with("e", url.error());
    return std::unexpected(InvalidResponse());
  }
  // A URL without a query is treated like one with an empty query: both mean that no JWT was
  // issued.
  auto token = token_in(url->query().value_or(""));
  if (!token) {
    LOG_ERROR("Access JWT redirect did not include 'token' query parameter");
    LOG_INFO("Is Service Auth allowed in Device Enrollment Rules in the Dashboard?");
    return std::unexpected(AccessJwtNotIssued());
  }
  LOG_INFO("Successfully extracted JWT from Access callback");
  return std::move(*token);
}

// Redirects must stay off, because the token is in the Location header of the first answer.
// Following it would lose the token and leave jwt_in with the status of some other page.
Task<Outcome> get_jwt(AccessCredentials credentials) {
  LOG_INFO("Requesting JWT from Access").with("uri", credentials.access_uri);
  auto response = co_await access_request(credentials.access_uri.jwt_url(), credentials,
                                          {.tls = tls_utilities::owned_fips_client_config(),
                                           .redirects = http_client::RedirectPolicy::none()});
  if (!response) co_return map_access_error("get JWT", response.error());
  auto token = jwt_in(*response);
  if (!token)
    co_return is_refusal(token.error()) ? refused_token(token.error())
                                        : map_access_error("get JWT", token.error());

  auto jwt = registration::AccessJwt::parse(*token);
  // Comes before the check of the parse, so that the text is cleared on the failure path too.
  secret::wipe(*token);
  if (!jwt) {
    co_return std::unexpected(api_request::Permanent{
        AccessRequestFailed{"Failed to parse Access JWT: " + jwt.error().to_text(), false}});
  }
  // The token is wrapped as JSON so that the caller can read it from ApiResult like the result of
  // an API endpoint.
  const api_endpoints::ServiceTokenRegistrationResponse answer{std::move(*jwt)};
  co_return ApiResult{json::Value::parse(record::to_secret_json(answer).reveal()).value()};
}

Task<Outcome> reauth(AccessCredentials credentials) {
  LOG_INFO("Requesting Access reauth").with("uri", credentials.access_uri);
  // Setting up the platform's verifier may block, so it is kept off the async threads.
  auto tls = co_await async::blocking(&platform_tls);
  auto response =
      co_await access_request(credentials.access_uri.reauth_url(), credentials, {.tls = tls});
  if (!response) co_return map_access_error("reauth", response.error());
  // Stricter than a check for success: even a 204 counts as a failure here, and a permanent one.
  if (response->status != 200) {
    LOG_WARN("Access reauth returned unexpected status").with("status", response->status);
    co_return map_access_error("reauth", ApiFailure{response->status});
  }
  LOG_DEBUG("Access credentials refresh succeeded");
  co_return ApiResult();
}

}  // namespace

Task<Attempted> VaylAccessClient::request(api_endpoints::ApiRequest request,
                                          api_endpoints::Attempt attempt) {
  using api_endpoints::AccessExchange;
  // The request must describe an AccessExchange; std::get throws for an ordinary endpoint. The
  // attempt goes back unchanged, since nothing here prepares a different next try.
  auto [operation, credentials] = std::get<AccessExchange>(request.exchange(attempt));
  auto exchange =
      operation == AccessExchange::Operation::get_jwt ? get_jwt(credentials) : reauth(credentials);
  co_return Attempted{co_await std::move(exchange), std::move(attempt)};
}

}  // namespace api_transport
