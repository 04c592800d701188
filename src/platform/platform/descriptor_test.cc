#include "platform/descriptor.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace platform {
namespace {

TEST(StandardStreams, LeaveTheirNumbersToNoFile) {
  auto start_without_streams = [] {
    close(STDIN_FILENO);
    close(STDOUT_FILENO);
    open_standard_streams();
    _exit(open("/dev/zero", O_RDONLY) > STDERR_FILENO ? 0 : 1);
  };
  EXPECT_EXIT(start_without_streams(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace platform
