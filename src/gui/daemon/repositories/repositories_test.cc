/*
 * Runs Repositories against a scripted daemon on an asynchronous test loop. Each test changes an
 * answer, makes the caches outdated by an update or by hand, and looks at what comes of it. The
 * sleeps of a millisecond let the new fetches run, since nothing else waits for them.
 */
#include "repositories/repositories.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "repositories/test_registered_daemon.h"

namespace repositories {
namespace {

using ipc_manager::answer;
using registration::RegistrationInfo;
using registration::VaylAccount;
using std::chrono::milliseconds;
using testing::ElementsAre;
using vayl_ipc::IpcError;
using vayl_ipc::IpcStatus;
using enum ProductType;

// An organisation's device whose override ends in 90 seconds and whose LAN access has no end. The
// daemon comes first because the manager is built from it, and the repositories from the manager.
struct World {
  World() {
    daemon.registration = RegistrationInfo{.account = VaylAccount::Team{}};
    daemon.settings.operation_mode = vayl_ipc::OperationMode::DnsOverHttps;
    daemon.calls.get_seconds_until_override_end = [] { return answer<std::uint64_t>(90); };
    daemon.calls.get_seconds_until_lan_access_end = [] { return answer<std::uint64_t>(~0ull); };
  }
  RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  Repositories repositories{manager};
};

ASYNC_TEST(Repositories, PutTheSettingsTogether) {
  World world;
  const auto settings = (co_await world.repositories.settings.get()).value();
  EXPECT_TRUE(settings.is_gatefold());
  EXPECT_EQ(settings.support_url, "https://help.example");
  // The exact comparison needs a clock that stands still between the fetch and this line.
  EXPECT_EQ(settings.derived->override_end, async::wall_now() + std::chrono::seconds(90));
  EXPECT_EQ(settings.derived->pause_end, std::nullopt);
  EXPECT_TRUE(settings.is_admin_override_active());
  EXPECT_TRUE(settings.is_lan_access_active());
  EXPECT_THAT(settings.available_operation_modes(),
              ElementsAre(vayl_ipc::OperationMode::DnsOverHttps,
                          vayl_ipc::OperationMode::VaylWithDnsOverHttps));
  // One second past the 90 of the override. The same settings object gives another answer now, as
  // it compares the end with the clock when asked.
  co_await async::sleep(std::chrono::seconds(91));
  EXPECT_FALSE(settings.is_admin_override_active());

  world.daemon.registration = std::unexpected(IpcError::of(IpcStatus::MissingRegistration));
  world.daemon.settings.operation_mode = vayl_ipc::OperationMode::Vayl;
  world.daemon.tell(vayl_ipc::update::ConfigurationUpdated());
  co_await async::sleep(milliseconds(1));
  // The cache does hold an answer here, and that answer is an absent registration.
  EXPECT_FALSE(**world.repositories.registration.latest());
  const auto& latest = *world.repositories.settings.latest().value();
  EXPECT_FALSE(latest.is_gatefold());
  EXPECT_EQ(latest.derived, std::nullopt);
  EXPECT_EQ(latest.app_settings.operation_mode, vayl_ipc::OperationMode::Vayl);
}

ASYNC_TEST(Repositories, KnowWhichConfigurationTheSettingsAreFrom) {
  World world;
  vayl_ipc::MdmConfigurations managed{.active = std::nullopt, .available = {"Office"}};
  world.daemon.calls.get_mdm_configurations = [&] {
    return answer<vayl_ipc::MdmConfigurations>(managed);
  };
  EXPECT_EQ((co_await world.repositories.mdm_configurations.get())->active, std::nullopt);
  // The daemon offers the configurations of a new file before it uses one.
  managed.active = "Office";
  // An update of the settings is enough, because on_update() marks the configurations outdated for
  // it too.
  world.daemon.tell(vayl_ipc::update::SettingsUpdated());
  co_await async::sleep(milliseconds(1));
  EXPECT_EQ(world.repositories.mdm_configurations.latest().value()->active, "Office");
}

ASYNC_TEST(Repositories, SendAChangeToItsProductOnly) {
  World world;
  int sent = 0;
  auto change = [&](ProductType product) {
    return world.repositories.only_for(product, "test", [&] {
      ++sent;
      return ipc_manager::done();
    });
  };
  // The device belongs to an organisation, so a consumer's change succeeds without being sent.
  EXPECT_TRUE(co_await change(consumer));
  EXPECT_EQ(sent, 0);
  EXPECT_TRUE(co_await change(gatefold));
  EXPECT_EQ(sent, 1);

  // Otherwise a code would seem to be accepted that nobody has looked at.
  world.daemon.registration = std::unexpected(IpcError(vayl_ipc::Timeout()));
  // Without this the cached registration would still name the product, and the timeout would not
  // be met.
  world.repositories.registration.mark_dirty();
  EXPECT_EQ((co_await change(gatefold)).error(), vayl_ipc::Timeout());
  EXPECT_EQ(sent, 1);
}

}  // namespace
}  // namespace repositories
