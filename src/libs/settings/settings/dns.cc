/*
 * Describes how the DNS settings are read and written, and supplies the built-in resolvers. Two
 * converters turn older lists into FallbackDomain values for fields that name them in or_from().
 * For DnsPolicy, a list that is absent, empty or malformed leads back to the built-in addresses.
 */
#include "settings/dns.h"

#include "product/service_addresses.h"
#include "record/describe.h"

namespace settings {
namespace {

std::vector<ip::Address> to_list(const std::vector<ip::Address>& addresses) { return addresses; }

// Replaces an empty list on reading. Its counterpart to_list changes nothing, so the built-in
// addresses are written out like any others.
std::vector<ip::Address> from_list(std::vector<ip::Address> addresses) {
  return addresses.empty() ? DnsPolicy::built_in_doh_ips() : addresses;
}

}  // namespace

DESCRIBE_RECORD(FallbackDomain) {
  record.field("suffix", suffix);
  record.field("description", description);
  record.field("dns_server", dns_server);
}

std::vector<FallbackDomain> fallback_domains_from_pairs(
    std::vector<std::pair<std::string, std::optional<std::string>>> pairs) {
  std::vector<FallbackDomain> domains;
  for (auto& [suffix, description] : pairs) {
    domains.push_back({.suffix = std::move(suffix), .description = std::move(description)});
  }
  return domains;
}

std::vector<FallbackDomain> fallback_domains_from_suffixes(std::vector<std::string> suffixes) {
  std::vector<FallbackDomain> domains;
  for (std::string& suffix : suffixes) domains.push_back({.suffix = std::move(suffix)});
  return domains;
}

DESCRIBE_RECORD(DnsSearchSuffix) {
  record.field("suffix", suffix);
  record.field("description", description);
}

DESCRIBE_RECORD(DnsPolicy) {
  // One bad address discards the whole list: ["::1","x"] reads as the built-in resolvers, not as
  // ::1 alone.
  record.field("doh_ips", doh_ips).as(to_list, from_list).or_default().lenient();
}

std::vector<ip::Address> DnsPolicy::built_in_doh_ips() {
  return {product::doh_addresses.begin(), product::doh_addresses.end()};
}

DESCRIBE_ENUMERATION(DnsMode) {
  enumeration.value<DnsMode::DnsOverHttps>("doh", "DNS over HTTPS");
  enumeration.value<DnsMode::DnsOverTls>("dot", "DNS over TLS");
  enumeration.value<DnsMode::DnsOverVayl>("dns-over-vayl", "DNS over VAYL");
}

DESCRIBE_ENUMERATION(Families) {
  enumeration.value<Families::Off>("Off");
  // The older name is accepted on reading, but Malware is what gets written.
  enumeration.value<Families::Malware>("Malware").also("block_malware");
  enumeration.value<Families::Full>("Full");
}

}  // namespace settings
