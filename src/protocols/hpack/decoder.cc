/*
 * Turns the bytes of header blocks into fields. next() first applies any table size updates, then
 * take_field() either looks a whole field up in the table or has take_literal() read one, which
 * check() must pass before it can be inserted. The table carries over from block to block, so
 * blocks must come in order and none may be left out. Returned fields are views into the input,
 * the table or the two string buffers, which is why the next call may end their life.
 */
#include "hpack/decoder.h"

#include <algorithm>
#include <utility>

#include "error/try.h"
#include "http/field_syntax.h"
#include "http/method.h"
#include "http/status.h"
#include "huffman/huffman.h"
#include "text/bytes.h"
#include "text/enum_table.h"
#include "text/utf8.h"

namespace hpack {
namespace {

using enum DecoderError;
using Input = Decoder::Input;
template <class T>
using Decoded = std::expected<T, DecoderError>;

// Section 5.1. `input` is not empty.
Decoded<std::size_t> take_integer(Input& input, unsigned prefix_bits) {
  const std::size_t prefix_max = (1u << prefix_bits) - 1;
  std::size_t value = input[0] & prefix_max;
  std::size_t size = 1;
  for (bool goes_on = value == prefix_max; goes_on; ++size) {
    // At most four bytes may follow the prefix. This test comes before the one for NeedMore, so
    // that a fourth one that still announces another is refused at once instead of waiting for
    // more input.
    if (size == 5) return std::unexpected(IntegerOverflow);
    if (size == input.size()) return std::unexpected(NeedMore);
    // Seven bits a byte, lowest first: 3f e2 1f with a prefix of 5 bits is 31 + 98 + (31 << 7) =
    // 4097.
    value += std::size_t{input[size] & 0x7fu} << (7 * (size - 1));
    goes_on = input[size] & 0x80;
  }
  // Moved only on success, so after a failure the caller still has the whole integer.
  input = input.subspan(size);
  return value;
}

// Section 5.2.
Decoded<std::string_view> take_string(Input& input, std::string& storage) {
  if (input.empty()) return std::unexpected(NeedMore);
  const bool is_coded = input[0] & 0x80;
  const std::size_t size = TRY(take_integer(input, 7));
  if (size > input.size()) return std::unexpected(NeedMore);
  const Input bytes = input.first(size);
  input = input.subspan(size);
  // A plain string stays a view into the input; `storage` is written only for a coded one.
  if (!is_coded) return text::characters_of(bytes);
  storage.clear();
  if (!huffman::decode(bytes, storage)) return std::unexpected(InvalidHuffmanCode);
  return storage;
}

bool is_lower_case_token(std::string_view name) {
  return http::is_token(name) &&
         std::ranges::none_of(name, [](char c) { return c >= 'A' && c <= 'Z'; });
}

// A name from the table is not tested again: it is either static or passed this check before it
// was inserted.
Decoded<void> check(Field field, bool has_indexed_name) {
  const std::string_view name = field.name;
  const std::string_view value = field.value;
  bool is_valid = false;
  if (!name.starts_with(':')) {
    is_valid = (has_indexed_name || is_lower_case_token(name)) && http::is_field_value(value);
  } else if (name == ":status") {
    is_valid = http::StatusCode::from_text(value).has_value();
    // Only a name taken from the table gets this error; a `:status` spelled out with a bad value
    // ends in InvalidUtf8 below.
    if (!is_valid && has_indexed_name) return std::unexpected(InvalidStatusCode);
  } else if (name == ":method") {
    is_valid = http::Method::from_text(value).has_value();
  } else if (name == ":authority" || name == ":scheme" || name == ":path" || name == ":protocol") {
    is_valid = text::is_utf8(value) && http::is_field_value(value);
  } else {
    return std::unexpected(InvalidPseudoheader);
  }
  if (!is_valid) return std::unexpected(InvalidUtf8);
  return {};
}

}  // namespace

std::string_view to_text(DecoderError error) {
  constexpr text::EnumTable<DecoderError> names{
      {"NeedMore", "InvalidTableIndex", "InvalidHuffmanCode", "InvalidUtf8", "InvalidStatusCode",
       "InvalidPseudoheader", "InvalidMaxDynamicSize", "IntegerOverflow"}};
  return names[error];
}

void Decoder::queue_size_update(std::size_t size) {
  queued_bound_ = std::max(size, queued_bound_.value_or(0));
}

void Decoder::begin_fragment() {
  // A queued bound is taken up once; without one the old bound stays in force.
  if (auto bound = std::exchange(queued_bound_, std::nullopt)) size_bound_ = *bound;
  allows_size_update_ = true;
}

Decoded<std::optional<Field>> Decoder::next(Input& input) {
  while (!input.empty() && (input[0] & 0xe0) == 0x20) {  // section 6.3
    if (!allows_size_update_) return std::unexpected(InvalidMaxDynamicSize);
    const std::size_t size = TRY(take_integer(input, 5));
    if (size > size_bound_) return std::unexpected(InvalidMaxDynamicSize);
    table_.resize(size);
  }
  if (input.empty()) return std::nullopt;
  // The peer has passed over our wish for a smaller table (RFC 9113, section 4.3.1).
  if (table_.size() > size_bound_) return std::unexpected(InvalidMaxDynamicSize);
  // Works on a copy, so that on NeedMore `input` still begins with this representation. Size
  // updates before it are already applied and consumed.
  Input rest = input;
  const Field field = TRY(take_field(rest));
  input = rest;
  allows_size_update_ = false;
  return field;
}

Decoded<Field> Decoder::take_field(Input& input) {
  if (input[0] & 0x80) {  // section 6.1
    auto field = table_.at(TRY(take_integer(input, 7)));
    if (!field) return std::unexpected(InvalidTableIndex);
    return *field;
  }
  // The bit 0x20 cannot be set here, as next() has consumed the size updates. Both remaining kinds
  // have a prefix of 4 bits and differ only in 0x10, which is not looked at.
  if (!(input[0] & 0x40)) return take_literal(input, 4);  // sections 6.2.2 and 6.2.3
  const Field field = TRY(take_literal(input, 6));        // section 6.2.1
  table_.insert(field);
  return field;
}

Decoded<Field> Decoder::take_literal(Input& input, unsigned prefix_bits) {
  const std::size_t index = TRY(take_integer(input, prefix_bits));
  Field field;
  // Index 0 means that the name follows as a string of its own.
  if (index == 0) {
    field.name = TRY(take_string(input, name_));
  } else if (auto entry = table_.at(index)) {
    // The entry may have to make room for this very field.
    field.name = index < Table::newest ? entry->name : std::string_view(name_.assign(entry->name));
  } else {
    return std::unexpected(InvalidTableIndex);
  }
  field.value = TRY(take_string(input, value_));
  TRY(check(field, index != 0));
  return field;
}

}  // namespace hpack
