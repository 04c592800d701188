/*
 * Tests the collapse rule and the run with fake detections that sleep and then give a fixed
 * verdict, so no network is involved. fake uses one string as both name and type, which lets the
 * tests look for it in the logs as well as in the statistics. The recording or capture is created
 * before the run whose traces it is to hold.
 */
#include "captive_portal/detection.h"

#include <gmock/gmock.h>

#include "async/spawn.h"
#include "async/testing.h"
#include "events/capture.h"
#include "stats/recording.h"

namespace captive_portal {
namespace {

using namespace std::chrono_literals;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;

const Verdict none = no_captive_portal_detected;
const Verdict by_os = Detection{.kind = Detection::OsDetectedCaptivePortal};
const Verdict page_a = Detection{.trigger_url = "a"};
const Verdict page_b = Detection{.trigger_url = "b"};
const Verdict redirect = Detection{.trigger_url = "c", .redirect_location = "login"};
const Verdict bad_network = std::unexpected(DetectionError::BadNetwork);
const Verdict no_https = std::unexpected(DetectionError::NoHttpsConnectivity);

async::Task<Verdict> answer_after(async::Duration delay, Verdict verdict) {
  co_await async::sleep(delay);
  co_return verdict;
}

SupportedDetections fake(const char* name, async::Duration delay, Verdict verdict) {
  return {name, name, std::bind_front(answer_after, delay, verdict)};
}

TEST(Collapse, PrefersTheBestKnownPortalThenTheFirstError) {
  // Read downwards, the rows say: the first error beats "no portal", any portal beats an error, a
  // page beats the word of the operating system, the later page replaces the earlier, and a
  // redirect is not replaced by a page.
  const std::pair<std::vector<Verdict>, Verdict> cases[] = {
      {{}, none},
      {{none, no_https, bad_network}, no_https},
      {{bad_network, by_os, none}, by_os},
      {{by_os, page_a, by_os}, page_a},
      {{page_a, page_b}, page_b},
      {{redirect, page_b}, redirect},
  };
  for (const auto& [outcomes, expected] : cases)
    EXPECT_EQ(to_debug(collapse_detection_results(outcomes)), to_debug(expected));
}

ASYNC_TEST(Run, EndsWithTheFirstRedirectAndLetsTheOthersFinish) {
  stats::Recording recording;
  async::Instant start = async::now();
  std::vector detections{fake("early", 1s, page_a), fake("redirected", 2s, redirect),
                         fake("late", 3s, page_b)};
  // early is a portal too, but without a redirect location it does not end the run at 1s.
  EXPECT_EQ(co_await check_captive_portal_inner(detections, 5s), redirect);
  EXPECT_EQ(async::now() - start, 2s);
  EXPECT_THAT(recording.text(), Not(HasSubstr("late")));
  // At 2s the late detection still has one second to go. Sleeping until 4s gives the detached task
  // time to see it counted.
  co_await async::sleep(2s);
  EXPECT_THAT(recording.text(), HasSubstr("late"));
  EXPECT_EQ(recording.recorder().export_statistics().statistics.size(), 4u);  // and one for the run
}

ASYNC_TEST(Run, EndsItsDetectionsWhenItIsDropped) {
  stats::Recording recording;
  std::vector detections{fake("late", 3s, page_a)};
  // The timeout drops the run while late has two seconds left. The sleep that follows is long
  // enough that a surviving detection would have been recorded.
  EXPECT_FALSE(co_await async::timeout(1s, check_captive_portal_inner(detections, 5s)));
  co_await async::sleep(5s);
  EXPECT_EQ(recording.text(), "");
}

ASYNC_TEST(Run, LeavesOutDetectionsThatHangOrThrow) {
  events::Capture log("captive_portal");
  auto throws = []() static -> async::Task<Verdict> {
    throw std::logic_error("broken");
    // Never reached, but it makes the lambda a coroutine, so the exception arises inside the task
    // and not in the call that creates it.
    co_return redirect;
  };
  std::vector detections{fake("slow", 6s, bad_network), {"broken", "broken", throws}};
  // slow needs 6s against a limit of 5s, so its error is not collected. With broken gone as well,
  // nothing is left to collapse, which gives "no portal".
  EXPECT_EQ(co_await check_captive_portal_inner(detections, 5s), none);
  EXPECT_THAT(log.lines(), Contains(HasSubstr("Running captive portal detections [slow,broken]")));
  EXPECT_THAT(log.lines(), Contains(testing::ContainsRegex("detection timed out.*slow")));
  EXPECT_THAT(log.lines(), Contains(testing::ContainsRegex("detection panicked.*broken")));
}

}  // namespace
}  // namespace captive_portal
