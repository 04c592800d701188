// Acting for the person at the Mac.

#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "async/child.h"
#include "error/error.h"

namespace child_process {

// The id of the user who is logged in at the console; nothing while nobody is.
error::Result<std::optional<std::uint32_t>> current_console_user();

enum class UserSessionError : std::uint8_t { RootUser, NonAbsoluteExecutablePath };
std::string_view to_text(UserSessionError error);

// Runs a program as that user and in the user's session, without anything of this process's
// environment. It fails rather than ask for a password. The program's own arguments are appended.
std::expected<async::Child::Command, UserSessionError> command_as_user(
    std::uint32_t user, const std::string& executable);

}  // namespace child_process
