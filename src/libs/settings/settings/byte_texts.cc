/*
 * Converts short texts between their byte form in settings files and messages and the strings the
 * program works with. `ByteTextOf` reads and writes gateway IDs and endpoints as arrays of
 * numbers, while a trusted SSID is a plain record with a length beside a fixed buffer. The `of`
 * functions build values from texts, and the accessors turn the bytes back with lossy UTF-8
 * decoding.
 */
#include "settings/byte_texts.h"

#include <algorithm>

#include "record/describe.h"
#include "text/bytes.h"
#include "text/utf8.h"

namespace settings {
namespace {

// An array of numbers. Readers have always let one byte more than fits pass, and dropped it.
template <class T>
class ByteTextOf final : public record::Leaf<T> {
  using record::Leaf<T>::get;
  bool read(record::Reader& reader, const json::Node& node, void* value) const override {
    std::vector<std::uint8_t> bytes;
    if (node.kind != json::Kind::array) return reader.wrong_type(node, "a sequence of bytes");
    if (!record::type_of<std::vector<std::uint8_t>>().read(reader, node, &bytes)) return false;
    // For a capacity of 64, an array of 65 numbers passes and loses its last byte below, while 66
    // are refused.
    if (bytes.size() > T::capacity + 1) {
      return reader.wrong_length(node, bytes.size(),
                                 "at most " + std::to_string(T::capacity) + " bytes");
    }
    // Taking the smaller size keeps a short text from being padded with zeros up to the capacity.
    bytes.resize(std::min(bytes.size(), T::capacity));
    get(value).bytes.assign(bytes.begin(), bytes.end());
    return true;
  }
  void write(json::Writer& writer, const void* value) const override {
    std::vector<std::uint8_t> bytes(get(value).bytes.begin(), get(value).bytes.end());
    record::type_of<std::vector<std::uint8_t>>().write(writer, &bytes);
  }
  void debug(record::DebugText& text, const void* value) const override {
    text.quoted(text::lossy_utf8(get(value).bytes));
  }
};

constexpr std::string_view ssid_too_long = "SSIDs are at most 32 bytes long";

}  // namespace

const record::Type& GatewayID::record_type() {
  return record::Constant<ByteTextOf<GatewayID>>::get();
}

std::expected<GatewayID, std::string> GatewayID::of(std::string_view id) {
  // Stricter than the reader, which would cut 65 bytes down to 64: here they are an error.
  if (id.size() > capacity) return std::unexpected("Gateway IDs are at most 64 bytes long");
  return GatewayID{std::string(id)};
}

std::optional<std::string> GatewayID::id() const {
  if (bytes.empty()) return std::nullopt;
  return text::lossy_utf8(bytes);
}

const record::Type& CustomEndpoint::record_type() {
  return record::Constant<ByteTextOf<CustomEndpoint>>::get();
}

CustomEndpoint CustomEndpoint::of(const ip::SocketAddress& endpoint) {
  return {endpoint.to_text()};
}

std::optional<ip::SocketAddress> CustomEndpoint::as_sockaddr() const {
  auto endpoint = ip::SocketAddress::from_text(text::lossy_utf8(bytes));
  return endpoint ? std::optional(*endpoint) : std::nullopt;
}

DESCRIBE_RECORD(TrustedSSID) {
  record.field("len", len);
  record.field("ssid", ssid);
}

std::expected<TrustedSSID, std::string> TrustedSSID::of(std::string_view name) {
  TrustedSSID trusted;
  // Must come before the copy, which would otherwise write past the array. It also keeps the size
  // within the one byte of `len`.
  if (name.size() > trusted.ssid.size()) return std::unexpected(std::string(ssid_too_long));
  trusted.len = static_cast<std::uint8_t>(name.size());
  std::ranges::copy(name, trusted.ssid.begin());
  return trusted;
}

std::expected<std::string, std::string> TrustedSSID::name() const {
  // `len` is read apart from `ssid`, so a record can claim more bytes than the buffer has.
  // `substr` would quietly stop at 32; this reports an error instead.
  if (len > ssid.size()) return std::unexpected(std::string(ssid_too_long));
  return text::lossy_utf8(text::characters_of(ssid).substr(0, len));
}

}  // namespace settings
