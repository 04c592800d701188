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
};

}  // namespace actor_remote_dex_command
