/*
 * Tests the store, the certificate request and the TLS identity against the platform backend, and
 * the P-256 parsers against handwritten bytes. Faltering wraps the real backend to inject a
 * counted number of errors, which shows exactly how many attempts each operation makes. The
 * handshake test follows one key from creation through request and certificate to an exchange with
 * an OpenSSL server.
 */
#include "tpm/store.h"

#include <gmock/gmock.h>

#include <fstream>

#include "async/testing.h"
#include "cert_utils/cert_pem.h"
#include "events/capture.h"
#include "fs/file.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "text/bytes.h"
#include "text/hex.h"
#include "tls/test_server.h"
#include "tpm/client_certificate.h"
#include "tpm/csr.h"

namespace tpm {
namespace {

using device_keys::KeyId;
using enum TpmError::Kind;
using testing::HasSubstr;

// Fails as often as it is told to, then lets the real backend answer.
struct Faltering final : TpmBackend {
  template <class T>
  Result<T> or_fault(Result<T> answer) {
    // The argument is evaluated first, so the real backend does its work even when its answer is
    // replaced by a fault. The count drops on every call and goes below zero once the faults are
    // used up.
    if (faults-- > 0) return fail(fault);
    return answer;
  }
  Result<KeyId> create_key() override { return or_fault(real->create_key()); }
  Result<> open_key(const KeyId& key) override { return or_fault(real->open_key(key)); }
  Result<> delete_key(const KeyId& key) override { return or_fault(real->delete_key(key)); }
  Result<UncompressedPoint> public_key_sec1_uncompressed(const KeyId& key) override {
    return or_fault(real->public_key_sec1_uncompressed(key));
  }
  Result<Signature> sign_digest(const KeyId& key, const Digest& digest) override {
    return or_fault(real->sign_digest(key, digest));
  }
  // Throws so that the conversion of exceptions in on_pool is tested.
  Result<BackendInfo> backend_info() override { throw std::runtime_error("gone"); }

