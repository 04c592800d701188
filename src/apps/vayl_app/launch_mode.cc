/*
 * Sorts a command line into one of four launch modes: it counts the mode flags anywhere in it,
 * then demands that a single flag stand right after the program's path with exactly its own words
 * behind it.
 */
#include "vayl_app/launch_mode.h"

#include <algorithm>

namespace vayl_app {

HostLaunchMode launch_mode(std::span<const std::string> command_line) {
  using packet_tunnel_types::lifecycle_flag;
  constexpr std::string_view uninstall = "--uninstall-teardown", downgrade = "--downgrade-teardown";
  auto flags = std::ranges::count_if(command_line, [&](const std::string& word) {
    return word == lifecycle_flag || word == uninstall || word == downgrade;
  });
  if (flags == 0) return GuiApplication();
  // {"app", "extra", "--uninstall-teardown"} passes here with one flag, but its word 1 is "extra",
  // so it ends as InvalidArguments. The size check keeps command_line[1] and subspan(2) in range.
  if (flags > 1 || command_line.size() < 2) return InvalidArguments();

  const std::string& flag = command_line[1];
  auto rest = command_line.subspan(2);
  if (flag == uninstall && rest.empty()) return TeardownReason::uninstall;
  if (flag == downgrade && rest.empty()) return TeardownReason::downgrade;
  if (auto operation = packet_tunnel_types::LifecycleOperation::from_words(rest);
      operation && flag == lifecycle_flag)
    return *operation;
  return InvalidArguments();
}

}  // namespace vayl_app
