/*
 * Ties each kind of capture to its directory, its age limit and the name it is shown under.
 */
#include "captures/capture_format.h"

#include "paths/paths.h"
#include "text/enum_table.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace captures {

CaptureFormat CaptureFormat::pcap() { return {Pcap, paths::packet_capture_path()}; }
CaptureFormat CaptureFormat::traceroute() { return {Traceroute, paths::traceroutes_path()}; }
CaptureFormat CaptureFormat::connectivity_checks() {
  return {ConnectivityChecks, paths::connectivity_checks_path()};
}

std::chrono::hours CaptureFormat::age_limit() const {
  return std::chrono::hours(kind_ == Qlog ? 3 : 72);
}

std::string CaptureFormat::format_display_filename(timing::WallTime created,
                                                   std::string_view path) const {
  // Without a '/', rfind gives npos, and adding 1 wraps to 0, so the whole path is the name.
  std::string name = text::lossy_utf8(path.substr(path.rfind('/') + 1));
  if (kind_ == Pcap) return name;
  std::string time = timing::DateTime(created).to_text().substr(0, 19);  // 2024-05-01T13:45:09
  std::erase_if(time, [](char c) { return c == '-' || c == ':'; });
  // Erasing '-' and ':' leaves 20240501T134509, whose 'T' at index 8 becomes the dash.
  time[8] = '-';
  return time + '-' + name;
}

std::string CaptureFormat::to_debug() const {
  // Indexed by Kind, so the names must keep the order of the enumeration.
  constexpr text::EnumTable<Kind> names{{"Qlog", "Pcap", "Traceroute", "ConnectivityChecks"}};
  return kind_ == Qlog ? "Qlog(" + text::quoted(directory_) + ")" : names[kind_];
}

}  // namespace captures
