/*
 * Connects a packet tunnel through the extension and watches it afterwards. An attempt subscribes
 * to the cycle's channels, sends the start document, and then races the provider's reports against
 * start_given_up(), which covers an app that cannot start the tunnel and a provider that stays
 * silent. Reports drive the connecting status on the way and end in a Connected value or an error.
 * Once connected, provider_loss() turns the end of the session into a runtime error.
 */
#include "ne_tunnel/ne_connect.h"

#include "async/select.h"
#include "events/log.h"

namespace ne_tunnel {

namespace {

using namespace std::chrono_literals;
using async::Task;
using connection_errors::VaylRuntimeError;
using packet_tunnel_types::ProviderState;
using start_document::PacketTunnelConnectionStatus;
using Error = NetworkExtensionConnectError;
using Reason = packet_tunnel_types::PacketTunnelFailureReason;

// Counted from the app's Started report, not from the beginning of the attempt.
constexpr auto connect_deadline = 30s;

// The pointer leads into `value`, so the optional has to outlive its use; a temporary is good for
// the same expression only. Null for an empty optional as well as for another alternative.
template <class Variant, class Union>
const Variant* as(const std::optional<Union>& value) {
  return value ? std::get_if<Variant>(&*value) : nullptr;
}

// An undecodable document is logged and treated like a missing one, so it cannot fail a
// connection.
std::optional<PacketTunnelConnectionStatus> latest_connection_status(
    const Latest<std::string>& receiver) {
  auto document = receiver.value();
  if (!document) return std::nullopt;
  auto status = record::from_json<PacketTunnelConnectionStatus>(*document);
  if (status) return *std::move(status);
  LOG_WARN("Discarded a connection status the daemon could not decode").with("err", status.error());
  return std::nullopt;
}

// The error in the latest status, if the receiver has not seen that status yet.
std::optional<std::string> provider_error(const Latest<std::string>& receiver) {
  auto status = receiver.has_changed() ? latest_connection_status(receiver) : std::nullopt;
  const auto* ended = as<start_document::Ended>(status);
  return ended ? std::optional(ended->error) : std::nullopt;
}

// True for DeadlineElapsed alone; EdgeConnectTimedOut does not count, because there the provider
// had begun to connect.
bool has_run_out(const ConnectResult<provider::Connected>& outcome) {
  return !outcome && outcome.error().kind == Error::DeadlineElapsed;
}

Error::Kind error_for(Reason reason) {
  // There is no default, so that compilers can warn about a reason that is not handled. The last
  // two cases share the general error after the switch.
  switch (reason) {
    case Reason::Timeout:
      return Error::EdgeConnectTimedOut;
    case Reason::SetupFailed:
      return Error::DataPlaneSetupFailed;
    case Reason::TunnelInterfaceMissing:
      return Error::TunnelInterfaceMissing;
    case Reason::VnetRejected:
      return Error::VnetRejected;
    case Reason::ConnectFailed:
    case Reason::Ipv6PathMtuTooLow:
      break;
  }
  return Error::EdgeConnectFailed;
}

provider::Connected logged(std::string_view news, const provider::Connected& connected) {
  LOG_DEBUG("Network Extension provider {}", news)
      .with("via", connected.via)
      .with("source_ip", connected.source_ip)
      .with("peer_addr", connected.peer_addr)
      .with("tunnel_interface", connected.tunnel_interface);
  return connected;
}

// Receives only the reports that come after it was made.
class ProviderWait {
 public:
  ProviderWait(const extension_commands::NeConnectSenders& senders,
               const daemon_status::ConnectingStatusUpdater& status)
      : state_(senders.subscribe_state()),
        connection_status_(senders.subscribe_connection_status()),
        status_(status) {}

  std::optional<ProviderState> state() const { return state_.value(); }

