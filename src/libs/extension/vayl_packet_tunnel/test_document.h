// For tests: a start document that the engine accepts. Its edge does not exist.

#pragma once

#include <string>

namespace vayl_packet_tunnel {

// With `to` in place of `from`.
inline std::string test_document(std::string_view from = "", std::string_view to = "") {
  std::string document =
      R"({"registration":{"id":"6f1e6c2a-0b7d-4c55-9d53-3a1f0c9e7b21","server_public_key":"",)"
      R"("client_public_key":"AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA=",)"
      R"("client_secret_key":"c2VjcmV0","key_tunnel_type":"wireguard"},"protocol":"Wireguard",)"
      R"("protocol_race_preference":"AsConfigured","address_family_preference":"PreferIpv4",)"
      R"("endpoints":[{"v4":"127.0.0.1:9","v6":"[::1]:9"}],"always_included_ips":["192.0.2.10"],)"
      R"("split_routes":{"include":[]},"dns_servers":[],"dns_search_domains":[],)"
      R"("local_ipv4":"172.16.0.2","local_ipv6":"2001:db8:2::2","mtu":1280,)"
      R"("enable_doh_mss_clamp":false,"post_quantum":"disabled","enable_pmtud":false,)"
      R"("qlog_log_until":null,"always_on_qlog_max_mb":0,)"
      R"("dynamic_timeouts":{"high_enabled":false,"overrides":{}}})";
  return document.replace(document.find(from), from.size(), to);
}

}  // namespace vayl_packet_tunnel
