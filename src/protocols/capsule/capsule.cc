/*
 * Writes capsule headers and finds capsules in a stream that arrives in pieces. Reader keeps
 * unread bytes between begin_ and end_ of one fixed buffer: room() moves them to the front, add()
 * extends them, and next() takes capsules off. A value is handed out as a view into that buffer
 * and skipped by the following next().
 */
#include "capsule/capsule.h"

#include <algorithm>
#include <cstring>

#include "octets/octets.h"

namespace capsule {
namespace {

constexpr std::size_t least_room = 65536;

}  // namespace

Bytes Header::put_in_buf(std::array<std::uint8_t, max_size>& buffer) const {
  octets::ByteWriter writer(buffer);
  // value() throws for a number that does not fit a varint. Two varints of at most eight bytes
  // fill max_size exactly.
  writer.put_varint(type).value();
  writer.put_varint(length).value();
  return writer.consumed();
}

std::optional<Header> Header::read_from_buf(Bytes& bytes) {
  octets::ByteReader reader(bytes);
  const auto type = reader.get_varint();
  if (!type) return std::nullopt;
  const auto length = reader.get_varint();
  if (!length) return std::nullopt;
  // `bytes` moves only when both numbers were read, so a partial header can be tried again later.
  bytes = reader.as_ref();
  return Header{*type, *length};
}

Reader::Reader(std::size_t largest_value)
    : largest_value_(largest_value), buffer_(Header::max_size + largest_value + least_room) {}

std::optional<Capsule> Reader::next() {
  // Skips what is left of the last capsule. If 100 bytes are to go and 30 have arrived, 70 remain
  // for later calls.
  const std::size_t discarded = std::min<std::uint64_t>(to_discard_, end_ - begin_);
  begin_ += discarded;
  to_discard_ -= discarded;

  Bytes rest = unread();
  const auto header = Header::read_from_buf(rest);
  if (!header) return std::nullopt;
  const bool is_kept = header->length <= largest_value_;
  if (is_kept && rest.size() < header->length) return std::nullopt;
  // `rest` now starts behind the header, so its size gives the place of the value.
  begin_ = end_ - rest.size();
  to_discard_ = header->length;  // also a kept value, when the caller is done with it
  if (!is_kept) return Capsule{*header, std::nullopt};
  return Capsule{*header, rest.first(header->length)};
}

std::span<std::uint8_t> Reader::room() {
  // After next() has found nothing, less than a header and a largest value is unread, which leaves
  // at least least_room bytes free.
  std::memmove(buffer_.data(), buffer_.data() + begin_, end_ - begin_);
  end_ -= begin_;
  begin_ = 0;
  return std::span(buffer_).subspan(end_);
}

error::IoResult<> Reader::finish() const {
  Bytes rest = unread();
  if (rest.empty() && to_discard_ == 0) return {};
  const bool has_header = to_discard_ > 0 || Header::read_from_buf(rest);
  return std::unexpected(
      error::IoError(error::IoKind::unexpected_end,
                     has_header ? "incomplete capsule payload" : "incomplete capsule header"));
}

}  // namespace capsule
