#pragma once

#include "host/host.h"

namespace desktop {

// Tokens of the one account that this computer knows for an organisation's directory.
class IdentityAccounts final : public host::IdentityProvider {
 public:
  async::Task<Result> acquire_token_silently(std::string client_id, std::string tenant_id,
                                             std::vector<std::string> scopes) override;
};

}  // namespace desktop
