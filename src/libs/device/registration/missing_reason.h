#pragma once

#include <cstdint>
#include <string>
#include <variant>

#include "record/record.h"

namespace registration {

// Why a registration has become unusable.
enum class RegistrationInvalidatedReason : std::uint8_t {
  ComplianceEnvironmentMismatch,
  ServiceTokenMismatch,
  AuthMethodMismatch,
  ApiMismatch,  // the service does not know it
  AccountMismatch,
  Revoked,
  ManualDeletion,
  PersistenceMismatch,
};
ENUMERATION(RegistrationInvalidatedReason);

struct Invalidated {
  RegistrationInvalidatedReason reason{};
};
struct SwitchingRegistration {};
struct DaemonStartup {};
struct ActiveUserQueryFailed {};

// Why there is no registration.
struct RegistrationMissingReason
    : std::variant<DaemonStartup, Invalidated, SwitchingRegistration, ActiveUserQueryFailed> {
  using variant::variant;
  std::string_view to_text() const;  // for people
  UNION(RegistrationMissingReason);
};

}  // namespace registration
