/*
 * Plays the service and the client against a whole device to check how rotations end: answered,
 * lost, refused, superseded or crossed by a fetch. The tests start a device, cause a rotation
 * through a client or the settings, take the waiting request and answer or fail it. Between these
 * steps they settle or sleep, as the handlers are coroutines and the results show after these have
 * run. The expectations then look at the registration in force, the stored one, the requests still
 * waiting and what the client is told.
 */
#include "actor_configuration/key_rotation.h"

#include <filesystem>

#include "actor_configuration/test_device.h"
#include "daemon_status/messages.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using settings::VaylTunnelProtocol;
using vayl_storage::RegistrationKind;

// Gives the key that the service has from then on.
TunnelClientPublicKey accept_rotation(Call call, Registration known) {
  // The answer repeats the key and the tunnel kind of the request, as apply() refuses an answer
  // with another key. `known` is a copy, so the caller's registration keeps the old key and can
  // still serve for comparison or for a later answer.
  auto asked = call.request.as<RotateKeysRequest>();
  known.secrets.public_key = asked->secrets.keys.public_key;
  known.config.tunnel_key_data = asked->tunnel_keys;
  answer(std::move(call), response_for(known));
  return known.secrets.public_key;
}

// A consumer's device whose user has asked for new keys. The request waits for the test's answer.
struct RotatingDevice : TestDevice {
  // Afterwards one rotation request waits and its new pair is already among the spare keys. A test
  // that breaks the storage must do so after this, or the rotation ends with StorageError before
  // anything is sent.
  Task<> begin() {
    co_await start_with(stored);
    rotation = client_asks(request::RotateKeys{});
    co_await settle();
  }

  const registration::Registration stored = registration_with("");
  async::TaskHandle<std::string> rotation;
};

// Where only the tunnel reaches the device API, the answer may be lost with the tunnel.
ASYNC_TEST(Rotation, TellsTheNextConnectionOfTheKeysBeforeItHasAnAnswer) {
  TestDevice device;
  co_await device.start_with(registration_with("acme"));
  auto& followed = device.output->registration;
  // Takes note of the present value, so that has_changed() below tells of the spare pair that
  // keep() publishes, not of the start.
  followed.latest();
  device.client_asks(request::RotateKeys{}).detach();
  co_await settle();
  CO_ASSERT(followed.has_changed());
  EXPECT_EQ(followed.latest().get_registration()->secrets.spare_keys.size(), 1u);
}

ASYNC_TEST(Rotation, FollowsTheLastOfTwoChangesOfTheProtocolAndKeepsTheToken) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  // The goals of the two rotations differ in the tunnel kind, so spawn() does not take the second
  // for a repetition of the first, and both requests wait at once.
  for (auto protocol : {VaylTunnelProtocol::Wireguard, VaylTunnelProtocol::Masque}) {
    EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
        settings_manager::set_tunnel_protocol(protocol)));
    co_await settle();
  }
  CO_ASSERT(device.waiting<RotateKeysRequest>() == 2);
  // This answer is for WireGuard while the settings already say MASQUE. on_answer() compares the
  // two and discards it, so the old keys stay in force until the second answer.
  accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await settle();
  EXPECT_EQ(device.active()->secrets, stored.secrets);
  auto key = accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await settle();
  EXPECT_EQ(device.active()->secrets.public_key, key);
  EXPECT_EQ(device.active()->secrets.api_token, stored.secrets.api_token);
}

