/*
 * Makes the keychain fail in tests by putting symbolic links to /dev/null where its folders or
 * files belong, below the root that platform::resolve() applies.
 */
#include "actor_configuration/test_keychain.h"

#include <filesystem>

#include "platform/paths.h"

namespace actor_configuration {

SilentKeychain::SilentKeychain()
    : items_(platform::resolve("/var/db/platform/keychain/passwords")) {
  std::filesystem::create_directories(items_);
  // The real items are set aside, not deleted, so that the destructor can bring them back.
  std::filesystem::rename(items_, items_ + ".kept");
  std::filesystem::create_symlink("/dev/null", items_);
}

SilentKeychain::~SilentKeychain() {
  // Removes the link itself, not its target. It has to go first, since a folder cannot be renamed
  // onto it.
  std::filesystem::remove(items_);
  std::filesystem::rename(items_ + ".kept", items_);
}

std::string keychain_item(const std::string& item) {
  return platform::resolve("/var/db/platform/keychain/passwords/" + item);
}

void break_keychain(const std::string& item) {
  auto path = keychain_item(item);
  std::filesystem::create_directories(std::filesystem::path(path).parent_path());
  std::filesystem::remove_all(path);
  std::filesystem::create_symlink("/dev/null", path);
}

void damage_secrets() {
  const std::string secrets = keychain_item("VAYL") + "/VAYLSecret";
  std::filesystem::remove(secrets);
  std::filesystem::create_symlink("/dev/null", secrets);
}

}  // namespace actor_configuration
