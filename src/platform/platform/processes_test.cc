/*
 * Starts real children and checks what the system tells of them: the path of their program, their
 * exit and their group. The group checks count on a TestChild leading a group that has its own id.
 * Children that are to be seen alive sleep far longer than the checks take.
 */
#include "platform/processes.h"

#include <gmock/gmock.h>
#include <poll.h>
#include <unistd.h>

#include <filesystem>

#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "platform/test_child.h"

namespace platform {

using testing::Contains;
using testing::SizeIs;

TEST(Processes, KeepTheirPathUntilTheyAreGone) {
  TemporaryRoot root;
  // The name itself ends in the mark that Linux adds on removal, so after that exactly one mark
  // must be cut.
  std::string program = resolve("/tool (deleted)");
  std::filesystem::copy_file("/bin/sleep", program);
  TestChild child({.program = program, .arguments = {"60"}});
  EXPECT_EQ(executable_path(child.id), program);
  EXPECT_THAT(*process_ids(), Contains(child.id));

  std::filesystem::remove(program);
  EXPECT_EQ(executable_path(child.id), program);

  int id = child.id;
  kill(id, SIGKILL);
  child.wait();
  EXPECT_EQ(executable_path(id), std::nullopt);
}

TEST(Processes, ExitIsSeenWithoutReaping) {
  TestChild child({.program = "/bin/sleep", .arguments = {"60"}});
  auto exit = watch_exit(child.id);
  ASSERT_TRUE(exit);
  pollfd readable = {.fd = exit->get(), .events = POLLIN};
  // With a timeout of 0 this only looks: the child still runs, so nothing is readable.
  EXPECT_EQ(poll(&readable, 1, 0), 0);
  kill(child.id, SIGTERM);
  EXPECT_EQ(poll(&readable, 1, 10'000), 1);

  // The child has exited but keeps its id until wait(), so it still counts in its group. Had the
  // watch reaped it, the group would be empty.
  EXPECT_THAT(*process_group(child.id), testing::ElementsAre(child.id));
  int id = child.id;
  EXPECT_EQ(child.wait(), SIGTERM);
  EXPECT_EQ(watch_exit(id).error(), std::errc::no_such_process);
}

TEST(Processes, GroupHoldsTheChildrenOfAChild) {
  auto output = open_pipe();
  TestChild shell({.program = "/bin/sh",
                   .arguments = {"-c", "sleep 60 & echo started; wait"},
                   .output = output->writer.get()});
  char started;
  // The shell writes only after it has forked the sleep, so from here on both can be counted.
  ASSERT_EQ(read(output->reader.get(), &started, 1), 1);
  EXPECT_THAT(*process_group(shell.id), SizeIs(2));
  // Ends the sleep as well, which would outlive the shell if that alone were killed.
  killpg(shell.id, SIGKILL);
}

}  // namespace platform
