/*
 * Fixes the JSON form of the start document and of the connection status: the key names, their
 * order and which of them may be missing. One description serves both reading and writing, so a
 * change here affects both ends of the exchange.
 */
#include "start_document/start_document.h"

#include "record/describe.h"

namespace start_document {

using registration::address_from;
using registration::address_text;

DESCRIBE_RECORD(PacketTunnelPmtud) {
  record.field("enable_pmtud", enable_pmtud);
  // A document without this key gets 5 seconds, whereas one without enable_pmtud is refused.
  record.field("pmtud_search_interval_secs", pmtud_search_interval_secs).or_default();
}

DESCRIBE_RECORD(PacketTunnelRegistrationData) {
  record.field("registration", registration);
  record.field("protocol", protocol);
  record.field("protocol_race_preference", protocol_race_preference);
  record.field("address_family_preference", address_family_preference);
  record.field("endpoints", endpoints);
  record.field("always_included_ips", always_included_ips);
  record.field("split_routes", split_routes);
  record.field("dns_servers", dns_servers);
  record.field("dns_search_domains", dns_search_domains);
  // The converters tie each key to one address family, so "::1" is refused for local_ipv4.
  record.field("local_ipv4", local_ipv4).as(address_text, address_from<false>);
  record.field("local_ipv6", local_ipv6).as(address_text, address_from<true>);
  record.field("mtu", mtu);
  record.field("doh_resolvers", doh_resolvers);
  record.field("enable_doh_mss_clamp", enable_doh_mss_clamp);
  record.field("multicast", multicast).or_default();
  record.field("post_quantum", post_quantum);
  // An unset network is written by leaving out the key, not as null.
  record.field("virtual_network", virtual_network).omit_unset();
  // The two fields stand directly among the document's own keys, with no "pmtud" object around
  // them.
  record.field("pmtud", pmtud).flattened();
  record.field("qlog_log_until", qlog_log_until);
  record.field("always_on_qlog_max_mb", always_on_qlog_max_mb);
  record.field("connection_id", connection_id);
  record.field("dynamic_timeouts", dynamic_timeouts);
}

DESCRIBE_RECORD(Ended) { record.field("error", error); }

DESCRIBE_UNION(PacketTunnelConnectionStatus) {
  choice.variant<Connecting>("Connecting", &Connecting::stage);
  choice.variant<Ended>("Ended");
}

}  // namespace start_document
