/*
 * Starts `vayl-dex pcap` with arguments made from the options, and sees it through to its end.
 * start_capture() returns the running child, which the caller hands to await_capture(). That
 * collects status and output while it waits for a stop or for the time to run out, then asks the
 * tool to quit and gives it a last grace period. The child is owned by the waiting coroutine, so
 * it goes when that does.
 */
#include "packet_capture/capture_tool.h"

#include <algorithm>

#include "async/join.h"
#include "async/select.h"
#include "child_process/beside.h"
#include "error/try.h"
#include "events/log.h"

namespace packet_capture {

namespace {

using namespace std::chrono_literals;
using child_process::ChildOutput;
using dex_commands::PcapOptions;

constexpr auto time_to_quit = 5s;
constexpr auto time_to_finish = 30s;  // after its limit: for writing the last packets
// 16 MiB for each of the two streams.
constexpr std::size_t longest_output = 16 << 20;

InvokeVaylDexError bad_argument(std::string argument) {
  return {InvokeVaylDexError::BadArgument, std::move(argument)};
}

// The output directory has to stay the ninth argument, since the script that replaces the tool in
// the tests finds it as $9.
std::expected<std::vector<std::string>, InvokeVaylDexError> arguments_for(
    const PcapOptions& options, const std::string& output, users::UserId owner) {
  std::vector<std::string> arguments = {"pcap",
                                        "--len",
                                        std::to_string(options.packet_size),
                                        "--size-limit-mb",
                                        std::to_string(options.size_limit_mb),
                                        "--time-limit-min",
                                        std::to_string(options.time_limit / 1min),
                                        "--output",
                                        output};
  for (const auto& interface : options.interfaces) {
    const auto value = interface.to_arg_value();
    // No value stands for all interfaces.
    if (!value) {
      arguments.emplace_back("-a");
      continue;
    }
    // A name such as --output=/etc would be read as an option and could redirect what the tool
    // writes. An empty one names nothing.
    if (value->empty() || value->starts_with('-')) {
      return std::unexpected(bad_argument("interface '" + *value + "'"));
    }
    const bool is_index = std::holds_alternative<dex_commands::InterfaceIndex>(interface);
    arguments.insert(arguments.end(), {is_index ? "-d" : "-i", *value});
  }
  // The default UserId means that no owner was given, so the option is left out.
  if (owner != users::UserId()) arguments.insert(arguments.end(), {"--owner", owner.to_text()});
  if (options.whole_packets_for > 0s)
    arguments.insert(arguments.end(),
                     {"--whole-packets-sec", std::to_string(options.whole_packets_for / 1s)});
  return arguments;
}

// Reads both pipes while waiting, because a tool that fills a pipe nobody empties would block and
// never end. `tool` has to outlive the task.
async::Task<error::IoResult<ChildOutput>> wait_with_output(async::Child* tool) {
  auto [status, output, error] =
      co_await async::join(tool->wait(), tool->output.read_to_end(longest_output),
                           tool->error.read_to_end(longest_output));
  co_return ChildOutput{.status = CO_TRY(status),
                        .output = CO_TRY(std::move(output)),
                        .error = CO_TRY(std::move(error))};
}

// A failed write is logged and no more: the tool may be ending already, and the caller waits for
// that in any case.
async::Task<> tell_to_quit(async::Child* tool) {
  if (auto told = co_await tool->input.write_all("quit\n"); !told) {
    LOG_ERROR("failed to send QUIT command to vayl-dex process")
        .with("pid", tool->process())
        .with("error", error::IoError(told.error()));
  }
  // Closes the pipe, so a tool that still reads finds the end of its input.
  tool->input = {};
}

}  // namespace

std::string InvokeVaylDexError::to_text() const {
  return (kind == BadArgument ? "Bad argument to dex command: " : "Failed to run command: ") +
         cause.to_text();
}

std::expected<CaptureTool, InvokeVaylDexError> start_capture(const PcapOptions& options,
                                                             const std::string& output,
                                                             users::UserId owner) {
  auto arguments = TRY(arguments_for(options, output, owner));
  // The lambda gathers the failure to find the program and the failure to start it into one
  // result, which becomes CommandFailedToRun below.
  auto start = [&]() -> error::Result<async::Child> {
    return TRY(async::Child::start({.program = TRY(child_process::program_beside("vayl-dex")),
                                    .arguments = std::move(arguments),
                                    .input = async::Child::Stream::pipe,
                                    .output = async::Child::Stream::pipe,
                                    .error = async::Child::Stream::pipe}));
  };
  auto tool = start();
  if (!tool) {
    return std::unexpected(
        InvokeVaylDexError{InvokeVaylDexError::CommandFailedToRun, std::move(tool.error())});
  }
  // As the tool takes it.
  return CaptureTool{*std::move(tool),
                     std::clamp<async::Duration>(options.time_limit, 1min, 365 * 24h)};
}

async::Task<error::IoResult<ChildOutput>> await_capture(CaptureTool capture,
                                                        async::CancellationToken stop) {
  // For a limit of 10 minutes this is 10:30 from now. The tool should end by its own limit before
  // that.
  const async::Instant overdue = async::after(capture.time_limit) + time_to_finish;
  // Pinned because two selects wait for it in turn: what it has read before the quit command must
  // not be lost. It points into `capture`, which lives as long as this coroutine.
  async::PinnedTask ending(wait_with_output(&capture.process));
  std::optional<error::IoResult<ChildOutput>> ended;
  auto end = [&](auto result) { ended = std::move(result); };
  co_await async::select(async::on(ending, end), async::on(stop.cancelled(), [] {}),
                         async::on(async::sleep_until(overdue), [] {}));
  // Set only if the tool has ended; a stop and an overdue tool both go on to the quit command.
  if (ended) co_return *std::move(ended);

  co_await tell_to_quit(&capture.process);
  co_await async::select(async::on(ending, end), async::on(async::sleep(time_to_quit), [] {}));
  if (ended) co_return *std::move(ended);
  // Returning drops `capture` and with it the process, which kills the tool.
  co_return std::unexpected(
      error::IoError(error::IoKind::timed_out, "pcap process failed to stop after QUIT command"));
}

}  // namespace packet_capture
