// Editing the DNS setup of the Mac's network services. All of it blocks.

#pragma once

#include <map>

#include "error/io_error.h"
#include "network_info/network_info.h"

namespace network_info {

// What services had configured before an edit.
struct RestoreDNS {
  std::map<ServiceId, std::vector<ip::Address>> name_servers;
  std::map<ServiceId, std::vector<std::string>> search_domains;  // only where they are edited
  RECORD(RestoreDNS);

  // Writes back all that it can. Answers a text for the log.
  error::IoResult<std::string> apply() const;
};

std::set<ServiceId> services_of(const NetworkInfo& info);

// What undoes a set_dns() for the same services and domains. A step of its own, so that it can be
// on the disk before anything has changed.
error::IoResult<RestoreDNS> backup_dns(const std::set<ServiceId>& services,
                                       const std::vector<std::string>& search_domains);

// The search domains go before those that a service has; with none, those are left alone. A failure
// leaves the services that were edited before it as they are.
error::IoResult<> set_dns(const std::set<ServiceId>& services, std::span<const ip::Address> servers,
                          const std::vector<std::string>& search_domains);

// Has the services in use resolve with what their networks give.
error::IoResult<> force_clear_dns();

// The first, and then those of the second that are new, whatever their case.
std::vector<std::string> merge_search_domains(const std::vector<std::string>& api_domains,
                                              const std::vector<std::string>& existing_domains);

}  // namespace network_info
