#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "async/child.h"
#include "ip/socket_address.h"

// Real TLS servers on this computer, for tests: the program openssl.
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
  std::string file(const std::string& name) const { return folder_ / name; }

 private:
  std::filesystem::path folder_;
};

// Answers each line with its letters in reverse order.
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

}  // namespace tls
