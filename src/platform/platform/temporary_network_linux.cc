/*
 * Moves the calling thread into a new network namespace and keeps a descriptor of the old one, by
 * which leave() returns. Hosts are further namespaces, made and deleted with `ip`.
 */
#include <fcntl.h>
#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <stdexcept>

#include "platform/own_network.h"
#include "platform/temporary_network.h"

namespace platform {

namespace {

// IPv6 addresses are of use at once, rather than after a second of looking for others that have
// them too.
constexpr const char* trust_addresses =
    "for each in all default; do echo 0 >/proc/sys/net/ipv6/conf/$each/accept_dad; done; ";

}  // namespace

TemporaryNetwork::TemporaryNetwork() {
  Descriptor outer(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
  if (!outer || unshare(CLONE_NEWNET) != 0) return;
  // Set only once the thread has moved: until then the object is false and leave() does nothing.
  outer_ = std::move(outer);
  // Containers may let root have a network, but no hosts or no links in it.
  try {
    run(std::string(trust_addresses) + "ip link set lo up alias '" + own_network_mark() + "'");
    // Tries out a host and a link to it. The host stays in hosts_ until leave(); deleting one end
    // of the link removes the other.
    run("ip link add trial type veth peer name trial netns " + add_host());
    run("ip link delete trial");
  } catch (const std::runtime_error&) {
    leave();
  }
}

TemporaryNetwork::~TemporaryNetwork() { leave(); }

void TemporaryNetwork::leave() {
  if (!outer_) return;
  for (const std::string& host : hosts_) {
    [[maybe_unused]] int status = std::system(("ip netns delete " + host).c_str());
  }
  setns(outer_.get(), CLONE_NEWNET);
  // Makes a second call, from the destructor after a failed trial, do nothing.
  outer_ = {};
}

std::string TemporaryNetwork::add_host() {
  static std::atomic<int> count = 0;
  // Names of hosts are shared by the whole computer, hence the process id; the count separates the
  // networks within one process.
  std::string host = "test-" + std::to_string(getpid()) + "-" + std::to_string(++count);
  run("ip netns add " + host);
  // Noted before it is set up, so that leave() deletes it even if the next command throws.
  hosts_.push_back(host);
  run("ip netns exec " + host + " sh -c '" + trust_addresses +
      "ip link set lo up; echo 1 >/proc/sys/net/ipv4/ip_forward;"
      " echo 1 >/proc/sys/net/ipv6/conf/all/forwarding'");
  return host;
}

void TemporaryNetwork::on_host(const std::string& host, const std::function<void()>& function) {
  // Of the thread, not the process: other threads may be in another network.
  Descriptor here(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
  Descriptor there(open(("/run/netns/" + host).c_str(), O_RDONLY | O_CLOEXEC));
  if (setns(there.get(), CLONE_NEWNET) != 0) throw std::runtime_error("no such host: " + host);
  function();
  setns(here.get(), CLONE_NEWNET);
}

void TemporaryNetwork::run(const std::string& command) {
  if (std::system(command.c_str()) != 0) throw std::runtime_error("failed: " + command);
}

}  // namespace platform
