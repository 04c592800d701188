#include "child_process/running.h"

#include <unistd.h>

#include <csignal>

#include "error/try.h"
#include "fs/path.h"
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

}  // namespace child_process
