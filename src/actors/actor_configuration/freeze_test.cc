// While an update is installed, the registration stays as it is.

#include "actor_configuration/test_device.h"
#include "settings_manager/mutators.h"

namespace actor_configuration {
namespace {

using namespace api_endpoints;
using namespace registration;
using settings::VaylTunnelProtocol;

// Brings several reasons to change the registration during a freeze, from clients, the service and
// the settings, and expects that nothing is sent until the freeze ends.
ASYNC_TEST(Freeze, HoldsTheRegistrationAndIsCaughtUpWith) {
  TestDevice device;
  auto stored = registration_with("");
  co_await device.start_with(stored);
  co_await freeze(true);
  // Drops what the start itself has sent, so that the counts below cover the freeze alone.
  device.calls.clear();
  EXPECT_EQ(co_await device.status_of(request::RotateKeys{}), "PackageUpdateInProgress");
  EXPECT_EQ(co_await device.status_of(request::DeleteRegistration{}), "PackageUpdateInProgress");
  co_await bus::send(DetectedInvalidatedRegistration{stored.config.registration_id});
  co_await bus::send_update(PullNewRegistrationConfig{});
  EXPECT_TRUE(co_await device.output->settings.update_consumer_prefs_with(
      settings_manager::set_tunnel_protocol(VaylTunnelProtocol::Wireguard)));
  co_await async::sleep(1min);
  EXPECT_TRUE(device.calls.empty());

  co_await freeze(false);
  // What was held back does not come out as a burst: one request remains, for the key that the
  // changed protocol needs.
  EXPECT_EQ(device.calls.size(), 1u);
  EXPECT_EQ(device.waiting<RotateKeysRequest>(), 1u);
}

}  // namespace
}  // namespace actor_configuration
