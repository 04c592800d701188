#pragma once

#include <map>
#include <string>
#include <vector>

#include "async/time.h"
#include "load/load.h"
#include "load/processes.h"
#include "machine/system_load.h"

namespace load_meter {

// All readings of one moment.
struct Sample {
  async::Instant time;
  load::ProcessorTime processors;
  load::Space memory;
  load::Space disk;  // the one with the system
  load::Traffic disk_traffic;
  std::map<std::string, load::Traffic> interfaces;
  std::vector<load::Process> processes;  // by their ids

  static Sample take();  // blocks
};

struct Usage {
  machine::SystemLoad system;  // without battery and Wi-Fi
  std::uint64_t ram_available_kb = 0;
  load::Traffic disk_rate;                            // bytes in a second
  std::map<std::string, load::Traffic> network_rate;  // the same of each interface
};

// The usage between two samples. The processes of one program count together, and only the five
// busiest and the five largest programs are named.
Usage compare(const Sample& before, const Sample& now);

}  // namespace load_meter
