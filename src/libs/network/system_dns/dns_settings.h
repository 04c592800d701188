#pragma once

#include <expected>
#include <optional>

#include "network_info/dns_setup.h"

namespace system_dns {

// The configuration store has refused the settings.
enum class DnsRecoveryError { FailedToSetDns };
std::string_view to_text(DnsRecoveryError error);

// Whether each network service in use has the daemon's resolvers and no others. A snapshot does not
// tell: it lists the servers of all services together. Blocks.
bool all_services_resolve_here(const network_info::NetworkInfo& info);

// While it lives, the network services in use resolve through the daemon. Whatever it is about to
// overwrite is in the lock file first, and that goes only when all is back: the process may be
// killed at any moment. A disk without room for the file does not keep anybody from connecting.
// There is one at a time, but for one whose end takes so long that the next connection does not
// wait for it. All of it blocks, its end too.
class DnsSettings {
 public:
  // After a failure nothing is changed.
  static std::expected<DnsSettings, DnsRecoveryError> create(
      const network_info::NetworkInfo& info, const std::vector<std::string>& search_domains);

  // Applies the settings again, to the services that are in use now. Servers that somebody has
  // configured in the meantime become those to put back. A service that stays in use resolves
  // through the daemon all the time. After a failure all is put back.
  std::expected<DnsSettings, DnsRecoveryError> update(
      const network_info::NetworkInfo& info, const std::vector<std::string>& search_domains) &&;

  // Writes the lock file if there was no room for it before.
  void back_up();

  DnsSettings(DnsSettings&& other) noexcept;
  ~DnsSettings();

 private:
  DnsSettings(std::set<network_info::ServiceId> services, network_info::RestoreDNS restore);
  void give_back(const std::set<network_info::ServiceId>& unused);
  void revert();

  std::set<network_info::ServiceId> services_;
  std::optional<network_info::RestoreDNS> restore_;  // until reverted
  bool is_backed_up_ = false;                        // the lock file has what `restore_` has
  std::uint64_t number_;                             // counted from the process's start
};

// While it lives, the system has a network service for the daemon's own tunnel. Blocks.
class TunSettings {
 public:
  static error::IoResult<TunSettings> create(const std::string& interface, const ip::Address& v4,
                                             const ip::Address& v6,
                                             std::span<const ip::Address> dns_servers);
  TunSettings(TunSettings&& other) noexcept;
  ~TunSettings();

 private:
  TunSettings() = default;

  bool owns_service_ = true;
};

}  // namespace system_dns
