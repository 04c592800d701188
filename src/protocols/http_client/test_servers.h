// For tests: web servers of other people, on this computer.

#pragma once

#include "async/child.h"
#include "async/tcp.h"
#include "tls/test_server.h"

namespace http_client {

// An authority, the certificates "server" (for site.test, other.test and 127.0.0.1) and "device",
// and a folder with the files "page" and "large", which the servers serve.
struct TestSite : tls::TestAuthority {
  TestSite();
  tls::ClientConfig config(bool with_certificate = false) const;

  const std::string page = "Hello";
  const std::string large;  // some megabytes in which no part is like another
};

// Ends when it is dropped.
class TestWebServer {
 public:
  // `listen` follows the address in that directive ("ssl http2"); `directives` stand in the server.
  static async::Task<TestWebServer> nginx(const TestSite* site, std::string listen,
                                          std::string directives);
  static async::Task<TestWebServer> nghttpd(const TestSite* site, std::vector<std::string> options);

  const ip::SocketAddress& address() const { return address_; }

 private:
  TestWebServer();
  async::Task<> run(std::string program, std::vector<std::string> arguments);

  // Bound but not listening: it keeps the port from others, and lets the server have it.
  async::TcpSocket reservation_;
  ip::SocketAddress address_;
  std::optional<async::Child> child_;
};

}  // namespace http_client
