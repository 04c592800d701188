/*
 * Runs the keeper against a daemon whose calls are replaced by lambdas, and checks what it asks
 * for, shows and reports. World wires the daemon, manager, repositories and keeper together and
 * collects the errors. The tests change the daemon's data or answers, let the spawned tasks run by
 * sleeping, and then compare. Tests of requests meant for organisations first give the
 * registration a Team account, because the keeper sends those for that product only.
 */
#include "settings_keeper/settings_keeper.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "repositories/test_registered_daemon.h"

namespace settings_keeper {
namespace {

using ipc_manager::answer;
using std::chrono::milliseconds;
using testing::ElementsAre;
using vayl_ipc::IpcError;
using vayl_ipc::IpcStatus;
using vayl_ipc::OperationMode;

// The members are built in the order in which they depend on each other and go in reverse: the
// keeper before the repositories it refers to, and the following before the errors it writes to.
struct World {
  World() {
    daemon.calls.set_operation_mode = [this](OperationMode mode) {
      asked.push_back(mode);
      // A refusing daemon keeps its old mode, so the settings fetched afterwards bring that mode
      // back.
      if (reply) daemon.settings.operation_mode = mode;
      return answer(reply);
    };
  }
  // Long enough for the spawned tasks to run and for a daemon that answers at once, but far below
  // the time after which silence is reported.
  async::Sleep soon() { return async::sleep(milliseconds(1)); }

