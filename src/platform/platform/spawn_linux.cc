#include "platform/spawn.h"

#include <fcntl.h>
#include <linux/close_range.h>
#include <sched.h>
#include <signal.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>

#include "platform/descriptor.h"
#include "platform/paths.h"

namespace platform {

namespace {

// The arguments of execve. Made beforehand, since the child may not allocate.
class Image {
 public:
  Image(const std::string& program, const std::vector<std::string>& arguments,
        const std::vector<std::string>& environment)
      : arguments_{program}, environment_(environment) {
    arguments_.insert(arguments_.end(), arguments.begin(), arguments.end());
    // A program must find the same files, whatever else it is not told.
    if (root() != "/") environment_.push_back("PLATFORM_ROOT=" + root());
    point_to(arguments_, argument_pointers_);
    point_to(environment_, environment_pointers_);
  }
  Image(const Image&) = delete;

  // A text that holds a NUL would reach the program cut short.
  bool valid() const {
    auto whole = [](const std::string& text) { return !text.contains('\0'); };
    return std::ranges::all_of(arguments_, whole) && std::ranges::all_of(environment_, whole);
  }

  void exec() const {
    execve(argument_pointers_[0], argument_pointers_.data(), environment_pointers_.data());
  }

 private:
  static void point_to(std::vector<std::string>& texts, std::vector<char*>& pointers) {
    for (std::string& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
  }

  std::vector<std::string> arguments_;
  std::vector<std::string> environment_;
  std::vector<char*> argument_pointers_;
  std::vector<char*> environment_pointers_;
};

// The child before exec, with all signals blocked and still in its parent's memory: nothing but
// system calls here. Returns when one has failed.
void become(const Image& image, const Command& command, int null_device) {
  setpgid(0, 0);
  for (int signal = 1; signal < NSIG; ++signal) ::signal(signal, SIG_DFL);

  // First out of the way of one another, then into place.
  int streams[] = {command.input, command.output, command.error};
  for (int& stream : streams) {
    stream = fcntl(stream < 0 ? null_device : stream, F_DUPFD, 3);
    if (stream < 0) return;
  }
  for (int i = 0; i < 3; ++i) dup2(streams[i], i);
  if (close_range(3, ~0U, CLOSE_RANGE_CLOEXEC) != 0) return;

  if (!command.directory.empty() && chdir(command.directory.c_str()) != 0) return;

  // A traced program stops with SIGTRAP as it leaves exec. Any other signal waits until resume().
  sigset_t blocked;
  if (command.suspended) {
    sigfillset(&blocked);
    sigdelset(&blocked, SIGTRAP);
    if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0) return;
  } else {
    sigemptyset(&blocked);
  }
  sigprocmask(SIG_SETMASK, &blocked, nullptr);
  image.exec();
}

// Not fork, which would copy the page tables and then have every thread, also that of the tunnel,
// fault on each page that it writes. The child tells through `failure` why it did not come to exec.
int start_child(const Image& image, const Command& command, int null_device, int failure) {
  const int child = vfork();  // NOLINT(bugprone-unsafe-functions)
  if (child != 0) return child;
  const int report = fcntl(failure, F_DUPFD, 3);
  become(image, command, null_device);
  const int reason = errno;
  [[maybe_unused]] ssize_t written = write(report, &reason, sizeof(reason));
  _exit(127);
}

bool has_exited(int child) {
  siginfo_t change = {};
  int result = waitid(P_PID, child, &change, WEXITED | WNOHANG | WNOWAIT);
  return result != 0 || (change.si_pid == child && change.si_code != CLD_TRAPPED);
}

// Turns the stop after exec into one that lasts without a tracer. The stop comes within
// microseconds and is found by trying: waitpid would wait for ever if a thread elsewhere, which
// waits for any child, took the report away.
void leave_stopped(int child) {
  const std::uint64_t no_signals = 0;
  while (ptrace(PTRACE_SETSIGMASK, child, sizeof(no_signals), &no_signals) != 0) {
    if (has_exited(child)) return;
    sched_yield();
  }
  ptrace(PTRACE_DETACH, child, nullptr, SIGSTOP);
}

}  // namespace

Result<int> spawn(const Command& command) {
  Image image(command.program, command.arguments, command.environment);
  if (!image.valid()) return std::unexpected(make_error_code(std::errc::invalid_argument));
  Descriptor null_device(open("/dev/null", O_RDWR | O_CLOEXEC));
  if (!null_device) return last_error();
  // Tells why exec failed; closed by exec when it succeeds.
  auto failure = open_pipe();
  if (!failure) return std::unexpected(failure.error());

  // No handler of this process may run in the child.
  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  int child = start_child(image, command, null_device.get(), failure->writer.get());
  int fork_error = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  if (child < 0) return std::unexpected(std::error_code(fork_error, std::system_category()));

  failure->writer = Descriptor();
  int reason = 0;
  while (read(failure->reader.get(), &reason, sizeof(reason)) < 0 && errno == EINTR) {
  }
  if (reason != 0) {
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
    return std::unexpected(std::error_code(reason, std::system_category()));
  }
  if (command.suspended) leave_stopped(child);
  return child;
}

Result<> resume(int child) {
  if (kill(child, SIGCONT) != 0) return last_error();
  return {};
}

std::error_code exec(const std::string& program, const std::vector<std::string>& arguments,
                     const std::vector<std::string>& environment) {
  Image image(program, arguments, environment);
  if (!image.valid()) return make_error_code(std::errc::invalid_argument);
  image.exec();
  return last_error().error();
}

}  // namespace platform
