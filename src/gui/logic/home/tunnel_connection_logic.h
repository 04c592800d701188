// The tunnel as the app shows it, and its switch.

#pragma once

#include <variant>

#include "async/spawn.h"
#include "ipc_manager/ipc_manager.h"
#include "record/record.h"
#include "state/state.h"

namespace home {

// The user has connected, and the daemon has not said yet what it makes of that.
struct TunnelConnectionStateLoading {};

// That, or what the daemon says.
struct TunnelConnectionState
    : std::variant<TunnelConnectionStateLoading, daemon_status::Disconnected,
                   daemon_status::Connecting, daemon_status::Connected, daemon_status::Unable> {
  using variant::variant;
  UNION(TunnelConnectionState);

  static TunnelConnectionState from_daemon_status(const daemon_status::DaemonStatus& status);
  std::string to_text() const;  // for the log

  template <class T>
  bool is() const {
    return std::holds_alternative<T>(*this);
  }
  bool is_connected() const { return is<daemon_status::Connected>(); }
  // Disconnected for now, by the user, an administrator or the network.
  bool is_paused() const;
};

class TunnelConnectionLogic {
 public:
  // The manager outlives it.
  explicit TunnelConnectionLogic(ipc_manager::IpcManager& manager);

  const state::State<TunnelConnectionState>& state() const { return state_; }

  // The daemon stays connected from then on, or disconnected. A new wish replaces the last one. A
  // daemon that shall be connected already, and cannot, tries again at once.
  void connect();
  void disconnect();

 private:
  bool is_loading() const { return state_->is<TunnelConnectionStateLoading>(); }
  void show_daemon_status();
  void on_daemon_status(const daemon_status::DaemonStatus& status);
  bool is_trying() const;
  async::Task<> show_unless_it_tries_again();
  async::Task<> request_connect(bool begins_anew);
  async::Task<> request_disconnect(bool was_loading);

  ipc_manager::IpcManager& manager_;
  state::State<TunnelConnectionState> state_;
  bool begins_anew_ = false;   // while the daemon ends one attempt for the next
  bool is_giving_up_ = false;  // the user has disconnected, and the daemon has not said so yet
  state::Following statuses_;
  async::TaskHandle<> request_;
  async::TaskHandle<> between_attempts_;
};

}  // namespace home
