#include "actor_remote_dex_command/real_command_runner.h"

#include "actor_remote_dex_command/diagnostics_command.h"
#include "actor_remote_dex_command/pcap_command.h"
#include "actor_remote_dex_command/speed_test_command.h"

namespace actor_remote_dex_command {

async::Task<Executed<>> RealCommandRunner::execute_pcap_command(
    dex_commands::PcapCmdArgs args) const {
  return run_pcap_command(std::move(args));
}

async::Task<Executed<>> RealCommandRunner::execute_speedtest_command(
    dex_commands::SpeedTestCmdArgs args, GuildSessionContext session,
    SpeedTestRequester requester) const {
  return run_speedtest_command(speed_test_tool(), std::move(args), std::move(session),
                               std::move(requester));
}

async::Task<Executed<>> RealCommandRunner::execute_vayl_diag_command(
    dex_commands::VaylDiagCmdArgs args) const {
  return run_vayl_diag(diagnostics_tool(),
                       {.args = args, .scope = privileged_collection::Scope::all_users()});
}

async::Task<Executed<void>> RealCommandRunner::execute_local_vayl_diag(std::string bundle,
                                                                       bool is_captive_portal,
                                                                       users::UserId user) const {
  return run_local_vayl_diag(diagnostics_tool(), std::move(bundle), is_captive_portal, user);
}

}  // namespace actor_remote_dex_command
