#include "dex_commands/remote_command.h"

#include <gtest/gtest.h>

namespace dex_commands {
namespace {

// The command type of a command with these further members, or the error.
std::string type_of(std::string_view members) {
  auto command = record::from_json<RemoteDexCommand>(
      R"({"id":"8F14E45FCEEA467FA2F45E3B1C0D9A77","expiration":"2024-05-01T13:45:09Z")" +
      std::string(members) + "}");
  return command ? to_debug(command->cmd_type) : command.error().message;
}

TEST(RemoteDexCommand, IsReadByItsName) {
  struct Case {
    std::string_view members, type;
  };
  for (auto [members, type] : {
           Case{R"(,"name":"pcap","correlation":{"id":1})",
                R"(Pcap { args: PcapCmdArgs { interfaces: ["default", "tunnel"], )"
                R"(max_file_size_mb: 5, packet_size_bytes: 160, time_limit_min: 5 } })"},
           Case{R"(,"args":{"time_limit_min":30,"max-file-size-mb":7},"name":"pcap")",
                R"(Pcap { args: PcapCmdArgs { interfaces: ["default", "tunnel"], )"
                R"(max_file_size_mb: 7, packet_size_bytes: 160, time_limit_min: 5 } })"},
           Case{R"(,"name":"vayl-diag","args":{})",
                "VaylDiag { args: VaylDiagCmdArgs { test_all_routes: false, max_file_size_mb: 500 "
                "} }"},
           Case{R"(,"name":"speed-test","args":{"interfaces":["en0"]})",
                R"(SpeedTest { args: SpeedTestCmdArgs { interfaces: ["en0"] } })"},
       }) {
    EXPECT_EQ(type_of(members), type) << members;
  }
}

TEST(RemoteDexCommand, KeepsTheArgumentsOfWhatItDoesNotKnow) {
  struct Case {
    std::string_view members, type;
  };
  constexpr std::string_view refusal =
      "data did not match any variant of untagged enum CommandType";
  for (auto [members, type] : {
           Case{R"(,"name":"pcap","args":{"time-limit-min":"ten"})",
                R"(Unknown { args: {"time-limit-min":"ten"} })"},
           Case{R"(,"name":"reboot","args":{"x":1})", R"(Unknown { args: {"x":1} })"},
           Case{R"(,"name":"pcap","args":[[],5])", "Unknown { args: [[],5] }"},
           Case{R"(,"name":"pcap","name":"pcap","args":null)", "Unknown { args: null }"},
           Case{R"(,"name":1,"args":{})", "Unknown { args: {} }"},
           Case{R"(,"name":"reboot")", refusal},
           Case{R"(,"name":"pcap","args":{},"args":{})", refusal},
           Case{"", refusal},
       }) {
    EXPECT_EQ(type_of(members), type) << members;
  }
}

TEST(RemoteDexCommand, ChecksItsOwnFields) {
  EXPECT_EQ(type_of(R"(,"name":"pcap","version":4294967296)"),
            "invalid value: integer `4294967296`, expected u32");
  EXPECT_EQ(type_of(R"(,"name":"pcap","id":"8F14E45FCEEA467FA2F45E3B1C0D9A77")"),
            "duplicate field `id`");
  EXPECT_EQ(record::from_json<RemoteDexCommand>(
                R"({"id":"8F14E45FCEEA467FA2F45E3B1C0D9A77","name":"pcap"})")
                .error()
                .message,
            "missing field `expiration`");
  auto command = record::from_json<RemoteDexCommand>(
      R"({"version":2,"name":"reboot","args":0,"expiration":"2024-05-01T13:45:09+02:00",)"
      R"("id":"8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77"})");
  ASSERT_TRUE(command);
  EXPECT_EQ(to_debug(*command),
            "RemoteDexCommand { id: 8f14e45f-ceea-467f-a2f4-5e3b1c0d9a77, expiration: "
            "2024-05-01T13:45:09+02:00, version: Some(2), cmd_type: Unknown { args: 0 } }");
  EXPECT_EQ(command->cmd_type.name(), "unknown");
}

}  // namespace
}  // namespace dex_commands
