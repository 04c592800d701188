/*
 * Takes one extension, a shell script, through the states that run_tunnels has to handle: started,
 * stopped, armed, killed, updated and deactivated. The script's log of process ids in the
 * temporary root counts the launches. The steps wait for a status and a launch count together.
 */
#include "launchd/tunnels.h"

#include <gtest/gtest.h>

#include <csignal>
#include <fstream>
#include <iterator>

#include "async/testing.h"
#include "launchd/answers.h"
#include "network_extension/test_extension.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "product/packet_tunnel.h"

namespace launchd {
namespace {

using namespace std::chrono_literals;
using namespace network_extension;

// Writes down its process id, and says yes to the start and to the stop.
constexpr const char* provider = R"(echo $$ >>"$PLATFORM_ROOT/launches"
head -c 3 >/dev/null; printf s >&0
head -c 3 >/dev/null; printf t >&0
exec sleep 100)";

std::vector<int> launches() {
  std::ifstream file(platform::resolve("/launches"));
  return {std::istream_iterator<int>(file), {}};
}

// Has no end of its own, so callers put a timeout around it. The exact count tells a new launch
// from an old process that is still connected.
async::Task<> until(VpnStatus status, std::size_t launched) {
  while (tunnel_status(1) != status || launches().size() != launched) co_await async::sleep(5ms);
}

ASYNC_TEST_ON_THREADS(Launchd, RunsTheExtensionWhileItIsStartedOrArmed) {
  platform::TemporaryRoot root;
  const std::string extension(product::packet_tunnel_identifier);
  install_test_extension(extension, "1", provider);
  CO_ASSERT(give_answer("approve"));
  auto system = async::spawn("launchd", run_tunnels());

  EXPECT_TRUE(start_tunnel(1));
  EXPECT_TRUE(co_await async::timeout(30s, until(VpnStatus::connected, 1)));
  stop_tunnel(1);
  EXPECT_TRUE(co_await async::timeout(15s, until(VpnStatus::disconnected, 1)));
  // Signal 0 only asks whether the process exists.
  EXPECT_NE(::kill(launches()[0], 0), 0);

  // No start_tunnel follows: this answer alone has to bring the second launch.
  EXPECT_TRUE(give_answer("manage"));
  // Stops the test on failure, as the next line needs a second entry in launches().
  CO_ASSERT(co_await async::timeout(30s, until(VpnStatus::connected, 2)));
  ::kill(launches()[1], SIGKILL);
  EXPECT_TRUE(co_await async::timeout(30s, until(VpnStatus::connected, 3)));

  install_test_extension(extension, "2", provider);
  EXPECT_TRUE(activate_extension(extension));
  EXPECT_TRUE(co_await async::timeout(30s, until(VpnStatus::connected, 4)));

  EXPECT_TRUE(deactivate_extension(extension));
  EXPECT_TRUE(co_await async::timeout(15s, until(VpnStatus::disconnected, 4)));
  EXPECT_FALSE(start_tunnel(1));
}

}  // namespace
}  // namespace launchd
