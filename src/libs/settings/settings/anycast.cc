/*
 * Supplies the addresses that policy or the product keeps out of the tunnel or in it. The record
 * reads both lists from settings, and `excludes` chooses between the policy's list and the
 * built-in one, logging a warning whenever it falls back.
 */
#include "settings/anycast.h"

#include "events/log.h"
#include "product/service_addresses.h"
#include "record/describe.h"
#include "settings/keyed_address.h"

namespace settings {

DESCRIBE_RECORD(AnycastSplitIps) {
  record.field("always_exclude", always_exclude).as(to_keyed, from_keyed).or_default();
  record.field("always_include", always_include).as(to_keyed, from_keyed).or_default();
}

std::vector<ip::Address> AnycastSplitIps::excludes(
    const std::optional<Organization>& organization) const {
  if (!organization) return {};
  // An empty list counts as no list: a policy that sends `[]` still gets the built-in excludes,
  // with the warning.
  return always_exclude.empty() ? gf_hardcoded_excludes() : always_exclude;
}

std::vector<ip::Address> AnycastSplitIps::hardcoded_includes() {
  std::vector<ip::Address> addresses(product::anycast_includes.begin(),
                                     product::anycast_includes.end());
  LOG_WARN("Hardcoded anycast split includes being used: {}", addresses);
  return addresses;
}

std::vector<ip::Address> AnycastSplitIps::gf_hardcoded_excludes() {
  std::vector<ip::Address> addresses(product::anycast_excludes.begin(),
                                     product::anycast_excludes.end());
  LOG_WARN("Hardcoded anycast split excludes being used: {}", addresses);
  return addresses;
}

}  // namespace settings
