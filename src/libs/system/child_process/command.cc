#include "child_process/command.h"

#include "async/join.h"
#include "error/io_error.h"
#include "error/try.h"
#include "platform/paths.h"
#include "text/quote.h"

namespace child_process {

namespace {

constexpr std::size_t longest_output = 8 << 20;

// Reads a stream into memory that outlives the reading, so that a time limit loses nothing.
async::Task<platform::Result<>> read_all(async::PipeReader stream, std::string* into) {
  std::vector<std::uint8_t> buffer(8192);
  bool is_full = false;
  while (auto size = CO_TRY(co_await stream.read(buffer))) {
    if (is_full) continue;  // the command goes on undisturbed
    into->append(buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(size));
    if (into->size() < longest_output) continue;
    is_full = true;
    into->append("\n[The rest of the output is left out.]\n");
  }
  co_return {};
}

}  // namespace

CommandLine::CommandLine(async::Child::Command to_run) : command(std::move(to_run)) {
  display = "Command { std: " + text::quoted(platform::unresolve(command.program));
  for (const std::string& argument : command.arguments) display += ' ' + text::quoted(argument);
  display += ", kill_on_drop: false }";
}

async::Task<CommandResult> run_command_with_timeout(CommandLine line, async::Duration limit) {
  CommandResult result;
  auto fail = [&](const std::error_code& failure) {
    result.error += "Command failed with error: " + error::IoError(failure).to_text();
  };
  auto start = async::now();
  line.command.input = async::Child::Stream::inherited;
  line.command.output = async::Child::Stream::pipe;
  line.command.error = async::Child::Stream::pipe;
  if (auto child = async::Child::start(line.command); !child) {
    fail(child.error());
  } else {
    auto ended = co_await async::timeout(
        limit,
        async::lossy(async::join(child->wait(), read_all(std::move(child->output), &result.output),
                                 read_all(std::move(child->error), &result.error))));
    if (!ended) {
      result.outcome = CommandResult::Outcome::timed_out;
      result.error += "Command timed out: deadline has elapsed";
    } else if (auto& [status, output, error] = *ended; !status) {
      fail(status.error());
    } else if (!output) {
      fail(output.error());
    } else if (!error) {
      fail(error.error());
    } else {
      result.outcome = CommandResult::Outcome::completed;
      result.status = *status;
    }
  }
  result.elapsed = async::now() - start;
  co_return result;
}

}  // namespace child_process
