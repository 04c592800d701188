#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "crypto/error_stack.h"
#include "error/io_error.h"

namespace cert_utils {

// Failed work with PEM texts.
class CertPemError {
 public:
  enum class Kind : std::uint8_t { InvalidCertificate, EmptyPemContent, Parse };

  explicit CertPemError(Kind kind) : kind_(kind), cause_(error::IoKind::other) {}
  // A text that does not parse.
  explicit CertPemError(error::IoError cause) : kind_(Kind::Parse), cause_(std::move(cause)) {}

  Kind kind() const { return kind_; }
  std::string to_text() const;
  std::string to_debug() const;  // Parse(...)

 private:
  Kind kind_;
  error::IoError cause_;
};

// Failed work with keys and certificates.
class BoringCertError {
 public:
  enum class Kind : std::uint8_t {
    KeyGen,
    InvalidCurve,
    InvalidDate,
    InvalidBuilder,
    InvalidPublicKey,
    InvalidVersion,
    Signing,
    Export,
    InvalidPEM,
    Digest,
    InvalidKeyType,
    InvalidDER,
    InvalidCurveInDER,
    InvalidUncompressedPoint,
  };

  // Takes the reason from BoringSSL.
  BoringCertError(Kind kind) : kind_(kind), stack_(crypto::ErrorStack::take()) {}

  Kind kind() const { return kind_; }
  const crypto::ErrorStack& stack() const { return stack_; }
  std::string_view to_text() const;
  std::string to_debug() const;  // InvalidDER(...)

 private:
  Kind kind_;
  crypto::ErrorStack stack_;
};

}  // namespace cert_utils
