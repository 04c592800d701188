// How good a measurement is. All cards of the diagnostics page rate by these limits.

#pragma once

#include <cstdint>
#include <optional>
#include <vector>

namespace connection_quality {

// Ordered: of two, the later one is the worse. `info` is no rating, for want of a measurement.
enum class Health : std::uint8_t { ok, info, degraded, down };

Health latency_health(std::optional<double> milliseconds);
Health loss_health(std::optional<double> percent);  // loss alone never counts as down
Health cpu_health(std::optional<double> percent);
Health memory_health(std::optional<double> percent);

enum class WifiStrength : std::uint8_t { excellent, good, fair, poor };
WifiStrength wifi_strength(int dbm);
Health health_of(WifiStrength strength);

// How the connection was rated since the page was opened.
struct TickCounts {
  int ok = 0;
  int down = 0;
  int rated = 0;  // also those between the two
  bool operator==(const TickCounts&) const = default;
};
// Forgives one tick in twenty. Nothing when none was rated.
std::optional<Health> overall_health(const TickCounts& ticks);

// The health of each moment since the page was opened, in at most 600 entries. An entry stands for
// more and more ticks as time passes, and has the worst of them.
class HealthHistory {
 public:
  void add(Health tick);
  const std::vector<Health>& entries() const { return entries_; }

 private:
  void halve();

  std::vector<Health> entries_;
  std::optional<Health> worst_;  // of the entry that is still open
  int ticks_ = 0;                // in it
  int ticks_per_entry_ = 1;
};

}  // namespace connection_quality
