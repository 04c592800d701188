#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/result.h"

namespace load {

struct Process {
  int id = 0;
  std::uint64_t started = 0;         // tells it from an earlier one with the same id
  std::string name;                  // of its program, cut after 15 bytes
  std::uint64_t processor_time = 0;  // in the ticks of load::ProcessorTime
  std::uint64_t memory = 0;          // bytes that it has in memory, also those that others share
};

// All processes of the computer, by their ids. With a thousand of them, a few milliseconds.
platform::Result<std::vector<Process>> processes();

}  // namespace load
