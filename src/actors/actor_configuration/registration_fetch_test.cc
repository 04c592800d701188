/*
 * Tests when the registration is fetched and what its answer may change. The device API is played
 * by the test, which takes each waiting request and chooses its end, while bus messages and client
 * requests give the reasons to fetch. The tests then look at the number of waiting requests, the
 * state of the device and what the client is told.
 */
#include "actor_configuration/registration_fetch.h"

#include "actor_configuration/test_device.h"
#include "daemon_status/messages.h"

namespace actor_configuration {
namespace {

using namespace registration;
using Reason = RegistrationInvalidatedReason;

// The commands come at 0, 3 and 6 seconds and the loop ends at 9, before the fetch; two seconds
// later the ten have passed. If each command began the wait anew, the fetch would come at 16.
ASYNC_TEST(Fetch, ThatIsForcedComesTenSecondsAfterTheFirstCommand) {
  TestDevice device;
  co_await device.start_with(registration_with(""));
  for (int i = 0; i < 3; ++i) {
    co_await bus::send(ForceFetchRegistration{});
    co_await async::sleep(3s);
  }
  EXPECT_EQ(device.waiting<Fetch>(), 0u);
  co_await async::sleep(2s);
  EXPECT_EQ(device.waiting<Fetch>(), 1u);

  device.calls.clear();
  // The first change of network fetches at once and takes the waiting command with it; the second
  // names the same network and does nothing. So one request remains after a minute.
  co_await bus::send(ForceFetchRegistration{});
  for (int i = 0; i < 2; ++i)
    co_await bus::send_update(managed_networks::AlternateNetworkChanged{"office"});
  co_await async::sleep(1min);
  CO_ASSERT(device.waiting<Fetch>() == 1);
  EXPECT_EQ(device.take<Fetch>().request.as<Fetch>()->alternate_network, "office");
}

// The ends are a timeout, a cancellation, an answer without peers, one for another registration
// and a good one. The start brings the first refresh, and an attempt to connect each later one, so
// every round also proves that the last failure has left the registration due.
ASYNC_TEST(Fetch, EndsARefreshWhateverBecomesOfIt) {
  TestDevice device;
  auto stored = registration_with("");
  CO_ASSERT(co_await device.storage.write_active(stored));
  co_await device.start();
  auto unusable = response_for(stored);
  unusable.config.peers.clear();
  const std::function<void(Call)> ends[] = {
      [](Call call) { call.fail(api_request::Timeout()); },
      [](Call call) { call.fail(api_request::Cancelled()); },
      [&](Call call) { answer(std::move(call), unusable); },
      [&](Call call) { answer(std::move(call), response_for(registration_with(""))); },
      [&](Call call) { answer(std::move(call), response_for(stored)); }};
  for (const auto& end : ends) {
    CO_ASSERT(is<RefreshInProgress>(device));
    end(device.take<Fetch>());
    co_await settle();
    CO_ASSERT(is<Registered>(device));
    EXPECT_EQ(device.active()->config.registration_id, stored.config.registration_id);
    // A service that has just failed is left alone for a moment, and the attempt below would
    // otherwise fetch nothing.
    co_await async::sleep(1s);
    co_await bus::send_update(daemon_status::ConnectionInProgress{});
    co_await settle();
  }
  EXPECT_TRUE(is<Registered>(device));  // only the last has made it current
}

// The retry stayed due, and kept a core busy.
ASYNC_TEST(Fetch, ThatHasFailedIsNotRepeatedForARegistrationThatIsGone) {
  TestDevice device;
  CO_ASSERT(co_await device.storage.write_active(registration_with("")));
  co_await device.start();
  device.take<Fetch>().fail(api_request::Timeout());
  co_await settle();
  EXPECT_EQ(co_await device.client_asks(request::DeleteRegistration{}).wait(), "Success");
  // Longer than the longest pause between retries, which is an hour.
  co_await async::sleep(2h);
  EXPECT_EQ(device.waiting<Fetch>(), 0u);
}

// The Mac was still connecting when it came into a trusted network.
ASYNC_TEST(Fetch, ThatHasFailedIsRepeatedWhereNobodyConnects) {
  // The failure arrives while the device is connecting, and then the attempts stop. A check that
  // waits for the next attempt would not come, so the retry has to be due by time alone.
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connecting{}});
  co_await bus::send_update(registration::PullNewRegistrationConfig{});
  co_await settle();
  device.take<Fetch>().fail(api_request::Timeout());
  co_await bus::send_update(
      daemon_status::StatusChanged{daemon_status::Disconnected{daemon_status::DisabledForWiFi()}});
  co_await async::sleep(10min);
  EXPECT_EQ(device.waiting<Fetch>(), 1u);
}

