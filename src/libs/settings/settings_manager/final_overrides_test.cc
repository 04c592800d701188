/*
 * Runs a settings manager in a temporary root and checks what its overrides do to the effective
 * configuration as time passes, policies change or the manager starts anew. The asynchronous tests
 * make the fixture, start the manager, change something, move the clock and then read
 * configuration() or admin_override_until(). The fixture has to come first, as the manager reads
 * and writes files in the directory it creates. The last test needs no manager: it reads the
 * stored record straight from text.
 */
#include "settings_manager/final_overrides.h"
#include "async/test_sleep.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "record/outcome.h"
#include "settings/field_name.h"
#include "settings/global_configuration.h"
#include "settings/network_policy_settings.h"
#include "settings/queries.h"
#include "settings_manager/mutators.h"
#include "settings_manager/settings_manager.h"

namespace settings_manager {
namespace {

using namespace std::chrono_literals;
using settings::EmergencyDisconnectSource;
using settings::LanAllowType;
using settings::NetworkPolicySettings;
using settings::OperationMode;
using testing::Contains;
using testing::EndsWith;
using testing::Not;
using enum MutateResult;

// Declared before the manager in a test, so that it is destroyed after it. The root is a member
// and thus in place when the constructor's body creates the data directory.
struct FinalOverridesTest {
  platform::TemporaryRoot root;
  events::Capture log{"settings_manager"};

