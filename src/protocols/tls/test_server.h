#pragma once

#include <functional>
#include <string>
#include <vector>

#include "async/child.h"
#include "async/task_set.h"
#include "async/tcp.h"
#include "tls/stream.h"

// TLS servers on this computer, for tests.
namespace tls {

// An authority of one's own. Its files go with it.
class TestAuthority {
 public:
  TestAuthority();
  TestAuthority(const TestAuthority&) = delete;
  ~TestAuthority();

  std::string certificate() const { return file("ca.crt"); }

  // Makes NAME.crt and NAME.key. `subject` is whom the certificate is for: "DNS:localhost".
  void issue(const std::string& name, const std::string& subject,
             const std::string& key = "ec -pkeyopt ec_paramgen_curve:P-256");
  std::string file(const std::string& name) const { return folder_ + "/" + name; }

 private:
  std::string folder_;
};

// A peer that is not BoringSSL: the program openssl. Answers each line with its letters in reverse
// order.
class TestServer {
 public:
  // `arguments` are further ones of `openssl s_server`.
  static async::Task<TestServer> start(const TestAuthority* authority, std::string name,
                                       std::vector<std::string> arguments = {});

  const ip::SocketAddress& address() const { return address_; }

 private:
  explicit TestServer(async::Child child) : child_(std::move(child)) {}

  async::Child child_;
  ip::SocketAddress address_;
};

// Speaks whatever the test wants: `serve` gets each connection, at the same time as others.
//
//   async::Task<> answer(tls::Stream client) { co_await client.write_all("hello"); ... }
//
//   tls::TestService service(authority, "server", answer);
//
// The service asks for a certificate and takes any or none: see Stream::peer_certificates().
class TestService {
 public:
  using Serve = std::function<async::Task<>(Stream client)>;

  // `protocols` are those it accepts, best first (ALPN).
  TestService(const TestAuthority& authority, const std::string& name, Serve serve,
              std::vector<std::string> protocols = {});

  const ip::SocketAddress& address() const { return address_; }

 private:
  struct Settings;
  static async::Task<> run(async::TcpListener listener, std::shared_ptr<const Settings> settings);
  static async::Task<> serve(async::TcpStream client, std::shared_ptr<const Settings> settings);

  ip::SocketAddress address_;
  async::TaskHandle<> task_;
};

}  // namespace tls
