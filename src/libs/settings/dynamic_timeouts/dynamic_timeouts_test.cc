/*
 * Checks through the public functions which value wins among built-in pair, override and profile,
 * when followers are told, what is logged and how the state looks as JSON. All tests work on the
 * one state of the process, so their order must not matter.
 */
#include "dynamic_timeouts/dynamic_timeouts.h"

#include <gmock/gmock.h>

#include "events/capture.h"

namespace dynamic_timeouts {
namespace {

using namespace std::chrono_literals;
using enum TimeoutKind;

// The state belongs to the process: each test starts from that of a new one.
class DynamicTimeouts : public testing::Test {
 protected:
  // This logs a line too, but before the body of a test begins its capture.
  DynamicTimeouts() { restore({}); }
};

TEST_F(DynamicTimeouts, PolicyReplacesSingleValues) {
  EXPECT_EQ(get(api_request), 10s);

  // Each override gives one half only. The other stays built in: 5 s for dns_lookup by default, 30
  // s for api_request in the high profile.
  set_overrides({{api_request, {.normal = 15s}}, {dns_lookup, {.high = 1ms}}});
  EXPECT_EQ(get(api_request), 15s);
  EXPECT_EQ(get(dns_lookup), 5s);
  enable_high_timeouts();
  EXPECT_EQ(get(api_request), 30s);
  EXPECT_EQ(get(dns_lookup), 1ms);

  set_overrides({{api_request, {.high = 40s}}});
  EXPECT_EQ(get(api_request), 40s);
  EXPECT_EQ(get(dns_lookup), 15s) << "an override that policy no longer has";
}

TEST_F(DynamicTimeouts, FollowersHearOfChangesOnly) {
  events::Capture log("dynamic_timeouts");
  auto follower = subscribe();
  // Puts a fresh subscription in place and asks the old one, so that each call answers only for
  // the time since the last.
  auto told = [&] { return std::exchange(follower, subscribe()).has_changed(); };

  set_high_timeouts(true);
  EXPECT_TRUE(told());
  set_high_timeouts(true);
  EXPECT_FALSE(told());
  set_overrides({{masque_idle_max, {.normal = 20s}}});
  EXPECT_TRUE(told());
  set_overrides({{masque_idle_max, {.normal = 20s, .high = 56s}}});
  EXPECT_FALSE(told()) << "56 s is the built-in value";
  restore(current());
  EXPECT_FALSE(told());
  restore({});
  EXPECT_TRUE(told());

  // All six calls log their line, even the three of which followers heard nothing.
  EXPECT_THAT(log.lines(),
              testing::ElementsAre(
                  "INFO dynamic_timeouts: Dynamic timeouts: high profile enabled",
                  "INFO dynamic_timeouts: Dynamic timeouts: high profile enabled",
                  "INFO dynamic_timeouts: Dynamic timeouts: override table replaced count=1",
                  "INFO dynamic_timeouts: Dynamic timeouts: override table replaced count=1",
                  "INFO dynamic_timeouts: Dynamic timeouts: state restored high_enabled=true "
                  "overrides=1",
                  "INFO dynamic_timeouts: Dynamic timeouts: state restored high_enabled=false "
                  "overrides=0"));
}

TEST_F(DynamicTimeouts, TravelAsJson) {
  set_high_timeouts(true);
  set_overrides({{preferred_ipv4_attempt_delay, {.normal = 1s}}});
  auto json = record::to_json(current());
  // Only the default half was overridden. The high one is the built-in 500 ms, since the table
  // holds whole pairs.
  EXPECT_EQ(json, R"({"high_enabled":true,"overrides":{"preferred_ipv4_attempt_delay":)"
                  R"({"default":{"secs":1,"nanos":0},"high":{"secs":0,"nanos":500000000}}}})");
  EXPECT_EQ(record::from_json<TimeoutState>(json), current());

  // No kind is called lunch, and the state is refused as a whole instead of losing that entry.
  auto unknown = R"({"high_enabled":true,"overrides":{"lunch":{"default":{"secs":1,"nanos":0},)"
                 R"("high":{"secs":1,"nanos":0}}}})";
  EXPECT_FALSE(record::from_json<TimeoutState>(unknown));
}

}  // namespace
}  // namespace dynamic_timeouts
