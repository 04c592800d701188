#pragma once

#include <expected>
#include <string>
#include <variant>

#include "vayl_ipc/status.h"

namespace vayl_ipc {

struct ChannelError {
  std::string detail;
};
struct CriticalError {};
struct Timeout {};
struct UnexpectedStatus {
  IpcStatus status;
};
struct ParsingError {
  std::string detail;
};
struct DaemonUnavailable {
  std::string detail;
};

// Why a client's request has no answer.
struct IpcError : std::variant<ChannelError, CriticalError, Timeout, UnexpectedStatus, ParsingError,
                               DaemonUnavailable> {
  using variant::variant;
  UNION(IpcError);

  static IpcError of(IpcStatus status);
  const IpcStatus* status() const;  // null unless it is an UnexpectedStatus
  std::string to_text() const;
};

template <class T = void>
using IpcResult = std::expected<T, IpcError>;

}  // namespace vayl_ipc
