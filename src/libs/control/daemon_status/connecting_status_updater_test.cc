/*
 * Checks that copies of an updater share one receiver and one stage clock, and that losing the
 * receiver costs no more than a log line.
 */
#include "daemon_status/connecting_status_updater.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "async/time.h"
#include "events/capture.h"

namespace daemon_status {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

ASYNC_TEST(ConnectingStatusUpdater, ReportsStagesAndLogsSlowOnes) {
  auto [sender, receiver] = async::unbounded_channel<ConnectionStatus>();
  // The vector copies a single updater twice, so both elements share the same Current.
  const std::vector copies(2, ConnectingStatusUpdater(std::move(sender)));
  events::Capture log("daemon_status");

  copies[0].advance_stage(ConfiguringFirewallRules());
  // One millisecond under the threshold, so the firewall stage must not be reported as slow.
  co_await async::sleep(499ms);
  copies[1].advance_stage(SettingRoutes());
  copies[0].connected(ip::Address(192, 0, 2, 7));
  // The call to connected just before does not restart the clock: the stage lasts the full 500.9
  // ms, which the log cuts to 500.
  co_await async::sleep(500'900us);
  copies[1].advance_stage(SettingRoutes());

  // The slow stage comes last because advance_stage announces the new stage before it judges the
  // previous one.
  EXPECT_THAT(
      log.lines(),
      ElementsAre(HasSubstr("Advancing to next connection stage: 'Configuring split tunnel "
                            "firewall rules'"),
                  HasSubstr("'Setting split tunnel routes'"),
                  HasSubstr("'Setting split tunnel routes'"),
                  HasSubstr("Connection stage 'Setting split tunnel routes' took 500ms which is "
                            "longer than threshold of 500ms")));
  std::vector<std::size_t> kinds;
  // Index 0 is Connecting and 1 is ConnectionEstablished, so this also checks that reports from
  // both copies arrive in order.
  for (int i = 0; i < 4; ++i) kinds.push_back((co_await receiver.receive())->index());
  EXPECT_THAT(kinds, ElementsAre(0, 0, 1, 0));
}

TEST(ConnectingStatusUpdater, OutlivesItsReceiver) {
  auto channel = std::make_optional(async::unbounded_channel<ConnectionStatus>());
  const ConnectingStatusUpdater updater(channel->sender);
  // Destroys the receiver, while the updater keeps its own copy of the sender.
  channel.reset();
  events::Capture log("daemon_status");
  updater.connected(std::nullopt);
  EXPECT_THAT(log.lines(), ElementsAre(HasSubstr("Connection status receiver dropped error=")));
}

}  // namespace
}  // namespace daemon_status
