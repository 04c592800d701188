#include "settings_manager/mdm_watcher.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <filesystem>

#include "async/testing.h"
#include "events/capture.h"
#include "fs/atomic_write.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"
#include "settings_manager/mutators.h"
#include "settings_manager/settings_manager.h"

namespace settings_manager {
namespace {

using namespace std::chrono_literals;
using settings::NamedConfig;
using settings::Organization;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using enum MutateResult;

using Url = std::optional<std::string>;

std::string policy(std::string_view support_url, std::string_view more = "") {
  return "<dict><key>support_url</key><string>" + std::string(support_url) + "</string>" +
         std::string(more) + "</dict>";
}

struct Policies {
  platform::TemporaryRoot root;
  events::Capture log{"settings_manager"};
  std::string override = paths::mdm_path_override();
  std::string preferences = paths::mdm_path();

  Policies() { EXPECT_TRUE(fs::create_dir_all_safe(*fs::parent_directory(preferences))); }
  static void write(const std::string& path, std::string_view text) {
    EXPECT_TRUE(fs::atomic_write_with(path, text));
  }
  auto count(std::string_view text) const {
    return std::ranges::count_if(log.lines(),
                                 [&](const auto& line) { return line.contains(text); });
  }
};

ASYNC_TEST(MdmWatcher, ReadsAFileThatHasBeenQuiet) {
  Policies files;
  EXPECT_TRUE(paths::create_data_dir());
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  co_await async::sleep(1h);
  EXPECT_EQ(files.count("mdm_path updated"), 0);

  for (auto url : {"a", "b", "c"}) {
    files.write(files.override, policy(url));
    co_await async::sleep(9s);
  }
  EXPECT_FALSE(configuration.has_changed());
  auto last = async::now();
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now() - last, 1s);
  EXPECT_EQ(configuration.latest()->support_url, Url("c"));
  EXPECT_EQ(files.count("mdm_path updated"), 1);
}

ASYNC_TEST(MdmWatcher, FollowsItsOwnSettings) {
  Policies files;
  EXPECT_TRUE(paths::create_data_dir());
  auto with_debounce = [](std::string_view seconds) {
    return policy(seconds, "<key>mdm_file_debounce_secs</key><integer>" + std::string(seconds) +
                               "</integer><key>mdm_file_unavailable_debounce_secs</key><integer>" +
                               std::string(seconds) + "</integer>");
  };
  files.write(files.override, with_debounce("0"));
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_EQ(configuration.value()->support_url, Url("0"));
  files.write(files.override, with_debounce("1000"));
  auto start = async::now();
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now() - start, 1s);

  std::filesystem::remove(files.override);
  start = async::now();
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now() - start, 300s);
  EXPECT_EQ(configuration.latest()->support_url, Url());
  EXPECT_THAT(files.log.lines(),
              Contains(HasSubstr("configured=(Some(1000), Some(1000)) "
                                 "debounce=MdmFileDebounce { changed: 60s, unavailable: 300s }")));
}

ASYNC_TEST(MdmWatcher, AFileThatGoesKeepsItsEffectForAWhile) {
  Policies files;
  files.write(files.preferences, policy("a"));
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_EQ(configuration.value()->support_url, Url("a"));

  std::filesystem::remove(files.preferences);
  co_await async::sleep(15s);
  EXPECT_EQ(files.count("on_unavailable=Retain"), 1);
  files.write(files.preferences, policy("b"));  // it is back in time
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(configuration.latest()->support_url, Url("b"));

  std::filesystem::remove(files.preferences);
  auto start = async::now();
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now() - start, 20s);
  EXPECT_EQ(configuration.latest()->support_url, Url());

  files.write(files.preferences, policy("c"));
  co_await async::sleep(11s);
  std::filesystem::remove(files.preferences);
  EXPECT_TRUE(manager.refresh_mdm());  // the administrator will not wait
  start = async::now();
  configuration.latest();
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now(), start);

  files.write(files.preferences, policy("d"));
  EXPECT_TRUE(co_await configuration.changed());
  configuration.latest();
  files.write(files.preferences, "<dict><key>mistyped</key>");
  start = async::now();
  EXPECT_TRUE(manager.refresh_mdm());
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now() - start, 20s);
}

ASYNC_TEST(MdmWatcher, TheFileOfTheDataDirectoryComesFirst) {
  Policies files;
  files.write(files.preferences, policy("managed"));
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();

  EXPECT_TRUE(paths::create_data_dir());  // it may be missing at first
  files.write(files.override, policy("override"));
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(configuration.latest()->support_url, Url("override"));
  files.write(files.preferences, policy("managed anew"));
  co_await async::sleep(1min);
  EXPECT_EQ(configuration.latest()->support_url, Url("override"));
  std::filesystem::remove(files.override);
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(configuration.latest()->support_url, Url("managed anew"));
}

