#pragma once

#include <optional>
#include <string>
#include <vector>

#include "async/child.h"
#include "async/notify.h"
#include "async/spawn.h"
#include "async/task.h"
#include "error/error.h"

namespace launchd {

struct JobDescription {
  std::string label;
  std::vector<std::string> program_arguments;
  bool run_at_load = false;
  bool keep_alive = false;

  static error::Result<JobDescription> read(const std::string& path);
};

// A loaded job, and its program while that runs. Dropping it kills the program.
class Job {
 public:
  explicit Job(JobDescription description);
  Job(const Job&) = delete;

  void kickstart();
  bool signal(int signal) const;  // false while the program does not run
  std::string describe() const;   // as `launchctl list` does, with the process's id while it runs
  // Asks the program to end, and kills it if it does not. It is not started again.
  async::Task<> boot_out();

 private:
  async::Task<> run();
  async::Task<> run_program();

  const JobDescription description_;
  std::optional<async::Child> program_;
  bool is_leaving_ = false;
  async::Notify wanted_;  // somebody has something for the task to do
  async::TaskHandle<> task_;
};

}  // namespace launchd