  FinalOverridesTest() { EXPECT_TRUE(paths::create_data_dir()); }
};

// The ends are 90 s, 60 s and 30 s away and so come in the reverse order of the calls. The manager
// has to pick the nearest end anew after each one.
ASYNC_TEST(FinalOverrides, EndByTheirTimers) {
  FinalOverridesTest test;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  auto admin_until = manager.admin_override_until();
  // The locked switch makes the administrator's override visible: it reads as unlocked while the
  // override lasts and as locked again after it.
  EXPECT_EQ(co_await manager.update_api(NetworkPolicySettings{.switch_locked = true}), Applied);

  EXPECT_EQ(co_await manager.pause(90s), Applied);
  EXPECT_EQ(co_await manager.allow_lan_access(LanAllowType::for_duration(60s)), Applied);
  EXPECT_EQ(co_await manager.set_admin_override_for(30s), Applied);
  EXPECT_EQ(configuration.latest()->unpause_time.remaining(), 90s);
  EXPECT_EQ(configuration.latest()->lan_access_time.remaining(), 60s);
  EXPECT_FALSE(configuration.latest()->switch_locked);
  EXPECT_EQ(admin_until.latest(), async::continuous_after(30s));

  // The test clock has not moved during the calls above, or the remaining times would not be
  // exact. All three ends therefore count from this instant.
  auto start = async::now();
  EXPECT_TRUE(co_await admin_until.changed());
  EXPECT_EQ(async::now(), start + 30s);
  EXPECT_EQ(admin_until.latest(), std::nullopt);
  // This also marks the configuration as seen, so that the next changed() waits for the end at 60
  // s and does not return for the one at 30 s.
  EXPECT_TRUE(configuration.latest()->switch_locked);
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now(), start + 60s);
  EXPECT_TRUE(configuration.latest()->lan_access_time.is_none());
  EXPECT_TRUE(co_await configuration.changed());
  EXPECT_EQ(async::now(), start + 90s);
  EXPECT_TRUE(configuration.latest()->unpause_time.is_none());
  for (auto line : {"Admin override expired, reverting back.", "LAN Access expired, reverting.",
                    "Pause expired, unpausing."}) {
    // Times(1) also rules out that one end is logged twice, by expired() and by check_timers(),
    // which run() calls after it.
    EXPECT_THAT(test.log.lines(), Contains(EndsWith(line)).Times(1));
  }
}

// A wake-up ends them at once. Without a message of that they end soon.
ASYNC_TEST(FinalOverrides, EndWhileTheMacSleeps) {
  FinalOverridesTest test;
  auto manager = co_await VaylSettingsManager::start({});
  const auto configuration = manager.configuration();
  // The first round leaves no override behind, so the second can use the same manager.
  for (bool is_told : {true, false}) {
    EXPECT_EQ(co_await manager.pause(1h), Applied);
    EXPECT_EQ(co_await manager.allow_lan_access(LanAllowType::for_duration(30min)), Applied);
    EXPECT_EQ(co_await manager.set_admin_override_for(24h), Applied);
    async::let_system_sleep(16h);
    // Together 23 h 59 min: the pause and the LAN access are long over, the 24 h of the
    // administrator's override are not. The two minutes of sleep below take it to 24 h 1 min.
    co_await async::sleep(8h - 1min);
    EXPECT_NE(manager.admin_override_until().value(), std::nullopt);

    async::let_system_sleep(2min);
    if (is_told) {
      EXPECT_EQ(co_await manager.end_expired_overrides(), Applied);
    } else {
      // Nobody reports the wake-up here. The manager has to notice on its own, and gets little
      // more than a second for it.
      co_await async::sleep(1100ms);
    }
    EXPECT_EQ(manager.admin_override_until().value(), std::nullopt);
    EXPECT_TRUE(configuration.value()->unpause_time.is_none());
    EXPECT_TRUE(configuration.value()->lan_access_time.is_none());
  }
}

ASYNC_TEST(FinalOverrides, ANewEndReplacesTheOld) {
  FinalOverridesTest test;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_EQ(co_await manager.pause(10s), Applied);
  // A pause of zero has no end, while LAN access for zero seconds, further down, ends the access.
  // An absent duration ends the pause.
  EXPECT_EQ(co_await manager.pause(0s), Applied);
  EXPECT_EQ(co_await manager.allow_lan_access(LanAllowType::for_duration(10s)), Applied);
  EXPECT_EQ(co_await manager.allow_lan_access(LanAllowType::until_reconnect()), Applied);
  // Far beyond the first 10 s: an end that was replaced but still waited for would show here.
  co_await async::sleep(24h);
  EXPECT_TRUE(configuration.value()->unpause_time.is_indefinite());
  EXPECT_TRUE(configuration.value()->lan_access_time.is_indefinite());
  EXPECT_EQ(co_await manager.pause({}), Applied);
  EXPECT_EQ(co_await manager.allow_lan_access(LanAllowType::for_duration(0s)), Applied);
  EXPECT_TRUE(configuration.value()->unpause_time.is_none());
  EXPECT_TRUE(configuration.value()->lan_access_time.is_none());
  // An override that is replaced or taken back does not count as expired.
  EXPECT_THAT(test.log.lines(), Not(Contains(testing::HasSubstr("expired"))));
}

ASYNC_TEST(FinalOverrides, ADeviceStaysOnWhenAPolicyLiftsItsLock) {
  FinalOverridesTest test;
  // An optional, so that a second manager can take its place; the lambdas reach the current one
  // through their reference.
  std::optional manager = co_await VaylSettingsManager::start({});
  const auto is_on = [&] { return settings::is_switched_on(*manager->configuration().value()); };
  const auto source_of_lock = [&] {
    return manager->sources().value().at(settings::FieldName::SwitchLocked);
  };
  const auto lock = [&](bool locked, std::optional<std::uint64_t> auto_connect = {}) {
    return manager->update_api(
        NetworkPolicySettings{.switch_locked = locked, .auto_connect = auto_connect});
  };
  EXPECT_FALSE(is_on());
  EXPECT_EQ(co_await lock(true), Applied);
  EXPECT_EQ(source_of_lock(), settings::SettingsSource::NetworkPolicy);
  EXPECT_TRUE(is_on());
  // By now merge() has stored the switch as the user's own, through switch_on_with_lock(). That is
  // why the new manager still finds the device on when the lock is gone.
  manager = co_await VaylSettingsManager::start({});  // the policy changes while the Mac is off
  EXPECT_EQ(co_await lock(false), Applied);
  EXPECT_TRUE(is_on());
  EXPECT_EQ(co_await manager->update_user_prefs_with(set_always_on(false)), Applied);
  EXPECT_FALSE(is_on());

  // A pause from before the lock does not switch it off either.
  EXPECT_EQ(co_await lock(false, 3600), Applied);
  // The pause is still running when the lock comes. merge() ends it once the lock is lifted
  // without an administrator's override; otherwise the device would be off for the rest of the
  // hour.
  EXPECT_EQ(co_await manager->pause(1h), Applied);
  EXPECT_EQ(co_await lock(true, 3600), Applied);
  EXPECT_EQ(co_await lock(false, 3600), Applied);
  EXPECT_TRUE(is_on());

  // Whoever disconnects with an override code stays disconnected.
  EXPECT_EQ(co_await lock(true), Applied);
  // While the override lasts the switch is not locked, so the user can switch off. That choice is
  // kept: neither lifting the lock underneath nor ending the override afterwards may switch the
  // device on.
  EXPECT_EQ(co_await manager->set_admin_override_for(1h), Applied);
  EXPECT_EQ(source_of_lock(), settings::SettingsSource::Override);
  EXPECT_EQ(co_await manager->update_user_prefs_with(set_always_on(false)), Applied);
  EXPECT_EQ(co_await lock(false), Applied);
  EXPECT_FALSE(is_on());
  EXPECT_EQ(co_await manager->set_admin_override_for(std::nullopt), Applied);
  EXPECT_FALSE(is_on());
}

async::Task<> pause_while_the_calendar_jumps(async::Runtime* runtime) {
  FinalOverridesTest test;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  EXPECT_EQ(co_await manager.pause(1h), Applied);
  co_await async::sleep(29min);
  // Only the calendar moves, two days ahead and later four days back. The pause has used 29 + 15 +
  // 15 = 59 minutes by the check below, which leaves one.
  runtime->set_wall_time(async::wall_now() + 48h);
  co_await async::sleep(15min);
  runtime->set_wall_time(async::wall_now() - 96h);
  co_await async::sleep(15min);
  // This update makes the manager check its timers and merge anew, so an end kept as a calendar
  // time would go wrong here.
  EXPECT_EQ(co_await manager.update_user_prefs_with(set_always_on(true)), Applied);
  EXPECT_EQ(configuration.value()->unpause_time.remaining(), 1min);
  co_await async::sleep(2min);
  EXPECT_TRUE(configuration.value()->unpause_time.is_none());
}

// Builds its runtime itself, because the coroutine needs the runtime to move the calendar.
TEST(FinalOverrides, DoNotFollowTheCalendar) {
  async::Runtime runtime({.test_clock = true});
  runtime.block_on(pause_while_the_calendar_jumps(&runtime));
}

ASYNC_TEST(FinalOverrides, APauseFollowsAutoConnect) {
  FinalOverridesTest test;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  auto set_auto_connect = [&](std::optional<std::uint64_t> seconds, bool locked = false) {
    return manager.update_api(
        NetworkPolicySettings{.switch_locked = locked, .auto_connect = seconds});
  };
  auto pause = [&] { return configuration.value()->unpause_time; };

  EXPECT_EQ(co_await set_auto_connect(600), Applied);
  // The pause starts here, at 0 s. At 100 s a limit of 300 s leaves 200 s; at 150 s one of 1000 s
  // leaves 850 s.
  EXPECT_EQ(co_await manager.pause(600s), Applied);
  co_await async::sleep(100s);
  EXPECT_EQ(co_await set_auto_connect(300), Applied);
  EXPECT_EQ(pause().remaining(), 200s);
  co_await async::sleep(50s);
  EXPECT_EQ(co_await set_auto_connect({}), Applied);
  EXPECT_TRUE(pause().is_indefinite());
  EXPECT_EQ(co_await set_auto_connect(1000), Applied);  // still counted from the start
  EXPECT_EQ(pause().remaining(), 850s);
  // Under a lock merge() passes on no duration, so the pause loses its end although auto_connect
  // is 900. It gets that far because auto_connect has changed as well; with the lock alone it
  // returns earlier.
  EXPECT_EQ(co_await set_auto_connect(900, true), Applied);
  EXPECT_TRUE(pause().is_indefinite());

  EXPECT_FALSE(settings::is_switched_on(*configuration.value()) &&
               !configuration.value()->switch_locked);
  // The 150 s since the start are used up, and the lock goes too, so nothing of the pause is left.
  EXPECT_EQ(co_await set_auto_connect(150), Applied);
  EXPECT_TRUE(pause().is_none());
  EXPECT_TRUE(settings::is_switched_on(*configuration.value()));
}

ASYNC_TEST(FinalOverrides, TheModeIsOverriddenWhileThatIsAllowed) {
  FinalOverridesTest test;
  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  NetworkPolicySettings policy{.allow_mode_switch = true};
  EXPECT_EQ(co_await manager.update_api(policy), Applied);
  EXPECT_EQ(co_await manager.set_operation_mode_final_override(OperationMode::DnsOverTls), Applied);
  // Neither an unrelated change nor the passing of a day ends the override, as it has no timer.
  EXPECT_EQ(co_await manager.update_user_prefs_with(set_gateway_id("abc")), Applied);
  co_await async::sleep(24h);
  EXPECT_EQ(configuration.latest()->operation_mode, OperationMode::DnsOverTls);

  policy.allow_mode_switch.reset();
  EXPECT_EQ(co_await manager.update_api(policy), Applied);
  // The policy is answered first. publish() just notes that the override is over, and
  // next_update() removes it with a transaction of its own, so the test has to wait for the mode.
  EXPECT_TRUE(co_await async::timeout(1s, configuration.wait_for([](const auto& current) {
    return current->operation_mode == OperationMode::Vayl;
  })));
}

ASYNC_TEST(FinalOverrides, AnEmergencyGoesBeforeTheAdministratorAndOutlivesTheProcess) {
  FinalOverridesTest test;
  settings::EmergencyDisconnectUpdate order{.disconnect = true,
                                            .source = EmergencyDisconnectSource::External,
                                            .active_sources = {EmergencyDisconnectSource::Api}};
  {
    // This manager lives until the end of the block, and with it whatever is not stored.
    auto manager = co_await VaylSettingsManager::start({});
    auto until = manager.admin_override_until();
    EXPECT_EQ(co_await manager.set_admin_override_for(1h), Applied);
    EXPECT_EQ(co_await manager.update_emergency_disconnect(order), Applied);
    EXPECT_EQ(until.value(), std::nullopt);
    EXPECT_TRUE(manager.configuration().value()->switch_locked);

    // The administrator may decide otherwise, until there is news.
    EXPECT_EQ(co_await manager.set_admin_override_for(1h), Applied);
    // The same order again is no news and leaves the override alone. With another timestamp, as
    // below, it is news and ends the override.
    EXPECT_EQ(co_await manager.update_emergency_disconnect(order), Applied);
    EXPECT_NE(until.value(), std::nullopt);
    EXPECT_FALSE(manager.configuration().value()->switch_locked);
    order.timestamp = timing::DateTime(timing::WallTime(1s));
    EXPECT_EQ(co_await manager.update_emergency_disconnect(order), Applied);
    EXPECT_EQ(until.value(), std::nullopt);
    // Set to show, with the second manager, that a pause is not stored.
    EXPECT_EQ(co_await manager.pause(1h), Applied);
  }

  auto manager = co_await VaylSettingsManager::start({});
  auto configuration = manager.configuration();
  CO_ASSERT(configuration.value()->emergency_disconnect);
  EXPECT_EQ(configuration.value()->emergency_disconnect->active_sources.to_form(), 3);
  EXPECT_EQ(configuration.value()->emergency_disconnect->poll_interval, 4h);
  EXPECT_TRUE(configuration.value()->switch_locked);
  EXPECT_TRUE(configuration.value()->unpause_time.is_none());

  EXPECT_EQ(co_await manager.set_admin_override_for(1h), Applied);
  // An order that no longer disconnects does not end the override. It clears the active sources,
  // although the update still lists one.
  order.disconnect = false;
  EXPECT_EQ(co_await manager.update_emergency_disconnect(order), Applied);
  EXPECT_NE(manager.admin_override_until().value(), std::nullopt);
  EXPECT_TRUE(configuration.value()->emergency_disconnect->active_sources.empty());
  EXPECT_EQ(co_await manager.reset_final_overrides(), Applied);
  EXPECT_EQ(configuration.value()->emergency_disconnect, std::nullopt);
}

TEST(FinalOverrides, AreReadFromTheirFile) {
  using record::rewritten;
  constexpr std::string_view none = R"({"emergency_disconnect":null})";
  // A missing member, an unknown one and the form as a list of values are all read as no order.
  // The text written back holds just the stored member, none of the timed ones.
  for (auto text : {"{}", R"({"emergency_disconnect":null,"other":{"a":1}})", "[null]"}) {
    EXPECT_EQ(rewritten<FinalOverrides>(text), none) << text;
  }
  // A list needs exactly one value, as there is one stored member. An order that lacks members and
  // a key given twice must not pass for no order either.
  for (auto text : {"[]", "[null,null]", "1", R"({"emergency_disconnect":{"disconnect":true}})",
                    R"({"emergency_disconnect":null,"emergency_disconnect":null})"}) {
    EXPECT_NE(rewritten<FinalOverrides>(text), none) << text;
  }
}

}  // namespace
}  // namespace settings_manager
