#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "record/record.h"
#include "secret/secret.h"
#include "settings/organization.h"

namespace settings {
struct GlobalConfiguration;
}

namespace api_session {

// The host of the access layer at which an organisation's users sign in.
struct AccessUri {
  std::string host;

  static AccessUri from_settings(std::string_view organization,
                                 const settings::GlobalConfiguration& settings);

  const std::string& to_text() const { return host; }
  std::string jwt_url() const { return "https://" + host + "/vayl"; }
  std::string reauth_url() const { return "https://" + host + "/edge-cgi/access/refresh-identity"; }

  const std::string& to_form() const { return host; }
  static AccessUri from_form(std::string host) { return {std::move(host)}; }
  bool operator==(const AccessUri&) const = default;
};

// The service token by which the device signs in without a user.
struct ServiceTokenCredentials {
  settings::Organization organization;
  std::string client_id;
  secret::Text client_secret;
  AccessUri access_uri;
  RECORD(ServiceTokenCredentials);

  // None unless the settings hold the whole token and name the organisation.
  static std::optional<ServiceTokenCredentials> try_from(
      const settings::GlobalConfiguration& settings);
};

}  // namespace api_session