ASYNC_TEST(MdmWatcher, SurvivesEveryFile) {
  Policies files;
  EXPECT_TRUE(paths::create_data_dir());
  auto put = [&](std::string_view kind) {
    std::filesystem::remove(files.override);
    if (kind == "pipe") {
      EXPECT_EQ(::mkfifo(files.override.c_str(), 0600), 0);
    } else if (kind == "link") {
      files.write(files.override + ".real", policy("linked"));
      std::filesystem::create_symlink(files.override + ".real", files.override);
    } else if (kind == "directory") {
      std::filesystem::create_directory(files.override);
    } else if (kind == "terabyte") {
      files.write(files.override, policy("large"));
      std::filesystem::resize_file(files.override, std::uintmax_t{1} << 40);
    } else if (kind == "nested") {
      std::string text;
      for (int i = 0; i < 1'000'000; ++i) text += "<array>";
      files.write(files.override, text);
    } else {
      files.write(files.override, kind);
    }
  };
  for (auto kind : {"pipe", "link", "directory", "terabyte", "nested", "", "<dict>", "<dict/>"}) {
    SCOPED_TRACE(kind);
    put(kind);
    auto manager = co_await VaylSettingsManager::start({});
    auto configuration = manager.configuration();
    EXPECT_EQ(configuration.value()->support_url, Url());
    std::filesystem::remove(files.override);
    files.write(files.override, policy("good"));
    EXPECT_TRUE(co_await configuration.changed());
    EXPECT_EQ(configuration.latest()->support_url, Url("good"));

    put(kind);
    auto start = async::now();
    EXPECT_TRUE(co_await configuration.changed());
    EXPECT_GE(async::now() - start, 20s);
    EXPECT_EQ(configuration.latest()->support_url, Url());
  }
}

std::string offer(const std::string& name, const std::string& organization) {
  return policy(name, "<key>display_name</key><string>" + name +
                          "</string><key>organization</key><string>" + organization + "</string>");
}
std::string offer(const std::string& name) { return offer(name, name); }

ASYNC_TEST(MdmWatcher, KeepsToTheConfigurationInUse) {
  Policies files;
  EXPECT_TRUE(paths::create_data_dir());
  files.write(files.override, "<array>" + offer("a") + offer("b") + "</array>");
  auto manager =
      co_await VaylSettingsManager::start(MdmConfig(NamedConfig{"b"}, Organization{"b"}));
  auto configuration = manager.configuration();
  auto offered = manager.mdm_configs();
  EXPECT_EQ(configuration.value()->support_url, Url("b"));
  EXPECT_THAT(offered.value(), ElementsAre(MdmConfig(NamedConfig{"a"}, Organization{"a"}),
                                           MdmConfig(NamedConfig{"b"}, Organization{"b"})));

  files.write(files.override, "<array>" + offer("a") + offer("c") + offer("b") + "</array>");
  EXPECT_TRUE(co_await offered.changed());
  EXPECT_EQ(offered.value().size(), 3u);
  co_await async::sleep(1s);
  EXPECT_EQ(configuration.value()->support_url, Url("b"));
  co_await manager.update_local_policy(NamedConfig{"c"});
  EXPECT_EQ(configuration.value()->support_url, Url("c"));
  co_await manager.update_local_policy(NamedConfig{"d"});
  EXPECT_EQ(configuration.value()->support_url, Url("c"));

  files.write(files.override, "<array>" + offer("a") + offer("b") + "</array>");
  co_await async::sleep(11s);
  EXPECT_EQ(configuration.value()->support_url, Url("a"));
}

// Device management removes a profile and installs it again, perhaps with other names.
ASYNC_TEST(MdmWatcher, MovesNobodyToAnotherOrganisation) {
  Policies files;
  EXPECT_TRUE(paths::create_data_dir());
  const auto profile = "<array>" + offer("a") + offer("office", "b") + offer("lab", "b");
  files.write(files.override, profile + "</array>");
  auto manager = co_await VaylSettingsManager::start({});
  co_await manager.update_local_policy(NamedConfig{"lab"});
  EXPECT_EQ(co_await manager.update_user_prefs_with(set_organization({"b"})), Applied);
  auto configuration = manager.configuration();

  const std::pair<std::string, std::string> returns[] = {
      {profile, "lab"}, {"<array>" + offer("a") + offer("workshop", "b"), "workshop"}};
  for (const auto& [returning, chosen] : returns) {
    std::filesystem::remove(files.override);
    co_await async::sleep(40s);
    EXPECT_EQ(configuration.value()->support_url, Url());
    files.write(files.override, returning + "</array>");
    co_await async::sleep(11s);
    EXPECT_EQ(configuration.value()->support_url, Url(chosen));
  }
}

}  // namespace
}  // namespace settings_manager
