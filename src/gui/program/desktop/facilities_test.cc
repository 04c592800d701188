/*
 * Drives UserSettings against a real file in a temporary folder, first where storing must fail and
 * then where it must work despite a damaged line.
 */
#include "desktop/facilities.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "fs/temporary_file.h"

namespace desktop {
namespace {

TEST(UserSettings, ForgetWhatTheyCannotStoreAndStoreAgainAfterwards) {
  const auto folder = fs::TemporaryDirectory::create("/tmp", "settings-").value();
  QSettings::setPath(QSettings::IniFormat, QSettings::UserScope,
                     QString::fromStdString(folder.path()));
  const std::filesystem::path place = folder.path() + "/Quorvane";
  // A plain file where the settings' folder belongs keeps Qt from making the folder, even for a
  // user with all rights.
  std::ofstream(place) << "no folder";
  UserSettings settings;
  EXPECT_FALSE(settings.set_string("first", "1"));
  EXPECT_EQ(settings.get_string("first"), std::nullopt);

  std::filesystem::remove(place);
  std::filesystem::create_directory(place);
  // The line without "=" gives a format error, which set_string() does not count as failure.
  std::ofstream(place / "Vayl.ini") << "[General]\nno key\n";
  EXPECT_TRUE(settings.set_string("second", "2"));
  EXPECT_EQ(settings.get_string("second"), "2");
  // The value refused earlier must not slip into the file along with the second one.
  EXPECT_EQ(settings.get_string("first"), std::nullopt);
}

}  // namespace
}  // namespace desktop
