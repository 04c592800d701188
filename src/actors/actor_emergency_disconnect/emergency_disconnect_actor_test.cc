/*
 * Runs the actor on a test bus and checks which updates it publishes for given API answers,
 * pushes, settings and file contents. The fixture turns each published message into a line of text
 * and holds the actor's API requests in a queue until a test answers them. A test sets the
 * fixture's fields, calls start once, then alternates between causing an event and taking what was
 * published. The helpers end with a sleep, so that the actor has dealt with the event before the
 * next expectation.
 */
#include "actor_emergency_disconnect/emergency_disconnect_actor.h"

#include <gmock/gmock.h>

#include "actor_configuration/test_device.h"
#include "api_client/testing.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"

namespace actor_emergency_disconnect {
namespace {

using namespace std::chrono_literals;
using async::Task;
using registration::RegistrationState;
using settings_manager::EmergencyDisconnectChanged;
using testing::ElementsAre;
using testing::IsEmpty;
using Source = settings::EmergencyDisconnectSource;

// Signals are weighed by their time, so small numbers suffice: 9 is older than 10.
timing::DateTime at(int second) { return timing::WallTime(std::chrono::seconds(second)); }

RegistrationState enrolled(const std::string& organization) {
  return registration::Registered{std::make_shared<registration::Registration>(
      actor_configuration::registration_with(organization))};
}

// What the fields hold before start is what the actor finds when it starts. Later changes to
// external or configuration reach it through change_settings, while external_says is read afresh
// at each check.
struct Mac {
  Mac() {
    EXPECT_TRUE(paths::create_data_dir());
    // For example "disconnect external [api,external]": the joint order, the source named in the
    // update, and in brackets the sources that order a disconnect.
    bus.fake([this](EmergencyDisconnectChanged message) {
      const auto& update = message.update;
      published.push_back(std::string(update.disconnect ? "disconnect " : "connect ") +
                          std::string(record::display_of(update.source)) + " [" +
                          update.active_sources.to_text() + "]");
    });
    // Requests stay unanswered here until answer() takes them, so a test can also count them or
    // let them grow old.
    bus.fake(
        [this](api_client::ApiActorCommand command) { calls.push_back({std::move(command)}); });
  }

  Task<> start() {
    configuration.external_emergency_signal_settings = external;
    // The watches hand over the first values only, and the configuration is a copy. Later changes
    // have to be sent over the bus.
    bus.add<EmergencyDisconnectActor>(
        async::watch(registration).receiver,
        async::watch(settings::SharedConfiguration(
                         std::make_shared<settings::GlobalConfiguration>(configuration)))
            .receiver,
        [this](auto) { return check(this); });
    bus.start();
    co_await async::sleep(100ms);
  }
  static Task<ExternalSignal> check(Mac* mac) {
    ++mac->checks;
    co_return mac->external_says;
  }

  Task<> change_settings() {
    configuration.external_emergency_signal_settings = external;
    co_await bus::send_update(settings_manager::SettingsChanged{
        std::make_shared<settings::GlobalConfiguration>(configuration)});
    co_await async::sleep(100ms);
  }
  // Answers the oldest waiting request, and needs one to be there. The default interval of 14400
  // seconds is four hours.
  Task<> answer(bool disconnect, int second, int interval = 14400) {
    CO_ASSERT(!calls.empty());
    auto call = std::move(calls.front());
    calls.pop_front();
    call.answer(record::to_json(
        api_endpoints::EmergencyDisconnectResponse{disconnect, at(second), interval}));
    co_await async::sleep(100ms);
  }
  Task<> push(bool disconnect, int second) {
    co_await bus::send_update(notifications::ApiNotificationReceived{{disconnect, at(second)}});
    co_await async::sleep(100ms);
  }
  Task<> write_file(std::string content) {
    EXPECT_TRUE(co_await fs::async_::write(paths::emergency_disconnect_file_path(), content));
    co_await change_settings();  // the clock that jumps does not wait for the watcher
  }
  // Empties the list, so each expectation sees only what came since the last one.
  std::vector<std::string> take() { return std::exchange(published, {}); }

