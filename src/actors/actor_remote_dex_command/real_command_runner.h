#pragma once

#include "actor_remote_dex_command/command_runner.h"

namespace actor_remote_dex_command {

// With the tools that are installed beside the daemon.
class RealCommandRunner final : public CommandRunner {
 public:
  async::Task<Executed<>> execute_pcap_command(dex_commands::PcapCmdArgs args) const override;
  async::Task<Executed<>> execute_speedtest_command(dex_commands::SpeedTestCmdArgs args,
                                                    GuildSessionContext session,
                                                    SpeedTestRequester requester) const override;
  async::Task<Executed<>> execute_vayl_diag_command(
      dex_commands::VaylDiagCmdArgs args) const override;
  async::Task<Executed<void>> execute_local_vayl_diag(std::string bundle, bool is_captive_portal,
                                                      users::UserId user) const override;
};

}  // namespace actor_remote_dex_command
