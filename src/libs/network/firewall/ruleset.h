#pragma once

#include <vector>

#include "firewall/configuration.h"
#include "packet_filter/rule.h"

namespace firewall {

// The daemon's rules stand in this anchor of the packet filter.
inline constexpr const char* anchor_name = "com.quorvane.vayl_svc";

std::vector<packet_filter::Rule> build_rules(const FirewallConfiguration& config);

}  // namespace firewall
