// Numbers and names as they stand in messages. For this module only.

#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "dns/message.h"
#include "dns/name.h"

namespace dns {

inline constexpr std::size_t longest_label = 63;  // RFC 1035, 2.3.4
inline constexpr std::size_t longest_name = 255;  // with all lengths, the root's too

// Returns the first of the labels that Name::labels() gives, with its length in front.
inline std::string_view first_label(std::string_view labels) {
  return labels.substr(0, 1 + static_cast<std::uint8_t>(labels.front()));
}
inline std::string_view without_first_label(std::string_view labels) {
  return labels.substr(first_label(labels).size());
}

// Reads from the front. After a failure everything reads as zero or empty, so that callers look at
// failure() once.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : bytes_(bytes) {}

  std::string_view take(std::size_t count);
  std::uint8_t byte() { return static_cast<std::uint8_t>(number(1)); }
  std::uint16_t u16() { return static_cast<std::uint16_t>(number(2)); }
  std::uint32_t u32() { return number(4); }
  Name name();  // follows pointers

  std::size_t position() const { return position_; }
  std::string_view rest() const { return bytes_.substr(position_); }

  void fail(WireError error);  // the first one stays
  std::optional<WireError> failure() const { return failure_; }

 private:
  std::uint32_t number(std::size_t size);

  std::string_view bytes_;
  std::size_t position_ = 0;
  std::optional<WireError> failure_;
};

class Writer {
 public:
  void byte(std::uint8_t value) { bytes += static_cast<char>(value); }
  void u16(std::uint16_t value);
  void u32(std::uint32_t value);
  void name(const Name& name);
  // Points to an ending that was written this way before, in the same case of letters. The labels
  // must live as long as the writer.
  void compressed_name(std::string_view labels);
  void overwrite_u16(std::size_t position, std::uint16_t value);

  std::string bytes;

 private:
  struct Ending {
    const char* labels;
    std::uint8_t size;
    std::uint16_t position;
  };
  // The first ones only: they save the most, and each name is held against all of them.
  std::array<Ending, 64> endings_;
  std::size_t ending_count_ = 0;
};

}  // namespace dns
