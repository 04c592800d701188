#pragma once

#include <optional>

#include "actor_debugging/extra_logging.h"
#include "actor_debugging/probes.h"
#include "async/watch.h"
#include "bus/actor.h"
#include "debugging/messages.h"

namespace actor_debugging {

struct DebuggingActorArgs {
  async::Sender<std::string> log_filters;  // for the logger
  settings_manager::VaylSettingsManager settings;
  async::WatchReceiver<registration::RegistrationState> registration;
  Probes probes = run_probes;
};

// Switches on what support staff need to know, for clients that ask for it: the log's filter,
// packet captures, and sessions of extra logging with all of it, which end by themselves.
// It handles one request after the other.
class DebuggingActor : public bus::Actor {
 public:
  explicit DebuggingActor(DebuggingActorArgs args);

 private:
  using IpcStatus = vayl_ipc::IpcStatus;

  async::Task<> run() override;

  async::Task<IpcStatus> set_filter(debugging::SetDynamicLogFilter request);
  async::Task<IpcStatus> start_extra_logging(debugging::StartExtraLogging request);
  async::Task<IpcStatus> stop_extra_logging(debugging::StopExtraLogging request);
  async::Task<IpcStatus> reconnect(debugging::ReconnectExtraLogging request);
  async::Task<> on_session_over();

  // Organisations leave that to administrators.
  bool may_set_filter(users::UserId user) const;

  settings_manager::VaylSettingsManager settings_;
  async::WatchReceiver<registration::RegistrationState> registration_;
  const Probes probes_;
  LogFilter filter_;
  PacketCaptures captures_;
  std::optional<ExtraLogging> session_;
};

}  // namespace actor_debugging
