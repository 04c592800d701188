/*
 * Puts a 16-bit length before a message, and reads a message back in two exact reads that share
 * one buffer, first for the length and then for the content.
 */
#include "dns/framing.h"

#include "dns/wire.h"
#include "error/try.h"
#include "text/bytes.h"

namespace dns {

std::string framed(std::string_view message) {
  Writer writer;
  writer.u16(static_cast<std::uint16_t>(message.size()));
  return std::move(writer.bytes += message);
}

async::Task<platform::Result<std::string>> read_framed(async::ByteReader* stream) {
  std::string bytes(2, '\0');
  CO_TRY(co_await stream->read_exact(text::writable_bytes_of(bytes)));
  bytes.resize(Reader(bytes).u16());
  CO_TRY(co_await stream->read_exact(text::writable_bytes_of(bytes)));
  co_return bytes;
}

}  // namespace dns
