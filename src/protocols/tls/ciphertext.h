#pragma once

#include <openssl/bio.h>

#include <cstdint>
#include <optional>
#include <vector>

#include "async/byte_stream.h"

namespace tls {

// The buffers between BoringSSL and the stream that carries the connection: BoringSSL never waits
// for that stream, but reads what has come and leaves what is to go.
class Ciphertext {
 public:
  explicit Ciphertext(std::unique_ptr<async::ByteStream> transport)
      : transport_(std::move(transport)) {}
  Ciphertext(const Ciphertext&) = delete;

  // BoringSSL's view of this object, which must outlive it.
  bssl::UniquePtr<BIO> bio();

  // Receives more, or learns that there is none.
  std::optional<platform::Result<>> poll_receive(async::Waiter& waiter,
                                                 async::Context& context) noexcept;
  // Sends all that waits.
  std::optional<platform::Result<>> poll_send(async::Waiter& waiter,
                                              async::Context& context) noexcept;

  async::ByteStream& transport() { return *transport_; }

 private:
  static int read(BIO* bio, char* out, int size);
  static int write(BIO* bio, const char* bytes, int size);
  static long control(BIO* bio, int command, long argument, void* pointer);

  std::unique_ptr<async::ByteStream> transport_;
  std::vector<std::uint8_t> incoming_;
  std::size_t read_ = 0;  // of what has come
  bool has_ended_ = false;
  std::vector<std::uint8_t> outgoing_;
  std::size_t sent_ = 0;  // of what is to go
};

}  // namespace tls
