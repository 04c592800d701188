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

// The keychain's folder for the items of that name.
std::string keychain_item(const std::string& item);
// Puts a file in the place of that folder. Nothing can be stored there until the file is removed.
void break_keychain(const std::string& item);
// Damages the secrets of the registration in force: they can be replaced and deleted, but nobody
// can read them again.
void damage_secrets();

}  // namespace actor_configuration
