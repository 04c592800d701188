// What the daemon sends: the reply to a request, or a broadcast. The records that responses carry
// are only declared here; whoever looks into one includes its header.

#pragma once

#include <optional>
#include <string>
#include <vector>

#include "ip/network.h"
#include "settings/receivers.h"
#include "uuid/identifier.h"
#include "vayl_ipc/status.h"

namespace daemon_status {
struct DaemonStatus;
}
namespace mesh_dns {
struct MeshDnsResult;
}
namespace registration {
struct RegistrationInfo;
struct VaylDevice;
}  // namespace registration
namespace settings {
struct ConfigurationWithSources;
}
namespace vayl_stats {
struct VaylStats;
}

namespace vayl_ipc {

struct DefaultDnsFallbacks;  // answers.h
struct DiagnosticsCollectionStatus;
struct DnsLog;
struct DnsStats;
struct FileWritten;
struct GlobalAccelerationStatus;
struct MdmConfigurations;
struct SpeedTestIpcReportState;
struct UninstallProtectionStatus;
struct TargetPage;       // targets.h
struct TransientUpdate;  // transient_update.h

// The largest frame, in both directions.
inline constexpr std::size_t longest_message = 512'000;

enum class ResponseKind : std::uint8_t {
#define RESPONSE(Name, tag, Value) Name,
#include "vayl_ipc/responses.inc"
#undef RESPONSE
};
std::string_view to_text(ResponseKind kind);  // its name in the code

// The kind of the response that carries a T, if there is one.
template <class T>
inline constexpr std::optional<ResponseKind> response_kind = std::nullopt;
#define RESPONSE(Name, tag, Value) \
  template <>                      \
  inline constexpr std::optional<ResponseKind> response_kind<Value> = ResponseKind::Name;
#include "vayl_ipc/responses.inc"
#undef RESPONSE

// A row of responses.inc with its value. Copies are cheap.
class IpcResponse {
 public:
  IpcResponse(IpcStatus::Code code = IpcStatus::Success) : IpcResponse(IpcStatus(code)) {}
  template <class T>
    requires(response_kind<T>.has_value())
  IpcResponse(T value)
      : tagged_{std::to_underlying(*response_kind<T>), std::make_shared<T>(std::move(value))} {}

  ResponseKind kind() const { return static_cast<ResponseKind>(tagged_.index); }
  // Null when it carries something else.
  template <class T>
    requires(response_kind<T>.has_value())
  const T* get_if() const {
    return kind() == response_kind<T> ? static_cast<const T*>(tagged_.value.get()) : nullptr;
  }
  bool is_success() const;

  // A short description for the log. It never contains a String's text, which may be an override
  // code.
  std::string to_text() const;
  static const record::Type& record_type();

 private:
  detail::Tagged tagged_;
};

struct IpcResponseWrapper {
  std::optional<uuid::Uuid> id;  // of the request; a broadcast has none
  IpcResponse response;
  RECORD(IpcResponseWrapper);

  // The text of a frame. Fails where a value has no JSON form.
  std::expected<std::string, std::string> encode() const;
  std::string to_text() const;
};

}  // namespace vayl_ipc
