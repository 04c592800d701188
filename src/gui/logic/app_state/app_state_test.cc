/*
 * Runs a whole AppState against a scripted daemon and a fake desktop, in simulated steps of
 * setting up, sleeping and checking. The tests change the daemon's answers while the app is
 * running, and each sleep gives the app's own tasks time to notice.
 */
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

  // Set before the daemon starts to run, so that the first request for the registration already
  // has an answer.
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

// A daemon of another version ends the collection of a client that goes, and tells the outcome of a
// speed test only once.
ASYNC_TEST(AppState, KnowsWhatARestartWouldCost) {
  ipc_manager::TestDaemon daemon;
  const std::string running = R"({"InProgress": null})";
  std::string speed_test = running;
  // Captures speed_test by reference, so assigning to that string later changes what the daemon
  // answers from then on. The copy made below for the results reads the same string.
  daemon.calls.start_speed_test_json = [&] { return ipc_manager::answer<std::string>(speed_test); };
  daemon.calls.get_speed_test_results_json = daemon.calls.start_speed_test_json;
  host::TestHost desktop;
  AppState app(daemon, desktop.host);
  co_await async::sleep(seconds(1));
  EXPECT_FALSE(app.is_busy() || app.has_unsaved());

  app.troubleshooting.collect(vayl_ipc::DiagnosticsCollection::Standard);
  EXPECT_TRUE(app.is_busy());
  co_await async::sleep(seconds(1));  // it is refused
  EXPECT_FALSE(app.is_busy());

  // Each window is hidden again before the next one is shown, so either of them alone must make
  // the app busy.
  for (host::TestWebWindow* page : {&desktop.sign_in_window, &desktop.portal_window}) {
    page->is_shown = true;
    EXPECT_TRUE(app.is_busy());
    page->is_shown = false;
  }

  app.speed_test.run();
  co_await async::sleep(seconds(5));
  EXPECT_TRUE(app.is_busy());
  EXPECT_FALSE(app.has_unsaved());
  // The result is JSON held as a string within JSON, hence the escaped quotes. Once it is read,
  // the test no longer runs but its result counts as unsaved.
  speed_test = R"({"Success": "{\"inside_tunnel\": null}"})";
  co_await async::sleep(seconds(5));
  EXPECT_FALSE(app.is_busy());
  EXPECT_TRUE(app.has_unsaved());
}

}  // namespace
}  // namespace app_state
