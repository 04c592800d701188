/*
 * Decides whether changed settings make a registration unusable, and for which reason. The
 * organisation and the compliance environment are compared first, for every registration; then a
 * visitor applies the rules of the method with which the device authenticated. The first mismatch
 * found is the one reported.
 */
#include "events/log.h"
#include "registration/registration.h"
#include "settings/global_configuration.h"

namespace registration {
namespace {

using Reason = RegistrationInvalidatedReason;
using settings::GlobalConfiguration;

// Whether changed settings invalidate a registration, by the way in which the device authenticated.
struct Judge {
  const GlobalConfiguration& settings;
  bool is_hardware_backed;

  // One half is enough: a client id without a secret already makes an Access registration
  // mismatch.
  bool has_token() const { return settings.auth_client_id || settings.auth_client_secret; }
  bool has_other_persistence() const {
    return is_hardware_backed != settings.hardware_backed_registration;
  }
  std::optional<Reason> persistence() const {
    return has_other_persistence() ? std::optional(Reason::PersistenceMismatch) : std::nullopt;
  }

  std::optional<Reason> operator()(Access) const {
    return has_token() ? Reason::AuthMethodMismatch : persistence();
  }
  std::optional<Reason> operator()(const ServiceToken& token) const {
    if (!has_token()) return Reason::AuthMethodMismatch;
    // The credentials are compared before the persistence, so a registration that differs in both
    // reports ServiceTokenMismatch.
    if (settings.auth_client_id != token.id || settings.auth_client_secret != token.key)
      return Reason::ServiceTokenMismatch;
    return persistence();
  }
  std::optional<Reason> operator()(VaylConnectorToken) const {
    // A mismatch that would invalidate an Access or service token registration is only logged
    // here, and the registration stays.
    if (has_other_persistence()) {
      LOG_WARN("Skipping registration invalidation for VAYL connector on hardware-backed mismatch")
          .with("secrets_hardware_backed", is_hardware_backed)
          .with("hardware_backed_registration", settings.hardware_backed_registration);
    }
    return std::nullopt;
  }
  std::optional<Reason> operator()(Consumer) const { return std::nullopt; }
};

}  // namespace

std::optional<Reason> Registration::invalidated_by_settings(
    const GlobalConfiguration& settings) const {
  if (config.organization() != settings.organization) return std::nullopt;
  // Applies to Consumer and connector registrations too, for which the visitor below gives no
  // reason.
  if (secrets.compliance_environment != settings.compliance_environment)
    return Reason::ComplianceEnvironmentMismatch;
  return std::visit(Judge{settings, secrets.registration_persistence.is_hardware()},
                    secrets.auth_method());
}

}  // namespace registration