// The tunnel of the old protocol stands, so the device makes no attempt to connect.
ASYNC_TEST(Rotation, ForAnotherProtocolIsRepeatedUntilTheServiceTakesIt) {
  TestDevice device;
  const auto stored = registration_with("");
  co_await device.start_with(stored);
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  for (int i = 0; i < 3; ++i) {
    // Longer than the longest pause between repairs, which is five minutes, so the next attempt
    // must be waiting by then.
    co_await async::sleep(6min);
    CO_ASSERT(device.waiting<RotateKeysRequest>() == 1);
    // An error status is an answer, so the key is not in doubt and nothing reconnects. The tunnel
    // kind in force still differs from the settings, though, and is_protocol_due() leads to the
    // next repair.
    device.take<RotateKeysRequest>().fail(api_request::ApiError{503, {}});
  }
  co_await async::sleep(6min);
  accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await async::sleep(6min);
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

ASYNC_TEST(Rotation, WhoseAnswerWasLostIsRepairedByTheNextFetch) {
  RotatingDevice device;
  co_await device.begin();
  auto lost = device.take<RotateKeysRequest>();
  auto at_the_service = response_for(device.stored);
  // The service has taken the key although the device never hears so. The device holds the same
  // key as a spare one and can bring it into force when the fetch names it.
  at_the_service.key = lost.request.as<RotateKeysRequest>()->secrets.keys.public_key.to_text();
  lost.fail(api_request::Timeout());

  co_await async::sleep(1s);
  co_await bus::send_update(daemon_status::ConnectionInProgress{});
  co_await settle();
  answer(device.take<Fetch>(), at_the_service);
  // The client was not told of the timeout but put into `waiting_`. After the fetch,
  // answer_clients() finds its key in force and reports success in place of the kept failure.
  EXPECT_EQ(co_await device.rotation.wait(), "Success");
  EXPECT_EQ(device.active()->secrets.public_key.to_text(), at_the_service.key);
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

// Also if the Mac loses its power before the answer, and the device API stays down.
ASYNC_TEST(Rotation, StoresTheNewKeysBesideTheOldOnesBeforeTheServiceHasThem) {
  RotatingDevice device;
  co_await device.begin();
  auto sent = device.take<RotateKeysRequest>().request.as<RotateKeysRequest>()->secrets.keys;
  // Read from the storage and not from the running device, as this is what a restart would find
  // while the request is unanswered.
  auto kept = (co_await device.storage.load({}, {}, RegistrationKind::System)).value().secrets;
  EXPECT_EQ(kept.public_key, device.stored.secrets.public_key);
  CO_ASSERT(kept.spare_keys.size() == 1);
  EXPECT_EQ(kept.spare_keys[0].public_key, sent.public_key);
  EXPECT_EQ(kept.spare_keys[0].secret_key, sent.secret_key);

  // Now keep() fails, so the handler forgets the new pair and returns before call(). A key that is
  // not stored must not reach the service.
  break_keychain("VAYL");
  EXPECT_EQ(co_await device.status_of(request::RotateKeys{}), "StorageError");
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

// A newer version of the service may have put anything into the rest of the answer.
ASYNC_TEST(Rotation, WhoseAnswerCannotBeReadBringsItsKeysAllTheSame) {
  const std::string unknown_policy =
      R"("id": "x", "policy": {"operation_mode": "something_new"}, "account": 7)";
  // What the answer says of the edge can be read even though the policy cannot. use_keys_alone()
  // needs this part to change the tunnel kind; without it the new keys would stay spare ones.
  const std::string edge =
      R"("key_type": "curve25519", "tunnel_type": "wireguard", "config": {
         "interface": {"addresses": {"v4": "172.16.0.9", "v6": "fd00::9"}},
         "peers": [{"public_key": "edge", "endpoint": {"v4": "192.0.2.1:0", "v6": "[::1]:0"}}]})";
  for (bool is_for_another_protocol : {false, true}) {
    TestDevice device;
    auto stored = registration_with("");
    co_await device.start_with(stored);
    auto protocol =
        is_for_another_protocol ? VaylTunnelProtocol::Wireguard : VaylTunnelProtocol::Masque;
    EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
        settings_manager::set_tunnel_protocol(protocol)));
    // A change of the protocol starts a rotation by itself. Where the protocol stays the same, a
    // client has to ask for one.
    if (!is_for_another_protocol) device.client_asks(request::RotateKeys{}).detach();
    co_await settle();
    auto call = device.take<RotateKeysRequest>();
    auto key = call.request.as<RotateKeysRequest>()->secrets.keys.public_key;
    call.answer("{" + unknown_policy + R"(, "key": ")" + key.to_text() + '"' +
                (is_for_another_protocol ? ", " + edge : "") + "}");
    co_await settle();
    EXPECT_EQ(device.active()->secrets.public_key, key);
    EXPECT_EQ(device.active()->config.own_public_key, key);
    EXPECT_EQ(device.active()->secrets.api_token, stored.secrets.api_token);
    EXPECT_EQ(device.active()->config.tunnel_key_data.tunnel_type, protocol);
    EXPECT_EQ(device.active()->config.public_key, is_for_another_protocol ? "edge" : "");
    auto kept = co_await device.storage.load({}, {}, RegistrationKind::System);
    EXPECT_EQ(kept.value().secrets.public_key, key);
  }
}

