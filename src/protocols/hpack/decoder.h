#pragma once

#include <cstdint>
#include <expected>
#include <span>

#include "hpack/table.h"

namespace hpack {

enum class DecoderError : std::uint8_t {
  NeedMore,  // the input ends inside a representation
  InvalidTableIndex,
  InvalidHuffmanCode,
  InvalidUtf8,  // a name or a value that HTTP does not allow
  InvalidStatusCode,
  InvalidPseudoheader,
  InvalidMaxDynamicSize,
  IntegerOverflow,
};
std::string_view to_text(DecoderError error);

// Reads the header blocks of one connection, in their order (RFC 7541). A block may come in
// fragments that are cut anywhere. After any failure but NeedMore the connection is lost.
class Decoder {
 public:
  using Input = std::span<const std::uint8_t>;

  // The peer has acknowledged SETTINGS_HEADER_TABLE_SIZE: it may ask for a table of this size.
  void queue_size_update(std::size_t size);

  // Size updates may stand only before the first field that follows.
  void begin_fragment();

  // Takes the next field from `input`; none when that is used up. The field stays until the next
  // call, if the input does. With NeedMore, `input` begins with the unfinished representation.
  std::expected<std::optional<Field>, DecoderError> next(Input& input);

 private:
  std::expected<Field, DecoderError> take_field(Input& input);
  std::expected<Field, DecoderError> take_literal(Input& input, unsigned prefix_bits);

  Table table_;
  std::size_t size_bound_ = default_table_size;
  std::optional<std::size_t> queued_bound_;
  bool allows_size_update_ = true;
  std::string name_;  // of the last literal, unless it stands in the input
  std::string value_;
};

}  // namespace hpack
