/*
 * Writes measurements as localised text: a value is rounded first and then handed to the texts,
 * and a missing one becomes a dash or, for a moment, "never run". Local times come from strftime,
 * which stops at whole seconds, so the fraction is added separately.
 */
#include "connection_quality/formats.h"

#include <fmt/format.h>

#include <array>
#include <cmath>
#include <ctime>

namespace connection_quality {

using std::chrono::hours;
using std::chrono::minutes;

// 1.25 to one decimal: 12.5 rounds to 13, which gives 1.3.
double rounded(double value, int decimals) {
  const double factor = std::pow(10, decimals);
  return std::round(value * factor) / factor;
}

Text milliseconds(std::optional<double> value, const Texts& texts, int decimals) {
  return value ? texts.durationMs(rounded(*value, decimals)) : Text(no_value);
}

Text percent(std::optional<double> value, const Texts& texts, int decimals) {
  return value ? texts.diagnosticsPage_metric_percent(rounded(*value, decimals)) : Text(no_value);
}

Text megabits(std::optional<double> value, const Texts& texts) {
  if (!value) return no_value;
  // Chosen before rounding: 16.4 becomes 16, 9.96 becomes 10, and 0.05 keeps both decimals.
  const int decimals = *value >= 10 ? 0 : *value >= 0.1 ? 1 : 2;
  return texts.diagnosticsPage_metric_megabitsPerSecond(rounded(*value, decimals));
}

double in_megabits(double bytes_per_second) { return bytes_per_second * 8 / 1'000'000; }

Text time_ago(std::optional<timing::WallTime> moment, timing::WallTime now, const Texts& texts) {
  if (!moment) return texts.diagnosticsPage_dexTests_neverRun();
  const auto past = now - *moment;
  // A moment in the future gives a negative span, so it also reads as just now.
  if (past < minutes(1)) return texts.diagnosticsPage_dexTests_lastRunJustNow();
  if (past < hours(1)) return texts.diagnosticsPage_dexTests_lastRunMinutesAgo(past / minutes(1));
  // The division drops the remainder: 119 minutes are 1 hour.
  return texts.diagnosticsPage_dexTests_lastRunHoursAgo(past / hours(1));
}

Text both(const Text& first, const Text& second, const Texts& texts) {
  return texts.diagnosticsPage_detailPair_label(first, second);
}

std::string local_time(timing::WallTime moment, const char* pattern) {
  const std::time_t seconds =
      std::chrono::floor<std::chrono::seconds>(moment).time_since_epoch().count();
  std::tm parts{};
  ::localtime_r(&seconds, &parts);
  std::array<char, 64> text{};
  // strftime returns 0 when the text and its terminator exceed the 64 characters, which makes the
  // result empty.
  return {text.data(), std::strftime(text.data(), text.size(), pattern, &parts)};
}

std::string local_iso_time(timing::WallTime moment) {
  const auto second = std::chrono::floor<std::chrono::seconds>(moment);
  const auto micros = std::chrono::floor<std::chrono::microseconds>(moment - second).count();
  // 250000 microseconds are written as 250, but 250500 need all six digits.
  const std::string fraction =
      micros % 1000 == 0 ? fmt::format("{:03}", micros / 1000) : fmt::format("{:06}", micros);
  return local_time(moment, "%Y-%m-%dT%H:%M:%S") + "." + fraction;
}

}  // namespace connection_quality