  // Success unless a test sets an error.
  vayl_ipc::IpcResult<> reply;
  std::vector<OperationMode> asked;
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  SettingsKeeper keeper{manager.calls(), repositories};
  std::vector<SettingsError> errors;
  state::Following following =
      keeper.errors().follow([this](const SettingsError& error) { errors.push_back(error); });
};

ASYNC_TEST(SettingsKeeper, ShowsAModeAtOnceAndTakesItBackWhenItIsRefused) {
  World world;
  co_await world.soon();
  // No pause between the two, so the first is replaced before it is sent.
  world.keeper.update_operation_mode(OperationMode::Vayl);
  world.keeper.update_operation_mode(OperationMode::DnsOverTls);
  EXPECT_EQ(world.keeper.state()->operation_mode(), OperationMode::DnsOverTls);
  co_await world.soon();
  EXPECT_EQ(world.keeper.state()->operation_mode(), OperationMode::DnsOverTls);

  world.reply = std::unexpected(IpcError::of(IpcStatus::NotAuthorized));
  for (int time = 0; time < 2; ++time) {  // equal failures are told each time
    // Sent the second time too, because the refusal has brought DnsOverTls back and TunnelOnly is
    // a change again.
    world.keeper.update_operation_mode(OperationMode::TunnelOnly);
    EXPECT_EQ(world.keeper.state()->operation_mode(), OperationMode::TunnelOnly);
    co_await world.soon();
    EXPECT_EQ(world.keeper.state()->operation_mode(), OperationMode::DnsOverTls);
  }
  EXPECT_EQ(world.errors.size(), 2u);
  EXPECT_EQ(world.errors[0].message(texts::english()), "Unable to update operation mode.");
  // DnsOverTls once and TunnelOnly twice; the replaced Vayl was never asked for.
  EXPECT_EQ(world.asked.size(), 3u);
}

ASYNC_TEST(SettingsKeeper, LeavesTheProxyModeThatWireguardCannotHave) {
  World world;
  // Set before the first pause, so that these are the settings the keeper gets to see. Nobody
  // calls the keeper: it leaves the proxy mode by itself.
  world.daemon.settings = {.vayl_tunnel_protocol = settings::VaylTunnelProtocol::Wireguard,
                           .operation_mode = OperationMode::VaylProxy};
  co_await world.soon();
  EXPECT_THAT(world.asked, ElementsAre(OperationMode::Vayl));
  EXPECT_EQ(world.keeper.state()->operation_mode(), OperationMode::Vayl);

  // A daemon that cannot change it is asked once for each change that it tells.
  world.asked.clear();
  world.reply = std::unexpected(IpcError::of(IpcStatus::NotAuthorized));
  world.daemon.settings.operation_mode = OperationMode::VaylProxy;
  world.daemon.tell(vayl_ipc::update::SettingsUpdated());
  // A whole minute gives a repeated attempt time to show itself. One request is expected, and the
  // proxy mode is shown again since the daemon has kept it.
  co_await async::sleep(std::chrono::minutes(1));
  EXPECT_THAT(world.asked, ElementsAre(OperationMode::Vayl));
  EXPECT_EQ(world.keeper.state()->operation_mode(), OperationMode::VaylProxy);
}

// One second outlasts several calls of soon(), so a change is still running when the next one is
// made.
async::Task<vayl_ipc::IpcResult<>> answer_late() {
  co_await async::sleep(std::chrono::seconds(1));
  co_return {};
}

ASYNC_TEST(SettingsKeeper, ShowsTheVirtualNetworkInUseWhoeverHasChosenIt) {
  World world;
  auto& registered = *world.daemon.registration;
  registered.account = registration::VaylAccount::Team{};
  registered.virtual_networks = {{.id = "a", .name = "Office", .comment = {}, .is_default = true},
                                 {.id = "b", .name = "Lab", .comment = {}, .is_default = false}};
  registered.virtual_network_in_use = "a";
  std::vector<std::string> asked;
  bool is_service_slow = false;
  world.daemon.calls.set_virtual_network = [&](std::string id) {
    asked.push_back(id);
    // The slow answer leaves the registration alone, so "a" stays in use while the change to "b"
    // is pending.
    if (is_service_slow) return answer_late();
    registered.virtual_network_in_use = std::move(id);
    return answer(world.reply);
  };
  // The registration has to be known before in_use() is called, which follows the pointer without
  // a test for null.
  co_await world.manager.initialize();
  const auto in_use = [&] { return world.keeper.state()->selected_virtual_network()->name; };
  for (const auto& [id, name] : {std::pair("b", "Lab"), std::pair("a", "Office")}) {
    world.keeper.update_virtual_network(id);
    co_await world.soon();
    EXPECT_EQ(in_use(), name);
  }

  is_service_slow = true;  // until it has answered, the user may still go back
  // The second choice equals the network in use and goes out only because the change to "b" has
  // not ended. That gives the last two of the four requests below; the first two come from the
  // loop above.
  for (const char* id : {"b", "a"}) {
    world.keeper.update_virtual_network(id);
    co_await world.soon();
  }
  EXPECT_THAT(asked, ElementsAre("b", "a", "b", "a"));

  using namespace vayl_ipc::update;
  // A change made elsewhere: the data is altered first and then announced, so that the keeper
  // finds the new network when it reads the registration again.
  registered.virtual_network_in_use = "b";
  world.daemon.tell(VirtualNetworkChanged{"b"});
  co_await world.soon();
  EXPECT_EQ(in_use(), "Lab");
  // Takes "Lab" out of the list and puts "Office" in use, as after a removal of the selected
  // network.
  registered.virtual_networks.pop_back();
  registered.virtual_network_in_use = "a";
  world.daemon.tell(SelectedVirtualNetworkRemoved());
  co_await world.soon();
  EXPECT_EQ(in_use(), "Office");
}

// The coroutine stays suspended until it is destroyed. The last line stands in for a result that
// can never be returned.
async::Task<vayl_ipc::IpcResult<>> never_answer() {
  co_await async::sleep_until(async::never);
  std::unreachable();
}

ASYNC_TEST(SettingsKeeper, SaysThatTheDaemonDoesNotAnswer) {
  World world;
  world.daemon.calls.set_disable_wifi = [](bool) { return never_answer(); };
  co_await world.soon();
  world.keeper.update_disable_for_wifi(true);
  // Past the 5 seconds allowed for this change. One error is expected, as the silence is told once
  // and not repeated.
  co_await async::sleep(std::chrono::seconds(10));
  EXPECT_EQ(world.errors.size(), 1u);
  EXPECT_THAT(world.errors.at(0).message(texts::english()),
              testing::HasSubstr("service is not responding"));
}

ASYNC_TEST(SettingsKeeper, DisconnectsWithAnOverrideCode) {
  World world;
  world.daemon.registration->account = registration::VaylAccount::Team{};
  // Both calls write into one string, so the comparison below checks their order as well: the code
  // first, then the disconnection.
  std::string asked;
  world.daemon.calls.set_override_code = [&](auto) {
    asked += "code ";
    return answer<std::uint64_t>(3600);
  };
  world.daemon.calls.set_always_on = [&](bool on) {
    asked += on ? "on" : "off";
    return ipc_manager::done();
  };
  EXPECT_TRUE(co_await world.keeper.temporarily_disconnect_vayl_client(1));
  EXPECT_EQ(asked, "code off");
}

ASYNC_TEST(SettingsKeeper, SaysWhatIsWrongWithAnOverrideCode) {
  World world;
  world.daemon.registration->account = registration::VaylAccount::Team{};
  // Captured by reference in the lambda, so the second attempt can meet a different refusal
  // without a new lambda.
  vayl_ipc::AdminOverrideError refusal = vayl_ipc::InvalidCode{30};
  world.daemon.calls.set_override_code = [&](auto) {
    return answer<std::uint64_t>(
        std::unexpected(IpcError::of(vayl_ipc::AdminOverrideFailure{refusal})));
  };
  // Awaited to its end, so the error is already collected and no pause is needed.
  EXPECT_FALSE(co_await world.keeper.temporarily_disconnect_vayl_client(1));
  refusal = vayl_ipc::TooManyAttempts{90};
  EXPECT_FALSE(co_await world.keeper.temporarily_disconnect_vayl_client(1));
  EXPECT_EQ(world.errors[0].message(texts::english()), "Invalid override code.");
  // Only the beginning is compared, because the rest depends on the time at which the test runs.
  EXPECT_THAT(world.errors[1].message(texts::english()),
              testing::StartsWith("Too many incorrect attempts."));
}

}  // namespace
}  // namespace settings_keeper
