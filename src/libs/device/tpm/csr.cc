/*
 * Builds a signed certificate request by hand in DER. The public key is fetched once at creation,
 * so that building needs the hardware for just the signature. The inner part is encoded, hashed
 * and signed, then wrapped with the algorithm and signature.
 */
#include "tpm/csr.h"

#include "cert_utils/pem.h"
#include "error/try.h"
#include "tpm/on_pool.h"

namespace tpm {

namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::uint8_t bit_string = 0x03;
constexpr std::uint8_t sequence = 0x30;

// Keys and signatures are of bounded size, so that no content here reaches 256 bytes.
Bytes element(std::uint8_t tag, std::initializer_list<Bytes> parts) {
  Bytes content;
  for (const Bytes& part : parts) content.insert(content.end(), part.begin(), part.end());
  Bytes der = {tag};
  // From 128 bytes on, DER needs a 0x81 byte before the length: 98 bytes of content give 30 62,
  // while 187 give 30 81 bb.
  if (content.size() >= 0x80) der.push_back(0x81);
  der.push_back(static_cast<std::uint8_t>(content.size()));
  der.insert(der.end(), content.begin(), content.end());
  return der;
}

}  // namespace

async::Task<Result<CertificateRequestBuilder>> CertificateRequestBuilder::create(OpenedKey key) {
  auto public_key = CO_TRY(co_await key.public_key_spki());
  co_return CertificateRequestBuilder(std::move(public_key), std::move(key));
}

Result<Bytes> CertificateRequestBuilder::build_csr() const {
  const Bytes version_1 = {0x02, 0x01, 0x00};
  const Bytes no_subject = {sequence, 0x00};
  const Bytes no_attributes = {0xa0, 0x00};
  const Bytes ecdsa_with_sha256 = {0x06, 0x08, 0x2a, 0x86, 0x48, 0xce, 0x3d, 0x04, 0x03, 0x02};
  const Bytes no_unused_bits = {0x00};

  Bytes info = element(sequence, {version_1, no_subject, public_key_, no_attributes});
  // The signature covers these exact bytes, header included, so the same `info` must go into the
  // result unchanged.
  auto signature = TRY(key_.sign_digest(sha256(info)));
  return element(sequence, {info, element(sequence, {ecdsa_with_sha256}),
                            element(bit_string, {no_unused_bits, signature.as_der()})});
}

async::Task<Result<std::string>> CertificateRequestBuilder::build_pem() const {
  // The job copies the builder, since the task may outlive it.
  return on_pool<std::string>([*this]() -> Result<std::string> {
    auto der = TRY(build_csr());
    return cert_utils::der_to_pem("CERTIFICATE REQUEST", der);
  });
}

}  // namespace tpm
