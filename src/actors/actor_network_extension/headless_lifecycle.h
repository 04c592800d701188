// Only the app is entitled to start and stop the VPN configuration. The daemon runs it without a
// window, once for each operation.

#pragma once

#include <expected>
#include <functional>
#include <string>

#include "child_process/supervised.h"
#include "packet_tunnel_types/lifecycle.h"

namespace actor_network_extension {

using packet_tunnel_types::LifecycleOperation;
using Outcome = packet_tunnel_types::PacketTunnelLifecycleOutcome;

// Why a run of the app has no outcome.
struct HeadlessLifecycleError {
  enum Kind {
    NotInstalled,
    VerifiedSpawn,
    Supervision,
    ArgumentsRejected,
    UnexpectedResult,
    TimedOut
  };
  Kind kind;
  std::string detail = {};
};

// Returns only outcomes that belong to this operation.
using LifecycleResult = std::expected<Outcome, HeadlessLifecycleError>;
std::string describe(const LifecycleResult& result);

// Called from several tasks. Dropping the task ends the app.
using PacketTunnelLifecycle = std::function<async::Task<LifecycleResult>(LifecycleOperation)>;

// Runs the installed app, if it is signed as that.
async::Task<LifecycleResult> run_installed(LifecycleOperation operation);
// Gives it a minute.
async::Task<LifecycleResult> supervise(child_process::SupervisedChild app,
                                       LifecycleOperation operation);

}  // namespace actor_network_extension
