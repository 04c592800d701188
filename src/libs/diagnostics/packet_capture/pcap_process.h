#pragma once

#include <atomic>
#include <expected>
#include <memory>
#include <string>

#include "async/cancellation.h"
#include "async/task.h"
#include "fs/result.h"
#include "packet_capture/capture_tool.h"

namespace packet_capture {

// Creates the directory for users' captures if necessary, and returns it. Blocks.
fs::Result<std::string> create_capture_directory();

// A capture that a user has started. It ends by itself at its limits; dropping this ends it too, in
// the background. How it has ended is logged.
class PcapProcess {
 public:
  bool is_finished() const { return finished_.is_cancelled(); }
  async::CancellationToken finished() const { return finished_; }  // cancelled at the end
  bool has_failed_on_all_interfaces() const { return *has_failed_; }
  // Ends the capture and returns where its files lie. Takes a little more than five seconds at
  // most.
  async::Task<std::string> stop();

 private:
  friend std::expected<PcapProcess, InvokeVaylDexError> collect_pcap(
      const dex_commands::PcapOptions& options, std::string output, users::UserId owner);
  explicit PcapProcess(std::string output) : output_(std::move(output)) {}

  std::string output_;
  async::CancelGuard stop_{async::CancellationToken()};
  async::CancellationToken finished_;  // cancelled when the tool has ended
  std::shared_ptr<std::atomic<bool>> has_failed_ = std::make_shared<std::atomic<bool>>(false);
};

//   auto capture = TRY(collect_pcap(options, TRY(create_capture_directory())));
//   ...
//   std::string directory = co_await capture.stop();
std::expected<PcapProcess, InvokeVaylDexError> collect_pcap(
    const dex_commands::PcapOptions& options, std::string output, users::UserId owner = {});

}  // namespace packet_capture
