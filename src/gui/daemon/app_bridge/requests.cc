/*
 * Sends one request and turns the daemon's response into the message for the app. ask() makes an
 * error message if the exchange fails, and otherwise leaves the response to the function that its
 * caller chose. The conversions below serve answers that the app gets in another type; some can
 * fail, and their error reaches the app in the same way.
 */
#include "app_bridge/requests.h"

#include "record/describe.h"

namespace app_bridge {

using vayl_ipc::IpcResult;

async::Task<Message> ask(Client client, vayl_ipc::IpcRequest request, Answer answer) {
  // Switching an interface is done soon, or not at all.
  std::optional<async::Duration> timeout;
  // The kind must be read before the request is moved away below. Other kinds go out without a
  // timeout from here.
  if (request.kind() == vayl_ipc::RequestKind::SetInterfaceState)
    timeout = std::chrono::seconds(30);
  auto response = co_await exchange(std::move(client), std::move(request), timeout);
  if (!response) co_return failure(response.error());
  co_return answer(*response);
}

IpcResult<std::optional<std::string>> Converted<std::optional<std::string>>::from(
    const std::string& text) {
  // The daemon's text has no separate form for a missing value, so empty text becomes none.
  if (text.empty()) return std::nullopt;
  return text;
}

IpcResult<api_wire::AppSettings> Converted<api_wire::AppSettings>::from(
    const settings::SharedConfiguration& configuration) {
  return api_wire::AppSettings::of(*configuration);
}

IpcResult<network_info::NetworkInfoReply> Converted<network_info::NetworkInfoReply>::from(
    const std::string& json) {
  auto network = record::from_json<network_info::NetworkInfoReply>(json);
  if (!network) return std::unexpected(vayl_ipc::ParsingError{network.error().to_text()});
  return *std::move(network);
}

IpcResult<registration::RegistrationInfo> Converted<registration::RegistrationInfo>::from(
    const std::optional<registration::RegistrationInfo>& registration) {
  // A missing registration is an error for the app, not an empty result.
  if (registration) return *registration;
  return std::unexpected(vayl_ipc::IpcError::of(vayl_ipc::IpcStatus::MissingRegistration));
}

IpcResult<api_wire::SystemLoadFfi> Converted<api_wire::SystemLoadFfi>::from(
    const std::string& json) {
  auto load = api_wire::SystemLoadFfi::from_json(json);
  if (!load) return std::unexpected(vayl_ipc::ParsingError{load.error().to_text()});
  return *std::move(load);
}

template <>
settings::CustomEndpoint detail::value_from(ip::SocketAddress endpoint) {
  auto form = settings::CustomEndpoint::of(endpoint);
  // A text of exactly the capacity still fits. In request_from() this throws before the task is
  // made, so nothing is sent.
  if (form.bytes.size() > settings::CustomEndpoint::capacity)
    throw std::length_error("the endpoint's text is longer than the daemon takes");
  return form;
}

}  // namespace app_bridge
