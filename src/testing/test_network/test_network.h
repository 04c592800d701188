// For tests: a Mac with an uplink, in namespaces and a root of their own.
//
//   Mac  en0 192.168.7.2/24, fd07::2/64  ---  router 192.168.7.1, fd07::1
//
// The router is all the internet too: it owns 203.0.113.0/24 and 2001:db8:f::/64.
//
//   NETWORK_TEST(Resolver, FollowsDhcp) {      // a task, on the test clock
//     mac->write("/var/db/platform/network/en0.dns", "nameserver 192.168.7.9\n");

#pragma once

#include <functional>
#include <string>

#include "ip/network.h"
#include "platform/temporary_network.h"
#include "platform/temporary_root.h"

namespace test_network {

inline constexpr const char* dhcp_resolvers = "search home.example\nnameserver 192.168.7.1\n";

ip::Address address(std::string_view text);
ip::Network network(std::string_view text);

// Make it before any runtime, whose threads must start inside it.
class Mac {
 public:
  Mac();

  // False when this process may not make networks.
  explicit operator bool() const { return bool(network_); }

  // Lines of shell; they throw when they fail.
  void run(const std::string& command) { network_.run(command); }
  void run_on_router(const std::string& command);
  std::string output_of(const std::string& command);

  // Sockets that `open` makes are the router's.
  void on_router(const std::function<void()>& open);

  // A further computer, without a link yet, by its name for `ip`; and the same two for it.
  std::string add_host() { return network_.add_host(); }
  void run_on(const std::string& host, const std::string& command);
  void on_host(const std::string& host, const std::function<void()>& open);

  // A further link to the router: the Mac is 192.168.<number>.2 and fd0<number>::2 there. Its
  // default routes lose against those with a lower number.
  void add_uplink(const std::string& name, int number);

  // Files by their paths on the Mac. One that is missing reads as empty.
  std::string path(const std::string& on_mac) const;
  void write(const std::string& path, const std::string& content);
  std::string read(const std::string& path) const;

 private:
  platform::TemporaryRoot root_;
  platform::TemporaryNetwork network_;
  std::string router_;
};

}  // namespace test_network

// Include async/testing.h. The test's body can use `mac`.
#define NETWORK_TEST(suite, name) NETWORK_TEST_WITH(suite, name, .test_clock = true)
#define NETWORK_TEST_ON_THREADS(suite, name) NETWORK_TEST_WITH(suite, name, .threads = 4)

#define NETWORK_TEST_WITH(suite, name, option)                            \
  static ::async::Task<> suite##_##name##_body(::test_network::Mac* mac); \
  TEST(suite, name) {                                                     \
    ::test_network::Mac mac;                                              \
    if (!mac) GTEST_SKIP() << "needs root's rights to make networks";     \
    ::async::Runtime runtime({option});                                   \
    runtime.block_on(suite##_##name##_body(&mac));                        \
  }                                                                       \
  static ::async::Task<> suite##_##name##_body([[maybe_unused]] ::test_network::Mac* mac)
