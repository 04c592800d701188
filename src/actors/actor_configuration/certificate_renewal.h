#pragma once

#include "actor_configuration/active_registration.h"
#include "api_endpoints/credentials.h"

namespace actor_configuration {

// Gets a new certificate for the registration's hardware key, which stays the same.
class CertificateRenewal {
 public:
  CertificateRenewal(State& state, ApiRequests& api, ActiveRegistration& active, bus::Inbox& inbox);

 private:
  Served on_renew(ConfigRequest<request::RenewApiCertificate>);
  Task<IpcResponse> on_renewed(Answered<api_endpoints::RenewApiCertificateRequest> answered);

  State& state_;
  ApiRequests& api_;
  ActiveRegistration& active_;
};

}  // namespace actor_configuration
