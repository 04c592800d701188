/*
 * Puts the Mac's network settings back, and ends the extension by way of the app.
 * restore_network() first has restore_resolvers() see to the DNS settings and then clears the
 * packet filter, whatever came of the first step, and hands each failure to the callback.
 * stop_extension() shares no state with it: it runs the verified app with a lifecycle command and
 * judges the result by the exit status.
 */
#include "vayl_updater/network_restoration.h"

#include <algorithm>

#include "async/time.h"
#include "child_process/verified_spawn.h"
#include "error/try.h"
#include "events/log.h"
#include "firewall/leftovers.h"
#include "network_info/collect.h"
#include "network_info/dns_setup.h"
#include "packet_tunnel_types/lifecycle.h"
#include "platform/paths.h"
#include "product/signatures.h"
#include "system_dns/lock_file.h"
#include "vayl_updater/entitled_application.h"

namespace vayl_updater {

namespace {

bool uses_daemon_as_resolver() {
  const auto network = network_info::collect();
  // Settings that cannot be read count as not using the daemon, so without a lock file nothing is
  // cleared then.
  return network && std::ranges::any_of(network->setup_dns, network_info::is_advertised_dns_target);
}

error::Result<> restore_resolvers() {
  // Must come first: the checks below look at what this call has left undone.
  system_dns::clear_after_crash();
  // A daemon that was killed on a full disk has left no file.
  if (!system_dns::dns_lock_file_exists() && !uses_daemon_as_resolver()) return {};
  // A backup that can still be read holds the user's own settings, so the failure is reported and
  // nothing is wiped. Only without a readable one are the resolvers cleared by force.
  if (auto backup = system_dns::read_backup()) {
    return std::unexpected("the settings in " + platform::unresolve(system_dns::lock_file_path()) +
                           " could not be applied");
  } else {
    LOG_WARN("The user's resolvers are lost; using those of the networks")
        .with("error", backup.error());
  }
  TRY(network_info::force_clear_dns());
  return {};
}

}  // namespace

bool restore_network(const FailureReport& on_failure) {
  const auto resolvers = restore_resolvers();
  if (!resolvers) on_failure("restore the system's resolvers", resolvers.error());
  const auto filter = firewall::remove_leftover_rules();
  if (!filter) on_failure("remove the rules from the packet filter", filter.error());
  return resolvers && filter;
}

async::Task<error::Result<>> stop_extension() {
  using packet_tunnel_types::LifecycleOperation;
  std::vector<std::string> words =
      LifecycleOperation{LifecycleOperation::stopAndDisarmOnDemand}.to_words();
  words.emplace(words.begin(), packet_tunnel_types::lifecycle_flag);
  auto app = CO_TRY(co_await child_process::spawn_verified(platform::resolve(gui_executable), words,
                                                           std::string(product::app_requirement)),
                    "failed to run the app");
  // The outer result is empty after a minute, the inner one holds a failure of the wait itself. An
  // app that overruns is cancelled and waited for before this returns.
  auto ended = co_await async::timeout(std::chrono::minutes(1), app.wait());
  if (!ended) {
    std::ignore = co_await app.cancel_and_wait();
    co_return std::unexpected("the app does not end");
  }
  const auto status = CO_TRY(*std::move(ended), "failed to wait for the app").status;
  if (!status.success()) co_return std::unexpected("the app exited with " + status.to_text());
  co_return {};
}

}  // namespace vayl_updater
