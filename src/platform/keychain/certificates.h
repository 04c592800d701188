// The certificates of the system's keychain, and its identities: certificates with their private
// keys, which nobody gets back. These functions block; any thread may call them.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/result.h"

namespace keychain {

struct Item {
  std::vector<std::uint8_t> certificate;  // DER
  std::string fingerprint;                // its SHA-1, in upper-case hexadecimal digits
};

enum class ItemClass { certificates, identities };

// Finds the items whose subject has this common name, in any letter case; without one, all.
platform::Result<std::vector<Item>> find_items(ItemClass item_class,
                                               const std::optional<std::string>& subject = {});

// Adds the identity in a PKCS #12 file. std::errc::invalid_argument when it holds none.
platform::Result<> import_identity(std::span<const std::uint8_t> pkcs12,
                                   const std::string& password);

// Adds the certificates of a PEM text, as roots of platform::trusted_roots().
platform::Result<> add_trusted_roots(const std::string& pem);

// Removes a certificate with its key and the trust in it. std::errc::no_such_file_or_directory when
// the keychain does not hold it.
platform::Result<> delete_item(const std::string& fingerprint);

}  // namespace keychain
