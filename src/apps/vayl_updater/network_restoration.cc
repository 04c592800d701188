#include "vayl_updater/network_restoration.h"

#include "error/try.h"
#include "events/log.h"
#include "firewall/leftovers.h"
#include "network_info/dns_setup.h"
#include "platform/paths.h"
#include "system_dns/lock_file.h"

namespace vayl_updater {

namespace {

error::Result<> restore_resolvers() {
  system_dns::clear_after_crash();
  if (!system_dns::dns_lock_file_exists()) return {};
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

}  // namespace vayl_updater
