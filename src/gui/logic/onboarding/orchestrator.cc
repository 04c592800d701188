#include "onboarding/orchestrator.h"

#include "events/log.h"
#include "record/describe.h"

namespace onboarding {

using sign_in::RegistrationState;

DESCRIBE_ENUMERATION(Phase) {
  enumeration.value<Phase::starting>("starting");
  enumeration.value<Phase::onboarding>("onboarding");
  enumeration.value<Phase::app>("app");
}

namespace {

// A running daemon would have it by now.
constexpr auto patience_at_start = std::chrono::seconds(1);
// The daemon may be starting anew, or asking the service.
constexpr auto patience_in_use = std::chrono::seconds(10);

// Null while the daemon gives another reason for its state.
const registration::RegistrationMissingReason* why_missing(
    const home::TunnelConnectionState& tunnel) {
  const auto* unable = std::get_if<daemon_status::Unable>(&tunnel);
  const auto* missing =
      unable ? std::get_if<daemon_status::RegistrationMissing>(&unable->reason) : nullptr;
  return missing ? &missing->reason : nullptr;
}

}  // namespace

Orchestrator::Orchestrator(sign_in::RegistrationLogic& registration,
                           const home::TunnelConnectionLogic& tunnel, OnboardingKeeper& onboarding)
    : registration_(registration),
      tunnel_(tunnel),
      onboarding_(onboarding),
      registrations_(registration.state().follow_changes([this](const auto&) { update(); })),
      statuses_(tunnel.state().follow_changes([this](const auto&) { update(); })),
      stages_(onboarding.state().follow_changes([this](const auto&) { update(); })) {
  update();
}

void Orchestrator::log_in() {
  registration_.force_unregister();
  has_lost_patience_ = true;
  update();
}

void Orchestrator::join_organization() {
  wants_organization_ = true;
  registration_.logout();
}

void Orchestrator::accept(sign_in::EnrolmentProposal proposal) {
  onboarding_.enroll(std::move(proposal));
  replaced_ = *registration_.state();
  update();
}

void Orchestrator::update() {
  update_removal();
  const bool has_enrolment_ended = replaced_ && !is_enrolling_anew();
  if (has_enrolment_ended) replaced_.reset();
  update_patience();
  const Phase phase = wanted_phase();
  if (phase == *phase_) {
    // The user has given up, and a device without a registration has nothing else to return to.
    if (has_enrolment_ended && phase == Phase::onboarding) onboarding_.start();
    return;
  }
  if (phase == Phase::onboarding) LOG_INFO("Registration missing.  Switching to onboarding.");
  phase_.set(phase);
  if (phase == Phase::onboarding && !replaced_) {
    using enum OnboardingKeeper::Wish;
    onboarding_.start(std::exchange(wants_organization_, false) ? an_organization : none);
  }
  if (phase == Phase::app) onboarding_.stop();
}

// The first reason after a registration tells how that was lost. Later ones may come from an
// enrolment that has failed, which the daemon says in the same words.
void Orchestrator::update_removal() {
  if (registration_.state()->kind == RegistrationState::registered) {
    had_registration_ = true;
    is_removed_.set(false);
  } else if (const auto* reason = why_missing(*tunnel_.state()); reason && had_registration_) {
    using enum registration::RegistrationInvalidatedReason;
    had_registration_ = false;
    // The service does not always say that it was an administrator; nobody else can have done it.
    const auto* invalidated = std::get_if<registration::Invalidated>(reason);
    is_removed_.set(invalidated &&
                    (invalidated->reason == Revoked || invalidated->reason == ApiMismatch));
  }
}

void Orchestrator::update_patience() {
  if (!is_registration_on_its_way()) {
    has_lost_patience_ = false;
    waiting_ = {};
  } else if (!waiting_) {
    waiting_ = async::spawn_local(
        "waiting for a registration",
        wait_for_registration(*phase_ == Phase::starting ? patience_at_start : patience_in_use));
  }
}

Phase Orchestrator::wanted_phase() const {
  if (replaced_) return Phase::onboarding;
  switch (registration_.state()->kind) {
    case RegistrationState::initial:
      return Phase::starting;
    case RegistrationState::registered:
      return Phase::app;
    case RegistrationState::unregistered:
      break;
  }
  const bool may_wait = is_registration_on_its_way() && !has_lost_patience_;
  return may_wait ? *phase_ : Phase::onboarding;
}

async::Task<> Orchestrator::wait_for_registration(async::Duration patience) {
  co_await async::sleep(patience);
  has_lost_patience_ = true;
  update();
}

bool Orchestrator::is_registration_on_its_way() const {
  if (registration_.state()->kind != RegistrationState::unregistered) return false;
  const auto* reason = why_missing(*tunnel_.state());
  return reason && (std::holds_alternative<registration::DaemonStartup>(*reason) ||
                    std::holds_alternative<registration::SwitchingRegistration>(*reason));
}

// Until the device has the new registration, or the user has given up.
bool Orchestrator::is_enrolling_anew() const {
  const auto* stage = std::get_if<SignInStage>(&onboarding_.state()->stage);
  if (!stage || stage->step == SignInStage::cancelled) return false;
  const RegistrationState& now = *registration_.state();
  return now.kind != RegistrationState::registered || now.team_name == replaced_->team_name;
}

}  // namespace onboarding
