/*
 * Lists the processes by reading /proc/PID/stat once for each id. processes() sorts the ids first,
 * which puts the result in order, and hands each text to parse(), which picks four numbers and the
 * name out of it. A process that ends in the meantime is left out and does not fail the call.
 */
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <string_view>

#include "load/processes.h"
#include "platform/descriptor.h"
#include "platform/processes.h"

namespace load {

namespace {

// Fields of /proc/PID/stat behind the name, counted from 0.
constexpr int user_time = 11, system_time = 12, start_time = 19, resident_pages = 21;

// From "42 (a b) S 1" it takes the name "a b" and goes on at "S", which is field 0. A word that is
// no number counts as 0, and so do fields missing at the end.
std::optional<Process> parse(int id, std::string_view text) {
  // The name may have spaces and brackets itself.
  const std::size_t begin = text.find('('), end = text.rfind(')');
  if (begin == std::string_view::npos || end == std::string_view::npos || end < begin)
    return std::nullopt;
  Process process{.id = id, .name = std::string(text.substr(begin + 1, end - begin - 1))};
  // Skips the bracket and the space behind it; min keeps a text that ends there from being
  // overrun.
  text.remove_prefix(std::min(end + 2, text.size()));
  for (int field = 0; field <= resident_pages; ++field) {
    const std::string_view word = text.substr(0, text.find(' '));
    std::uint64_t value = 0;
    std::from_chars(word.data(), word.data() + word.size(), value);
    if (field == user_time || field == system_time) process.processor_time += value;
    if (field == start_time) process.started = value;
    if (field == resident_pages)
      process.memory = value * static_cast<std::uint64_t>(::getpagesize());
    text.remove_prefix(std::min(word.size() + 1, text.size()));
  }
  return process;
}

}  // namespace

platform::Result<std::vector<Process>> processes() {
  // Held open so that each file is opened relative to it, without looking up /proc again.
  const platform::Descriptor directory(::open("/proc", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (!directory) return platform::last_error();
  auto ids = platform::process_ids();
  if (!ids) return std::unexpected(ids.error());
  std::ranges::sort(*ids);

  std::vector<Process> found;
  found.reserve(ids->size());
  for (int id : *ids) {
    const platform::Descriptor file(
        ::openat(directory.get(), (std::to_string(id) + "/stat").c_str(), O_RDONLY | O_CLOEXEC));
    // One read is enough: the fields up to resident_pages take far less than this, and a cut
    // behind them does no harm.
    std::array<char, 1024> text;
    const ssize_t size = file ? ::read(file.get(), text.data(), text.size()) : 0;
    if (size <= 0) continue;  // it has ended
    if (auto process = parse(id, {text.data(), static_cast<std::size_t>(size)}))
      found.push_back(*std::move(process));
  }
  return found;
}

}  // namespace load
