#pragma once

#include <array>
#include <cstdint>
#include <string_view>
#include <utility>

namespace dns_proxy {

inline constexpr std::string_view statistics_component = "dns_proxy";

// Despite their names, the first three count the queries of every mode and origin.
enum class DnsProxyStats : std::uint8_t {
  doh_avg_ms,
  doh_err_timeout,
  doh_err_other,
  proxy_degraded_duration_s,
};

constexpr std::string_view to_text(DnsProxyStats statistic) {
  return std::array{"doh_avg_ms", "doh_err_timeout", "doh_err_other",
                    "proxy_degraded_duration_s"}[std::to_underlying(statistic)];
}

}  // namespace dns_proxy
