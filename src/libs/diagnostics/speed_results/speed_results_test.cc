/*
 * Follows one list of runs through selection and formatting, and compares the whole text, blank
 * lines included.
 */
#include "speed_results/speed_results.h"

#include <gtest/gtest.h>

namespace speed_results {
namespace {

TEST(SpeedTest, ShowsTheFirstRunOfEachSide) {
  const SpeedTestData data{12.5, 2, 0.0133, {104'857'600, 30, 900}, {}};
  // The second "default" run has the default status, a failure, and must not replace the first.
  // "en0" belongs to neither side, and without a "tunnel" run the inside section is missing.
  const SpeedTestResults results{
      {{"en0", {}}, {"default", {SpeedTestStatus::TestSuccess, data}}, {"default", {}}}};
  EXPECT_EQ(results.get_dex_data_results().to_text(),
            R"(============================================
Speed Test Result
============================================

Outside Tunnel
-------------
Unloaded Latency: 12.5 ms
Packet Loss Rate: 1.3 %
Jitter: 2 ms
Download Throughput: 100.000 Mbps
Download Loaded Latency: 30 ms
Download RPM: 900
Upload Throughput: 0.000 Mbps
Upload Loaded Latency: 0 ms
Upload RPM: 0

)");
}

}  // namespace
}  // namespace speed_results