  // Handles one report per round until a step holds a result. An empty step means that the report
  // was just progress.
  Task<ConnectResult<provider::Connected>> run() {
    Step step;
    while (!step) {
      step = co_await async::select(
          on(state_.changed(), [this](bool open) { return open ? on_state() : closed(); }),
          on(connection_status_.changed(),
             [this](bool open) { return open ? on_connection_status() : closed(); }));
    }
    co_return *step;
  }

 private:
  using Step = std::optional<ConnectResult<provider::Connected>>;  // empty: go on

  static Step closed() {
    LOG_WARN("Network Extension provider state channel closed");
    return std::unexpected(Error{Error::Unreachable});
  }

  Step on_state() {
    auto state = state_.latest();
    if (const auto* connected = as<provider::Connected>(state))
      return logged("connected", *connected);
    if (const auto* failed = as<provider::Failed>(state)) {
      // The provider's text goes to the log; the returned error keeps just the mapped reason.
      LOG_WARN("Network Extension provider failed to connect")
          .with("reason", failed->reason)
          .with("error", last_error());
      return std::unexpected(Error{error_for(failed->reason)});
    }
    if (as<provider::Disconnected>(state)) {
      LOG_WARN("Network Extension provider reported disconnected before connecting")
          .with("error", last_error());
      return std::unexpected(Error{Error::ProviderDisconnected});
    }
    // Connecting moves the visible stage on and keeps waiting, as do the states not named here.
    if (as<provider::Connecting>(state))
      status_.advance_stage(daemon_status::ConnectingPacketTunnel{});
    return std::nullopt;
  }

  Step on_connection_status() {
    auto status = latest_connection_status(connection_status_);
    if (const auto* ended = as<start_document::Ended>(status)) error_ = ended->error;
    if (const auto* connecting = as<start_document::Connecting>(status))
      status_.advance_stage(connecting->stage);
    return std::nullopt;
  }

  // The channels have no common order, so the failure may be handled before the status that
  // explains it. If no error has been noted yet, the unread status is looked at directly.
  std::optional<std::string> last_error() const {
    return error_ ? error_ : provider_error(connection_status_);
  }

