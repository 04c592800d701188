#pragma once

#include <string>
#include <vector>

#include "ip/address.h"

namespace settings {

// Which endpoints are used in place of the default anycast ones.
struct EndpointSelection {
  std::vector<ip::Address> addresses;  // none: the default ones stay

  std::string to_debug() const;  // DefaultAnycast, Override(192.0.2.1)
  bool operator==(const EndpointSelection&) const = default;
};

}  // namespace settings
