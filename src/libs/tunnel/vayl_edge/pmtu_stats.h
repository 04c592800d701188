#pragma once

#include <cstdint>

namespace vayl_edge {

// Counts how often the tunnel's MTU changes while one inner connection lasts, and records the sum
// when it goes.
class PmtuInnerConnectionStats {
 public:
  PmtuInnerConnectionStats();
  PmtuInnerConnectionStats(const PmtuInnerConnectionStats&) = delete;
  ~PmtuInnerConnectionStats();

  void record_mtu_change(std::uint16_t from, std::uint16_t to);

 private:
  std::uint64_t changes_ = 0;
};

}  // namespace vayl_edge
