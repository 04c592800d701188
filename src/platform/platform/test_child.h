// For this module's tests: a child that does not outlive its test.

#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>

#include "platform/spawn.h"

namespace platform {

class TestChild {
 public:
  explicit TestChild(const Command& command) {
    auto child = spawn(command);
    if (child)
      id = *child;
    else
      ADD_FAILURE() << command.program << ": " << child.error().message();
  }
  TestChild(const TestChild&) = delete;
  ~TestChild() {
    if (id <= 0) return;
    kill(id, SIGKILL);
    wait();
  }

  // The raw wait status, once it has exited.
  int wait() {
    int status = -1;
    waitpid(id, &status, 0);
    id = 0;
    return status;
  }

  int id = 0;
};

}  // namespace platform
