#pragma once

#include <chrono>
#include <vector>

#include "dex_commands/interface.h"

namespace dex_commands {

// One capture of packets by the tool.
struct PcapOptions {
  std::vector<DexCommandInterfaceArg> interfaces = {InterfaceName{"_default"},
                                                    InterfaceName{"_tun"}};
  std::uint64_t packet_size = 160;  // bytes kept of each packet
  std::uint64_t size_limit_mb = 5;  // of all its files
  std::chrono::nanoseconds time_limit = std::chrono::minutes(5);
  // Users other than root get only the headers of packets, except for this long at the start.
  std::chrono::nanoseconds whole_packets_for{};
  RECORD(PcapOptions);
};

}  // namespace dex_commands
