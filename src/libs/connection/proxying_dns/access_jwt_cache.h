#pragma once

#include <atomic>

#include "api_session/session_context.h"
#include "async/time.h"
#include "dns_proxy/doh_provider.h"
#include "registration/registration.h"

namespace proxying_dns {

// The token for an organisation's resolver: the one that the registration has kept, or a new one
// from the device API twelve hours before that expires. While the API does not answer, the old one
// serves until it has expired, and a query waits for a new one at most every ten seconds. Other
// devices have none, and neither has one whose registration has gone.
class AccessJwtCache final : public dns_proxy::DohJwtCache {
 public:
  explicit AccessJwtCache(const registration::Registration& registration);

  async::Task<std::optional<std::string>> get_jwt() override;
  void invalidate_jwt() override;

 private:
  const std::weak_ptr<registration::JwtCache> slot_;
  std::optional<api_session::GuildSessionContext> session_;
  // When the next request may begin. Zero after one that has succeeded, and after a refusal.
  const std::shared_ptr<std::atomic<async::Instant>> next_request_ =
      std::make_shared<std::atomic<async::Instant>>();
  // Earlier refusals are ignored: they are late ones of the token before, or the resolver refuses
  // every token, and would have each query ask the API for another.
  std::atomic<async::Instant> next_refusal_{async::Instant()};
};

}  // namespace proxying_dns
