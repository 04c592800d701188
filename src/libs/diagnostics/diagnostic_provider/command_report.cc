/*
 * Gets what a Mac tool would tell and lays it out as text. run asks mac_tools for the source: a
 * program runs as a child process under the time limit, a lookup is read through async::blocking
 * without that limit, and a tool with no equivalent gives just a reason. That last report keeps an
 * empty label, by which to_text knows to leave out the headings.
 */
#include "diagnostic_provider/command_report.h"

#include <fmt/format.h>

#include "async/blocking.h"
#include "mac_tools/mac_tools.h"
#include "text/utf8.h"
#include "timing/duration.h"

namespace diagnostic_provider {

namespace {

using child_process::CommandLine;
using child_process::CommandResult;
using Outcome = CommandResult::Outcome;

async::Task<CommandReport> run_program(mac_tools::Program program, async::Duration limit) {
  CommandLine line({.program = std::move(program.path), .arguments = std::move(program.arguments)});
  // Copied now, because line is moved into the call below.
  std::string label = line.display;
  co_return CommandReport{std::move(label),
                          co_await run_command_with_timeout(std::move(line), limit)};
}

async::Task<CommandReport> look_up(mac_tools::Lookup lookup) {
  auto start = async::now();
  CommandResult result{.output = co_await async::blocking(lookup.read),
                       .outcome = Outcome::completed};
  result.elapsed = async::now() - start;
  co_return CommandReport{std::move(lookup.name), std::move(result)};
}

std::string status_text(const CommandResult& result) {
  switch (result.outcome) {
    case Outcome::completed:
      // There is no code when a signal ended the process: a raw status of 9 falls through to the
      // signal text, while 0 gives "code: 0".
      if (auto code = result.status.code())
        return fmt::format("Exited with status code: {}", *code);
      return "Process terminated by signal";
    case Outcome::timed_out:
      return "Timed out after " + timing::duration_text(result.elapsed) +
             "; output below is partial";
    case Outcome::no_exit_status:
      break;
  }
  // Reached, for instance, when the program could not be started; the error then stands under
  // stderr.
  return "No exit status was obtained; see stderr";
}

}  // namespace

async::Task<CommandReport> run(Command command, async::Duration limit) {
  auto source = mac_tools::source_of(command.tool, command.arguments);
  if (auto* program = std::get_if<mac_tools::Program>(&source))
    co_return co_await run_program(std::move(*program), limit);
  if (auto* lookup = std::get_if<mac_tools::Lookup>(&source))
    co_return co_await look_up(std::move(*lookup));
  co_return CommandReport{.result = {.output = std::get<mac_tools::NoEquivalent>(source).reason,
                                     .outcome = Outcome::completed}};
}

async::Task<LogItem> read_command_output(Command command, async::Duration limit) {
  co_return (co_await run(std::move(command), limit)).to_text();
}

std::string CommandReport::to_text() const {
  return label.empty() ? result.output + '\n' : format_command_result(label, result);
}

std::string format_command_result(std::string_view label, const CommandResult& result) {
  return fmt::format(
      "\n====\n==== {}\n====\n\n"
      "stdout\n------\n{}\n\n"
      "stderr\n------\n{}\n\n"
      "exit status\n-----------\n{}\n\n"
      "execution time\n-----------\n{}\n\n",
      label, text::lossy_utf8(result.output), text::lossy_utf8(result.error), status_text(result),
      timing::duration_text(result.elapsed));
}

}  // namespace diagnostic_provider
