#pragma once

#include "http_client/client.h"

namespace https_client {

// The client for one host of the service: https, the daemon's FIPS configuration with the built-in
// roots, and no proxy.
//
//   auto response = co_await HttpClient(host).request_builder(Method::get(), "/trace").send();
class HttpClient {
 public:
  // `host` may have a port.
  explicit HttpClient(std::string host,
                      std::shared_ptr<const tls::ClientCertificate> certificate = nullptr);
  // Uses these addresses of the host, in this order, instead of looking it up.
  static HttpClient new_with_addresses(
      std::string host, std::vector<ip::SocketAddress> addresses,
      std::shared_ptr<const tls::ClientCertificate> certificate = nullptr);

  HttpClient redirect(http_client::RedirectPolicy policy) &&;
  HttpClient user_agent(std::string_view agent) &&;
  // For each request of build()'s client.
  HttpClient timeout(async::Duration limit) &&;

  // For many requests, which share its connections. Fails if the user agent is no header value.
  error::Result<http_client::Client> build() const;
  // One request on a connection of its own, with a limit of ten seconds.
  http_client::RequestBuilder request_builder(http::Method method, std::string_view path) const;

  // `path` is appended as it is.
  std::string url_of(std::string_view path) const { return "https://" + host_ + std::string(path); }

 private:
  std::string host_;
  http_client::Options options_;
  std::optional<error::Error> fault_;
};

}  // namespace https_client
