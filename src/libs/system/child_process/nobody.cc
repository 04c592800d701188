#include "child_process/nobody.h"

#include <grp.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "async/join.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "platform/processes.h"
#include "platform/spawn.h"
#include "platform/users.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace child_process {

namespace {

constexpr const char* flag = "--internal-exec-as-nobody";

error::Error failed(const char* step) {
  return error::Error(platform::last_error().error()).context(step);
}

// Returns only what went wrong.
error::Error drop_privileges_and_exec(std::vector<std::string> command) {
  auto nobody = platform::find_user("nobody");
  if (!nobody) return "Unable to obtain uid/gid of the 'nobody' user";
  if (command.empty()) return "No command was passed to execute";
  if (::setgroups(0, nullptr) != 0) {
    return failed("Unable to drop the supplementary groups of the daemon");
  }
  if (::setgid(nobody->group) != 0) return failed("Unable to set the gid of 'nobody'");
  if (::setuid(nobody->id) != 0) return failed("Unable to set the uid of 'nobody'");

  std::string program = command.front();
  command.erase(command.begin());
  return error::Error(platform::exec(program, command, {}))
      .context("Unable to execute " + text::quoted(program));
}

// Credentials follow "-c".
std::vector<std::string> without_credentials(const std::vector<std::string>& arguments) {
  std::vector<std::string> shown;
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    if (i == 0 || arguments[i - 1] != "-c") shown.push_back(arguments[i]);
  }
  return shown;
}

async::Task<platform::Result<std::string>> read_lines(
    async::PipeReader stream, std::function<void(std::string_view)> on_line) {
  std::string all;
  std::size_t line = 0;  // where the one that is being read begins
  auto end_line = [&](std::size_t end) {
    std::string text = text::lossy_utf8(std::string_view(all).substr(line, end - line));
    on_line(std::string_view(text).substr(0, text.find_last_not_of("\r\n") + 1));
    line = end;
  };
  std::vector<std::uint8_t> buffer(8192);
  while (auto size = CO_TRY(co_await stream.read(buffer))) {
    std::size_t unseen = all.size();
    all.append(buffer.begin(), buffer.begin() + static_cast<std::ptrdiff_t>(size));
    while ((unseen = all.find('\n', unseen)) != std::string::npos) end_line(++unseen);
  }
  if (line < all.size()) end_line(all.size());
  co_return all;
}

struct Launch {
  std::string program;
  std::vector<std::string> arguments;
  secret::Text input;
  std::function<void(std::string_view)> on_error_line;
  std::function<void(int process)> on_start;
};

async::Task<error::Result<ChildOutput>> launch(Launch order) {
  auto self =
      CO_TRY(platform::executable_path(::getpid()), "Unable to determine the current executable");
  if (!self) co_return std::unexpected("Unable to determine the current executable");
  LOG_DEBUG("Launching process")
      .with("cmd_name", order.program)
      .with("cmd_args", without_credentials(order.arguments));

  const std::string failure = "Failed to launch command " + text::quoted(order.program);
  order.arguments.insert(order.arguments.begin(), {flag, order.program});
  auto child = CO_TRY(async::Child::start({.program = *self,
                                           .arguments = std::move(order.arguments),
                                           .input = async::Child::Stream::pipe,
                                           .output = async::Child::Stream::pipe,
                                           .error = async::Child::Stream::pipe,
                                           .suspended = true}),
                      failure);
  if (order.on_start) order.on_start(child.process());
  CO_TRY(child.resume(), failure);
  // Also succeeds when the program reads nothing: a pipe takes so much.
  std::ignore = co_await child.input.write_all(order.input.reveal());
  child.input = {};
  auto [status, output, error] = co_await async::join(
      child.wait(), child.output.read_to_end(std::numeric_limits<std::size_t>::max()),
      read_lines(std::move(child.error), std::move(order.on_error_line)));
  co_return ChildOutput{.status = CO_TRY(status, "Failed to wait for child"),
                        .output = CO_TRY(std::move(output), "Failed to read child stdout"),
                        .error = CO_TRY(std::move(error), "Failed to read child stderr")};
}

}  // namespace

void exec_as_nobody_if_requested(std::span<char* const> arguments) {
  if (arguments.size() < 2 || std::string_view(arguments[1]) != flag) return;
  auto failure = drop_privileges_and_exec({arguments.begin() + 2, arguments.end()});
  std::fprintf(stderr, "%s: %s\n", flag, failure.to_text().c_str());
  std::_Exit(126);
}

async::Task<error::Result<ChildOutput>> launch_command_as_nobody_following_stderr(
    std::string program, std::vector<std::string> arguments,
    std::function<void(std::string_view)> on_error_line, secret::Text input) {
  return launch({.program = std::move(program),
                 .arguments = std::move(arguments),
                 .input = std::move(input),
                 .on_error_line = std::move(on_error_line)});
}

async::Task<error::Result<ChildOutput>> launch_command_as_nobody(
    std::string program, std::vector<std::string> arguments,
    std::function<void(int process)> on_start) {
  return launch({.program = std::move(program),
                 .arguments = std::move(arguments),
                 .on_error_line = [](std::string_view) {},
                 .on_start = std::move(on_start)});
}

error::Result<fs::TemporaryFile> get_named_temp_file_for_nobody() {
  return TRY(fs::TemporaryFile::create(platform::resolve("/tmp")), "Failed to create temp file");
}

}  // namespace child_process
