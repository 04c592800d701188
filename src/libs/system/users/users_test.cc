/*
 * Checks the cleaning of names, the limits of user IDs, and the account list against a direct
 * lookup in the platform's database.
 */
#include "users/users.h"

#include <gmock/gmock.h>

#include "platform/users.h"

using namespace users;

TEST(Users, NamesLoseWhatFileNamesShouldNotHold) {
  EXPECT_EQ(sanitized_name("a.b@example.com"), "abexamplecom");
  EXPECT_EQ(sanitized_name("../x y/"), "xy");
  // Letters and digits of other scripts are kept, not only those of ASCII.
  for (std::string_view name : {"Jürgen_07-b", "李雷", "Ольга٣"})
    EXPECT_EQ(sanitized_name(name), name);
}

TEST(Users, IdsAreReadAsNumbers) {
  EXPECT_EQ(UserId::from_string("+501"), UserId{501});
  EXPECT_EQ(UserId::from_string("4294967295"), UserId{4294967295});
  // Signs, spaces, trailing letters and missing digits all fail, and so does the first number that
  // no longer fits 32 bits.
  for (std::string_view text : {"", "+", "-1", "++1", "+-1", " 1", "1a", "4294967296"})
    EXPECT_EQ(UserId::from_string(text), std::nullopt) << text;
}

TEST(Users, ComeFromTheAccountDatabase) {
  auto nobody = platform::find_user("nobody");
  // Must stop the test on failure, since the account is dereferenced below.
  ASSERT_TRUE(nobody);
  auto users = get_all_users();
  auto found = std::ranges::find(users, "nobody", &User::name);
  ASSERT_NE(found, users.end());
  EXPECT_EQ(found->uid.value, nobody->id);
  EXPECT_EQ(found->app_support_dir, nobody->home + "/Library/Application Support");
  EXPECT_EQ(found->qz_log_dir(), nobody->home + "/Library/Logs/Quorvane");
}
