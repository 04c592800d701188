#include "child_process/process_group.h"

#include <sys/wait.h>

#include <csignal>

#include "platform/processes.h"

namespace child_process {

namespace {

bool only_exited_leader_is_left(int group) {
  siginfo_t exit = {};
  if (::waitid(P_PID, static_cast<id_t>(group), &exit, WEXITED | WNOHANG | WNOWAIT) != 0) {
    return false;
  }
  auto members = platform::process_group(group);
  return exit.si_pid == group && members && *members == std::vector{group};
}

}  // namespace

platform::Result<> signal_process_group(int group, int signal) {
  if (::killpg(group, signal) == 0 || errno == ESRCH) return {};
  auto failure = platform::last_error();
  // Some systems answer EPERM when only a process that has exited is left.
  if (errno == EPERM && only_exited_leader_is_left(group)) return {};
  return failure;
}

}  // namespace child_process
