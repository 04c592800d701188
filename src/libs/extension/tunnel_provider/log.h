/*
 * Formats messages and writes them to the system's log under the packet tunnel's identifier and
 * the category of the Log object.
 */
#pragma once

#include <fmt/format.h>

#include "platform/system_log.h"
#include "product/packet_tunnel.h"

namespace tunnel_provider {

// One category of the extension in the system's log.
struct Log {
  template <class... Values>
  void notice(fmt::format_string<const Values&...> format, const Values&... values) const {
    write(platform::SystemLog::Level::notice, fmt::format(format, values...));
  }
  template <class... Values>
  void error(fmt::format_string<const Values&...> format, const Values&... values) const {
    write(platform::SystemLog::Level::error, fmt::format(format, values...));
  }
  void write(platform::SystemLog::Level level, std::string_view message) const {
    platform::SystemLog{product::packet_tunnel_identifier, category}.write(level, message);
  }

  // A view, not a copy: the text must outlive the Log, as the string literals of the constexpr
  // instances do.
  std::string_view category;
};

}  // namespace tunnel_provider
