#include "actor_dex_tests/dex_tests_actor.h"

#include "api_dex/messages.h"
#include "connection_requests/requests.h"
#include "error/try.h"
#include "events/log.h"

namespace actor_dex_tests {

using async::on;
using async::Task;
using daemon_status::Connected;
using daemon_status::Connecting;

namespace {

// The connection's actor is busiest just when the answers matter.
constexpr std::chrono::seconds patience{10};

// Nothing while there is no connection.
Task<error::Result<std::optional<ConnectedPeer>>> find_connected_peer() {
  const auto info =
      CO_TRY(co_await bus::ask(connection_requests::GetVaylConnectionInfo{}, patience));
  if (!info) co_return std::nullopt;
  if (!info->peer_addr) co_return std::unexpected("Unable to get vayl peer ip info");
  if (!info->stats) co_return std::unexpected("Unable to get vayl tunnel protocol info");
  ConnectedPeer peer{.peer_ip = info->peer_addr->address,
                     .data_plane = info->data_plane,
                     .tunnel_type = info->stats->protocol};
  if (info->metal_info) {
    peer.colo_name = info->metal_info->colo_display_name();
    peer.metal_hostname = info->metal_info->metal_hostname();
  }
  co_return peer;
}

}  // namespace

DexTestsActor::DexTestsActor(
    const async::WatchReceiver<registration::RegistrationState>& registration, DexTestRunner runner)
    : Actor(bus::ActorName::DexTests),
      tests_({conditions_.subscribe(), results_.sender, std::move(runner)}) {
  inbox.handle([this](const registration::RegistrationChanged& update) {
    tests_.set_registration_state(update.state);
  });
  inbox.handle(this, &DexTestsActor::on_status_changed);
  inbox.handle(this, &DexTestsActor::on_power_status_changed);
  inbox.handle([this](api_dex::GetDexTestResults) { return tests_.latest_results(); });
  tests_.set_registration_state(registration.value());
}

Task<> DexTestsActor::run() {
  // An actor that is made anew may find a connection that has been up for long.
  if (auto status = co_await bus::ask(daemon_status::GetDaemonStatus{}, patience))
    co_await on_status_changed({*std::move(status)});
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), tests_.next(), uploads_.next_batch(), uploads_.next_answer(),
        on(results_.receiver.receive(), [this](auto result) { on_result(*std::move(result)); }));
  }
}

// Between two connections the tests keep the edge that they had.
Task<> DexTestsActor::on_status_changed(daemon_status::StatusChanged update) {
  const bool is_connected = std::holds_alternative<Connected>(update.status);
  auto peer = conditions_.value().connected_peer;
  if (is_connected) {
    auto found = co_await find_connected_peer();
    if (!found) LOG_WARN("Failed to update on connect").with("err", found.error());
    if (found && *found) peer = *std::move(found);
  } else if (!std::holds_alternative<Connecting>(update.status)) {
    peer.reset();
  }
  conditions_.modify([&](Conditions& now) {
    now.is_connected = is_connected;
    now.connected_peer = std::move(peer);
  });
}

void DexTestsActor::on_power_status_changed(const network_info::PowerStatusChanged& update) {
  conditions_.modify(
      [&](Conditions& now) { now.is_suspended = update.status == machine::PowerStatus::Suspend; });
}

void DexTestsActor::on_result(DexResult result) {
  tests_.set_latest_result(result.test);
  uploads_.add(std::move(result));
}

}  // namespace actor_dex_tests
