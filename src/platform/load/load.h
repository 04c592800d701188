// How busy the computer is. Times and traffic are counted since some moment in the past: two
// readings tell what has happened between them. Nothing here waits for longer than the system takes
// to answer.

#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "platform/result.h"

namespace load {

struct ProcessorTime {
  std::uint64_t busy = 0;   // ticks of all processors together
  std::uint64_t total = 0;  // the same with those in which they had nothing to do
  unsigned processors = 0;
};
platform::Result<ProcessorTime> processor_time();

struct Space {
  std::uint64_t total = 0;  // bytes
  std::uint64_t available = 0;
};
platform::Result<Space> memory();
platform::Result<Space> disk(const std::string& path);  // of the file system that has the file

struct Traffic {
  std::uint64_t in = 0;  // bytes
  std::uint64_t out = 0;
};
platform::Result<Traffic> disk_traffic();                              // read and written
platform::Result<std::map<std::string, Traffic>> interface_traffic();  // by the interface's name

}  // namespace load
