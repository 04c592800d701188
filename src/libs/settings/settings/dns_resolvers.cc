/*
 * Chooses the resolvers for DNS over HTTPS. A valid address in QZ_VAYL_DNS_IP wins for both kinds
 * of device, and the variable is read anew on each call.
 */
#include <cstdlib>

#include "events/log.h"
#include "product/service_addresses.h"
#include "settings/dns.h"
#include "text/utf8.h"

namespace settings {

std::optional<std::vector<ip::Address>> get_dns_override_environment_variable() {
  const char* value = std::getenv("QZ_VAYL_DNS_IP");
  // Text that is not UTF-8 counts as unset, without the warning that an unreadable address gets
  // below.
  if (!value || !text::is_utf8(value)) return std::nullopt;
  auto address = ip::Address::from_text(value);
  if (!address) {
    LOG_WARN("Failed to parse IP address in QZ_VAYL_DNS_IP env var. Reverting to defaults");
    return std::nullopt;
  }
  LOG_WARN("The user overrides the address of {} with {}", product::doh_host, *address);
  return std::vector{*address};
}

std::vector<ip::Address> DnsPolicy::doh_resolver_ips() const {
  if (auto addresses = get_dns_override_environment_variable()) return *std::move(addresses);
  // Reading a policy already replaces an empty list, so this matters for a DnsPolicy built in
  // code.
  if (!doh_ips.empty()) return doh_ips;
  LOG_WARN("Policy did not contain doh_ips, using defaults");
  return built_in_doh_ips();
}

std::vector<ip::Address> consumer_quorvane_dns_ips() {
  return get_dns_override_environment_variable().value_or(DnsPolicy::built_in_doh_ips());
}

}  // namespace settings
