// The daemons that the system runs: those described below /Library/LaunchDaemons.

#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "async/task.h"
#include "async/task_set.h"
#include "async/unix_socket.h"
#include "error/error.h"

namespace launchd {

class Job;

// Knows the keys Label, ProgramArguments, RunAtLoad and KeepAlive (as a boolean), and gives a
// program that it ends 20 seconds. launchctl (system_tools) talks to it over a socket: it writes
// its words, a line each, and is answered with its exit status and a text. For one thread.
class Jobs {
 public:
  Jobs();
  Jobs(const Jobs&) = delete;
  ~Jobs();

  // Loads the jobs of that folder, and serves launchctl until it is dropped.
  async::Task<error::Error> run();
  // Ends all programs, as the system does when it shuts down.
  async::Task<> stop();

 private:
  struct Answer {
    int status = 0;
    std::string text;
  };
  using Words = std::vector<std::string>;

  async::Task<> serve(async::UnixStream client);
  static Answer check_process(const Words& words);
  async::Task<Answer> execute(Words words);
  Answer bootstrap(const std::string& path);
  async::Task<Answer> boot_out(std::string label);

  std::map<std::string, std::shared_ptr<Job>> jobs_;  // by label
  async::TaskSet<> clients_;
};

}  // namespace launchd
