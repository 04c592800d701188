#pragma once

#include "async/task.h"
#include "notifications/notification.h"

namespace actor_notification::dispatch {

// Sends a notification on to whoever acts on it, over the bus. Completes when the bus has it.
async::Task<> handle_notification(notifications::Notification notification);

}  // namespace actor_notification::dispatch
