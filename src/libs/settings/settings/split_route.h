#pragma once

#include <variant>

#include "settings/split_tunnel.h"

namespace json {
class Value;
}

// The split tunnel as policies write it: one list of routes under the key "exclude" or "include".
namespace settings {

struct SplitRoute : std::variant<SplitAddress, SplitHost> {
  using variant::variant;
  UNION(SplitRoute);
};

// A network, or an address that stands for itself alone.
std::expected<ip::Network, ip::SyntaxError> parse_split_route_address(std::string_view text);

// Sorts routes into networks and hosts; both keep their order.
std::pair<std::vector<SplitAddress>, std::vector<SplitHost>> split_configs_from_iter(
    std::vector<SplitRoute> routes);

// The same from the entries of a managed policy. Those that are no routes are logged and left out.
std::pair<std::vector<SplitAddress>, std::vector<SplitHost>> extract_split_config(
    const std::vector<json::Value>& entries);

struct ExcludeOrInclude {
  SplitConfig::Mode mode = SplitConfig::Exclude;
  std::optional<std::vector<SplitRoute>> routes;

  bool operator==(const ExcludeOrInclude&) const = default;
  static const record::Type& record_type();
};

// For a policy's field, which never fails to read:
//   record.field("split_config", split_config).as(to_policy_form, from_policy_form)
//       .flattened().lenient();
// No configuration is written as "exclude" without a list.
ExcludeOrInclude to_policy_form(const std::optional<SplitConfig>& config);
std::optional<SplitConfig> from_policy_form(ExcludeOrInclude form);

}  // namespace settings
