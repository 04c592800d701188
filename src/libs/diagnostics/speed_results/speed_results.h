// The output of the speed-test tool, and the results that the daemon derives from it.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "record/record.h"
#include "uuid/identifier.h"

namespace speed_results {

// One direction under load.
struct RpmResults {
  std::uint64_t throughput_bps = 0;
  double loaded_latency_ms = 0;
  std::uint64_t rpm = 0;  // round trips a minute
  RECORD(RpmResults);
};

struct SpeedTestData {
  double unloaded_latency_ms = 0;
  double jitter_ms = 0;
  std::optional<double> packet_loss_rate;  // 0.02 is 2 %; not set: it could not be measured
  RpmResults download;
  RpmResults upload;
  RECORD(SpeedTestData);

  std::string to_text() const;  // whole lines
};

enum class SpeedTestStatus : std::uint8_t { TestSuccess, TestPartialFailure, TestFailure };
ENUMERATION(SpeedTestStatus);

// The output of one run of the tool.
struct SpeedTestVaylDexOutput {
  SpeedTestStatus status = SpeedTestStatus::TestFailure;
  SpeedTestData data;
  RECORD(SpeedTestVaylDexOutput);
};

enum class SpeedTestStep : std::uint8_t { Latency, PacketLoss, Download, Upload };
ENUMERATION(SpeedTestStep);

// The results that a speed test has measured so far.
struct SpeedTestStepReport {
  std::optional<SpeedTestStep> running;
  std::optional<double> unloaded_latency_ms;
  std::optional<double> jitter_ms;
  std::optional<double> packet_loss_rate;
  std::optional<RpmResults> download;
  std::optional<RpmResults> upload;
  std::optional<std::uint64_t> goodput_bps;
  RECORD(SpeedTestStepReport);
};

struct SpeedTestInterfaceResult {
  std::string interface;  // "tunnel", "default" for outside it, or a name
  SpeedTestVaylDexOutput output;
  RECORD(SpeedTestInterfaceResult);
};

// As the device API and users see the results.
struct SpeedTestDexData {
  std::optional<SpeedTestData> inside_tunnel;
  std::optional<SpeedTestData> outside_tunnel;
  RECORD(SpeedTestDexData);

  std::string to_text() const;  // whole lines
};

struct SpeedTestDexResultCommand {
  uuid::Uuid id;
  std::string type = "speed-test";
  RECORD(SpeedTestDexResultCommand);
};

struct SpeedTestDexResults {
  uuid::Uuid device_registration;
  SpeedTestDexResultCommand command;
  SpeedTestDexData results;
  RECORD(SpeedTestDexResults);
};

struct SpeedTestResults {
  std::vector<SpeedTestInterfaceResult> interfaces;

  // The first run inside and the first run outside the tunnel; a side that has failed is left out.
  SpeedTestDexData get_dex_data_results() const;
  SpeedTestDexResults get_dex_results_for_upload(uuid::Uuid device_registration,
                                                 uuid::Uuid command_id) const;
};

struct SpeedTestProgress {
  std::vector<SpeedTestInterfaceResult> completed;
  std::optional<std::string> interface;  // the one that is being measured
  SpeedTestStepReport current;
  RECORD(SpeedTestProgress);
};

}  // namespace speed_results
