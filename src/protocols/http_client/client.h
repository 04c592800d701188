#pragma once

#include <memory>

#include "http_client/options.h"
#include "http_client/request.h"
#include "http_client/response.h"

namespace http_client {

class RequestBuilder;

// Fetches http and https URLs: finds the server, speaks the version that it chooses, keeps the
// connection for the next request and follows redirects. It knows nothing of the system's proxies.
//
//   Client client({.tls = config, .timeout = 30s});
//   auto response = CO_TRY(co_await client.request(Method::post(), "https://example.com/report")
//                              .header("content-type", "application/json")
//                              .send(std::move(json)));
//   auto answer = CO_TRY(co_await response.bytes(limit));
//
// Copies share the connections, for any thread. Requests and responses may outlive the client.
// Dropping either abandons the exchange.
//
// A request is sent again, on a new connection, only if its body is in memory and either the
// server cannot have acted on it, or it is idempotent and met a kept connection that had died, or
// any that fell silent.
class Client {
 public:
  explicit Client(Options options = {});

  RequestBuilder request(http::Method method, std::string_view url) const;
  RequestBuilder request(http::Method method, url::Url url) const;
  RequestBuilder get(std::string_view url) const;

  // For a change of the network: the connections may lead where no route goes any more. New
  // requests get new ones, and those under way over HTTP/2 fail unless their server soon answers a
  // ping.
  void forget_connections() const;

  struct State;

 private:
  std::shared_ptr<State> state_;
};

// A request in the making. The first thing that is wrong with it is reported when it is sent.
class [[nodiscard]] RequestBuilder {
 public:
  // Adds a value to those that the name has.
  RequestBuilder header(std::string_view name, std::string_view value) &&;
  RequestBuilder headers(const http::HeaderMap& headers) &&;
  // In place of the client's.
  RequestBuilder timeout(async::Duration limit) &&;
  // Makes the request fail as one that could not be built.
  RequestBuilder refuse(error::Error why) &&;

  async::Task<Result<Response>> send(http::Body body = {}) &&;

  std::string to_debug() const;  // method, URL and the names of the headers

 private:
  friend class Client;
  RequestBuilder(std::shared_ptr<Client::State> client, http::Method method, url::Url url);
  static async::Task<Result<Response>> run(RequestBuilder built);

  std::shared_ptr<Client::State> client_;
  Request request_;
  async::Duration timeout_;
  std::optional<error::Error> fault_;
};

}  // namespace http_client
