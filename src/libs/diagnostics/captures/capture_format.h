#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "timing/date_time.h"

namespace captures {

// The kinds of captures that are written for diagnostics, each into a directory of its own.
class CaptureFormat {
 public:
  enum Kind : std::uint8_t { Qlog, Pcap, Traceroute, ConnectivityChecks };

  // QUIC logs may lie anywhere.
  static CaptureFormat qlog(std::string directory) { return {Qlog, std::move(directory)}; }
  static CaptureFormat pcap();
  static CaptureFormat traceroute();
  static CaptureFormat connectivity_checks();

  Kind kind() const { return kind_; }
  const std::string& path() const { return directory_; }
  std::chrono::hours age_limit() const;  // older captures are removed

  // The name under which a capture is shown and archived: "capture.pcap", or with the time of its
  // creation, "20240501-134509-route.txt".
  std::string format_display_filename(timing::WallTime created, std::string_view path) const;

  std::string to_debug() const;  // Qlog("/traces/qlogs"), Pcap
  bool operator==(const CaptureFormat&) const = default;

 private:
  CaptureFormat(Kind kind, std::string directory) : kind_(kind), directory_(std::move(directory)) {}

  Kind kind_;
  std::string directory_;
};

}  // namespace captures
