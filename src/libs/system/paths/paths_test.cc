/*
 * Checks the paths while a platform::TemporaryRoot is in place: how the log directory follows the
 * environment, what people are shown, and how directories are created or fail to be.
 */
#include "paths/paths.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <optional>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace paths {
namespace {

class Paths : public testing::Test {
 protected:
  // The environment belongs to the whole process, so a value left behind would move the logs of
  // the next test.
  Paths() { unsetenv("LOGS_DIRECTORY"); }
  ~Paths() override { unsetenv("LOGS_DIRECTORY"); }

  platform::TemporaryRoot root_;
};

TEST_F(Paths, LogsFollowTheEnvironment) {
  // Covers a trailing slash that must not be doubled, an empty value that leaves the bare file
  // name, and a byte that isn't UTF-8, which falls back to the data directory.
  struct Case {
    const char* directory;
    std::string log;
  } cases[] = {
      {nullptr, app_data_path() + "/qzvayl_service_log.txt"},
      {"/var/log/vayl", platform::resolve("/var/log/vayl/qzvayl_service_log.txt")},
      {"logs/", "logs/qzvayl_service_log.txt"},
      {"", "qzvayl_service_log.txt"},
      {"\xff", app_data_path() + "/qzvayl_service_log.txt"},
  };
  for (const auto& [directory, log] : cases) {
    // Null leaves the variable alone, so that case must come first, while it is still unset.
    if (directory) setenv("LOGS_DIRECTORY", directory, 1);
    EXPECT_EQ(app_log_path(), log);
    EXPECT_EQ(snapshots_collection_log_path(),
              app_data_path() + "/qzvayl_snapshots_collection.txt");
    EXPECT_EQ(all_app_log_paths().at("daemon.3.log"), log + ".3");
  }
}

TEST_F(Paths, AreThoseOfAMac) {
  EXPECT_EQ(platform::unresolve(always_on_qlog_buffer_path()),
            "/Library/Application Support/Quorvane/traces/qlogs/always-on-qlog-buffer");
  // The largest number that a std::uint32_t holds.
  EXPECT_EQ(platform::unresolve(diagnostics_bundle_path(4294967295)),
            "/Library/Application Support/Quorvane/vayl-diag-partials/4294967295-bundle.zip");
}

TEST_F(Paths, DirectoriesAreCreatedOnce) {
  // The second round meets directories that exist already.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(create_data_dir());
    EXPECT_EQ(create_qlog_dir(), qlog_path());
    EXPECT_TRUE(std::filesystem::is_directory(qlog_path()));
  }
}

TEST_F(Paths, AFileInTheWayIsAFailure) {
  // The stream below creates a file but no directories, so the parent has to be there first.
  std::filesystem::create_directories(std::filesystem::path(app_data_path()).parent_path());
  std::ofstream(app_data_path()) << "";
  EXPECT_EQ(create_data_dir().error(), std::errc::not_a_directory);
  EXPECT_EQ(create_qlog_dir().error(), std::errc::not_a_directory);
}

}  // namespace
}  // namespace paths