// The service refuses the old token from then on. Another protocol has been chosen meanwhile, or a
// newer version of the service answers.
ASYNC_TEST(Rotation, BringsANewTokenAlsoIfTheRestOfItsAnswerIsOfNoUse) {
  for (bool is_superseded : {false, true}) {
    RotatingDevice device;
    co_await device.begin();
    // The change starts a second rotation, but the request taken below is the first one, whose
    // tunnel kind no longer matches the settings.
    if (is_superseded) {
      EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
          settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
    }
    const identifiers::ApiToken token{uuid::Uuid::random()};
    // The registration's id must be right, as use_token() ignores a token that comes with another
    // one. The answer names no key and its policy is unknown, so the token has to be taken before
    // the rest is judged.
    device.take<RotateKeysRequest>().answer(
        R"({"id": ")" + device.stored.secrets.registration_id.to_text() + R"(", "token": ")" +
        std::string(token.to_form().reveal()) +
        R"(", "policy": {"operation_mode": "something_new"}})");
    co_await settle();
    EXPECT_EQ(device.active()->secrets.api_token, token);
    auto kept = co_await device.storage.load({}, {}, RegistrationKind::System);
    EXPECT_EQ(kept.value().secrets.api_token, token);
  }
}

// As two Macs do that were restored from one backup.
ASYNC_TEST(Rotation, IsRepeatedMoreAndMoreSeldomWhenTheServiceKeepsNamingOtherKeys) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  int rotations = 0;
  for (const auto end = async::after(1h); async::now() < end; co_await async::sleep(1s)) {
    co_await bus::send_update(PullNewRegistrationConfig{});
    co_await settle();
    auto with_another_key = response_for(stored);
    // A fresh key that the device has neither in force nor as a spare one, so the fetch calls for
    // a repair.
    with_another_key.key = registration_with("").secrets.public_key.to_text();
    answer(device.take<Fetch>(), with_another_key);
    co_await settle();
    // Within a pause, repair() sets the same due time again and again, the end of that pause, so
    // asking every second neither hastens nor delays the next rotation.
    if (device.waiting<RotateKeysRequest>() == 0) continue;
    // Success does not shorten the pauses. They start afresh when a repair is asked for more than
    // an hour after the end of the last pause, which does not happen here.
    accept_rotation(device.take<RotateKeysRequest>(), stored);
    ++rotations;
  }
  // An hour holds twelve pauses of five minutes. The first ones are shorter, from about fifteen
  // seconds, and jitter varies them, hence a range. Without pauses there would be a rotation
  // nearly every second.
  EXPECT_GE(rotations, 10);
  EXPECT_LE(rotations, 20);
}

ASYNC_TEST(Rotation, WhoseAnswerWasLostIsLookedIntoAlsoRightAfterAnOutage) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  co_await bus::send_update(daemon_status::StatusChanged{daemon_status::Connecting()});
  co_await async::sleep(11s);
  device.take<Fetch>().fail(api_request::Timeout());
  // The order matters: the fetch that the lost answer causes is not taken, and would still be
  // counted in the other round. A request that surely did not arrive leaves lost_answers() as it
  // was, so it gives no reason to fetch so soon after a failed one.
  for (bool is_lost : {false, true}) {
    auto rotation = device.client_asks(request::RotateKeys{});
    co_await settle();
    device.take<RotateKeysRequest>().fail(
        api_request::HttpClientError{.may_have_arrived = is_lost});
    co_await settle();
    co_await bus::send_update(daemon_status::ConnectionInProgress{});
    co_await settle();
    EXPECT_EQ(device.waiting<Fetch>(), is_lost ? 1u : 0u);
  }
}

