#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <variant>

#include "record/record.h"
#include "vayl_ipc/tagged.h"

namespace api_request {
struct ApiRequestError;
}

namespace vayl_ipc {

// ---- What some statuses carry ----

struct ApiFailure {
  std::optional<std::uint16_t> code;  // of HTTP
  std::optional<std::string> message;
  RECORD(ApiFailure);

  static ApiFailure of(const api_request::ApiRequestError& error);
  std::optional<std::string_view> canonical_reason() const;  // of the code
};

struct InvalidCode {
  std::uint64_t retry_in_secs = 0;
  RECORD(InvalidCode);
};
// The code was not checked, because it came too soon after a wrong one.
struct TooManyAttempts {
  std::uint64_t duration_secs = 0;
  RECORD(TooManyAttempts);
};
struct InvalidAccountToken {};

struct AdminOverrideError : std::variant<InvalidCode, TooManyAttempts> {
  using variant::variant;
  UNION(AdminOverrideError);
};
struct AdminOverrideFailure {
  AdminOverrideError error;
  RECORD(AdminOverrideFailure);
};

struct UninstallProtectionError : std::variant<InvalidAccountToken, InvalidCode, TooManyAttempts> {
  using variant::variant;
  UNION(UninstallProtectionError);
};
struct UninstallProtectionFailure {
  UninstallProtectionError error;
  RECORD(UninstallProtectionFailure);
};

enum class TargetApiError : std::uint8_t { TargetApiTimeout, TooManyTargets };
ENUMERATION(TargetApiError);

struct PcapFailure {
  std::string reason;
  bool operator==(const PcapFailure&) const = default;
  const std::string& to_form() const { return reason; }
  static PcapFailure from_form(std::string reason) { return {std::move(reason)}; }
};

struct LongestOverride {
  std::uint32_t seconds = 0;
  bool operator==(const LongestOverride&) const = default;
  std::uint32_t to_form() const { return seconds; }
  static LongestOverride from_form(std::uint32_t seconds) { return {seconds}; }
};

// How a request ended: a row of statuses.inc.
//
//   return std::unexpected(IpcStatus::NotAuthorized);
//   return std::unexpected(PcapFailure{reason});        // a status that carries something
//   if (status == IpcStatus::NotFound) ...
class IpcStatus {
 public:
  enum Code : std::uint8_t {
#define STATUS(Name, tag, Detail, sentence) Name,
#include "vayl_ipc/statuses.inc"
#undef STATUS
  };
  static constexpr int code_count = 0
#define STATUS(Name, tag, Detail, sentence) +1
#include "vayl_ipc/statuses.inc"
#undef STATUS
      ;

  IpcStatus(Code code = Success);  // one that carries something gets an empty value
  IpcStatus(ApiFailure detail);
  IpcStatus(AdminOverrideFailure detail);
  IpcStatus(UninstallProtectionFailure detail);
  IpcStatus(TargetApiError detail);
  IpcStatus(PcapFailure detail);
  IpcStatus(LongestOverride detail);
  // The status that a client gets for a failed request to the device API.
  static IpcStatus of(const api_request::ApiRequestError& error);

  Code code() const { return static_cast<Code>(tagged_.index); }
  bool operator==(Code other) const { return code() == other; }
  // The value that the status carries, or null if that is not a T.
  template <class T>
  const T* detail() const {
    return code() == IpcStatus(T{}).code() ? static_cast<const T*>(tagged_.value.get()) : nullptr;
  }

  std::string_view variant_name() const;  // NotFound
  std::string to_text() const;            // a sentence for people
  RECORD_VALUE(IpcStatus);

 private:
  vayl_ipc::detail::Tagged tagged_;
};

// The daemon's answer to a request: a value, or why there is none.
template <class T = void>
using Outcome = std::expected<T, IpcStatus>;

}  // namespace vayl_ipc
