#pragma once

#include <cstdint>
#include <string_view>

#include "text/enum_table.h"

namespace dns_proxy {

inline constexpr std::string_view statistics_component = "dns_proxy";

enum class DnsProxyStats : std::uint8_t {
  query_ms,
  query_timeouts,
  other_query_errors,
  proxy_degraded_duration_s,
};

// The name under which a statistic is uploaded. Three names speak of DNS over HTTPS only, but count
// the queries of every mode and origin.
constexpr std::string_view to_text(DnsProxyStats statistic) {
  constexpr text::EnumTable<DnsProxyStats> names{
      {"doh_avg_ms", "doh_err_timeout", "doh_err_other", "proxy_degraded_duration_s"}};
  return names[statistic];
}

}  // namespace dns_proxy
