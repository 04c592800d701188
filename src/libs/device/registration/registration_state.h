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

// Two states tell of a stored registration that cannot be used yet. The device then belongs to
// somebody, and will soon know to whom: it stays protected, and nobody is offered another
// beginning. That is overdue after some minutes. From then on the device waits only where the
// settings forbid anything else.
struct Missing {
  RegistrationMissingReason reason;
  bool is_loading = false;
  bool is_overdue = false;  // only while it is loading
};
struct NewInProgress {  // by somebody who has signed in all the same, if another is loading
  bool is_loading = false;
  bool is_overdue = false;
};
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
  bool is_loading() const;
  bool is_overdue() const;
  bool matches_org(const settings::Organization& organization) const;

  std::string to_text() const;  // Registered(reg=t.8f14e45f-...)
};

}  // namespace registration
