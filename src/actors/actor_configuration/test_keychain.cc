#include "actor_configuration/test_keychain.h"

#include <filesystem>

#include "platform/paths.h"

namespace actor_configuration {

SilentKeychain::SilentKeychain()
    : items_(platform::resolve("/var/db/platform/keychain/passwords")) {
  std::filesystem::create_directories(items_);
  std::filesystem::rename(items_, items_ + ".kept");
  std::filesystem::create_symlink("/dev/null", items_);
}

SilentKeychain::~SilentKeychain() {
  std::filesystem::remove(items_);
  std::filesystem::rename(items_ + ".kept", items_);
}

}  // namespace actor_configuration
