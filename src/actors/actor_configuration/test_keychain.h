#pragma once

#include <string>

namespace actor_configuration {

// The keychain does not answer while a SilentKeychain exists.
class SilentKeychain {
 public:
  SilentKeychain();
  SilentKeychain(const SilentKeychain&) = delete;
  ~SilentKeychain();

 private:
  const std::string items_;
};

}  // namespace actor_configuration
