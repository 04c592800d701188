// What the home screen offers below the state of the connection.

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

// Tells how another attempt has ended, after the daemon could not connect.
class RetryWatch {
 public:
  explicit RetryWatch(const TunnelConnectionLogic& tunnel);

  // "Connection restored" if true, else "Connection retry failed".
  const state::Events<bool>& results() const { return results_; }

 private:
  void on_state(const TunnelConnectionState& state);

  bool was_unable_ = false;  // the last state
  bool is_retrying_ = false;
  state::Events<bool> results_;
  state::Following tunnel_;
};

}  // namespace home
