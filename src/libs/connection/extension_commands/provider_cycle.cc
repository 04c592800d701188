/*
 * Sends the commands of one connect cycle over the bus, with the id held by the cycle's senders.
 * begin() hands a copy of those senders to the actor, which is how later reports reach this side.
 * stop() alone waits for an answer, and turns it into a log entry rather than a result for the
 * caller.
 */
#include "extension_commands/provider_cycle.h"

#include "async/time.h"
#include "bus/send.h"
#include "events/log.h"

namespace extension_commands {

namespace {

using namespace std::chrono_literals;
using async::Task;

constexpr auto stop_wait = 15s;

Task<ProviderTeardown> ask_to_stop(ConnectCycleId cycle) {
  auto reply = async::oneshot<ProviderTeardown>();
  co_await bus::send(StopTunnel{cycle, std::move(reply.sender)});
  auto answer = co_await async::timeout(stop_wait, reply.receiver.receive());
  // Two layers are peeled off: no answer in time, then a reply sender that went away unused. What
  // is left is the actor's own verdict, which may itself be an UnconfirmedTeardown.
  if (!answer) co_return std::unexpected(UnconfirmedTeardown::ActorUnresponsive);
  if (!*answer) co_return std::unexpected(UnconfirmedTeardown::ConnectionLost);
  co_return **answer;
}

// A confirmed teardown is not enough: both the network settings and the data plane must be
// released, or stop() logs a warning.
bool is_clean(const ProviderTeardown& teardown) {
  using namespace packet_tunnel_types;
  return teardown && teardown->network_settings == NetworkSettingsRelease::Withdrawn &&
         teardown->data_plane == DataPlaneRelease::Released;
}

std::string describe(const ProviderTeardown& teardown) {
  return teardown ? "Confirmed(" + record::to_debug(*teardown) + ")"
                  : "Unconfirmed(" + record::to_debug(teardown.error()) + ")";
}

}  // namespace

Task<> ProviderCycle::begin(VpnConfiguration configuration) const {
  co_await bus::send(BeginConnectCycle{configuration, senders_});
}

Task<> ProviderCycle::start(StartPayload payload) const {
  co_await bus::send(StartTunnel{id(), std::move(payload)});
}

Task<> ProviderCycle::stop(std::string requester) const {
  async::Instant began = async::now();
  ProviderTeardown teardown = co_await ask_to_stop(id());
  std::int64_t elapsed_ms = (async::now() - began) / 1ms;
  if (is_clean(teardown)) {
    LOG_INFO("{} stopped", requester)
        .with("connect_cycle_id", id())
        .with("teardown", describe(teardown))
        .with("elapsed_ms", elapsed_ms);
  } else {
    LOG_WARN("{} stopped", requester)
        .with("connect_cycle_id", id())
        .with("teardown", describe(teardown))
        .with("elapsed_ms", elapsed_ms);
  }
}

}  // namespace extension_commands
