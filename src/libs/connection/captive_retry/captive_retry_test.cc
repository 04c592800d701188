/*
 * Plays scripted attempts and detections against the retry loop and compares what the firewall,
 * the clients and the context get to see. Network is both the attempt that the loop runs and the
 * source of its verdicts, and each test gives it a list of passes. retry() first records what a
 * closed firewall looks like, runs the loop, and then waits an hour to catch reminders that
 * outlive it. The expected times follow from the lengths of the passes and the pauses between
 * them.
 */
#include "captive_retry/captive_retry.h"

#include <gmock/gmock.h>

#include "async/join.h"
#include "async/testing.h"
#include "bus/testing.h"
#include "connection_config/test_surroundings.h"
#include "daemon_status/messages.h"
#include "vayl_ipc/broadcast.h"

namespace captive_retry {
namespace {

using namespace std::chrono_literals;
using async::Task;
using captive_portal::Verdict;
using connect_attempt::AttemptFailure;
using Stage = connect_attempt::ConnectAttemptStage;
using Outcome = std::expected<void, AttemptFailure>;
using testing::ElementsAre;
using enum CaptivePortalRetryError;

const Outcome connects;
// The first flag says that the attempt timed out, the second that it cannot be recovered.
const Outcome times_out = std::unexpected(AttemptFailure{true, false, "timed out"});
const Outcome is_refused = std::unexpected(AttemptFailure{false, false, "refused"});
const Outcome is_hopeless = std::unexpected(AttemptFailure{false, true, "hopeless"});
const Verdict no_portal = std::nullopt;
const Verdict portal = captive_portal::Detection{.trigger_url = "http://portal/"};
const Verdict bad_network = std::unexpected(captive_portal::DetectionError::BadNetwork);

// By default the detection ends 2 s before the attempt, so the firewall has already been changed
// when the attempt ends.
struct Pass {
  Outcome attempt;
  Verdict verdict;
  async::Duration attempt_takes = 3s, detection_takes = 1s;
};

// Plays the passes; the last one goes on for ever.
class Network final : public connect_attempt::ConnectAttempt {
 public:
  explicit Network(std::vector<Pass> passes) : passes_(std::move(passes)) {
    bus_.fake([this](vayl_ipc::BroadcastTransientUpdate sent) {
      auto* reminder = std::get_if<vayl_ipc::update::CaptivePortalDetected>(&sent.update);
      // Whole seconds since the start; fractions are cut off.
      told.push_back(std::to_string((async::now() - start_) / 1s) + " " +
                     (reminder ? reminder->url : "timeout"));
    });
    bus_.fake([this](daemon_status::CaptivePortalDetected) { ++portals_reported; });
    bus_.start();
  }

  // None after a success.
  Task<std::optional<CaptivePortalRetryError>> retry(
      settings::EndTime until = settings::EndTime::indefinitely()) {
    std::ignore = co_await firewall::FirewallTransactionBuilder()
                      .start({}, firewall::CatchAllPolicy::Deny)
                      .commit(around_.firewall.commander());
    // firewall_state() compares with this text, so it has to be taken before the loop touches the
    // firewall.
    closed_rules_ = around_.firewall.filter().rules();
    auto ended = co_await retry_with_captive_portal_until(around_.config(), this,
                                                          {.until = until, .context = context},
                                                          [this](auto) { return detect(); });
    // The time is taken before the long sleep, which would otherwise count as part of the retries.
    took = async::now() - start_;
    co_await async::sleep(1h);  // for reminders that should not come
    EXPECT_EQ(firewall_state(), "closed");
    co_return ended ? std::nullopt : std::optional(ended.error());
  }

  Task<> move_after(async::Duration delay, std::string wifi) {
    co_await async::sleep(delay);
    around_.network.send(around_.wifi(std::move(wifi)));
  }

  connect_attempt::ConnectionAttemptContext context;
  std::vector<Stage> stages;          // that the attempts were given
  std::vector<std::string> firewall;  // at the end of each attempt
  std::vector<std::string> told;      // to the clients, after so many seconds
  int portals_reported = 0;
  std::optional<std::string> moves_to;  // during the first detection, which finds a portal
  async::Duration took{};

