/*
 * Tests TLS streams over TCP: the bytes they carry, the servers they refuse, the difference
 * between an end and a cut, and client certificates. Where a server has to prove itself, a
 * TestAuthority issues its certificate, a TestServer or TestService presents it, and the client's
 * context trusts either that authority or a stranger. The helpers turn failures into text, so that
 * one comparison covers both the answer and the reason for its absence.
 */
#include "tls/stream.h"

#include <openssl/pem.h>

#include "async/join.h"
#include "async/tcp.h"
#include "async/testing.h"
#include "async/time.h"
#include "error/io_error.h"
#include "tls/test_server.h"

using namespace std::chrono_literals;
using async::Task;
using tls::HandshakeError;
using tls::Stream;
using tls::TestAuthority;
using tls::TestServer;

namespace {

bssl::UniquePtr<SSL_CTX> context_that_trusts(const TestAuthority& authority) {
  bssl::UniquePtr<SSL_CTX> context(SSL_CTX_new(TLS_method()));
  // A new context does not verify servers by default, and the refusals tested below would then not
  // happen.
  SSL_CTX_set_verify(context.get(), SSL_VERIFY_PEER, nullptr);
  EXPECT_TRUE(
      SSL_CTX_load_verify_locations(context.get(), authority.certificate().c_str(), nullptr));
  return context;
}

// The TCP connection goes to `server` whatever `name` says, so a test can hold one server to
// several names. The name must be valid, as the result of parsing it is not checked.
Task<std::expected<Stream, HandshakeError>> connect(ip::SocketAddress server,
                                                    tls::ClientConfig config,
                                                    std::string name = "localhost",
                                                    std::vector<std::string> protocols = {}) {
  auto tcp = co_await async::TcpStream::connect(server);
  co_return co_await Stream::connect(std::move(config), *tls::ServerName::from_text(name),
                                     std::make_unique<async::TcpStream>(std::move(tcp).value()),
                                     std::move(protocols));
}

// Reads a known number of bytes and so need not wait for the stream to end.
Task<std::string> read_text(async::ByteReader* stream, std::size_t size) {
  std::string text(size, '\0');
  auto read = co_await stream->read_exact({reinterpret_cast<std::uint8_t*>(text.data()), size});
  co_return read ? text : "failed: " + error::IoError(read.error()).to_text();
}

}  // namespace

ASYNC_TEST_ON_THREADS(Stream, CarriesBytesBothWays) {
  TestAuthority authority;
  authority.issue("server", "DNS:localhost,IP:127.0.0.1");
  tls::ClientConfig config(context_that_trusts(authority));
  for (std::string version : {"-tls1_2", "-tls1_3"}) {
    auto server = co_await TestServer::start(&authority, "server", {version, "-alpn", "h2"});
    // With an address as the name, the certificate's IP entry has to match.
    auto stream = co_await connect(server.address(), config, "127.0.0.1", {"http/1.1", "h2"});
    CO_ASSERT(stream);
    // The client prefers http/1.1, but h2 is the only protocol that both sides have.
    EXPECT_EQ(stream->protocol(), "h2");
    EXPECT_EQ(stream->peer_certificates().size(), 1);

    // Long enough to fill the buffers on the way, so that writing has to wait for reading.
    std::string line(3'000'000, 'x');
    std::string expected = line;
    constexpr std::size_t width = 1000;
    // The server answers with each line reversed and its newline still last. In a line of 1000
    // bytes the 'a' at 0 thus returns at 998, and the newline stays at 999. There are 3000 such
    // lines.
    for (std::size_t at = 0; at < line.size(); at += width) {
      line[at] = 'a';
      line[at + width - 1] = '\n';
      expected[at + width - 2] = 'a';
      expected[at + width - 1] = '\n';
    }
    // Both run at once: if the answers were read only after all was written, the server could get
    // stuck on its answers and stop reading.
    auto [written, answer] =
        co_await async::join(stream->write_all(line), read_text(&*stream, line.size()));
    EXPECT_TRUE(written);
    // Compared as a bool, because EXPECT_EQ would print both long texts on failure.
    EXPECT_TRUE(answer == expected);

    // The server closes in return.
    EXPECT_TRUE(co_await stream->shutdown());
    std::uint8_t byte;
    // Zero bytes stand for a close_notify; a bare end of the TCP connection would be an error.
    EXPECT_EQ(co_await stream->read({&byte, 1}), 0);
  }
}

