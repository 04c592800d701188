// The requests of clients to the daemon. Each row of requests.inc becomes a struct in the namespace
// `request`, with the member `value` unless it carries Nothing:
//
//   request::GetDaemonStatus{}
//   request::SetTunnelMTU{1280}
//   request::AddExcludedHost{{"example.org", "the wiki"}}
//
// A request's `Answer` is void where only success is reported, or what a row of responses.inc has.

#pragma once

#include <concepts>

#include "machine/power.h"
#include "mesh_dns/records.h"
#include "settings/byte_texts.h"
#include "settings/compliance_environment.h"
#include "settings/config.h"
#include "settings/dns.h"
#include "settings/global_acceleration.h"
#include "settings/tunnel.h"
#include "vayl_ipc/payloads.h"
#include "vayl_ipc/response.h"
#include "vayl_ipc/targets.h"

namespace vayl_ipc {

// Who may send a request. Beyond this, the organisation's locks hold for all but root.
enum class Access : std::uint8_t {
  anyone,
  consumers,        // anyone, unless an organisation manages the device
  root_if_managed,  // the same, and then root
  root,
};

// In the table: an answer of type T that travels as JSON inside a String response.
template <class T>
struct Json {
  static const record::Type& type();
};

enum class RequestKind : std::uint8_t {
#define REQUEST(Name, tag, Value, Response, access) Name,
#include "vayl_ipc/requests.inc"
#undef REQUEST
};
std::string_view to_text(RequestKind kind);  // its name on the socket
Access access_to(RequestKind kind);

namespace detail {

template <class Value>
struct Carries {
  Value value{};
  Carries() = default;
  Carries(Value carried) : value(std::move(carried)) {}
};
template <>
struct Carries<Nothing> {};

template <class Response>
struct Answers {
  using Answer = Response;
  static constexpr bool is_json = false;
};
template <class T>
struct Answers<Json<T>> {
  using Answer = T;
  static constexpr bool is_json = true;
};

}  // namespace detail

namespace request {
#define REQUEST(Name, tag, Value, Response, access)                 \
  struct Name : detail::Carries<Value>, detail::Answers<Response> { \
    using Carries::Carries;                                         \
    static constexpr RequestKind request_kind = RequestKind::Name;  \
  };
#include "vayl_ipc/requests.inc"
#undef REQUEST
}  // namespace request

template <class R>
concept Request = std::same_as<decltype(R::request_kind), const RequestKind>;

// Any request. Copies are cheap.
class IpcRequest {
 public:
  IpcRequest() = default;
  template <Request R>
  IpcRequest([[maybe_unused]] R request) : tagged_{std::to_underlying(R::request_kind), nullptr} {
    if constexpr (!std::is_empty_v<R>)
      tagged_.value = std::make_shared<decltype(R::value)>(std::move(request.value));
  }

  RequestKind kind() const { return static_cast<RequestKind>(tagged_.index); }
  // The request, if it is an R.
  template <Request R>
  std::optional<R> as() const {
    if (kind() != R::request_kind) return std::nullopt;
    if constexpr (std::is_empty_v<R>) {
      return R();
    } else {
      return R(*static_cast<const decltype(R::value)*>(tagged_.value.get()));
    }
  }

  RECORD_VALUE(IpcRequest);

 private:
  detail::Tagged tagged_;
};

struct IpcRequestWrapper {
  uuid::Uuid id;  // chosen by the client; the reply has the same
  IpcRequest request;
  RECORD(IpcRequestWrapper);

  // From the text of a frame.
  static std::expected<IpcRequestWrapper, record::ReadError> decode(std::string_view text);
};

// The response that answers an R.
template <Request R>
IpcResponse response_to(Outcome<typename R::Answer> outcome) {
  using Answer = typename R::Answer;
  if (!outcome) return std::move(outcome.error());
  if constexpr (std::is_void_v<Answer>) {
    return IpcStatus::Success;
  } else if constexpr (R::is_json) {
    return record::to_json(Json<Answer>::type(), &*outcome, json::Layout::compact);
  } else {
    return std::move(*outcome);
  }
}

}  // namespace vayl_ipc
