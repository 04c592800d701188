/*
 * Turns an error into the number sent to the peer and into text for people. Both methods look up
 * the same constant table by the error's kind.
 */
#include "corvel_h3/error.h"

#include <string_view>

#include "text/enum_table.h"

namespace corvel_h3 {
namespace {

// 0xff and 0x999 are our own codes.
struct Row {
  std::string_view name;
  std::uint64_t code;
};
// No row names its kind, so the rows must stand in the order of Error::Kind; one out of place
// would shift the codes after it.
constexpr text::EnumTable<Error::Kind, Row> kinds{{
    {"Done", 0x100},
    {"BufferTooShort", 0x999},
    {"InternalError", 0x102},
    {"ExcessiveLoad", 0x107},
    {"IdError", 0x108},
    {"StreamCreationError", 0x103},
    {"ClosedCriticalStream", 0x104},
    {"MissingSettings", 0x10a},
    {"FrameUnexpected", 0x105},
    {"FrameError", 0x106},
    {"QpackDecompressionFailed", 0x200},
    {"TransportError", 0xff},
    {"StreamBlocked", 0xff},
    {"SettingsError", 0x109},
    {"RequestRejected", 0x10b},
    {"RequestCancelled", 0x10c},
    {"RequestIncomplete", 0x10d},
    {"MessageError", 0x10e},
    {"ConnectError", 0x10f},
    {"VersionFallback", 0x110},
}};

}  // namespace

std::uint64_t Error::to_wire() const { return kinds[kind].code; }

std::string Error::to_text() const {
  std::string name(kinds[kind].name);
  // Only this kind has a cause worth adding, in brackets.
  return kind == TransportError ? name + "(" + transport.to_text() + ")" : name;
}

}  // namespace corvel_h3
