#include <fstream>
#include <sstream>

#include "platform/paths.h"
#include "power/watch.h"

namespace power {

namespace {

std::string directory_path() { return platform::resolve("/var/db/platform/power"); }

std::string whole_lines() {
  std::ostringstream content;
  content << std::ifstream(directory_path() + "/events").rdbuf();
  std::string text = std::move(content).str();
  return text.substr(0, text.rfind('\n') + 1);
}

}  // namespace

platform::Result<Watch> Watch::start() {
  auto directory = platform::DirectoryWatch::start(directory_path());
  if (!directory) return std::unexpected(directory.error());
  Watch watch(std::move(*directory));
  watch.seen_ = whole_lines();
  return watch;
}

platform::Result<std::vector<Event>> Watch::read_events() {
  auto touched = directory_.read_events();
  if (!touched) return std::unexpected(touched.error());
  std::vector<Event> events;
  if (touched->empty()) return events;

  std::string text = whole_lines();
  // A file that was replaced is new from its start.
  std::istringstream lines(text.substr(text.starts_with(seen_) ? seen_.size() : 0));
  seen_ = std::move(text);
  for (std::string line; std::getline(lines, line);) {
    if (line == "sleep") events.push_back(Event::will_sleep);
    if (line == "cancel") events.push_back(Event::will_not_sleep);
    if (line == "wake") events.insert(events.end(), {Event::will_power_on, Event::has_powered_on});
  }
  return events;
}

}  // namespace power
