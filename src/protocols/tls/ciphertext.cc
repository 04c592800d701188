/*
 * Lets a TLS library read and write memory through a BIO while the transport is polled separately.
 * poll_receive() fills incoming_, which read() drains; write() fills outgoing_, which poll_send()
 * drains. The BIO callbacks never touch the transport, so the caller has to poll when a read asks
 * for a retry or output has gathered.
 */
#include "tls/ciphertext.h"

#include <algorithm>

namespace tls {
namespace {

constexpr std::size_t record_size = 16384 + 256 + 5;

Ciphertext& owner_of(BIO* bio) { return *static_cast<Ciphertext*>(BIO_get_data(bio)); }

}  // namespace

bssl::UniquePtr<BIO> Ciphertext::bio() {
  static BIO_METHOD* const method = [] {
    BIO_METHOD* created = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "ciphertext");
    BIO_meth_set_read(created, read);
    BIO_meth_set_write(created, write);
    BIO_meth_set_ctrl(created, control);
    return created;
  }();
  bssl::UniquePtr<BIO> bio(BIO_new(method));
  // The BIO keeps a bare pointer, so this object must neither move nor go away while the BIO is in
  // use.
  BIO_set_data(bio.get(), this);
  BIO_set_init(bio.get(), 1);
  return bio;
}

int Ciphertext::read(BIO* bio, char* out, int size) {
  Ciphertext& self = owner_of(bio);
  BIO_clear_retry_flags(bio);
  std::size_t count = std::min(static_cast<std::size_t>(size), self.incoming_.size() - self.read_);
  // Running dry asks for a retry; after the end of the transport the same case returns 0.
  if (count == 0 && !self.has_ended_) {
    BIO_set_retry_read(bio);
    return -1;
  }
  std::copy_n(self.incoming_.begin() + static_cast<std::ptrdiff_t>(self.read_), count, out);
  self.read_ += count;
  return static_cast<int>(count);
}

int Ciphertext::write(BIO* bio, const char* bytes, int size) {
  Ciphertext& self = owner_of(bio);
  self.outgoing_.insert(self.outgoing_.end(), bytes, bytes + size);
  return size;
}

long Ciphertext::control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

std::optional<platform::Result<>> Ciphertext::poll_receive(async::Waiter& waiter,
                                                           async::Context& context) noexcept {
  if (read_ < incoming_.size() || has_ended_) return platform::Result<>();
  incoming_.resize(record_size);
  // Marks the whole buffer as read, so if the poll is pending or fails, read() finds no bytes that
  // were not received.
  read_ = record_size;
  auto count = transport_->poll_read(incoming_, waiter, context);
  if (!count) return std::nullopt;
  if (!*count) return std::unexpected(count->error());
  incoming_.resize(**count);
  read_ = 0;
  has_ended_ = **count == 0;
  return platform::Result<>();
}

std::optional<platform::Result<>> Ciphertext::poll_send(async::Waiter& waiter,
                                                        async::Context& context) noexcept {
  while (sent_ < outgoing_.size()) {
    auto count = transport_->poll_write(std::span(outgoing_).subspan(sent_), waiter, context);
    if (!count) return std::nullopt;
    if (!*count) return std::unexpected(count->error());
    // A partial write is kept in sent_: if 30 of 100 bytes went out before a pending poll, the
    // next call goes on at byte 30.
    sent_ += **count;
  }
  outgoing_.clear();
  sent_ = 0;
  // If the flush is pending, the next call finds nothing to write and comes straight back here.
  return transport_->poll_flush(waiter, context);
}

}  // namespace tls
