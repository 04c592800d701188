// Running `vayl-dex pcap`, the tool that captures packets: for administrators, whose command waits
// for its report, and for users, who may stop it (pcap_process.h).

#pragma once

#include <expected>
#include <string>

#include "async/cancellation.h"
#include "async/child.h"
#include "async/time.h"
#include "child_process/supervised.h"
#include "dex_commands/pcap_options.h"
#include "error/io_error.h"
#include "users/users.h"

namespace packet_capture {

// Why the tool was not started.
struct InvokeVaylDexError {
  enum Kind : std::uint8_t { BadArgument, CommandFailedToRun };
  Kind kind;
  error::Error cause;

  std::string to_text() const;
};

// A capture that runs.
struct CaptureTool {
  async::Child process;
  async::Duration time_limit;
};

// The tool writes a file for each interface into the directory `output`. Only `owner` and root can
// read it. The tool ends with this process, however that ends. The names of interfaces may come
// from anybody: one that the tool would take for an option is a BadArgument.
std::expected<CaptureTool, InvokeVaylDexError> start_capture(
    const dex_commands::PcapOptions& options, const std::string& output, users::UserId owner = {});

// Completes when the tool has ended. It is told to end when `stop` is cancelled, and when it goes
// on long after its time limit; five seconds later it is killed, and the capture has failed with
// IoKind::timed_out. Dropping the task kills it at once.
async::Task<error::IoResult<child_process::ChildOutput>> await_capture(
    CaptureTool capture, async::CancellationToken stop = {});

}  // namespace packet_capture
