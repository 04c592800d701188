/*
 * Chooses the home screen's button from the state of the tunnel and the settings. The order of the
 * checks matters: the cases that offer to connect come first, and only then may a locked switch
 * take the button away.
 */
#include "home/connection_button.h"

namespace home {

using namespace daemon_status;

std::optional<ConnectionButton> connection_button(const TunnelConnectionState& state,
                                                  const UIStatusMessageState& status,
                                                  const Texts& t) {
  if (const auto* disconnected = std::get_if<Disconnected>(&state)) {
    const auto& reason = disconnected->reason;
    // Only these two reasons turn the button into one that resumes; other pauses get no button.
    const bool can_be_resumed = std::holds_alternative<Paused>(reason) ||
                                std::holds_alternative<DisabledByOverride>(reason);
    // There is no button where the network or an administrator decides.
    if ((state.is_paused() && !can_be_resumed) ||
        std::holds_alternative<EmergencyDisconnect>(reason))
      return std::nullopt;
    return ConnectionButton{can_be_resumed ? t.homePage_resume_button() : t.connect()};
  }
  if (state.is<Unable>()) return ConnectionButton{t.connect()};
  if (!status.is_connection_toggle_available()) return std::nullopt;
  if (!state.is_connected())
    return ConnectionButton{t.cancel(), ConnectionButton::secondary, /*connects=*/false};
  // With auto-connect the connection returns by itself, so the button says pause. Without settings
  // it says disconnect.
  const bool comes_back = status.setting_data && status.setting_data->is_auto_connect_enabled();
  return ConnectionButton{comes_back ? t.pause() : t.disconnect(), ConnectionButton::destructive,
                          /*connects=*/false};
}

std::optional<texts::Text> temporary_control_note(const UIStatusMessageState& status,
                                                  const Texts& t) {
  const auto& settings = status.setting_data;
  if (!settings || !settings->is_admin_override_active()) return std::nullopt;
  // Read without a check, so an active override must come with its end.
  return t.homePage_status_temporaryControlExpires(*settings->derived->override_end);
}

}  // namespace home
