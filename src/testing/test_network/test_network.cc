#include "test_network/test_network.h"

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/paths.h"

namespace test_network {

ip::Address address(std::string_view text) { return ip::Address::from_text(text).value(); }
ip::Network network(std::string_view text) { return ip::Network::from_text(text).value(); }

Mac::Mac() {
  if (!network_) return;
  router_ = network_.add_host();
  add_uplink("en0", 7);
  run_on_router(
      "ip route add local 203.0.113.0/24 dev lo; ip route add local 2001:db8:f::/64 dev lo;"
      "echo 1 >/proc/sys/net/ipv6/ip_nonlocal_bind");
  write("/var/db/platform/network/en0.dns", dhcp_resolvers);
  write("/etc/resolv.conf", dhcp_resolvers);
  std::filesystem::create_directories(platform::resolve("/Library/Application Support/Quorvane"));
}

void Mac::run_on_router(const std::string& command) { run_on(router_, command); }

void Mac::run_on(const std::string& host, const std::string& command) {
  run("ip netns exec " + host + " sh -ec '" + command + "'");
}

std::string Mac::output_of(const std::string& command) {
  run("(" + command + ") >" + platform::resolve("/tmp/output"));
  return read("/tmp/output");
}

void Mac::on_router(const std::function<void()>& open) { on_host(router_, open); }

void Mac::on_host(const std::string& host, const std::function<void()>& open) {
  network_.on_host(host, open);
}

void Mac::add_uplink(const std::string& name, int number) {
  std::string n = std::to_string(number), v4 = "192.168." + n + ".", v6 = "fd0" + n + "::";
  auto set_up = [&](const std::string& host) {
    return "ip address add " + v4 + host + "/24 dev " + name + "; ip address add " + v6 + host +
           "/64 dev " + name + " nodad; ip link set " + name + " up";
  };
  run("set -e; ip link add " + name + " type veth peer name " + name + " netns " + router_ + "; " +
      set_up("2"));
  run_on_router(set_up("1"));
  run("set -e; ip route add default via " + v4 + "1 metric " + n + "; ip route add default via " +
      v6 + "1 metric " + n);
}

std::string Mac::path(const std::string& on_mac) const { return platform::resolve(on_mac); }

void Mac::write(const std::string& path, const std::string& content) {
  std::filesystem::path file = platform::resolve(path);
  std::filesystem::create_directories(file.parent_path());
  std::ofstream(file) << content;
}

std::string Mac::read(const std::string& path) const {
  std::ostringstream content;
  content << std::ifstream(platform::resolve(path)).rdbuf();
  return std::move(content).str();
}

}  // namespace test_network
