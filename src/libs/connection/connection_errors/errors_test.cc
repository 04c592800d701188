/*
 * Checks what clients are told of startup and runtime errors, and which startup error a runtime
 * error becomes while others are still starting. Both tests walk a table of cases and compare
 * whole values, so the causes carried along are checked too.
 */
#include "connection_errors/errors.h"

#include <gtest/gtest.h>

namespace connection_errors {
namespace {

namespace status = daemon_status;
using Startup = VaylStartupError;
using Runtime = VaylRuntimeError;
using Tunnel = tunnel_protocol::TunnelConnectionError;
using Establishment = tunnel_protocol::ConnectionEstablishmentError;
using Extension = NetworkExtensionConnectError;

// The rejection lies one level down, inside a HappyEyeballs error, and still has to be told as
// VnetRejected under either startup kind.
const Tunnel refused_at_first{Tunnel::HappyEyeballs, Establishment{Establishment::VnetRejected}};
// Nested in the same way but no rejection, so it ends as HappyEyeballsFailed even under
// TunnelInitializationError.
const Tunnel unanswered{Tunnel::HappyEyeballs, Establishment{Establishment::AllChecksTimedOut}};
// Nothing in this error settles the answer, so the startup kind does: HappyEyeballsFailed under
// HappyEyeballsFailure, OtherFailure under TunnelInitializationError.
const Tunnel expired{Tunnel::ExpireConnection};

// Wraps the error in Connect, the one kind whose inner error to_failure looks at.
Startup of_extension(Extension error) {
  return {Startup::NetworkExtension,
          NetworkExtensionStartupError{NetworkExtensionStartupError::Connect, error}};
}

TEST(StartupError, BecomesWhatClientsAreTold) {
  constexpr auto blocked = status::PacketTunnelSetup::BlockedBySystemPolicy;
  // The bind errors go through from_socket_bind_error, so its choice of kind is covered as well.
  // With no list of processes, the expected Port53Bound has an empty one.
  std::pair<Startup, status::ConnectionStartupFailure> cases[] = {
      {{Startup::HappyEyeballsFailure, refused_at_first}, status::VnetRejected{}},
      {{Startup::HappyEyeballsFailure, expired}, status::HappyEyeballsFailed{}},
      {{Startup::TunnelInitializationError, Tunnel{Tunnel::VnetRejected}}, status::VnetRejected{}},
      {{Startup::TunnelInitializationError, unanswered}, status::HappyEyeballsFailed{}},
      {{Startup::TunnelInitializationError, expired}, status::OtherFailure{}},
      {Startup::from_socket_bind_error({SocketBindError::Addresses}, {}), status::Port53Bound{}},
      {Startup::from_socket_bind_error({SocketBindError::Address}, {{"nginx"}}),
       status::ProxyAddressBound{{"nginx"}}},
      {Startup::from_socket_bind_error({SocketBindError::Io}, {}), status::OtherFailure{}},
      {of_extension({Extension::DeadlineElapsed}), status::PacketTunnelUnavailable{}},
      {of_extension({Extension::Unreachable}), status::OtherFailure{}},
      {of_extension({Extension::PacketTunnelCannotStart,
                     {PacketTunnelStartFailure::SetupRequired, blocked}}),
       status::PacketTunnelSetupRequired{blocked}},
  };
  for (const auto& [error, failure] : cases)
    EXPECT_EQ(error.to_failure(), failure) << error.to_debug();
}

TEST(RuntimeError, IsAFailureOfTheStartWhileThatLasts) {
  using Failure = status::ConnectionRuntimeFailure;
  struct Case {
    Runtime error;
    Failure while_running;
    std::string while_starting;
  };
  // The first entry spells out Case because the element type of the list is deduced from it. An
  // empty while_starting means that no startup error is expected.
  for (const auto& [error, while_running, while_starting] : {
           Case{{Runtime::EmptyTaskMap}, Failure::Tunnel, ""},
           {{Runtime::TunnelError, refused_at_first},
            Failure::VnetRejected,
            "TunnelInitializationError(HappyEyeballs(VnetRejected))"},
           {{Runtime::NetworkExtensionDnsSessionLost}, Failure::Dns, "FailedToConnectDns"},
           {{Runtime::NetworkExtensionDisconnected},
            Failure::Tunnel,
            "NetworkExtension(DataPlaneLost)"},
       }) {
    EXPECT_EQ(error.to_failure(), while_running) << error.to_debug();
    auto startup = error.into_startup_error();
    EXPECT_EQ(startup ? startup->to_debug() : "", while_starting);
  }

  // The io error inside is a new one: its text is the runtime error's wording followed by the
  // first cause, here "timed out".
  auto of_proxy = Runtime{Runtime::ProxyError, error::IoError(error::IoKind::timed_out)};
  auto annotated = *of_proxy.into_startup_error()->as<AnnotatedIoError>();
  EXPECT_EQ(annotated.err.to_text(), "An error occurred serving the forward proxy: timed out");
  EXPECT_EQ(annotated.context, "connection task map");
}

}  // namespace
}  // namespace connection_errors
