/*
 * Builds the list of stations between the device and its apps, rates each one, and turns them into
 * words. connection_path picks one trace, splits its hops into private ones and the first ones
 * beyond, and hands these to a function per station. A function answers nullopt when nothing is
 * known, and that station is dropped. The order of the calls is the order of the path.
 * describe_node works on a finished node alone, so all that the words need has to be stored in it.
 */
#include "connection_quality/connection_path.h"

#include <algorithm>
#include <ranges>

#include "repositories/app_settings.h"

namespace connection_quality {

namespace {

constexpr std::size_t load_samples = 3;
constexpr std::size_t tunnel_samples = 10;
constexpr std::size_t most_provider_hops = 2;
constexpr double slow_gateway_ms = 20;
constexpr double slow_provider_ms = 60;

using Node = std::optional<PathNode>;

std::optional<double> mean(const std::vector<double>& values) {
  // An empty list would divide zero by zero; nullopt lets callers tell "not measured" from 0.
  if (values.empty()) return std::nullopt;
  double sum = 0;
  for (double value : values) sum += value;
  return sum / static_cast<double>(values.size());
}

// The CPU is averaged over up to three of the newest samples, while memory comes from the newest
// alone. CPU samples of 20 and 30 give 25.
Node device_node(const std::vector<SystemLoadSample>& load) {
  if (load.empty()) return std::nullopt;
  std::vector<double> cpu;
  for (const auto& sample : load | std::views::reverse | std::views::take(load_samples))
    cpu.push_back(sample.cpu_percent);
  const auto& newest = load.back();
  const double average = *mean(cpu);
  // The worse of the two ratings wins, which holds only while the values of Health are ordered
  // from good to bad.
  return PathNode{std::max(cpu_health(average), memory_health(newest.memory_percent)),
                  DevicePathNode{average, newest.memory_percent, newest.memory_total_gb}};
}

Node local_network_node(const std::optional<DiagnosticsNetwork>& network,
                        const std::vector<DexHop>& local_hops, const DexTest* trace) {
  // Without a private hop the station is shown only if the network is known to have no primary
  // interface. Otherwise the lack of a trace says nothing about the network.
  if (local_hops.empty()) {
    if (network && !network->primary()) return PathNode{Health::down, LocalNetworkPathNode()};
    return std::nullopt;
  }
  const DexHop& gateway = local_hops.front();
  const auto average = gateway.average_rtt_ms();
  const bool is_poor = gateway.loss_percent() >= 1 || average > slow_gateway_ms;
  // Local hops are taken from the trace, so trace cannot be null once there is one.
  LocalNetworkPathNode node{{}, gateway, *trace};
  if (network && network->ipv4) node.interface = network->ipv4->kind;
  return PathNode{!average  ? Health::down
                  : is_poor ? Health::degraded
                            : Health::ok,
                  std::move(node)};
}

// example.net, of ae-1.core.example.net.
std::string registrable_part(std::string_view name) {
  std::vector<std::string> labels;
  // Empty labels are dropped, so the dot that ends a full name does not count:
  // "ae-1.core.example.net." gives "example.net". A name of a single label gives an empty string.
  for (const auto& label : name | std::views::split('.'))
    if (!label.empty()) labels.emplace_back(label.begin(), label.end());
  if (labels.size() < 2) return "";
  return labels[labels.size() - 2] + "." + labels.back();
}

// Needs at least one hop, as the address of the first is the fallback.
std::string provider_label(const std::vector<DexHop>& hops) {
  for (const DexHop& hop : hops) {
    // A name that only repeats the address tells no domain, so the next hop is tried.
    if (!hop.name || (hop.ip && *hop.name == hop.ip->to_text())) continue;
    const std::string domain = registrable_part(*hop.name);
    if (!domain.empty()) return domain;
    // The first real name decides. If it has no domain, later hops are not asked and the address
    // is used.
    break;
  }
  return hops.front().ip ? hops.front().ip->to_text() : "";
}

Node provider_node(const std::vector<DexHop>& hops, const std::vector<DexHop>& local_hops,
                   const DexTest& trace) {
  if (hops.empty()) return std::nullopt;
  std::optional<double> worst;
  // An empty optional compares less than any value, so hops without a time never win. worst stays
  // empty only when no hop has one.
  for (const DexHop& hop : hops) worst = std::max(worst, hop.average_rtt_ms());
  // What the last local hop takes is not the provider's doing and is subtracted: 70 ms after a
  // local hop of 3 ms adds 67 ms, which is over the limit of 60. With 9 ms before and 4 ms after,
  // the difference of -5 becomes 0.
  const double before = local_hops.empty() ? 0 : local_hops.back().average_rtt_ms().value_or(0);
  ProviderPathNode node{provider_label(hops), {}, trace};
  if (!worst) return PathNode{Health::down, std::move(node)};
  // A router may take longer to answer than what stands behind it.
  node.added_latency_ms = std::max(*worst - before, 0.0);
  const bool is_slow = node.added_latency_ms > slow_provider_ms;
  return PathNode{is_slow ? Health::degraded : Health::ok, std::move(node)};
}

Node edge_node(const DiagnosticsState& connection) {
  // No samples means nothing is known yet, whereas samples without stats mean that there is no
  // tunnel.
  if (connection.samples.empty()) return std::nullopt;
  if (!connection.stats) return PathNode{Health::info, QuorvanePathNode()};
  std::vector<DiagnosticsSample> window;  // the newest first
  for (const auto& sample : connection.samples | std::views::reverse) {
    // Samples taken during a speed test are passed over and do not use up a place, as the load of
    // the test would distort them. Latencies of 10, 900 during a test, and 20 average 15.
    if (window.size() < tunnel_samples && !sample.speed_test_running) window.push_back(sample);
  }
  std::vector<double> latencies;
  for (const auto& sample : window)
    if (sample.latency_ms) latencies.push_back(*sample.latency_ms);

  QuorvanePathNode node{.connected = true, .colo = {}, .latency_ms = mean(latencies)};
  if (connection.stats->edge_info) node.colo = connection.stats->edge_info->colo;
  std::optional<double> oldest_loss;
  if (!window.empty()) {
    // The window runs from new to old, so front is the newest loss and back the oldest.
    node.loss_percent = window.front().loss_percent;
    oldest_loss = window.back().loss_percent;
  }
  // Loss counts against the tunnel only when it has grown within the window and is now at least
  // 1%. A steady loss does not, nor does a single sample, which is compared with itself.
  const bool loses_more = node.loss_percent && oldest_loss && *node.loss_percent > *oldest_loss &&
                          *node.loss_percent >= 1;
  const bool is_slow = latency_health(node.latency_ms) >= Health::degraded;
  return PathNode{loses_more || is_slow ? Health::degraded : Health::ok, std::move(node)};
}

Node apps_node(const std::vector<DexTest>& tests) {
  int failing = 0;
  AppsPathNode node;
  std::vector<double> latencies;
  for (const DexTest& test : tests) {
    // Tests of other kinds and those without a result count neither as passing nor as failing.
    if (test.kind != DexTestKind::http || !test.has_result()) continue;
    ++node.total;
    failing += test.is_failing();
    if (const auto latency = test.latency_ms()) latencies.push_back(*latency);
  }
  if (node.total == 0) return std::nullopt;
  node.passing = node.total - failing;
  std::ranges::sort(latencies);
  // For an even number this is the upper of the two middle values: of 100 and 200 it takes index
  // 1, thus 200.
  if (!latencies.empty()) node.median_latency_ms = latencies[latencies.size() / 2];
  // Used only when something fails: down if every counted test does, degraded if just a part.
  const Health some = failing == node.total ? Health::down : Health::degraded;
  return PathNode{failing == 0 ? Health::ok : some, node};
}

// The latest trace that shows the way out of this network.
const DexTest* latest_trace(const std::vector<DexTest>& tests) {
  const DexTest* latest = nullptr;
  for (const DexTest& test : tests) {
    if (!test.trace() || test.trace()->path_hops().empty()) continue;
    // The comparison is strict, so of two traces with the same time the first stays. The pointer
    // leads into tests and is valid only as long as that vector is unchanged.
    if (!latest || latest->last_run < test.last_run) latest = &test;
  }
  return latest;
}

bool is_local(const DexHop& hop) { return hop.ip && is_private_address(*hop.ip); }

}  // namespace

std::vector<PathNode> connection_path(const PathFacts& facts) {
  const DexTest* trace = latest_trace(facts.tests);
  const auto hops = trace ? trace->trace()->path_hops() : std::vector<DexHop>();
  std::vector<DexHop> local_hops, provider_hops;
  std::ranges::copy_if(hops, std::back_inserter(local_hops), is_local);
  // Skips hops without an address as well as private ones. If nothing is found the range is empty,
  // and the provider's station is left out.
  const auto leaves = std::ranges::find_if(
      hops, [](const DexHop& hop) { return hop.ip && !is_private_address(*hop.ip); });
  std::ranges::copy(
      std::ranges::subrange(leaves, hops.end()) | std::views::take(most_provider_hops),
      std::back_inserter(provider_hops));

  std::vector<PathNode> path;
  const auto add = [&](Node node) {
    if (node) path.push_back(*std::move(node));
  };
  add(device_node(facts.load));
  add(local_network_node(facts.connection.network, local_hops, trace));
  if (trace) add(provider_node(provider_hops, local_hops, *trace));
  // While the mode is unknown the tunnel's station is still considered; it is left out once the
  // mode is known to use no tunnel.
  if (!facts.mode || repositories::uses_tunnel(*facts.mode)) add(edge_node(facts.connection));
  add(apps_node(facts.tests));
  return path;
}

// ---- Words ----

Text interface_text(const machine::IfaceKind& kind, const Texts& t) {
  // Has one overload for each kind of interface; std::visit does not compile if a kind is left
  // without one.
  struct Words {
    const Texts& t;
    Text operator()(const machine::OtherInterface&) const {
      return t.diagnosticsPage_interfaceKind_other();
    }
    Text operator()(const machine::Ethernet&) const {
      return t.diagnosticsPage_interfaceKind_ethernet();
    }
    Text operator()(const machine::Cellular&) const {
      return t.diagnosticsPage_interfaceKind_cellular();
    }
    Text operator()(const machine::WiFi& wifi) const {
      const Text name = t.diagnosticsPage_interfaceKind_wifi();
      return wifi.ssid.empty() ? name : t.diagnosticsPage_interfaceKind_withName(name, wifi.ssid);
    }
    Text operator()(const machine::TunnelInterface&) const {
      return t.diagnosticsPage_interfaceKind_tunnel();
    }
    Text operator()(const machine::Loopback&) const {
      return t.diagnosticsPage_interfaceKind_loopback();
    }
  };
  return std::visit(Words{t}, kind);
}

namespace {

struct NodeWords {
  timing::WallTime now;
  const Texts& t;

