#pragma once

#include <optional>
#include <vector>

#include "ip/address.h"
#include "record/record.h"
#include "settings/organization.h"

namespace settings {

// The service's own addresses that stay out of the tunnel, or in it, whatever else is configured.
struct AnycastSplitIps {
  std::vector<ip::Address> always_exclude;
  std::vector<ip::Address> always_include;
  RECORD(AnycastSplitIps);

  // The addresses that stay outside the tunnel for a device of this organisation: none without one,
  // and the built-in addresses when the policy lists none.
  std::vector<ip::Address> excludes(const std::optional<Organization>& organization) const;

  static std::vector<ip::Address> hardcoded_includes();
  static std::vector<ip::Address> gf_hardcoded_excludes();
};

}  // namespace settings
