#pragma once

#include "actor_remote_dex_command/command_execution.h"
#include "actor_remote_dex_command/local_diagnostics.h"
#include "actor_remote_dex_command/local_speed_tests.h"
#include "api_client/api_client.h"
#include "async/task_set.h"
#include "bus/actor.h"
#include "notifications/messages.h"
#include "registration/messages.h"

namespace actor_remote_dex_command {

// Carries out the commands that an organisation's administrators send to this device, side by side,
// and tells the service of each how it has ended:
//
//   command --> task --> archive or results --> uploaded --> SUCCESS
//                  \--> error                         \--> FAILED
//
// A command that comes twice runs twice, and one that the daemon's end has cut off is reported as
// FAILED by the next daemon. The actor also runs the speed test and the diagnostics collection that
// users start; the former gives way to an administrator's.
class RemoteDexCommandActor : public bus::Actor {
 public:
  RemoteDexCommandActor(const async::WatchReceiver<registration::RegistrationState>& registration,
                        Runner runner);

 private:
  // Whom the outcome of a command concerns.
  struct Subject {
    uuid::Uuid id;
    dex_commands::CommandType type;
    GuildSessionContext session;  // the one in which it came
  };
  struct Finished {
    Subject subject;
    Executed<> outcome;
  };

  async::Task<> run() override;
  // Once there is a session, and before its first command. The keychain may answer long after the
  // daemon's start.
  async::Task<> report_cut_off_commands();
  void on_execute_command(notifications::ExecuteRemoteCommand message);
  async::Task<> on_registration_changed(registration::RegistrationChanged update);
  void on_start_speed_test(user_jobs::StartSpeedTest message);
  user_jobs::StartSpeedTest::Answer start_speed_test(std::vector<std::string> interfaces,
                                                     std::uint32_t process);

  static async::Task<Finished> run_command(Runner runner, dex_commands::RemoteDexCommand command,
                                           GuildSessionContext session, std::size_t running);
  void on_command_finished(Finished finished);
  void upload(Subject subject, CommandArtifact artifact);
  void on_uploaded(const Subject& subject, ExecutionStatus status,
                   const api_request::ApiRequestError* failure);
  void report(const Subject& subject, api_dex::RemoteDexCmdStatus status,
              std::optional<RemoteDexCommandError> error);

  const Runner runner_;
  std::optional<GuildSessionContext> session_;  // of the organisation; none without one
  bool has_reported_cut_off_ = false;
  LocalSpeedTests local_speed_tests_;
  LocalDiagnostics local_diagnostics_;
  api_client::ApiClient api_;
  async::TaskSet<Finished> commands_;
};

}  // namespace actor_remote_dex_command
