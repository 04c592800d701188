// Decides which of its three phases the app is in, and so what its window shows.
//
//   phase        while
//   starting     nobody knows whether the device is registered, since the daemon cannot be reached
//                (with the reason) or is still loading the registration
//   onboarding   it is not, or the user has agreed to another enrolment
//   app          it is
//
// The daemon has no registration for a moment when it starts, or switches to another one: that
// changes nothing unless it lasts. On a device that never had one, it says for ever that it starts.

#pragma once

#include "home/tunnel_connection_logic.h"
#include "onboarding/onboarding_keeper.h"
#include "sign_in/registration_logic.h"

namespace onboarding {

enum class Phase : std::uint8_t { starting, onboarding, app };
ENUMERATION(Phase);

class Orchestrator {
 public:
  // The arguments must outlive this object.
  Orchestrator(sign_in::RegistrationLogic& registration, const home::TunnelConnectionLogic& tunnel,
               OnboardingKeeper& onboarding);

  const state::State<Phase>& phase() const { return phase_; }
  // Whether the device has lost its registration because an administrator has removed it.
  const state::State<bool>& is_removed() const { return is_removed_; }

  // The user wants to log in, as the registration is of no use. Leads to the onboarding in any
  // case.
  void log_in();
  // A consumer wants to join an organisation: the device leaves its registration, and the
  // onboarding begins with the team's name.
  void join_organization();
  // The user agrees to what QzAuthenticator::proposals() has told.
  void accept(sign_in::EnrolmentProposal proposal);

 private:
  void update();
  void update_removal();
  void update_patience();
  Phase wanted_phase() const;
  bool is_registration_on_its_way() const;
  async::Task<> wait_for_registration(async::Duration patience);
  bool is_enrolling_anew() const;

  sign_in::RegistrationLogic& registration_;
  const home::TunnelConnectionLogic& tunnel_;
  OnboardingKeeper& onboarding_;
  state::State<Phase> phase_;
  state::State<bool> is_removed_;
  bool had_registration_ = false;  // and nobody has said yet why it has gone
  // Set while an enrolment that the user has accepted is under way: what the device was registered
  // for before.
  std::optional<sign_in::RegistrationState> replaced_;
  bool wants_organization_ = false;  // until the onboarding begins
  // A registration that is on its way takes too long, or the user wants to log in instead.
  bool has_lost_patience_ = false;
  state::Following registrations_, statuses_, stages_;
  async::TaskHandle<> waiting_;
};

}  // namespace onboarding