 private:
  // run() has to add its stage first, since the number of stages selects the pass. With three
  // passes, the fourth attempt takes min(4, 3) - 1 = 2, the last one again.
  const Pass& pass() const { return passes_[std::min(stages.size(), passes_.size()) - 1]; }

  Task<Outcome> run(Stage stage) override {
    stages.push_back(stage);
    co_await async::sleep(pass().attempt_takes);
    firewall.push_back(firewall_state());
    co_return pass().attempt;
  }

  // While moves_to is set, the detection reports a portal just after the network has changed. The
  // loop then has to detect again, and gets the verdict of the pass.
  Task<Verdict> detect() {
    EXPECT_NE(firewall_state(), "closed");
    co_await async::sleep(pass().detection_takes);
    if (!moves_to) co_return pass().verdict;
    around_.network.send(around_.wifi(*std::exchange(moves_to, std::nullopt)));
    co_return portal;
  }

  std::string firewall_state() {
    std::string rules = around_.firewall.filter().rules();
    // With no rules at all the firewall is fully open, as for a login. Rules other than the closed
    // ones let only the detection through.
    return rules == closed_rules_ ? "closed" : rules.empty() ? "login" : "detection";
  }

  const async::Instant start_ = async::now();
  std::vector<Pass> passes_;
  connection_config::TestSurroundings around_;
  std::string closed_rules_;
  bus::TestBus bus_;
};

ASYNC_TEST(Retry, MakesASingleAttemptBehindAClosedFirewall) {
  // The portal in this pass is never seen: with an empty end time there is no detection, and the
  // context gets no stage.
  Network network({{times_out, portal}});
  EXPECT_EQ(co_await network.retry({}), AttemptFailed);
  EXPECT_THAT(network.firewall, ElementsAre("closed"));
  EXPECT_TRUE(network.told.empty());
  EXPECT_FALSE(network.context.facts().last_stage);
}

ASYNC_TEST(Retry, DoesNotWaitForTheDetectionAfterASuccess) {
  // The verdict would come at 4 s, but the success at 1 s ends the loop. The stage is noted all
  // the same, unchanged.
  Network network({{connects, portal, 1s, 4s}});
  EXPECT_EQ(co_await network.retry(), std::nullopt);
  EXPECT_EQ(network.took, 1s);
  EXPECT_TRUE(network.told.empty());
  EXPECT_EQ(network.context.facts().last_stage, Stage());
}

ASYNC_TEST(Retry, GivesUpWhenTryingAgainCannotHelp) {
  struct Case {
    Pass pass;
    std::vector<std::string> told;
  };
  // Each case takes 4 s: in the first three the failure at 1 s waits for the verdict, and in the
  // last the verdict waits for the failure.
  for (const Case& row : std::vector<Case>{
           {{is_refused, no_portal, 1s, 4s}, {}},
           {{is_refused, bad_network, 1s, 4s}, {}},
           {{times_out, bad_network, 1s, 4s}, {"4 timeout"}},
           {{is_hopeless, portal, 4s, 1s}, {"1 http://portal/"}},
       }) {
    Network network({row.pass});
    EXPECT_EQ(co_await network.retry(), AttemptFailed);
    EXPECT_EQ(network.took, 4s);
    EXPECT_EQ(network.told, row.told);
  }
}

ASYNC_TEST(Retry, OpensTheFirewallUntilThePortalIsPassed) {
  // The passes begin at 0, 5, 10, 15 and 218 s: pauses of 2 s follow the portals, then 2 s and 3 s
  // the timeouts. The reminder due at 121 s is missing because the third pass has stopped it, and
  // the portal of the fifth is announced anew at 219 s. That portal is also reported, though the
  // attempt succeeds, which makes three.
  Network network({{is_refused, portal},
                   {times_out, portal},
                   {times_out, no_portal},
                   {times_out, no_portal, 200s},
                   {connects, portal}});
  EXPECT_EQ(co_await network.retry(), std::nullopt);
  EXPECT_THAT(network.firewall, ElementsAre("login", "login", "closed", "closed", "login"));
  EXPECT_THAT(network.stages, ElementsAre(Stage(), Stage{Stage::DetectedCaptivePortal, 1},
                                          Stage{Stage::DetectedCaptivePortal, 2},
                                          Stage{Stage::CaptivePortalNoLongerDetected, 2},
                                          Stage{Stage::NoCaptivePortalDetected, 0, true}));
  EXPECT_THAT(network.told, ElementsAre("1 http://portal/", "219 http://portal/"));
  EXPECT_EQ(network.portals_reported, 3);
  EXPECT_EQ(network.context.facts().captive_portal_ssid, "Cafe");
}

// Consumers' attempts have no end, and the edge may be down for a day.
ASYNC_TEST(Retry, PausesForAMinuteAtMostUntilTheNetworkIsAnother) {
  Network network({{times_out, no_portal}});
  auto moving = async::spawn("move", network.move_after(1h, "Train"));
  auto ended = async::spawn("retry", network.retry(settings::EndTime::after(1h + 30s)));
  co_await async::sleep(30s);
  // Attempts of 3 s with pauses of 2, 3, 4.5 and 6.75 s put the start of the fifth at about 28 s.
  EXPECT_GE(network.stages.size(), 5);
  co_await async::sleep(59min);
  // If all the pauses lasted a minute, a pass would take 63 s and 57 attempts would have begun by
  // now; the shorter first pauses add a few.
  EXPECT_THAT(network.stages.size(), testing::AllOf(testing::Ge(57), testing::Le(70)));
  EXPECT_TRUE(network.context.facts().is_pausing);
  const std::size_t before = network.stages.size();
  co_await async::sleep(59s);
  // The move after an hour ends the long pause and sets the delays back to 2 s, so several
  // attempts fit into the remaining half minute.
  EXPECT_GE(network.stages.size(), before + 4);
  EXPECT_EQ((co_await ended.wait()).value(), RetriesTimedOut);
}

ASYNC_TEST(Retry, DoesNotPauseWhenTheNetworkHasChangedDuringTheAttempt) {
  Network network({{times_out, no_portal, 20s}});
  auto ended = async::spawn("retry", network.retry(settings::EndTime::after(2h)));
  co_await async::sleep(1h);
  while (network.context.facts().is_pausing) co_await async::sleep(1s);
  // An attempt of 20 s has just begun, and the move falls into it. The pause that follows would
  // last a minute, so the one further attempt shows that it was skipped.
  const std::size_t before = network.stages.size();
  co_await network.move_after(1s, "Train");
  co_await async::sleep(20s);
  EXPECT_EQ(network.stages.size(), before + 1);
  std::ignore = co_await ended.wait();
}

ASYNC_TEST(Retry, KeepsTheFirewallClosedWhenThePortalIsLeftDuringTheDetection) {
  // The first detection ends at 4 s with a portal that has been left, the second at 8 s with none.
  // The firewall is therefore closed well before the attempt ends at 20 s.
  Network network({{is_refused, no_portal, 20s, 4s}});
  network.moves_to = "Train";
  EXPECT_EQ(co_await network.retry(), AttemptFailed);
  EXPECT_THAT(network.firewall, ElementsAre("closed"));
  EXPECT_TRUE(network.told.empty());
}

ASYNC_TEST(Retry, RemindsOfTheLatestPortalUntilTheTimeIsUp) {
  // The second portal is found at 6 s but causes no message of its own: it replaces the address,
  // which the next reminder, 120 s after the first, picks up.
  Network network({{is_refused, portal},
                   {is_refused, captive_portal::Detection{.trigger_url = "http://other/"}}});
  EXPECT_EQ(co_await network.retry(settings::EndTime::after(250s)), RetriesTimedOut);
  EXPECT_THAT(network.told, ElementsAre("1 http://portal/", "121 http://other/",
                                        "241 http://other/", "250 timeout"));
}

}  // namespace
}  // namespace captive_retry
