// Speed tests and diagnostics collections that a user starts on the device. The actor of remote
// commands does them, so that they and an administrator's commands heed one another.

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "async/oneshot.h"
#include "bus/names.h"
#include "speed_results/speed_results.h"
#include "users/users.h"
#include "vayl_ipc/answers.h"

namespace user_jobs {

// ---- Speed tests ----

struct SpeedTestRunning {
  std::optional<speed_results::SpeedTestProgress> progress;
};
struct SpeedTestFailed {
  std::string error;
};
// The state of the last test. Its outcome is told once to each client that has started it or asked
// for it while it ran; for that client there is none from then on.
using SpeedTestLocalState = std::variant<std::monostate, SpeedTestRunning,
                                         speed_results::SpeedTestDexData, SpeedTestFailed>;

// There is no enrolment with an organisation, whose servers and credentials a test needs.
struct StartSpeedTestError {};

// Answered at once. One that runs already goes on, whatever the interfaces.
struct StartSpeedTest {
  static constexpr auto kind = bus::ActorCommand::RemoteDexCommand;
  using Answer = std::expected<SpeedTestLocalState, StartSpeedTestError>;

  std::vector<std::string> interfaces;  // as dex_commands::DexInterface::name() has them
  async::OneshotSender<Answer> reply;
  std::uint32_t process = 0;  // the client's
};

struct GetSpeedTestResult {
  static constexpr auto kind = bus::ActorRequest::GetSpeedTestResult;
  using Answer = SpeedTestLocalState;
  std::uint32_t process = 0;  // the client's
};

// ---- Diagnostics collections ----

struct Client {
  std::uint32_t process = 0;
  users::UserId user;  // who may read the archive
};

// The daemon answers these two at once. One collection runs at a time, for all clients. One whose
// client has gone gives way to the next.
struct StartLocalDiagnostics {
  static constexpr auto kind = bus::ActorCommand::RemoteDexCommand;
  vayl_ipc::DiagnosticsCollection collection{};
  Client client;
  async::OneshotSender<vayl_ipc::DiagnosticsCollectionState> reply;
};
struct GetLocalDiagnosticsState {
  static constexpr auto kind = bus::ActorCommand::RemoteDexCommand;
  std::uint32_t process = 0;  // the client's
  async::OneshotSender<vayl_ipc::DiagnosticsCollectionState> reply;
};

// A client that had asked for a job has gone: its archive is deleted, and its speed test ends
// unless another client follows it.
struct ClientGone {
  static constexpr auto kind = bus::ActorCommand::RemoteDexCommand;
  std::uint32_t process = 0;
};

}  // namespace user_jobs
