/*
 * Points the network services at the daemon's resolvers and later gives them back what the user
 * had. DnsSettings gathers the present values, writes them to the lock file, and only then
 * overwrites them; its destructor puts them back and removes the file once that has worked. If it
 * fails the file stays, and the next create() merges it into its own backup. Since an old object
 * may still be reverting when a new one exists, a process-wide number decides whose backup the
 * file holds. TunSettings does the same kind of clean-up for the tunnel's own service.
 */
#include "system_dns/dns_settings.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <utility>

#include "error/try.h"
#include "events/log.h"
#include "network_info/own_service.h"
#include "system_dns/lock_file.h"

namespace system_dns {

namespace {

using network_info::advertised_dns_targets;
using network_info::RestoreDNS;
using Services = std::set<network_info::ServiceId>;

template <class T>
std::expected<T, DnsRecoveryError> or_failed(error::IoResult<T> result) {
  if (!result) {
    LOG_ERROR("Error setting DNS servers {}", result.error().to_debug());
    return std::unexpected(DnsRecoveryError::FailedToSetDns);
  }
  if constexpr (std::is_void_v<T>) {
    return {};
  } else {
    return std::move(*result);
  }
}

// The number of the DnsSettings whose backup is in the lock file.
struct LockFileOwner {
  std::mutex mutex;  // also held while the file passes from one to the next
  std::uint64_t number = 0;
};
LockFileOwner& lock_file_owner() {
  // Allocated and not destroyed, so that a DnsSettings that ends during the process's exit still
  // finds the mutex.
  static auto& owner = *new LockFileOwner;
  return owner;
}

std::expected<void, DnsRecoveryError> write_settings(
    const Services& services, const std::vector<std::string>& search_domains) {
  LOG_DEBUG("Applying DNS settings {}", advertised_dns_targets)
      .with("search_domains", search_domains);
  return or_failed(network_info::set_dns(services, advertised_dns_targets, search_domains));
}

// Without this a backup could name the daemon itself, and a restore would leave the service asking
// a resolver that is gone. Text that is not an address is kept as it is.
std::vector<std::string> without_vayl_stubs(std::vector<std::string> servers) {
  std::erase_if(servers, [](const std::string& text) {
    auto address = ip::Address::from_text(text);
    return address && network_info::is_advertised_dns_target(*address);
  });
  return servers;
}

// `owed` is the lock file, if an earlier restore has failed. The services then show the daemon's
// own values, or none, and the file has the user's.
RestoreDNS with_what_is_still_owed(RestoreDNS backup, error::Result<RestoreDNS> owed) {
  if (!owed) return backup;
  // Servers that a service shows now are newer than the file and stay; the file fills just the
  // empty entries, including services that the backup does not list.
  for (auto& [id, servers] : owed->name_servers) {
    if (backup.name_servers[id].empty()) backup.name_servers[id] = std::move(servers);
  }
  for (auto& [id, domains] : owed->search_domains) backup.search_domains[id] = std::move(domains);
  return backup;
}

}  // namespace

std::string_view to_text(DnsRecoveryError) { return "FailedToSetDns"; }

bool all_services_resolve_here(const network_info::NetworkInfo& info) {
  auto current = network_info::backup_dns(network_info::services_of(info), {});
  if (!current) return true;  // a later check will tell
  return std::ranges::all_of(current->name_servers, [](const auto& service) {
    return !service.second.empty() && without_vayl_stubs(service.second).empty();
  });
}

std::expected<DnsSettings, DnsRecoveryError> DnsSettings::create(
    const network_info::NetworkInfo& info, const std::vector<std::string>& search_domains) {
  // Read before the services: a late restore may end between the two, and removes the file.
  auto owed = read_backup();
  Services services = network_info::services_of(info);
  RestoreDNS backup = TRY(or_failed(network_info::backup_dns(services, search_domains)));
  for (auto& [id, servers] : backup.name_servers) servers = without_vayl_stubs(servers);

  // From here on the destructor reverts, so a failure of the write below puts back whatever had
  // been changed.
  DnsSettings settings(services, with_what_is_still_owed(std::move(backup), std::move(owed)));
  settings.back_up();
  TRY(write_settings(services, search_domains));
  return settings;
}

std::expected<DnsSettings, DnsRecoveryError> DnsSettings::update(
    const network_info::NetworkInfo& info, const std::vector<std::string>& search_domains) && {
  // Takes the state over into a local object, so that each early return below reverts everything
  // through its destructor.
  DnsSettings settings = std::move(*this);
  const Services services = network_info::services_of(info);
  const RestoreDNS current = TRY(or_failed(network_info::backup_dns(services, search_domains)));

  RestoreDNS restore = *settings.restore_;
  for (const auto& [id, servers] : current.name_servers) {
    auto configured = without_vayl_stubs(servers);
    const bool was_in_use = settings.services_.contains(id);
    const bool was_cleared = was_in_use && servers.empty();
    // The backup knows a new service if an earlier restore has failed for it.
    const bool is_unknown = !was_in_use && !restore.name_servers.contains(id);
    if (!configured.empty() || was_cleared || is_unknown)
      restore.name_servers[id] = std::move(configured);
  }
  // The others' search domains are merged with the daemon's by now: no backup.
  for (const auto& [id, domains] : current.search_domains)
    if (!settings.services_.contains(id)) restore.search_domains.emplace(id, domains);
  if (restore != *settings.restore_) {
    settings.restore_ = std::move(restore);
    settings.is_backed_up_ = false;
  }
  // Called even when nothing has changed, because an earlier attempt to write the file may have
  // failed.
  settings.back_up();

  // The new services are written before the old ones are given back. From {A, B} to {B, C}, A is
  // returned, C is added and B is not reverted in between.
  const Services before = std::exchange(settings.services_, services);
  TRY(write_settings(services, search_domains));
  Services unused;
  std::ranges::set_difference(before, services, std::inserter(unused, unused.end()));
  settings.give_back(unused);
  return settings;
}

// The lock file is this object's from now on.
DnsSettings::DnsSettings(Services services, RestoreDNS restore)
    : services_(std::move(services)), restore_(std::move(restore)) {
  auto& owner = lock_file_owner();
  std::lock_guard lock(owner.mutex);
  // Taking the next number makes this object the owner; an older one that is still reverting will
  // find a different number and leave the file alone.
  number_ = ++owner.number;
}

// Needs `restore_`, which a moved-from or reverted object no longer has. When the write fails the
// flag stays false, and the next call tries again.
void DnsSettings::back_up() {
  if (is_backed_up_) return;
  auto& owner = lock_file_owner();
  std::lock_guard lock(owner.mutex);
  if (owner.number == number_) is_backed_up_ = write_backup(*restore_);
}

// A moved-from optional would still hold a value, and the destructor of `other` would then revert
// the settings that now belong to this object. Hence the exchange with an empty one.
DnsSettings::DnsSettings(DnsSettings&& other) noexcept
    : services_(std::move(other.services_)),
      restore_(std::exchange(other.restore_, std::nullopt)),
      is_backed_up_(other.is_backed_up_),
      number_(other.number_) {}

DnsSettings::~DnsSettings() { revert(); }

void DnsSettings::give_back(const Services& unused) {
  if (unused.empty()) return;
  // Works on a copy, so that after a failed apply() `restore_` still covers the unused services.
  // Extracting an id that has no entry gives an empty node, whose insertion does nothing.
  RestoreDNS kept = *restore_, returned;
  for (const network_info::ServiceId& id : unused) {
    returned.name_servers.insert(kept.name_servers.extract(id));
    returned.search_domains.insert(kept.search_domains.extract(id));
  }
  if (!returned.apply()) return;  // revert() tries again
  restore_ = std::move(kept);
  is_backed_up_ = false;  // the old backup has more than is needed
  back_up();
}

void DnsSettings::revert() {
  // Emptying the member first makes a second call do nothing.
  auto restore = std::exchange(restore_, std::nullopt);
  if (!restore) return;
  LOG_DEBUG("Reverting DNS settings").with("old_dns", *restore);
  if (auto reverted = restore->apply()) {
    LOG_DEBUG("DNS settings reverted ({})", *reverted);
    auto& owner = lock_file_owner();
    std::lock_guard lock(owner.mutex);
    // If a newer object has taken the file over, it now holds that one's backup and must stay.
    if (owner.number == number_) remove_backup();
  } else {
    LOG_ERROR("Couldn't revert DNS settings, retaining lockfile: {}", reverted.error());
  }
}

error::IoResult<TunSettings> TunSettings::create(const std::string& interface,
                                                 const ip::Address& v4, const ip::Address& v6,
                                                 std::span<const ip::Address> dns_servers) {
  TunSettings settings;  // also removes a service that is only half made
  if (auto made = network_info::create_service(interface, v4, v6, dns_servers); !made) {
    return std::unexpected(error::IoError(
        error::IoKind::other, error::Error(made.error()).context("Dynamic Store failure")));
  }
  return settings;
}

// The source gives up ownership, or its destructor would destroy the service that the new object
// stands for.
TunSettings::TunSettings(TunSettings&& other) noexcept
    : owns_service_(std::exchange(other.owns_service_, false)) {}

TunSettings::~TunSettings() {
  if (!owns_service_) return;
  LOG_DEBUG("Reverting Tunnel settings");
  // A destructor has no way to report a failure, so the outcome goes to the log.
  auto destroyed = network_info::destroy_service();
  LOG_DEBUG("DNS service destroyed with status: {}",
            destroyed ? "Ok(())" : "Err(" + destroyed.error().to_debug() + ")");
}

}  // namespace system_dns
