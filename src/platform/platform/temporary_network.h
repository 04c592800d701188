// For tests: a network of their own.
//
//   platform::TemporaryNetwork network;
//   if (!network) GTEST_SKIP() << "this process may not make networks";
//   std::string router = network.add_host();
//   network.run("ip link add uplink type veth peer name port netns " + router);
//   network.run("ip -n " + router + " addr add 10.0.0.1/24 dev port");

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/descriptor.h"

namespace platform {

// While it lives, the thread that made it, and what it starts, see this network in place of the
// computer's: at first only a loopback interface. Sockets stay in the network they were opened in.
// It is marked as the current root's own (own_network.h): declare a TemporaryRoot first.
class TemporaryNetwork {
 public:
  TemporaryNetwork();
  TemporaryNetwork(const TemporaryNetwork&) = delete;
  ~TemporaryNetwork();

  // False when this process may not make networks.
  explicit operator bool() const { return bool(outer_); }

  // Another computer, without any connection yet; it forwards packets. Returns its name for `ip`.
  std::string add_host();
  // Calls `function` on that computer: the sockets that it opens stay there.
  void on_host(const std::string& host, const std::function<void()>& function);
  // Runs a line of shell; throws when it fails.
  void run(const std::string& command);

 private:
  void leave();

  Descriptor outer_;
  std::vector<std::string> hosts_;
};

}  // namespace platform
