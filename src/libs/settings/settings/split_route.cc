#include "settings/split_route.h"

#include "events/log.h"
#include "json/value.h"
#include "record/describe.h"

namespace settings {
namespace {

ip::Network network_of(ip::Address address) { return ip::Network(address); }

struct Excluded {
  std::optional<std::vector<SplitRoute>> routes;
};
struct Included {
  std::optional<std::vector<SplitRoute>> routes;
};

namespace written {

struct ExcludeOrInclude : std::variant<Excluded, Included> {
  using variant::variant;
  UNION(ExcludeOrInclude);
};

DESCRIBE_UNION(ExcludeOrInclude) {
  choice.variant<Excluded>("exclude", &Excluded::routes);
  choice.variant<Included>("include", &Included::routes);
}

}  // namespace written

written::ExcludeOrInclude to_written(const ExcludeOrInclude& form) {
  if (form.mode == SplitConfig::Exclude) return Excluded{.routes = form.routes};
  return Included{.routes = form.routes};
}

ExcludeOrInclude from_written(written::ExcludeOrInclude written) {
  if (auto* excluded = std::get_if<Excluded>(&written)) {
    return {.mode = SplitConfig::Exclude, .routes = std::move(excluded->routes)};
  }
  return {.mode = SplitConfig::Include, .routes = std::move(std::get<Included>(written).routes)};
}

}  // namespace

DESCRIBE_RECORD(SplitAddress) {
  record.objects_only();
  record.field("address", address).or_from(network_of);
  record.field("description", description);
}

DESCRIBE_RECORD(SplitHost) {
  record.objects_only();
  record.field("host", host);
  record.field("description", description);
}

DESCRIBE_UNION(SplitRoute) {
  choice.untagged<SplitAddress>().named("Address");
  choice.untagged<SplitHost>().named("Host");
}

const record::Type& ExcludeOrInclude::record_type() {
  return record::written_as<ExcludeOrInclude, to_written, from_written>();
}

std::expected<ip::Network, ip::SyntaxError> parse_split_route_address(std::string_view text) {
  if (auto network = ip::Network::from_text(text)) return *network;
  auto address = ip::Address::from_text(text);
  if (!address) return std::unexpected(address.error());
  return ip::Network(*address);
}

std::pair<std::vector<SplitAddress>, std::vector<SplitHost>> split_configs_from_iter(
    std::vector<SplitRoute> routes) {
  std::pair<std::vector<SplitAddress>, std::vector<SplitHost>> lists;
  for (SplitRoute& route : routes) {
    if (auto* address = std::get_if<SplitAddress>(&route)) {
      lists.first.push_back(std::move(*address));
    } else {
      lists.second.push_back(std::move(std::get<SplitHost>(route)));
    }
  }
  return lists;
}

std::pair<std::vector<SplitAddress>, std::vector<SplitHost>> extract_split_config(
    const std::vector<json::Value>& entries) {
  std::vector<SplitRoute> routes;
  for (const json::Value& entry : entries) {
    if (auto route = record::from_value<SplitRoute>(entry)) {
      routes.push_back(*std::move(route));
    } else {
      LOG_WARN("Invalid split tunnel route: {} - {}", entry.to_json(), route.error());
    }
  }
  return split_configs_from_iter(std::move(routes));
}

ExcludeOrInclude to_policy_form(const std::optional<SplitConfig>& config) {
  if (!config) return {};
  ExcludeOrInclude form{.mode = config->mode, .routes = std::vector<SplitRoute>()};
  form.routes->assign(config->ips.begin(), config->ips.end());
  form.routes->insert(form.routes->end(), config->hosts.begin(), config->hosts.end());
  return form;
}

std::optional<SplitConfig> from_policy_form(ExcludeOrInclude form) {
  if (!form.routes) return std::nullopt;
  auto [ips, hosts] = split_configs_from_iter(std::move(*form.routes));
  return SplitConfig{.mode = form.mode, .ips = std::move(ips), .hosts = std::move(hosts)};
}

}  // namespace settings
