#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "network_info/network_info.h"

namespace network_info {

// One way in which two snapshots differ.
enum class NetworkChangeDisposition : std::uint8_t {
  PrimaryInterfacesChanged,  // always with one or both of the next two
  Ipv4PrimaryInterfaceChanged,
  Ipv6PrimaryInterfaceChanged,
  SsidChanged,
  NonPrimaryInterfacesChanged,
  AddedVaylDnsServers,
  RemovedVaylDnsServers,
  DnsServersChanged,  // others than the daemon's own
  CaptiveNetworkDetected,
  CaptiveNetworkNoLongerDetected,
};
ENUMERATION(NetworkChangeDisposition);

// The kinds of changes, with the snapshots from before and after them. Snapshots that differ
// only in which of the daemon's own resolver addresses they have give no disposition.
struct NetworkChanges {
  std::vector<NetworkChangeDisposition> dispositions;
  NetworkInfo from;
  NetworkInfo to;

  bool contains(NetworkChangeDisposition disposition) const;
  bool empty() const { return dispositions.empty(); }

  std::string changeset_names() const;  // SsidChanged, DnsServersChanged
  std::string to_debug() const;         // [SsidChanged { from: None, to: Some("Office") }]
};

NetworkChanges classify_changes(NetworkInfo previous, NetworkInfo current);

// Nothing when the two are equal.
std::optional<NetworkChanges> replace_if_changed(NetworkInfo& held, NetworkInfo fresh);

}  // namespace network_info
