/*
 * Keeps one PEM text behind a shared pointer and shows its SHA-256 digest in debug and log texts.
 * A bundle that was never set behaves as an empty text, in the digest as in comparisons.
 */
#include "settings/pkix.h"

#include <openssl/sha.h>

#include <array>

#include "record/describe.h"
#include "text/bytes.h"
#include "text/hex.h"
#include "text/quote.h"

namespace settings {

const std::string& CaBundle::pem() const {
  // Static, because pem() returns a reference that must outlive the call.
  static const std::string none;
  return pem_ ? *pem_ : none;
}

std::string CaBundle::sha256() const {
  std::array<std::uint8_t, SHA256_DIGEST_LENGTH> digest;
  SHA256(text::bytes_of(pem()).data(), pem().size(), digest.data());
  return text::to_hex(digest);
}

std::string CaBundle::to_debug() const { return text::quoted(sha256()); }

bool CaBundle::operator==(const CaBundle& other) const {
  // Copies share the pointer and compare equal without a look at the text. Otherwise the contents
  // decide, so an unset bundle equals an empty one.
  return pem_ == other.pem_ || pem() == other.pem();
}

DESCRIBE_RECORD(PkixSni) {
  record.field("tunnel", tunnel);
  record.field("proxy", proxy);
}

DESCRIBE_RECORD(PkixConfig) {
  // Shown under the digest's name, but read from `ca_bundle`.
  record.field("ca_bundle_sha256", ca_bundle).key("ca_bundle");
  record.field("sni", sni);
  record.secret();  // what stands in its place is likely the bundle, and may have a key in it
}

std::string PkixConfig::to_text() const {
  return "ca_bundle(sha256)=" + ca_bundle_hash() + " tunnel_sni=" + sni.tunnel +
         " proxy_sni=" + sni.proxy;
}

}  // namespace settings
