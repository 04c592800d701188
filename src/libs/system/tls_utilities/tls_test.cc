/*
 * Runs real handshakes against local servers and judges the configurations by how these end. A
 * client that does not trust the server's authority can still show whether both sides agreed on
 * version, suite and curve, because the certificate is refused only after that. Further tests add
 * the authority to the platform's roots or to the built-in list and expect the refusal to turn
 * into a connection. The last one signs with a wrong key to show what the unsafe configuration
 * still checks.
 */
#include "tls_utilities/tls.h"

#include <fcntl.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "async/blocking.h"
#include "async/join.h"
#include "async/tcp.h"
#include "async/testing.h"
#include "cert_utils/certificate.h"
#include "paths/paths.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "tls/stream.h"
#include "tls/test_server.h"
#include "tls_utilities/check.h"
#include "tls_utilities/roots.h"
#include "tls_utilities/unsafe_config.h"

using namespace tls_utilities;
using async::Task;
using tls::TestAuthority;
using tls::TestServer;

namespace {

// Sorts a handshake into three outcomes: done, refused over the certificate, or failed for another
// reason. A failed TCP connection is no outcome: value() throws then.
Task<std::string> connect(ip::SocketAddress server, tls::ClientConfig config,
                          std::string name = "localhost") {
  auto tcp = co_await async::TcpStream::connect(server);
  auto stream =
      co_await tls::Stream::connect(std::move(config), *tls::ServerName::from_text(name),
                                    std::make_unique<async::TcpStream>(std::move(tcp).value()));
  using enum tls::HandshakeError::Kind;
  if (stream) co_return "connected";
  co_return stream.error().kind == certificate ? "not trusted" : "nothing in common";
}

}  // namespace

// The certificate is looked at when the two have agreed on all else.
ASYNC_TEST_ON_THREADS(TlsConfig, OffersWhatItShould) {
  TestAuthority authority;
  authority.issue("ecdsa", "DNS:localhost");
  authority.issue("rsa", "DNS:localhost", "rsa:2048");

  // Each case narrows the server to one offer. `fips` and `reasonable` tell whether the two
  // configurations should find common ground with it, not whether they connect.
  struct {
    std::string certificate;
    std::vector<std::string> server;
    bool fips, reasonable;
  } cases[] = {
      {"ecdsa", {"-tls1_3"}, true, true},
      {"ecdsa", {"-tls1_3", "-ciphersuites", "TLS_AES_256_GCM_SHA384"}, true, true},
      {"ecdsa", {"-tls1_3", "-ciphersuites", "TLS_AES_128_GCM_SHA256"}, false, true},
      {"ecdsa", {"-tls1_3", "-ciphersuites", "TLS_CHACHA20_POLY1305_SHA256"}, false, true},
      {"ecdsa", {"-tls1_3", "-groups", "P-384"}, true, true},
      {"ecdsa", {"-tls1_3", "-groups", "X25519"}, false, true},
      {"ecdsa", {"-tls1_2", "-cipher", "ECDHE-ECDSA-AES256-GCM-SHA384"}, true, true},
      {"ecdsa", {"-tls1_2", "-cipher", "ECDHE-ECDSA-AES128-GCM-SHA256"}, false, true},
      {"ecdsa", {"-tls1_2", "-cipher", "ECDHE-ECDSA-CHACHA20-POLY1305"}, false, true},
      {"rsa", {"-tls1_2", "-cipher", "ECDHE-RSA-AES256-GCM-SHA384"}, true, true},
      {"rsa", {"-tls1_2", "-cipher", "AES256-GCM-SHA384"}, false, true},
      {"ecdsa", {"-tls1_1", "-cipher", "ALL:@SECLEVEL=0"}, false, false},
  };
  for (const auto& [certificate, arguments, fips, reasonable] : cases) {
    auto server = co_await TestServer::start(&authority, certificate, arguments);
    // The test authority is in neither set of roots, so agreement shows as "not trusted". With
    // TLS_AES_128_GCM_SHA256, for example, the FIPS client gets "nothing in common" and the other
    // gets as far as the certificate.
    auto expected = [](bool agrees) { return agrees ? "not trusted" : "nothing in common"; };
    EXPECT_EQ(co_await connect(server.address(), owned_fips_client_config()), expected(fips))
        << testing::PrintToString(arguments);
    EXPECT_EQ(co_await connect(server.address(), TlsConnectionCheck().config), expected(reasonable))
        << testing::PrintToString(arguments);
  }
}

