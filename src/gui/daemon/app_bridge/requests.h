// The functions that are one request to the daemon each.

#pragma once

#include <chrono>

#include "app_bridge/ipc_client.h"
#include "app_bridge/message.h"
#include "vayl_ipc/requests.h"

namespace app_bridge {

// Makes the outcome of a call out of the daemon's response.
using Answer = Message (*)(const vayl_ipc::IpcResponse& response);

// Sends the request as soon as the task runs.
async::Task<Message> ask(Client client, vayl_ipc::IpcRequest request, Answer answer);

// Converts the daemon's answer into a result of another type, which the app gets.
template <class Result>
struct Converted;
// Drops whatever the daemon answered, so the app learns just that the request succeeded.
template <>
struct Converted<void> {
  template <class Answer>
  static vayl_ipc::IpcResult<> from(const Answer&) {
    return {};
  }
};
// Empty text becomes no value.
template <>
struct Converted<std::optional<std::string>> {
  static vayl_ipc::IpcResult<std::optional<std::string>> from(const std::string& text);
};
template <>
struct Converted<api_wire::AppSettings> {
  static vayl_ipc::IpcResult<api_wire::AppSettings> from(
      const settings::SharedConfiguration& configuration);
};
template <>
struct Converted<network_info::NetworkInfoReply> {
  static vayl_ipc::IpcResult<network_info::NetworkInfoReply> from(const std::string& json);
};
// Having no registration counts as a failure here.
template <>
struct Converted<registration::RegistrationInfo> {
  static vayl_ipc::IpcResult<registration::RegistrationInfo> from(
      const std::optional<registration::RegistrationInfo>& registration);
};
template <>
struct Converted<api_wire::SystemLoadFfi> {
  static vayl_ipc::IpcResult<api_wire::SystemLoadFfi> from(const std::string& json);
};

namespace detail {

// Answer is a plain function pointer and can carry no state, so the request's type is fixed as a
// template argument instead.
template <vayl_ipc::Request R>
Message answer(const vayl_ipc::IpcResponse& response) {
  return outcome_of(vayl_ipc::answer_from<R>(response));
}

// Can fail twice: when the response holds no answer to this request, and when the answer does not
// convert. Either error becomes the app's message.
template <vayl_ipc::Request R, class Result>
Message converted_answer(const vayl_ipc::IpcResponse& response) {
  auto answer = vayl_ipc::answer_from<R>(response);
  if (!answer) return failure(answer.error());
  return outcome_of(Converted<Result>::from(*answer));
}

template <vayl_ipc::Request R>
R read_request(Arguments& arguments) {
  R request;
  // A request type without a value member takes nothing from the arguments and is sent as
  // constructed.
  if constexpr (requires { request.value; })
    request.value = arguments.read<decltype(request.value)>();
  return request;
}

// A setting that is made from something simpler: the enabled one from its value.
template <class Value, class Argument>
Value value_from(Argument argument) {
  return Value{std::move(argument)};
}
// Must be declared before its first use, or the general template would be instantiated for this
// type and the length check passed over.
template <>
settings::CustomEndpoint value_from(ip::SocketAddress endpoint);

}  // namespace detail

// Not a coroutine: the arguments are read during the call, and the task owns the client and the
// request. So the arguments need not outlive the call, and errors in reading them reach the caller
// directly. The reads must keep the order in which the app wrote them: first the client, then the
// value.
template <vayl_ipc::Request R>
async::Task<Message> request_of(Arguments& arguments) {
  auto client = arguments.read<Client>();
  auto request = detail::read_request<R>(arguments);
  arguments.end();
  return ask(std::move(client), std::move(request), detail::answer<R>);
}

// For requests whose value the app sends in a simpler type. The conversion also runs before the
// task exists.
template <vayl_ipc::Request R, class Argument>
async::Task<Message> request_from(Arguments& arguments) {
  auto client = arguments.read<Client>();
  auto argument = arguments.read<Argument>();
  arguments.end();
  R request{detail::value_from<decltype(R::value)>(std::move(argument))};
  return ask(std::move(client), std::move(request), detail::answer<R>);
}

// The caller supplies the whole request, so the app sends nothing but the client.
template <vayl_ipc::Request R>
async::Task<Message> fixed_request(Arguments& arguments, R request) {
  auto client = arguments.read<Client>();
  arguments.end();
  return ask(std::move(client), std::move(request), detail::answer<R>);
}

// Reads like request_of(), but the app gets Result instead of the request's own answer type.
template <vayl_ipc::Request R, class Result>
async::Task<Message> request_giving(Arguments& arguments) {
  auto client = arguments.read<Client>();
  auto request = detail::read_request<R>(arguments);
  arguments.end();
  return ask(std::move(client), std::move(request), detail::converted_answer<R, Result>);
}

}  // namespace app_bridge
