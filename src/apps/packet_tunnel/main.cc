// The packet-tunnel extension. Only the system launches it; it logs to the system's log.

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "async/runtime.h"
#include "packet_tunnel/hosting.h"
#include "platform/heap.h"
#include "supervision/watchdog.h"

int main() {
  platform::keep_heap_small();
  auto host = network_extension::ProviderHost::attach();
  if (!host) {
    std::fputs("This is a system extension, which only the system can launch.\n", stderr);
    return 1;
  }
  std::signal(SIGPIPE, SIG_IGN);
  async::Runtime runtime({.threads = 1});
  supervision::Watchdog watchdog(packet_tunnel::longest_hang, [&runtime] {
    supervision::abort_with_dump("The packet tunnel hangs, aborting",
                                 [&runtime] { return runtime.dump_tasks(); });
  });
  runtime.block_on(packet_tunnel::host_provider(*std::move(host), &watchdog));
  std::_Exit(0);  // the engine's thread never ends, and may use what exit() would destroy
}
