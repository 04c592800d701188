// The app's executable: launch_mode.h says what it can be started as.

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <thread>
#include <utility>

#include "async/runtime.h"
#include "vayl_app/launch_mode.h"
#include "vayl_app/lifecycle.h"
#include "vayl_app/windows.h"

namespace {

using packet_tunnel_types::PacketTunnelLifecycleOutcome;

// The daemon holds the other end, and closes it when it no longer waits.
async::CancellationToken cancelled_at_end_of_input() {
  async::CancellationToken token;
  // The thread has its own copy of the token, as it goes on after this function has returned.
  // Bytes that arrive are dropped; end of input, or an error other than EINTR, ends the loop and
  // cancels.
  std::thread([token] {
    char ignored;
    for (ssize_t size = 1; size > 0 || (size < 0 && errno == EINTR);)
      size = ::read(STDIN_FILENO, &ignored, 1);
    token.cancel();
  }).detach();
  return token;
}

// std::visit picks the overload for the mode, and its return value is the exit status. A new
// alternative in HostLaunchMode does not compile until it has an overload here.
struct Host {
  int argc;
  char** argv;

  int operator()(vayl_app::InvalidArguments) { return 2; }

  int operator()(vayl_app::GuiApplication) { return vayl_app::run_windows(argc, argv); }

  int operator()(packet_tunnel_types::LifecycleOperation operation) {
    async::Runtime runtime({.threads = 1});
    auto outcome = runtime.block_on(vayl_app::execute_lifecycle_operation(
        operation, &extensions, &preferences, cancelled_at_end_of_input()));
    // With the reader gone, a write would otherwise kill the process by signal. Now it fails, and
    // the exit status says failed.
    std::signal(SIGPIPE, SIG_IGN);
    // fputs may only fill the buffer, so the flush is what shows that the line got out.
    bool is_told =
        std::fputs(outcome_line(outcome).c_str(), stdout) >= 0 && std::fflush(stdout) == 0;
    return std::to_underlying(is_told ? outcome : PacketTunnelLifecycleOutcome::failed);
  }

  int operator()(vayl_app::TeardownReason reason) {
    async::Runtime runtime({.threads = 1});
    return std::to_underlying(
        runtime.block_on(vayl_app::run_teardown(reason, STDIN_FILENO, &extensions, &preferences)));
  }

  // Both live in Host for the whole visit, so the pointers given to the tasks hold until block_on
  // returns.
  vpn_lifecycle::SystemExtensionRequests extensions{};
  vpn_lifecycle::VpnManagerOperations preferences{};
};

}  // namespace

int main(int argc, char** argv) {
  return std::visit(Host{argc, argv},
                    vayl_app::launch_mode(std::vector<std::string>(argv, argv + argc)));
}
