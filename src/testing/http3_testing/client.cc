/*
 * Opens HTTP/3 connections to a test server and fetches from it. A failed connection throws, while
 * fetch() turns a failed request into text that a test can compare.
 */
#include "http3_testing/client.h"

#include "http3_testing/test_server.h"

namespace http3_testing {

const tls::TestAuthority& authority() {
  // Made at the first call, with both certificates issued in the constructor, so no caller sees
  // the authority without them.
  static const struct Issued : tls::TestAuthority {
    Issued() {
      issue("server", "DNS:localhost");
      issue("client", "DNS:client");
    }
  } issued;
  return issued;
}

async::Task<http3::Connection> connect(ip::SocketAddress server,
                                       corvel_async::ConnectionParams params) {
  auto connection =
      co_await http3::Connection::connect(loopback_socket(server), "localhost", std::move(params));
  if (!connection) throw std::runtime_error(connection.error().to_text());
  co_return std::move(*connection);
}

http::Request request(std::string_view path, http::Body body) {
  auto method = body.size() == 0u ? http::Method::get() : http::Method::post();
  http::Request made =
      http::Request::create(method, "https://localhost" + std::string(path)).value();
  made.body = std::move(body);
  return made;
}

async::Task<std::string> fetch(http3::SendRequest sender, http::Request request) {
  auto response = co_await sender.send_request(std::move(request));
  if (!response) co_return "failed: " + response.error().to_text();
  // A body may have up to 1 GiB.
  auto body = co_await response->body.read_to_end(1 << 30);
  co_return body ? *body : "failed: " + body.error().to_text();
}

}  // namespace http3_testing
