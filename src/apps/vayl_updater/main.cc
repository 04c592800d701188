// The service that installs other versions of the client, and removes it.

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <string_view>
#include <utility>

#include "async/runtime.h"
#include "events/log.h"
#include "platform/descriptor.h"
#include "product/version.h"
#include "vayl_updater/log.h"
#include "vayl_updater/network_restoration.h"
#include "vayl_updater/service.h"
#include "vayl_updater/uninstall_teardown.h"

namespace {

int refuse(std::string_view reason) {
  fmt::print(stderr, "vayl-updater {}\n", reason);
  return EXIT_FAILURE;
}

// Goes on when its terminal is closed: a removal that ends halfway can leave the Mac without a
// network.
async::Task<int> uninstall() {
  std::signal(SIGHUP, SIG_IGN);
  supervision::ShutdownHandle shutdown;
  co_return std::to_underlying(co_await vayl_updater::run_uninstall_teardown(&shutdown));
}

// The system starts whoever fails again, and so the new version.
async::Task<int> serve() {
  supervision::ShutdownHandle shutdown;
  auto ended = co_await vayl_updater::run_service(&shutdown);
  if (!ended) LOG_ERROR("Service failed during initialization").with("error", ended.error());
  co_return ended == vayl_updater::ExitReason::Shutdown ? EXIT_SUCCESS : EXIT_FAILURE;
}

// The package's scripts ask for this when neither the new version's daemon starts nor the one
// before.
async::Task<int> restore_network() {
  if (auto stopped = co_await vayl_updater::stop_extension(); !stopped)
    LOG_ERROR("Failed to stop the packet-tunnel extension").with("error", stopped.error());
  const bool is_restored = vayl_updater::restore_network([](auto step, const auto& error) {
    LOG_ERROR("Failed to restore the network").with("step", step).with("error", error);
  });
  co_return is_restored ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace

int main(int count, char** arguments) {
  platform::replace_closed_standard_streams();
  const std::vector<std::string_view> words(arguments + std::min(count, 1), arguments + count);
  auto has = [&](std::string_view word) { return std::ranges::count(words, word) > 0; };
  if (has("--version") || has("-V") || has("-v")) {
    fmt::print("vayl-updater {}\n", product::version);
    return EXIT_SUCCESS;
  }
  const bool uninstalls = has("--uninstall-teardown");
  if (uninstalls && words.size() > 1) return refuse("uninstall teardown arguments rejected");
  if (uninstalls && ::geteuid() != 0)
    return refuse("uninstall teardown rejected: manual uninstall requires effective UID 0");

  auto guard = vayl_updater::setup_dirs_and_logging();
  const bool restores = has("--restore-network");  // also if a full disk refuses the log
  if (!guard && !restores)
    return refuse("logging initialization failed: " + guard.error().to_text());
  return async::Runtime({.threads = 1})
      .block_on(uninstalls ? uninstall()
                : restores ? restore_network()
                           : serve());
}
