#include "settings/split_tunnel.h"

#include "record/describe.h"

namespace settings {
namespace {

// Told apart by their keys. An entry is a pair: [network or host, description].
struct Exclude {
  std::vector<std::pair<ip::Network, std::optional<std::string>>> ips;
  std::vector<std::pair<std::string, std::optional<std::string>>> hosts;
  RECORD(Exclude);
};

struct Include {
  decltype(Exclude::ips) ips;
  decltype(Exclude::hosts) hosts;
  RECORD(Include);
};

DESCRIBE_RECORD(Exclude) {
  record.objects_only();
  record.field("ips", ips).key("excluded_ips");
  record.field("hosts", hosts).key("excluded_hosts");
}

DESCRIBE_RECORD(Include) {
  record.objects_only();
  record.field("ips", ips).key("included_ips");
  record.field("hosts", hosts).key("included_hosts");
}

namespace written {

struct SplitConfig : std::variant<Exclude, Include> {
  using variant::variant;
  UNION(SplitConfig);
};

DESCRIBE_UNION(SplitConfig) {
  choice.untagged<Exclude>();
  choice.untagged<Include>();
}

}  // namespace written

template <class Lists>
Lists to_lists(const SplitConfig& config) {
  Lists lists;
  for (const auto& [address, description] : config.ips)
    lists.ips.emplace_back(address, description);
  for (const auto& [host, description] : config.hosts) lists.hosts.emplace_back(host, description);
  return lists;
}

written::SplitConfig to_written(const SplitConfig& config) {
  if (config.mode == SplitConfig::Exclude) return to_lists<Exclude>(config);
  return to_lists<Include>(config);
}

SplitConfig from_written(written::SplitConfig written) {
  SplitConfig config;
  config.mode = written.index() == 0 ? SplitConfig::Exclude : SplitConfig::Include;
  std::visit(
      [&](auto& lists) {
        for (auto& [address, text] : lists.ips) config.ips.push_back({address, std::move(text)});
        for (auto& [host, text] : lists.hosts) {
          config.hosts.push_back({std::move(host), std::move(text)});
        }
      },
      written);
  return config;
}

}  // namespace

const record::Type& SplitConfig::record_type() {
  return record::written_as<SplitConfig, to_written, from_written>();
}

std::string SplitConfig::to_debug() const { return record::to_debug(to_written(*this)); }

}  // namespace settings
