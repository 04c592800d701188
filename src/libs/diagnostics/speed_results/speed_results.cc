/*
 * Reduces the list of runs to at most one set of measurements for each side of the tunnel, then
 * turns that into text or into a record for upload. get_dex_data_results makes the selection, and
 * get_dex_results_for_upload adds the two identifiers to it. The text is put together from pieces
 * that end their own lines, so they can be joined without separators. The DESCRIBE blocks pair
 * members with string names that are written out separately, so renaming a member does not change
 * its string.
 */
#include "speed_results/speed_results.h"

#include <fmt/format.h>

#include <algorithm>

#include "record/describe.h"

namespace speed_results {
namespace {

// Counts 1024 * 1024 bits as one megabit: 104857600 becomes 100.000.
std::string direction_text(std::string_view direction, const RpmResults& results) {
  return fmt::format("{0} Throughput: {1:.3f} Mbps\n{0} Loaded Latency: {2} ms\n{0} RPM: {3}\n",
                     direction, static_cast<double>(results.throughput_bps) / (1024 * 1024),
                     results.loaded_latency_ms, results.rpm);
}

// The empty argument is padded with dashes to a width of 13, which draws the rule under the title.
// The measurements already end in a line break, so the last one here leaves a blank line. A side
// without data adds nothing, not even its title.
std::string section(std::string_view title, const std::optional<SpeedTestData>& data) {
  return data ? fmt::format("{}\n{:-<13}\n{}\n", title, "", data->to_text()) : "";
}

}  // namespace

DESCRIBE_RECORD(RpmResults) {
  record.field("throughput_bps", throughput_bps);
  record.field("loaded_latency_ms", loaded_latency_ms);
  record.field("rpm", rpm);
}

DESCRIBE_RECORD(SpeedTestData) {
  record.field("unloaded_latency_ms", unloaded_latency_ms);
  record.field("jitter_ms", jitter_ms);
  record.field("packet_loss_rate", packet_loss_rate);
  record.field("download", download);
  record.field("upload", upload);
}

std::string SpeedTestData::to_text() const {
  // The rate is a fraction, so 0.0133 prints as 1.3 %. Without a measurement the whole line is
  // left out, which keeps it distinct from a measured loss of 0.0 %.
  const std::string loss =
      packet_loss_rate ? fmt::format("Packet Loss Rate: {:.1f} %\n", *packet_loss_rate * 100) : "";
  return fmt::format("Unloaded Latency: {} ms\n{}Jitter: {} ms\n", unloaded_latency_ms, loss,
                     jitter_ms) +
         direction_text("Download", download) + direction_text("Upload", upload);
}

DESCRIBE_ENUMERATION(SpeedTestStatus) {
  using enum SpeedTestStatus;
  enumeration.value<TestSuccess>("TestSuccess");
  enumeration.value<TestPartialFailure>("TestPartialFailure");
  enumeration.value<TestFailure>("TestFailure");
}

DESCRIBE_RECORD(SpeedTestVaylDexOutput) {
  record.field("status", status);
  record.field("data", data);
}

DESCRIBE_ENUMERATION(SpeedTestStep) {
  using enum SpeedTestStep;
  enumeration.value<Latency>("latency", "measuring latency");
  enumeration.value<PacketLoss>("packet_loss", "measuring packet loss");
  enumeration.value<Download>("download", "measuring download");
  enumeration.value<Upload>("upload", "measuring upload");
}

DESCRIBE_RECORD(SpeedTestStepReport) {
  record.field("running", running);
  record.field("unloaded_latency_ms", unloaded_latency_ms);
  record.field("jitter_ms", jitter_ms);
  record.field("packet_loss_rate", packet_loss_rate);
  record.field("download", download);
  record.field("upload", upload);
  record.field("goodput_bps", goodput_bps);
}

DESCRIBE_RECORD(SpeedTestInterfaceResult) {
  record.field("interface", interface);
  record.field("output", output);
}

DESCRIBE_RECORD(SpeedTestDexData) {
  record.omit_unset();
  record.field("inside_tunnel", inside_tunnel);
  record.field("outside_tunnel", outside_tunnel);
}

std::string SpeedTestDexData::to_text() const {
  return fmt::format("{0:=<44}\nSpeed Test Result\n{0:=<44}\n\n", "") +
         section("Inside Tunnel", inside_tunnel) + section("Outside Tunnel", outside_tunnel);
}

DESCRIBE_RECORD(SpeedTestDexResultCommand) {
  record.field("id", id);
  record.field("type", type);
}

DESCRIBE_RECORD(SpeedTestDexResults) {
  record.field("device_registration", device_registration);
  record.field("command", command);
  record.field("results", results);
}

SpeedTestDexData SpeedTestResults::get_dex_data_results() const {
  auto data_of = [&](std::string_view name) -> std::optional<SpeedTestData> {
    // Only the first run with this name counts: if it failed, the side stays empty even when a
    // later run succeeded. A partial failure still passes its data on.
    auto run = std::ranges::find(interfaces, name, &SpeedTestInterfaceResult::interface);
    if (run == interfaces.end() || run->output.status == SpeedTestStatus::TestFailure)
      return std::nullopt;
    return run->output.data;
  };
  return {.inside_tunnel = data_of("tunnel"), .outside_tunnel = data_of("default")};
}

SpeedTestDexResults SpeedTestResults::get_dex_results_for_upload(uuid::Uuid device_registration,
                                                                 uuid::Uuid command_id) const {
  // The command's type is not set here and so keeps its default, "speed-test".
  return {device_registration, {.id = command_id}, get_dex_data_results()};
}

DESCRIBE_RECORD(SpeedTestProgress) {
  record.field("completed", completed);
  record.field("interface", interface);
  record.field("current", current);
}

}  // namespace speed_results