ASYNC_TEST_ON_THREADS(Stream, IsNotMadeWithWhomeverAnswers) {
  TestAuthority authority, stranger;
  authority.issue("server", "DNS:localhost");
  auto server = co_await TestServer::start(&authority, "server");
  tls::ClientConfig trusting(context_that_trusts(authority));
  // Shows that this server is accepted under the right name and roots, so the refusals below come
  // from what each case changes.
  EXPECT_TRUE(co_await connect(server.address(), trusting));

  // In turn: a host name that the certificate lacks, an address that it does not list although the
  // server is reached there, and roots that did not issue it.
  struct {
    tls::ClientConfig config;
    std::string name;
  } refused[] = {{trusting, "example.com"},
                 {trusting, "127.0.0.1"},
                 {tls::ClientConfig(context_that_trusts(stranger)), "localhost"}};
  for (auto& [config, name] : refused) {
    auto stream = co_await connect(server.address(), config, name);
    CO_ASSERT(!stream);
    EXPECT_EQ(stream.error().kind, HandshakeError::Kind::certificate) << stream.error().to_text();
  }
}

ASYNC_TEST_ON_THREADS(Stream, TellsWhenOnlyTheDatesOfACertificateAreWrong) {
  TestAuthority authority, stranger;
  authority.issue("server", "DNS:localhost");
  auto server = co_await TestServer::start(&authority, "server");
  // With the stranger's roots the dates are just as wrong, but the unknown issuer must be what is
  // reported, or the certificate would seem to need only another day.
  for (const auto* trusted : {&authority, &stranger}) {
    auto context = context_that_trusts(*trusted);
    // Moves the time of verification, not the computer's clock, to the start of 1970, before the
    // certificate becomes valid.
    X509_VERIFY_PARAM_set_time(SSL_CTX_get0_param(context.get()), 0);
    auto stream = co_await connect(server.address(), tls::ClientConfig(std::move(context)));
    CO_ASSERT(!stream);
    EXPECT_EQ(stream.error().kind, HandshakeError::Kind::certificate);
    EXPECT_EQ(stream.error().is_of_dates, trusted == &authority) << stream.error().to_text();
  }
}

namespace {

// Gives the handshake's error, the text up to a proper end, or "cut" when reading fails.
Task<std::string> read_all(ip::SocketAddress server, tls::ClientConfig config,
                           std::vector<std::string> protocols = {}) {
  auto stream = co_await connect(server, std::move(config), "localhost", std::move(protocols));
  if (!stream) co_return stream.error().to_text();
  co_return (co_await stream->read_to_end(1000)).value_or("cut");
}

// The service's side of a connection. It reports how many certificates the client sent and the
// protocol agreed on, as in "0 by h2", and shuts down so that read_all finds an end.
Task<> tell_certificates(Stream client) {
  auto count = std::to_string(client.peer_certificates().size());
  std::ignore = co_await client.write_all(count + " by " + std::string(client.protocol()));
  std::ignore = co_await client.shutdown();
}

}  // namespace

ASYNC_TEST_ON_THREADS(TestService, ServesClientsWithAndWithoutCertificate) {
  TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  authority.issue("client", "DNS:client");
  tls::TestService service(authority, "server", tell_certificates, {"h2", "http/1.1"});
  // The two sides list the protocols in opposite order, and the service's preference, h2, wins.
  EXPECT_EQ(co_await read_all(service.address(), tls::ClientConfig(context_that_trusts(authority)),
                              {"http/1.1", "h2"}),
            "0 by h2");
  auto certified = context_that_trusts(authority);
  // Here BoringSSL has the key itself and signs during the handshake, without a ClientCertificate.
  SSL_CTX_use_certificate_chain_file(certified.get(), authority.file("client.crt").c_str());
  SSL_CTX_use_PrivateKey_file(certified.get(), authority.file("client.key").c_str(),
                              SSL_FILETYPE_PEM);
  // No protocols are offered, so none is agreed on and nothing follows "by ".
  EXPECT_EQ(co_await read_all(service.address(), tls::ClientConfig(std::move(certified))), "1 by ");
}