  platform::TemporaryRoot root;
  settings::GlobalConfiguration configuration;
  std::optional<settings::ExternalEmergencyDisconnectConfiguration> external;
  RegistrationState registration = enrolled("acme");
  ExternalSignal external_says = false;
  int checks = 0;
  std::vector<std::string> published;
  std::deque<api_client::FakeApi::Call> calls;
  // Declared last and so destroyed first, while the fields that its fakes write to still exist.
  bus::TestBus bus;
};

// The checker is faked, so address and fingerprint go unused; what counts is the interval, which
// the tests sleep through.
settings::ExternalEmergencyDisconnectConfiguration own_server() {
  return {url::IpUrl::from_text("https://192.0.2.1/").value(), {1, 2, 3}, 60s};
}

ASYNC_TEST(EmergencyDisconnect, IsWhatAnySourceOrders) {
  Mac mac;
  mac.external = own_server();
  co_await mac.start();
  EXPECT_THAT(mac.take(), ElementsAre("connect external []"));
  co_await mac.answer(true, 10);
  EXPECT_THAT(mac.take(), ElementsAre("disconnect api [api]"));
  co_await mac.push(false, 9);  // outdated
  co_await mac.push(true, 10);  // nothing new
  EXPECT_THAT(mac.take(), IsEmpty());

  // The new answer is noticed at the next poll, 60 seconds on.
  mac.external_says = true;
  co_await async::sleep(60s);
  EXPECT_THAT(mac.take(), ElementsAre("disconnect external [api,external]"));
  // Newer than 10, so the API's order is lifted, but the server's still holds and the device stays
  // disconnected.
  co_await mac.push(false, 11);
  EXPECT_THAT(mac.take(), ElementsAre("disconnect external [external]"));

  // A server that fails is asked once more at once, and what it said stays.
  mac.external_says = std::unexpected(ExternalEmergencySignalError{});
  // Counts from here, so that the 2 below are one poll and its repetition.
  mac.checks = 0;
  co_await async::sleep(60s);
  EXPECT_EQ(mac.checks, 2);
  EXPECT_THAT(mac.take(), IsEmpty());
  // Without a server its order goes too, and the API last said connect.
  mac.external.reset();
  co_await mac.change_settings();
  EXPECT_THAT(mac.take(), ElementsAre("connect api []"));
}

ASYNC_TEST(EmergencyDisconnect, AsksAServerOnceWhoseIntervalHasNoEnd) {
  Mac mac;
  mac.external = own_server();
  // In nanoseconds this is about 10^19, while a signed 64-bit count ends near 9.2 * 10^18.
  mac.external->polling_interval = 9'999'999'999s;  // more than the clock can count
  mac.external_says = true;
  co_await mac.start();
  EXPECT_THAT(mac.take(), ElementsAre("disconnect external [external]"));
  co_await async::sleep(24h);
  EXPECT_EQ(mac.checks, 1);
}

ASYNC_TEST_ON_THREADS(EmergencyDisconnect, FollowsTheFileOnceThatIsAllowed) {
  Mac mac;
  co_await mac.start();
  co_await mac.write_file(R"({"emergency_disconnect": true})");
  EXPECT_THAT(mac.take(), IsEmpty());
  mac.configuration.local_emergency_signal_settings = {true};
  // The file was there before it was allowed, so it must be read now and not just at its next
  // change.
  co_await mac.change_settings();
  EXPECT_THAT(mac.take(), ElementsAre("disconnect local_file [local_file]"));
  co_await mac.write_file("");  // says nothing
  EXPECT_THAT(mac.take(), IsEmpty());
  // A missing file lifts the order, unlike an empty one. No settings are sent here, so the watcher
  // alone has to notice.
  EXPECT_TRUE(co_await fs::async_::remove_file_nofollow(paths::emergency_disconnect_file_path()));
  co_await async::sleep(500ms);
  EXPECT_THAT(mac.take(), ElementsAre("connect local_file []"));
  co_await mac.write_file("[true]");
  mac.configuration.local_emergency_signal_settings = {false};
  co_await mac.change_settings();
  // The first update comes from the file, which may also be an array; the second from forbidding
  // it, which drops its order.
  EXPECT_THAT(mac.take(), ElementsAre("disconnect local_file [local_file]", "connect api []"));
}

ASYNC_TEST(EmergencyDisconnect, ComesBackAfterARestart) {
  const settings::EmergencyDisconnect stored{.disconnect = true,
                                             .timestamp = at(1000),
                                             .poll_interval = 1h,
                                             .source = Source::External,
                                             .active_sources = {Source::Api, Source::External}};
  {
    Mac mac;
    mac.external = own_server();
    mac.external_says = std::unexpected(ExternalEmergencySignalError{});
    mac.configuration.emergency_disconnect = stored;
    co_await mac.start();
    // The server fails and so keeps its stored order. The state equals the stored one, so there is
    // nothing to publish.
    EXPECT_THAT(mac.take(), IsEmpty());
    // The time that was stored is the other source's.
    co_await mac.answer(false, 10);
    EXPECT_THAT(mac.take(), ElementsAre("disconnect external [external]"));
    // The answer named four hours, but the settings still hold one hour, and the next request
    // follows those.
    co_await async::sleep(1h - 1min);
    EXPECT_THAT(mac.calls, IsEmpty());
    co_await async::sleep(1min);
    EXPECT_THAT(mac.calls, testing::SizeIs(1));
  }
  {
    Mac mac;
    mac.configuration.emergency_disconnect = stored;
    mac.configuration.emergency_disconnect->active_sources = {Source::External};
    co_await mac.start();
    EXPECT_THAT(mac.take(), ElementsAre("connect api []"));  // nobody is left to lift it
  }
}

ASYNC_TEST(EmergencyDisconnect, IsNotAskedForWithoutPauseWhenTheIntervalVaries) {
  Mac mac;
  co_await mac.start();
  int requests = 0;
  // Every answer changes the interval by a second, and each change may bring the next request
  // forward.
  for (const auto end = async::after(10min); async::now() < end; co_await async::sleep(1s)) {
    if (mac.calls.empty()) continue;
    co_await mac.answer(false, 10 + requests, 3600 + requests);
    mac.configuration.emergency_disconnect.emplace().poll_interval =
        std::chrono::seconds(3600 + requests);
    co_await mac.change_settings();
    ++requests;
  }
  // One request at the start and at most one each 30 seconds: 1 + 600 / 30 = 21.
  EXPECT_THAT(requests, testing::AllOf(testing::Ge(2), testing::Le(21)));
}

ASYNC_TEST(EmergencyDisconnect, BelongsToOneRegistration) {
  Mac mac;
  co_await mac.start();
  co_await mac.answer(true, 10, 0);
  EXPECT_THAT(mac.take(), ElementsAre("disconnect api [api]"));
  mac.configuration.emergency_disconnect.emplace().poll_interval = 0s;
  co_await mac.change_settings();
  co_await async::sleep(10min);  // an interval of nothing is half a minute
  // 600 seconds / 30 = 20 requests, all left waiting.
  EXPECT_THAT(mac.calls, testing::SizeIs(20));

  co_await bus::send_update(registration::RegistrationChanged{enrolled("globex")});
  co_await async::sleep(1ms);
  co_await mac.answer(true, 11);  // on behalf of the old one
  EXPECT_THAT(mac.take(), IsEmpty());
  // Keeps only the last request, the one made for the new registration.
  mac.calls.erase(mac.calls.begin(), mac.calls.end() - 1);
  // Time 1 is older than the 10 seen before, yet it counts, as times of the old registration do
  // not bind the new one. Until this answer the old order stayed in force.
  co_await mac.answer(false, 1);
  EXPECT_THAT(mac.take(), ElementsAre("connect api []"));
}

}  // namespace
}  // namespace actor_emergency_disconnect
