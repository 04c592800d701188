/*
 * Builds clients for one host of the API and carries requests through them. ClientContext::of
 * chooses host, addresses and timeout, and create turns that into a TLS client with an optional
 * token. An exchange resolves the URL, opens the body, sends, and maps the answer to an ApiResult
 * or a VaylApiError. request wraps exchange and adds the retry decision, which may also change the
 * attempt that it hands back.
 */
#include "api_transport/vayl_api_client.h"

#include <fmt/format.h>

#include "api_transport/client_auth.h"
#include "async/time.h"
#include "dynamic_timeouts/dynamic_timeouts.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "http_client/file_body.h"
#include "https_client/https_client.h"
#include "product/version.h"
#include "timing/duration.h"

namespace api_transport {
namespace {

using api_endpoints::Endpoint;
using api_endpoints::JsonBody;
using api_endpoints::ZipBody;
using async::Task;

constexpr std::string_view api_version = "2026-11-05";
// 32 MiB, or 33,554,432 bytes: the bound on how much of an answer is read into memory.
constexpr std::size_t longest_answer = 32 << 20;

// Given addresses are used on port 443 while the name still serves for TLS. Without addresses the
// client is built from the name alone.
https_client::HttpClient builder_for(const ClientContext& context, ClientAuth auth) {
  using https_client::HttpClient;
  const auto& [ips, name] = context.endpoint_config;
  std::vector<ip::SocketAddress> addresses;
  for (const ip::Address& address : ips) addresses.push_back({address, 443});
  return (addresses.empty() ? HttpClient(name.sni(), auth)
                            : HttpClient::new_with_addresses(name.sni(), addresses, auth))
      .user_agent(user_agent)
      .redirect({.carries_body_to_others = false})
      .timeout(context.timeout);
}

std::string payload_for_log(const Endpoint& endpoint) {
  if (auto* zip = std::get_if<ZipBody>(&endpoint.body)) return zip->path;
  auto* json = std::get_if<JsonBody>(&endpoint.body);
  if (!json) return "";
  return json->text ? std::string(json->text->reveal()) : json->text.error();
}

// Takes the body by value, so the endpoint keeps its own and build_request can still derive the
// content type from it. A zip path that is a symbolic link is not followed. JSON that could not be
// serialised surfaces here as an error, before anything is sent.
Task<std::expected<http::Body, VaylApiError>> open_body(decltype(Endpoint::body) body) {
  if (auto* zip = std::get_if<ZipBody>(&body))
    co_return http_client::file_body(CO_TRY(co_await fs::async_::open_nofollow(zip->path)));
  auto* json = std::get_if<JsonBody>(&body);
  if (!json) co_return http::Body();
  if (!json->text) co_return std::unexpected(json::Error{json->text.error()});
  co_return http::Body(std::string(json->text->reveal()));
}

// Bodies hold tokens, and are never logged.
Task<std::expected<ApiResult, VaylApiError>> map_api_response(http_client::Response response,
                                                              bool expects_no_body) {
  // Read before the status is examined, because a failure may carry an API error. If reading fails
  // as well, the status is still reported; only for a successful status is the read error itself
  // returned.
  auto body = co_await response.bytes(longest_answer);
  if (!response.status.is_success()) {
    ApiFailure failure{response.status};
    if (body) failure.message = read_first_error(*body);
    if (auto pause = response.headers.first("retry-after"))
      failure.retry_after = parse_retry_after(*pause, async::wall_now());
    co_return std::unexpected(std::move(failure));
  }
  if (!body) co_return std::unexpected(body.error());
  // An unexpected body is logged by size and then parsed like any other, so one that is not a
  // valid envelope makes the request fail despite its status.
  if (expects_no_body) {
    if (body->empty()) co_return ApiResult();
    LOG_WARN("Endpoint declared expects_no_body but received non-empty response")
        .with("body", fmt::format("<{} bytes>", body->size()));
  }
  auto result = read_envelope(*body);
  // Done before the result is examined, so that the raw text is cleared even if it could not be
  // parsed.
  secret::wipe(*body);
  co_return CO_TRY(std::move(result));
}

}  // namespace

Task<ClientContext> ClientContext::of(api_endpoints::ApiRequest request) {
  const auto& traits = request.traits();
  auto hosts =
      co_await api_hosts::EndpointManager::get().get_config_for(traits.session_ctx.compliance());
  // Swaps only the addresses; the name used for TLS stays that of gf. It has no effect on a
  // request that goes to the consumer host.
  if (hosts.gf_autoswitch && traits.is_registration_level) hosts.gf.ips = hosts.gf_hostname_ips;

  const bool is_gatefold = traits.endpoint_in_use() == api_endpoints::ApiEndpoint::Gatefold;
  co_return ClientContext{
      .session_ctx = traits.session_ctx,
      .auth_method = traits.auth_method,
      .timeout = traits.config.timeout.value_or(
          dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::api_request)),
      .endpoint_config = is_gatefold ? hosts.gf : hosts.consumer,
  };
}

