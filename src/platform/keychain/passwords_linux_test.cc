/*
 * Checks the password store in a temporary root: how names become paths, the permissions of the
 * files, replacement, and deletion singly or by account and label.
 */
#include "keychain/passwords.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace keychain {
namespace {

TEST(Passwords, ArePrivateAndStayInTheKeychainWhateverTheirNames) {
  platform::TemporaryRoot root;
  ASSERT_TRUE(set_password("..", "../a", "one"));
  ASSERT_TRUE(set_password("..", "../a", "two"));
  EXPECT_EQ(find_password("..", "../a"), "two");
  // Each dot becomes %2E and the slash %2F. Unescaped, these names would lead out of the folder.
  auto file = platform::resolve("/var/db/platform/keychain/passwords/%2E%2E/%2E%2E%2Fa");
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms(0600));

  EXPECT_TRUE(delete_password("..", "../a"));
  EXPECT_EQ(delete_password("..", "../a").error(), std::errc::no_such_file_or_directory);
  EXPECT_EQ(set_password("service", "", "x").error(), std::errc::invalid_argument);
}

TEST(Passwords, AreDeletedByAccountAndLabel) {
  platform::TemporaryRoot root;
  // Nothing has been stored yet, and that must count as success.
  EXPECT_TRUE(delete_generic_passwords("account"));
  for (auto service : {"one", "two"}) {
    ASSERT_TRUE(set_password(service, "account", "x") && set_password(service, "other", "x"));
  }
  EXPECT_TRUE(delete_generic_passwords("account", "two"));
  EXPECT_TRUE(find_password("one", "account"));
  EXPECT_FALSE(find_password("two", "account"));
  EXPECT_TRUE(delete_generic_passwords("account"));
  EXPECT_FALSE(find_password("one", "account"));
  // The items of the other account keep the folders of both services from being empty, so clearing
  // up after a deletion must leave them alone.
  EXPECT_TRUE(find_password("one", "other"));
}

}  // namespace
}  // namespace keychain
