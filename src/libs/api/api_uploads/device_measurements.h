// The measurements of the Mac in the report of the device's state. Unknown values are left out.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "ip/address.h"
#include "machine/power.h"
#include "machine/system_load.h"
#include "record/record.h"
#include "vayl_stats/masque_tunnel_stats.h"

namespace api_uploads {

struct IpInfo {
  ip::Address address;
  std::optional<std::uint8_t> netmask;  // the length of the prefix
  RECORD(IpInfo);
};

struct Ethernet {};
struct WiFi {
  std::string network_ssid;
  std::optional<std::int32_t> wifi_strength_dbm;
  RECORD(WiFi);
};
struct Cellular {};
struct InterfaceType : std::variant<Ethernet, WiFi, Cellular> {
  using variant::variant;
  UNION(InterfaceType);
};

struct InterfaceInfo {
  std::string name;
  std::optional<InterfaceType> type;
  std::uint64_t network_sent_bps = 0;  // bits in a second
  std::uint64_t network_rcvd_bps = 0;
  std::optional<IpInfo> device_ipv4;
  std::optional<IpInfo> device_ipv6;
  std::optional<IpInfo> gateway_ipv4;
  std::optional<IpInfo> gateway_ipv6;
  std::optional<IpInfo> isp_ipv4;
  std::optional<IpInfo> isp_ipv6;
  RECORD(InterfaceInfo);
};

// Whether each firewall is on.
struct FirewallInfo {
  std::optional<bool> system;  // the packet filter
  std::optional<bool> application;
  RECORD(FirewallInfo);
};

enum class LockState : std::uint8_t { Locked, Unlocked };
ENUMERATION(LockState);

struct ExperimentalExtra {
  std::optional<LockState> lock_state;
  std::optional<machine::WakeState> wake_state;
  std::optional<std::uint64_t> idle_seconds;
  RECORD(ExperimentalExtra);
};

struct SystemInfo {
  float cpu_pct = 0;
  std::vector<machine::CpuPctByApp> cpu_pct_by_app;
  float ram_used_pct = 0;
  std::vector<machine::RamUsagePctByApp> ram_used_pct_by_app;
  std::uint64_t ram_available_kb = 0;
  float disk_usage_pct = 0;
  std::uint64_t disk_read_bps = 0;  // bytes in a second
  std::uint64_t disk_write_bps = 0;
  std::optional<ExperimentalExtra> experimental_extra;
  std::optional<std::string> profile_id;
  RECORD(SystemInfo);
};

// The differences between two samples of the counters.
struct TunnelStatsInnerDiff {
  std::uint64_t packets_sent = 0;
  std::uint64_t packets_recvd = 0;
  std::uint64_t packets_lost = 0;
  std::uint64_t packets_retrans = 0;
  std::uint64_t bytes_sent = 0;
  std::uint64_t bytes_recvd = 0;
  std::uint64_t bytes_lost = 0;
  std::uint64_t bytes_retrans = 0;
  RECORD(TunnelStatsInnerDiff);
};

// The tunnel's last sample, and what has changed since the one before.
struct TunnelStatsSnapshot {
  std::uint64_t window_duration_msec = 0;
  vayl_stats::TunnelStatsInner upstream;
  TunnelStatsInnerDiff upstream_diff;
  vayl_stats::TunnelStatsInner downstream;
  TunnelStatsInnerDiff downstream_diff;
  RECORD(TunnelStatsSnapshot);
};

}  // namespace api_uploads
