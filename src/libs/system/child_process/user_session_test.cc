/*
 * Compares the built command word by word and checks both refusals; nothing is started, so it
 * needs neither root nor a logged-in user.
 */
#include "child_process/user_session.h"

#include <gmock/gmock.h>

namespace child_process {
namespace {

TEST(UserSession, RunsAProgramAsItsUser) {
  auto command = command_as_user(501, "/usr/bin/open");
  ASSERT_TRUE(command);
  EXPECT_EQ(command->program, "/bin/launchctl");
  EXPECT_THAT(command->arguments, testing::ElementsAre("asuser", "501", "/usr/bin/sudo", "-n", "-H",
                                                       "-u", "#501", "--", "/usr/bin/open"));
  EXPECT_EQ(command_as_user(0, "/bin/ls").error(), UserSessionError::RootUser);
  // Without its leading slash the path is refused, though the user is acceptable.
  EXPECT_EQ(command_as_user(501, "bin/ls").error(), UserSessionError::NonAbsoluteExecutablePath);
}

}  // namespace
}  // namespace child_process
