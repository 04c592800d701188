#include "actor_device_state/device_state_actor.h"

#include "events/log.h"
#include "load_meter/messages.h"

namespace actor_device_state {

using namespace std::chrono_literals;
using api_session::GuildSessionContext;
using api_session::MaybeSessionContext;
using api_uploads::TunnelStatsInnerDiff;
using async::on;

namespace {

constexpr auto first_report = 10s;
constexpr auto report_period = 5min;

TunnelStatsInnerDiff counters_of(const vayl_stats::TunnelStatsInner& stats) {
  return {.packets_sent = stats.packets_sent,
          .packets_recvd = stats.packets_recvd,
          .packets_lost = stats.packets_lost,
          .packets_retrans = stats.packets_retrans,
          .bytes_sent = stats.bytes_sent,
          .bytes_recvd = stats.bytes_recvd,
          .bytes_lost = stats.bytes_lost,
          .bytes_retrans = stats.bytes_retrans};
}

void log_answer(const api_client::ApiClientResponse<api_uploads::DeviceStateBuilder>& response) {
  if (response.result) {
    LOG_DEBUG("Successfully reported device state information to API.");
  } else {
    LOG_WARN("Failed to report device state information to API.")
        .with("error", response.result.error());
  }
}

}  // namespace

DeviceStateActor::DeviceStateActor(
    const async::WatchReceiver<registration::RegistrationState>& registration,
    settings::ConfigurationReceiver settings, FindPublicAddress find_address)
    : Actor(bus::ActorName::DeviceState),
      session_(MaybeSessionContext::from(registration.value())),
      settings_(std::move(settings)),
      find_address_(std::move(find_address)),
      next_report_(async::after(first_report)) {
  inbox.handle(this, &DeviceStateActor::on_registration_changed);
  inbox.handle(this, &DeviceStateActor::on_power_status_changed);
  inbox.handle(this, &DeviceStateActor::on_tunnel_stats);
  inbox.handle([this](load_meter::GetSystemLoad, bus::Reply<load_meter::GetSystemLoad> reply) {
    std::move(reply).defer(collect_system_load(meter_));
  });
}

async::Task<> DeviceStateActor::run() {
  while (inbox.is_open()) {
    co_await async::select_fair(
        inbox.next(), api_.next(),
        on(async::sleep_until(is_asleep_ ? async::never : next_report_),
           [this] { begin_report(); }),
        on(collection_.wait(), [this](auto state) { send_report(std::move(state)); }));
  }
}

void DeviceStateActor::on_registration_changed(const registration::RegistrationChanged& update) {
  auto now = MaybeSessionContext::from(update.state);
  if (now.reg_id() != session_.reg_id()) {
    collection_ = {};
    tunnel_stats_.reset();
    last_sample_.reset();
    next_report_ = async::after(first_report);
  }
  session_ = std::move(now);
}

// A report that is not ready when the computer goes to sleep is made anew after it.
void DeviceStateActor::on_power_status_changed(const network_info::PowerStatusChanged& update) {
  is_asleep_ = update.status == machine::PowerStatus::Suspend;
  if (!is_asleep_ || !collection_) return;
  collection_ = {};
  next_report_ = async::now();
}

void DeviceStateActor::on_tunnel_stats(const vayl_stats::MasqueTunnelStatsUpdated& update) {
  const auto& [stats, timestamp] = update.message;
  if (last_sample_) {
    const auto window =
        std::chrono::floor<std::chrono::milliseconds>(timestamp - last_sample_->timestamp);
    const vayl_stats::MasqueTunnelStats change = stats.diff(last_sample_->stats);
    tunnel_stats_ = {.window_duration_msec = static_cast<std::uint64_t>(window.count()),
                     .upstream = stats.upstream,
                     .upstream_diff = counters_of(change.upstream),
                     .downstream = stats.downstream,
                     .downstream_diff = counters_of(change.downstream)};
  }
  last_sample_ = update.message;
}

void DeviceStateActor::begin_report() {
  next_report_ = async::after(report_period);
  auto organization = GuildSessionContext::try_from(session_);
  if (!organization) return;
  collection_ = async::spawn(
      "device state",
      collect_device_state({*std::move(organization), settings_.value(), tunnel_stats_}, meter_,
                           find_address_));
}

void DeviceStateActor::send_report(
    std::expected<DeviceStateBuilder, async::TaskFailure> collected) {
  collection_ = {};
  if (collected) api_.spawn(*std::move(collected), log_answer);
}

}  // namespace actor_device_state
