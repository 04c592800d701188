#pragma once

#include <vector>

#include "ip/address.h"
#include "record/record.h"

namespace settings {

// Some lists of addresses are written as objects: [{"ip": "192.0.2.1"}].
struct KeyedIpAddr {
  ip::Address ip;
  RECORD(KeyedIpAddr);
};

// For such a field: record.field("ips", ips).as(to_keyed, from_keyed);
std::vector<KeyedIpAddr> to_keyed(const std::vector<ip::Address>& addresses);
std::vector<ip::Address> from_keyed(std::vector<KeyedIpAddr> addresses);

}  // namespace settings
