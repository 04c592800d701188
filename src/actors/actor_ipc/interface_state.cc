/*
 * Switches network interfaces by running macOS's networksetup, which knows them by the names of
 * their services. Both ways of switching look the service up in the tool's report first, which
 * also settles whether the caller may switch it. What is off for now is noted by files in one
 * folder, so the notes outlast the process; is_off_for_now() and switch_on_again() go by that
 * folder alone. A note is written before an interface goes off and removed after it has been
 * switched by request.
 */
#include "actor_ipc/interface_state.h"

#include <algorithm>

#include "child_process/command.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "text/trim.h"
#include "text/utf8.h"

namespace actor_ipc {

namespace {

// One request runs the tool three times, and clients wait for 30 seconds.
constexpr std::chrono::seconds tool_limit(9);

async::Task<error::Result<std::string>> networksetup(std::vector<std::string> arguments) {
  child_process::CommandLine line(
      {.program = platform::resolve("/usr/sbin/networksetup"), .arguments = std::move(arguments)});
  // Copied first, since the command line is moved into the call and the errors below still name
  // it.
  std::string shown = line.display;
  auto result = co_await run_command_with_timeout(std::move(line), tool_limit);
  if (result.outcome != child_process::CommandResult::Outcome::completed ||
      !result.status.success())
    co_return std::unexpected(shown + " failed: " + result.error + result.output);
  if (!text::is_utf8(result.output)) co_return std::unexpected(shown + " printed no UTF-8");
  co_return result.output;
}

async::Task<error::Result<std::string>> network_service_of(std::string interface,
                                                           Interfaces allowed) {
  auto report = CO_TRY(co_await networksetup({"-listallhardwareports"}));
  auto service = parse_hardware_report_for_network_service(interface, report);
  if (!service) co_return std::unexpected("the interface has no network service");
  // Compares the beginning, so a second adapter with a service such as "Wi-Fi 2" counts too.
  if (allowed == Interfaces::wifi && !service->starts_with("Wi-Fi"))
    co_return std::unexpected("only root may switch " + *service);
  co_return *std::move(service);
}

// The folder has an empty file for each interface that is off for now, under the interface's name.
std::string notes() { return paths::app_data_path() + "/interfaces_off"; }

}  // namespace

async::Task<error::Result<>> set_interface_enabled(std::string interface, bool enabled,
                                                   Interfaces allowed) {
  auto service = CO_TRY(co_await network_service_of(interface, allowed));
  CO_TRY(co_await networksetup({"-setnetworkserviceenabled", service, enabled ? "on" : "off"}));
  // After a switch by request, on or off, the daemon must not switch the interface later of its
  // own accord. If the tool fails, this isn't reached and the note stays. Often there is no note,
  // so a failure to remove it is ignored.
  std::ignore = co_await fs::async_::remove_file_nofollow(notes() + '/' + interface);
  co_return {};
}

async::Task<error::Result<>> switch_off_for_now(std::string interface, Interfaces allowed) {
  auto service = CO_TRY(co_await network_service_of(interface, allowed));
  auto state = CO_TRY(co_await networksetup({"-getnetworkserviceenabled", service}));
  if (text::trim(state) == "Disabled") co_return {};
  CO_TRY(co_await fs::async_::create_dir_all_safe(notes()));
  // The note comes before the switch. If the process ends between the two, the next one switches
  // on what is on already; the other way round, the interface would stay off with nothing to tell
  // why.
  CO_TRY(co_await fs::async_::create_file_nofollow(notes() + '/' + interface));
  auto switched = co_await networksetup({"-setnetworkserviceenabled", service, "off"});
  if (switched) co_return {};
  // A tool that has hung may have done its work.
  co_await switch_on_again(interface);
  co_return std::unexpected(switched.error());
}

async::Task<bool> is_off_for_now(std::string interface) {
  auto noted = co_await fs::async_::read_dir(notes());
  if (!noted) co_return false;
  co_return std::ranges::count(*noted, interface) != 0;
}

async::Task<> switch_on_again(std::optional<std::string> only) {
  auto noted = co_await fs::async_::read_dir(notes());
  if (!noted) co_return;
  for (const std::string& interface : *noted) {
    if (only && interface != *only) continue;
    LOG_INFO("Switching an interface on again that was off for now").with("interface", interface);
    // Success removes the note. After a failure it stays, so a later call tries again.
    if (auto switched = co_await set_interface_enabled(interface, true); !switched)
      LOG_ERROR("Failed to switch an interface on again").with("error", switched.error());
  }
}

std::optional<std::string> parse_hardware_report_for_network_service(std::string_view interface,
                                                                     std::string_view report) {
  constexpr std::string_view port = "Hardware Port: ";
  std::string device = "Device: " + std::string(interface);
  std::optional<std::string_view> above;
  while (!report.empty()) {
    std::string_view line = report.substr(0, report.find('\n'));
    // The last line may lack its newline: with "Device: en1" left, 11 characters, the line's size
    // plus one is 12, and the smaller number keeps the cut within the text.
    report.remove_prefix(std::min(line.size() + 1, report.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (text::trim(line) != device) {
      above = line;
      continue;
    }
    // The device stands in the very first line, so no line above could name its service. This is
    // logged as a report that can't be parsed.
    if (!above) break;
    while (above->starts_with(port)) above->remove_prefix(port.size());
    return std::string(*above);
  }
  if (above) {
    LOG_ERROR("Failed to find the specified interface in the hardware report");
  } else {
    LOG_ERROR("Failed to parse hardware report from networksetup");
  }
  return std::nullopt;
}

}  // namespace actor_ipc
