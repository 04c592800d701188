#include "dex_commands/remote_command.h"

#include <array>

#include "record/describe.h"

namespace dex_commands {

std::vector<std::string> default_interfaces() { return {"default", "tunnel"}; }

DESCRIBE_RECORD(VaylDiagCmdArgs) {
  record.objects_only();
  record.field("test_all_routes", test_all_routes).key("test-all-routes").or_default();
  record.field("max_file_size_mb", max_file_size_mb).key("max-file-size-mb").or_default();
}

DESCRIBE_RECORD(PcapCmdArgs) {
  record.objects_only();
  record.field("interfaces", interfaces).or_default();
  record.field("max_file_size_mb", max_file_size_mb).key("max-file-size-mb").or_default();
  record.field("packet_size_bytes", packet_size_bytes).key("packet-size-bytes").or_default();
  record.field("time_limit_min", time_limit_min).key("time-limit-min").or_default();
}

DESCRIBE_RECORD(SpeedTestCmdArgs) {
  record.objects_only();
  record.field("interfaces", interfaces).or_default();
}

DESCRIBE_RECORD(VaylDiagCommand) { record.field("args", args).or_default(); }
DESCRIBE_RECORD(PcapCommand) { record.field("args", args).or_default(); }
DESCRIBE_RECORD(SpeedTestCommand) { record.field("args", args).or_default(); }
DESCRIBE_RECORD(UnknownCommand) { record.field("args", args); }

DESCRIBE_UNION(CommandType) {
  choice.tagged_by("name");
  choice.refuse_numbers();
  choice.variant<VaylDiagCommand>("vayl-diag").named("VaylDiag");
  choice.variant<PcapCommand>("pcap").named("Pcap");
  choice.variant<SpeedTestCommand>("speed-test").named("SpeedTest");
  choice.untagged<UnknownCommand>().named("Unknown");
}

std::string_view CommandType::name() const {
  constexpr std::array names = {"vayl-diag", "pcap", "speed-test", "unknown"};
  static_assert(names.size() == std::variant_size_v<variant>);
  return names[index()];
}

DESCRIBE_RECORD(RemoteDexCommand) {
  record.field("id", id);
  record.field("expiration", expiration);
  record.field("version", version);
  record.field("cmd_type", cmd_type).flattened();
}

DESCRIBE_ENUMERATION(ExecutionStatus) {
  enumeration.value<ExecutionStatus::Success>("Success");
  enumeration.value<ExecutionStatus::PartialSuccess>("PartialSuccess");
}

}  // namespace dex_commands
