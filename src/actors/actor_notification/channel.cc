/*
 * Holds a connection to the notification service and replaces it when it ends. run alternates
 * between connect, which waits out the pause and tries once, and serve, which handles pings, data
 * and acknowledgements one at a time until end_ is set. transport_ tells the two phases apart:
 * connect fills it and hang_up empties it. The lists of handled and known notifications outlive a
 * connection, so the next one can acknowledge what the last left open and recognise what comes
 * twice.
 */
#include "actor_notification/channel.h"

#include <fmt/format.h>

#include "async/select.h"
#include "async/spawn.h"
#include "events/log.h"
#include "events/log_cache.h"
#include "stats/recorder.h"
#include "text/utf8.h"
#include "url/passwords.h"

namespace actor_notification {

using namespace std::chrono_literals;
using async::on;
using async::Task;

namespace {

// Also how long a connection must last before the pauses start from the beginning again.
constexpr auto least_pause = 15s;  // between two attempts to connect
constexpr backoff::Exponential between_attempts{
    .min_delay = least_pause, .max_delay = 5min, .jitter = true};
constexpr auto time_for_pong = 30s;
constexpr auto time_to_send = 5s;
constexpr auto acknowledgement_delay = 1s;
constexpr std::size_t longest_logged = 1024;
constexpr std::size_t most_known = 100;

void log_failure(const api_session::GuildSessionContext& session, const error::Error& error) {
  // Keyed by the whole text, so a different error gets a warning of its own within the hour;
  // repeats go to the trace log. The cache is never destroyed, so it stays usable during exit.
  static auto& recent = *new events::LogCache(1h);
  const std::string text =
      fmt::format("Failed to connect to notification service (reg_id={}, account_id={}): {}",
                  session.reg_id.to_text(), session.account_id.to_text(), error.to_text());
  if (auto suppressed = recent.should_log(text)) {
    LOG_WARN("{}", text).with("trace_log_count", *suppressed);
  } else {
    LOG_TRACE("{}", text);
  }
}

// Owns the transport, so closing can go on after the channel itself is gone.
Task<> close(std::unique_ptr<NotificationTransport> transport) {
  if (!co_await async::timeout(time_to_send, transport->close()))
    LOG_WARN("failed to close connection after timeout");
}

}  // namespace

NotificationChannel::NotificationChannel(api_session::GuildSessionContext session,
                                         std::shared_ptr<const NotificationConnector> connector,
                                         std::shared_ptr<async::Notify> doubts, Handler handler)
    : session_(std::move(session)),
      connector_(std::move(connector)),
      doubts_(std::move(doubts)),
      handler_(std::move(handler)),
      pauses_(between_attempts) {}

Task<> NotificationChannel::run() {
  for (;;) {
    while (!transport_) co_await connect();
    const async::Instant connected_at = async::now();
    const TransportError end = co_await serve();
    LOG_DEBUG("Connection manager task returned, reinitializing").with("err", end);
    hang_up();

    // Connects anew at once, but not again and again to a service that hangs up each time.
    if (async::now() - connected_at >= least_pause) {
      has_hurried_ = false;
      pauses_ = backoff::Delays(between_attempts);
    }
    // The first loss is followed by an attempt at once. If that connection ends within 15 s too,
    // next_attempt_ stays as connect set it, and the growing pause applies.
    if (!std::exchange(has_hurried_, true)) next_attempt_ = async::now();
  }
}

Task<> NotificationChannel::connect() {
  co_await async::select(on(async::sleep_until(next_attempt_), [] {}),
                         on(doubts_->notified(), [] {}));
  // A doubt cuts the pause short, but not below 15 s since the last attempt: ten doubts in ten
  // seconds do not make ten attempts. The minimum keeps an attempt that is already due from being
  // put off.
  co_await async::sleep_until(std::min(next_attempt_, last_attempt_ + least_pause));
  last_attempt_ = async::now();
  // Set before connecting, so the pause counts from the start of the attempt and not from its
  // failure.
  next_attempt_ = async::after(pauses_.next().value());
  auto connected = co_await connector_->connect(session_);
  if (connected) {
    transport_ = *std::move(connected);
  } else {
    log_failure(session_, connected.error());
  }
}

void NotificationChannel::hang_up() {
  // Detached because the destructor cannot wait. The move leaves transport_ null, which sends run
  // back to connect.
  if (transport_) async::spawn("closing notifications", close(std::move(transport_))).detach();
}

Task<TransportError> NotificationChannel::serve() {
  end_.reset();
  // The first ping is due at once, so a new connection that stays silent is noticed after 30 s.
  // handled_ and acknowledge_at_ are left alone, since they may come from the connection before.
  pings_.reset_at(async::now());
  pong_due_ = async::never;
  while (!end_) {
    // Data comes last but one: whatever is read then shows first whether the pong is among it.
    co_await async::select(
        on(async::sleep_until(acknowledge_at_), [this] { return acknowledge(); }),
        on(pings_.tick(), [this](async::Instant) { return ping(); }),
        on(doubts_->notified(), [this] { return ping(); }),
        on(transport_->read_data(), [this](auto data) { return on_data(std::move(data)); }),
        on(async::sleep_until(pong_due_), [this] {
          LOG_DEBUG("ping timeout in notifications loop. Reconnecting to notifications websocket");
          end_ = {TransportError::Timeout};
        }));
  }
  co_return *end_;
}

Task<> NotificationChannel::on_data(Transported<TransportData> data) {
  if (!data) {
    end_ = data.error();
  } else if (data->is_pong) {
    // Only a pong lifts the deadline; other data does not. The next ping then follows a full
    // period after it.
    pong_due_ = async::never;
    pings_.reset();
  } else {
    co_await on_text(std::move(data->text));
  }
}

Task<> NotificationChannel::on_text(std::string text) {
  auto notification = record::from_json<notifications::Notification>(text);
  if (!notification) {
    stats::StatisticsRecorder::counter("notification_unable_to_deserialize", "notification_actor")
        .increment();
    // The cut may fall inside a character, hence the lossy conversion. Such a text is counted but
    // not acknowledged, and the connection goes on.
    text.resize(std::min(text.size(), longest_logged));
    LOG_WARN("Unable to deserialize notification")
        .with("text", url::without_passwords(text::lossy_utf8(text)));
    co_return;
  }
  auto id = notification->id;
  // Notifications without an id cannot be told apart, so they are handled each time.
  if (!id.empty() && std::ranges::count(known_, id) > 0) {
    LOG_DEBUG("Skipping a notification that was handled before").with("id", id);
  } else {
    co_await handler_(*std::move(notification));
    known_.push_back(id);
    if (known_.size() > most_known) known_.pop_front();
  }
  // Only the first of a batch sets the time, so a steady stream cannot put the acknowledgement
  // off: with arrivals at 0 and 0.6 s, both go out at 1 s.
  if (handled_.empty()) acknowledge_at_ = async::after(acknowledgement_delay);
  handled_.push_back(std::move(id));
}

// An error of the sending itself shows in the next read, or in the missing pong. A further ping
// gives the service no more time: doubts may come faster than that passes, for as long as
// connecting fails.
Task<> NotificationChannel::ping() {
  // With a ping at 0 s and a doubt at 10 s, the pong stays due at 30 s and not at 40.
  pong_due_ = std::min(pong_due_, async::after(time_for_pong));
  if (!co_await async::timeout(time_to_send, transport_->ping())) LOG_WARN("Failed to send ping");
}

Task<> NotificationChannel::acknowledge() {
  acknowledge_at_ = async::never;
  // Emptying the list lets the next notification start a new second.
  const notifications::NotificationResponse response{.params = std::exchange(handled_, {})};
  if (!co_await async::timeout(time_to_send, transport_->send_text(record::to_json(response))))
    LOG_WARN("Failed to send checkpoint to transport");
}

}  // namespace actor_notification
