#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ip/address.h"
#include "record/record.h"

namespace settings {

// A domain that is resolved by the given servers, or by those of the local network.
struct FallbackDomain {
  std::string suffix;
  std::optional<std::string> description;
  std::optional<std::vector<ip::Address>> dns_server;
  RECORD(FallbackDomain);
};

// Older forms of a list of them, for record's or_from(): the user's preferences held pairs of
// suffix and description, the built-in settings hold suffixes.
std::vector<FallbackDomain> fallback_domains_from_pairs(
    std::vector<std::pair<std::string, std::optional<std::string>>> pairs);
std::vector<FallbackDomain> fallback_domains_from_suffixes(std::vector<std::string> suffixes);

// A domain that the system's resolver appends to names.
struct DnsSearchSuffix {
  std::string suffix;
  std::optional<std::string> description;
  RECORD(DnsSearchSuffix);

  // Reading a suffix does not validate it. Callers that apply suffixes skip those that this
  // refuses.
  static std::expected<void, std::string> validate_suffix(std::string_view suffix);
};

// The resolvers for DNS over HTTPS. What a policy says of them cannot fail to read: the built-in
// ones take its place.
struct DnsPolicy {
  std::vector<ip::Address> doh_ips = built_in_doh_ips();
  RECORD(DnsPolicy);

  // In order of use, never empty: those of the environment variable QZ_VAYL_DNS_IP, the policy's,
  // or the built-in ones.
  std::vector<ip::Address> doh_resolver_ips() const;

  static std::vector<ip::Address> built_in_doh_ips();
};

// The same for devices without an organisation, which ignore the policy's resolvers.
std::vector<ip::Address> consumer_quorvane_dns_ips();

// The resolvers from QZ_VAYL_DNS_IP, which replace all others.
std::optional<std::vector<ip::Address>> get_dns_override_environment_variable();

// How the local DNS proxy reaches its resolvers. The text is the one of statistics.
enum class DnsMode : std::uint8_t { DnsOverHttps, DnsOverTls, DnsOverVayl };
ENUMERATION(DnsMode);

// The categories of names that the resolvers block.
enum class Families : std::uint8_t { Off, Malware, Full };
ENUMERATION(Families);

}  // namespace settings
