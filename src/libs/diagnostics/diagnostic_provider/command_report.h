// Commands whose outcome goes into reports.
//
//   auto report = co_await run({"/sbin/ifconfig", {"-vv"}});
//   if (report.result.status.success()) parse(report.result.output);

#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "async/task.h"
#include "child_process/command.h"
#include "diagnostic_provider/log_item.h"

namespace diagnostic_provider {

inline constexpr std::chrono::seconds command_time_limit{30};

// A tool as a Mac has it. What runs in its place here is decided by platform/mac_tools.
struct Command {
  std::string tool;
  std::vector<std::string> arguments;
};

struct CommandReport {
  std::string label;  // what really ran; empty when nothing here tells what the tool tells
  child_process::CommandResult result;

  // A heading, both outputs, the exit status and the time taken. Without a label the output alone,
  // which is the reason.
  std::string to_text() const;
};

// Neither fails: that a command did not start, failed or took too long is part of the report.
async::Task<CommandReport> run(Command command, async::Duration limit = command_time_limit);
async::Task<LogItem> read_command_output(Command command,
                                         async::Duration limit = command_time_limit);

// The text of any command's outcome.
std::string format_command_result(std::string_view label,
                                  const child_process::CommandResult& result);

}  // namespace diagnostic_provider
