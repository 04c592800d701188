#include "text/utf8.h"

#include <cstdint>
#include <cstring>

namespace text {
namespace {

std::uint8_t byte_at(std::string_view bytes, std::size_t i) {
  return static_cast<std::uint8_t>(bytes[i]);
}

struct Sequence {
  std::size_t size;  // of the character, or of the part of one that is replaced as a whole
  bool valid;
};

// The first character of `bytes`, which must not be empty.
Sequence first_sequence(std::string_view bytes) {
  std::uint8_t lead = byte_at(bytes, 0);
  if (lead < 0x80) return {1, true};
  if (lead < 0xc2 || lead > 0xf4) return {1, false};
  std::size_t size = lead < 0xe0 ? 2 : lead < 0xf0 ? 3 : 4;

  // The second byte's range rules out overlong forms, surrogates and what lies above U+10FFFF.
  std::uint8_t lowest = lead == 0xe0 ? 0xa0 : lead == 0xf0 ? 0x90 : 0x80;
  std::uint8_t highest = lead == 0xed ? 0x9f : lead == 0xf4 ? 0x8f : 0xbf;
  for (std::size_t i = 1; i < size; ++i) {
    if (i == bytes.size() || byte_at(bytes, i) < lowest || byte_at(bytes, i) > highest) {
      return {i, false};
    }
    lowest = 0x80;
    highest = 0xbf;
  }
  return {size, true};
}

// The size of the longest UTF-8 text at the start of `bytes`.
std::size_t valid_size(std::string_view bytes) {
  std::size_t at = 0;
  while (at < bytes.size()) {
    std::uint64_t eight;
    if (bytes.size() - at >= sizeof eight) {
      std::memcpy(&eight, bytes.data() + at, sizeof eight);
      if ((eight & 0x8080808080808080) == 0) {
        at += sizeof eight;
        continue;
      }
    }
    Sequence sequence = first_sequence(bytes.substr(at));
    if (!sequence.valid) break;
    at += sequence.size;
  }
  return at;
}

}  // namespace

std::size_t character_size(std::string_view bytes) {
  Sequence first = first_sequence(bytes);
  return first.valid ? first.size : 0;
}

char32_t code_point(std::string_view character) {
  std::uint8_t lead = byte_at(character, 0);
  char32_t code = character.size() == 1 ? lead : lead & (0x7f >> character.size());
  for (std::size_t i = 1; i < character.size(); ++i)
    code = code << 6 | (byte_at(character, i) & 0x3f);
  return code;
}

bool is_utf8(std::string_view bytes) { return valid_size(bytes) == bytes.size(); }

std::string lossy_utf8(std::string_view bytes) {
  std::string text;
  text.reserve(bytes.size());
  while (true) {
    std::size_t valid = valid_size(bytes);
    text += bytes.substr(0, valid);
    bytes.remove_prefix(valid);
    if (bytes.empty()) return text;
    text += "\uFFFD";
    bytes.remove_prefix(first_sequence(bytes).size);
  }
}

void append_character(std::string& text, char32_t c) {
  auto tail = [&](int shift) { text += static_cast<char>(0x80 | (c >> shift & 0x3f)); };
  if (c < 0x80) {
    text += static_cast<char>(c);
  } else if (c < 0x800) {
    text += static_cast<char>(0xc0 | c >> 6);
    tail(0);
  } else if (c < 0x10000) {
    text += static_cast<char>(0xe0 | c >> 12);
    tail(6);
    tail(0);
  } else {
    text += static_cast<char>(0xf0 | c >> 18);
    tail(12);
    tail(6);
    tail(0);
  }
}

}  // namespace text