  Latest<ProviderState> state_;
  Latest<std::string> connection_status_;
  // A reference, so the object that owns the updater must outlive the wait.
  const daemon_status::ConnectingStatusUpdater& status_;
  std::optional<std::string> error_;
};

// Two reasons keep their identity as tunnel errors and are not logged here. Other failures, and a
// plain disconnect, become NetworkExtensionDisconnected, with the details in the log.
VaylRuntimeError error_of_loss(const std::optional<ProviderState>& state,
                               const Latest<std::string>& connection_status) {
  using tunnel_protocol::TunnelConnectionError;
  const auto* failed = as<provider::Failed>(state);
  if (failed && failed->reason == Reason::Ipv6PathMtuTooLow)
    return {VaylRuntimeError::TunnelError,
            TunnelConnectionError{TunnelConnectionError::Ipv6PathMtuTooLow}};
  if (failed && failed->reason == Reason::VnetRejected)
    return {VaylRuntimeError::TunnelError,
            TunnelConnectionError{TunnelConnectionError::VnetRejected}};
  LOG_WARN("Network Extension provider ended its session")
      .with("state", state)
      .with("error", provider_error(connection_status));
  return {VaylRuntimeError::NetworkExtensionDisconnected};
}

}  // namespace

NeConnectAttempt::NeConnectAttempt(extension_commands::ProviderCycle cycle,
                                   start_document::PacketTunnelRegistrationData document,
                                   daemon_status::ConnectingStatusUpdater status,
                                   edge_dialer::ConnectionIdCache connection_ids)
    : cycle_(std::move(cycle)),
      document_(std::move(document)),
      status_(std::move(status)),
      connection_ids_(std::move(connection_ids)) {}

Task<std::expected<void, connect_attempt::AttemptFailure>> NeConnectAttempt::run(
    connect_attempt::ConnectAttemptStage) {
  // Must be read before outcome_ is overwritten. One elapsed deadline can be retried; a second in
  // direct succession makes the failure unrecoverable. An EdgeConnectTimedOut in between starts
  // the count again.
  const bool ran_out_before = has_run_out(outcome_);
  outcome_ = co_await attempt();
  if (outcome_) co_return {};
  const Error& error = outcome_.error();
  const bool seems_to_hang = ran_out_before && has_run_out(outcome_);
  co_return std::unexpected(connect_attempt::AttemptFailure{
      error.is_timeout(), error.is_unrecoverable() || seems_to_hang, error.to_debug()});
}

Task<ConnectResult<provider::Connected>> NeConnectAttempt::attempt() {
  // Subscribed before the start is sent, so that no report about it is missed. Values from an
  // earlier attempt of the same cycle count as seen, so an old Failed does not end this attempt.
  ProviderWait wait(cycle_.senders(), status_);
  // The exception to that: a Connected state that is already there is the result, and a second
  // start would be pointless.
  if (auto state = wait.state(); const auto* connected = as<provider::Connected>(state))
    co_return logged("already connected for this cycle", *connected);

  secret::Text document = checkout_registration();
  status_.advance_stage(daemon_status::StartingPacketTunnel{});
  co_await cycle_.start({extension_commands::StartPayload::Tunnel, std::move(document)});

  // Refines an elapsed deadline by the provider's state: if it is still Connecting, the edge did
  // not answer; otherwise the provider did not get that far. Other errors pass unchanged.
  auto give_up = [&wait](Error error) -> ConnectResult<provider::Connected> {
    if (error.kind != Error::DeadlineElapsed) return std::unexpected(error);
    bool began_connecting = as<provider::Connecting>(wait.state()) != nullptr;
    LOG_WARN("Network Extension connect attempt timed out")
        .with("timeout", connect_deadline)
        .with("began_connecting", began_connecting);
    return std::unexpected(began_connecting ? Error{Error::EdgeConnectTimedOut} : error);
  };
  co_return co_await async::select(
      on(wait.run(), [](ConnectResult<provider::Connected> result) { return result; }),
      on(start_given_up(cycle_.senders().subscribe_start_status()), give_up));
}

// Refreshes the connection id and the timeouts for this attempt, so a retry does not send those of
// the previous one. The result is a secret because it contains the registration.
secret::Text NeConnectAttempt::checkout_registration() {
  document_.connection_id = connection_ids_.get(document_.registration.client_public_key);
  document_.dynamic_timeouts = dynamic_timeouts::current();
  return record::to_secret_json(document_);
}

// Completes only with a reason to stop waiting, so it is meant to be raced against a wait for
// success.
Task<Error> start_given_up(Latest<PacketTunnelStartStatus> status) {
  while (true) {
    auto current = status.latest();
    if (current && current->kind == PacketTunnelStartStatus::Failed) {
      LOG_WARN("The packet tunnel cannot start").with("failure", current->failure);
      co_return Error{Error::PacketTunnelCannotStart, current->failure};
    }
    bool started = current && current->kind == PacketTunnelStartStatus::Started;
    // Before Started there is no limit, as the app's own start may take long. The 30 seconds are
    // set anew after each change of the status, so a repeated Started extends the wait.
    auto open = co_await async::timeout_at(started ? async::after(connect_deadline) : async::never,
                                           status.changed());
    if (!open) co_return Error{Error::DeadlineElapsed};
    if (!*open) {
      LOG_WARN("Network Extension start status channel closed");
      co_return Error{Error::Unreachable};
    }
  }
}

Task<VaylRuntimeError> provider_loss(Latest<ProviderState> state,
                                     Latest<std::string> connection_status) {
  auto lost = co_await state.wait_for([](const std::optional<ProviderState>& now) {
    return as<provider::Disconnected>(now) || as<provider::Failed>(now);
  });
  // If the wait ends without a matching state, nothing is known about a loss, so the task stays
  // pending. This also keeps the dereference below from running on an empty result.
  if (!lost) co_await async::sleep_until(async::never);
  co_return error_of_loss(*lost, connection_status);
}

}  // namespace ne_tunnel
