// The button and the note below the state of the connection on the home screen.

#pragma once

#include <optional>

#include "home/status_texts.h"

namespace home {

struct ConnectionButton {
  enum Look : std::uint8_t { primary, secondary, destructive };
  texts::Text label;
  Look look = primary;
  bool connects = true;  // otherwise it disconnects, pauses or cancels
};

// None where the user has no choice. A locked switch keeps the user from disconnecting, not from
// connecting.
std::optional<ConnectionButton> connection_button(const TunnelConnectionState& state,
                                                  const UIStatusMessageState& status,
                                                  const Texts& texts);

// "Temporary control expires at ...", while an administrator's code holds.
std::optional<texts::Text> temporary_control_note(const UIStatusMessageState& status,
                                                  const Texts& texts);

}  // namespace home
