/*
 * Reads counters and sizes from the kernel's files in /proc and /sys, and the space of a file
 * system from statvfs. The functions share no state: a call opens what it needs, picks out or sums
 * the fields and returns plain numbers. Text that cannot be read ends in one common io_error,
 * since a stream does not tell the cause, while statvfs and the walk over the disks pass on the
 * system's own error.
 */
#include <sys/statvfs.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "load/load.h"

namespace load {

namespace {

using platform::Result;

constexpr std::uint64_t sector = 512;  // the unit of these files, whatever the disk has

std::unexpected<std::error_code> unreadable() {
  return std::unexpected(std::make_error_code(std::errc::io_error));
}

}  // namespace

Result<ProcessorTime> processor_time() {
  std::ifstream file("/proc/stat");
  ProcessorTime time;
  std::string line, name;
  // The processors stand at the head of the file, so the first other line ends the loop. The line
  // named just cpu holds the sums; cpu0, cpu1 and so on are only counted.
  while (std::getline(file, line) && line.starts_with("cpu")) {
    std::istringstream fields(line);
    std::uint64_t user = 0, nice = 0, system = 0, idle = 0, waiting = 0, interrupts = 0, soft = 0,
                  stolen = 0;
    fields >> name >> user >> nice >> system >> idle >> waiting >> interrupts >> soft >> stolen;
    if (!fields) return unreadable();
    if (name != "cpu") {
      ++time.processors;
      continue;
    }
    // Fields of 10 0 5 80 5 0 0 0 give 15 busy ticks of 100. Waiting for a disk counts as having
    // nothing to do.
    time.busy = user + nice + system + interrupts + soft + stolen;
    time.total = time.busy + idle + waiting;
  }
  if (time.processors == 0) return unreadable();
  return time;
}

Result<Space> memory() {
  std::ifstream file("/proc/meminfo");
  Space space;
  std::string name, unit;
  std::uint64_t kilobytes = 0;
  // Some lines have no unit. Taking the rest of the line works for those too, where reading one
  // more word would swallow the next name.
  while (file >> name >> kilobytes && std::getline(file, unit)) {
    if (name == "MemTotal:") space.total = kilobytes * 1024;
    if (name == "MemAvailable:") space.available = kilobytes * 1024;
  }
  if (space.total == 0) return unreadable();
  return space;
}

Result<Space> disk(const std::string& path) {
  struct statvfs found = {};
  if (::statvfs(path.c_str(), &found) != 0) return platform::last_error();
  // f_bavail leaves out the blocks that are reserved for root. Both counts are in units of
  // f_frsize: 1000 blocks of 4096 bytes are 4096000 bytes.
  return Space{.total = found.f_blocks * found.f_frsize,
               .available = found.f_bavail * found.f_frsize};
}

// Counts real disks only: a write to a disk that is made of others counts at those.
Result<Traffic> disk_traffic() {
  Traffic traffic;
  std::error_code failure;
  std::filesystem::directory_iterator disk("/sys/block", failure);
  for (; !failure && disk != std::filesystem::directory_iterator(); disk.increment(failure)) {
    // Kept apart from failure, so that a check that fails skips one disk and does not end the
    // loop.
    std::error_code missing;
    if (!std::filesystem::exists(disk->path() / "device", missing)) continue;
    std::ifstream file(disk->path() / "stat");
    std::uint64_t reads = 0, merged_reads = 0, read = 0, reading = 0, writes = 0, merged_writes = 0,
                  written = 0;
    file >> reads >> merged_reads >> read >> reading >> writes >> merged_writes >> written;
    traffic.in += read * sector;
    traffic.out += written * sector;
  }
  if (failure) return std::unexpected(failure);
  return traffic;
}

// Reads the network namespace of this thread, which in tests is not always the process's.
Result<std::map<std::string, Traffic>> interface_traffic() {
  std::ifstream file("/proc/thread-self/net/dev");
  std::map<std::string, Traffic> interfaces;
  std::string line;
  for (int headings = 2; std::getline(file, line);) {
    if (headings-- > 0) continue;
    // The last colon, because the name of an alias such as eth0:1 has one itself.
    const std::size_t colon = line.rfind(':');
    const std::size_t begin = line.find_first_not_of(' ');
    if (colon == std::string::npos) return unreadable();
    std::istringstream fields(line.substr(colon + 1));
    Traffic traffic;
    std::uint64_t other = 0;
    fields >> traffic.in;
    // Seven other counters of received traffic lie between the two byte counts: 1500 10 0 0 0 0 0
    // 0 900 gives 1500 in and 900 out.
    for (int i = 0; i < 7; ++i) fields >> other;
    fields >> traffic.out;
    interfaces[line.substr(begin, colon - begin)] = traffic;
  }
  if (interfaces.empty()) return unreadable();
  return interfaces;
}

}  // namespace load
