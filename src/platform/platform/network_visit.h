// For tests: a thread in a network that another process has made.

#pragma once

#include <string>

#include "platform/descriptor.h"

namespace platform {

// While it lives, the thread that made it, and what it starts, see that network in place of the
// computer's. Sockets stay in the network they were opened in. Throws std::system_error.
class NetworkVisit {
 public:
  explicit NetworkVisit(const std::string& path);
  NetworkVisit(const NetworkVisit&) = delete;
  ~NetworkVisit();

 private:
  Descriptor outer_;
};

// From now on the C library of the calling thread, and of what it starts, resolves names as the
// root's /etc/resolv.conf says. There is no way back: it is for a thread that ends afterwards.
// Throws std::system_error.
void adopt_resolver_of_root();

}  // namespace platform