  Text trace_text(const DexTest& trace) const {
    return t.dexTrace(trace.name_or_unknown(t), time_ago(trace.last_run, now, t));
  }

  PathNodeTexts operator()(const DevicePathNode& node) const {
    return {t.diagnosticsPage_path_thisDevice(), t.cpuPercent(rounded(node.cpu_percent, 0)),
            t.memoryUsage(rounded(node.memory_percent, 0), rounded(node.memory_total_gb, 0))};
  }
  PathNodeTexts operator()(const LocalNetworkPathNode& node) const {
    // local_network_node leaves the hop out only for a device without a network, so its absence is
    // read as offline.
    if (!node.gateway_hop) return {t.localNetwork(), t.offline(), {}};
    // The address is there because only hops with a private address become local hops.
    const Text router = t.routerLabel(node.gateway_hop->ip->to_text());
    return {node.interface ? interface_text(*node.interface, t) : t.localNetwork(),
            milliseconds(node.gateway_hop->average_rtt_ms(), t),
            node.trace ? both(router, trace_text(*node.trace), t) : router};
  }
  PathNodeTexts operator()(const ProviderPathNode& node) const {
    const Text added = node.added_latency_ms
                           ? t.diagnosticsPage_path_addedLatency(rounded(*node.added_latency_ms, 0))
                           : Text(no_value);
    return {t.internetProvider(), added, both(node.label, trace_text(node.trace), t)};
  }
  PathNodeTexts operator()(const QuorvanePathNode& node) const {
    if (!node.connected) return {t.companyName(), t.offline(), {}};
    return {node.colo.empty() ? t.quorvaneDataCenter2() : t.dataCenterLabel(node.colo),
            milliseconds(node.latency_ms, t),
            node.loss_percent ? t.tunnelRoundTripLoss(rounded(*node.loss_percent, 1))
                              : t.tunnelRoundTrip()};
  }
  PathNodeTexts operator()(const AppsPathNode& node) const {
    return {t.apps(), t.diagnosticsPage_path_countOfTotal(node.passing, node.total),
            t.dexHttpTestsMedian(milliseconds(node.median_latency_ms, t))};
  }
};

}  // namespace

PathNodeTexts describe_node(const PathNode& node, timing::WallTime now, const Texts& texts) {
  return std::visit(NodeWords{now, texts}, node.station);
}

}  // namespace connection_quality
