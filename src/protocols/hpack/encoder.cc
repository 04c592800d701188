/*
 * Writes header fields as HPACK representations and keeps the table in step with the peer's.
 * encode() announces pending size changes first, then writes the pseudo-headers, then the headers.
 * For each field write_field() chooses between an index, a literal that enters the table, and one
 * that does not. Each insertion here is matched by one in the peer's decoder, so the output of
 * every call has to be sent, and in order.
 */
#include "hpack/encoder.h"

#include <algorithm>
#include <utility>

#include "http/field_syntax.h"
#include "huffman/huffman.h"
#include "text/bytes.h"

namespace hpack {
namespace {

// Whatever the peer allows: the table is our memory, and is searched from end to end.
constexpr std::size_t largest_table = 65536;

constexpr std::string_view never_inserted[] = {
    ":path",    "age",       "authorization",     "content-length",
    "cookie",   "etag",      "if-modified-since", "if-none-match",
    "location", "set-cookie"};

// The first bits of a representation, and how many the integer after them has (section 6).
struct Prefix {
  unsigned pattern;
  unsigned bits;
};
constexpr Prefix indexed{0x80, 7};
constexpr Prefix with_indexing{0x40, 6};
constexpr Prefix size_update{0x20, 5};
constexpr Prefix never_indexed{0x10, 4};
constexpr Prefix without_indexing{0x00, 4};
constexpr Prefix coded_string{0x80, 7};

// 4096 with a prefix of 5 bits: 31 fills the prefix (3f), 4065 remains, and goes out as e1 and 1f,
// the low seven bits first. A value equal to the prefix's maximum still needs a closing byte: 31
// becomes 3f 00.
void write_integer(Prefix prefix, std::size_t value, std::string& out) {
  const std::size_t prefix_max = (1u << prefix.bits) - 1;
  out += static_cast<char>(prefix.pattern | std::min(value, prefix_max));
  if (value < prefix_max) return;
  for (value -= prefix_max; value >= 0x80; value >>= 7) out += static_cast<char>(value | 0x80);
  out += static_cast<char>(value);
}

void write_string(std::string_view text, std::string& out) {
  // A length of 0 without the Huffman bit.
  if (text.empty()) return out.push_back('\0');
  const std::size_t size = huffman::encoded_size(text);
  write_integer(coded_string, size, out);
  out.resize(out.size() + size);
  huffman::encode(text, text::writable_bytes_of(out).last(size));
}

void write_literal(Prefix prefix, std::size_t name_index, Field field, std::string& out) {
  write_integer(prefix, name_index, out);
  if (name_index == 0) write_string(field.name, out);
  write_string(field.value, out);
}

Prefix outside_the_table(bool is_sensitive) {
  return is_sensitive ? never_indexed : without_indexing;
}

}  // namespace

void Encoder::set_max_table_size(std::size_t size) {
  size = std::min(size, largest_table);
  // While a change is pending, even the present size has to be noted, since it may be the last of
  // several.
  if (!size_change_ && size == table_.max_size()) return;
  // 100, 0 and 4096 in a row leave 0 as the smallest and 4096 as the last.
  size_change_ = {size_change_ ? std::min(size_change_->smallest, size) : size, size};
}

void Encoder::encode(std::span<const Field> pseudo_headers, const http::HeaderMap& headers,
                     std::string& out) {
  write_size_updates(out);
  for (const Field& field : pseudo_headers) write_field(field, false, out);
  for (const auto& [name, values] : headers) {
    const std::size_t index = write_field({name, values[0].bytes()}, values[0].is_sensitive(), out);
    // Further values are not inserted, so the index that the first one got stays right for all of
    // them.
    for (const http::HeaderValue& value : std::span(values).subspan(1))
      write_literal(outside_the_table(value.is_sensitive()), index, {name, value.bytes()}, out);
  }
}

void Encoder::write_size_updates(std::string& out) {
  const auto change = std::exchange(size_change_, std::nullopt);
  if (!change) return;
  // A smallest size above the present one evicts nothing, and need not be told. If it equals the
  // last, one update says it all.
  if (change->smallest < change->last && change->smallest <= table_.max_size()) {
    table_.resize(change->smallest);
    write_integer(size_update, change->smallest, out);
  }
  table_.resize(change->last);
  write_integer(size_update, change->last, out);
}

std::size_t Encoder::write_field(Field field, bool is_sensitive, std::string& out) {
  Table::Match match = Table::find_static(field);
  // In a table of 4096 bytes the limit is 3072, counting the 32 bytes that HPACK adds to each
  // entry.
  const bool belongs_in_table = !match.has_value && field.size() * 4 <= table_.max_size() * 3 &&
                                std::ranges::count(never_inserted, field.name) == 0 &&
                                http::is_field_value(field.value);
  if (belongs_in_table) {
    const Table::Match dynamic = table_.find_dynamic(field);
    // A static match of the name alone gives way only to a dynamic match of the whole field.
    if (dynamic.has_value || match.index == 0) match = dynamic;
  }
  if (match.has_value) {
    write_integer(indexed, match.index, out);
  } else if (belongs_in_table && !is_sensitive) {
    write_literal(with_indexing, match.index, field, out);
    table_.insert(field);
    // The size limit above ensures that the field fitted, so the newest entry is this one and has
    // its name.
    return Table::newest;
  } else {
    write_literal(outside_the_table(is_sensitive), match.index, field, out);
  }
  return match.index;
}

}  // namespace hpack
