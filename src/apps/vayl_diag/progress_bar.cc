#include "vayl_diag/progress_bar.h"

#include <fmt/format.h>

namespace vayl_diag {
namespace {

constexpr std::size_t width = 40;

std::string size_text(std::uint64_t bytes) {
  constexpr std::array units = {"B", "KiB", "MiB", "GiB"};
  std::size_t unit = 0;
  auto size = static_cast<double>(bytes);
  for (; size >= 1024 && unit + 1 < units.size(); ++unit) size /= 1024;
  return fmt::format("{:.{}f} {}", size, unit ? 2 : 0, units[unit]);
}

}  // namespace

ProgressBar::ProgressBar(const terminal::Console& console, std::uint64_t length, bool shows_bytes)
    : console_(console), length_(length), shows_bytes_(shows_bytes) {
  advance_to(0);
}

ProgressBar::~ProgressBar() {
  if (console_.ansi.error) console_.error("\n");
}

void ProgressBar::advance_to(std::uint64_t position) {
  if (!console_.ansi.error) return;
  const std::uint64_t full = length_ ? std::min(position, length_) * width / length_ : width;
  std::string line = '[' + std::string(full, '#') + std::string(width - full, '-') + ']';
  if (shows_bytes_) line += ' ' + size_text(position) + '/' + size_text(length_);
  if (line == shown_) return;
  shown_ = line;
  console_.error(std::string(terminal::restart_line) + line);
}

}  // namespace vayl_diag
