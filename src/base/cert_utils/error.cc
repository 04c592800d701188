#include "cert_utils/error.h"

namespace cert_utils {
namespace {

struct Texts {
  std::string_view name;
  std::string_view message;
};

Texts texts_of(BoringCertError::Kind kind) {
  using enum BoringCertError::Kind;
  switch (kind) {
    case KeyGen:
      return {"KeyGen", "Failed generating key"};
    case InvalidCurve:
      return {"InvalidCurve", "Curve is invalid"};
    case InvalidDate:
      return {"InvalidDate", "Date is invalid"};
    case InvalidBuilder:
      return {"InvalidBuilder", "Certificate builder failed to initialize"};
    case InvalidPublicKey:
      return {"InvalidPublicKey", "Public key for the certificate is invalid"};
    case InvalidVersion:
      return {"InvalidVersion", "Version for the certificate is invalid"};
    case Signing:
      return {"Signing", "Could not sign the certificate"};
    case Export:
      return {"Export", "Could not export the certificate as PEM"};
    case InvalidPEM:
      return {"InvalidPEM", "Invalid PEM content"};
    case Digest:
      return {"Digest", "Failed to compute digest"};
    case InvalidKeyType:
      return {"InvalidKeyType", "DER contents were not a valid key"};
    case InvalidDER:
      return {"InvalidDER", "DER contents were invalid"};
    case InvalidCurveInDER:
      return {"InvalidCurveInDER", "DER contents contained invalid curve"};
    case InvalidUncompressedPoint:
      return {"InvalidUncompressedPoint", "public key is not an uncompressed P-256 point"};
  }
  return {};
}

}  // namespace

std::string CertPemError::to_text() const {
  switch (kind_) {
    case Kind::InvalidCertificate:
      return "Pem item encountered is not a certificate";
    case Kind::EmptyPemContent:
      return "Pem content is empty";
    case Kind::Parse:
      return "Failed to parse pem content: " + cause_.to_text();
  }
  return {};
}

std::string CertPemError::to_debug() const {
  switch (kind_) {
    case Kind::InvalidCertificate:
      return "InvalidCertificate";
    case Kind::EmptyPemContent:
      return "EmptyPemContent";
    case Kind::Parse:
      return "Parse(" + cause_.to_debug() + ")";
  }
  return {};
}

std::string_view BoringCertError::to_text() const { return texts_of(kind_).message; }

std::string BoringCertError::to_debug() const {
  std::string name(texts_of(kind_).name);
  // Two kinds are our own findings, for which BoringSSL has no reason.
  if (kind_ == Kind::InvalidCurveInDER || kind_ == Kind::InvalidUncompressedPoint) return name;
  return name + "(" + stack_.to_text() + ")";
}

}  // namespace cert_utils
