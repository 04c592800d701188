/*
 * Runs the detections side by side, each under its own deadline, and reduces their verdicts to
 * one. get_all prepares them from the configuration, check_captive_portal_inner spawns each
 * through run_until and run, and NamedOutcomes collects what does not settle the matter at once. A
 * portal with a redirect location ends the wait; otherwise the collected outcomes are collapsed
 * after the last detection. The same statistic is counted on two levels: with a label for each
 * detection that finds a portal, and without one for the run.
 */
#include "captive_portal/detection.h"

#include "async/task_set.h"
#include "captive_portal/methods.h"
#include "events/log.h"
#include "events/span.h"
#include "product/service_addresses.h"
#include "stats/recorder.h"

namespace captive_portal {
namespace {

using namespace std::chrono_literals;
using stats::StatisticsRecorder;
using VerdictInTime = std::expected<Verdict, async::TimedOut>;

constexpr const char* log_target = "captive_portal";
constexpr const char* detections_target = "captive_portal::detections";
constexpr std::string_view component = "captive_portal";
constexpr std::string_view detection_succeeded = "detection-succeeded";
constexpr auto detection_limit = 5s;

// Sends nothing: it repeats what the network snapshot already says, so it never waits.
struct OsDetected {
  bool captive_network;
};

async::Task<Verdict> run(OsDetected detection) {
  if (!detection.captive_network) co_return no_captive_portal_detected;
  co_return Detection{.kind = Detection::OsDetectedCaptivePortal};
}

// Wraps the settings of a detection in a function that can be called repeatedly. Each call gives
// run its own copy, and the type of the settings picks the overload.
template <class Method>
SupportedDetections supported(std::string name, std::string_view type, Method method) {
  return {std::move(name), type, [method = std::move(method)] { return run(method); }};
}

// Takes an instant, so the time counts from the moment of spawning and not from when the task
// first gets to run.
async::Task<VerdictInTime> run_until(async::Instant deadline, SupportedDetections detection) {
  co_return co_await async::timeout_at(deadline, run(std::move(detection)));
}

// Owns the set, which keeps the detections alive until each has ended. Their results are dropped
// here, but run has by then counted and logged those that finished in time.
async::Task<> let_finish(async::TaskSet<VerdictInTime> detections) {
  while (!detections.empty()) co_await detections.next();
}

// Stands on both ways out of check_captive_portal_inner, so one run adds at most one here, however
// many detections succeeded.
Verdict counted(Verdict verdict) {
  if (is_portal(verdict)) StatisticsRecorder::counter(detection_succeeded, component).increment();
  return verdict;
}

std::string names_of(const std::vector<SupportedDetections>& detections) {
  std::string names;
  for (const auto& detection : detections) names += (names.empty() ? "" : ",") + detection.name;
  return names;
}

}  // namespace

std::vector<SupportedDetections> SupportedDetections::get_all(const Config& config) {
  Transport transport = Transport::for_config(config);
  // The detections that ask a single host use the first one; only the legacy detection gets the
  // whole list.
  std::string host(product::portal_probe_hosts.front());
  std::vector addresses(product::portal_probe_addresses.begin(),
                        product::portal_probe_addresses.end());
  // The name may contain the host, while the type is a fixed word, so the label in the statistics
  // does not vary with the host. http-redirect and no-dns are the same method, told apart by the
  // given addresses.
  return {
      supported("legacy", "legacy", LegacyDetection{probe_hosts(), transport}),
      supported("os-detected", "operating-system",
                OsDetected{config.network_info && config.network_info->captive_network}),
      supported("http-redirect[" + host + "]", "http-redirect",
                HttpRedirectDetection{.host = host, .transport = transport}),
      supported("no-dns-redirect[" + host + "]", "no-dns",
                HttpRedirectDetection{.host = host, .ips = addresses, .transport = transport}),
      supported("expected-content", "expected-content",
                ExpectedContent{.host = host, .transport = transport}),
      supported("third-party", "third-party", ThirdParty{transport}),
  };
}

async::Task<Verdict> run(SupportedDetections detection) {
  SPAN_DEBUG_TO(detections_target, span, "run").with("detection_type", detection.name);
  Verdict outcome = co_await detection.method();
  if (is_portal(outcome)) {
    StatisticsRecorder::counter_with_label(
        detection_succeeded, component, {"detection-type", std::string(detection.detection_type)})
        .increment();
  }
  LOG_DEBUG_TO(detections_target, "").with("return", outcome);
  co_return outcome;
}

async::Task<Verdict> check_captive_portal(Config config) {
  co_return co_await check_captive_portal_inner(SupportedDetections::get_all(config),
                                                detection_limit);
}

async::Task<Verdict> check_captive_portal_inner(std::vector<SupportedDetections> detections,
                                                async::Duration limit) {
  LOG_DEBUG_TO(log_target, "Running captive portal detections [{}]", names_of(detections));
  async::TaskSet<VerdictInTime> running;
  // All are spawned before the first wait, so their deadlines nearly coincide and the run takes
  // about one limit, not one per detection.
  for (const SupportedDetections& detection : detections)
    running.spawn(detection.name, run_until(async::after(limit), detection));

  NamedOutcomes outcomes;
  while (!running.empty()) {
    // The outcome has three layers: whether the task ended properly, whether it met its deadline,
    // and the verdict. Detections that fail on the first two never reach outcomes, so they do not
    // show up as an error either.
    auto ended = co_await running.next();
    if (!ended.outcome) {
      LOG_WARN_TO(log_target, "Captive portal detection panicked")
          .with("err", ended.outcome.error())
          .with("detection_name", ended.name);
    } else if (!*ended.outcome) {
      LOG_WARN_TO(log_target, "Captive portal detection timed out")
          .with("detection_name", ended.name);
    } else if (Verdict& outcome = **ended.outcome;
               is_portal(outcome) && (*outcome)->redirect_location) {
      // Destroying the set on return would end the detections still in it, so it moves to a
      // detached task first. outcome refers into ended, not into the set, and stays valid.
      async::spawn("remaining portal detections", let_finish(std::move(running))).detach();
      co_return counted(std::move(outcome));
    } else {
      outcomes.add(ended.name, std::move(outcome));
    }
  }
  LOG_DEBUG_TO(log_target, "Captive portal detection completed").with("results", outcomes);
  co_return counted(outcomes.collapse());
}

}  // namespace captive_portal
