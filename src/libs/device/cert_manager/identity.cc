/*
 * Creates, stores, finds and deletes the identity of a device in the keychain. A caller first
 * generates a key and a signing request, has the certificate issued, and then stores it with the
 * same key. Storing packs both into a PKCS #12 file under a fresh password and imports that file.
 * Deletion goes by the issuer's organisational unit, so it covers identities of that issuer
 * whatever their common name.
 */
#include "cert_manager/identity.h"

#include <openssl/pkcs8.h>

#include <algorithm>

#include "cert_manager/cert_store.h"
#include "cert_utils/keys.h"
#include "cert_utils/pem.h"
#include "error/try.h"
#include "events/log.h"
#include "keychain/certificates.h"
#include "platform/random.h"
#include "text/ascii.h"
#include "text/bytes.h"
#include "text/unicode_case.h"

namespace cert_manager {

namespace {

using Kind = X509CertError::Kind;

constexpr const char* target = "cert_manager::cert_store::macos";

// The DER of an object by its i2d function; empty on failure.
template <class T, class Encode>
std::vector<std::uint8_t> der_of(T* object, Encode encode) {
  // With a null target, an i2d function only returns the length it needs. A negative result means
  // failure and becomes an empty vector.
  std::vector<std::uint8_t> der(std::max(encode(object, nullptr), 0));
  // The function moves the pointer it is given past the written bytes, so it gets a copy.
  std::uint8_t* end = der.data();
  if (!der.empty()) encode(object, &end);
  return der;
}

bool add_attribute(X509_NAME* name, int kind, std::string_view value) {
  // As a type of string, not MBSTRING_UTF8, which would refuse names of more than 64 characters.
  return X509_NAME_add_entry_by_NID(name, kind, V_ASN1_UTF8STRING, text::bytes_of(value).data(),
                                    static_cast<int>(value.size()), -1, 0);
}

// Each character is drawn again until it is alphanumeric, which favours none of them as a
// remainder would. The initial zeros are not alphanumeric, so each place is drawn at least once.
std::string one_time_password() {
  std::string password(16, '\0');
  for (char& c : password) {
    while (!text::is_alphanumeric(c)) platform::fill_random(text::writable_bytes_of({&c, 1}));
  }
  return password;
}

bool has_issuer_unit(const keychain::Item& item, std::string_view unit) {
  auto certificate = X509CertificateBuffer{item.certificate}.try_decode();
  // An item that cannot be decoded counts as not matching, so deletion leaves it alone.
  if (!certificate) return false;
  auto units = attributes(*X509_get_issuer_name(certificate->get()), NID_organizationalUnitName);
  // One matching unit is enough if the issuer has several. Case is ignored, so "gf-client" matches
  // "GF-Client".
  return std::ranges::any_of(units, [&](const ASN1_STRING* value) {
    auto name = text_of(*value);
    return name && text::to_lower_unicode(*name) == text::to_lower_unicode(unit);
  });
}

}  // namespace

Result<KeyAndCsr> generate_key_and_csr(const std::string& common_name) {
  auto key = cert_utils::KeyPair::generate();
  if (!key) return fail(Kind::CertGeneration, key.error().to_debug());
  auto private_key = key->private_key_contents();
  if (!private_key) return fail(Kind::CertGeneration, private_key.error().to_debug());

  bssl::UniquePtr<X509_REQ> request(X509_REQ_new());
  X509_NAME* subject = X509_REQ_get_subject_name(request.get());
  // The signature covers the subject and the public key, so signing must come last. The first step
  // that fails stops the chain, and its reason is taken from the error stack.
  if (!add_attribute(subject, NID_commonName, common_name) ||
      !add_attribute(subject, NID_organizationName, "Quorvane") ||
      !add_attribute(subject, NID_organizationalUnitName, identity_unit) ||
      !X509_REQ_set_pubkey(request.get(), key->to_boring()) ||
      !X509_REQ_sign(request.get(), key->to_boring(), EVP_sha256())) {
    return fail(Kind::CertGeneration, crypto::ErrorStack::take().to_text());
  }
  return KeyAndCsr{
      *std::move(private_key),
      cert_utils::der_to_pem("CERTIFICATE REQUEST", der_of(request.get(), i2d_X509_REQ))};
}

Result<std::vector<std::uint8_t>> staple_p12(const secret::Bytes& private_key,
                                             std::string_view certificate_pem,
                                             const std::string& password,
                                             const std::string& friendly_name) {
  // The old ciphers are those that every version of the keychain imports. The file never leaves
  // this process.
  constexpr int iterations = 2048;
  // A text that is not PEM returns its own error here, while a certificate that does not decode is
  // reported as a PKCS12 error below, like an unusable key.
  auto certificate = TRY(X509CertificateBuffer::from_pem(certificate_pem)).try_decode();
  auto key = cert_utils::KeyPair::from_der(private_key.reveal());
  if (!certificate || !key) return fail(Kind::PKCS12);
  bssl::UniquePtr<PKCS12> file(
      PKCS12_create(password.c_str(), friendly_name.c_str(), key->to_boring(), certificate->get(),
                    nullptr, NID_pbe_WithSHA1And3_Key_TripleDES_CBC,
                    NID_pbe_WithSHA1And40BitRC2_CBC, iterations, iterations, 0));
  if (file) return der_of(file.get(), i2d_PKCS12);
  // The reason is not passed on, but it is taken off the stack so that a later failure does not
  // report it as its own.
  crypto::ErrorStack::take();
  return fail(Kind::PKCS12);
}

Result<timing::DateTime> store_identity(const secret::Bytes& private_key,
                                        std::string_view certificate_pem) {
  // The certificate is decoded and its expiry read before anything is imported, so an unreadable
  // one leaves the keychain unchanged.
  auto buffer = TRY(X509CertificateBuffer::from_pem(certificate_pem));
  auto certificate = TRY(buffer.try_decode());
  auto expiry = TRY(not_after(*certificate));
  auto password = one_time_password();
  auto file = TRY(staple_p12(private_key, certificate_pem, password,
                             "Quorvane Gatefold Client device posture identity"));
  auto imported = keychain::import_identity(file, password);
  // The password is of no use after the import, so it is wiped before the result is looked at,
  // whether the import worked or not.
  secret::wipe(password);
  if (imported) return expiry;
  LOG_WARN_TO(target, "Failed to import identity").with("error", imported.error());
  // The keychain's error goes to the log only. The caller just learns that the certificate was not
  // accepted.
  return fail(Kind::InvalidX509);
}

Result<std::optional<X509CertificateBuffer>> get_cert(const std::string& common_name) {
  // Passing true limits the search to certificates with a private key. If several match, the first
  // one the keychain returned is taken, and finding none is not an error.
  auto found = TRY(Keychain().find_certificates(common_name, true));
  if (found.empty()) return std::nullopt;
  return std::move(found.front());
}

Result<> delete_certs_from_store(std::string_view issuer_unit,
                                 const std::optional<X509CertificateBuffer>& except) {
  auto items = keychain::find_items(keychain::ItemClass::identities);
  if (!items) {
    LOG_ERROR_TO(target, "Certificate lookup failed").with("error", items.error());
    return fail(CertStoreError::LookupFailed);
  }
  // Starts as success and stays so if nothing matches.
  Result<> outcome;
  for (const auto& item : *items) {
    if (!has_issuer_unit(item, issuer_unit)) continue;
    // The exception is compared by its full DER, so another certificate for the same name is still
    // deleted.
    if (except && item.certificate == except->der) continue;
    if (auto deleted = keychain::delete_item(item.fingerprint); !deleted) {
      LOG_ERROR_TO(target, "Failed to delete keychain item")
          .with("error", deleted.error())
          .with("item", item.fingerprint);
      // The failure is kept and the loop goes on, so one stubborn item does not protect the
      // others. Several failures give the same single error.
      outcome = fail(CertStoreError::ItemDeletionFailed);
    }
  }
  return outcome;
}

}  // namespace cert_manager
