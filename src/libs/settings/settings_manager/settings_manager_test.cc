/*
 * Runs the manager on real files under a temporary root and checks what its callers, its
 * subscribers and the disk get to see. A test first creates Files, since the paths depend on the
 * root, then writes the files of some layers and starts a manager. After an operation it compares
 * the configuration, the source that a field came from, or the text on disk. Dropping one manager
 * and starting another on the same root plays a restart, which shows what was stored and what
 * lived in memory only.
 */
#include "settings_manager/settings_manager.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "async/join.h"
#include "async/task_set.h"
#include "async/testing.h"
#include "events/capture.h"
#include "fs/atomic_write.h"
#include "fs/file.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "settings/field_name.h"
#include "settings/global_configuration.h"
#include "settings/network_defaults.h"
#include "settings/network_policy_settings.h"
#include "settings_manager/mutators.h"

namespace settings_manager {
namespace {

using namespace std::chrono_literals;
using settings::FieldName;
using settings::SettingsSource;
using testing::AllOf;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using enum MutateResult;

// The order of the members matters: they are initialised from top to bottom, so the root is in
// place before the paths are asked for, and the constructor's body creates the data directory
// last.
struct Files {
  platform::TemporaryRoot root;
  std::string user_file = paths::app_settings_path();
  std::string consumer_file = paths::consumer_specific_settings_path();
  std::string overrides_file = paths::final_overrides_settings_path();

