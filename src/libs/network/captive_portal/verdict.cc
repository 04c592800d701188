#include "captive_portal/verdict.h"

#include <algorithm>
#include <utility>

#include "text/quote.h"

namespace captive_portal {
namespace {

std::pair<Detection::Kind, bool> rank(const Detection& portal) {
  return {portal.kind, portal.redirect_location.has_value()};
}

}  // namespace

std::string Detection::to_debug() const {
  if (kind == OsDetectedCaptivePortal) return "OsDetectedCaptivePortal";
  return "CaptivePortal { trigger_url: " + text::quoted(trigger_url) + ", redirect_location: " +
         (redirect_location ? "Some(" + text::quoted(*redirect_location) + ")" : "None") + " }";
}

std::string_view to_text(DetectionError error) {
  switch (error) {
    case DetectionError::NoDnsConnectivity:
      return "NoDnsConnectivity";
    case DetectionError::BadNetwork:
      return "BadNetwork";
    case DetectionError::NoHttpsConnectivity:
      return "NoHttpsConnectivity";
  }
  std::unreachable();
}

std::string to_debug(const CompletedDetection& completed) {
  return completed ? "DetectedPortal(" + completed->to_debug() + ")" : "NoCaptivePortalDetected";
}

std::string to_debug(const Verdict& verdict) {
  return verdict ? "Ok(" + to_debug(*verdict) + ")"
                 : "Err(" + std::string(to_text(verdict.error())) + ")";
}

Verdict collapse_detection_results(std::span<const Verdict> outcomes) {
  CompletedDetection best;
  for (const Verdict& outcome : outcomes) {
    if (is_portal(outcome) && (!best || rank(**outcome) >= rank(*best))) best = *outcome;
  }
  auto failed = std::ranges::find(outcomes, false, &Verdict::has_value);
  if (best || failed == outcomes.end()) return best;
  return *failed;
}

}  // namespace captive_portal
