// Copies the metrics of the protocol stacks into the statistics of the process.

#pragma once

#include <string_view>

#include "async/task.h"

namespace stats {

class PrometheusBridge {
 public:
  // Starts the copying, which goes on until the runtime ends.
  static void init();

  static async::Task<> run();

  // Copies all at once. Counters hold totals and only ever rise; a metric that is
  // missing keeps its last value.
  static void scrape_metrics();
  static void copy(std::string_view exposition);
};

}  // namespace stats
