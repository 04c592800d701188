#pragma once

#include <functional>

#include "actor_remote_dex_command/command_runner.h"
#include "dex_commands/pcap_options.h"

namespace actor_remote_dex_command {

// What the tool says of a capture.
struct CaptureReport {
  std::vector<api_dex::CaptureOutput> success;
  std::vector<api_dex::CaptureError> failures;
};

Executed<CaptureReport> parse_vayl_dex_pcap_output(std::string_view output);

dex_commands::PcapOptions capture_options(const dex_commands::PcapCmdArgs& args);

// An archive of all files in the directory, and of the report as "results.json". Blocks.
Executed<fs::TemporaryFile> write_results_to_zip(const CaptureReport& report,
                                                 const std::string& directory);

// Captures packets until the tool's limits are reached.
async::Task<Executed<>> run_pcap_command(dex_commands::PcapCmdArgs args);

}  // namespace actor_remote_dex_command
