// Reads the Prometheus text exposition format.

#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace metrics {

enum class Kind : std::uint8_t { counter, gauge, histogram, summary, untyped };

// One line. A histogram or summary has several, whose names have suffixes.
struct Sample {
  std::string name;
  Kind kind = Kind::untyped;
  double value = 0;
  std::vector<std::pair<std::string, std::string>> labels;  // in the order of the text
};

struct ExpositionError {
  std::string_view problem;
  std::size_t line;  // counted from 1

  std::string to_text() const;  // no value at line 7
};

// A kind counts for the lines that follow its comment.
std::expected<std::vector<Sample>, ExpositionError> parse_exposition(std::string_view text);

}  // namespace metrics
