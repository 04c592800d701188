/*
 * Writes three network reports as text: checks of the managed networks, captive portal detections,
 * and the lookup of one name. The first two spawn a task for each item, then collect results until
 * none is left, so one slow item does not hold up the start of the others. Failures of a detection
 * or of collecting the network information become part of the text, not errors for the caller.
 */
#include "vayl_diag/network_reports.h"

#include "async/task_set.h"
#include "captive_portal/detection.h"
#include "connectivity_report/connectivity_report.h"
#include "events/span.h"
#include "managed_network_probe/check.h"
#include "network_info/collect.h"

namespace vayl_diag {
namespace {

using namespace std::chrono_literals;
using async::Task;
using connectivity_report::heading;

// Holds for each detection by itself. They are spawned together, so their waits overlap and do not
// add up.
constexpr async::Duration portal_check_limit = 5s;

// Takes the detection by value, so that the coroutine owns it for as long as it runs.
Task<std::expected<captive_portal::Verdict, async::TimedOut>> run_with_limit(
    captive_portal::SupportedDetections detection) {
  co_return co_await async::timeout(portal_check_limit, captive_portal::run(std::move(detection)));
}

}  // namespace

Task<std::string> get_alternate_networks_check_report(
    std::vector<managed_networks::AlternateNetwork> networks) {
  SPAN_INFO(span, "get_alternate_networks_check_report");
  std::string report = heading("Alternate Networks Check");
  const auto tls = managed_network_probe::TlsConfiguration::standard();
  async::TaskSet<managed_network_probe::AlternateNetworkCheckResult> checks;
  for (const auto& network : networks)
    checks.spawn(network.name, managed_network_probe::perform_check(network, tls));
  while (!checks.empty()) {
    auto check = co_await checks.next();
    // A check without an outcome adds nothing, not even its name. Results carry their names and
    // are not matched by position.
    if (check.outcome) report += check.name + ":\n" + check.outcome->to_text() + "\n\n";
  }
  co_return report;
}

Task<std::string> get_captive_portal_detection_report() {
  SPAN_INFO(span, "get_captive_portal_detection_report");
  std::string report = heading("Captive Portal Detections");
  auto network = co_await network_info::collect_off_thread();
  if (!network) {
    co_return report + "Failed to collect network info for checks\n" + network.error().to_debug() +
        '\n';
  }
  async::TaskMap<std::string, std::expected<captive_portal::Verdict, async::TimedOut>> detections;
  for (auto& detection :
       captive_portal::SupportedDetections::get_all({.network_info = std::move(*network)})) {
    // Copied first, because the detection is moved away in the same call that needs its name.
    const std::string name = detection.name;
    detections.spawn(name, name, run_with_limit(std::move(detection)));
  }
  while (!detections.empty()) {
    auto [name, outcome] = co_await detections.next();
    report += "Captive Portal Detection [" + name + "] \n";
    // There are two layers: the outer error is a task that failed, the inner one a detection that
    // hit the time limit. Only behind both is a verdict.
    report += !outcome    ? "\npanicked: " + outcome.error().to_text()
              : !*outcome ? "timed out"
                          : to_debug(**outcome);
    report += "\n\n";
  }
  co_return report;
}

Task<std::string> dns_resolver_check() {
  SPAN_INFO(span, "dns_resolver_check");
  // The final dot makes the name absolute, so the resolver appends no search domain.
  const std::string name = "connectivity-check.vayl-svc.";
  const auto resolved = co_await connectivity_report::resolve_dns({name, {}});
  co_return name + " DNS resolution:\n" + resolved.text;
}

}  // namespace vayl_diag
