// Timeouts and delays that policy can change while the process runs.
//
//   auto answer = co_await async::timeout(dynamic_timeouts::get(TimeoutKind::api_request), ask());
//
// Read a value where it is used and keep no copy, so that a change counts from the next use on.
// Everything here may be called from any thread.

#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "async/watch.h"
#include "record/record.h"

namespace dynamic_timeouts {

enum class TimeoutKind : std::uint8_t {
  captive_portal_expected_content,
  captive_portal_http_redirect,
  connectivity_check_trace,
  proxy_dns,
  api_lookup,
  api_request_retry,
  dns_lookup,
  masque_idle_min,
  masque_idle_max,
  h2_idle_min,
  h2_idle_max,
  api_request,
  secondary_protocol_race_delay_gatefold,
  secondary_protocol_race_delay_consumer,
  masque_port_stagger_delay_gatefold,
  masque_port_stagger_delay_consumer,
  preferred_ipv4_attempt_delay,
  speed_test_latency_probe,
  speed_test_turn_credentials,
  native_tun_reconfigure,
  uninstall_authorization_report_upload,
};
ENUMERATION(TimeoutKind);

// The value of one kind in each of the two profiles.
struct TimeoutPair {
  std::chrono::nanoseconds normal{};  // "default" where it is written
  std::chrono::nanoseconds high{};
  RECORD(TimeoutPair);
};

// A policy's override of one timeout. A missing value keeps the built-in one.
struct PartialOverride {
  std::optional<std::chrono::nanoseconds> normal;
  std::optional<std::chrono::nanoseconds> high;
};

struct TimeoutState {
  bool high_enabled = false;
  std::map<TimeoutKind, TimeoutPair> overrides;
  RECORD(TimeoutState);
};

// The current value of a timeout.
std::chrono::nanoseconds get(TimeoutKind kind);

TimeoutState current();
// Follows the state from now on: told of each change, but not of a setter that changed nothing.
async::WatchReceiver<TimeoutState> subscribe();

// Replaces all overrides: a kind that is missing returns to its built-in values.
void set_overrides(const std::map<TimeoutKind, PartialOverride>& overrides);

void set_high_timeouts(bool enabled);
inline void enable_high_timeouts() { set_high_timeouts(true); }
inline void disable_high_timeouts() { set_high_timeouts(false); }
bool is_high_timeouts_enabled();

// Takes over the state of another process.
void restore(TimeoutState state);

}  // namespace dynamic_timeouts
