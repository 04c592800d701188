/*
 * Reads certificates with BoringSSL and turns its results into the types of this library. PEM text
 * becomes a DER buffer, which is decoded on request into an X509 object for reading dates and
 * names. Failures come back as errors that carry the reason from the PEM reader or the error
 * stack.
 */
#include "cert_manager/x509.h"

#include "cert_utils/pem.h"
#include "crypto/error_stack.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace cert_manager {

namespace {

using enum X509CertError::Kind;

// The time is measured as its distance from the epoch, in whole days and remaining seconds. One
// minute past midnight on 2 January 1970 gives 1 day and 60 seconds, so 86,460 seconds. Both parts
// are negative for earlier times.
Result<timing::DateTime> moment_of(const ASN1_TIME* time) {
  bssl::UniquePtr<ASN1_TIME> epoch(ASN1_TIME_set(nullptr, 0));
  int days = 0, seconds = 0;
  if (!ASN1_TIME_diff(&days, &seconds, epoch.get(), time)) {
    return fail(X509NomParsing, crypto::ErrorStack::take().to_text());
  }
  return timing::DateTime(
      std::chrono::sys_seconds(std::chrono::days(days) + std::chrono::seconds(seconds)));
}

}  // namespace

Result<X509CertificateBuffer> X509CertificateBuffer::from_pem(std::string_view pem) {
  auto section = cert_utils::PemReader(pem).next();
  // The outer value is missing if the text has no section at all, and the inner one is an error if
  // a section is malformed.
  if (!section) return fail(PemParsing, "no PEM section");
  if (!*section) return fail(PemParsing, section->error());
  auto content = (*section)->decode();
  if (!content) return fail(PemParsing, content.error());
  auto bytes = content->reveal();
  return X509CertificateBuffer{{bytes.begin(), bytes.end()}};
}

Result<bssl::UniquePtr<X509>> X509CertificateBuffer::try_decode() const {
  // d2i_X509 moves this pointer forward, so it must not be the buffer's own.
  const std::uint8_t* bytes = der.data();
  bssl::UniquePtr<X509> certificate(d2i_X509(nullptr, &bytes, std::ssize(der)));
  if (!certificate) return fail(X509NomParsing, crypto::ErrorStack::take().to_text());
  return certificate;
}

Result<timing::DateTime> not_before(const X509& certificate) {
  return moment_of(X509_get0_notBefore(&certificate));
}

Result<timing::DateTime> not_after(const X509& certificate) {
  return moment_of(X509_get0_notAfter(&certificate));
}

// The pointers belong to the name, so they must not be used after its certificate is gone.
std::vector<const ASN1_STRING*> attributes(const X509_NAME& name, int kind) {
  std::vector<const ASN1_STRING*> values;
  // Each search starts behind the last place found, so -1 begins at the first entry. A negative
  // result ends the loop.
  for (int place = -1; (place = X509_NAME_get_index_by_NID(&name, kind, place)) >= 0;) {
    values.push_back(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(&name, place)));
  }
  return values;
}

std::optional<std::string> text_of(const ASN1_STRING& value) {
  int type = ASN1_STRING_type(&value);
  auto content = text::characters_of(
      {ASN1_STRING_get0_data(&value), static_cast<std::size_t>(ASN1_STRING_length(&value))});
  // The other three types hold ASCII, which is valid UTF-8. The content is checked as well, since
  // the declared type does not guarantee it.
  bool is_text = type == V_ASN1_UTF8STRING || type == V_ASN1_PRINTABLESTRING ||
                 type == V_ASN1_NUMERICSTRING || type == V_ASN1_IA5STRING;
  if (!is_text || !text::is_utf8(content)) return std::nullopt;
  return std::string(content);
}

}  // namespace cert_manager
