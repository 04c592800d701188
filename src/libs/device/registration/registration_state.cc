/*
 * Answers questions about the state by looking at which alternative it holds. get_registration is
 * the base for matches_org and to_text, which take null to mean that there is no registration.
 */
#include "registration/registration_state.h"

#include "registration/registration.h"

namespace registration {

// During a refresh this is the old registration. The caller shares ownership, so it stays alive
// even if the state changes meanwhile.
std::shared_ptr<const Registration> RegistrationState::get_registration() const {
  if (auto* registered = std::get_if<Registered>(this)) return registered->registration;
  if (auto* refreshed = std::get_if<RefreshInProgress>(this)) return refreshed->registration;
  return nullptr;
}

// False for the two states that hold a registration, as these have nothing left to load.
bool RegistrationState::is_loading() const {
  const auto* missing = std::get_if<Missing>(this);
  const auto* enrolment = std::get_if<NewInProgress>(this);
  return (missing && missing->is_loading) || (enrolment && enrolment->is_loading);
}

bool RegistrationState::is_overdue() const {
  const auto* missing = std::get_if<Missing>(this);
  const auto* enrolment = std::get_if<NewInProgress>(this);
  return (missing && missing->is_overdue) || (enrolment && enrolment->is_overdue);
}

bool RegistrationState::matches_org(const settings::Organization& organization) const {
  auto registration = get_registration();
  // A registration without an organisation gives an empty optional, which equals no organisation.
  return registration && registration->config.organization() == organization;
}

std::string RegistrationState::to_text() const {
  if (auto* missing = std::get_if<Missing>(this))
    return "Missing(reason=" + std::string(missing->reason.to_text()) + ")";
  auto registration = get_registration();
  // Missing has returned above, so null leaves only this state.
  if (!registration) return "NewInProgress";
  return (std::holds_alternative<Registered>(*this) ? "Registered(reg="
                                                    : "RefreshInProgress(reg=") +
         registration->config.registration_id.to_text() + ")";
}

}  // namespace registration
