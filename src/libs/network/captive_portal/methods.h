// The ways to find a portal. None has a time limit as a whole.

#pragma once

#include "captive_portal/checks.h"
#include "captive_portal/verdict.h"
#include "dynamic_timeouts/dynamic_timeouts.h"

namespace captive_portal {

// Asks for a page whose status is known. Any other status is somebody else's answer.
struct HttpRedirectDetection {
  std::string host;
  ProbeClient::KnownAddresses ips = {};
  Transport transport = {};
  async::Duration timeout =
      dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::captive_portal_http_redirect);
  std::string path = "/test";
  http::StatusCode expected_status{204};
};
async::Task<Verdict> run(HttpRedirectDetection detection);

// Asks for a page whose every byte is known: some portals keep the status and change the page.
struct ExpectedContent {
  std::string host;
  Transport transport = {};
  async::Duration timeout =
      dynamic_timeouts::get(dynamic_timeouts::TimeoutKind::captive_portal_expected_content);
};
async::Task<Verdict> run(ExpectedContent detection);

// Asks the probes of the makers of operating systems, which some portals intercept alone.
struct ThirdParty {
  Transport transport = {};
};
async::Task<Verdict> run(ThirdParty detection);

// Tries names, then HTTPS, then plain HTTP, and so also tells what else is wrong with a network.
struct LegacyDetection {
  Hosts hosts;
  Transport transport = {};
};
async::Task<Verdict> run(LegacyDetection detection);

// The outcomes of detections that ran side by side, in the order in which they ended.
class NamedOutcomes {
 public:
  void add(std::string_view name, Verdict outcome);
  Verdict collapse() const { return collapse_detection_results(outcomes_); }
  std::string to_debug() const { return "[" + text_ + "]"; }

 private:
  std::vector<Verdict> outcomes_;
  std::string text_;
};

}  // namespace captive_portal