  Files() { EXPECT_TRUE(paths::create_data_dir()); }
};

void write(const std::string& path, std::string_view text) {
  EXPECT_TRUE(fs::atomic_write_with(path, text));
}

// Any failure to read gives "missing", so a folder or a link in the file's place looks the same as
// no file.
std::string read(const std::string& path) {
  return fs::read_to_string_nofollow(path).value_or("missing");
}

bool is_private(const std::string& path) {
  return std::filesystem::status(path).permissions() == std::filesystem::perms(0600);
}

// A field that is absent from the map counts as NotSet, so tests need not tell the two apart.
SettingsSource source(const VaylSettingsManager& manager, FieldName name) {
  auto sources = manager.sources().value();
  auto found = sources.find(name);
  return found == sources.end() ? SettingsSource::NotSet : found->second;
}

ASYNC_TEST(SettingsManager, StartsWithoutAnyFile) {
  Files files;
  events::Capture log("settings_manager");
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration().value();
  // LosesNoChangeOfManyTasks counts on these 14 default domains too.
  EXPECT_EQ(configuration->fallback_domains.size(), 14u);
  EXPECT_EQ(source(manager, FieldName::FallbackDomains), SettingsSource::Default);
  EXPECT_EQ(source(manager, FieldName::SwitchLocked), SettingsSource::Default);
  EXPECT_EQ(source(manager, FieldName::Organization), SettingsSource::NotSet);
  EXPECT_THAT(manager.mdm_configs().value(), testing::IsEmpty());
  EXPECT_EQ(manager.admin_override_until().value(), std::nullopt);
  for (auto line : {"User preferences", "Consumer preferences", "Final override settings"}) {
    EXPECT_THAT(log.lines(),
                Contains(StartsWith("INFO settings_manager::layer_file: " + std::string(line) +
                                    " not loaded e=No such file or directory")));
  }
  EXPECT_THAT(log.lines(), Not(Contains(HasSubstr("policy file is"))));
  // Starting alone writes no preferences; the first change does.
  EXPECT_EQ(read(files.user_file), "missing");
}

// Three kinds of unusable file: JSON that breaks off, a symbolic link, and an array where an
// object belongs. The device is not registered here, so nothing is moved away or replaced;
// ConnectsARegisteredDeviceWhoseSettingsAreLost has the other case.
ASYNC_TEST(SettingsManager, LeavesFilesAloneThatItCannotRead) {
  Files files;
  write(files.user_file, R"({"gateway_id": "lost", )");
  // The link's target is valid and would set the protocol, so only the link itself can be the
  // reason that the source stays NotSet.
  write(files.user_file + ".link", R"({"tunnel_protocol": "wireguard"})");
  std::filesystem::create_symlink(files.user_file + ".link", files.consumer_file);
  write(files.overrides_file, "[]");
  auto manager = co_await VaylSettingsManager::start({});
  EXPECT_EQ(manager.configuration().value()->gateway_id, std::nullopt);
  EXPECT_EQ(source(manager, FieldName::VaylTunnelProtocol), SettingsSource::NotSet);
  EXPECT_EQ(read(files.user_file), R"({"gateway_id": "lost", )");
  EXPECT_EQ(read(files.overrides_file), "[]");
}

ASYNC_TEST(SettingsManager, SkipsOnlyTheValuesThatItCannotRead) {
  Files files;
  // One unknown name and one value of the wrong type stand among good ones. The good ones,
  // always_on and gateway_id, must still take effect.
  write(files.user_file, R"({"version": 1, "always_on": true, "families": "something_new",
                             "gateway_id": "abc", "organization": ["of", "tomorrow"]})");
  write(files.consumer_file, R"({"operation_mode": ["tomorrow's"], "enforce_routes": true})");
  events::Capture log("settings_manager");
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_TRUE(configuration.value()->always_on);
  EXPECT_EQ(configuration.value()->gateway_id, "abc");
  EXPECT_NE(source(manager, FieldName::OperationMode), SettingsSource::ConsumerOverrides);
  EXPECT_EQ(source(manager, FieldName::EnforceRoutes), SettingsSource::ConsumerOverrides);
  for (auto key : {"families", "organization", "operation_mode"})
    EXPECT_THAT(log.lines(), Contains(AllOf(StartsWith("WARN"), HasSubstr(key))));

  // The file has a version already, but its organisation could not be read. The upgrade therefore
  // still fills it in, and the write that follows must keep the gateway that was readable.
  EXPECT_EQ(co_await manager.upgrade_user_prefs(settings::Organization{"acme"}), Applied);
  EXPECT_EQ(configuration.value()->organization, settings::Organization{"acme"});
  EXPECT_THAT(read(files.user_file), HasSubstr("abc"));
}

// Nobody knows then whether its user had switched the device off.
ASYNC_TEST(SettingsManager, ConnectsARegisteredDeviceWhoseSettingsAreLost) {
  // An empty file, JSON that breaks off, a byte that is not UTF-8, the wrong type, and a folder.
  // Each round has a root of its own, so no damage carries over to the next.
  for (std::string_view damage : {"", R"({"always_on": fal)", "\xff", "[]", "a folder"}) {
    Files files;
    if (damage == "a folder") {
      // The entry inside keeps the folder from being replaced by simply renaming a file over it.
      std::filesystem::create_directories(files.user_file + "/occupied");
    } else {
      write(files.user_file, damage);
    }
    // Without a registration the damage changes nothing: always_on keeps its default, false.
    EXPECT_FALSE((co_await VaylSettingsManager::start({})).configuration().value()->always_on);

    write(paths::system_reg_config_path(), "{}");
    // The second start must come to the same result, although the first has already dealt with the
    // damaged file.
    for (int start = 0; start < 2; ++start) {
      auto manager = co_await VaylSettingsManager::start({});
      EXPECT_TRUE(manager.configuration().value()->always_on) << damage;
    }
    // What was damaged is kept under another name. A folder has a folder's permissions, so the
    // check for 0600 is for files only.
    EXPECT_TRUE(std::filesystem::exists(files.user_file + ".damaged"));
    if (damage != "a folder") EXPECT_TRUE(is_private(files.user_file + ".damaged"));

    auto manager = co_await VaylSettingsManager::start({});
    // Once the user has chosen again, the choice counts: a further start must not switch the
    // device on because of the old damage.
    EXPECT_EQ(co_await manager.update_user_prefs_with(set_always_on(false)), Applied);
    EXPECT_FALSE((co_await VaylSettingsManager::start({})).configuration().value()->always_on);
  }
}

// The file is valid JSON with a version, and only the names of two keys are wrong. On a registered
// device the lost always_on must count as on, and the lost organisation must be open for the
// upgrade to fill in.
ASYNC_TEST(SettingsManager, MissesASettingWhoseKeyIsDamaged) {
  Files files;
  write(files.user_file, R"({"version": 1, "alwa9s_on": true, "orgonization": "acme"})");
  write(paths::system_reg_config_path(), "{}");
  auto manager = co_await VaylSettingsManager::start({});
  EXPECT_TRUE(manager.configuration().value()->always_on);
  EXPECT_EQ(co_await manager.upgrade_user_prefs(settings::Organization{"acme"}), Applied);
  EXPECT_EQ(manager.configuration().value()->organization, settings::Organization{"acme"});
}

// Goes through the layers from strong to weak by giving one field in several of them. The user's
// file says DnsOverHttps and the consumer's DnsOverTls, so the consumer's wins.
ASYNC_TEST(SettingsManager, TheStrongerLayerWins) {
  Files files;
  write(files.user_file, R"({"gateway_id": "user's", "operation_mode": "DnsOverHttps"})");
  write(files.consumer_file, R"({"operation_mode": "DnsOverTls"})");
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_EQ(configuration.value()->operation_mode, settings::OperationMode::DnsOverTls);
  EXPECT_EQ(source(manager, FieldName::OperationMode), SettingsSource::ConsumerOverrides);

  // The gateway of an organisation that may be left is only a default.
  settings::NetworkPolicySettings policy{.gateway_id = "organisation's",
                                         .support_url = "https://help.example",
                                         .auto_connect = 0,
                                         .organization = settings::Organization{"acme"}};
  // allowed_to_leave is not set yet. The organisation and auto_connect then have no effect at all,
  // while the support URL applies as network policy.
  EXPECT_EQ(co_await manager.update_api(policy), Applied);
  EXPECT_EQ(configuration.value()->gateway_id, "user's");
  EXPECT_EQ(configuration.value()->organization, std::nullopt);
  EXPECT_EQ(configuration.value()->auto_connect, std::nullopt);
  EXPECT_EQ(source(manager, FieldName::SupportUrl), SettingsSource::NetworkPolicy);
  // Takes the user's gateway away, which uncovers the policy's gateway as a registration default.
  EXPECT_EQ(co_await manager.update_user_prefs_with(start_anew()), Applied);
  EXPECT_EQ(configuration.value()->gateway_id, "organisation's");
  EXPECT_EQ(source(manager, FieldName::GatewayId), SettingsSource::RegistrationDefaults);

  // From here on the same policy has full force: its organisation counts, and its gateway moves
  // from RegistrationDefaults to NetworkPolicy.
  policy.allowed_to_leave = false;
  EXPECT_EQ(co_await manager.update_api(policy), Applied);
  EXPECT_EQ(configuration.value()->organization, settings::Organization{"acme"});
  EXPECT_EQ(source(manager, FieldName::GatewayId), SettingsSource::NetworkPolicy);
  // An update replaces the whole policy instead of merging into it, so a field that is gone from
  // the policy is gone from the configuration.
  policy.gateway_id.reset();
  EXPECT_EQ(co_await manager.update_api(policy), Applied);
  EXPECT_EQ(configuration.value()->gateway_id, std::nullopt);

  // No other layer gives this field, so the default of the device API shows through.
  EXPECT_EQ(co_await manager.update_network_defaults({.split_config = settings::SplitConfig()}),
            Applied);
  EXPECT_EQ(source(manager, FieldName::SplitConfig), SettingsSource::ApiDefaults);
}

ASYNC_TEST(SettingsManager, KeepsWhatTheUserSets) {
  Files files;
  {
    // This manager ends with the block, so the values checked after it come from the files.
    auto manager = co_await VaylSettingsManager::start({});
    EXPECT_EQ(co_await manager.update_user_prefs_with(set_gateway_id("abc")), Applied);
    EXPECT_EQ(co_await manager.update_user_prefs_with(set_trusted_ssid("home")), Applied);
    EXPECT_EQ(co_await manager.update_consumer_prefs_with(
                  set_tunnel_protocol(settings::VaylTunnelProtocol::Wireguard)),
              Applied);
    EXPECT_EQ(co_await manager.set_doh_mss_clamp_final_override(false), Applied);
    EXPECT_FALSE(manager.configuration().value()->enable_doh_mss_clamp);
  }
  EXPECT_EQ(read(files.consumer_file), "{\n  \"tunnel_protocol\": \"wireguard\"\n}");
  // The clamp's override is not in the file. It held in the first manager, and after the restart
  // the setting is true again.
  EXPECT_EQ(read(files.overrides_file), "{\n  \"emergency_disconnect\": null\n}");

  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_EQ(configuration.value()->gateway_id, "abc");
  EXPECT_EQ(configuration.value()->disable_for_networks, std::set<std::string>{"home"});
  EXPECT_EQ(configuration.value()->vayl_tunnel_protocol, settings::VaylTunnelProtocol::Wireguard);
  EXPECT_TRUE(configuration.value()->enable_doh_mss_clamp);

  // Empties the consumer's file and drops the user's gateway, but sets the organisation that it is
  // given. The full reset below removes that as well.
  EXPECT_EQ(co_await manager.reset_settings_from_consumer(settings::Organization{"acme"}), Applied);
  EXPECT_EQ(read(files.consumer_file), "{}");
  EXPECT_EQ(configuration.value()->gateway_id, std::nullopt);
  EXPECT_EQ(configuration.value()->organization, settings::Organization{"acme"});
  EXPECT_EQ(co_await manager.reset(), Applied);
  EXPECT_EQ(configuration.value()->organization, std::nullopt);
}

// The user sets three things while no organisation is known. When one comes into force, the
// endpoint and the tunnel protocol are dropped, and always_on stays.
ASYNC_TEST(SettingsManager, DropsWhatUsersMayNotSetWhenAnOrganisationComesIntoForce) {
  Files files;
  {
    auto manager = co_await VaylSettingsManager::start({});
    EXPECT_EQ(co_await manager.update_user_prefs_with(set_doh_endpoint(ip::Address(192, 0, 2, 1))),
              Applied);
    EXPECT_EQ(co_await manager.update_user_prefs_with(set_always_on(true)), Applied);
    EXPECT_EQ(co_await manager.update_consumer_prefs_with(
                  set_tunnel_protocol(settings::VaylTunnelProtocol::Wireguard)),
              Applied);
  }
  auto policy = "<dict><key>organization</key><string>acme</string></dict>";
  // Written while no manager runs, so the next start has to notice that the organisation is new.
  write(paths::mdm_path_override(), policy);
  {
    auto manager = co_await VaylSettingsManager::start({});
    auto configuration = manager.configuration();
    EXPECT_EQ(configuration.value()->override_doh_endpoint, std::nullopt);
    EXPECT_EQ(configuration.value()->vayl_tunnel_protocol, settings::VaylTunnelProtocol::Masque);
    EXPECT_TRUE(configuration.value()->always_on);

    // The organisation's administrator may still set one of them.
    EXPECT_EQ(co_await manager.update_user_prefs_with(set_doh_endpoint(ip::Address(192, 0, 2, 2))),
              Applied);
  }
  // The first round finds the policy at the start; the second starts without it and gets it later.
  // In both, the endpoint ending in 2, set under this organisation, must survive: a policy that
  // was away for a while does not count as a new organisation.
  for (bool is_policy_late : {false, true}) {
    if (is_policy_late) std::filesystem::remove(paths::mdm_path_override());
    auto manager = co_await VaylSettingsManager::start({});
    write(paths::mdm_path_override(), policy);
    // Reads the file at once, so that the test need not wait for a watcher.
    co_await manager.update_local_policy(std::nullopt);
    EXPECT_EQ(manager.configuration().value()->override_doh_endpoint, ip::Address(192, 0, 2, 2));
  }
}

ASYNC_TEST(SettingsManager, WakesSubscribersOnlyForWhatIsNew) {
  Files files;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  auto sources = manager.sources();
  // Removing a name that is not there answers NotFound and wakes nobody.
  EXPECT_EQ(co_await manager.update_user_prefs_with(clear_trusted_ssid("home")), NotFound);
  EXPECT_FALSE(configuration.has_changed());
  EXPECT_FALSE(sources.has_changed());
  EXPECT_THAT(read(files.user_file), HasSubstr("version"));  // written all the same

  // The same value from another layer.
  EXPECT_EQ(co_await manager.update_user_prefs_with(set_always_on(false)), Applied);
  EXPECT_FALSE(configuration.has_changed());
  EXPECT_TRUE(sources.has_changed());
}

ASYNC_TEST(SettingsManager, WritesLaterWhatItCannotWriteNow) {
  Files files;
  auto manager = co_await VaylSettingsManager::start({});
  // A folder that is not empty stands where the file belongs, so the write fails. The change still
  // takes effect in memory and is answered with Applied; only the log tells of the failure.
  std::filesystem::create_directories(files.user_file + "/occupied");
  events::Capture log("settings_manager");
  EXPECT_EQ(co_await manager.update_user_prefs_with(set_gateway_id("abc")), Applied);
  EXPECT_EQ(manager.configuration().value()->gateway_id, "abc");
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Unable to store local user overrides e=")));

  std::filesystem::remove_all(files.user_file);
  while (read(files.user_file) == "missing") co_await async::sleep(1s);
  EXPECT_THAT(read(files.user_file), HasSubstr("abc"));
}

ASYNC_TEST(SettingsManager, CarriesOldPreferencesOver) {
  Files files;
  write(files.user_file, R"({"operation_mode": "DnsOverTls"})");
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  // The file has no version, so the upgrade sets the organisation. The second call finds one and
  // must keep "acme".
  EXPECT_EQ(co_await manager.upgrade_user_prefs(settings::Organization{"acme"}), Applied);
  EXPECT_EQ(configuration.value()->organization, settings::Organization{"acme"});
  EXPECT_EQ(co_await manager.upgrade_user_prefs(settings::Organization{"other"}), Applied);
  EXPECT_EQ(configuration.value()->organization, settings::Organization{"acme"});

  // The user's mode moves up into the consumer layer. Building again after the user has chosen
  // Vayl must not bring DnsOverTls back.
  EXPECT_EQ(co_await manager.build_consumer_overrides(), Applied);
  EXPECT_EQ(source(manager, FieldName::OperationMode), SettingsSource::ConsumerOverrides);
  EXPECT_EQ(co_await manager.update_consumer_prefs_with(set_mode(settings::OperationMode::Vayl)),
            Applied);
  EXPECT_EQ(co_await manager.build_consumer_overrides(), Applied);
  EXPECT_EQ(configuration.value()->operation_mode, settings::OperationMode::Vayl);
}

// Takes its own copy of the manager, since a coroutine can outlive a reference. The names, such as
// a0 to a9, are different in all tasks, so each addition must raise the count by one.
async::Task<> add_domains(VaylSettingsManager manager, std::string name) {
  for (int i = 0; i < 10; ++i) {
    // Other tasks may add domains between this read and the turn of the mutator, so the list can
    // be out of date by then. Their additions must not get lost through that.
    auto current = manager.configuration().value()->fallback_domains;
    EXPECT_EQ(co_await manager.update_user_prefs_with(
                  add_fallback_domain(name + std::to_string(i), {}, std::move(current))),
              Applied);
  }
}

ASYNC_TEST_ON_THREADS(SettingsManager, LosesNoChangeOfManyTasks) {
  Files files;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  async::TaskSet<> tasks;
  for (auto name : {"a", "b", "c", "d", "e", "f"}) {
    tasks.spawn(name, add_domains(manager, name));
  }
  std::size_t domains = 0;
  // 14 defaults and 6 tasks with 10 domains each make 74.
  while (domains < 14 + 60) {
    // If a domain were lost, no further change would come; the time limit turns that into a
    // failure.
    CO_ASSERT(co_await async::timeout(30s, configuration.changed()));
    // Changes in quick succession may arrive as one, so the count can go from 14 to 17 at once. It
    // must grow at each wake-up, though: an equal or smaller count means a needless wake-up or a
    // lost domain.
    std::size_t before = std::exchange(domains, configuration.latest()->fallback_domains.size());
    EXPECT_GT(domains, before);
  }
}

// The configuration actor follows all channels: they end, and say by that that nothing will change.
ASYNC_TEST(SettingsManager, FinishesWhatWasAskedAndEndsItsChannels) {
  Files files;
  // Optional, so that the test can drop the handle while its tasks go on.
  std::optional manager = co_await VaylSettingsManager::start({});
  auto configuration = manager->configuration();
  auto until = manager->admin_override_until();
  EXPECT_EQ(co_await manager->set_admin_override_for(1h), Applied);

  std::vector<async::TaskHandle<Answer>> changes;
  for (int i = 0; i < 20; ++i) {
    // The value flips from one change to the next, true for even numbers.
    changes.push_back(
        async::spawn("change", manager->update_user_prefs_with(set_disable_wifi(i % 2 == 0))));
  }
  // This resets the optional and so destroys the handle. The settings' own reset would be
  // manager->reset().
  manager.reset();
  for (auto& each : changes) EXPECT_EQ(*co_await each.wait(), Applied);
  // Passes over the changes still unseen, until false says that the channel has ended.
  while (co_await configuration.changed()) {
  }
  // The receiver is older than the override, so that change is still new to it.
  EXPECT_TRUE(co_await until.changed());
  EXPECT_FALSE(co_await until.changed());  // the timer of the override does not keep it open
}

}  // namespace
}  // namespace settings_manager
