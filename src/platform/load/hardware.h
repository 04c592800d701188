// The computer's hardware and its operating system, for reports.

#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/result.h"

namespace load {

struct Processor {
  std::string name;
  std::string vendor;
  std::string model;
  std::uint64_t frequency = 0;  // MHz
  std::uint64_t busy = 0;       // ticks, as in ProcessorTime
  std::uint64_t total = 0;
};

struct Processors {
  std::vector<Processor> all;  // as the system counts them
  unsigned cores = 0;          // several of them may share one
};
platform::Result<Processors> processors();

struct MemoryUse {  // bytes
  std::uint64_t total = 0;
  std::uint64_t free = 0;
  std::uint64_t available = 0;
  std::uint64_t total_swap = 0;
  std::uint64_t free_swap = 0;
};
platform::Result<MemoryUse> memory_use();

platform::Result<std::chrono::seconds> uptime();
platform::Result<std::array<double, 3>> load_average();  // of one, five and fifteen minutes

struct OperatingSystem {
  std::string name;
  std::string version;
  std::string long_version;  // for people
  std::string distribution;  // a short id
};
platform::Result<OperatingSystem> operating_system();

}  // namespace load
