/*
 * Holds the parts of the codec that need no template: the bounds checks beneath the reads, and the
 * translation of status codes. A Decoder is a shrinking view, because take() cuts bytes off its
 * front. Reads must therefore follow the order of the writes, with end() last. Input that does not
 * fit leaves as a DecodeError.
 */
#include "api_wire/codec.h"

#include "record/variant_name.h"
#include "text/utf8.h"

namespace api_wire {
namespace detail {

void refuse_index(const char* type, std::int32_t index) {
  throw DecodeError(std::string(record::last_word(type)) + " has no value " +
                    std::to_string(index));
}

}  // namespace detail

// The wire skips number 25, so code 24 crosses as 24 and code 25 as 26.
std::int32_t number_on_wire(vayl_ipc::IpcStatus::Code code) {
  return code < unused_status ? code : code + 1;
}

std::optional<vayl_ipc::IpcStatus::Code> status_code(std::int32_t number) {
  const auto code = number < unused_status ? number : number - 1;
  // 25 needs its own test, since the shift would make it 24, which number 24 already means.
  if (code < 0 || number == unused_status || code >= vayl_ipc::IpcStatus::code_count)
    return std::nullopt;
  return static_cast<vayl_ipc::IpcStatus::Code>(code);
}

std::span<const std::uint8_t> Decoder::take(std::size_t size) {
  if (size > left_.size()) throw DecodeError("the arguments end too early");
  auto taken = left_.first(size);
  left_ = left_.subspan(size);
  return taken;
}

void Decoder::end() const {
  if (!left_.empty())
    throw DecodeError(std::to_string(left_.size()) + " bytes are left over after the arguments");
}

std::string Decoder::read_text() {
  auto bytes = take(read_count());
  std::string text(bytes.begin(), bytes.end());
  if (!text::is_utf8(text)) throw DecodeError("a text is not UTF-8");
  return text;
}

std::size_t Decoder::read_count() {
  auto count = read<std::int32_t>();
  if (count <= 0) return 0;
  if (static_cast<std::size_t>(count) > left_.size())
    throw DecodeError("a list of " + std::to_string(count) + " elements does not fit its message");
  return static_cast<std::size_t>(count);
}

void Decoder::read_count(std::size_t expected) {
  // A negative count becomes a huge size_t here, so it cannot equal the expected one.
  if (auto count = read<std::int32_t>(); static_cast<std::size_t>(count) != expected)
    throw DecodeError("a list has " + std::to_string(count) + " elements in place of " +
                      std::to_string(expected));
}

}  // namespace api_wire
