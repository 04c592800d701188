// Whether the network holds traffic behind a captive portal. Six detections ask side by side
// (methods.h), since each kind of portal escapes some of them.
//
//   Verdict verdict = co_await check_captive_portal({.network_info = network});
//   if (is_portal(verdict)) open_in_browser((*verdict)->trigger_url);
//
// The firewall must let the probes out meanwhile. Nothing is kept from one run to the next.

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "async/task.h"
#include "async/time.h"
#include "captive_portal/config.h"
#include "captive_portal/verdict.h"

namespace captive_portal {

// One detection that is ready to run.
struct SupportedDetections {
  std::string name;                 // in logs and reports
  std::string_view detection_type;  // in statistics
  std::function<async::Task<Verdict>()> method;

  // All six. They keep the configuration and the dynamic timeouts as they are now.
  static std::vector<SupportedDetections> get_all(const Config& config);
};

// Counts and logs what it finds. The time limit is the caller's.
async::Task<Verdict> run(SupportedDetections detection);

// All detections, for five seconds at most.
async::Task<Verdict> check_captive_portal(Config config);

// Detections that exceed the limit are left out; if all do, there is no portal. The first portal
// that redirects ends the run, and the other detections finish by themselves. Dropping the run
// before that ends them.
async::Task<Verdict> check_captive_portal_inner(std::vector<SupportedDetections> detections,
                                                async::Duration limit);

}  // namespace captive_portal
