#include "async/child.h"

#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <system_error>
#include <thread>

#include "error/try.h"
#include "platform/processes.h"
#include "platform/spawn.h"

namespace async {

namespace {

// One of the child's streams: what the child gets, and this process's end if it is a pipe.
struct Connection {
  platform::Descriptor theirs;
  platform::Descriptor ours;
  int number = -1;  // of the descriptor that the child gets; -1 is the null device
};

platform::Result<Connection> connect(Child::Stream stream, int standard) {
  if (stream == Child::Stream::null) return Connection{};
  if (stream == Child::Stream::inherited) return Connection{.number = standard};
  auto [reader, writer] = TRY(platform::open_pipe());
  if (standard != STDIN_FILENO) std::swap(reader, writer);
  int number = reader.get();
  return Connection{std::move(reader), std::move(writer), number};
}

// Takes an exited child out of the process table. One that still runs is waited for by a thread, as
// that may take long.
void reap(int process) {
  if (::waitpid(process, nullptr, WNOHANG) != 0) return;
  auto wait = [process] {
    while (::waitpid(process, nullptr, 0) < 0 && errno == EINTR) {
    }
  };
  try {
    std::thread(wait).detach();
  } catch (const std::system_error&) {
    wait();
  }
}

}  // namespace

std::optional<int> ExitStatus::code() const {
  return WIFEXITED(raw) ? std::optional(WEXITSTATUS(raw)) : std::nullopt;
}

std::optional<int> ExitStatus::signal() const {
  return WIFSIGNALED(raw) ? std::optional(WTERMSIG(raw)) : std::nullopt;
}

std::string ExitStatus::to_text() const {
  auto signalled = signal();
  return signalled ? "signal: " + std::to_string(*signalled)
                   : "exit status: " + std::to_string(code().value_or(raw));
}

platform::Result<Child> Child::start(const Command& command) {
  auto input = TRY(connect(command.input, STDIN_FILENO));
  auto output = TRY(connect(command.output, STDOUT_FILENO));
  auto error = TRY(connect(command.error, STDERR_FILENO));
  auto child = TRY(adopt(TRY(platform::spawn({.program = command.program,
                                              .arguments = command.arguments,
                                              .environment = command.environment,
                                              .input = input.number,
                                              .output = output.number,
                                              .error = error.number,
                                              .directory = command.directory,
                                              .suspended = command.suspended}))));
  if (input.ours) child.input = PipeWriter(Descriptor(std::move(input.ours)));
  if (output.ours) child.output = PipeReader(Descriptor(std::move(output.ours)));
  if (error.ours) child.error = PipeReader(Descriptor(std::move(error.ours)));
  return child;
}

platform::Result<Child> Child::adopt(int process) {
  Child child(process);
  child.exit_ = Descriptor(TRY(platform::watch_exit(process)));
  return child;
}

Child::Process::~Process() {
  if (id == 0) return;
  auto status = exit_status(id);
  if (!status && status.error() == std::errc::operation_would_block) {
    ::kill(-id, SIGKILL);
    ::kill(id, SIGKILL);  // it may have left its group
  }
  reap(id);
}

void Child::detach() && { reap(std::exchange(process_.id, 0)); }

platform::Result<> Child::resume() const { return platform::resume(process()); }

platform::Result<> Child::signal(int signal) const {
  if (::kill(process(), signal) != 0) return platform::last_error();
  return {};
}

platform::Result<ExitStatus> Child::exit_status(int process) {
  siginfo_t exit = {};
  // Leaves the child as it is, so that its id is not given to another process.
  if (::waitid(P_PID, static_cast<id_t>(process), &exit, WEXITED | WNOHANG | WNOWAIT) != 0) {
    return platform::last_error();
  }
  if (exit.si_pid == 0) return std::unexpected(make_error_code(std::errc::operation_would_block));
  if (exit.si_code == CLD_EXITED) return ExitStatus{(exit.si_status & 0xff) << 8};
  return ExitStatus{exit.si_status | (exit.si_code == CLD_DUMPED ? 0x80 : 0)};
}

}  // namespace async
