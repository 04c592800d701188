// Measures how busy the computer is: its processors, memory, disks and network interfaces, and
// which programs are to blame.

#pragma once

#include <map>
#include <memory>
#include <string>

#include "async/locks.h"
#include "async/task.h"
#include "load_meter/sample.h"

namespace load_meter {

// Copies share their measurements. Any task may use one; those that ask at the same time get the
// same answer.
class LoadMeter {
 public:
  // Compares with the measurement before. If that is too old, this takes a second; if it is younger
  // than a second, it is returned again. Values that cannot be read are 0.
  async::Task<Usage> measure() const { return measure(state_); }

 private:
  struct State {
    std::optional<Sample> last;
    Usage usage;  // as of the last sample, unless that was the first
  };
  using Shared = std::shared_ptr<async::Mutex<State>>;

  static async::Task<Usage> measure(Shared shared);

  Shared state_ = std::make_shared<async::Mutex<State>>();
};

}  // namespace load_meter