// A connection that somebody cuts must not pass for one that has ended.
ASYNC_TEST_ON_THREADS(Stream, TellsAnEndFromACut) {
  TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  std::optional<TestServer> server = co_await TestServer::start(&authority, "server");
  auto stream =
      co_await connect(server->address(), tls::ClientConfig(context_that_trusts(authority)));
  CO_ASSERT(stream);
  EXPECT_TRUE(co_await stream->write_all("a\n"));
  // The answer shows that the connection worked in both directions before it is cut.
  EXPECT_EQ(co_await read_text(&*stream, 2), "a\n");
  // Destroying the server ends the connection without a close_notify.
  server.reset();
  std::uint8_t byte;
  auto read = co_await stream->read({&byte, 1});
  CO_ASSERT(!read);
  EXPECT_EQ(error::IoError(read.error()).kind(), error::IoKind::unexpected_end);
}

ASYNC_TEST_ON_THREADS(Stream, WaitsForTheServerAndGivesUpWithoutHarm) {
  // Port 0 lets the system choose a free port, which local_address then tells.
  auto listener = async::TcpListener::bind({ip::Address(127, 0, 0, 1), 0});
  auto address = async::local_address(listener->descriptor());
  auto tcp = co_await async::TcpStream::connect(*address);
  // Kept open but never written to, so the client's handshake is still waiting to receive when the
  // timeout comes.
  auto silent = co_await listener->accept();
  // Needs no roots, since no answer in this test gets as far as a certificate.
  tls::ClientConfig config(bssl::UniquePtr<SSL_CTX>(SSL_CTX_new(TLS_method())));
  auto connecting = Stream::connect(config, *tls::ServerName::from_text("localhost"),
                                    std::make_unique<async::TcpStream>(*std::move(tcp)));
  EXPECT_FALSE(co_await async::timeout(50ms, std::move(connecting)));

  // The length is given because the bytes contain zeros: read as a C string, the view would end
  // after three bytes.
  constexpr std::string_view close_notify("\x15\x03\x03\x00\x02\x01\x00", 7);
  // Text that is not TLS is a failure of the protocol, while a close_notify during the handshake
  // counts as the connection ending.
  for (auto [answer, kind] :
       {std::pair<std::string_view, HandshakeError::Kind>("HTTP/1.1 400 Bad Request\r\n\r\n",
                                                          HandshakeError::Kind::protocol),
        {close_notify, HandshakeError::Kind::transport}}) {
    tcp = co_await async::TcpStream::connect(*address);
    silent = co_await listener->accept();
    // Written before the client has begun its handshake; the bytes wait in the socket until it
    // reads.
    EXPECT_TRUE(co_await silent->write_all(answer));
    auto stream = co_await Stream::connect(config, *tls::ServerName::from_text("localhost"),
                                           std::make_unique<async::TcpStream>(*std::move(tcp)));
    CO_ASSERT(!stream);
    EXPECT_EQ(stream.error().kind, kind) << stream.error().to_text();
  }
}

namespace {

// A key in software that is used as one in hardware is.
class Identity final : public tls::ClientCertificate {
 public:
  explicit Identity(const std::string& name) {
    bssl::UniquePtr<BIO> certificate(BIO_new_file((name + ".crt").c_str(), "r"));
    bssl::UniquePtr<X509> x509(PEM_read_bio_X509(certificate.get(), nullptr, nullptr, nullptr));
    // Given a null pointer, i2d_X509 allocates the buffer itself, which OPENSSL_free has to
    // release after the copy.
    std::uint8_t* der = nullptr;
    int size = i2d_X509(x509.get(), &der);
    chain_.emplace_back(der, der + size);
    OPENSSL_free(der);
    bssl::UniquePtr<BIO> key(BIO_new_file((name + ".key").c_str(), "r"));
    key_.reset(PEM_read_bio_PrivateKey(key.get(), nullptr, nullptr, nullptr));
  }

