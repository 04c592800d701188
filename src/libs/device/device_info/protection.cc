/*
 * Asks the system's command-line tools and the packet filter about disk encryption and firewalls.
 * For disks, system_profiler lists the volumes as JSON, then diskutil is run for each mount point
 * in turn and its text is searched for the FileVault line. For firewalls, the packet filter is
 * asked first and the application firewall's tool only if that is off. An empty optional means
 * unknown, which callers must keep apart from false.
 */
#include "device_info/protection.h"

#include <sstream>

#include "async/blocking.h"
#include "child_process/command.h"
#include "packet_filter/control.h"
#include "platform/paths.h"
#include "record/describe.h"
#include "text/ascii.h"
#include "text/trim.h"

namespace device_info {

namespace {

using child_process::CommandResult;

// A volume on a network that has gone makes the tools wait for ever.
constexpr auto tool_time_limit = std::chrono::seconds(30);

struct StorageData {
  std::optional<std::string> mount_point;
  RECORD(StorageData);
};
struct SPStorageDataType {
  std::optional<std::vector<StorageData>> sp_storage_data;
  RECORD(SPStorageDataType);
};

DESCRIBE_RECORD(StorageData) { record.field("mount_point", mount_point); }

DESCRIBE_RECORD(SPStorageDataType) {
  // Accepts the data type's own name as the key as well, the name that is passed to
  // system_profiler below.
  record.field("sp_storage_data", sp_storage_data).also("SPStorageDataType");
}

async::Task<CommandResult> run_tool(const char* path, std::vector<std::string> arguments) {
  child_process::CommandLine line(
      {.program = platform::resolve(path), .arguments = std::move(arguments)});
  // The limit applies to each run. The volumes are asked one after another, so three of them can
  // take up to four limits, the listing included.
  return child_process::run_command_with_timeout(std::move(line), tool_time_limit);
}

// The report has the volume's name too, which its user chooses. So only the key of a line counts,
// and of several such lines each must say yes.
std::optional<bool> file_vault_state(const std::string& report) {
  constexpr std::string_view key = "FileVault:";
  std::optional<bool> is_encrypted;
  std::istringstream lines(report);
  for (std::string line; std::getline(lines, line);) {
    if (!text::trim(line).starts_with(key)) continue;
    // Starts from true and can only fall: "Yes" then "No" gives true, then false. With no matching
    // line the state stays unset, which is not the same as false.
    is_encrypted = is_encrypted.value_or(true) && text::to_lower(line).contains("yes");
  }
  return is_encrypted;
}

}  // namespace

async::Task<std::optional<std::map<std::string, bool>>> get_disk_encryption_status() {
  std::map<std::string, bool> volumes;
  auto listing = co_await run_tool("/usr/sbin/system_profiler", {"-json", "SPStorageDataType"});
  if (listing.outcome != CommandResult::Outcome::completed) co_return std::nullopt;
  auto report = record::from_json<SPStorageDataType>(listing.output);
  if (!report) co_return std::nullopt;
  // A readable report without a list counts as a Mac with no volumes, so the answer is an empty
  // map and not an unknown one.
  if (!report->sp_storage_data) co_return volumes;
  for (const auto& [mount_point] : *report->sp_storage_data) {
    // Without a mount point there is nothing to pass to diskutil and no key for the map.
    if (!mount_point) continue;
    auto info = co_await run_tool("/usr/sbin/diskutil", {"info", *mount_point});
    if (info.outcome != CommandResult::Outcome::completed) co_return std::nullopt;
    // A tool that ran to its end but reported failure drops only this volume, whereas one that did
    // not complete voids the whole answer above.
    if (!info.status.success()) continue;
    if (auto state = file_vault_state(info.output)) volumes[*mount_point] = *state;
  }
  co_return volumes;
}

async::Task<bool> is_packet_filter_enabled() {
  co_return co_await async::blocking(packet_filter::is_enabled);
}

async::Task<std::optional<bool>> is_application_firewall_enabled() {
  auto state =
      co_await run_tool("/usr/libexec/ApplicationFirewall/socketfilterfw", {"--getglobalstate"});
  if (state.outcome != CommandResult::Outcome::completed) co_return std::nullopt;
  // The search cannot mistake an off state for an on one, because "disabled" does not contain
  // "enabled".
  co_return text::to_lower(state.output).contains("enabled");
}

async::Task<std::optional<bool>> get_firewall_status() {
  // One active firewall settles the answer, so the second tool is not started. With the packet
  // filter off, an unknown state of the application firewall makes the whole answer unknown.
  if (co_await is_packet_filter_enabled()) co_return true;
  co_return co_await is_application_firewall_enabled();
}

}  // namespace device_info