// A consumer's answer would come through the tunnel that has ended with the old key.
ASYNC_TEST(Rotation, OverWireguardSoonLeavesATunnelThatHasFallenSilent) {
  TestDevice device;
  int reconnections = 0;
  device.bus.fake([&](daemon_status::Reconnect) { ++reconnections; });
  const auto stored = registration_with("");
  co_await device.start_with(stored);
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  // Longer than the three seconds of silence that are allowed, yet nothing reconnects: call() goes
  // by the protocol in force, which is not WireGuard until this rotation is answered.
  co_await async::sleep(4s);
  accept_rotation(device.take<RotateKeysRequest>(), stored);
  co_await async::sleep(4s);
  EXPECT_EQ(reconnections, 0);

  // The tunnel in force is now WireGuard, so this rotation sets `answer_due_`, and
  // leave_silent_tunnel() reconnects after three seconds while the request is still open.
  auto rotation = device.client_asks(request::RotateKeys{});
  co_await async::sleep(4s);
  EXPECT_EQ(reconnections, 1);
  co_await bus::send_update(daemon_status::ConnectionInProgress{});
  co_await settle();
  auto unanswered = device.take<RotateKeysRequest>();
  auto at_the_service = response_for(*device.active());
  at_the_service.key =
      unanswered.request.as<RotateKeysRequest>()->secrets.keys.public_key.to_text();
  answer(device.take<Fetch>(), at_the_service);
  co_await settle();
  EXPECT_EQ(device.active()->secrets.public_key.to_text(), at_the_service.key);
  // The timeout comes after the fetch has brought the key into force. on_answer() sees this first
  // and returns success, so there is no second reconnection.
  unanswered.fail(api_request::Timeout());
  EXPECT_EQ(co_await rotation.wait(), "Success");
  EXPECT_EQ(reconnections, 1);
}

// The service may be slow when a policy has all devices of an organisation change the protocol.
ASYNC_TEST(Rotation, OverWireguardKeepsAnOrganizationsTunnelUntilItsAnswer) {
  TestDevice device;
  int reconnections = 0;
  device.bus.fake([&](daemon_status::Reconnect) { ++reconnections; });
  auto stored = registration_with("acme");
  stored.config.tunnel_key_data =
      RegistrationTunnelKeys::for_protocol(VaylTunnelProtocol::Wireguard);
  // The pair must suit the tunnel kind set above, and the public key stands both in the secrets
  // and in the configuration.
  const auto keys = stored.config.tunnel_key_data.generate_keypair().value();
  stored.secrets.public_key = stored.config.own_public_key = keys.public_key;
  stored.secrets.secret_key = keys.secret_key;
  co_await device.start_with(stored);
  // Nobody has asked: the stored tunnel kind differs from that of the settings, and the start
  // alone leads to a rotation.
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 1u);
  co_await async::sleep(8s);
  EXPECT_EQ(reconnections, 0);
}

ASYNC_TEST(Rotation, WhoseRepairGetsNoAnswerEitherIsToldAsAFailure) {
  RotatingDevice device;
  co_await device.begin();
  device.take<RotateKeysRequest>().fail(api_request::Timeout());
  co_await async::sleep(11s);
  auto with_another_key = response_for(device.stored);
  with_another_key.key = registration_with("").secrets.public_key.to_text();
  answer(device.take<Fetch>(), with_another_key);
  co_await settle();
  // The fetch has ended, but it led to a repair, so on_registration_fetched() leaves the client
  // waiting for that outcome.
  EXPECT_FALSE(device.rotation.ended());
  // A repair has no client of its own. With no other rotation running, conclude() passes its
  // failure on to the clients that wait.
  device.take<RotateKeysRequest>().fail(api_request::Timeout());
  EXPECT_EQ(co_await device.rotation.wait(), "Timeout");
}

