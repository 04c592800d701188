#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "json/value.h"
#include "record/record.h"
#include "timing/date_time.h"
#include "uuid/identifier.h"

// Remote commands of administrators to one device, and the command lines of the tool that runs
// them.
namespace dex_commands {

std::vector<std::string> default_interfaces();  // "default" and "tunnel"

struct VaylDiagCmdArgs {
  bool test_all_routes = false;
  std::uint32_t max_file_size_mb = 500;
  RECORD(VaylDiagCmdArgs);
};

struct PcapCmdArgs {
  std::vector<std::string> interfaces = default_interfaces();  // see DexInterface::from()
  std::uint32_t max_file_size_mb = 5;
  std::uint32_t packet_size_bytes = 160;  // of each packet
  std::uint32_t time_limit_min = 5;
  RECORD(PcapCmdArgs);
};

struct SpeedTestCmdArgs {
  std::vector<std::string> interfaces = default_interfaces();
  RECORD(SpeedTestCmdArgs);
};

struct VaylDiagCommand {
  VaylDiagCmdArgs args;
  RECORD(VaylDiagCommand);
};
struct PcapCommand {
  PcapCmdArgs args;
  RECORD(PcapCommand);
};
struct SpeedTestCommand {
  SpeedTestCmdArgs args;
  RECORD(SpeedTestCommand);
};
// A command that this version does not know or cannot read.
struct UnknownCommand {
  json::Value args;
  RECORD(UnknownCommand);
};

struct CommandType : std::variant<VaylDiagCommand, PcapCommand, SpeedTestCommand, UnknownCommand> {
  using variant::variant;
  UNION(CommandType);

  std::string_view name() const;  // "vayl-diag", "pcap", "speed-test", "unknown"
};

struct RemoteDexCommand {
  uuid::Uuid id;
  timing::DateTime expiration;           // not to be run after it
  std::optional<std::uint32_t> version;  // of the command's format
  CommandType cmd_type;
  RECORD(RemoteDexCommand);
};

// The result of a command that succeeded completely or in part.
enum class ExecutionStatus : std::uint8_t { Success, PartialSuccess };
ENUMERATION(ExecutionStatus);

}  // namespace dex_commands
