/*
 * Collects the options for one host and turns them into either a lasting client or a single
 * request. The setters cannot return an error from the middle of a chain, so a bad user agent is
 * kept in fault_ and comes out later: build() returns it, and request_builder() passes it on as
 * the refusal of its request.
 */
#include "https_client/https_client.h"

#include "tls_utilities/tls.h"

namespace https_client {
namespace {

constexpr std::chrono::seconds request_limit(10);

}  // namespace

HttpClient::HttpClient(std::string host, std::shared_ptr<const tls::ClientCertificate> certificate)
    : host_(std::move(host)),
      options_{.tls = tls_utilities::owned_fips_client_config(std::move(certificate))} {}

HttpClient HttpClient::new_with_addresses(
    std::string host, std::vector<ip::SocketAddress> addresses,
    std::shared_ptr<const tls::ClientCertificate> certificate) {
  // Addresses are pinned under the host as the URL parser gives it, since host_ itself may carry a
  // port.
  HttpClient client(std::move(host), std::move(certificate));
  // With an invalid host, every request fails by itself.
  if (auto url = url::Url::from_text(client.url_of("/")))
    client.options_.pinned[*url->host()] = std::move(addresses);
  return client;
}

HttpClient HttpClient::redirect(http_client::RedirectPolicy policy) && {
  options_.redirects = policy;
  return std::move(*this);
}

HttpClient HttpClient::user_agent(std::string_view agent) && {
  if (auto set = options_.default_headers.set("user-agent", agent); !set) fault_ = set.error();
  return std::move(*this);
}

HttpClient HttpClient::timeout(async::Duration limit) && {
  options_.timeout = limit;
  return std::move(*this);
}

error::Result<http_client::Client> HttpClient::build() const {
  if (fault_) return std::unexpected(fault_->context("Error building client"));
  return http_client::Client(options_);
}

http_client::RequestBuilder HttpClient::request_builder(http::Method method,
                                                        std::string_view path) const {
  auto request = http_client::Client(options_).request(std::move(method), url_of(path));
  // The limit is set on the request itself, besides whatever timeout() put into the options.
  return fault_ ? std::move(request).refuse(*fault_) : std::move(request).timeout(request_limit);
}

}  // namespace https_client
