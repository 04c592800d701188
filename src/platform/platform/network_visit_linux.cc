/*
 * Moves the calling thread into other Linux namespaces. NetworkVisit opens the thread's present
 * network before it enters the other, and its destructor returns through that descriptor.
 * adopt_resolver_of_root() takes a mount namespace of its own and lays the root's file over the
 * usual one there.
 */
#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>

#include <system_error>

#include "platform/network_visit.h"
#include "platform/paths.h"

namespace platform {

namespace {

int checked(int result, const std::string& what) {
  if (result < 0) throw std::system_error(errno, std::system_category(), what);
  return result;
}

Descriptor open_network(const std::string& path) {
  return Descriptor(checked(open(path.c_str(), O_RDONLY | O_CLOEXEC), path));
}

}  // namespace

NetworkVisit::NetworkVisit(const std::string& path)
    : outer_(open_network("/proc/thread-self/ns/net")) {
  checked(setns(open_network(path).get(), CLONE_NEWNET), path);
}

// Acts on the thread that runs it, which must therefore be the one that made the visit.
NetworkVisit::~NetworkVisit() { setns(outer_.get(), CLONE_NEWNET); }

void adopt_resolver_of_root() {
  const std::string file = "/etc/resolv.conf";
  checked(unshare(CLONE_NEWNS), file);
  // Without this the bind mount below could spread to the rest of the computer.
  checked(mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), file);
  checked(mount(resolve(file).c_str(), file.c_str(), nullptr, MS_BIND, nullptr), file);
}

}  // namespace platform
