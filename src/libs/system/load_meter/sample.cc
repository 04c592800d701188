/*
 * Reads the system's counters into a sample and turns two samples into usage. Most counters only
 * ever grow, so a single reading says little; `compare` takes the growth between two and divides
 * it by the ticks or seconds that passed. Memory and disk space come from the later sample alone.
 * Processes are first added up by program, then ranked once by processor time and once by memory.
 */
#include "load_meter/sample.h"

#include <algorithm>
#include <unordered_map>

#include "events/log.h"
#include "platform/paths.h"

namespace load_meter {

namespace {

constexpr std::size_t named_programs = 5;

// A reading that fails becomes an empty value, which ends up as 0 in the usage, and the others
// still count.
template <class T>
T value_or_nothing(const char* source, platform::Result<T> read) {
  if (read) return *std::move(read);
  LOG_DEBUG("Failed to measure the load").with("source", source).with("error", read.error());
  return {};
}

// Counters that went back, or a whole that is not known, make no share.
float share(double part, double whole) {
  return whole > 0 ? static_cast<float>(std::clamp(part / whole, 0., 1.)) : 0;
}

// Checked first, because the difference of unsigned numbers would wrap around to a huge one.
double grown(std::uint64_t before, std::uint64_t now) {
  return now > before ? static_cast<double>(now - before) : 0;
}

// Whole bytes, rounded down. Samples without time between them give 0 instead of a division by
// zero.
load::Traffic rate(const load::Traffic& before, const load::Traffic& now, double seconds) {
  auto in_a_second = [&](std::uint64_t earlier, std::uint64_t later) {
    return seconds > 0 ? static_cast<std::uint64_t>(grown(earlier, later) / seconds) : 0;
  };
  return {.in = in_a_second(before.in, now.in), .out = in_a_second(before.out, now.out)};
}

struct Program {
  std::string name;
  double processor_time = 0;
  double memory = 0;
};

std::vector<Program> programs(const Sample& before, const Sample& now) {
  // The keys point into the names in `now`, which must outlive the map.
  std::unordered_map<std::string_view, Program> by_name;
  for (const load::Process& process : now.processes) {
    // A binary search, so `before.processes` has to be sorted by id.
    auto earlier = std::ranges::lower_bound(before.processes, process.id, {}, &load::Process::id);
    // Ids are used again, so the start time has to match too. A new process counts with all its
    // time: 30 ticks, not 30 less what its predecessor had. Processes that ended in between are
    // not counted.
    const bool is_new = earlier == before.processes.end() || earlier->id != process.id ||
                        earlier->started != process.started;
    Program& program = by_name[process.name];
    program.processor_time += grown(is_new ? 0 : earlier->processor_time, process.processor_time);
    program.memory += static_cast<double>(process.memory);
  }
  std::vector<Program> all;
  for (auto& [name, program] : by_name) {
    program.name = name;
    all.push_back(std::move(program));
  }
  return all;
}

// Returns the programs with the greatest `measure`, the greatest first, as `Entry`s.
template <class Entry>
std::vector<Entry> greatest(std::vector<Program>& programs, double Program::* measure,
                            double whole) {
  const std::size_t count = std::min(named_programs, programs.size());
  const auto end = programs.begin() + static_cast<std::ptrdiff_t>(count);
  // Reorders the caller's list and sorts only its first `count` entries. These descend, so the
  // loop below can stop at the first 0, and fewer than five may be named.
  std::ranges::partial_sort(programs, end, std::greater(), measure);
  std::vector<Entry> entries;
  for (auto program = programs.begin(); program != end && (*program).*measure > 0; ++program)
    entries.push_back({program->name, share((*program).*measure, whole)});
  return entries;
}

}  // namespace

Sample Sample::take() {
  return {
      .time = async::now(),
      .processors = value_or_nothing("processors", load::processor_time()),
      .memory = value_or_nothing("memory", load::memory()),
      .disk = value_or_nothing("disk", load::disk(platform::resolve("/"))),
      .disk_traffic = value_or_nothing("disk traffic", load::disk_traffic()),
      .interfaces = value_or_nothing("interfaces", load::interface_traffic()),
      .processes = value_or_nothing("processes", load::processes()),
  };
}

// With an empty `before`, everything counts from 0. Processor times of programs are divided by the
// same ticks as those of the system, so both must have the same unit.
Usage compare(const Sample& before, const Sample& now) {
  const double ticks = grown(before.processors.total, now.processors.total);
  const double seconds = std::chrono::duration<double>(now.time - before.time).count();
  auto used = [](const load::Space& space) {
    // An unknown total of 0 gives 0, and so does more available than there is.
    return share(grown(space.available, space.total), static_cast<double>(space.total));
  };
  std::vector<Program> all = programs(before, now);

  Usage usage{
      .system = {.cpu_pct = share(grown(before.processors.busy, now.processors.busy), ticks),
                 .ram_used_pct = used(now.memory),
                 .ram_total_kb = now.memory.total / 1024,
                 .num_cpus = now.processors.processors,
                 .disk_used_pct = used(now.disk)},
      .ram_available_kb = now.memory.available / 1024,
      .disk_rate = rate(before.disk_traffic, now.disk_traffic, seconds)};
  usage.system.cpu_pct_by_app =
      greatest<machine::CpuPctByApp>(all, &Program::processor_time, ticks);
  usage.system.ram_used_pct_by_app = greatest<machine::RamUsagePctByApp>(
      all, &Program::memory, static_cast<double>(now.memory.total));
  for (const auto& [name, traffic] : now.interfaces) {
    // Without an earlier reading, all traffic since the interface appeared would pass for that of
    // this span.
    if (auto earlier = before.interfaces.find(name); earlier != before.interfaces.end())
      usage.network_rate[name] = rate(earlier->second, traffic, seconds);
  }
  return usage;
}

}  // namespace load_meter
