/*
 * Judges a single X.509 certificate against one condition at a time: its dates, the signature of a
 * given issuer, its key purposes and its alternative names. The tests share no state and can be
 * called in any order. Extensions are decoded into owned objects, and one that cannot be parsed
 * counts as a condition not met. The text form of a name serves the logs but is also compared with
 * rules, so a change to its format changes which certificates match.
 */
#include "posture_checks/certificate_tests.h"

#include <openssl/ec_key.h>
#include <openssl/x509v3.h>

#include <algorithm>

#include "async/time.h"
#include "cert_manager/x509.h"
#include "crypto/error_stack.h"
#include "events/log.h"
#include "events/span.h"
#include "ip/address.h"
#include "text/ascii.h"
#include "text/bytes.h"
#include "text/hex.h"
#include "text/trim.h"

namespace posture_checks {

namespace {

using device_posture::ExtendedKeyUsage;

constexpr const char* target = "device_posture::cert_check_utils";
constexpr int absent = -1;  // what X509_get_ext_d2i() tells of an extension

// The view points into the ASN.1 value and must not outlive it. The length is passed explicitly
// because such a string may contain zero bytes.
std::span<const std::uint8_t> bytes_of(const ASN1_STRING* value) {
  return {ASN1_STRING_get0_data(value), static_cast<std::size_t>(ASN1_STRING_length(value))};
}

// The final 1 asks for the numbers even where the library knows a name, so a registered ID is
// compared as text like 1.2.3.
std::string dotted(const ASN1_OBJECT* identifier) {
  std::array<char, 256> text = {};
  OBJ_obj2txt(text.data(), text.size(), identifier, 1);
  return text.data();
}

std::string subject_of(const X509& certificate) {
  return name_text(*X509_get_subject_name(&certificate));
}

// The size is that of the issuer's key, while the algorithm is that of the certificate's
// signature. A P-521 key therefore fails with either ECDSA hash, as 521 is neither 256 nor 384.
bool is_supported(int algorithm, const EVP_PKEY& key) {
  int bits = EVP_PKEY_bits(&key);
  switch (algorithm) {
    case NID_sha1WithRSAEncryption:
      return bits >= 1024 && bits <= 8192;
    case NID_sha256WithRSAEncryption:
    case NID_sha384WithRSAEncryption:
    case NID_sha512WithRSAEncryption:
      return bits >= 2048 && bits <= 8192;
    case NID_ecdsa_with_SHA256:
    case NID_ecdsa_with_SHA384:
      return bits == 256 || bits == 384;
    default:
      // Ed25519 keys have one fixed size, so there is nothing to compare.
      return algorithm == NID_ED25519;
  }
}

bool has_purpose(const EXTENDED_KEY_USAGE& purposes, ExtendedKeyUsage usage) {
  // Without this line, the choice below would treat an unsupported usage as email protection.
  // Returning false makes a rule that asks for one impossible to meet.
  if (usage == ExtendedKeyUsage::Unsupported) return false;
  int wanted = usage == ExtendedKeyUsage::ClientAuth ? NID_client_auth : NID_email_protect;
  for (const ASN1_OBJECT* purpose : &purposes) {
    if (OBJ_obj2nid(purpose) == wanted) return true;
  }
  return false;
}

std::optional<std::string> text_of(const GENERAL_NAME& entry) {
  switch (entry.type) {
    case GEN_OTHERNAME:
      LOG_TRACE_TO(target, "Comparing otherName attribute based on OID");
      // Only the type identifier of an otherName takes part in the comparison; its value is
      // ignored.
      return dotted(entry.d.otherName->type_id);
    case GEN_EMAIL:
    case GEN_DNS:
    case GEN_URI:
      return std::string(text::characters_of(bytes_of(entry.d.ia5)));
    case GEN_DIRNAME:
      return name_text(*entry.d.directoryName);
    case GEN_RID:
      return dotted(entry.d.registeredID);
    default:  // X.400 addresses and EDI names are structures, not strings
      return std::nullopt;
  }
}

// Expects a name that is already trimmed; the text from the certificate is trimmed here.
bool matches(const GENERAL_NAME& entry, std::string_view name) {
  if (entry.type != GEN_IPADD) {
    auto written = text_of(entry);
    return written && text::equal_ignoring_case(text::trim(*written), name);
  }
  auto bytes = bytes_of(entry.d.iPAddress);
  if (bytes.size() != 4 && bytes.size() != 16) {
    LOG_TRACE_TO(target, "IP present in the SAN, but len was invalid (len={}, ip={})", bytes.size(),
                 bytes);
  }
  auto address = ip::Address::from_text(name);
  return address && std::ranges::equal(address->bytes(), bytes);
}

}  // namespace

std::string name_text(const X509_NAME& name) {
  std::string written;
  for (int place = 0, group = 0; place < X509_NAME_entry_count(&name); ++place) {
    const X509_NAME_ENTRY* entry = X509_NAME_get_entry(&name, place);
    // Entries with the same set number form one multi-valued part. With the sets 0, 1, 1 for CN, O
    // and OU, the separators are a comma and then a plus. The group must be updated after this
    // comparison, not before.
    if (place > 0) written += X509_NAME_ENTRY_set(entry) == group ? " + " : ", ";
    group = X509_NAME_ENTRY_set(entry);
    const ASN1_OBJECT* kind = X509_NAME_ENTRY_get_object(entry);
    const ASN1_STRING* value = X509_NAME_ENTRY_get_data(entry);
    written += OBJ_obj2nid(kind) == NID_undef ? dotted(kind) : OBJ_nid2sn(OBJ_obj2nid(kind));
    // A value that cannot be turned into text is written as hex, so the name still shows that it
    // is there.
    written += "=" + cert_manager::text_of(*value).value_or(text::to_hex(bytes_of(value)));
  }
  return written;
}

bool cert_is_expired(const X509& certificate) {
  timing::DateTime now = async::wall_now();
  auto first = cert_manager::not_before(certificate), last = cert_manager::not_after(certificate);
  // Both ends of the period are inclusive. A date that cannot be read leaves the certificate
  // expired.
  if (first && last && *first <= now && now <= *last) return false;
  LOG_TRACE_TO(target, "Certificate ({}) is expired ({} to {})", subject_of(certificate),
               first ? first->to_text() : "?", last ? last->to_text() : "?");
  return true;
}

bool cert_is_issued_by(X509& certificate, X509& issuer) {
  bssl::UniquePtr<EVP_PKEY> key(X509_get_pubkey(&issuer));
  bool can_tell = key && is_supported(X509_get_signature_nid(&certificate), *key);
  // Verification reports failure with more than one value, so only 1 counts as success. An
  // algorithm or key size outside the list is refused before any verification is tried.
  if (can_tell && X509_verify(&certificate, key.get()) == 1) return true;
  auto cause = crypto::ErrorStack::take();
  LOG_TRACE_TO(target, "Certificate ({}) is not signed by expected issuer ({})",
               subject_of(certificate), subject_of(issuer))
      .with("error", can_tell ? cause.to_text() : "unsupported signature algorithm");
  return false;
}

bool cert_has_extended_key_attributes(const X509& certificate,
                                      const std::vector<ExtendedKeyUsage>& usages) {
  // A rule without usages is met before the extension is looked at, even if that is missing or
  // malformed.
  if (usages.empty()) return true;
  int state = 0;
  bssl::UniquePtr<EXTENDED_KEY_USAGE> purposes(static_cast<EXTENDED_KEY_USAGE*>(
      X509_get_ext_d2i(&certificate, NID_ext_key_usage, &state, nullptr)));
  if (!purposes && state == absent) {
    LOG_TRACE_TO(target, "Certificate ({}) has no extended key attributes",
                 subject_of(certificate));
  } else if (!purposes) {
    LOG_WARN_TO(target, "Failed to parse extended key usage")
        .with("error", crypto::ErrorStack::take());
  }
  // The null check comes first because the lambda dereferences the pointer. The search stops at
  // the first missing usage, so the log names just that one.
  return purposes && std::ranges::all_of(usages, [&](ExtendedKeyUsage usage) {
           if (has_purpose(*purposes, usage)) return true;
           LOG_TRACE_TO(target, "Certificate ({}) is missing extended key attribute ({})",
                        subject_of(certificate), usage);
           return false;
         });
}

bool cert_has_subject_alternative_name(const X509& certificate,
                                       const std::vector<std::string>& names) {
  SPAN_TRACE_TO(target, span, "cert_has_subject_alternative_name")
      .with("subject_alternative_names", names)
      .with("subject", subject_of(certificate));
  if (names.empty()) return true;
  int state = 0;
  bssl::UniquePtr<GENERAL_NAMES> entries(static_cast<GENERAL_NAMES*>(
      X509_get_ext_d2i(&certificate, NID_subject_alt_name, &state, nullptr)));
  if (!entries && state == absent) {
    LOG_TRACE_TO(target, "Certificate has no SAN");
  } else if (!entries) {
    LOG_WARN_TO(target, "Failed to parse SAN").with("error", crypto::ErrorStack::take());
  }
  // The library counts no elements in a null stack, so a missing or unreadable extension skips the
  // loop and ends in false.
  for (const GENERAL_NAME* entry : entries.get()) {
    for (const auto& name : names) {
      if (matches(*entry, text::trim(name))) return true;
    }
  }
  return false;
}

}  // namespace posture_checks
