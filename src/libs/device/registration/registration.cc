/*
 * Joins the configuration and the secrets into a registration and writes it out as text, one fact
 * to a line. Optional parts such as the organization, the connector's settings and the
 * configuration name leave out their lines when unset.
 */
#include "registration/registration.h"

#include <fmt/format.h>

#include <iterator>

#include "async/time.h"
#include "record/describe.h"
#include "text/format.h"

namespace registration {

Registration Registration::new_from_components(RegistrationSecrets secrets,
                                               RegistrationConfig config) {
  // The cache is not named, so its default initialiser makes a new, empty one: a token cached for
  // an earlier registration is not carried over. The initialisers follow the order of the members,
  // not of the parameters.
  return {.config = std::move(config), .secrets = std::move(secrets)};
}

std::string Registration::to_text() const {
  std::string text;
  auto out = std::back_inserter(text);
  // If the clock now stands before the creation, the age would be negative, and the whole line is
  // left out, the refresh time included.
  if (auto now = async::wall_now(); now >= config.time_created) {
    // Counts in fractions of an hour: 5400 seconds print as 1.50.
    std::chrono::duration<double, std::ratio<3600>> age = now - config.time_created;
    fmt::format_to(out, "{:.2f} hours old, refresh at {}\n", age.count(), config.valid_until);
  }
  fmt::format_to(out, "Registration: {}\n", secrets.registration_id);
  fmt::format_to(out, "Device Identifiers: {}\n", config.device_identifiers);
  fmt::format_to(out, "Auth Method: {}\n", secrets.auth_method());
  if (auto organization = config.organization())
    fmt::format_to(out, "Organization: {}\n", *organization);
  // Of the key pair only the public half is written. Fields added here end up in logs.
  fmt::format_to(out, "Public key: {}\n", secrets.public_key.as_hex());
  fmt::format_to(out, "Interface: {}\n", record::to_debug(config.interface));
  fmt::format_to(out, "Endpoints: {}\n", record::to_debug(config.endpoints));
  if (const auto& connector = config.connector_config) {
    fmt::format_to(out, "Connector Config:\n  Routes: {}\n", record::to_debug(connector->routes));
    fmt::format_to(out, "  Additional Interface IPs: {}\n",
                   record::to_debug(connector->additional_interface_ips));
    fmt::format_to(out, "  NAT Mode: {}\n", connector->nat_mode);
  }
  if (config.stored_config_name)
    fmt::format_to(out, "MDM Config Name: {}\n", *config.stored_config_name);
  fmt::format_to(out, "\nAccount: {}\n", record::to_debug(config.account));
  return text;
}

}  // namespace registration
