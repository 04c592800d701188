// Signing in again, before or after the organisation's sign-in has expired.
//
//   flow        begins with                 ends with
//   required    the daemon: it has expired  success, also of another user or program; a failure
//                                           leaves it, and the user tries again
//   proactive   the user                    success, or the first failure
//
// Each flow ends silently when the device leaves the organisation, but not while a daemon that
// starts, as after an update, has not read the registration yet. In a mode without a tunnel a
// proactive flow ends, and a requirement is hidden until the tunnel returns: the daemon tells it
// only once. A requirement of the daemon takes over a proactive flow with its browser.

#pragma once

#include "repositories/repositories.h"
#include "sign_in/authenticator.h"
#include "sign_in/registration_logic.h"

namespace sign_in {

// The state that the home screen's banner shows.
struct ReauthState {
  bool reauth_required = false;
  std::string team_name;
  bool operator==(const ReauthState&) const = default;
  std::string to_text() const { return reauth_required ? "required for " + team_name : "none"; }
};

class ReauthController {
 public:
  // The arguments must outlive this object.
  ReauthController(const ipc_manager::IpcManager& manager, repositories::Repositories& repositories,
                   RegistrationLogic& registration, QzAuthenticator& authenticator,
                   host::Host& host);

  const state::State<ReauthState>& state() const { return state_; }
  const state::Events<>& completed() const { return completed_; }
  const state::Events<>& failed() const { return failed_; }

  // The daemon wants the user to sign in again. Tells the user, and opens no page yet.
  void begin_requirement();
  // The user wants to sign in again. Opens the page, or brings it to the front.
  void start_reauth();

 private:
  struct Flow {
    Team team;
    bool is_required = false;
    bool has_browser = false;  // it was opened for this flow
  };

  void on_update(const vayl_ipc::TransientUpdate& update);
  void on_registration();
  void show_requirement(bool is_shown);
  bool may_be_registered() const;
  bool has_tunnel() const;  // assumed while the mode is not known
  Team current_team() const;
  void begin_flow(bool is_required);
  void on_callback(const ReauthCallbackResult& result);
  bool is_from_team(const std::string& host) const;
  void on_success(std::string host);
  void follow_device();
  void end();

  const ipc_manager::IpcManager& manager_;
  repositories::Repositories& repositories_;
  RegistrationLogic& registration_;
  QzAuthenticator& authenticator_;
  host::Host& host_;

  std::optional<Flow> flow_;
  bool waits_for_registration_ = false;  // to begin the requirement
  state::State<ReauthState> state_;
  state::Events<> completed_, failed_;
  state::Following updates_, callbacks_, registrations_, statuses_, settings_;
  async::TaskHandle<> notifying_;
};

}  // namespace sign_in