ASYNC_TEST_ON_THREADS(TlsConfig, OfThePlatformTrustsWhatTheAdministratorDoes) {
  platform::TemporaryRoot root;
  TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  auto server = co_await TestServer::start(&authority, "server");
  // The same server is refused before its authority is added, so the later success is due to the
  // added file.
  EXPECT_EQ(co_await connect(server.address(), *owned_fips_platform_client_config()),
            "not trusted");

  std::filesystem::path added = platform::resolve("/var/db/platform/trusted_roots");
  std::filesystem::create_directories(added);
  std::filesystem::copy(authority.certificate(), added / "company.pem");
  // Made anew, since a configuration keeps the roots that were read when it was built.
  tls::ClientConfig config = *owned_fips_platform_client_config();
  EXPECT_EQ(co_await connect(server.address(), config), "connected");
  // A trusted authority is not enough: the certificate names localhost, and a wrong name counts as
  // a certificate error too.
  EXPECT_EQ(co_await connect(server.address(), config, "example.com"), "not trusted");
  // What the administrator adds reaches the platform's roots only, not the built-in ones.
  EXPECT_EQ(co_await connect(server.address(), owned_fips_client_config()), "not trusted");
}

ASYNC_TEST_ON_THREADS(TlsConfig, TrustsTheListOfTheInstallationAndNobodyWithoutIt) {
  platform::TemporaryRoot root;
  // Counts the entries of the store that a call gives at that moment, so it can be asked before
  // and after the list exists.
  auto authorities = [] {
    return sk_X509_OBJECT_num(X509_STORE_get0_objects(builtin_roots().get()));
  };
  EXPECT_EQ(authorities(), 0U);

  std::filesystem::path list = paths::builtin_roots_path();
  std::filesystem::create_directories(list.parent_path());
  std::filesystem::copy(ROOTS_FILE, list);
  EXPECT_GT(authorities(), 100U);

  TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  auto server = co_await TestServer::start(&authority, "server");
  EXPECT_EQ(co_await connect(server.address(), owned_fips_client_config()), "not trusted");
  // The text now differs from the one last parsed, so the next call builds a new store. If the
  // kept store were not compared with the file, the connection below would still be refused.
  std::ofstream(list, std::ios::app) << std::ifstream(authority.certificate()).rdbuf();
  EXPECT_EQ(co_await connect(server.address(), owned_fips_client_config()), "connected");
}

namespace {

// Accepts one connection, shows `certificate` and signs with `key`.
Task<> serve(async::TcpListener* listener, X509* certificate, EVP_PKEY* key) {
  auto client = co_await listener->accept();
  // A descriptor of its own, which stays open whatever becomes of `client` and is closed at the
  // end of the handshake.
  int socket = dup(client->descriptor().get());
  // Clears O_NONBLOCK, so that SSL_accept waits for the client instead of returning early with a
  // request to try again.
  fcntl(socket, F_SETFL, 0);
  // The handshake blocks its thread, so it runs apart from the tasks; the client must be able to
  // go on meanwhile.
  co_await async::blocking([=] {
    // A method that signs is used in place of a plain private key, because BoringSSL refuses a key
    // that does not belong to the certificate, and this test needs just such a pair.
    static constexpr SSL_PRIVATE_KEY_METHOD method = {
        .sign = [](SSL* ssl, std::uint8_t* out, std::size_t* size, std::size_t room, std::uint16_t,
                   const std::uint8_t* in, std::size_t in_size) {
          bssl::ScopedEVP_MD_CTX signer;
          *size = room;
          // Signs with SHA-256 without looking at the negotiated algorithm, so this server suits
          // only keys for which SHA-256 is chosen.
          return EVP_DigestSignInit(signer.get(), nullptr, EVP_sha256(), nullptr,
                                    static_cast<EVP_PKEY*>(SSL_get_app_data(ssl))) &&
                         EVP_DigestSign(signer.get(), out, size, in, in_size)
                     ? ssl_private_key_success
                     : ssl_private_key_failure;
        }};
    bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
    SSL_CTX_use_certificate(context.get(), certificate);
    SSL_CTX_set_private_key_method(context.get(), &method);
    bssl::UniquePtr<SSL> ssl(SSL_new(context.get()));
    // The method has no state, so the key travels with the connection and the callback fetches it
    // from there.
    SSL_set_app_data(ssl.get(), key);
    SSL_set_fd(ssl.get(), socket);
    // The result is not looked at, since the test judges by what the client sees.
    SSL_accept(ssl.get());
    close(socket);
  });
}

}  // namespace

ASYNC_TEST_ON_THREADS(UnsafeConfig, TakesAnyCertificateButOnlyWithItsKey) {
  auto key = *cert_utils::KeyPair::generate(), other = *cert_utils::KeyPair::generate();
  auto certificate = *cert_utils::Certificate::create(key);
  auto listener = async::TcpListener::bind({ip::Address(127, 0, 0, 1), 0});
  auto address = *async::local_address(listener->descriptor());
  // Both rounds show the same certificate; only the signing key changes. The wrong one fails at
  // the signature, not at the certificate, hence "nothing in common".
  for (const auto& [signer, outcome] :
       {std::pair(key.to_boring(), "connected"), {other.to_boring(), "nothing in common"}}) {
    // Client and server must run together, as each waits for the other's messages. The name
    // "example.com" is passed to show that a mismatch does not matter here.
    auto [answer, served] =
        co_await async::join(connect(address, no_client_or_fips_validation_config(), "example.com"),
                             serve(&*listener, certificate.to_boring(), signer));
    EXPECT_EQ(answer, outcome);
  }
}
