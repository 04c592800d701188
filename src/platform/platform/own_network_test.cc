/*
 * Checks the guard in an unmarked network, in one made for the root, and in that same one after
 * the root has changed.
 */
#include "platform/own_network.h"

#include <gtest/gtest.h>

#include "platform/temporary_network.h"
#include "platform/temporary_root.h"

namespace platform {
namespace {

TEST(OwnNetwork, IsOnlyTheOneThatIsMarkedForThisRoot) {
  TemporaryRoot root;
  EXPECT_EQ(check_own_network().error(), std::errc::operation_not_permitted);

  TemporaryNetwork network;
  if (!network) GTEST_SKIP() << "making a network needs root's rights";
  EXPECT_TRUE(check_own_network());

  // The network still bears the first root's mark, so it must not pass for the second.
  TemporaryRoot another;
  EXPECT_FALSE(check_own_network());
}

}  // namespace
}  // namespace platform
