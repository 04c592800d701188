// Who signs the client's programs, as requirements for platform::parse_requirement(). The
// installation names the same team (cmake/modules.cmake), and so does the packet-tunnel extension's
// Info.plist.

#pragma once

#include <string_view>

namespace product {

#define SIGNED_AS(identifier)                         \
  "anchor apple generic and identifier \"" identifier \
  "\" and "                                           \
  "certificate leaf[subject.OU] = \"T3AMQX0Z9K\""

inline constexpr std::string_view daemon_requirement = SIGNED_AS("QuorvaneVayl");
inline constexpr std::string_view app_requirement = SIGNED_AS("com.quorvane.mirrowan.macos");
inline constexpr std::string_view extension_requirement =
    SIGNED_AS("com.quorvane.vayl.PacketTunnel");
inline constexpr std::string_view updater_requirement = SIGNED_AS("vayl-updater");

#undef SIGNED_AS

}  // namespace product
