#include "captive_portal/transport.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace captive_portal {
namespace {

using namespace std::chrono_literals;

constexpr const char* log_target = "captive_portal::detections::transport";
constexpr auto https_time_limit = 10s;

bool is_error(http::StatusCode status) {
  return status.is_client_error() || status.is_server_error();
}

async::Duration time_until(async::Instant deadline) {
  return std::max(deadline - async::now(), async::Duration::zero());
}

std::unexpected<error::Error> https_failed(std::string_view why, error::Error error,
                                           std::string_view host) {
  LOG_WARN_TO(log_target, "{}", why).with("error", error).with("host", host);
  return std::unexpected(std::move(error));
}

}  // namespace

std::string HttpResponse::to_debug() const {
  std::string fields;
  for (const http::Header& header : headers) {
    for (const http::HeaderValue& value : header.values) {
      // A portal's cookie may be the user's session with it.
      bool is_secret = header.name == "set-cookie";
      fields += (fields.empty() ? "" : ", ") + text::quoted(header.name) + ": " +
                (is_secret ? "REDACTED" : text::quoted(text::lossy_utf8(value.bytes())));
    }
  }
  return "HttpResponse { status: " + status.to_debug() + ", headers: {" + fields +
         "}, url: " + text::quoted(url) + ", .. }";
}

std::optional<std::string> extract_redirect_host(const HttpResponse& response) {
  auto uri = http::Uri::from_text(response.headers.first("location").value_or(""));
  // Without a scheme the text is a relative reference, however much "login.html" is like a host.
  if (!uri || uri->scheme().empty() || uri->host().empty()) return std::nullopt;
  return std::string(uri->host());
}

std::string HttpRequestError::to_debug() const {
  if (const auto* probe = std::get_if<ProbeError>(this)) return "Probe(" + probe->to_debug() + ")";
  if (const auto* lookup = std::get_if<error::IoError>(this))
    return "Resolve(" + lookup->to_debug() + ")";
  return "Status(" + std::get<http::StatusCode>(*this).to_debug() + ")";
}

HttpResult error_for_status(HttpResponse response) {
  if (is_error(response.status)) return std::unexpected(response.status);
  return response;
}

error::Result<> https_status_is_healthy(http::StatusCode status) {
  if (is_error(status)) return std::unexpected("HTTP status " + status.to_text());
  return {};
}

Transport Transport::for_config(const Config& config) {
  if (!config.use_primary_interface || !config.network_info) return {};
  const network_info::NetworkInfo& network = *config.network_info;
  const auto& interfaces = network.v4_ifaces.empty() ? network.v6_ifaces : network.v4_ifaces;
  if (interfaces.empty() || interfaces.front().addr.is_unspecified()) return {};
  return {ProbeClient(Bound{interfaces.front().addr})};
}

async::Task<HttpResult> Transport::get(std::string host, std::string path,
                                       ProbeClient::KnownAddresses known,
                                       async::Duration time_limit, bool skip_body) const {
  async::Instant deadline = async::after(time_limit);
  auto resolved = co_await async::timeout_at(deadline, client.resolve(host, std::move(known), 80));
  if (!resolved) co_return std::unexpected(ProbeError{ProbeError::Timeout});
  auto addresses = CO_TRY(*std::move(resolved));
  auto response = CO_TRY(co_await client.request({.host = host,
                                                  .addresses = std::move(addresses),
                                                  .target = path,
                                                  .time_limit = time_until(deadline),
                                                  .skip_body = skip_body}));
  co_return HttpResponse{std::move(response), "http://" + host + path};
}

async::Task<error::Result<>> Transport::https_head_with(std::string host,
                                                        tls::ClientConfig tls) const {
  async::Instant deadline = async::after(https_time_limit);
  auto resolved = co_await async::timeout_at(deadline, client.resolve(host, std::nullopt, 443));
  if (!resolved || !*resolved) {
    co_return https_failed(
        "HTTPS test host resolution failed",
        resolved ? error::Error(resolved->error()) : ProbeError{ProbeError::Timeout}, host);
  }
  auto response = co_await client.request({.tls = std::move(tls),
                                           .method = http::Method::head(),
                                           .host = host,
                                           .addresses = **std::move(resolved),
                                           .target = "/test",
                                           .time_limit = time_until(deadline)});
  if (!response) co_return https_failed("HTTPS test request failed", response.error(), host);
  if (auto healthy = https_status_is_healthy(response->status); !healthy)
    co_return https_failed("HTTP response code indicates failure", healthy.error(), host);
  co_return {};
}

}  // namespace captive_portal
