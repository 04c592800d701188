/*
 * Plays a restart of the daemon: the file with the last handshake is written before the device
 * starts, and the effect is read from the key's time in this process and from the key rotations
 * that wait. The clock itself is not touched; a time in the file that lies ahead of it stands for
 * a clock that has been set back.
 */
#include "actor_configuration/test_device.h"
#include "json/value.h"
#include "wireguard_tun/last_handshake.h"

namespace actor_configuration {
namespace {

using settings::VaylTunnelProtocol;

// The keys are replaced as a whole, since last_handshake() knows no time for a MASQUE key. The
// public key stands in the secrets and in the configuration, and both must belong to the new
// secret key.
registration::Registration registration_for_wireguard() {
  auto made = registration_with("");
  auto& config = made.config;
  config.tunnel_key_data =
      registration::RegistrationTunnelKeys::for_protocol(VaylTunnelProtocol::Wireguard);
  auto keys = config.tunnel_key_data.generate_keypair().value();
  made.secrets.public_key = config.own_public_key = keys.public_key;
  made.secrets.secret_key = keys.secret_key;
  return made;
}

// As the process before has left it, of which this one knows nothing else.
Task<> write_last_handshake(registration::TunnelClientPublicKey key, timing::DateTime time) {
  EXPECT_TRUE(co_await fs::async_::write(
      paths::handshake_times_path(),
      R"({"key": ")" + key.to_text() + R"(", "time": ")" + time.to_text() + "\"}"));
}

ASYNC_TEST(HandshakeTimes, GoOnWhereTheLastProcessHasEnded) {
  // An hour behind needs nothing. Ten minutes ahead become sixteen with the margin of load(), more
  // than the five that are tolerated, and a day is still far below the limit for damaged files.
  for (async::Duration clock_was_ahead : {-60min, 10min, 1440min}) {
    TestDevice device;
    auto stored = registration_for_wireguard();
    const auto& key = stored.secrets.public_key;
    const auto last = async::wall_now() + clock_was_ahead;
    co_await write_last_handshake(key, last);
    // The settings must ask for WireGuard too, or the key would not fit them and be rotated for
    // that reason, which would spoil the count below.
    CO_ASSERT(co_await fs::async_::write(paths::consumer_specific_settings_path(),
                                         R"({"tunnel_protocol": "wireguard"})"));
    co_await device.start_with(stored);
    const bool was_ahead = clock_was_ahead > 0s;
    // Holds in all three cases: a time ahead has got the margin on top, and one behind has been
    // raised to the present.
    EXPECT_GT(wireguard_tun::last_handshake(key), last);
    EXPECT_EQ(wireguard_tun::last_handshake(key) > async::wall_now(), was_ahead);
    EXPECT_EQ(device.waiting<api_endpoints::RotateKeysRequest>(), was_ahead ? 1u : 0u);
  }
}

ASYNC_TEST(HandshakeTimes, OfADamagedFileAreIgnored) {
  TestDevice device;
  auto stored = registration_for_wireguard();
  const auto& key = stored.secrets.public_key;
  // Some seven thousand years ahead, well over the hundred that load() accepts. If it were taken,
  // handshakes would go on with times of that year.
  co_await write_last_handshake(key, timing::DateTime::from_text("9026-12-28T09:00:00Z").value());
  co_await device.start_with(stored);
  EXPECT_LE(wireguard_tun::last_handshake(key), async::wall_now());
}

ASYNC_TEST(HandshakeTimes, AreStoredWhileTheKeyIsInUse) {
  TestDevice device;
  auto stored = registration_for_wireguard();
  CO_ASSERT(co_await fs::async_::write(paths::consumer_specific_settings_path(),
                                       R"({"tunnel_protocol": "wireguard"})"));
  co_await device.start_with(stored);
  co_await async::sleep(1h);
  auto text = (co_await fs::async_::read_to_string_nofollow(paths::handshake_times_path())).value();
  const auto document = json::Value::parse(text).value();
  const auto* time = document.find("time")->as_string();
  // A write follows once the time has grown by five minutes, and looks are a minute apart, so the
  // file is about six minutes old at worst.
  EXPECT_GT(timing::DateTime::from_text(*time)->time(), async::wall_now() - 10min);
  // The clock has run evenly, so storing alone must not lead to a rotation.
  EXPECT_EQ(device.waiting<api_endpoints::RotateKeysRequest>(), 0u);
}

}  // namespace
}  // namespace actor_configuration
