// The result of a detection, and how several results are combined.

#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace captive_portal {

// A portal that was found.
struct Detection {
  enum Kind : std::uint8_t { OsDetectedCaptivePortal, CaptivePortal };

  Kind kind = CaptivePortal;
  // The request that was intercepted: a browser that repeats it gets to the portal. Empty when it
  // is the operating system that has noticed one.
  std::string trigger_url = {};
  std::optional<std::string> redirect_location = {};  // a host

  std::string to_debug() const;
  bool operator==(const Detection&) const = default;
};

// None: the probe got through unhindered.
using CompletedDetection = std::optional<Detection>;

// Why a detection had no result.
enum class DetectionError : std::uint8_t { NoDnsConnectivity, BadNetwork, NoHttpsConnectivity };
std::string_view to_text(DetectionError error);

using Verdict = std::expected<CompletedDetection, DetectionError>;

inline constexpr std::nullopt_t no_captive_portal_detected = std::nullopt;
inline bool is_portal(const Verdict& verdict) { return verdict && *verdict; }

std::string to_debug(const CompletedDetection& completed);  // DetectedPortal(CaptivePortal { ... })
std::string to_debug(const Verdict& verdict);               // Ok(NoCaptivePortalDetected)

// The portal of which most is known, the later of equals; else the first error; else no portal.
Verdict collapse_detection_results(std::span<const Verdict> outcomes);

}  // namespace captive_portal
