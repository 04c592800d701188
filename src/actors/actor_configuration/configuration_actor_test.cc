// What clients ask of this actor is tested with the IPC actor's dispatcher.

#include "actor_configuration/configuration_actor.h"

#include "actor_configuration/connect_switch.h"
#include "async/test_sleep.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "daemon_status/messages.h"
#include "fs/async.h"
#include "network_info/messages.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "registration/registration_config.h"
#include "settings/global_configuration.h"
#include "settings_manager/messages.h"

namespace actor_configuration {
namespace {

using namespace std::chrono_literals;
using namespace settings_manager;
using async::Task;

// The members exist before the constructor's body runs, so the data directory is made with `root`
// already in place. They are destroyed in reverse order: the bus goes first and the root last.
struct Mac {
  Mac() { EXPECT_TRUE(paths::create_data_dir()); }
  Task<VaylSettingsManager> start() {
    auto [sender, receiver] = async::unbounded_channel<users::UserSessionEvent>();
    // A copy of the sender outlives this call. Without it the session channel would close when
    // `start` returns, and the bus would end with it.
    sessions = sender;
    auto output = co_await init(&bus.bus(), std::move(receiver));
    // Follows `init`, because that is what registers the actor on the bus.
    bus.start();
    co_return output.value().settings;
  }

  platform::TemporaryRoot root;
  std::optional<async::UnboundedSender<users::UserSessionEvent>> sessions;
  bus::TestBus bus;
};

ASYNC_TEST(ConfigurationActor, MakesASettingOfAnEmergencyAndPublishesIt) {
  Mac mac;
  // Listening begins before the start, so that the change published there is queued and can be
  // taken out first. Otherwise the receive after the emergency message might return the defaults.
  auto changes = mac.bus.listen<SettingsChanged>();
  co_await mac.start();
  co_await changes.receive();  // the network defaults of the start
  co_await bus::send_update(EmergencyDisconnectChanged{{.disconnect = true}});
  auto published = (co_await changes.receive())->configuration;
  EXPECT_TRUE(published->emergency_disconnect.value().disconnect);
  EXPECT_EQ((co_await bus::ask(GetSettings{})).value(), published);
}

ASYNC_TEST(ConfigurationActor, PublishesBothEndsOfAnOverride) {
  Mac mac;
  auto changes = mac.bus.listen<AdminOverrideChanged>();
  auto settings = co_await mac.start();
  EXPECT_TRUE(co_await settings.set_admin_override_for(1h));
  auto until = (co_await changes.receive())->until;
  // An exact comparison: it holds only because the test clock stands still between the call and
  // this line.
  EXPECT_EQ(until, async::continuous_after(1h));
  EXPECT_EQ((co_await bus::ask(GetSuppressionPolicy{})).value(), until);
  // Nothing is asked for in between; the second message comes from the hour running out.
  EXPECT_EQ((co_await changes.receive())->until, std::nullopt);
}

ASYNC_TEST(ConfigurationActor, EndsAnOverrideAsSoonAsTheMacWakes) {
  Mac mac;
  auto changes = mac.bus.listen<AdminOverrideChanged>();
  auto settings = co_await mac.start();
  EXPECT_TRUE(co_await settings.set_admin_override_for(1h));
  co_await changes.receive();
  // Eight hours are longer than the override of one hour, so it runs out while the system sleeps
  // and no timer has fired for it.
  async::let_system_sleep(8h);
  const async::Instant woken = async::now();
  co_await bus::send_update(
      network_info::PowerStatusChanged{.status = machine::PowerStatus::WillWakeup});
  EXPECT_EQ((co_await changes.receive())->until, std::nullopt);
  // `woken` was read after the sleep. Equality shows that the wake-up message ended the override,
  // without any further waiting.
  EXPECT_EQ(async::now(), woken);
}

ASYNC_TEST(ConfigurationActor, TellsOfEachWishToBeConnected) {
  Mac mac;
  auto wishes = mac.bus.listen<daemon_status::Connect>();
  co_await mac.start();
  // The second "on" finds the switch on already and changes no setting, but must still bring a
  // Connect.
  for (bool on : {true, true, false}) EXPECT_TRUE(co_await bus::ask(SetAlwaysOn{on}));
  // Three requests give two messages. The third receive runs into its timeout of a second, because
  // "off" sends no Connect.
  for (bool is_told : {true, true, false})
    EXPECT_EQ((co_await async::timeout(1s, wishes.receive())).has_value(), is_told);
}

ASYNC_TEST(ConfigurationActor, EndsTheBusWithTheUserSessions) {
  Mac mac;
  co_await mac.start();
  // Drops the last sender, as the one local to `start` went with that call.
  mac.sessions.reset();
  EXPECT_EQ((co_await mac.bus.ended()).kind, bus::BusRunResult::Kind::ShutdownPanic);
}

ASYNC_TEST(ConfigurationActor, BeginsWithTheManagedConfigurationOfItsRegistration) {
  // Both offers name the same organisation, so only the display name tells which one was chosen.
  auto offer = [](std::string name) {
    return "<dict><key>display_name</key><string>" + name +
           "</string><key>organization</key><string>acme</string></dict>";
  };
  using settings::NamedConfig;
  // A stored name that is still offered wins. "withdrawn" is not in the list, and a SingleConfig
  // holds no name, so both fall back to the first offer.
  const std::pair<settings::Config, std::string> cases[] = {
      {NamedConfig{"second"}, "second"},
      {NamedConfig{"withdrawn"}, "first"},
      {settings::SingleConfig(), "first"},  // the file had no list then
  };
  for (const auto& [stored, expected] : cases) {
    Mac mac;
    registration::RegistrationConfig config{
        .registration_id = identifiers::GuildRegistrationId{},
        .account = registration::VaylAccount::Team{.organization = "acme"},
        .stored_config_name = stored};
    // Both files must be there before the start, since `init` reads them.
    CO_ASSERT(co_await fs::async_::write(paths::system_reg_config_path(), record::to_json(config)));
    CO_ASSERT(co_await fs::async_::write(
        paths::mdm_path_override(), "<array>" + offer("first") + offer("second") + "</array>"));
    auto settings = co_await mac.start();
    EXPECT_EQ(settings.configuration().value()->config_name.value().to_text(), expected);
  }
}

}  // namespace
}  // namespace actor_configuration
