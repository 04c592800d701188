/*
 * Runs TLS over an asynchronous stream while BoringSSL itself touches only the buffers of
 * Ciphertext; the code around its calls moves those to and from the transport. A handshake loops
 * over a step, sending, and then receiving or signing, and a Stream exists only once that has
 * succeeded. Afterwards reading, writing, flushing and shutting down each lock the connection's
 * mutex for one poll. BoringSSL keeps its errors in a queue per thread, which is cleared before
 * each call whose result goes to SSL_get_error.
 */
#include "tls/stream.h"

#include <openssl/err.h>
#include <openssl/x509v3.h>

#include <mutex>

#include "async/blocking.h"
#include "crypto/error_stack.h"
#include "error/io_error.h"
#include "tls/ciphertext.h"
#include "tls/signing.h"

namespace tls {

using async::Context;
using async::Waiter;
using Kind = HandshakeError::Kind;

// One task may read while another writes, but BoringSSL serves one at a time.
struct Stream::Connection {
  Connection(SSL_CTX* context, std::unique_ptr<async::ByteStream> transport)
      : ciphertext(std::move(transport)), ssl(SSL_new(context)) {
    bssl::UniquePtr<BIO> bio = ciphertext.bio();
    // When both directions share one BIO, SSL_set_bio takes over a single reference, which is why
    // the pointer is released below and not freed.
    SSL_set_bio(ssl.get(), bio.get(), bio.get());
    std::ignore = bio.release();
    Signing::attach(*ssl, signing);
  }

