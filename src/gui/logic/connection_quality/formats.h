// How the cards of the diagnostics page write numbers.

#pragma once

#include <optional>

#include "texts/localizations.h"

namespace connection_quality {

using Texts = texts::QuorvaneLocalizations;
using texts::Text;

inline constexpr const char* no_value = "–";

// To so many decimals; halves go away from zero.
double rounded(double value, int decimals);

// 12 ms. A missing value is a dash, here and below.
Text milliseconds(std::optional<double> value, const Texts& texts, int decimals = 0);
Text percent(std::optional<double> value, const Texts& texts, int decimals = 0);
// 16 Mb/s, with more decimals the smaller it is.
Text megabits(std::optional<double> megabits_per_second, const Texts& texts);
double in_megabits(double bytes_per_second);

// just now, 5 min ago, 3 h ago, never run
Text time_ago(std::optional<timing::WallTime> moment, timing::WallTime now, const Texts& texts);

// Joins the details of one line.
Text both(const Text& first, const Text& second, const Texts& texts);

// 2026-03-05T15:07:09.250, or another pattern of strftime, in the machine's time zone.
std::string local_iso_time(timing::WallTime moment);
std::string local_time(timing::WallTime moment, const char* pattern);

}  // namespace connection_quality
