/*
 * Runs the two releases of a teardown at the same time, each within its own budget, and reports
 * once both outcomes are in. The constructor starts them; record fills a field for each, and the
 * one that ends second calls tell_waiters. A join before that point waits in waiters_, and a later
 * one is answered at once from the stored fields. The fields have no lock, so everything must stay
 * on one thread.
 */
#include "tunnel_provider/teardown.h"

#include "tunnel_provider/log.h"

namespace tunnel_provider {

namespace {

using namespace std::chrono_literals;
using namespace packet_tunnel_types;

constexpr Log log{"Teardown"};
constexpr auto settings_budget = 5s;
constexpr auto data_plane_budget = 6s;

std::string_view describe(NetworkSettingsRelease release) {
  if (release == NetworkSettingsRelease::Withdrawn) return "Network settings withdrawn";
  if (release == NetworkSettingsRelease::Rejected) return "Network settings rejected";
  return "Network settings timed out";
}

std::string_view describe(DataPlaneRelease release) {
  return release == DataPlaneRelease::Released ? "Data plane released" : "Data plane unconfirmed";
}

}  // namespace

// The tasks write to the result fields and read started_at_, so both handles must stay declared
// after those members, which are initialized in declaration order.
PacketTunnelTeardown::PacketTunnelTeardown(async::Task<NetworkSettingsRelease> withdraw_settings,
                                           async::Task<DataPlaneRelease> release_data_plane)
    : withdrawing_(async::spawn_local("withdrawing the settings",
                                      record(&network_settings_, std::move(withdraw_settings),
                                             settings_budget, NetworkSettingsRelease::TimedOut))),
      releasing_(async::spawn_local("releasing the data plane",
                                    record(&data_plane_, std::move(release_data_plane),
                                           data_plane_budget, DataPlaneRelease::Unconfirmed))) {}

void PacketTunnelTeardown::join(Initiator initiator, Completion completion) {
  log.notice("Teardown requested by {}", initiator == Initiator::daemon ? "daemon" : "system");
  waiters_.emplace(initiator, std::move(completion));
  if (network_settings_ && data_plane_) tell_waiters();
}

template <class Release>
async::Task<> PacketTunnelTeardown::record(std::optional<Release>* field,
                                           async::Task<Release> release, async::Duration budget,
                                           Release otherwise) {
  auto running = async::spawn_local("release", std::move(release));
  // An empty outer value means the budget ran out, an empty inner one that the release ended
  // without a result. Both are recorded as `otherwise`.
  auto in_time = co_await async::timeout(budget, running.wait());
  *field = in_time ? in_time->value_or(otherwise) : otherwise;
  auto elapsed = (async::now() - started_at_) / 1ms;
  log.notice("{} after {} ms", describe(**field), elapsed);
  if (network_settings_ && data_plane_) {
    log.notice("Teardown finished after {} ms", elapsed);
    tell_waiters();
  }
  if (in_time) co_return;
  // A late result is logged and leaves the field alone: a withdrawal that ends after 5.2 s stays
  // TimedOut, even if the data plane takes until 5.5 s and the report is still to come.
  if (auto late = co_await running.wait())
    log.notice("{} past its budget; ignored", describe(*late));
}

void PacketTunnelTeardown::tell_waiters() {
  // The map is emptied before the first call, so no completion runs twice and one that joins again
  // does not change the map under the loop.
  for (auto& [initiator, completion] : std::exchange(waiters_, {}))
    completion({*network_settings_, *data_plane_});
}

}  // namespace tunnel_provider