  std::mutex mutex;
  Ciphertext ciphertext;
  Signing signing;
  // Declared last and so destroyed first: its BIO and its app data point to the members above.
  bssl::UniquePtr<SSL> ssl;
};

namespace {

// Sets the name that the server is told, and that its certificate must have. Contexts that check
// certificates in a way of their own ignore the latter.
bool expect(SSL& ssl, const ServerName& server) {
  X509_VERIFY_PARAM* wanted = SSL_get0_param(&ssl);
  // Only the certificate's alternative names count, not the common name in its subject.
  X509_VERIFY_PARAM_set_hostflags(wanted, X509_CHECK_FLAG_NEVER_CHECK_SUBJECT);
  // An address is checked but not sent, since the server name extension carries host names only.
  if (const auto& address = server.address())
    return X509_VERIFY_PARAM_set1_ip(wanted, address->bytes().data(), address->bytes().size());
  // "example.com." is checked and sent as "example.com", the form without the final dot that
  // certificates and the extension use.
  std::string name = server.to_text();
  if (name.ends_with('.')) name.pop_back();
  return X509_VERIFY_PARAM_set1_host(wanted, name.data(), name.size()) &&
         SSL_set_tlsext_host_name(&ssl, name.c_str());
}

// Builds the wire format of ALPN, a length byte before each name: {"h2", "http/1.1"} becomes 2,
// "h2", 8, "http/1.1". A name must therefore have 1 to 255 bytes.
bool offer(SSL& ssl, const std::vector<std::string>& protocols) {
  std::string list;
  for (const std::string& protocol : protocols)
    list += static_cast<char>(protocol.size()) + protocol;
  // Zero means success here, unlike in the calls above.
  return SSL_set_alpn_protos(&ssl, reinterpret_cast<const std::uint8_t*>(list.data()),
                             static_cast<unsigned>(list.size())) == 0;
}

HandshakeError failure_of(const SSL& ssl, int reason) {
  // The peer may close with a close_notify alert or without one.
  if (reason == SSL_ERROR_ZERO_RETURN || reason == SSL_ERROR_SYSCALL)
    return {Kind::transport, "the peer closed the connection"};
  // Peeked at and not fetched, so that the error is still in the queue when the stack is taken.
  bool is_refused = ERR_GET_REASON(ERR_peek_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED;
  std::string stack = crypto::ErrorStack::take().to_text();
  if (!is_refused) return {Kind::protocol, stack};
  // The queue says only that verification failed; this result says why, and two of its values
  // concern dates.
  const long why = SSL_get_verify_result(&ssl);
  return {
      .kind = Kind::certificate,
      .reason = X509_verify_cert_error_string(why),
      .is_of_dates = why == X509_V_ERR_CERT_NOT_YET_VALID || why == X509_V_ERR_CERT_HAS_EXPIRED};
}

// BoringSSL's reasons as error codes.
class Reasons final : public std::error_category {
 public:
  const char* name() const noexcept override { return "tls"; }
  // The value is BoringSSL's packed 32-bit error, kept as an int; the cast back restores its bits.
  std::string message(int value) const override {
    const char* reason = ERR_reason_error_string(static_cast<std::uint32_t>(value));
    return std::string("TLS failed: ") + (reason ? reason : "unknown reason");
  }
};
// Error codes hold a pointer to their category, so this object has to last as long as they do.
const Reasons reasons;

// Bytes that BoringSSL has moved, or why it has not: nothing when it wants to read more first.
std::optional<platform::Result<std::size_t>> outcome_of(const SSL& ssl, int result) {
  if (result > 0) return static_cast<std::size_t>(result);
  switch (SSL_get_error(&ssl, result)) {
    case SSL_ERROR_WANT_READ:
      return std::nullopt;
    // The peer has sent close_notify: a proper end, told as zero bytes.
    case SSL_ERROR_ZERO_RETURN:
      return 0;
    case SSL_ERROR_SYSCALL:
      return std::unexpected(error::IoKind::unexpected_end);
    default:
      return std::unexpected(std::error_code(static_cast<int>(ERR_get_error()), reasons));
  }
}

}  // namespace

std::string HandshakeError::to_text() const {
  switch (kind) {
    case Kind::transport:
      return "TLS handshake interrupted: " + reason;
    case Kind::protocol:
      return "TLS handshake failed: " + reason;
    case Kind::certificate:
      return "TLS handshake failed: invalid peer certificate: " + reason;
  }
  return reason;
}

async::Task<std::expected<Stream, HandshakeError>> Stream::connect(
    ClientConfig config, ServerName server, std::unique_ptr<async::ByteStream> transport,
    std::vector<std::string> protocols) {
  // On the heap, because the BIO and the app data point into the connection, which must keep its
  // address when a Stream is moved.
  auto connection = std::make_unique<Connection>(config.context(), std::move(transport));
  SSL& ssl = *connection->ssl;
  SSL_set_connect_state(&ssl);
  // Nothing has been sent yet. SSL_ERROR_SSL makes failure_of look for the cause in the error
  // queue.
  if (!expect(ssl, server) || !offer(ssl, protocols))
    co_return std::unexpected(failure_of(ssl, SSL_ERROR_SSL));
  co_return co_await shake_hands(std::move(connection));
}

async::Task<std::expected<Stream, HandshakeError>> Stream::accept(
    bssl::UniquePtr<SSL_CTX> context, std::unique_ptr<async::ByteStream> transport) {
  // SSL_new takes its own reference, so the connection does not depend on `context` afterwards.
  auto connection = std::make_unique<Connection>(context.get(), std::move(transport));
  SSL_set_accept_state(connection->ssl.get());
  co_return co_await shake_hands(std::move(connection));
}

// Each round takes BoringSSL as far as it gets, sends what it has left, and supplies what it
// lacks: more input or a signature.
async::Task<std::expected<Stream, HandshakeError>> Stream::shake_hands(
    std::unique_ptr<Connection> connection) {
  SSL& ssl = *connection->ssl;
  Ciphertext& ciphertext = connection->ciphertext;
  Signing& signing = connection->signing;
  for (;;) {
    ERR_clear_error();
    int result = SSL_do_handshake(&ssl);
    int reason = SSL_get_error(&ssl, result);
    // Filled in before the next co_await, since the error queue belongs to this thread and the
    // coroutine may continue on another.
    std::optional<HandshakeError> failure;
    if (result != 1 && reason != SSL_ERROR_WANT_READ &&
        reason != SSL_ERROR_WANT_PRIVATE_KEY_OPERATION)
      failure = failure_of(ssl, reason);

    // Sent even if the handshake has failed, so that the server is told why.
    platform::Result<> moved = co_await async::polled(
        [&](Waiter& waiter, Context& context) { return ciphertext.poll_send(waiter, context); });
    // Goes before a failure to send, which would hide the real cause.
    if (failure) co_return std::unexpected(*std::move(failure));
    // BoringSSL can be done while its last message still waits, as the client's does in TLS 1.3,
    // so success also needs the sending to have worked.
    if (moved && result == 1) co_return Stream(std::move(connection));

    if (moved && reason == SSL_ERROR_WANT_READ) {
      moved = co_await async::polled([&](Waiter& waiter, Context& context) {
        return ciphertext.poll_receive(waiter, context);
      });
    }
    // Holds the outcome of receiving if that was needed, otherwise that of sending.
    if (!moved) {
      co_return std::unexpected(
          HandshakeError{Kind::transport, error::IoError(moved.error()).to_text()});
    }
    if (reason == SSL_ERROR_WANT_PRIVATE_KEY_OPERATION) {
      // The closure owns the message and a share of the certificate, so signing needs nothing of
      // the connection while this coroutine is suspended.
      signing.signature = co_await async::blocking(
          [certificate = signing.certificate, message = std::move(signing.message)] {
            return certificate->sign(message);
          });
      // A good signature stays where it is, and the next round's SSL_do_handshake collects it
      // through finish_signature.
      if (!*signing.signature) {
        co_return std::unexpected(HandshakeError{
            Kind::protocol, "no client signature: " + signing.signature->error().to_text()});
      }
    }
  }
}

Stream::Stream(std::unique_ptr<Connection> connection) : connection_(std::move(connection)) {}
// Defaulted here and not in the header, because destroying the unique_ptr needs the complete
// Connection.
Stream::Stream(Stream&&) noexcept = default;
Stream& Stream::operator=(Stream&&) noexcept = default;
Stream::~Stream() = default;

std::string_view Stream::protocol() const {
  const std::uint8_t* name = nullptr;
  unsigned size = 0;
  // The name stays in the connection's memory, so the view returned must not outlive the stream.
  SSL_get0_alpn_selected(connection_->ssl.get(), &name, &size);
  return {reinterpret_cast<const char*>(name), size};
}

std::vector<std::vector<std::uint8_t>> Stream::peer_certificates() const {
  std::vector<std::vector<std::uint8_t>> certificates;
  const auto* chain = SSL_get0_peer_certificates(connection_->ssl.get());
  // A peer without certificates leaves the chain null, which counts as zero entries.
  for (std::size_t i = 0; i < sk_CRYPTO_BUFFER_num(chain); ++i) {
    const CRYPTO_BUFFER* der = sk_CRYPTO_BUFFER_value(chain, i);
    certificates.emplace_back(CRYPTO_BUFFER_data(der),
                              CRYPTO_BUFFER_data(der) + CRYPTO_BUFFER_len(der));
  }
  return certificates;
}

const SSL& Stream::ssl() const { return *connection_->ssl; }

std::optional<platform::Result<std::size_t>> Stream::poll_source(std::span<std::uint8_t> buffer,
                                                                 Waiter& waiter,
                                                                 Context& context) noexcept {
  if (buffer.empty()) return 0;
  std::lock_guard lock(connection_->mutex);
  for (;;) {
    ERR_clear_error();
    auto size = static_cast<int>(std::min<std::size_t>(buffer.size(), INT_MAX));
    SSL& ssl = *connection_->ssl;
    // One arrival need not complete a record: if a record comes in three pieces, SSL_read yields
    // nothing until the third has been received.
    if (auto read = outcome_of(ssl, SSL_read(&ssl, buffer.data(), size))) return read;
    auto received = connection_->ciphertext.poll_receive(waiter, context);
    if (!received) return std::nullopt;
    if (!*received) return std::unexpected(received->error());
  }
}

std::optional<platform::Result<std::size_t>> Stream::poll_write(std::span<const std::uint8_t> bytes,
                                                                Waiter& waiter,
                                                                Context& context) noexcept {
  std::lock_guard lock(connection_->mutex);
  // What earlier calls left goes first, so the buffer does not grow with each write while the
  // transport is slow.
  auto sent = connection_->ciphertext.poll_send(waiter, context);
  if (!sent) return std::nullopt;
  if (!*sent) return std::unexpected(sent->error());
  if (bytes.empty()) return 0;
  ERR_clear_error();
  // Takes one record's worth at most: 40000 bytes need three calls, of 16384, 16384 and 7232.
  auto size = static_cast<int>(std::min<std::size_t>(bytes.size(), SSL3_RT_MAX_PLAIN_LENGTH));
  SSL& ssl = *connection_->ssl;
  // Success means that the bytes are encrypted and buffered; the next write, flush or shutdown
  // sends them.
  return outcome_of(ssl, SSL_write(&ssl, bytes.data(), size));
}

std::optional<platform::Result<>> Stream::poll_flush(Waiter& waiter, Context& context) noexcept {
  std::lock_guard lock(connection_->mutex);
  return connection_->ciphertext.poll_send(waiter, context);
}

std::optional<platform::Result<>> Stream::poll_shutdown(Waiter& waiter, Context& context) noexcept {
  std::lock_guard lock(connection_->mutex);
  SSL& ssl = *connection_->ssl;
  ERR_clear_error();
  // This method is polled again after a wait, and a second SSL_shutdown would go on to look for
  // the peer's close_notify.
  if (!(SSL_get_shutdown(&ssl) & SSL_SENT_SHUTDOWN)) SSL_shutdown(&ssl);
  auto sent = connection_->ciphertext.poll_send(waiter, context);
  // The transport stays open until close_notify has left, or the peer would take the end for a
  // cut.
  if (!sent || !*sent) return sent;
  return connection_->ciphertext.transport().poll_shutdown(waiter, context);
}

}  // namespace tls
