// An item is the file <service>/<account>, which holds its data as it is.

#include "keychain/passwords.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cctype>
#include <filesystem>

#include "platform/paths.h"
#include "platform/private_files.h"

namespace keychain {

namespace {

// Whatever the attribute holds, this is one component of a path, and no other attribute's.
std::string file_name(std::string_view attribute) {
  std::string name;
  for (unsigned char c : attribute) {
    // The percent sign is escaped too, which keeps names distinct: "a/b" becomes "a%2Fb", while
    // "a%2Fb" becomes "a%252Fb". Bytes from 0x80 up are escaped whatever the locale takes for a
    // letter.
    bool is_plain = c < 0x80 && (std::isalnum(c) || c == '-' || c == '_');
    name += is_plain ? std::string(1, static_cast<char>(c)) : fmt::format("%{:02X}", c);
  }
  return name;
}

constexpr const char* folder = "/var/db/platform/keychain/passwords";

platform::Result<std::string> path_of(std::string_view service, std::string_view account) {
  // An empty attribute would drop out of the path: without a service, an item would lie among the
  // folders of the services.
  if (service.empty() || account.empty()) {
    return std::unexpected(std::make_error_code(std::errc::invalid_argument));
  }
  return platform::resolve(folder) + "/" + file_name(service) + "/" + file_name(account);
}

}  // namespace

platform::Result<> set_password(std::string_view service, std::string_view account,
                                std::string_view data) {
  auto path = path_of(service, account);
  if (!path) return std::unexpected(path.error());
  return platform::write_private_file(*path, data);
}

platform::Result<std::string> find_password(std::string_view service, std::string_view account) {
  auto path = path_of(service, account);
  if (!path) return std::unexpected(path.error());
  return platform::read_private_file(*path);
}

platform::Result<> delete_password(std::string_view service, std::string_view account) {
  auto path = path_of(service, account);
  if (!path) return std::unexpected(path.error());
  // For a missing item unlink() sets ENOENT, which is the error that callers are promised.
  if (unlink(path->c_str()) != 0) return platform::last_error();
  return {};
}

platform::Result<> delete_generic_passwords(std::string_view account,
                                            std::optional<std::string_view> label) {
  std::error_code failure;
  std::filesystem::directory_iterator services(platform::resolve(folder), failure);
  if (failure == std::errc::no_such_file_or_directory) return {};
  for (; !failure && services != std::filesystem::directory_iterator();
       services.increment(failure)) {
    // The folders bear escaped names, so the label is escaped before it is compared.
    if (label && services->path().filename() != file_name(*label)) continue;
    // A service without this account is no failure: remove() returns false then and leaves
    // `failure` clear.
    std::filesystem::remove(services->path() / file_name(account), failure);
    if (failure) break;
    // The folder goes only if this was its last account, as remove() refuses one that still holds
    // files. That refusal is expected and must not get into `failure`, which would end the loop.
    std::error_code not_empty;
    std::filesystem::remove(services->path(), not_empty);
  }
  if (failure) return std::unexpected(failure);
  return {};
}

}  // namespace keychain