ASYNC_TEST(Rotation, ThatHasNotReachedTheServiceIsToldAsAFailure) {
  TestDevice device;
  int reconnections = 0;
  device.bus.fake([&](daemon_status::Reconnect) { ++reconnections; });
  auto stored = registration_with("");
  co_await device.start_with(stored);
  auto unanswered = device.client_asks(request::RotateKeys{});
  co_await settle();
  device.take<RotateKeysRequest>().fail(api_request::Timeout());
  co_await async::sleep(11s);  // nobody connects, which would fetch the registration earlier
  // The service still names the old key, so no repair is needed. The client's key is not in force,
  // and it gets the failure that was kept for it.
  answer(device.take<Fetch>(), response_for(stored));
  EXPECT_EQ(co_await unanswered.wait(), "Timeout");
  EXPECT_EQ(reconnections, 1);

  auto unsent = device.client_asks(request::RotateKeys{});
  co_await settle();
  device.take<RotateKeysRequest>().fail(api_request::HttpClientError{.may_have_arrived = false});
  EXPECT_EQ(co_await unsent.wait(), "ApiError");
  EXPECT_EQ(reconnections, 1);  // the tunnel's key is still good
}

ASYNC_TEST(Rotation, ThatIsRefusedHidesNotTheOneThatIsRunning) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  co_await settle();
  auto own = device.take<RotateKeysRequest>();
  auto refused = device.client_asks(request::RotateKeys{});
  co_await settle();
  // Skipped means that the request was not sent, so its pair is forgotten. Its entry in `running_`
  // expires but stays last in the list; latest() must pass over it to find `own`, or spawn() could
  // send the same rotation once more.
  device.take<RotateKeysRequest>().fail(
      api_request::Skipped{api_request::ApiRequestSkippedReason::RestrictiveConflictPolicy});
  EXPECT_EQ(co_await refused.wait(), "RateLimited");

  auto refresh = device.client_asks(request::RefreshRegistration{});
  co_await settle();
  auto refreshed = response_for(stored);
  refreshed.key = own.request.as<RotateKeysRequest>()->secrets.keys.public_key.to_text();
  answer(device.take<Fetch>(), refreshed);
  EXPECT_EQ(co_await refresh.wait(), "Success");
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
}

ASYNC_TEST(Rotation, IsNotRepeatedForARefreshThatItCrosses) {
  for (bool is_answer_older : {true, false}) {
    TestDevice device;
    auto stored = registration_with("acme");
    co_await device.start_with(stored);
    auto refresh = device.client_asks(request::RefreshRegistration{});
    auto rotation = device.client_asks(request::RotateKeys{});
    co_await settle();
    auto refreshed = response_for(stored);
    auto rotating = device.take<RotateKeysRequest>();
    auto key = rotating.request.as<RotateKeysRequest>()->secrets.keys.public_key;
    if (is_answer_older) {
      accept_rotation(std::move(rotating), stored);
      co_await settle();
      // The fetch was asked for before the rotation ended and names the old key. Taken at its
      // word, it would call for a repair of keys that are in order.
      answer(device.take<Fetch>(), refreshed);
    } else {
      // Here the fetch already names the new key while the rotation is open. The rotation's own
      // answer then finds its key in force and must still end well.
      refreshed.key = key.to_text();
      answer(device.take<Fetch>(), refreshed);
      co_await settle();
      accept_rotation(std::move(rotating), stored);
    }
    EXPECT_EQ(co_await refresh.wait(), "Success");
    EXPECT_EQ(co_await rotation.wait(), "Success");
    EXPECT_EQ(device.active()->secrets.public_key, key);
    EXPECT_EQ(device.waiting<RotateKeysRequest>(), 0u);
  }
}

ASYNC_TEST(Rotation, WhoseKeysCannotBeStoredIsStoredLater) {
  RotatingDevice device;
  co_await device.begin();
  break_keychain("VAYL");
  auto key = accept_rotation(device.take<RotateKeysRequest>(), device.stored);
  // The answer counts although it cannot be stored, because the service has the new key by now.
  // The storage still holds the pair as a spare one from before.
  EXPECT_EQ(co_await device.rotation.wait(), "Success");
  EXPECT_EQ(device.active()->secrets.public_key, key);

  co_await async::sleep(1h);
  // The storage works again after an hour of failure. Nothing else prompts the device, so it must
  // try again by itself within the next ten minutes.
  std::filesystem::remove(keychain_item("VAYL"));
  co_await async::sleep(10min);
  auto kept = co_await device.storage.load({}, {}, RegistrationKind::System);
  CO_ASSERT(kept);
  EXPECT_EQ(kept->secrets.public_key, key);
}

}  // namespace
}  // namespace actor_configuration
