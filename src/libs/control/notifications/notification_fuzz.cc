// Notifications come from the service: any text must be read or refused, and what was read printed.

#include <cstdlib>

#include "notifications/notification.h"

using notifications::Notification;

extern "C" int LLVMFuzzerTestOneInput(const char* data, std::size_t size) {
  auto notification = record::from_json<Notification>({data, size});
  if (!notification) {
    if (notification.error().message.empty()) std::abort();
    return 0;
  }
  to_debug(*notification);
  auto again = record::from_json<Notification>(record::to_json(*notification));
  if (!again || !(*again == *notification)) std::abort();
  return 0;
}
