#include "child_process/running.h"

#include <unistd.h>

#include <algorithm>
#include <csignal>

#include "error/try.h"
#include "fs/path.h"
#include "platform/paths.h"
#include "platform/processes.h"

namespace child_process {

error::Result<bool> executable_matches(int process, const std::string& executable) {
  auto path = TRY(platform::executable_path(process));
  return path && fs::same_path(*path, executable);
}

error::Result<std::vector<int>> processes_running(const std::string& executable) {
  std::vector<int> found;
  for (int process : TRY(platform::process_ids(), "failed to enumerate processes")) {
    if (TRY(executable_matches(process, executable))) found.push_back(process);
  }
  return found;
}

error::Result<std::vector<int>> matching_process_ids(const std::string& executable) {
  auto found = TRY(processes_running(executable));
  std::erase(found, ::getpid());
  return found;
}

error::Result<bool> signal_processes(const std::string& executable,
                                     const std::vector<int>& processes, int signal) {
  bool delivered = false;
  for (int process : processes) {
    if (!TRY(executable_matches(process, executable))) continue;
    if (::kill(process, signal) == 0) {
      delivered = true;
    } else if (errno != ESRCH) {
      return std::unexpected(error::Error(platform::last_error().error())
                                 .context("failed to signal process " + std::to_string(process)));
    }
  }
  return delivered;
}

async::Task<error::Result<bool>> stop_processes(std::string executable, async::Duration term_wait,
                                                async::Duration kill_wait) {
  bool signalled = false;
  for (auto [signal, patience] : {std::pair(SIGTERM, term_wait), std::pair(SIGKILL, kill_wait)}) {
    auto processes = CO_TRY(matching_process_ids(executable));
    if (processes.empty()) co_return signalled;
    signalled |= CO_TRY(signal_processes(executable, processes, signal));
    if (CO_TRY(co_await wait_for_process_exit(async::after(patience), executable)))
      co_return signalled;
  }
  co_return std::unexpected(platform::unresolve(executable) +
                            " did not exit after SIGTERM and SIGKILL");
}

async::Task<error::Result<bool>> wait_for_process_exit(async::Instant deadline,
                                                       std::string executable) {
  constexpr auto longest_pause = std::chrono::milliseconds(100);
  while (!CO_TRY(matching_process_ids(executable)).empty()) {
    if (async::now() >= deadline) co_return false;
    co_await async::sleep_until(std::min(deadline, async::after(longest_pause)));
  }
  co_return true;
}

}  // namespace child_process
