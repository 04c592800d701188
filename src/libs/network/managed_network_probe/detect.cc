/*
 * Probes all networks side by side and returns the name from the first probe that finishes with
 * one. detect_network spawns a task for each network and takes the outcomes as they come in; an
 * empty name only means waiting for the next. The probes share one flag, which affects what they
 * log and not what they return.
 */
#include "managed_network_probe/detect.h"

#include <atomic>
#include <stdexcept>

#include "async/task_set.h"
#include "events/log.h"

namespace managed_network_probe {

namespace {

using namespace std::chrono_literals;
using Name = std::optional<std::string>;

constexpr int most_attempts = 3;
// The pause follows the last attempt as well, so three misses that come at once take 1500 ms.
constexpr async::Duration pause_after_attempt = 500ms;

async::Task<Name> probe(managed_networks::AlternateNetwork network, TlsConfiguration configuration,
                        std::atomic<bool>* any_detected) {
  // This refers to the parameter, which lives as long as the coroutine, so it stays valid across
  // the waits.
  const std::string& name = network.name;
  LOG_DEBUG("Starting alternate network check").with("name", name);
  // Inside the loop, left counts the attempts that remain after this one: 2, 1, 0.
  for (int left = most_attempts; left-- > 0;) {
    auto result = co_await perform_check(network, configuration);
    if (result.detected()) {
      // The exchange returns the earlier value, so just one probe sees false, even if two detect
      // their networks at the same moment on different threads.
      if (any_detected->exchange(true)) {
        LOG_WARN("Multiple alternate networks detected").with("name", name);
      } else {
        LOG_DEBUG("Detected alternate network").with("name", name);
      }
      co_return name;
    }
    if (result.kind == AlternateNetworkCheckResult::TimedOut) {
      LOG_WARN("Alternate network check timed out").with("name", name);
      // A check that timed out has used its whole limit, so it is not repeated.
      break;
    }
    LOG_DEBUG("Did not detect alternate network. retrying...")
        .with("name", name)
        .with("retries_left", left)
        .with("err", result);
    co_await async::sleep(pause_after_attempt);
  }
  co_return std::nullopt;
}

}  // namespace

async::Task<Name> detect_network(std::vector<managed_networks::AlternateNetwork> networks,
                                 TlsConfiguration configuration) {
  // Declared before the set and so destroyed after it, since the probes hold a pointer to the
  // flag.
  std::atomic<bool> any_detected = false;
  async::TaskSet<Name> probes;
  for (auto& network : networks) {
    probes.spawn("managed network probe", probe(std::move(network), configuration, &any_detected));
  }
  while (!probes.empty()) {
    auto outcome = (co_await probes.next()).outcome;
    // An error here is that of the task itself. A network that was not found is a successful
    // outcome with an empty name.
    if (!outcome) throw std::runtime_error(outcome.error().to_text());
    if (*outcome) co_return std::move(*outcome);
  }
  co_return std::nullopt;
}

}  // namespace managed_network_probe
