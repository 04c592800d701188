#include "app_state/app_state.h"

#include <gmock/gmock.h>

#include "async/testing.h"
#include "events/capture.h"
#include "host/test_host.h"
#include "ipc_manager/test_daemon.h"

namespace app_state {
namespace {

using daemon_status::DaemonStatus;
using std::chrono::seconds;

ASYNC_TEST(AppState, FindsTheDaemonWheneverItComes) {
  ipc_manager::TestDaemon daemon;
  daemon.is_running = false;
  host::TestHost desktop;
  events::Capture log("state");
  AppState app(daemon, desktop.host);
  co_await async::sleep(seconds(5));
  EXPECT_EQ(*app.manager.problem(), ipc_manager::DaemonConnectionProblem::not_running);
  EXPECT_EQ(app.registration.state()->kind, sign_in::RegistrationState::initial);

  daemon.calls.get_registration_info = [] {
    return ipc_manager::answer<registration::RegistrationInfo>({});
  };
  daemon.is_running = true;
  co_await async::sleep(seconds(16));
  daemon.tell(DaemonStatus(daemon_status::Connected()));
  co_await async::sleep(seconds(1));
  EXPECT_EQ(*app.manager.problem(), std::nullopt);
  EXPECT_TRUE(app.tunnel.state()->is_connected());
  EXPECT_EQ(app.registration.state()->kind, sign_in::RegistrationState::registered);
  for (const char* told :
       {"daemon has changed state=not_running", "registration has changed state=registered",
        "window has changed state=app"})
    EXPECT_THAT(log.lines(), testing::Contains(testing::HasSubstr(told)));
}

}  // namespace
}  // namespace app_state
