/*
 * Gathers facts about the computer from /proc and /etc/os-release, and the load average from the C
 * library. Files of keys and values pass through read_block(), which makes a map of them, and the
 * functions pick their keys from that. A single missing key gives an empty text or 0; a source
 * that yields nothing usable gives an io_error.
 */
#include "load/hardware.h"

#include <cstdlib>
#include <fstream>
#include <map>
#include <set>
#include <sstream>

namespace load {

namespace {

using platform::Result;

std::unexpected<std::error_code> unreadable() {
  return std::unexpected(std::make_error_code(std::errc::io_error));
}

// Takes blanks, tabs and double quotes off both ends, as os-release may quote its values. The 1
// turns the index of the last character kept into a length.
std::string trimmed(const std::string& text) {
  const std::size_t begin = text.find_first_not_of(" \t\"");
  if (begin == text.npos) return "";
  return text.substr(begin, text.find_last_not_of(" \t\"") + 1 - begin);
}

using Properties = std::map<std::string, std::string>;

// Lines of a key, the sign and a value, up to an empty one.
Properties read_block(std::istream& file, char sign) {
  Properties block;
  for (std::string line; std::getline(file, line) && !line.empty();) {
    // Splits at the first sign, so a value may contain more of them: A="b=c" gives b=c for A.
    // Lines without the sign are skipped.
    if (const std::size_t at = line.find(sign); at != line.npos)
      block[trimmed(line.substr(0, at))] = trimmed(line.substr(at + 1));
  }
  return block;
}

}  // namespace

Result<Processors> processors() {
  std::map<std::string, Properties> descriptions;  // by the processor's number
  std::set<std::pair<std::string, std::string>> cores;
  // The file has a block for each processor, with empty lines between them. Reading past the last
  // one fails the stream, which ends the loop.
  for (std::ifstream file("/proc/cpuinfo"); file;) {
    Properties block = read_block(file, ':');
    if (!block.contains("processor")) continue;
    // Threads of one core have the same pair of ids, and the set keeps it once: eight processors
    // with two threads to a core give four.
    cores.emplace(block["physical id"], block["core id"]);
    const std::string number = block["processor"];
    descriptions[number] = std::move(block);
  }

  Processors found{.cores = static_cast<unsigned>(cores.size())};
  std::ifstream file("/proc/stat");
  // The lines of the processors stand at the top of the file, so the first other line ends the
  // search.
  for (std::string line; std::getline(file, line) && line.starts_with("cpu");) {
    std::istringstream fields(line);
    Processor one;
    fields >> one.name;
    if (one.name == "cpu") continue;  // all together
    std::uint64_t ticks = 0;
    // The columns are user, nice, system, idle, iowait, irq, softirq and steal. The guest times
    // after them are left out, as user and nice already contain them. Idle and iowait count as not
    // busy: 10 0 5 80 5 0 0 0 gives a total of 100 and 15 busy.
    for (int column = 0; column < 8 && fields >> ticks; ++column) {
      const bool idle = column == 3 || column == 4;
      one.total += ticks;
      if (!idle) one.busy += ticks;
    }
    // Without its "cpu", the name is the number by which the descriptions are filed: "cpu3" finds
    // "3".
    const Properties& known = descriptions[one.name.substr(3)];
    auto value = [&](const char* key) {
      const auto entry = known.find(key);
      return entry == known.end() ? std::string() : entry->second;
    };
    one.vendor = value("vendor_id");
    one.model = value("model name");
    one.frequency = static_cast<std::uint64_t>(std::atof(value("cpu MHz").c_str()));
    found.all.push_back(std::move(one));
  }
  if (found.all.empty()) return unreadable();
  return found;
}

Result<MemoryUse> memory_use() {
  std::ifstream file("/proc/meminfo");
  const Properties values = read_block(file, ':');
  auto bytes = [&](const char* key) -> std::uint64_t {
    const auto entry = values.find(key);
    // The values are in units of 1024 bytes, and strtoull() stops before the unit: "16384 kB"
    // gives 16777216.
    return entry == values.end() ? 0 : std::strtoull(entry->second.c_str(), nullptr, 10) * 1024;
  };
  const MemoryUse use{.total = bytes("MemTotal"),
                      .free = bytes("MemFree"),
                      .available = bytes("MemAvailable"),
                      .total_swap = bytes("SwapTotal"),
                      .free_swap = bytes("SwapFree")};
  if (use.total == 0) return unreadable();
  return use;
}

Result<std::chrono::seconds> uptime() {
  std::ifstream file("/proc/uptime");
  double seconds = 0;
  if (!(file >> seconds)) return unreadable();
  return std::chrono::seconds(static_cast<std::int64_t>(seconds));
}

Result<std::array<double, 3>> load_average() {
  std::array<double, 3> averages{};
  if (::getloadavg(averages.data(), 3) != 3) return unreadable();
  return averages;
}

Result<OperatingSystem> operating_system() {
  std::ifstream file("/etc/os-release");
  Properties release = read_block(file, '=');
  // Empty when the file cannot be opened, too.
  if (release.empty()) return unreadable();
  return OperatingSystem{.name = release["NAME"],
                         .version = release["VERSION_ID"],
                         .long_version = release["PRETTY_NAME"],
                         .distribution = release["ID"]};
}

}  // namespace load
