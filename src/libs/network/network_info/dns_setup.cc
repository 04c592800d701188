/*
 * Edits the resolvers and search domains configured for network services, and puts them back. A
 * caller picks the services from a snapshot, takes a backup, edits, and later applies the backup;
 * that record is the only state carried between the calls, as each one opens the store anew.
 * Editing stops at the first failure, whereas restoring goes on through the remaining services and
 * reports at the end.
 */
#include "network_info/dns_setup.h"

#include <algorithm>

#include "error/try.h"
#include "events/log.h"
#include "network_info/collect.h"
#include "network_info/dynamic_store.h"
#include "record/describe.h"
#include "text/ascii.h"

namespace network_info {

namespace {

error::IoResult<> prepend_search_domains(const DynamicStore& store, const ServiceId& id,
                                         const std::vector<std::string>& domains) {
  // Configured domains hide those of the network, which must therefore be configured along.
  auto manual = texts_of(store.service_setup(id, "DNS"), "SearchDomains");
  auto given = store.state_search_domains(id);
  auto existing = merge_search_domains(manual, given);
  // With the new domain a.example, the manual b.example and A.example and c.example from the
  // network, existing is b, A, c and merged is a, b, c: the new spelling wins and the manual
  // domains stay ahead of the network's.
  auto merged = merge_search_domains(domains, existing);
  TRY(store.set_setup_search_domains(id, merged));
  LOG_DEBUG("Search domains from macOS service before and after merge")
      .with("manually_configured_search_domains", manual)
      .with("dhcp_configured_search_domains", given)
      .with("existing_base", existing)
      .with("service_id", id)
      .with("merged_domains", merged);
  return {};
}

}  // namespace

DESCRIBE_RECORD(RestoreDNS) {
  record.field("name_servers", name_servers);
  record.field("search_domains", search_domains);
}

error::IoResult<std::string> RestoreDNS::apply() const {
  DynamicStore store = TRY(DynamicStore::open());
  std::vector<error::IoError> errors;
  // Notes a failure instead of returning it, so one broken service does not keep the others from
  // being restored.
  auto note = [&](const error::IoResult<>& restored, const char* what, const ServiceId& id) {
    if (restored) return;
    LOG_WARN("Failed to restore DNS {} for service", what)
        .with("err", restored.error())
        .with("service_id", id);
    errors.push_back(restored.error());
  };
  for (const auto& [id, servers] : name_servers) {
    note(store.set_setup_dns(id, servers), "name servers", id);
  }
  for (const auto& [id, domains] : search_domains) {
    // An empty list here removes the key, which brings back the state of a service that had no
    // search domains of its own.
    note(store.set_setup_search_domains(id, domains), "search domains", id);
  }
  if (errors.empty()) return "successfully applied " + record::to_debug(*this);
  LOG_DEBUG("restoring DNS failed").with("errors", errors);
  // The individual errors are only in the log; the caller gets this one general error.
  return std::unexpected(error::IoError(error::IoKind::other, "set_dns returned Err"));
}

// A service active in both families appears once, so it is edited once.
std::set<ServiceId> services_of(const NetworkInfo& info) {
  std::set<ServiceId> services;
  for (const Interface& interface : info.v4_ifaces) services.insert(interface.id);
  for (const Interface& interface : info.v6_ifaces) services.insert(interface.id);
  return services;
}

error::IoResult<RestoreDNS> backup_dns(const std::set<ServiceId>& services,
                                       const std::vector<std::string>& search_domains) {
  DynamicStore store = TRY(DynamicStore::open());
  RestoreDNS backup;
  for (const ServiceId& id : services) {
    auto setup = store.service_setup(id, "DNS");
    // A service without a DNS entry still gets a record, with an empty list, so that restoring
    // clears the servers set in between.
    backup.name_servers[id] = texts_of(setup, "ServerAddresses");
    if (!search_domains.empty()) backup.search_domains[id] = texts_of(setup, "SearchDomains");
  }
  return backup;
}

error::IoResult<> set_dns(const std::set<ServiceId>& services, std::span<const ip::Address> servers,
                          const std::vector<std::string>& search_domains) {
  DynamicStore store = TRY(DynamicStore::open());
  for (const ServiceId& id : services) {
    // Search domains go first: if they fail, the function returns with this service's servers
    // untouched.
    if (!search_domains.empty()) TRY(prepend_search_domains(store, id, search_domains));
    TRY(store.set_setup_dns(id, store_texts(servers)));
  }
  return {};
}

error::IoResult<> force_clear_dns() {
  auto info = collect();
  if (!info) {
    return std::unexpected(error::IoError(
        error::IoKind::other, "couldn't collect NetworkInfo: " + info.error().to_debug()));
  }
  // An empty server list overrides nothing, and with no domains given the search domains are left
  // as they are. Only services in the current snapshot are reached.
  return set_dns(services_of(*info), {}, {});
}

std::vector<std::string> merge_search_domains(const std::vector<std::string>& api_domains,
                                              const std::vector<std::string>& existing_domains) {
  if (api_domains.empty()) return existing_domains;
  if (existing_domains.empty()) return api_domains;
  std::vector<std::string> merged = api_domains;
  for (const std::string& domain : existing_domains) {
    auto is_same = [&](const std::string& held) { return text::equal_ignoring_case(held, domain); };
    // Compares with everything merged so far, so repeats within the second list vanish too:
    // corp.example with CORP.example, lab.example and Lab.example gives corp.example, lab.example.
    // Repeats within the first list stay.
    if (std::ranges::none_of(merged, is_same)) merged.push_back(domain);
  }
  LOG_DEBUG(
      "Merging DNS search domains: API domains take precedence, appending existing user domains")
      .with("api_domains", api_domains)
      .with("existing_domains", existing_domains)
      .with("merged", merged);
  return merged;
}

}  // namespace network_info
