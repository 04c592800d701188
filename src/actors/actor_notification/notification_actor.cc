#include "actor_notification/notification_actor.h"

#include "actor_notification/channel.h"
#include "actor_notification/dispatch.h"
#include "events/log.h"

namespace actor_notification {

using api_session::GuildSessionContext;
using async::Task;
using registration::RegistrationState;

namespace {

Task<> listen(GuildSessionContext session, std::shared_ptr<const NotificationConnector> connector,
              std::shared_ptr<async::Notify> doubts) {
  NotificationChannel channel(std::move(session), std::move(connector), std::move(doubts),
                              dispatch::handle_notification);
  co_await channel.run();
}

std::optional<GuildSessionContext> organisation_session(const RegistrationState& state) {
  auto session = GuildSessionContext::try_from(api_session::MaybeSessionContext::from(state));
  if (!session) return std::nullopt;
  return *std::move(session);
}

}  // namespace

NotificationActor::NotificationActor(const async::WatchReceiver<RegistrationState>& registration,
                                     std::shared_ptr<const NotificationConnector> connector)
    : Actor(bus::ActorName::Notification),
      connector_(std::move(connector)),
      first_state_(registration.value()) {
  inbox.handle([this](const registration::RegistrationChanged& update) { follow(update.state); });
  inbox.handle(this, &NotificationActor::on_status_changed);
}

Task<> NotificationActor::run() {
  follow(first_state_);
  while (inbox.is_open()) {
    co_await async::select(
        inbox.next(), async::on(channel_.wait(), [this](const auto& ended) {
          stop({bus::ActorRunResult::Kind::Panicked, error::Error(ended.error().to_text())});
        }));
  }
}

// The firewall of a connection lets in only what belongs to a connection that it has seen going
// out, so nothing more would be heard until the next ping.
void NotificationActor::on_status_changed(const daemon_status::StatusChanged& update) {
  if (std::exchange(status_, update.status.index()) != update.status.index()) doubts_->notify_one();
}

// A pushed change of the policy changes the registration too, and must not cost the connection on
// which it came: only what the service knows the device by does.
void NotificationActor::follow(const RegistrationState& state) {
  auto session = organisation_session(state);
  if (session == session_) return;
  LOG_DEBUG("Registration changed. Reconnecting to notifications transport");
  session_ = std::move(session);
  channel_ = {};
  if (session_) channel_ = async::spawn("notifications", listen(*session_, connector_, doubts_));
}

}  // namespace actor_notification
