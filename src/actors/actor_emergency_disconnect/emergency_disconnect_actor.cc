/*
 * Collects the orders to disconnect from three sources, the device API, a server of the
 * organisation and a file on the device, and publishes what signals_.decide() makes of them when
 * that differs from the last time. start() restores the stored order and sets up the sources;
 * run() then waits for messages, polls, answers and changes of the file. A source records its
 * signal before it calls publish_if_changed(). A check that fails leaves the signal of its source
 * in place, so that an outage does not lift an order.
 */
#include "actor_emergency_disconnect/emergency_disconnect_actor.h"

#include <algorithm>

#include "actor_emergency_disconnect/local_signal.h"
#include "bus/send.h"
#include "events/log.h"
#include "paths/paths.h"
#include "record/describe.h"
#include "record/diff.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"
#include "timing/duration.h"
#include "url/passwords.h"

namespace actor_emergency_disconnect {

using namespace std::chrono_literals;
using api_session::GuildSessionContext;
using async::on;
using async::Task;
using registration::RegistrationState;
using std::chrono::nanoseconds;
using Source = settings::EmergencyDisconnectSource;

namespace {

// Both the shortest period of the polls and the shortest pause before a request that a new period
// brings on.
constexpr nanoseconds least_api_interval = 30s;
// One year. Keeps the seconds the service names from overflowing when they become nanoseconds.
constexpr std::uint64_t most_api_seconds = 365 * 24 * 3600;
constexpr nanoseconds default_external_interval = 300s;

// Empty without a registration of an organisation; the API is not asked then.
std::optional<GuildSessionContext> organisation_session(const RegistrationState& state) {
  auto session = GuildSessionContext::try_from(api_session::MaybeSessionContext::from(state));
  if (!session) return std::nullopt;
  return *std::move(session);
}

// Has three states: no such settings, off and on. The first two both keep the file from being
// read, but going from one to the other is still a change to update_local_switch().
std::optional<bool> local_switch_of(const settings::GlobalConfiguration& configuration) {
  const auto& local = configuration.local_emergency_signal_settings;
  return local ? std::optional(local->enabled) : std::nullopt;
}

// Meant for the log, so passwords within addresses are taken out of the settings compared.
template <class T>
std::string difference(const T& before, const T& after) {
  return url::without_passwords(record::diff_string(before, after));
}

nanoseconds api_interval_of(const settings::GlobalConfiguration& configuration) {
  const auto& stored = configuration.emergency_disconnect;
  return stored ? stored->poll_interval : default_api_interval;
}

}  // namespace

// Only keeps the first configuration. Restoring from it may have to publish, which is awaited and
// so has to wait for start(). The polls get their real period there too.
EmergencyDisconnectActor::EmergencyDisconnectActor(
    const async::WatchReceiver<RegistrationState>& registration,
    const settings::ConfigurationReceiver& configuration, ExternalSignalChecker check_external)
    : Actor(bus::ActorName::EmergencyDisconnect),
      check_external_(std::move(check_external)),
      local_file_(paths::emergency_disconnect_file_path()),
      registration_(registration.value()),
      first_configuration_(configuration.value()),
      api_polls_(default_api_interval) {
  LOG_DEBUG("Initializing emergency disconnect actor");
  inbox.handle(this, &EmergencyDisconnectActor::on_settings_changed);
  inbox.handle(this, &EmergencyDisconnectActor::on_registration_changed);
  inbox.handle(this, &EmergencyDisconnectActor::on_power_status_changed);
  inbox.handle(this, &EmergencyDisconnectActor::on_network_info_changed);
  inbox.handle(this, &EmergencyDisconnectActor::on_api_notification);
}

Task<> EmergencyDisconnectActor::run() {
  // Finished before the first message is taken, so the handlers find the stored signals already
  // restored.
  co_await start();
  while (inbox.is_open()) {
    // Put together anew each time round, because the handlers replace or drop the interval, the
    // check and the watcher that it waits for.
    co_await async::select_fair(
        inbox.next(), api_.next(),
        on(api_polls_.tick(),
           [this](async::Instant) {
             LOG_INFO("Polling API for latest emergency disconnect state");
             request_disconnect_state_from_api();
           }),
        on(async::tick(external_polls_),
           [this](async::Instant) {
             LOG_INFO("Polling external emergency signal endpoint");
             spawn_external_check();
           }),
        on(external_check_.transform([](auto& check) { return check.wait(); }),
           [this](auto checked) { return on_external_signal(std::move(checked)); }),
        on(local_watcher_.transform([](auto& watcher) { return watcher.next_event(); }),
           [this] { return on_local_file_changed(); }));
  }
}

Task<> EmergencyDisconnectActor::start() {
  // The local copy keeps the configuration alive through the awaits below, as `stored` refers into
  // it.
  const auto configuration = std::exchange(first_configuration_, nullptr);
  const auto& stored = configuration->emergency_disconnect;
  external_ = configuration->external_emergency_signal_settings;
  local_enabled_ = local_switch_of(*configuration);
  const nanoseconds interval = std::max(api_interval_of(*configuration), least_api_interval);
  api_polls_ = async::Interval(async::after(interval), interval, async::MissedTicks::skip);

  // Needs external_ and local_enabled_ from above: the signal of a source that the settings no
  // longer have is not restored.
  if (stored) restore(*stored);
  // Before the file is first read, so that a change between the two still comes as an event.
  watch_local_file();
  start_external_polls();
  co_await on_local_file_changed();
  // Publishes the end of a stored order if none of the sources that gave it is left to take it
  // back.
  if (stored && stored->disconnect && !signals_.any_disconnects()) co_await publish_if_changed();
  // Asks at once, since the first tick comes only after a whole interval.
  request_disconnect_state_from_api();
}

void EmergencyDisconnectActor::restore(const settings::EmergencyDisconnect& stored) {
  // A stored order to disconnect can have several sources; without an order, or without a list of
  // them, only the named source counts. With the source External and both Api and External active,
  // an order restores both signals, but a stored state without an order restores External alone.
  auto takes_part = [&](Source source) {
    return stored.disconnect && !stored.active_sources.empty()
               ? stored.active_sources.contains(source)
               : stored.source == source;
  };
  // Only one timestamp is stored, that of the named source. The last value marks whether it is
  // this source's own; if not, on_api_signal() does not hold a new state's time against it.
  auto signal_of = [&](Source source) {
    return Signal{stored.poll_interval, stored.timestamp, stored.disconnect,
                  stored.source == source};
  };
  if (takes_part(Source::Api)) signals_.api = signal_of(Source::Api);
  if (takes_part(Source::External)) {
    if (external_) {
      signals_.external = signal_of(Source::External);
    } else {
      LOG_WARN(
          "Ignoring persisted external disconnect state: no external signal config in settings");
    }
  }
  if (takes_part(Source::LocalFile)) {
    if (local_enabled_ == true) {
      signals_.local_file = signal_of(Source::LocalFile);
      // The file is watched and not polled, so its signal has no interval, here as in
      // on_local_file_changed().
      signals_.local_file->poll_interval.reset();
    } else {
      LOG_WARN(
          "Ignoring persisted local emergency disconnect state: local signal feature is disabled");
    }
  }
}

Task<> EmergencyDisconnectActor::publish_if_changed() {
  const settings::EmergencyDisconnectUpdate decided = signals_.decide();
  // With nothing published yet this is never equal, so the first decision goes out even if it
  // orders nothing.
  if (last_published_ == decided) co_return;
  LOG_INFO("Publishing emergency disconnect state change: {}",
           difference(last_published_, std::optional(decided)));
  last_published_ = decided;
  co_await bus::send_update(settings_manager::EmergencyDisconnectChanged{decided});
}

// ---- What changes around it ----

Task<> EmergencyDisconnectActor::on_settings_changed(settings_manager::SettingsChanged update) {
  const auto& configuration = update.configuration;
  set_api_interval(api_interval_of(*configuration));
  const bool local_changed = update_local_switch(local_switch_of(*configuration));
  // True only if a signal was dropped with the old server; without one the decision cannot have
  // changed here.
  if (update_external_configuration(configuration->external_emergency_signal_settings))
    co_await publish_if_changed();
  if (!local_changed) co_return;
  // Switched on, the file is read now, because the watcher tells only of later changes. Switched
  // off, its signal is dropped, and there is something to publish only if there was one.
  if (local_enabled_ == true) {
    co_await on_local_file_changed();
  } else if (std::exchange(signals_.local_file, std::nullopt)) {
    co_await publish_if_changed();
  }
}

Task<> EmergencyDisconnectActor::on_registration_changed(registration::RegistrationChanged update) {
  const auto before = std::exchange(registration_, update.state).get_registration();
  const auto after = registration_.get_registration();
  if (!before && !after) co_return;

  // The same registration with other contents: the signals still hold, and only the API is asked
  // again.
  if (before && after && before->secrets.registration_id == after->secrets.registration_id) {
    if (!organisation_session(registration_)) co_await publish_if_changed();
    request_disconnect_state_from_api();
    co_return;
  }
  // Registered, unregistered or registered anew: orders given under the old registration do not
  // pass to the next. last_published_ goes as well, so that the next decision is published even if
  // it equals the old one.
  signals_ = {};
  last_published_.reset();
  // An answer still to come would otherwise be recorded under the new registration.
  external_check_.reset();
  if (after) {
    // The three sources are asked at once instead of at their next turn, as their signals have
    // just been dropped.
    co_await on_local_file_changed();
    if (external_polls_) external_polls_->reset_at(async::now());
    request_disconnect_state_from_api();
  } else {
    // The next change of the settings brings the signals back.
    set_api_interval(default_api_interval);
    // Emptied so that update_external_configuration() and update_local_switch() see a difference
    // when settings with these signals come in, even if they are the same as before. Otherwise
    // neither would start its source again.
    external_.reset();
    external_polls_.reset();
    local_enabled_.reset();
    local_watcher_.reset();
  }
}

void EmergencyDisconnectActor::on_power_status_changed(
    const network_info::PowerStatusChanged& update) {
  // Orders may have come during sleep, so both polls fall due now and not at the end of their
  // period.
  if (update.status != machine::PowerStatus::Wakeup) return;
  api_polls_.reset_at(async::now());
  if (external_polls_) external_polls_->reset_at(async::now());
}

void EmergencyDisconnectActor::on_network_info_changed(
    const network_info::NetworkInfoChanged& update) {
  using network_info::NetworkChangeDisposition;
  const auto& to = update.info();
  // A new network may be the first from which the organisation's server can be reached. Without an
  // interface in either family there is nothing to ask through, and the poll keeps its time.
  if (update.changes.contains(NetworkChangeDisposition::PrimaryInterfacesChanged) &&
      !(to.v4_ifaces.empty() && to.v6_ifaces.empty()) && external_polls_)
    external_polls_->reset_at(async::now());
}

// ---- The device API ----

void EmergencyDisconnectActor::set_api_interval(nanoseconds interval) {
  interval = std::max(interval, least_api_interval);
  // Leaves the running schedule alone. Otherwise each change of any setting would bring the next
  // poll forward.
  if (interval == api_polls_.period()) return;
  // The service may name another interval with each answer, and is not asked without a pause then.
  const auto next = std::max(async::now(), last_api_request_ + least_api_interval);
  // If the last request was 10 seconds ago, the next poll comes in 20 seconds; if it was 45
  // seconds ago, it comes now. The new interval counts from there.
  api_polls_ = async::Interval(next, interval, async::MissedTicks::skip);
}

void EmergencyDisconnectActor::request_disconnect_state_from_api() {
  auto session = organisation_session(registration_);
  if (!session) return;
  LOG_DEBUG("Refetching emergency disconnect state from API");
  // Counts from the asking and not from the answer, for requests from polls as well as others;
  // set_api_interval() measures its pause from here.
  last_api_request_ = async::now();
  api_.spawn(api_endpoints::GetEmergencyDisconnect{*std::move(session)},
             [this](auto response) { return on_api_response(std::move(response)); });
}

Task<> EmergencyDisconnectActor::on_api_response(
    api_client::ApiClientResponse<api_endpoints::GetEmergencyDisconnect> response) {
  // The held signal stays as it is, and a later poll asks again.
  if (!response.result) {
    LOG_ERROR("Failed to execute API request")
        .with("err", response.result.error())
        .with("request_id", response.request_id);
    co_return;
  }
  // The API actor may hear of a new registration later than this one, and hand over what the old
  // one's organisation has ordered. Nobody would take that back.
  const api_session::MaybeSessionContext asked_for = response.request->gf_session_ctx;
  if (asked_for.reg_id() != api_session::MaybeSessionContext::from(registration_).reg_id()) {
    LOG_DEBUG("Ignoring emergency disconnect of another registration")
        .with("request_id", response.request_id);
    co_return;
  }
  const auto& state = *response.result;
  LOG_DEBUG("Received emergency disconnect from API").with("state", state);
  // The interval only goes along with the signal here. The polls themselves take theirs from the
  // settings, through set_api_interval(), which also applies the lower limit.
  Signal signal{default_api_interval, state.timestamp, state.disconnect};
  if (const auto& interval = state.polling_frequency_seconds)
    signal.poll_interval = std::chrono::seconds(std::min(*interval, most_api_seconds));
  co_await on_api_signal(signal);
}

Task<> EmergencyDisconnectActor::on_api_notification(
    notifications::ApiNotificationReceived update) {
  const auto& pushed = update.notification;
  LOG_DEBUG("Received emergency disconnect update from API notification")
      .with("notification", pushed);
  // A notification names no interval, so the one of the held signal stays; replacing it by the
  // default would change what is published.
  auto interval = signals_.api ? signals_.api->poll_interval : default_api_interval;
  return on_api_signal({interval, pushed.timestamp, pushed.disconnect});
}

Task<> EmergencyDisconnectActor::on_api_signal(Signal signal) {
  // Polls and notifications can overtake each other, so the time of the state decides and not its
  // arrival. If a notification of 10:05 orders a disconnect, a late answer with a state of 10:00
  // does not lift it. At equal times a state that differs is still taken.
  if (auto& held = signals_.api; held && held->has_own_time) {
    const bool is_unchanged = *held == signal;
    if (is_unchanged || signal.timestamp < held->timestamp) {
      LOG_INFO("Discarding {} API emergency disconnect state",
               is_unchanged ? "unchanged" : "outdated")
          .with("state", record::to_debug(std::pair(signal.disconnect, signal.timestamp)));
      co_return;
    }
  }
  signals_.api = signal;
  co_await publish_if_changed();
}

// ---- The organisation's own server ----

// Returns whether the earlier orders of that server are forgotten.
bool EmergencyDisconnectActor::update_external_configuration(
    std::optional<ExternalConfiguration> configuration) {
  // Settings arrive here after any change; equal ones must not disturb the polls or a check under
  // way.
  if (external_ == configuration) return false;
  LOG_INFO("External emergency signal configuration changed: {}",
           difference(external_, configuration));
  // The check under way asks the old server, and its answer must not count as that of the new one.
  external_check_.reset();
  external_ = std::move(configuration);
  start_external_polls();
  // The old server is no longer asked and could not take its order back, so its signal goes too.
  // The caller has to publish if there was one.
  return std::exchange(signals_.external, std::nullopt).has_value();
}

void EmergencyDisconnectActor::start_external_polls() {
  // Comes first, so that no polls are left when the settings no longer name a server.
  external_polls_.reset();
  if (!external_) {
    LOG_INFO("External emergency signal checks disabled");
    return;
  }
  LOG_INFO("Starting external emergency signal checks: {}",
           url::without_passwords(record::to_json(*external_)));
  using std::chrono::seconds;
  const auto interval = external_->polling_interval.transform(
      [](seconds wanted) { return timing::duration_of<seconds>(wanted.count()); });
  external_polls_.emplace(interval.value_or(default_external_interval), async::MissedTicks::delay);
}

namespace {

// Tries a second time at once, and reports only the second failure. Takes its arguments by value
// because it runs as a task of its own, during which external_ may be replaced.
Task<ExternalSignal> check_twice(ExternalSignalChecker check,
                                 settings::ExternalEmergencyDisconnectConfiguration signal) {
  auto first = co_await check(signal);
  if (first) co_return first;
  LOG_ERROR("Failed to check external emergency signal - retrying").with("err", first.error());
  co_return co_await check(signal);
}

}  // namespace

void EmergencyDisconnectActor::spawn_external_check() {
  // One check at a time: if a server answers more slowly than it is polled, the polls in between
  // are left out and do not pile up.
  if (external_check_) {
    LOG_DEBUG("External signal check already in progress, skipping");
  } else if (!external_) {
    LOG_ERROR("External emergency signal polling triggered but not configured");
  } else {
    external_check_ =
        async::spawn("external emergency signal", check_twice(check_external_, *external_));
  }
}

Task<> EmergencyDisconnectActor::on_external_signal(
    std::expected<ExternalSignal, async::TaskFailure> checked) {
  // Done before any return below, since spawn_external_check() starts nothing while a check is
  // held.
  external_check_.reset();
  auto& held = signals_.external;
  // There are two layers of failure: here the task itself has failed, further down the check has
  // run but got no answer. Both keep the held signal.
  if (!checked) {
    LOG_ERROR("External signal check task panicked").with("err", checked.error());
    co_return;
  }
  if (!*checked) {
    LOG_ERROR("Failed to check external emergency signal").with("err", checked->error());
    if (held) {
      LOG_INFO("Retaining persisted external disconnect state due to unreachable endpoint")
          .with("disconnect", held->disconnect);
    }
    co_return;
  }
  const bool disconnect = **checked;
  // The interval exists whenever an answer comes in, because each place that drops the polls drops
  // the check first.
  const nanoseconds interval = external_polls_->period();
  // The interval is part of the signal, so a restored signal with an old interval is replaced even
  // if the order is the same.
  if (held && held->disconnect == disconnect && held->poll_interval == interval) {
    LOG_TRACE("External emergency signal state unchanged, skipping update");
    co_return;
  }
  LOG_INFO("External emergency signal state changed: {} -> {}", flag_of(held), disconnect);
  // The time is that of the device when it noticed the change. Repeated equal answers return above
  // and do not renew it.
  held = {interval, async::wall_now(), disconnect};
  co_await publish_if_changed();
}

// ---- The file on the device ----

bool EmergencyDisconnectActor::update_local_switch(std::optional<bool> enabled) {
  // Settings that are missing and settings that say off are different here, although neither has
  // the file watched.
  if (local_enabled_ == enabled) return false;
  using settings::LocalEmergencyDisconnectConfiguration;
  auto shown = [](std::optional<bool> value) {
    return value.transform([](bool on) { return LocalEmergencyDisconnectConfiguration{on}; });
  };
  LOG_INFO("Local emergency signal configuration changed: {}",
           difference(shown(local_enabled_), shown(enabled)));
  local_enabled_ = enabled;
  watch_local_file();
  return true;
}

void EmergencyDisconnectActor::watch_local_file() {
  // Dropped first, so that switching off, or a new watcher that does not start, leaves no old one
  // behind.
  local_watcher_.reset();
  if (local_enabled_ != true) return;
  auto watcher = fs::FileWatcher::start(local_file_);
  if (watcher) {
    local_watcher_ = *std::move(watcher);
  } else {
    // Not fatal: without a watcher the file is still read at the start, when the switch is turned
    // on and after a new registration.
    LOG_WARN("Failed to start local emergency disconnect file watcher")
        .with("err", watcher.error())
        .with("path", local_file_);
  }
}

Task<> EmergencyDisconnectActor::on_local_file_changed() {
  // Reached with the switch off as well, from start() and on_registration_changed(), which do not
  // look at it themselves.
  if (local_enabled_ != true) co_return;
  const std::optional<bool> disconnect = co_await check_local_file(local_file_);
  auto& held = signals_.local_file;
  // No value means that the check was inconclusive, which is not the same as a file without an
  // order. The held signal must not be lifted by it.
  if (!disconnect) {
    if (held) {
      LOG_INFO("Retaining current local file disconnect state due to inconclusive check")
          .with("disconnect", held->disconnect);
    }
    co_return;
  }
  // Without an order now or before, no signal is recorded and the file takes no part in the
  // decision.
  if (!held && !*disconnect) {
    LOG_DEBUG("Local emergency disconnect file absent or normal, no prior state to update")
        .with("path", local_file_);
    co_return;
  }
  if (held && held->disconnect == *disconnect) {
    LOG_TRACE("Local file emergency disconnect state unchanged, skipping update");
    co_return;
  }
  LOG_INFO("Local file emergency disconnect state changed: {} -> {}", flag_of(held), *disconnect)
      .with("path", local_file_);
  // Also ends a restored order: if the file was removed while the process was not running, the
  // held signal says true and the file false, and the new signal lifts the file's part.
  held = {std::nullopt, async::wall_now(), *disconnect};
  co_await publish_if_changed();
}

}  // namespace actor_emergency_disconnect
