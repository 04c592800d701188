/*
 * Finds the console user and builds, without starting it, the command that runs a program in a
 * user's session.
 */
#include "child_process/user_session.h"

#include "platform/paths.h"
#include "platform/users.h"

namespace child_process {

error::Result<std::optional<std::uint32_t>> current_console_user() {
  auto user = platform::console_user();
  if (!user)
    return std::unexpected(
        error::Error(user.error()).context("failed to inspect /dev/console owner"));
  return *user;
}

std::string_view to_text(UserSessionError error) {
  return error == UserSessionError::RootUser ? "root cannot be used as a user-session target"
                                             : "executable path must be absolute";
}

std::expected<async::Child::Command, UserSessionError> command_as_user(
    std::uint32_t user, const std::string& executable) {
  if (user == 0) return std::unexpected(UserSessionError::RootUser);
  if (!executable.starts_with('/'))
    return std::unexpected(UserSessionError::NonAbsoluteExecutablePath);
  const std::string id = std::to_string(user);
  // launchctl enters the user's session but stays root; sudo then changes the user. The "#" makes
  // sudo take 501 as an id and not as a name, and "--" keeps the executable from being read as an
  // option.
  return async::Child::Command{
      .program = platform::resolve("/bin/launchctl"),
      .arguments = {"asuser", id, "/usr/bin/sudo", "-n", "-H", "-u", "#" + id, "--", executable}};
}

}  // namespace child_process
