#pragma once

#include <expected>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ip/network.h"
#include "record/record.h"

namespace settings {

struct SplitAddress {
  ip::Network address;
  std::optional<std::string> description;
  RECORD(SplitAddress);
};

struct SplitHost {
  std::string host;
  std::optional<std::string> description;
  RECORD(SplitHost);
};

// What goes through the tunnel: all but the listed networks and hosts, or only those.
struct SplitConfig {
  enum Mode : std::uint8_t { Exclude, Include };

  Mode mode = Exclude;
  std::vector<SplitAddress> ips;
  std::vector<SplitHost> hosts;

  bool operator==(const SplitConfig&) const = default;
  std::string to_debug() const;
  static const record::Type& record_type();
};

}  // namespace settings
