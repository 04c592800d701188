/*
 * Converts between bytes and Base64. Both directions push bits in at the low end of `bits` and
 * take them out from the top of the `pending` ones not yet used. to_base64() and from_base64()
 * make room for the largest result, have the span functions fill it and cut it to what was
 * written. Decoding checks the padding first, then each character, then the bits left over, and
 * reports the first error it meets.
 */
#include "text/base64.h"

#include <array>

namespace text {
namespace {

constexpr std::string_view standard_alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view url_alphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// Symbols have the values 0 to 63, so this cannot be one of them.
constexpr std::uint8_t no_symbol = 0xff;

// The value of every character, or no_symbol.
constexpr std::array<std::uint8_t, 256> values_of(std::string_view alphabet) {
  std::array<std::uint8_t, 256> values;
  values.fill(no_symbol);
  for (std::size_t i = 0; i < alphabet.size(); ++i) {
    values[static_cast<std::uint8_t>(alphabet[i])] = static_cast<std::uint8_t>(i);
  }
  return values;
}

constexpr auto standard_values = values_of(standard_alphabet);
constexpr auto url_values = values_of(url_alphabet);

// Takes the padding off `text`.
std::expected<std::string_view, Base64Error> symbols_of(std::string_view text, Base64 form) {
  // Padding is left on here, and decoding then refuses "=" as a character outside the alphabet.
  if (form == Base64::url) return text;
  std::string_view symbols = text;
  while (symbols.ends_with('=')) symbols.remove_suffix(1);
  // "Zg==" has four characters, two of them padding, and passes; "Z===" has one too many. "Zm9v"
  // needs none and passes as well.
  bool padded = text.size() % 4 == 0 && text.size() - symbols.size() <= 2;
  bool bare = text.size() == symbols.size();
  if (padded || (bare && form == Base64::optional_padding)) return symbols;
  return std::unexpected(Base64Error::invalid_padding);
}

}  // namespace

std::string_view to_text(Base64Error error) {
  switch (error) {
    case Base64Error::invalid_character:
      return "invalid Base64 character";
    case Base64Error::invalid_padding:
      return "invalid Base64 padding";
    case Base64Error::truncated:
      return "the Base64 text is cut off";
    case Base64Error::stray_bits:
      return "the last Base64 character has stray bits";
  }
  return "";
}

// `out` must have room for encoded_size(bytes.size()) characters; nothing here checks it.
std::size_t encode_base64(std::span<const std::uint8_t> bytes, Base64 form, std::span<char> out) {
  std::string_view alphabet = form == Base64::url ? url_alphabet : standard_alphabet;
  std::size_t written = 0;
  std::uint32_t bits = 0;
  int pending = 0;
  for (std::uint8_t byte : bytes) {
    bits = bits << 8 | byte;
    for (pending += 8; pending >= 6; pending -= 6) {
      // Older bits stay above the pending ones, and the mask drops them. For "f", 01100110, the
      // first six bits are 011001, or 25, which is "Z".
      out[written++] = alphabet[bits >> (pending - 6) & 63];
    }
  }
  // Fills the last symbol up with zero bits: the 10 left over from "f" becomes 100000, or 32,
  // which is "g". Padding then makes it "Zg==".
  if (pending > 0) out[written++] = alphabet[bits << (6 - pending) & 63];
  while (form != Base64::url && written % 4 != 0) out[written++] = '=';
  return written;
}

std::expected<std::size_t, Base64Error> decode_base64(std::string_view text, Base64 form,
                                                      std::span<std::uint8_t> out) {
  const auto& values = form == Base64::url ? url_values : standard_values;
  auto symbols = symbols_of(text, form);
  if (!symbols) return std::unexpected(symbols.error());
  std::size_t written = 0;
  std::uint32_t bits = 0;
  int pending = 0;
  for (char symbol : *symbols) {
    // The cast matters where char is signed: a byte from 0x80 up would otherwise be a negative
    // index.
    std::uint8_t value = values[static_cast<std::uint8_t>(symbol)];
    if (value == no_symbol) return std::unexpected(Base64Error::invalid_character);
    bits = bits << 6 | value;
    pending += 6;
    // One symbol has only six bits, so the first byte is complete with the second symbol. "Zg"
    // gives 011001 100000: the byte 01100110 and four bits left over.
    if (pending < 8) continue;
    pending -= 8;
    out[written++] = static_cast<std::uint8_t>(bits >> pending);
  }
  // Six bits left over mean a last group of a single symbol, as in "Zm9vY", which is too little
  // for a byte.
  if (pending == 6) return std::unexpected(Base64Error::truncated);
  // The encoder leaves these bits zero, so others are refused: "Zh" would give the same byte as
  // "Zg" but ends in 0001.
  if ((bits & ((1u << pending) - 1)) != 0) return std::unexpected(Base64Error::stray_bits);
  return written;
}

std::string to_base64(std::span<const std::uint8_t> bytes, Base64 form) {
  std::string text(encoded_size(bytes.size()), '\0');
  // The url form can be shorter than the room made for it: one byte reserves four characters and
  // writes two.
  text.resize(encode_base64(bytes, form, text));
  return text;
}

std::expected<std::vector<std::uint8_t>, Base64Error> from_base64(std::string_view text,
                                                                  Base64 form) {
  std::vector<std::uint8_t> bytes(decoded_size(text.size()));
  auto written = decode_base64(text, form, bytes);
  if (!written) return std::unexpected(written.error());
  bytes.resize(*written);
  return bytes;
}

}  // namespace text
