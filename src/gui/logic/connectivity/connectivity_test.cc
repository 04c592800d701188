/*
 * Checks the verifier's retries and the keeper's reaction to connecting, reconnecting,
 * disconnecting and the kind of account. World joins the manager, repositories, tunnel logic and
 * keeper to a test daemon, and replaces the network probe with one that notes its target and
 * returns a chosen status. The tests change World's fields or tell a daemon status, let time pass,
 * and then look at the keeper's state.
 */
#include <gmock/gmock.h>

#include "async/testing.h"
#include "connectivity/connectivity_keeper.h"
#include "repositories/test_registered_daemon.h"

namespace connectivity {
namespace {

using async::Task;
using ipc_manager::answer;
using network_info::NetworkInfoReply;
using std::chrono::milliseconds;
using std::chrono::seconds;
using testing::ElementsAre;
using vayl_ipc::OperationMode;
using vayl_stats::VaylStats;
using Status = ConnectivityVerificationStatus;

Task<Status> ends(Status status) { co_return status; }

ASYNC_TEST(ConnectivityVerifier, TriesAgainUnlessItIsTheCertificate) {
  int attempts = 0;
  Status status = Status::unable_to_connect;
  // Reads status by reference at each attempt, so the assignment further down changes what the
  // next call returns.
  const Verify attempt = [&](auto) { return ++attempts, ends(status); };
  const auto begin = async::now();
  EXPECT_EQ(co_await verify_with(attempt, {}), Status::unable_to_connect);
  EXPECT_EQ(attempts, 3);
  // Three attempts have two waits of two seconds between them; there is none after the last.
  EXPECT_EQ(async::now() - begin, seconds(4));
  status = Status::cert_error;
  EXPECT_EQ(co_await verify_with(attempt, {}), Status::cert_error);
  // One more than the three before: the certificate error is not retried.
  EXPECT_EQ(attempts, 4);
}

struct World {
  World() {
    daemon.registration->account = registration::VaylAccount::Team{};
    daemon.settings = {.proxy_port = 40000, .operation_mode = OperationMode::VaylProxy};
    daemon.calls.get_vayl_stats = [this] {
      return answer<VaylStats>(
          VaylStats{.tls_info = {{.post_quantum_enabled = true}}, .edge_info = {{colo, {}}}});
    };
    daemon.calls.get_network_info_ffi = [] {
      return answer<NetworkInfoReply>(
          NetworkInfoReply{.tunnel_interface_v4 = ip::Address(198, 51, 100, 7)});
    };
    repositories.settings.keep_fresh();
    repositories.network.keep_fresh();
  }
  // The short sleep lets the tasks that the status sets off run before the caller looks.
  async::Sleep tell(daemon_status::DaemonStatus now) {
    daemon.tell(std::move(now));
    return async::sleep(milliseconds(1));
  }

  // The order matters: the manager, repositories, tunnel and keeper are built from members above
  // them, and the keeper, whose callback uses these first fields, is destroyed before them.
  Status status = Status::cert_error;
  std::string colo = "AMS";
  std::vector<ConnectivityProbeTarget> verified;
  repositories::RegisteredDaemon daemon;
  ipc_manager::IpcManager manager{daemon};
  repositories::Repositories repositories{manager};
  home::TunnelConnectionLogic tunnel{manager};
  ConnectivityKeeper keeper{manager, repositories, tunnel, [this](ConnectivityProbeTarget target) {
                              verified.push_back(target);
                              return ends(status);
                            }};
};

ASYNC_TEST(ConnectivityKeeper, VerifiesAnOrganizationsDeviceWhileItIsConnected) {
  World world;
  co_await world.manager.initialize();
  co_await async::sleep(seconds(1));
  EXPECT_TRUE(world.verified.empty());
  co_await world.tell(daemon_status::Connected());
  EXPECT_TRUE(world.keeper.state()->has_connectivity_cert_error());
  EXPECT_TRUE(world.keeper.state()->post_quantum_enabled);
  EXPECT_EQ(world.keeper.state()->interface_v4, "198.51.100.7");
  EXPECT_EQ(world.keeper.state()->colo, "AMS");
  world.colo = "LIS";  // it has connected anew, and the app has slept through it
  co_await world.tell(daemon_status::Connected());
  EXPECT_EQ(world.keeper.state()->colo, "LIS");

  world.status = Status::verified;
  co_await async::sleep(seconds(300));
  EXPECT_EQ(world.keeper.state()->verification_status, Status::verified);
  // One check at the connection and one 300 seconds later; the second Connected did not start
  // another.
  EXPECT_THAT(world.verified,
              ElementsAre(ConnectivityProbeTarget{40000}, ConnectivityProbeTarget{40000}));
  co_await world.tell(daemon_status::Disconnected{daemon_status::Manual()});
  EXPECT_EQ(*world.keeper.state(), ConnectivityState());
  // Long enough for three more checks, at 300, 600 and 900 seconds, had the loop gone on.
  co_await async::sleep(seconds(1000));
  EXPECT_EQ(world.verified.size(), 2u);
}

ASYNC_TEST(ConnectivityKeeper, LeavesConsumersAlone) {
  World world;
  // Drops the team account that World set up. The proxy settings stay, so the account alone makes
  // the difference.
  world.daemon.registration = registration::RegistrationInfo();
  co_await world.manager.initialize();
  co_await world.tell(daemon_status::Connected());
  EXPECT_TRUE(world.verified.empty());
}

}  // namespace
}  // namespace connectivity
