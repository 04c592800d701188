#include "platform/descriptor.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

namespace platform {

TEST(Descriptor, NeverTakesThePlaceOfAStandardStream) {
  int child = fork();
  if (child == 0) {
    close(STDOUT_FILENO);
    close(STDERR_FILENO);
    replace_closed_standard_streams();
    auto pipe = open_pipe();
    _exit(pipe->reader.get() > STDERR_FILENO && write(STDOUT_FILENO, "!", 1) == 1 ? 0 : 1);
  }
  int status = -1;
  waitpid(child, &status, 0);
  EXPECT_EQ(status, 0);
}

}  // namespace platform
