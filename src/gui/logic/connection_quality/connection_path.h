// Where time is spent between this device and its apps: up to five stations, put together from what
// the other cards know.

#pragma once

#include <variant>
#include <vector>

#include "connection_quality/dex_tests.h"
#include "connection_quality/diagnostics_keeper.h"
#include "connection_quality/system_load_keeper.h"
#include "vayl_ipc/payloads.h"

namespace connection_quality {

struct DevicePathNode {
  double cpu_percent = 0;  // on average
  double memory_percent = 0;
  double memory_total_gb = 0;
};
struct LocalNetworkPathNode {
  std::optional<machine::IfaceKind> interface;
  std::optional<DexHop> gateway_hop;  // nothing when there is no network
  std::optional<DexTest> trace;       // that the hop comes from
};
struct ProviderPathNode {
  std::string label;  // its domain, or an address
  std::optional<double> added_latency_ms;
  DexTest trace;
};
struct QuorvanePathNode {
  bool connected = false;
  std::string colo;  // the data centre; empty when it is not known
  std::optional<double> latency_ms;
  std::optional<double> loss_percent;
};
struct AppsPathNode {
  int passing = 0;
  int total = 0;
  std::optional<double> median_latency_ms;
};

struct PathNode {
  Health health;
  std::variant<DevicePathNode, LocalNetworkPathNode, ProviderPathNode, QuorvanePathNode,
               AppsPathNode>
      station;
};

struct PathFacts {
  const DiagnosticsState& connection;
  const std::vector<SystemLoadSample>& load;
  const std::vector<DexTest>& tests;
  std::optional<vayl_ipc::OperationMode> mode;  // none while it is not known
};
// In their order on the way; stations of which nothing is known are left out.
std::vector<PathNode> connection_path(const PathFacts& facts);

struct PathNodeTexts {
  Text title, value, detail;
};
PathNodeTexts describe_node(const PathNode& node, timing::WallTime now, const Texts& texts);

// Ethernet, Wi-Fi (Office)
Text interface_text(const machine::IfaceKind& kind, const Texts& texts);

}  // namespace connection_quality
