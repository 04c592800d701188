#pragma once

#include <memory>
#include <optional>
#include <string>

#include "registration/jwt_cache.h"
#include "registration/missing_reason.h"
#include "registration/registration_config.h"
#include "registration/secrets.h"

namespace settings {
struct GlobalConfiguration;
}

namespace registration {

struct RegistrationInfo;

// One enrolment of the device with the service. Never changed once it is made, it is shared by all
// actors as a std::shared_ptr<const Registration>; a changed registration is a new one.
struct Registration {
  RegistrationConfig config;
  RegistrationSecrets secrets;
  // Copies share it. Never null.
  std::shared_ptr<JwtCache> jwt_cache = std::make_shared<JwtCache>();

  static Registration new_from_components(RegistrationSecrets secrets, RegistrationConfig config);

  std::string to_text() const;  // several lines for logs, without secrets

  // Why the registration no longer fits the settings, if so. Settings of another organisation are
  // no reason.
  std::optional<RegistrationInvalidatedReason> invalidated_by_settings(
      const settings::GlobalConfiguration& settings) const;

  // The parts that clients may see. `selected` is the virtual network that the user has chosen.
  RegistrationInfo to_registration_info(
      std::optional<identifiers::VirtualNetworkId> selected) const;

  bool operator==(const Registration& other) const {
    return secrets == other.secrets && config == other.config;
  }
};

}  // namespace registration