// Reading the latest value marks it as seen, so has_changed tells of this round only. The same
// answer is not published; with a certificate setting added it is.
ASYNC_TEST(Fetch, IsPublishedOnlyWhenSomethingHasChanged) {
  TestDevice device;
  auto stored = registration_with("acme");
  co_await device.start_with(stored);
  auto& followed = device.output->registration;
  auto response = response_for(stored);
  for (bool has_root : {false, true}) {
    followed.latest();
    if (has_root) response.custom_cert_settings = json::Value(true);
    co_await bus::send_update(PullNewRegistrationConfig{});
    co_await settle();
    answer(device.take<Fetch>(), response);
    co_await settle();
    EXPECT_EQ(followed.has_changed(), has_root);
  }
}

// The first command names another registration and is ignored. The second ends this one while the
// fetch is open, so the good answer comes too late and must not revive it.
ASYNC_TEST(Fetch, ForARegistrationThatIsGoneChangesNothingAndIsAnswered) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  auto refresh = device.client_asks(request::RefreshRegistration{});
  co_await bus::send(DetectedInvalidatedRegistration{identifiers::GuildRegistrationId{}});
  co_await settle();
  EXPECT_TRUE(device.active());
  co_await bus::send(
      DetectedInvalidatedRegistration{stored.config.registration_id, Reason::Revoked});
  co_await settle();
  answer(device.take<Fetch>(), response_for(stored));
  EXPECT_EQ(co_await refresh.wait(), "RegistrationMismatch");
  EXPECT_TRUE(is_missing(device, Invalidated{Reason::Revoked}));
}

// A refusal counts against the token that the request carried. With another token it only ends the
// refresh; with the one in force it ends the registration.
ASYNC_TEST(Fetch, ThatIsRefusedForAnOldTokenDeletesNothing) {
  TestDevice device;
  auto stored = registration_with("");
  CO_ASSERT(co_await device.storage.write_active(stored));
  co_await device.start();
  CO_ASSERT(is<RefreshInProgress>(device));
  const auto& id = stored.config.registration_id;
  co_await bus::send(
      DetectedInvalidatedRegistration{id, Reason::ApiMismatch, identifiers::ApiToken{}});
  co_await settle();
  EXPECT_TRUE(is<Registered>(device));
  co_await bus::send(
      DetectedInvalidatedRegistration{id, Reason::ApiMismatch, stored.secrets.api_token});
  co_await settle();
  EXPECT_TRUE(is<Missing>(device));
}

// The client's fetch gives way to that of the push. Its cancellation is not told to the client,
// who gets the outcome of the second.
ASYNC_TEST(Fetch, ThatIsReplacedLeavesItsClientToTheNewerOne) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  auto refresh = device.client_asks(request::RefreshRegistration{});
  co_await settle();
  auto replaced = device.take<Fetch>();
  co_await bus::send_update(PullNewRegistrationConfig{});
  co_await settle();
  replaced.fail(api_request::Cancelled{});
  co_await settle();
  answer(device.take<Fetch>(), response_for(stored));
  EXPECT_EQ(co_await refresh.wait(), "Success");
}

}  // namespace
}  // namespace actor_configuration