// Leaves out auth_method, which equality does compare, so two contexts that print alike may still
// need different clients.
std::string ClientContext::to_debug() const {
  return fmt::format("ClientContext {{ session_ctx: {}, timeout: {}, endpoint_config: {} }}",
                     session_ctx.to_debug(), timing::duration_text(timeout),
                     record::to_debug(endpoint_config));
}

Task<std::expected<std::shared_ptr<VaylApiClient>, ClientCreationError>> VaylApiClient::create(
    ClientContext context) {
  // Comes first, so that a registration whose key cannot be opened fails before any client is
  // built.
  auto auth = CO_TRY(co_await client_auth_for_session(context.session_ctx));
  auto base = url::Url::from_text("https://" + context.endpoint_config.api_sni.sni() + "/");
  if (!base) {
    co_return std::unexpected(
        ClientCreationError{fmt::format("url error: {}", to_text(base.error()))});
  }
  auto http = builder_for(context, std::move(auth)).build();
  if (!http) {
    co_return std::unexpected(
        ClientCreationError{"client builder error: " + http.error().to_text()});
  }
  // Stays empty when the request names no auth method or the session has no token. build_request
  // then sends no authorization header.
  auto token = context.auth_method.and_then([&](auto method) {
    return context.session_ctx.auth_token(method == api_endpoints::AuthMethod::ExpandedToken);
  });
  co_return std::make_shared<VaylApiClient>(*base, *http, std::move(token));
}

VaylApiClient::VaylApiClient(url::Url base, http_client::Client http,
                             std::optional<api_session::AuthToken> token)
    : base_(std::move(base)), http_(std::move(http)), token_(std::move(token)) {}

Task<Attempted> VaylApiClient::request(api_endpoints::ApiRequest request,
                                       api_endpoints::Attempt attempt) {
  // The request must describe an Endpoint; std::get throws for an AccessExchange.
  auto endpoint = std::get<Endpoint>(request.exchange(attempt));
  if (request.config().log_request) {
    LOG_DEBUG("Issuing request.")
        .with("request", request)
        .with("method", endpoint.method)
        .with("path", endpoint.path)
        .with("payload", payload_for_log(endpoint));
  }
  auto result = co_await exchange(std::move(endpoint));
  if (result) co_return Attempted{std::move(*result), std::move(attempt)};
  // Needs a statement of its own: it may modify attempt, which must be finished before attempt is
  // moved into the answer.
  auto decision = evaluate_vayl_api_error(request, attempt, result.error());
  co_return Attempted{std::unexpected(std::move(decision)), std::move(attempt)};
}

Task<std::expected<ApiResult, VaylApiError>> VaylApiClient::exchange(Endpoint endpoint) {
  // The base ends in a slash, so both "a/b" and "/a/b" resolve to that path on the host.
  auto url = base_.resolve(endpoint.path);
  if (!url) co_return std::unexpected(UrlParse{url.error()});
  for (const auto& [key, value] : endpoint.query) url->append_query(key, value);
  // Opened before the request is built, so a missing file costs no network traffic.
  http::Body body = CO_TRY(co_await open_body(endpoint.body));

  auto request = build_request(endpoint, std::move(*url));
  LOG_TRACE("Sending API request.").with("request.request_builder", request);
  auto response = co_await std::move(request).send(std::move(body));
  if (!response) co_return std::unexpected(response.error());
  LOG_TRACE("Received API request response.").with("response", response->status);

  auto result = co_await map_api_response(std::move(*response), endpoint.expects_no_body);
  if (!result)
    LOG_ERROR("Failed API Request").with("endpoint", endpoint).with("err", result.error());
  co_return result;
}

http_client::RequestBuilder VaylApiClient::build_request(const Endpoint& endpoint,
                                                         url::Url url) const {
  auto request = http_.request(endpoint.method, std::move(url))
                     .header("qz-client-version", fmt::format("m-{}", product::version))
                     .header("api-version", api_version);
  if (token_) request = std::move(request).header("authorization", token_->bearer_token().reveal());
  for (const auto& [name, value] : endpoint.headers)
    request = std::move(request).header(name, value.reveal());
  // Without a body there is no content type to declare.
  if (std::holds_alternative<std::monostate>(endpoint.body)) return request;
  const bool is_zip = std::holds_alternative<ZipBody>(endpoint.body);
  return std::move(request).header("content-type", is_zip ? "application/zip" : "application/json");
}

}  // namespace api_transport
