// Why there is no connection, as the home screen shows it.
//
// The daemon tries again by itself every few seconds, and says each time that it connects. The
// error stays meanwhile: nobody can read a message that comes and goes, and a click on "Retry
// connection" must not meet the button that takes its place.
//
// While the daemon loads the registration, as after an update, that is no trouble yet: nobody needs
// to log in again. It is one when it lasts.

#pragma once

#include <optional>

#include "home/tunnel_connection_logic.h"
#include "state/events.h"

namespace home {

struct TroubleState {
  std::optional<daemon_status::UnableReason> reason;  // of the last failure, until it is over
  bool is_trying = false;                             // another attempt is under way
  bool is_loading = false;                            // the registration, which is no failure yet
  bool operator==(const TroubleState&) const = default;
};

// Whether the daemon has not read yet for whom the device is registered.
bool is_loading_registration(const daemon_status::UnableReason& reason);

class ConnectionTrouble {
 public:
  explicit ConnectionTrouble(const TunnelConnectionLogic& tunnel);

  const state::State<TroubleState>& state() const { return state_; }
  // How the attempt has ended that the user has asked for: "Connection restored" if true, else
  // "Connection retry failed". What the daemon tries by itself is not told.
  const state::Events<bool>& results() const { return results_; }

 private:
  void on_state(const TunnelConnectionState& tunnel);
  async::Task<> give_way();
  async::Task<> lose_patience(daemon_status::UnableReason reason);

  state::State<TroubleState> state_;
  bool has_user_asked_ = false;
  state::Events<bool> results_;
  state::Following tunnel_;
  async::TaskHandle<> giving_way_;
  async::TaskHandle<> loading_;
};

}  // namespace home
