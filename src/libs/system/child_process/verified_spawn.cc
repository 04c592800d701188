/*
 * Starts a program suspended, checks the code of that process against a requirement, and lets it
 * run only if that succeeds. spawn_verified() starts the child and hands it to resume_verified(),
 * which owns it from then on and passes it either to supervise() or to kill_and_reap(). The order
 * start, check, resume is what keeps unverified code from executing.
 */
#include "child_process/verified_spawn.h"

#include <fmt/format.h>

#include <csignal>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/code_signature.h"
#include "text/quote.h"

namespace child_process {

using Kind = VerifiedSpawnError::Kind;

namespace {

error::Result<> verify_running_code(int process, const platform::CodeRequirement& requirement) {
  auto checked = platform::check_process(process, requirement);
  if (checked) return {};
  error::Error error(checked.error());
  if (checked.error() == std::errc::no_such_process) {
    return std::unexpected(
        error.context(fmt::format("failed to locate the code running as process {}", process)));
  }
  return std::unexpected(
      error.context(fmt::format("process {} does not satisfy its code requirement", process)));
}

// Takes the child by value so that it lives across the wait. SIGKILL also ends a stopped process,
// so it need not be resumed first. A failed kill is only logged, and the wait still follows:
// without it a dead child would remain a zombie.
async::Task<> kill_and_reap(async::Child child) {
  if (auto killed = child.signal(SIGKILL); !killed) {
    LOG_WARN("Failed to kill unverified process")
        .with("error", killed.error())
        .with("pid", child.process());
  }
  if (auto status = co_await child.wait(); !status) {
    LOG_ERROR("Failed to reap unverified process")
        .with("error", status.error())
        .with("pid", child.process());
  }
}

}  // namespace

std::string VerifiedSpawnError::to_text() const {
  return (kind == Kind::spawn ? "failed to spawn verified process: "
                              : "spawned code failed code-signing validation: ") +
         source.to_text();
}

async::Task<std::expected<SupervisedChild, VerifiedSpawnError>> spawn_verified(
    std::string program, std::vector<std::string> arguments, std::string requirement) {
  auto child = async::Child::start({.program = std::move(program),
                                    .arguments = std::move(arguments),
                                    .input = async::Child::Stream::pipe,
                                    .output = async::Child::Stream::pipe,
                                    .suspended = true});
  if (!child) co_return std::unexpected(VerifiedSpawnError{Kind::spawn, child.error()});
  co_return co_await resume_verified(std::move(*child), std::move(requirement));
}

async::Task<std::expected<SupervisedChild, VerifiedSpawnError>> resume_verified(
    async::Child child, std::string requirement) {
  // The check gets only the process id; the child stays here, where it can be resumed or killed
  // once the result is known.
  auto verified = co_await async::blocking(
      [process = child.process(), requirement = std::move(requirement)]() -> error::Result<> {
        // A requirement that cannot be parsed counts as a failed check, so the child is killed
        // then too.
        auto required = TRY(platform::parse_requirement(requirement),
                            "invalid code requirement " + text::quoted(requirement));
        return verify_running_code(process, required);
      });
  if (!verified) {
    co_await kill_and_reap(std::move(child));
    co_return std::unexpected(VerifiedSpawnError{Kind::code_signature, verified.error()});
  }
  // Failure here comes after the code was accepted and is therefore reported as Kind::spawn.
  if (auto resumed = child.resume(); !resumed) {
    co_await kill_and_reap(std::move(child));
    co_return std::unexpected(VerifiedSpawnError{Kind::spawn, resumed.error()});
  }
  co_return supervise(std::move(child));
}

}  // namespace child_process
