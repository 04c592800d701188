#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

namespace cert_manager {

enum class CertStoreError : std::uint8_t { NotSupported, LookupFailed, ItemDeletionFailed };
std::string_view to_text(CertStoreError error);

// A failed operation on certificates or their stores.
struct X509CertError {
  enum class Kind : std::uint8_t {
    CertGeneration,
    PemParsing,
    X509NomParsing,
    InvalidX509,
    PKCS12,
    AwaitUserLogon,  // the store cannot be used until a user logs on
    CertStoreError,
  };

  Kind kind = Kind::InvalidX509;
  std::string detail = {};  // appended to the error's text

  std::string to_text() const;
  bool operator==(const X509CertError&) const = default;
};

template <class T = void>
using Result = std::expected<T, X509CertError>;

std::unexpected<X509CertError> fail(X509CertError::Kind kind, std::string detail = {});
std::unexpected<X509CertError> fail(CertStoreError error);

}  // namespace cert_manager
