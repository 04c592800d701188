// Whether the system shows this program's notifications to the user.

#pragma once

namespace platform {

enum class NotificationPermission { undecided, granted, denied };

NotificationPermission notification_permission();

// Has the system ask the user, if they have not decided yet, and waits for the answer. Takes as
// long as they do.
void ask_for_notifications();

}  // namespace platform
