#pragma once

#include <deque>
#include <functional>
#include <vector>

#include "actor_notification/transport.h"
#include "async/notify.h"
#include "async/time.h"
#include "backoff/backoff.h"
#include "notifications/notification.h"

namespace actor_notification {

// Keeps one device in touch with the service: connects, and connects anew whenever the connection
// is lost; hands over each notification, and acknowledges those that were handled.
//
//   connecting ---- connected ------------------> serving
//      ^ | failed: after a pause that grows          |
//      | +--+                                        | closed, failed, or no answer to a ping
//      +----+----------------------------------------+
//
// The channel reads a notification only when the last one was handled, so a burst waits in the
// socket and none is lost. One that comes again, because the connection was lost before it was
// acknowledged, is only acknowledged. Dropping the task that runs it closes the connection.
class NotificationChannel {
 public:
  using Handler = std::function<async::Task<>(notifications::Notification)>;

  // `doubts` is notified when the connection may have been cut off, or may be possible again: it is
  // then tried at once.
  NotificationChannel(api_session::GuildSessionContext session,
                      std::shared_ptr<const NotificationConnector> connector,
                      std::shared_ptr<async::Notify> doubts, Handler handler);
  NotificationChannel(const NotificationChannel&) = delete;
  ~NotificationChannel() { hang_up(); }

  async::Task<> run();

 private:
  async::Task<> connect();
  async::Task<TransportError> serve();
  void hang_up();

  // Handlers of serve(), which ends the connection when `end_` is set.
  async::Task<> on_data(Transported<TransportData> data);
  async::Task<> on_text(std::string text);
  async::Task<> ping();
  async::Task<> acknowledge();

  const api_session::GuildSessionContext session_;
  const std::shared_ptr<const NotificationConnector> connector_;
  const std::shared_ptr<async::Notify> doubts_;
  const Handler handler_;

  std::unique_ptr<NotificationTransport> transport_;  // null while there is no connection
  std::optional<TransportError> end_;
  async::Instant next_attempt_ = async::now();
  async::Instant last_attempt_{};
  backoff::Delays pauses_;
  bool has_hurried_ = false;  // has connected anew at once, and no connection has lasted since

  async::Interval pings_{ping_period, async::MissedTicks::delay};
  async::Instant pong_due_ = async::never;

  // Notifications to acknowledge. If the connection is lost before, the next one acknowledges them.
  std::vector<notifications::NotificationId> handled_;
  async::Instant acknowledge_at_ = async::never;     // a second after the first of them
  std::deque<notifications::NotificationId> known_;  // those handled last

  static constexpr auto ping_period = std::chrono::seconds(60);
};

}  // namespace actor_notification
