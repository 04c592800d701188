#pragma once

#include <chrono>
#include <expected>

#include "api_dex/capture_results.h"
#include "vayl_dex/interfaces.h"

namespace vayl_dex {

struct CaptureOptions {
  std::vector<DexCommandInterfaceArg> interfaces;
  std::uint64_t packet_size = 0;     // bytes kept of each packet; see `owner`
  std::uint64_t size_limit_mb = 0;   // of all files together
  std::uint64_t time_limit_min = 0;  // 0 is taken for 1
  std::string directory;
  // The user whose files these are. Packets have what other users send and receive: but for root,
  // the files have only their headers, and nothing of the loopback interface.
  std::uint32_t owner = 0;
  std::chrono::seconds whole_for{0};  // in which that user gets whole packets, from the start
};

// Captures into a file for each interface, until one of the limits is reached, or the line "quit"
// or the end comes from the descriptor `orders`. Waits for a tunnel that is not there yet, and
// follows the default route to other interfaces. The daemon holds the other end of `orders` while
// it wants the capture, so none outlives a daemon that has crashed. Blocks.
//
// Returns a result for each interface, or the error of the whole capture.
std::expected<std::vector<api_dex::CaptureResult>, api_dex::CaptureError> capture_packets(
    const CaptureOptions& options, int orders);

}  // namespace vayl_dex
