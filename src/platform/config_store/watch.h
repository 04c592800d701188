// Hearing that the network's configuration has changed.

#pragma once

#include <vector>

#include "platform/descriptor.h"
#include "platform/directory_watch.h"
#include "routing/routes.h"

namespace config_store {

struct Changes {
  bool keys = false;  // of addresses, DNS, Wi-Fi or captive state
  // A way into the internet has come or gone.
  bool v4_reachability = false;
  bool v6_reachability = false;
};

// For one thread at a time.
class Watch {
 public:
  static platform::Result<Watch> start();

  int descriptor() const { return any_.get(); }  // readable when there may be changes

  // Returns the changes since the last call, and never waits. An error ends the watch.
  platform::Result<Changes> read_changes();

 private:
  explicit Watch(routing::ChangeWatch kernel) : kernel_(std::move(kernel)) {}

  routing::ChangeWatch kernel_;
  std::vector<platform::DirectoryWatch> directories_;
  platform::Descriptor any_;
};

// Has the system's resolver follow the keys, whatever has changed them or it. A Mac does that by
// itself; here it is up to whoever watches, after each change. Blocks.
platform::Result<> refresh_resolver();

}  // namespace config_store