  const std::vector<std::vector<std::uint8_t>>& chain() const override { return chain_; }
  // Has to match both the key in the file and the digest in sign(): ECDSA on P-256 with SHA-256.
  std::uint16_t algorithm() const override { return SSL_SIGN_ECDSA_SECP256R1_SHA256; }
  error::Result<std::vector<std::uint8_t>> sign(
      std::span<const std::uint8_t> message) const override {
    if (is_locked) return std::unexpected("the key is locked");
    bssl::ScopedEVP_MD_CTX signer;
    // EVP_PKEY_size is an upper limit. ECDSA signatures in DER vary in length, so the buffer is
    // cut to the real size after signing.
    std::vector<std::uint8_t> signature(EVP_PKEY_size(key_.get()));
    std::size_t size = signature.size();
    EVP_DigestSignInit(signer.get(), nullptr, EVP_sha256(), nullptr, key_.get());
    EVP_DigestSign(signer.get(), signature.data(), &size, message.data(), message.size());
    signature.resize(size);
    return signature;
  }

  // A plain bool that sign() may read on another thread, so the test changes it only between
  // handshakes.
  bool is_locked = false;

 private:
  std::vector<std::vector<std::uint8_t>> chain_;
  bssl::UniquePtr<EVP_PKEY> key_;
};

// The server's answer, or the reason why there is none.
Task<std::string> reversed_by(const TestServer* server, tls::ClientConfig config,
                              std::string line) {
  auto stream = co_await connect(server->address(), std::move(config));
  if (!stream) co_return stream.error().to_text();
  // In TLS 1.3 the client finishes before the server has judged its certificate, so a refusal may
  // first show after the handshake. The result of writing is ignored because read_text then
  // reports the failure.
  std::ignore = co_await stream->write_all(line);
  co_return co_await read_text(&*stream, line.size());
}

}  // namespace

ASYNC_TEST_ON_THREADS(Stream, PresentsTheClientsCertificate) {
  TestAuthority authority;
  authority.issue("server", "DNS:localhost");
  authority.issue("client", "DNS:client");
  auto identity = std::make_shared<Identity>(authority.file("client"));
  auto context = context_that_trusts(authority);
  // Done before the context goes into a ClientConfig, after which it must not change.
  tls::use_client_certificate(*context, identity);
  tls::ClientConfig config(std::move(context));

  for (std::string version : {"-tls1_2", "-tls1_3"}) {
    std::vector<std::string> arguments{
        version, "-Verify", "1", "-verify_return_error", "-CAfile", authority.certificate()};
    auto server = co_await TestServer::start(&authority, "server", arguments);
    EXPECT_EQ(co_await reversed_by(&server, config, "abc\n"), "cba\n");

    // The context shares this object, so the existing config is affected. The client fails before
    // it sends a signature, which is why both versions give the same text.
    identity->is_locked = true;
    EXPECT_EQ(co_await reversed_by(&server, config, "abc\n"),
              "TLS handshake failed: no client signature: the key is locked");
    identity->is_locked = false;

    // A server that does not take the key's signatures gets no certificate, and refuses.
    arguments.insert(arguments.end(), {"-client_sigalgs", "ECDSA+SHA384:RSA-PSS+SHA256"});
    // The key signs by ECDSA with SHA-256, and the list allows ECDSA only with SHA-384 and SHA-256
    // only with RSA-PSS.
    auto strict = co_await TestServer::start(&authority, "server", arguments);
    std::string refusal = co_await reversed_by(&strict, config, "abc\n");
    // Only the alert is looked for, since it may end either the handshake or the later read, with
    // different text around it.
    EXPECT_TRUE(refusal.contains("ALERT")) << refusal;
  }
}
