#include "actor_ipc/interface_state.h"

#include "child_process/command.h"
#include "error/try.h"
#include "events/log.h"
#include "platform/paths.h"
#include "text/trim.h"
#include "text/utf8.h"

namespace actor_ipc {

namespace {

async::Task<error::Result<std::string>> networksetup(std::vector<std::string> arguments) {
  child_process::CommandLine line(
      {.program = platform::resolve("/usr/sbin/networksetup"), .arguments = std::move(arguments)});
  std::string shown = line.display;
  auto result = co_await run_command_with_timeout(std::move(line), std::chrono::seconds(14));
  if (result.outcome != child_process::CommandResult::Outcome::completed ||
      !result.status.success())
    co_return std::unexpected(shown + " failed: " + result.error + result.output);
  if (!text::is_utf8(result.output)) co_return std::unexpected(shown + " printed no UTF-8");
  co_return result.output;
}

}  // namespace

async::Task<error::Result<>> set_interface_enabled(std::string interface, bool enabled,
                                                   Interfaces allowed) {
  auto report = CO_TRY(co_await networksetup({"-listallhardwareports"}));
  auto service = parse_hardware_report_for_network_service(interface, report);
  if (!service) co_return std::unexpected("the interface has no network service");
  if (allowed == Interfaces::wifi && !service->starts_with("Wi-Fi"))
    co_return std::unexpected("only root may switch " + *service);
  CO_TRY(co_await networksetup({"-setnetworkserviceenabled", *service, enabled ? "on" : "off"}));
  co_return {};
}

std::optional<std::string> parse_hardware_report_for_network_service(std::string_view interface,
                                                                     std::string_view report) {
  constexpr std::string_view port = "Hardware Port: ";
  std::string device = "Device: " + std::string(interface);
  std::optional<std::string_view> above;
  while (!report.empty()) {
    std::string_view line = report.substr(0, report.find('\n'));
    report.remove_prefix(std::min(line.size() + 1, report.size()));
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (text::trim(line) != device) {
      above = line;
      continue;
    }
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
