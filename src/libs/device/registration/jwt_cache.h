#pragma once

#include <mutex>
#include <optional>
#include <string>

#include "secret/secret.h"
#include "timing/date_time.h"

namespace registration {

// The token with which the DNS proxy authenticates its encrypted connection.
struct CachedJwt {
  secret::Text token;
  timing::DateTime refresh_time;  // from then on a new one is asked for

  std::string to_debug() const {
    return "CachedJwt { refresh_time: " + refresh_time.to_text() + ", .. }";
  }
};

// The cache for the proxy's token. Thread-safe.
class JwtCache {
 public:
  std::optional<CachedJwt> get() const {
    std::lock_guard lock(mutex_);
    return jwt_;
  }
  void set(std::optional<CachedJwt> jwt) {
    std::lock_guard lock(mutex_);
    jwt_.swap(jwt);
  }

 private:
  mutable std::mutex mutex_;
  std::optional<CachedJwt> jwt_;
};

}  // namespace registration
