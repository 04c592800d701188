/*
 * Keeps one state for the whole process in a watch channel: the flag of the high profile and a
 * table of overrides over the built-in pairs. A lookup takes the override of a kind or else its
 * built-in pair, and the flag picks the half. Every setter changes the state through replace(),
 * whose answer decides whether followers are told, and logs its line in either case.
 */
#include "dynamic_timeouts/dynamic_timeouts.h"

#include <algorithm>
#include <utility>

#include "events/log.h"
#include "record/describe.h"

namespace dynamic_timeouts {

using namespace std::chrono_literals;

// These texts are also the keys of the overrides in JSON. A text that is not listed makes reading
// the whole state fail.
DESCRIBE_ENUMERATION(TimeoutKind) {
  using enum TimeoutKind;
  enumeration.value<captive_portal_expected_content>("captive_portal_expected_content");
  enumeration.value<captive_portal_http_redirect>("captive_portal_http_redirect");
  enumeration.value<connectivity_check_trace>("connectivity_check_trace");
  enumeration.value<proxy_dns>("proxy_dns");
  enumeration.value<api_lookup>("api_lookup");
  enumeration.value<api_request_retry>("api_request_retry");
  enumeration.value<dns_lookup>("dns_lookup");
  enumeration.value<masque_idle_min>("masque_idle_min");
  enumeration.value<masque_idle_max>("masque_idle_max");
  enumeration.value<h2_idle_min>("h2_idle_min");
  enumeration.value<h2_idle_max>("h2_idle_max");
  enumeration.value<api_request>("api_request");
  enumeration.value<secondary_protocol_race_delay_gatefold>(
      "secondary_protocol_race_delay_gatefold");
  enumeration.value<secondary_protocol_race_delay_consumer>(
      "secondary_protocol_race_delay_consumer");
  enumeration.value<masque_port_stagger_delay_gatefold>("masque_port_stagger_delay_gatefold");
  enumeration.value<masque_port_stagger_delay_consumer>("masque_port_stagger_delay_consumer");
  enumeration.value<preferred_ipv4_attempt_delay>("preferred_ipv4_attempt_delay");
  enumeration.value<speed_test_latency_probe>("speed_test_latency_probe");
  enumeration.value<speed_test_turn_credentials>("speed_test_turn_credentials");
  enumeration.value<native_tun_reconfigure>("native_tun_reconfigure");
  enumeration.value<uninstall_authorization_report_upload>("uninstall_authorization_report_upload");
}

DESCRIBE_RECORD(TimeoutPair) {
  // The word default is reserved in C++, so the member cannot have the name that is written.
  record.field("default", normal);
  record.field("high", high);
}

DESCRIBE_RECORD(TimeoutState) {
  record.field("high_enabled", high_enabled);
  record.field("overrides", overrides);
}

namespace {

struct BuiltIn {
  TimeoutKind kind;
  TimeoutPair pair;
};

using enum TimeoutKind;
// A new kind needs a row here, as built_in() uses what it finds without checking for the end.
constexpr BuiltIn built_in_pairs[] = {
    {captive_portal_expected_content, {3s, 10s}},
    {captive_portal_http_redirect, {3s, 10s}},
    {connectivity_check_trace, {4s, 8s}},
    {proxy_dns, {6s, 20s}},
    {api_lookup, {2s, 10s}},
    {api_request_retry, {30s, 90s}},
    {dns_lookup, {5s, 15s}},
    {masque_idle_min, {5s, 15s}},
    {masque_idle_max, {50s, 56s}},
    {h2_idle_min, {3s, 10s}},
    {h2_idle_max, {30s, 45s}},
    {api_request, {10s, 30s}},
    {secondary_protocol_race_delay_gatefold, {2500ms, 5s}},
    {secondary_protocol_race_delay_consumer, {5s, 7500ms}},
    {masque_port_stagger_delay_gatefold, {250ms, 500ms}},
    {masque_port_stagger_delay_consumer, {500ms, 1s}},
    {preferred_ipv4_attempt_delay, {250ms, 500ms}},
    {speed_test_latency_probe, {5s, 15s}},
    {speed_test_turn_credentials, {65s, 120s}},
    {native_tun_reconfigure, {5s, 10s}},
    {uninstall_authorization_report_upload, {2s, 15s}},
};

TimeoutPair built_in(TimeoutKind kind) {
  return std::ranges::find(built_in_pairs, kind, &BuiltIn::kind)->pair;
}

// Lives as long as the process, since threads may read it until the very end.
async::WatchSender<TimeoutState>& state() {
  // The static is only a reference, so no destructor runs at exit. The first call creates the
  // state, and C++ makes other threads wait until that is done.
  static auto& state = *new async::WatchSender<TimeoutState>(TimeoutState{});
  return state;
}

// Tells the followers only when the value is another one.
template <class T>
bool replace(T& value, T replacement) {
  // Must come before the move, which may leave the replacement empty.
  bool changed = !(value == replacement);
  value = std::move(replacement);
  return changed;
}

}  // namespace

std::chrono::nanoseconds get(TimeoutKind kind) {
  // The override and the flag are read in one go, so that both belong to the same state. With the
  // high profile on and api_request overridden as 15 s by default only, the pair is {15 s, 30 s}
  // and the answer 30 s.
  return state().read([kind](const TimeoutState& state) {
    auto overridden = state.overrides.find(kind);
    auto pair = overridden == state.overrides.end() ? built_in(kind) : overridden->second;
    return state.high_enabled ? pair.high : pair.normal;
  });
}

TimeoutState current() { return state().value(); }

async::WatchReceiver<TimeoutState> subscribe() { return state().subscribe(); }

void set_overrides(const std::map<TimeoutKind, PartialOverride>& overrides) {
  std::map<TimeoutKind, TimeoutPair> pairs;
  for (const auto& [kind, given] : overrides) {
    auto pair = built_in(kind);
    // Missing halves are filled in here, so that the table holds whole pairs and get() need not
    // merge. It also makes equal what has equal effect: for masque_idle_max, 20 s alone and 20 s
    // with a high value of 56 s give the same pair, and followers are not told of the second.
    pairs[kind] = {.normal = given.normal.value_or(pair.normal),
                   .high = given.high.value_or(pair.high)};
  }
  state().modify([&](TimeoutState& state) { return replace(state.overrides, std::move(pairs)); });
  LOG_INFO("Dynamic timeouts: override table replaced").with("count", overrides.size());
}

void set_high_timeouts(bool enabled) {
  state().modify([&](TimeoutState& state) { return replace(state.high_enabled, enabled); });
  if (enabled) {
    LOG_INFO("Dynamic timeouts: high profile enabled");
  } else {
    LOG_INFO("Dynamic timeouts: default profile restored");
  }
}

bool is_high_timeouts_enabled() {
  return state().read([](const TimeoutState& state) { return state.high_enabled; });
}

void restore(TimeoutState restored) {
  // Both are taken for the log line before the state is moved away.
  auto high_enabled = restored.high_enabled;
  auto overrides = restored.overrides.size();
  // The flag and the table change in one step, so that followers never see the new one of them
  // with the old other.
  state().modify([&](TimeoutState& state) { return replace(state, std::move(restored)); });
  LOG_INFO("Dynamic timeouts: state restored")
      .with("high_enabled", high_enabled)
      .with("overrides", overrides);
}

}  // namespace dynamic_timeouts
