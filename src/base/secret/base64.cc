/*
 * Converts inside a Bytes buffer with room for the result, then builds the returned value from the
 * part that was filled.
 */
#include "secret/base64.h"

namespace secret {

Text to_base64(const Bytes& bytes, text::Base64 form) {
  Bytes room(text::encoded_size(bytes.reveal().size()));
  std::span characters(reinterpret_cast<char*>(room.reveal().data()), room.reveal().size());
  std::size_t size = text::encode_base64(bytes.reveal(), form, characters);
  return Text(std::string_view(characters.data(), size));
}

std::expected<Bytes, text::Base64Error> from_base64(const Text& text, text::Base64 form) {
  Bytes room(text::decoded_size(text.reveal().size()));
  auto size = text::decode_base64(text.reveal(), form, room.reveal());
  // The buffer is sized from the text's length alone; how many bytes really came out is known only
  // now.
  if (!size) return std::unexpected(size.error());
  return Bytes(room.reveal().first(*size));
}

}  // namespace secret
