// The app without its windows, as the user of the Mac has it.

#include <cstdlib>
#include <semaphore>

#include "app_state/app_state.h"
#include "async/local_thread.h"
#include "bridge_client/engine_lib.h"
#include "host/test_host.h"
#include "ipc_manager/engine_link.h"
#include "platform/paths.h"
#include "scenarios/product.h"

namespace scenarios {
namespace {

using onboarding::Phase;

// With the loop of events that a window system would have.
class App {
 public:
  // The engine comes from load(), which runs after the semaphore, the runtime and the task queue
  // are built, since members follow their order of declaration.
  App() : engine_(load()) {}

  // The predicate is tested first, so a state already reached costs no wait. Between tests the
  // thread sleeps until tasks_ signals an event, then runs the waiting tasks itself, so the state
  // changes on the thread that reads it.
  template <class Predicate>
  void wait_until(const std::string& what, Predicate is_so) {
    const auto deadline = std::chrono::steady_clock::now() + bed::patience;
    while (!is_so()) {
      if (std::chrono::steady_clock::now() > deadline) throw std::runtime_error("no " + what);
      // One second is the longest sleep, so the deadline is still checked when no event comes.
      if (events_.try_acquire_for(std::chrono::seconds(1))) tasks_.poll();
    }
  }

 private:
  // The variable is set before the library is loaded, so it is in place from the library's first
  // call on.
  static bridge_client::EngineLib load() {
    ::setenv("PLATFORM_ROOT", platform::root().c_str(), 1);
    return bridge_client::EngineLib::init_from(LIBRARY).value();
  }

  // Members are built from top to bottom and destroyed in reverse: the task queue needs the
  // semaphore and the runtime, and the state needs the link and the desktop, so each has to follow
  // what it uses.
  std::counting_semaphore<> events_{0};
  async::Runtime runtime_{{.threads = 2}};
  async::LocalThread tasks_{runtime_, [this] { events_.release(); }};
  bridge_client::EngineLib engine_;
  ipc_manager::EngineLink link_{std::nullopt};

 public:
  host::TestHost desktop;
  app_state::AppState state{link_, desktop.host};
};

class AppStory : public Product {};

TEST_F(AppStory, FromTheFirstLaunchToConnectedAndOnToAnOrganization) {
  App app;
  app_state::AppState& state = app.state;
  // Nothing has called start() yet, so the app has to report a problem before it can show any
  // phase.
  app.wait_until("word of the missing daemon",
                 [&] { return state.manager.problem()->has_value(); });
  start();
  app.wait_until("onboarding", [&] { return *state.orchestrator.phase() == Phase::onboarding; });
  app.wait_until("choice", [&] { return state.onboarding.state()->stage.index() == 1; });
  state.onboarding.choose_product(repositories::ProductType::consumer);
  app.wait_until("registration", [&] { return *state.orchestrator.phase() == Phase::app; });

  state.tunnel.connect();
  app.wait_until("connection", [&] { return state.tunnel.state()->is_connected(); });
  EXPECT_THAT(mac.cli({"status"}), testing::HasSubstr("Connected"));
  app.wait_until("settings", [&] { return state.settings.state()->settings.has_value(); });
  // This goes through the command line, so the app must learn of a change that it did not ask for.
  mac.cli({"disconnect"});
  app.wait_until("disconnection", [&] { return !state.tunnel.state()->is_connected(); });

  // A link that nobody in the app has asked for, as from another program.
  std::optional<sign_in::EnrolmentProposal> proposal;
  // The callback writes to proposal by reference, so proposal is declared first and outlives this
  // subscription.
  auto following =
      state.authenticator.proposals().follow([&](const auto& told) { proposal = told; });
  app.desktop.app_links.tell(bed.sign_in_url());
  // There is no wait here: the callback must have run by the time tell() returns.
  ASSERT_TRUE(proposal);
  state.orchestrator.accept(*proposal);
  app.wait_until("organization", [&] { return state.registration.state()->team_name == "acme"; });
  app.wait_until("app", [&] { return *state.orchestrator.phase() == Phase::app; });

  kill_and_start();
  app.wait_until("daemon", [&] { return !state.manager.problem()->has_value(); });
}

}  // namespace
}  // namespace scenarios
