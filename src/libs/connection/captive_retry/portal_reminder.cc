/*
 * Sends clients the address of the latest portal at once and then every two minutes. announce()
 * and the task share the address through a watch channel, so a new one takes effect without a
 * restart.
 */
#include "captive_retry/portal_reminder.h"

#include "async/time.h"
#include "bus/send.h"
#include "events/log.h"
#include "vayl_ipc/broadcast.h"

namespace captive_retry {
namespace {

constexpr auto gui_notification_period = std::chrono::seconds(120);

async::Task<> remind(async::WatchReceiver<std::string> latest_url) {
  async::Interval ticks(gui_notification_period, async::MissedTicks::delay);
  while (true) {
    // The first tick comes at once, so the first announcement is not delayed.
    co_await ticks.tick();
    vayl_ipc::update::CaptivePortalDetected portal{latest_url.value()};
    LOG_DEBUG("Beacon: CaptivePortalDetected").with("url", portal.url);
    co_await bus::send(vayl_ipc::BroadcastTransientUpdate{std::move(portal)});
  }
}

}  // namespace

void PortalReminder::announce(std::string url) {
  // The address is stored before the task starts, as its first tick reads it. Later calls only
  // replace it, and the rhythm of the running task stays.
  url_.send(std::move(url));
  if (!task_) task_ = async::spawn("Captive portal reminder", remind(url_.subscribe()));
}

}  // namespace captive_retry
