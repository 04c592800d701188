#pragma once

#include <expected>
#include <memory>
#include <string>
#include <vector>

#include "async/byte_stream.h"
#include "tls/client_config.h"
#include "tls/handshake_error.h"
#include "tls/server_name.h"

namespace tls {

// The client's end of an encrypted connection over any stream.
//
//   auto tcp = co_await async::TcpStream::connect(address);
//   auto stream = co_await tls::Stream::connect(
//       config, *tls::ServerName::from_text("example.com"),
//       std::make_unique<async::TcpStream>(std::move(*tcp)), {"h2", "http/1.1"});
//
// A peer that ends the connection without saying so may have been cut off by somebody else: reading
// then fails with error::IoKind::unexpected_end. Other failures of the protocol, the peer's alerts
// among them, have BoringSSL's reason for their message.
class Stream final : public async::ByteStream {
 public:
  // `protocols` are offered in this order (ALPN).
  static async::Task<std::expected<Stream, HandshakeError>> connect(
      ClientConfig config, ServerName server, std::unique_ptr<async::ByteStream> transport,
      std::vector<std::string> protocols = {});

  // The server's end, by a context that has its certificate.
  static async::Task<std::expected<Stream, HandshakeError>> accept(
      bssl::UniquePtr<SSL_CTX> context, std::unique_ptr<async::ByteStream> transport);

  Stream(Stream&&) noexcept;
  Stream& operator=(Stream&&) noexcept;
  ~Stream() override;

  // The results of the handshake.
  std::string_view protocol() const;  // empty when none was agreed on
  std::vector<std::vector<std::uint8_t>> peer_certificates() const;  // DER, the server's own first
  const SSL& ssl() const;  // for versions, ciphers and groups; the connection itself is in use

  std::optional<platform::Result<std::size_t>> poll_write(
      std::span<const std::uint8_t> bytes, async::Waiter& waiter,
      async::Context& context) noexcept override;
  std::optional<platform::Result<>> poll_flush(async::Waiter& waiter,
                                               async::Context& context) noexcept override;
  std::optional<platform::Result<>> poll_shutdown(async::Waiter& waiter,
                                                  async::Context& context) noexcept override;

 private:
  struct Connection;

  explicit Stream(std::unique_ptr<Connection> connection);
  static async::Task<std::expected<Stream, HandshakeError>> shake_hands(
      std::unique_ptr<Connection> connection);
  std::optional<platform::Result<std::size_t>> poll_source(
      std::span<std::uint8_t> buffer, async::Waiter& waiter,
      async::Context& context) noexcept override;

  std::unique_ptr<Connection> connection_;
};

}  // namespace tls
