// The types of which the records of all events are made.

#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace qlog {

// Most members are optional, and are left out of the JSON when they are absent.
template <class T>
using Opt = std::optional<T>;

// Records own neither their texts nor their lists.
using Text = std::string_view;
template <class T>
using List = std::span<const T>;

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;

// Bytes, written as two lower-case digits each.
struct HexSlice {
  List<u8> bytes;
};

struct RawInfo {
  Opt<u64> length;  // with the headers
  Opt<u64> payload_length;
  Opt<HexSlice> data;
};

enum class TokenType : u8 { retry, resumption };

struct Token {
  Opt<TokenType> type;
  Opt<Text> details;
  Opt<RawInfo> raw;
};

// The names of HTTP/3's errors. The number travels beside the name, in "error_code".
enum class ApplicationError : u8 {
  http_no_error,
  http_general_protocol_error,
  http_internal_error,
  http_request_cancelled,
  http_incomplete_request,
  http_connect_error,
  http_frame_error,
  http_excessive_load,
  http_version_fallback,
  http_id_error,
  http_stream_creation_error,
  http_closed_critical_stream,
  http_early_response,
  http_missing_settings,
  http_unexpected_frame,
  http_request_rejection,
  http_settings_error,
  unknown,
};

// A layer that data leaves or reaches.
enum class DataRecipient : u8 { user, application, transport, network, dropped };

// The data of the five "loglevel:" events.
struct LogMessage {
  Opt<u64> code;
  Opt<Text> message;
};
struct LogError : LogMessage {};
struct LogWarning : LogMessage {};
struct LogInfo : LogMessage {};
struct LogDebug : LogMessage {};
struct LogVerbose : LogMessage {};

}  // namespace qlog
