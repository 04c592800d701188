#include "platform/users.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace platform {

TEST(Users, AreFoundByNameAndId) {
  auto nobody = find_user("nobody");
  ASSERT_TRUE(nobody);
  EXPECT_NE(nobody->id, 0);
  EXPECT_EQ(find_user(nobody->id)->name, "nobody");
  EXPECT_THAT(all_users(), testing::Contains(testing::Field(&User::name, "nobody")));
  EXPECT_FALSE(find_user("no such user"));
}

TEST(Users, ConsoleBelongsToWhoeverIsLoggedIn) {
  TemporaryRoot root;
  EXPECT_EQ(console_user(), std::nullopt);

  std::filesystem::create_directory(resolve("/dev"));
  std::string console = resolve("/dev/console");
  std::ofstream(console).flush();
  if (getuid() == 0) {
    EXPECT_EQ(console_user(), std::nullopt);
    ASSERT_EQ(chown(console.c_str(), 501, -1), 0);
    EXPECT_EQ(console_user(), 501);
  } else {
    EXPECT_EQ(console_user(), getuid());
  }

  std::filesystem::rename(console, console + "2");
  std::filesystem::create_symlink(console + "2", console);
  EXPECT_FALSE(console_user());
}

}  // namespace platform
