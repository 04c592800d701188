/*
 * Compares two snapshots of the network and names what differs between them. replace_if_changed
 * puts a fresh snapshot in place of the held one and passes both to classify_changes, which tests
 * its rules independently, so one change can yield several dispositions. The result keeps both
 * snapshots, from which to_debug shows the values before and after.
 */
#include "network_info/changes.h"

#include <algorithm>
#include <utility>

#include "record/describe.h"

namespace network_info {

using enum NetworkChangeDisposition;

DESCRIBE_ENUMERATION(NetworkChangeDisposition) {
  enumeration.value<PrimaryInterfacesChanged>("PrimaryInterfacesChanged");
  enumeration.value<Ipv4PrimaryInterfaceChanged>("Ipv4PrimaryInterfaceChanged");
  enumeration.value<Ipv6PrimaryInterfaceChanged>("Ipv6PrimaryInterfaceChanged");
  enumeration.value<SsidChanged>("SsidChanged");
  enumeration.value<NonPrimaryInterfacesChanged>("NonPrimaryInterfacesChanged");
  enumeration.value<AddedVaylDnsServers>("AddedVaylDnsServers");
  enumeration.value<RemovedVaylDnsServers>("RemovedVaylDnsServers");
  enumeration.value<DnsServersChanged>("DnsServersChanged");
  enumeration.value<CaptiveNetworkDetected>("CaptiveNetworkDetected");
  enumeration.value<CaptiveNetworkNoLongerDetected>("CaptiveNetworkNoLongerDetected");
}

namespace {

// Joins one or two lists in order, so an interface that is on both appears twice. With no
// interfaces the text is "[]" and not empty, so to_debug still shows it as a value.
std::string interfaces_text(const std::vector<Interface>& first,
                            const std::vector<Interface>& second = {}) {
  std::string text;
  for (const auto* list : {&first, &second}) {
    for (const Interface& each : *list) text += (text.empty() ? "" : ", ") + each.to_text();
  }
  return "[" + text + "]";
}

// The value that a disposition is about, from one snapshot; empty where its name says all.
std::string subject_text(NetworkChangeDisposition disposition, const NetworkInfo& info) {
  switch (disposition) {
    case PrimaryInterfacesChanged:
      return interfaces_text(info.v4_ifaces, info.v6_ifaces);
    case Ipv4PrimaryInterfaceChanged:
      return interfaces_text(info.v4_ifaces);
    case Ipv6PrimaryInterfaceChanged:
      return interfaces_text(info.v6_ifaces);
    case SsidChanged:
      return record::to_debug(info.ssid());
    case NonPrimaryInterfacesChanged:
      return record::to_debug(
          std::vector(info.non_primary_interfaces.begin(), info.non_primary_interfaces.end()));
    case DnsServersChanged:
      return record::to_debug(info.non_vayl_dns_servers());
    // The captive network and the added or removed servers are told by the name alone. A new
    // disposition also ends here until it gets a case of its own.
    default:
      return "";
  }
}

}  // namespace

bool NetworkChanges::contains(NetworkChangeDisposition disposition) const {
  // A linear search is enough, since classify_changes adds each disposition at most once and has
  // ten rules.
  return std::ranges::count(dispositions, disposition) != 0;
}

std::string NetworkChanges::changeset_names() const {
  std::string names;
  for (auto disposition : dispositions) {
    if (!names.empty()) names += ", ";
    names += record::text_of(disposition);
  }
  return names;
}

std::string NetworkChanges::to_debug() const {
  std::string text;
  for (auto disposition : dispositions) {
    if (!text.empty()) text += ", ";
    text += record::text_of(disposition);
    // Whether there is a value to show depends on the disposition, so the earlier snapshot answers
    // for both. The result reads like "SsidChanged { from: ..., to: ... }", while a disposition
    // without a value is just its name.
    if (std::string before = subject_text(disposition, from); !before.empty()) {
      text += " { from: " + before + ", to: " + subject_text(disposition, to) + " }";
    }
  }
  return "[" + text + "]";
}

NetworkChanges classify_changes(NetworkInfo previous, NetworkInfo current) {
  // The two families are compared separately, because each has a disposition of its own beside the
  // common one.
  bool v4_changed = previous.v4_ifaces != current.v4_ifaces;
  bool v6_changed = previous.v6_ifaces != current.v6_ifaces;
  // Only whether such servers are configured counts here, so exchanging one for another is neither
  // an addition nor a removal.
  bool had_own_dns = previous.vayl_dns_servers_configured();
  bool has_own_dns = current.vayl_dns_servers_configured();
  // The order of the rules is the order of the dispositions in the result and in its texts. If
  // only the IPv4 interfaces differ, the first two rules hold and the list is
  // PrimaryInterfacesChanged, Ipv4PrimaryInterfaceChanged. The rules for the captive network hold
  // only when it appears or disappears, not while it stays.
  const std::pair<NetworkChangeDisposition, bool> rules[] = {
      {PrimaryInterfacesChanged, v4_changed || v6_changed},
      {Ipv4PrimaryInterfaceChanged, v4_changed},
      {Ipv6PrimaryInterfaceChanged, v6_changed},
      {NonPrimaryInterfacesChanged,
       previous.non_primary_interfaces != current.non_primary_interfaces},
      {CaptiveNetworkDetected, !previous.captive_network && current.captive_network},
      {CaptiveNetworkNoLongerDetected, previous.captive_network && !current.captive_network},
      {AddedVaylDnsServers, !had_own_dns && has_own_dns},
      {RemovedVaylDnsServers, had_own_dns && !has_own_dns},
      {DnsServersChanged, previous.non_vayl_dns_servers() != current.non_vayl_dns_servers()},
      {SsidChanged, previous.ssid() != current.ssid()},
  };
  // The table already holds plain truth values, so the snapshots can be moved now. Moving them
  // earlier would leave the rules comparing emptied ones.
  NetworkChanges changes{.from = std::move(previous), .to = std::move(current)};
  for (auto [disposition, holds] : rules) {
    if (holds) changes.dispositions.push_back(disposition);
  }
  return changes;
}

// A result means that the snapshots differ, not that a rule holds: if they differ in something
// that no rule looks at, the list of dispositions is empty.
std::optional<NetworkChanges> replace_if_changed(NetworkInfo& held, NetworkInfo fresh) {
  // Equal snapshots leave the held one untouched.
  if (held == fresh) return std::nullopt;
  // The fresh snapshot is copied into held and then moved into the result, so both have it, while
  // the earlier one ends up in the result's from.
  NetworkInfo previous = std::exchange(held, fresh);
  return classify_changes(std::move(previous), std::move(fresh));
}

}  // namespace network_info
