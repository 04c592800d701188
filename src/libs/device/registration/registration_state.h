#pragma once

#include <memory>
#include <string>
#include <variant>

#include "registration/missing_reason.h"

namespace settings {
struct Organization;
}

namespace registration {

struct Registration;

struct Missing {
  RegistrationMissingReason reason;
  bool is_loading = false;  // one may be stored, but cannot be read yet
};
struct NewInProgress {};
struct Registered {
  std::shared_ptr<const Registration> registration;  // never null
};
// A fetch is running. The old registration stays active until it has ended.
struct RefreshInProgress {
  std::shared_ptr<const Registration> registration;  // never null
};

// The state that the configuration actor publishes. Copies share the registration.
struct RegistrationState : std::variant<Missing, NewInProgress, Registered, RefreshInProgress> {
  using variant::variant;

  std::shared_ptr<const Registration> get_registration() const;  // null when there is none
  bool is_loading() const;  // false for a state other than Missing
  bool matches_org(const settings::Organization& organization) const;

  std::string to_text() const;  // Registered(reg=t.8f14e45f-...)
};

}  // namespace registration
