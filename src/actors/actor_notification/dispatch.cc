#include "actor_notification/dispatch.h"

#include "async/time.h"
#include "bus/send.h"
#include "events/log.h"
#include "notifications/messages.h"
#include "registration/messages.h"
#include "url/passwords.h"
#include "vayl_ipc/broadcast.h"

namespace actor_notification::dispatch {

using async::Task;
using namespace notifications;

namespace {

constexpr std::chrono::seconds maximum_custom_client_notification_age{300};

Task<> handle(UpdateConfig) {
  co_await bus::send_update(registration::PullNewRegistrationConfig{});
}

Task<> handle(ClientNotification notification) {
  LOG_INFO("Handling gateway rule match notification.")
      .with("timestamp", notification.timestamp)
      .with("correlation_id", notification.correlation_id)
      .with("title", notification.title)
      .with("msg", notification.msg)
      .with("support_url", url::without_passwords(notification.support_url));
  const timing::WallTime now = async::wall_now();
  LOG_INFO("Handling a rule match notification")
      .with("now", timing::DateTime(now))
      .with("timestamp", notification.timestamp);
  if (notification.timestamp < timing::DateTime(now - maximum_custom_client_notification_age)) {
    LOG_DEBUG("Ignoring an old notification.")
        .with("now", timing::DateTime(now))
        .with("timestamp", notification.timestamp);
    co_return;
  }
  co_await bus::send(vayl_ipc::BroadcastTransientUpdate{vayl_ipc::update::ClientNotification{
      std::move(notification.title), std::move(notification.msg),
      std::move(notification.support_url)}});
}

Task<> handle(Authenticate notification) {
  co_await bus::send_update(ReauthGFNotification{std::move(notification)});
}

Task<> handle(ExecCommand notification) {
  LOG_DEBUG("Forwarding remote DEX command to actor")
      .with("cmd_id", notification.command.id)
      .with("cmd_name", notification.command.cmd_type.name());
  co_await bus::send(ExecuteRemoteCommand{std::move(notification.command)});
}

Task<> handle(EmergencyDisconnect notification) {
  co_await bus::send_update(ApiNotificationReceived{notification});
}

}  // namespace

Task<> handle_notification(Notification notification) {
  co_await std::visit(
      [](auto body) {
        return std::visit([](auto message) { return handle(std::move(message)); }, std::move(body));
      },
      std::move(notification.inner));
}

}  // namespace actor_notification::dispatch
