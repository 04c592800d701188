/*
 * Maps measurements to ratings by fixed limits, with info for a missing value, and condenses
 * ratings over time. HealthHistory closes an entry once it holds enough ticks; when the list grows
 * too long, neighbours are merged and each later entry takes twice as many ticks, so the list
 * stays bounded.
 */
#include "connection_quality/health.h"

#include <algorithm>

namespace connection_quality {

namespace {

constexpr std::size_t most_entries = 600;
constexpr double forgiven_share = 0.05;

Health rate(std::optional<double> value, double degraded, double down) {
  if (!value) return Health::info;
  if (*value >= down) return Health::down;
  return *value >= degraded ? Health::degraded : Health::ok;
}

}  // namespace

Health latency_health(std::optional<double> milliseconds) {
  if (!milliseconds) return Health::info;
  // Exactly 150 is still ok, while exactly 250 is down; rate() would call 150 degraded.
  if (*milliseconds >= 250) return Health::down;
  return *milliseconds > 150 ? Health::degraded : Health::ok;
}

Health loss_health(std::optional<double> percent) {
  if (!percent) return Health::info;
  return *percent >= 1 ? Health::degraded : Health::ok;
}

// Both limits are inclusive: 70% is degraded and 90% is down.
Health cpu_health(std::optional<double> percent) { return rate(percent, 70, 90); }
Health memory_health(std::optional<double> percent) { return rate(percent, 80, 95); }

WifiStrength wifi_strength(int dbm) {
  if (dbm >= -50) return WifiStrength::excellent;
  if (dbm >= -60) return WifiStrength::good;
  return dbm >= -70 ? WifiStrength::fair : WifiStrength::poor;
}

Health health_of(WifiStrength strength) {
  switch (strength) {
    case WifiStrength::excellent:
    case WifiStrength::good:
      return Health::ok;
    case WifiStrength::fair:
      return Health::degraded;
    case WifiStrength::poor:
      break;
  }
  return Health::down;
}

std::optional<Health> overall_health(const TickCounts& ticks) {
  if (ticks.rated == 0) return std::nullopt;
  // Of 40 rated ticks 2 are forgiven. A third that is down gives down; three that are merely not
  // ok give degraded.
  const double limit = ticks.rated * forgiven_share;
  if (ticks.down > limit) return Health::down;
  return ticks.rated - ticks.ok > limit ? Health::degraded : Health::ok;
}

void HealthHistory::add(Health tick) {
  // Info ranks above ok, so one info tick hides the ok ticks of its entry.
  worst_ = std::max(worst_.value_or(tick), tick);
  if (++ticks_ < ticks_per_entry_) return;
  entries_.push_back(*worst_);
  worst_.reset();
  ticks_ = 0;
  if (entries_.size() > most_entries) halve();
}

void HealthHistory::halve() {
  std::vector<Health> halved;
  // 601 entries become 301: the last has no partner and is compared with itself.
  for (std::size_t i = 0; i < entries_.size(); i += 2)
    halved.push_back(std::max(entries_[i], entries_[std::min(i + 1, entries_.size() - 1)]));
  entries_ = std::move(halved);
  ticks_per_entry_ *= 2;
}

}  // namespace connection_quality
