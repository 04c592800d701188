/*
 * Reads and writes big-endian numbers and names, following and producing the pointers that shorten
 * names. Reader keeps a position that never passes the end, and all its reads go through take(),
 * where running out of bytes is noticed. Writer appends to bytes and remembers where it wrote the
 * endings of names, so that later ones can point there.
 */
#include "dns/wire.h"

#include <algorithm>
#include <span>

namespace dns {
namespace {

constexpr std::uint16_t pointer_mark = 0xc000;  // RFC 1035, 4.1.4
// A pointer has 14 bits for the offset.
constexpr std::size_t pointer_reach = 0x4000;
// A name has no more labels than this, and a pointer to a pointer saves nothing.
constexpr int most_pointers = 127;

}  // namespace

void Reader::fail(WireError error) {
  if (!failure_) failure_ = error;
  // At the end of the bytes, later reads find nothing, and loops over rest() stop.
  position_ = bytes_.size();
}

std::string_view Reader::take(std::size_t count) {
  // Subtracting cannot wrap around, whereas position_ + count could.
  if (count > bytes_.size() - position_) {
    fail(WireError::cut_short);
    return {};
  }
  position_ += count;
  return bytes_.substr(position_ - count, count);
}

std::uint32_t Reader::number(std::size_t size) {
  std::uint32_t value = 0;
  // Without the cast a signed char such as 0xff would spread its sign over the whole value.
  for (char byte : take(size)) value = value << 8 | static_cast<std::uint8_t>(byte);
  return value;
}

Name Reader::name() {
  std::array<char, longest_name> labels;
  std::size_t size = 0;
  std::size_t run_start = position_;  // pointers lead before it, and so cannot form a loop
  std::size_t behind_name = 0;
  int pointers = 0;

  // Ends at the root's zero byte, and also after a failure, when byte() returns zero.
  while (std::uint8_t length = byte()) {
    if (length <= longest_label) {
      if (size + 1 + length >= longest_name) {
        fail(WireError::bad_name);
        break;
      }
      labels[size] = static_cast<char>(length);
      size += 1 + take(length).copy(&labels[size + 1], length);
      continue;
    }
    auto pointer = static_cast<std::uint16_t>(length << 8 | byte());
    std::size_t target = pointer % pointer_reach;
    // c00c gives the offset 12. Lengths from 0x40 to 0xbf are neither label nor pointer and are
    // refused here.
    if (failure_ || pointer < pointer_mark || target >= run_start || pointers == most_pointers) {
      fail(WireError::bad_name);
      break;
    }
    // In the message the name ends behind its first pointer, wherever that and later ones lead, so
    // reading resumes there.
    if (pointers++ == 0) behind_name = position_;
    position_ = run_start = target;
  }

  Name name;
  if (failure_) return name;
  if (pointers > 0) position_ = behind_name;
  name.labels_.assign(labels.data(), size);
  return name;
}

void Writer::u16(std::uint16_t value) {
  byte(static_cast<std::uint8_t>(value >> 8));
  byte(static_cast<std::uint8_t>(value));
}

void Writer::u32(std::uint32_t value) {
  u16(static_cast<std::uint16_t>(value >> 16));
  u16(static_cast<std::uint16_t>(value));
}

// Both bytes must have been written already.
void Writer::overwrite_u16(std::size_t position, std::uint16_t value) {
  bytes[position] = static_cast<char>(value >> 8);
  bytes[position + 1] = static_cast<char>(value);
}

void Writer::name(const Name& name) {
  bytes += name.labels();
  byte(0);
}

void Writer::compressed_name(std::string_view labels) {
  for (; !labels.empty(); labels = without_first_label(labels)) {
    for (const Ending& ending : std::span(endings_).first(ending_count_)) {
      if (std::string_view(ending.labels, ending.size) == labels)
        return u16(pointer_mark | ending.position);
    }
    // Endings at 0x4000 or later are not kept, as no pointer could reach them.
    if (ending_count_ < endings_.size() && bytes.size() < pointer_reach) {
      endings_[ending_count_++] = {labels.data(), static_cast<std::uint8_t>(labels.size()),
                                   static_cast<std::uint16_t>(bytes.size())};
    }
    bytes += first_label(labels);
  }
  byte(0);
}

}  // namespace dns