  std::shared_ptr<TpmBackend> real = platform_backend();
  TpmError::Kind fault = Busy;
  int faults = 0;
};

ASYNC_TEST_ON_THREADS(TpmStore, RetriesOnlyWhatMaySucceed) {
  platform::TemporaryRoot root;
  events::Capture log("tpm::interface");
  auto backend = std::make_shared<Faltering>();
  TpmStore store(backend);
  // Five faults use up the five retries, and the sixth attempt succeeds.
  backend->fault = KeyAlreadyExists, backend->faults = 5;
  auto key = (co_await store.create_key()).value();
  EXPECT_THAT(log.lines(), testing::Contains(HasSubstr("retrying retry_attempt=5 max_retries=5")));

  // Opening makes six attempts and leaves one fault, which the public key export meets without a
  // retry. The count is then zero, so client_certificate succeeds.
  backend->fault = Busy, backend->faults = 7;
  EXPECT_EQ((co_await store.open_key(key.key_id())).error().kind, Busy);
  EXPECT_EQ((co_await key.public_key_spki()).error().kind, Busy);
  auto identity = (co_await client_certificate(key, {})).value();
  // Six faults cover the first attempt and all five retries, so signing fails and the count ends
  // at exactly zero.
  backend->faults = 6;
  EXPECT_EQ(identity->sign({}).error().to_text(), "TPM signing failed: backend is busy");
  EXPECT_EQ(backend->faults, 0);

  // NotFound is not retried: opening takes one fault and reports it, deleting takes the other and
  // counts it as success.
  backend->fault = NotFound, backend->faults = 2;
  EXPECT_EQ((co_await store.open_key(key.key_id())).error().kind, NotFound);
  EXPECT_TRUE(co_await store.delete_key(key.key_id()));
  EXPECT_EQ((co_await store.backend_info()).error().to_text(),
            R"(backend failure (code=Some("join_error")): gone)");
  // The payload is refused by check_backend, before the backend is asked.
  EXPECT_EQ(store.delete_key_sync(KeyId(device_keys::Linux{})).error().to_text(),
            "invalid input: key payload backend Tpm2 does not match active backend SecureEnclave");
}

ASYNC_TEST_ON_THREADS(TpmStore, AKeyIsOfUseOnlyWhereItWasMade) {
  platform::TemporaryRoot root;
  TpmStore store;
  KeyId id = (co_await store.create_key()).value().key_id();
  EXPECT_TRUE(co_await store.open_key(id));
  auto damaged = std::get<device_keys::Macos>(id.payload());
  // Flips a single bit, so the blob keeps its length and just its content is wrong.
  damaged.blob.bytes[30] ^= 1;
  EXPECT_EQ((co_await store.open_key(KeyId(damaged))).error().kind, CorruptKey);
  // A default payload has the right type, so it passes check_backend and is refused by the backend
  // itself.
  EXPECT_EQ((co_await store.open_key(KeyId(device_keys::Macos{}))).error().kind, CorruptKey);

  platform::TemporaryRoot elsewhere;
  // Shows that the hardware works under the new root, so that the failure below is due to the old
  // key.
  EXPECT_TRUE(co_await store.create_key());
  EXPECT_EQ((co_await store.open_key(id)).error().kind, CorruptKey);
  // The mere presence of this file makes the backend report that it is unavailable.
  std::ofstream(platform::resolve("/var/db/platform/secure_enclave/absent")) << "";
  EXPECT_EQ((co_await store.create_key()).error().kind, UnavailableBackend);
  EXPECT_EQ((co_await store.backend_info()).error().kind, UnavailableBackend);
}

ASYNC_TEST_ON_THREADS(TpmStore, OpensslCertifiesAKeyAndAcceptsItsHandshake) {
  platform::TemporaryRoot root;
  tls::TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  auto key = (co_await TpmStore().create_key()).value();
  auto builder = (co_await CertificateRequestBuilder::create(key)).value();
  std::ofstream(authority.file("device.csr")) << (co_await builder.build_pem()).value();
  // The first command checks the request's signature; its message is searched because a pipeline's
  // status is that of grep. The subject is given here since the request has none.
  auto certify = "cd " + authority.file("") +
                 " && openssl req -verify -noout -in device.csr 2>&1 | grep -q 'verify OK'"
                 " && openssl x509 -req -in device.csr -subj /CN=device -CA ca.crt -CAkey ca.key"
                 " -out device.crt 2>/dev/null";
  // Stops the test here, because the rest needs device.crt.
  CO_ASSERT(std::system(certify.c_str()) == 0);
  auto pem = fs::read_to_string_nofollow(authority.file("device.crt")).value();
  auto certificate = cert_utils::CertPem::from_text(pem).value();
  // Compares whole SubjectPublicKeyInfo encodings, so the certificate must carry the key byte for
  // byte.
  EXPECT_EQ(certificate.public_key_der().value(), builder.public_key_der());

  std::vector<std::vector<std::uint8_t>> chain = {certificate.as_der().value()};
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  tls::use_client_certificate(*context, (co_await client_certificate(key, chain)).value());
  // Makes the server demand a client certificate and break off when it does not verify against the
  // authority.
  std::vector<std::string> demands = {"-Verify", "1", "-verify_return_error", "-CAfile",
                                      authority.certificate()};
  auto server = co_await tls::TestServer::start(&authority, "server", demands);
  auto tcp = (co_await async::TcpStream::connect(server.address())).value();
  auto stream = co_await tls::Stream::connect(tls::ClientConfig(std::move(context)),
                                              *tls::ServerName::from_text("localhost"),
                                              std::make_unique<async::TcpStream>(std::move(tcp)));
  CO_ASSERT(stream);
  // In TLS 1.3 the client can finish its handshake before the server has judged the client's
  // certificate. Only an answer, here the line reversed, shows that it was accepted.
  EXPECT_TRUE(co_await stream->write_all("abc\n"));
  std::string answer(4, '\0');
  EXPECT_TRUE(co_await stream->read_exact(text::writable_bytes_of(answer)));
  EXPECT_EQ(answer, "cba\n");
}

TEST(P256, RefusesWhatIsMalformed) {
  auto fault_of = [](const std::string& hex) {
    auto signature = Signature::from_der(text::from_hex(hex).value());
    return signature ? "" : signature.error().message;
  };
  // As hex, this is 32 bytes of ff, the widest number that fits. With 00 in front it is positive
  // and passes; with 01 in front it has 33 significant bytes and is too wide.
  const std::string high(64, 'f');
  EXPECT_EQ(fault_of("3026022100" + high + "020101"), "");
  EXPECT_EQ(fault_of("3026022101" + high + "020101"), "DER integer does not fit ES256 width");
  // In order: no input, a byte after the SEQUENCE, a third INTEGER inside it, a negative number,
  // and a number with a needless leading zero.
  for (const char* hex : {"", "300602010102010100", "3009020101020101020101", "30060201ff020101",
                          "300702020001020101"}) {
    EXPECT_THAT(fault_of(hex), HasSubstr("DER signature parse failed: ")) << hex;
  }
  // 33 bytes of 02 have the form of a compressed point, so they get the more specific message.
  EXPECT_EQ(point_from_sec1_uncompressed(std::vector<std::uint8_t>(33, 2)).error().message,
            "P-256 SEC1 public key must be uncompressed");
  // One byte short of the 65 that the tag 04 requires.
  EXPECT_EQ(point_from_sec1_uncompressed(std::vector<std::uint8_t>(64, 4)).error().message,
            "invalid SEC1 P-256 point encoding");
}

}  // namespace
}  // namespace tpm
