#include "cert_utils/certificate.h"

#include <gtest/gtest.h>
#include <openssl/mem.h>

#include "cert_utils/pem.h"
#include "json/value.h"
#include "record/describe.h"
#include "text/base64.h"

using namespace cert_utils;

namespace {

CertPem new_certificate() {
  auto certificate = Certificate::create(*KeyPair::generate());
  std::uint8_t* der = nullptr;
  int size = i2d_X509(certificate->to_boring(), &der);
  bssl::UniquePtr<std::uint8_t> owned(der);
  return CertPem::from_der({der, static_cast<std::size_t>(size)});
}

// The same certificate as other programs may write it.
std::string with_long_lines(const CertPem& certificate) {
  std::string base64 = text::to_base64(*certificate.as_der());
  std::string pem = "subject=somebody\r\n-----BEGIN CERTIFICATE-----\r\n";
  for (std::size_t at = 0; at < base64.size(); at += 76) pem += base64.substr(at, 76) + "\r\n";
  return pem + "-----END CERTIFICATE-----";
}

const std::string key_section = "-----BEGIN PRIVATE KEY-----\nAAAA\n-----END PRIVATE KEY-----\n";
const std::string damaged_section =
    "-----BEGIN CERTIFICATE-----\nA*AA\n-----END CERTIFICATE-----\n";

}  // namespace

TEST(CertPem, HasOneFormWhateverItsSource) {
  CertPem certificate = new_certificate(), other = new_certificate();
  std::string source = with_long_lines(certificate);
  EXPECT_NE(source, certificate.to_text());
  EXPECT_EQ(*CertPem::from_text(source), certificate);
  EXPECT_EQ(*CertPem::from_text(key_section + source), certificate);
  EXPECT_EQ(*CertPem::try_read_all(source + "\n" + certificate.to_text() + other.to_text()),
            (std::set{certificate, other}));
}

TEST(CertPem, SaysWhyATextHoldsNone) {
  EXPECT_EQ(CertPem::from_text("").error().to_text(), "Pem content is empty");
  EXPECT_EQ(CertPem::from_text(key_section).error().to_text(), "Pem content is empty");
  EXPECT_EQ(CertPem::from_text(damaged_section).error().to_text(),
            "Failed to parse pem content: invalid Base64 character");
  EXPECT_EQ(CertPem::from_text("-----BEGIN CERTIFICATE-----\nAAAA\n").error().to_text(),
            R"(Failed to parse pem content: section "CERTIFICATE" has no end)");
  EXPECT_EQ(CertPem::from_text("-----BEGIN PRIVATE KEY-----c2VjcmV0-----END PRIVATE KEY-----")
                .error()
                .to_text(),
            R"(Failed to parse pem content: section "PRIVATE KEY" has no end)");
}

TEST(CertPem, IsReadAroundDamagedSections) {
  CertPem first = new_certificate(), second = new_certificate();
  std::string cut = first.to_text().substr(0, 100) + "\n";
  for (const std::string& damage : {damaged_section, cut}) {
    std::string bundle = first.to_text() + damage + second.to_text();
    EXPECT_FALSE(CertPem::try_read_all(bundle));
    EXPECT_EQ(CertPem::read_all(bundle), (std::set{first, second}));
  }
}

TEST(CertPem, OfWhatIsNoCertificateHasNoKey) {
  CertPem wrong = CertPem::from_der(std::vector<std::uint8_t>(48));
  EXPECT_EQ(wrong.as_der(), std::vector<std::uint8_t>(48));
  EXPECT_EQ(wrong.public_key_der().error().kind(), BoringCertError::Kind::InvalidPEM);
  EXPECT_EQ(cert_sha1(wrong).error().kind(), BoringCertError::Kind::InvalidPEM);
}

TEST(Certificate, IsValidForADayAndSignedByItsKey) {
  KeyPair key = *KeyPair::generate();
  auto certificate = Certificate::create(key);
  ASSERT_TRUE(certificate);
  X509* x509 = certificate->to_boring();
  int days = 0, seconds = 0;
  ASSERT_TRUE(ASN1_TIME_diff(&days, &seconds, X509_get0_notBefore(x509), X509_get0_notAfter(x509)));
  EXPECT_EQ(std::pair(days, seconds), std::pair(1, 0));
  EXPECT_EQ(X509_cmp_current_time(X509_get0_notBefore(x509)), -1);
  EXPECT_EQ(X509_get_version(x509), X509_VERSION_3);
  EXPECT_EQ(X509_verify(x509, key.to_boring()), 1);
}

TEST(AccountCertificate, BringsItsCertificateIntoNormalForm) {
  CertPem certificate = new_certificate();
  AccountCertificate account{.certificate = certificate, .issuer_raw = "CN=me"};
  json::Value json = *json::Value::parse(record::to_json(account));
  (*json.as_object())["certificate"] = with_long_lines(certificate);
  EXPECT_EQ(*record::from_value<AccountCertificate>(json), account);
  (*json.as_object())["certificate"] = "none";
  EXPECT_EQ(record::from_value<AccountCertificate>(json).error().to_text(), "Pem content is empty");
}
