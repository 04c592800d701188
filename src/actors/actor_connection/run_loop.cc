// What the loop waits for, and what it does on the events that are no messages.

#include "actor_connection/run_loop.h"

#include "actor_connection/network_policy.h"
#include "async/select.h"
#include "events/log.h"
#include "extension_commands/retirement.h"
#include "settings/global_configuration.h"
#include "settings/queries.h"
#include "supervision/select_watcher.h"
#include "text/enum_table.h"

namespace actor_connection {

using namespace std::chrono_literals;
using namespace daemon_status;
using async::on;

namespace {

constexpr auto firewall_check_period = 30s;
constexpr auto longest_arm = 15s;

// The event that the select has chosen: the name of its arm, and its handler, which has not begun.
struct Event {
  std::string_view arm;
  std::optional<Task<>> handler;  // none ends the loop
};

template <class T>
auto receive_from(async::Receiver<T>* queue) {
  return queue ? std::optional(queue->receive()) : std::nullopt;
}

}  // namespace

ConnectionRunLoop::ConnectionRunLoop(ConnectionActorArgs arguments)
    : host_(std::move(arguments.host)),
      stand_in_(arguments.situation.settings),
      situation_(std::move(arguments.situation)),
      network_info_channel_(async::watch(situation_.network).sender),
      uplink_memory_(situation_.network),
      virtual_network_(std::move(arguments.vnet_announcement)),
      firewall_(arguments.firewall),
      portal_search_(host_, arguments.firewall),
      controller_(arguments.firewall, uplink_memory_.preferences),
      qlog_(controller_, situation_.settings->qlog_log_until) {}

Task<> ConnectionRunLoop::run(async::Receiver<Task<>> shutdown, async::Receiver<Task<>> messages) {
  async::Interval firewall_checks(async::after(firewall_check_period), firewall_check_period,
                                  async::MissedTicks::delay);
  co_await startup_reconcile();
  log_state_change("startup");
  auto watcher = supervision::SelectArmWatcher::start("connection actor", longest_arm);

  for (;;) {
    co_await reconcile_packet_tunnel();
    if (!shutting_down_) portal_search_.follow(situation_);
    // clang-format off
    Event event = co_await async::select(
        on(shutdown.receive(),
           [](auto call) { return Event{"shutdown", std::move(call)}; }),
        on(receive_from(state() == State::ShuttingDown ? nullptr : &messages),
           [](auto call) { return Event{"message", std::move(call)}; }),
        on(receive_from(status_receiver_ ? &*status_receiver_ : nullptr),
           [this](auto status) { return Event{"connection_status", on_connection_status(status)}; }),
        on(drive_connection(),
           [this](auto result) { return Event{"connection_driver", on_drive_result(result)}; }),
        on(recheck_.finished(),
           [this](auto end) { return Event{"connectivity_recheck_result", on_recheck_finished(end)}; }),
        on(recheck_.due(),
           [this] { return Event{"connectivity_recheck", on_recheck_due()}; }),
        on(recheck_.attempt_due(),
           [this] { return Event{"attempt_due", on_attempt_due()}; }),
        on(async::sleep_until(dns_restore_deadline_),
           [this] { return Event{"dns_restore_delay", on_dns_restore_delay_elapsed()}; }),
        on(stand_in_.tried(),
           [this](auto end) { return Event{"extension_tried", on_extension_tried(end)}; }),
        on(stand_in_.next_try(),
           [this] { return Event{"extension_try", try_extension()}; }),
        on(qlog_.next_check(),
           [this] { return Event{"qlog_end", qlog_.end_if_time_is_up()}; }),
        on(firewall_checks.tick(),
           [this](auto) { return Event{"check_firewall", run_firewall_watcher_checks()}; }));
    // clang-format on
    // Lines about messages always reach the log, for somebody has asked for something.
    auto scope = event.arm == "message" ? events::mute(false) : attempt_log_.enter();
    auto guard = watcher.in_branch(event.arm);
    if (!event.handler) {
      LOG_DEBUG("connection actor shutting down");
      co_await begin_shutdown();
      log_state_change(event.arm);
      co_return;
    }
    co_await std::move(*event.handler);
    log_state_change(event.arm);
  }
}

Task<DriveResult> ConnectionRunLoop::drive_connection() {
  auto scope = attempt_log_.enter();
  co_return co_await controller_.drive();
}

ConnectionRunLoop::State ConnectionRunLoop::state() const {
  if (shutting_down_) return State::ShuttingDown;
  if (controller_.connected()) return State::Connected;
  if (controller_.has_connection()) return State::Connecting;
  if (dns_restore_deadline_ != async::never) return State::DnsDelay;
  return recheck_.is_pending() ? State::Retry : State::Down;
}

void ConnectionRunLoop::log_state_change(std::string_view event) {
  const State now = state();
  if (now == logged_state_) return;
  LOG_INFO("Connection actor changed its state")
      .with("from", std::exchange(logged_state_, now))
      .with("to", now)
      .with("event", event);
}

Task<> ConnectionRunLoop::startup_reconcile() {
  if (auto aligned = co_await align_firewall(ConnectionRules::Keep); !aligned)
    LOG_WARN("Unable to align base firewall on startup").with("error", aligned.error());
  // The first start may have to wait for the system's resolvers. The status is Connecting then,
  // since nobody has disconnected the device.
  DaemonStatus status = derived_daemon_status();
  const bool connects =
      situation_.always_on() && may_connect() && status == DaemonStatus(Disconnected{Manual{}});
  if (connects) status = Connecting{InitializingSettings{}};
  co_await publish_status(std::move(status));
  if (situation_.always_on()) {
    LOG_DEBUG("Initiating startup connect (always_on)");
    co_await connect_with_dns_restore_delay();
  }
}

Task<> ConnectionRunLoop::on_connection_status(std::optional<ConnectionStatus> status) {
  if (!status) {
    status_receiver_.reset();
  } else if (auto* established = std::get_if<ConnectionEstablished>(&*status)) {
    virtual_network_.on_connected();
    // The last connection's verdict would stay until this one is measured, which takes minutes, or
    // for good without a tunnel.
    network_health_ = {};
    co_await publish_status(Connected{network_health_, established->local_address});
  } else {
    co_await publish_status(std::get<Connecting>(*status));
  }
}

Task<> ConnectionRunLoop::on_drive_result(DriveResult result) {
  if (auto* failed = std::get_if<connection_errors::VaylStartupError>(&result)) {
    LOG_ERROR("Connection startup error").with("error", *failed);
    // An attempt that has preferred IPv4 already is followed by the usual pauses.
    const bool has_better_way =
        is_low_ipv6_path_mtu(*failed) && attempt_context_.facts().address_family_preference !=
                                             edge::AddressFamilyPreference::PreferIpv4;
    co_await handle_connection_startup_failure(failed->to_failure());
    if (has_better_way && situation_.always_on()) recheck_.attempt_now();
  } else if (auto* broken = std::get_if<connection_errors::VaylRuntimeError>(&result)) {
    LOG_WARN("Connection experienced runtime error").with("error", *broken);
    const auto failure = broken->to_failure();
    attempt_log_.on_broken(record::to_debug(failure));
    co_await handle_connection_runtime_failure(failure);
  } else {
    recheck_.begin_anew();
    attempt_log_.on_connected();
    LOG_DEBUG("Connection startup completed");
    follow_portal();
    portal_limit_.on_connected();
    attempt_context_ = {};
    co_await qlog_.on_connected();
    co_await catch_up_with_network();
  }
}

// Without a network there is no portal to look for, and the next network connects by itself.
Task<> ConnectionRunLoop::on_recheck_due() {
  if (!situation_.has_network()) {
    recheck_.arm_check_only(recheck_delay_without_network);
    co_return;
  }
  // Looking at the port takes neither the network nor a hole in the firewall.
  if (awaits_port_) {
    if (host_->can_listen(*situation_.settings)) {
      co_await reconnect({DisconnectReason::ConnectivityChanged});
    } else {
      recheck_.arm_check_only(recheck_delay);
    }
    co_return;
  }
  recheck_.spawn(
      host_, situation_.network,
      firewall_.holds_captive_lock() ? std::nullopt : std::optional(firewall_.commander()));
}

Task<> ConnectionRunLoop::on_recheck_finished(ConnectivityRecheck::Outcome outcome) {
  bool is_worth_it = recheck_.finish(outcome);
  if (!situation_.always_on()) co_return recheck_.disarm();
  if (outcome && outcome->verdict && is_portal(*outcome->verdict)) {
    follow_portal();
    portal_limit_.on_portal({situation_.network, async::now()});
    if (portal_limit_.is_over(situation_)) co_await publish_status(Unable{CaptivePortalTimedOut{}});
    // Behind a portal, an attempt helps by opening the firewall for the login.
    is_worth_it = !portal_limit_.window(situation_).is_none();
  }
  if (is_worth_it) {
    LOG_DEBUG("Reconnecting on successful connectivity check or captive portal detection")
        .with("connectivity_check", *outcome);
    co_await reconnect({DisconnectReason::ConnectivityChanged});
  } else {
    const std::string finding = outcome ? outcome->to_debug() : "no connectivity recheck";
    LOG_DEBUG("Putting off the next attempt").with("connectivity_check", finding);
    attempt_log_.on_failure(finding);
    recheck_.repeat();
  }
}

Task<> ConnectionRunLoop::on_attempt_due() {
  if (!situation_.has_network()) {
    recheck_.arm_check_only(recheck_delay_without_network);
    co_return;
  }
  LOG_DEBUG("Reconnecting though no connectivity check has succeeded");
  co_await reconnect({DisconnectReason::ConnectivityChanged});
}

Task<> ConnectionRunLoop::on_dns_restore_delay_elapsed() {
  dns_restore_deadline_ = async::never;
  if (co_await connect_now_and_update_status() == ConnectOutcome::Failed)
    LOG_WARN("Reconnect after DNS connect delay failed");
}

Task<> ConnectionRunLoop::run_firewall_watcher_checks() {
  if (controller_.connected()) {
    if (uses_network_extension(*situation_.settings))
      stand_in_.on_carried_by_extension(attempt_log_.time_connected());
    attempt_log_.on_still_connected();
  }
  if (shutting_down_) {
    LOG_DEBUG("firewall watcher tick while shutting down; ignoring");
  } else if (!std::holds_alternative<Disconnected>(current_status_) &&
             has_tunnel(situation_.settings->operation_mode)) {
    co_await host_->ensure_firewall_enabled();
  }
}

Task<> ConnectionRunLoop::try_extension() {
  stand_in_.try_extension();
  co_return;
}

Task<> ConnectionRunLoop::on_extension_tried(std::expected<bool, async::TaskFailure> has_started) {
  if (!stand_in_.finish(has_started)) co_return;
  LOG_INFO("The extension takes over the tunnel");
  auto previous = std::exchange(situation_.settings, stand_in_.end());
  co_await reapply_firewall_and_reconnect(SettingsReplaced{previous});
}

// Retires the packet tunnel once when it is no longer needed. A connect that is only delayed still
// needs it.
Task<> ConnectionRunLoop::reconcile_packet_tunnel() {
  bool is_needed =
      stand_in_.is_trying() || (state() != State::Down && state() != State::ShuttingDown &&
                                uses_network_extension(*situation_.settings));
  bool was_retired = std::exchange(packet_tunnel_retired_, !is_needed);
  if (!is_needed && !was_retired) co_await extension_commands::retire_packet_tunnel();
}

std::string_view to_text(ConnectionRunLoop::State state) {
  constexpr text::EnumTable<ConnectionRunLoop::State> names{
      {"Down", "DnsDelay", "Connecting", "Connected", "Retry", "ShuttingDown"}};
  return names[state];
}

}  // namespace actor_connection
