/*
 * Answers for launchctl, sudo and defaults. launchctl hands its arguments to launchd and passes on
 * the answer; sudo, and launchctl's asuser, instead replace this process with the program they are
 * given, so its exit code becomes theirs. defaults removes a domain's file below HOME, which sudo
 * passes to the program it runs.
 */
#include "system_tools/sessions.h"

#include <fmt/format.h>
#include <grp.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "platform/launchd.h"
#include "platform/paths.h"
#include "platform/spawn.h"
#include "platform/users.h"

namespace system_tools {

namespace {

int fail(int status, std::string_view reason) {
  fmt::print(stderr, "{}\n", reason);
  return status;
}

// Returns only when exec has failed: on success the program has taken this process's place.
int become(const std::string& program, const Arguments& arguments,
           const Arguments& environment = {}) {
  auto failure = platform::exec(platform::resolve(program), arguments, environment);
  return fail(1, program + ": " + failure.message());
}

}  // namespace

int launchctl(const Arguments& arguments) {
  if (arguments.empty()) return fail(1, "these arguments are not understood");
  // "asuser 501 PROGRAM x" runs PROGRAM with x; the ID is not used.
  if (arguments.size() >= 3 && arguments[0] == "asuser")
    return become(arguments[2], {arguments.begin() + 3, arguments.end()});
  auto answer = platform::ask_launchd(arguments);
  // A launchd that runs no jobs has none to unload.
  if (!answer) return arguments[0] == "bootout" ? 3 : fail(1, "launchd does not answer");
  if (answer->status != 0) return fail(answer->status, answer->text);
  fmt::print("{}", answer->text);
  return 0;
}

int sudo(const Arguments& arguments) {
  if (arguments.size() < 6 || !arguments[3].starts_with('#') ||
      !std::ranges::equal(Arguments{"-n", "-H", "-u", arguments[3], "--"},
                          std::span(arguments).first(5)))
    return fail(1, "these arguments are not understood");
  const auto id = static_cast<std::uint32_t>(std::strtoul(arguments[3].c_str() + 1, nullptr, 10));
  auto user = platform::find_user(id);
  if (!user) return fail(1, "sudo: unknown user " + arguments[3]);
  // The groups go first: once setuid has given up root, the process may no longer change them.
  if (::setgroups(0, nullptr) != 0 || ::setgid(user->group) != 0 || ::setuid(user->id) != 0)
    return fail(1, "sudo: unable to change to the user");
  return become(arguments[5], {arguments.begin() + 6, arguments.end()}, {"HOME=" + user->home});
}

int defaults(const Arguments& arguments) {
  const char* home = std::getenv("HOME");
  if (arguments.size() != 2 || arguments[0] != "delete" || !home)
    return fail(1, "these arguments are not understood");
  std::error_code failure;
  // With HOME as /Users/me, the domain com.example.app means
  // /Users/me/Library/Preferences/com.example.app.plist below the root. A file that does not exist
  // gives false as well.
  if (std::filesystem::remove(
          platform::resolve(home + ("/Library/Preferences/" + arguments[1] + ".plist")), failure))
    return 0;
  return fail(1, "Domain (" + arguments[1] + ") not found.");
}

}  // namespace system_tools
