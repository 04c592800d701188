#pragma once

#include <functional>
#include <string>
#include <variant>

#include "async/task.h"
#include "async/time.h"
#include "speed_results/speed_results.h"
#include "turn/allocation.h"

namespace vayl_dex {

struct SpeedTestOptions {
  std::string base_url;     // of the throughput servers (transfers.h)
  std::string turn_server;  // a host with its port
  // The credentials, or a URL that answers with them in the form of the device API.
  std::variant<turn::Credentials, std::string> credentials;
  async::Duration latency_probe_timeout{};
  bool single_connection = false;  // loads the path less
};

using ReportProgress = std::function<void(const speed_results::SpeedTestStepReport&)>;

// Measures latency, loss, download and upload, one after the other. Takes less than a minute,
// whatever the servers do. A test whose loss alone could not be measured has failed in part; any
// other measurement that is missing makes it a failure, and its data is void.
async::Task<speed_results::SpeedTestVaylDexOutput> run_speed_test(SpeedTestOptions options,
                                                                  ReportProgress report);

}  // namespace vayl_dex
