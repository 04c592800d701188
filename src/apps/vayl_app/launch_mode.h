// What the app's executable is started as. That is decided before anything touches a display: the
// daemon and the updater start it as root and without one.

#pragma once

#include <variant>

#include "packet_tunnel_types/lifecycle.h"
#include "vayl_app/teardown.h"

namespace vayl_app {

struct GuiApplication {
  bool operator==(const GuiApplication&) const = default;
};
struct InvalidArguments {
  bool operator==(const InvalidArguments&) const = default;
};
using HostLaunchMode = std::variant<GuiApplication, InvalidArguments,
                                    packet_tunnel_types::LifecycleOperation, TeardownReason>;

HostLaunchMode launch_mode(std::span<const std::string> command_line);  // with the program's path

}  // namespace vayl_app
