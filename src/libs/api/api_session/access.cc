#include "api_session/access.h"

#include "events/log.h"
#include "product/service_addresses.h"
#include "record/describe.h"
#include "settings/global_configuration.h"

namespace api_session {

DESCRIBE_RECORD(ServiceTokenCredentials) {
  record.field("organization", organization);
  record.field("client_id", client_id);
  record.field("client_secret", client_secret);
  record.field("access_uri", access_uri);
}

AccessUri AccessUri::from_settings(std::string_view organization,
                                   const settings::GlobalConfiguration& settings) {
  bool is_normal = settings.compliance_environment == settings::ComplianceEnvironment::Normal;
  std::string_view domain = is_normal ? product::access_domain : product::fedramp_access_domain;
  return {std::string(organization) + "." + std::string(domain)};
}

std::optional<ServiceTokenCredentials> ServiceTokenCredentials::try_from(
    const settings::GlobalConfiguration& settings) {
  const auto& [organization, client_id, client_secret] =
      std::tie(settings.organization, settings.auth_client_id, settings.auth_client_secret);
  if (!organization) {
    LOG_DEBUG("Service token credentials not configured: missing organization");
  } else if (!client_id) {
    LOG_DEBUG("Service token credentials not configured: missing auth_client_id");
  } else if (!client_secret) {
    LOG_DEBUG("Service token credentials not configured: missing auth_client_secret");
  } else {
    return ServiceTokenCredentials{*organization, *client_id, *client_secret,
                                   AccessUri::from_settings(organization->name, settings)};
  }
  return std::nullopt;
}

}  // namespace api_session
