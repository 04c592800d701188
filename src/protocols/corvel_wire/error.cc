/*
 * Turns an `Error` into the code that a CONNECTION_CLOSE carries and into text for people. Both go
 * by `kind`; the text of three kinds also shows `value`.
 */
#include "corvel_wire/error.h"

#include <string_view>

#include "text/enum_table.h"

namespace corvel_wire {

std::uint64_t Error::to_wire() const {
  switch (kind) {
    case FlowControl:
      return 0x03;
    case StreamLimit:
      return 0x04;
    case InvalidStreamState:
      return 0x05;
    case FinalSize:
      return 0x06;
    case InvalidFrame:
      return 0x07;
    case InvalidTransportParam:
      return 0x08;
    case IdLimit:
      return 0x09;
    case CryptoBufferExceeded:
      return 0x0d;
    case KeyUpdate:
      return 0x0e;
    // Kinds without a case above, such as `BufferTooShort` and `InvalidPacket`, share this general
    // code. A new kind therefore compiles without a case here and is sent as 0x0a until it gets
    // one.
    default:
      return 0x0a;  // PROTOCOL_VIOLATION
  }
}

std::string Error::to_text() const {
  // One name for each enumerator, in the order of `Kind`, since the kind picks the name: a kind
  // put in the middle of the enum needs its name at the same place here.
  static constexpr text::EnumTable<Kind> names{{"Done",
                                                "BufferTooShort",
                                                "UnknownVersion",
                                                "InvalidFrame",
                                                "InvalidPacket",
                                                "InvalidState",
                                                "InvalidStreamState",
                                                "InvalidTransportParam",
                                                "CryptoFail",
                                                "TlsFail",
                                                "FlowControl",
                                                "StreamLimit",
                                                "StreamStopped",
                                                "StreamReset",
                                                "FinalSize",
                                                "CongestionControl",
                                                "IdLimit",
                                                "OutOfIdentifiers",
                                                "KeyUpdate",
                                                "CryptoBufferExceeded",
                                                "InvalidAckRange",
                                                "OptimisticAckDetected",
                                                "InvalidDcidInitialization"}};
  std::string text(names[kind]);
  // For the other kinds `value` is left out, even when one was given: `FinalSize` with 7 is still
  // "FinalSize".
  if (kind == InvalidStreamState || kind == StreamStopped || kind == StreamReset) {
    text += "(" + std::to_string(value) + ")";
  }
  return text;
}

}  // namespace corvel_wire
