#include "settings/keyed_address.h"

#include "record/describe.h"

namespace settings {

DESCRIBE_RECORD(KeyedIpAddr) { record.field("ip", ip); }

std::vector<KeyedIpAddr> to_keyed(const std::vector<ip::Address>& addresses) {
  std::vector<KeyedIpAddr> keyed;
  for (const ip::Address& address : addresses) keyed.push_back({address});
  return keyed;
}

std::vector<ip::Address> from_keyed(std::vector<KeyedIpAddr> addresses) {
  std::vector<ip::Address> plain;
  for (const KeyedIpAddr& keyed : addresses) plain.push_back(keyed.ip);
  return plain;
}

}  // namespace settings
