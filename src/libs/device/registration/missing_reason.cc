/*
 * Gives the reasons for a missing or invalidated registration their stored names and their texts
 * for people. The text of an invalidation is that of the reason inside it, so the enumeration's
 * description serves both types.
 */
#include "registration/missing_reason.h"

#include "record/describe.h"

namespace registration {

DESCRIBE_ENUMERATION(RegistrationInvalidatedReason) {
  using enum RegistrationInvalidatedReason;
  // The first string is the stored name, the second the text that display_of returns. A change to
  // the first makes reasons stored before unreadable.
  enumeration.value<ComplianceEnvironmentMismatch>("ComplianceEnvironmentMismatch",
                                                   "Compliance Environment Mismatch");
  enumeration.value<ServiceTokenMismatch>("ServiceTokenMismatch", "Service Token Mismatch");
  enumeration.value<AuthMethodMismatch>("AuthMethodMismatch", "Auth Method Mismatch");
  enumeration.value<ApiMismatch>("ApiMismatch", "Does not exist in API");
  enumeration.value<AccountMismatch>("AccountMismatch", "Account Mismatch");
  enumeration.value<Revoked>("Revoked", "Revoked");
  enumeration.value<ManualDeletion>("ManualDeletion", "Manual deletion");
  enumeration.value<PersistenceMismatch>("PersistenceMismatch",
                                         "Registration Persistence Mismatch");
}

DESCRIBE_UNION(RegistrationMissingReason) {
  // The member pointer stores the reason itself as the content, giving {"Invalidated":"Revoked"}
  // without an inner object. The order of these lines differs from that of the variant, as each is
  // tied to a type and not to an index.
  choice.variant<Invalidated>("Invalidated", &Invalidated::reason);
  choice.variant<SwitchingRegistration>("SwitchingRegistration");
  choice.variant<DaemonStartup>("DaemonStartup");
  choice.variant<ActiveUserQueryFailed>("ActiveUserQueryFailed");
}

std::string_view RegistrationMissingReason::to_text() const {
  struct Text {
    std::string_view operator()(const Invalidated& invalidated) const {
      return record::display_of(invalidated.reason);
    }
    std::string_view operator()(SwitchingRegistration) const { return "Switching Registration"; }
    std::string_view operator()(DaemonStartup) const { return "Daemon Startup"; }
    std::string_view operator()(ActiveUserQueryFailed) const { return "Active User Query Failed"; }
  };
  // Needs an overload for each alternative, so a new one does not compile until it has a text.
  return std::visit(Text(), *this);
}

}  // namespace registration
