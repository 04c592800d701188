// Editing the DNS setup of the Mac's network services. All of it blocks.

#pragma once

#include <map>

#include "error/io_error.h"
#include "network_info/network_info.h"

namespace network_info {

// The DNS configuration of services before an edit, as the texts that were there.
struct RestoreDNS {
  std::map<ServiceId, std::vector<std::string>> name_servers;
  std::map<ServiceId, std::vector<std::string>> search_domains;  // only where they are edited
  RECORD(RestoreDNS);

  // Restores as much of the configuration as possible. Returns a text for the log.
  error::IoResult<std::string> apply() const;
};

std::set<ServiceId> services_of(const NetworkInfo& info);

// Records what is needed to undo a set_dns() with the same services and domains. This is a separate
// step so that the record can be on disk before anything changes.
error::IoResult<RestoreDNS> backup_dns(const std::set<ServiceId>& services,
                                       const std::vector<std::string>& search_domains);

// The search domains go before those that a service has; with none, those are left alone. A failure
// leaves the services that were edited before it as they are.
error::IoResult<> set_dns(const std::set<ServiceId>& services, std::span<const ip::Address> servers,
                          const std::vector<std::string>& search_domains);

// Makes the active services use the resolvers that their networks provide.
error::IoResult<> force_clear_dns();

// The domains of the first list, followed by those of the second that are not in it, ignoring case.
std::vector<std::string> merge_search_domains(const std::vector<std::string>& api_domains,
                                              const std::vector<std::string>& existing_domains);

}  // namespace network_info
