// All that the app can ask of the library: a function for each row of api_wire/functions.inc.
//
//   co_await bridge_client::add_excluded_host(client, {"example.org", "the wiki"});
//   co_await bridge_client::get_registration_info(client);   // IpcResult<registration::RegistrationInfo>
//   bridge_client::client_version();                         // a SYNC row: no task
//
// Each is an object that can be handed on, with its arguments, to whoever adds time-outs and
// retries.

#pragma once

#include <expected>
#include <optional>
#include <string>
#include <utility>

#include "bridge_client/call.h"
#include "vayl_ipc/ipc_error.h"
#include "vayl_ipc/requests.h"
#include "vayl_ipc/transient_update.h"

namespace bridge_client {

using AsyncIpcClient = Handle<api_wire::AsyncIpcClient>;

// The table's types as the app has them.
namespace table {

using namespace api_wire;
using api_wire::AsyncIpcClient;
using Client = bridge_client::AsyncIpcClient;
using vayl_ipc::IpcResult;
template <class T = void>
using TextResult = std::expected<T, std::string>;
template <class T>
using Callback = bridge_client::Callback<T>;
// A record that the library would keep is simply the record.
template <class T>
using Handle = std::conditional_t<is_record<T>, T, bridge_client::Handle<T>>;

// A request takes the client, and what it carries.
template <std::int32_t number, vayl_ipc::Request R>
constexpr auto request() {
  using Result = IpcResult<typename R::Answer>;
  if constexpr (requires(R carrying) { carrying.value; }) {
    return Function<number, Result, Client, decltype(R::value)>();
  } else {
    return Function<number, Result, Client>();
  }
}

#define CALL(number, name, Request) \
  using Function##number = decltype(request<number, vayl_ipc::request::Request>());
#define TAKES(number, name, Request, Argument) \
  using Function##number =                     \
      Function<number, IpcResult<vayl_ipc::request::Request::Answer>, Client, Argument>;
#define SENDS(number, name, Request, ...) \
  using Function##number = Function<number, IpcResult<vayl_ipc::request::Request::Answer>, Client>;
#define GIVES(number, name, Request, Result) \
  using Function##number = Function<number, IpcResult<Result>, Client>;
#define FUNCTION(number, name, ...) using Function##number = Function<number, __VA_ARGS__>;
#define SYNC(number, name, ...) using Function##number = SyncFunction<number, __VA_ARGS__>;
#define PART(...)
#define GET(...)
#define SET(...)
#include "api_wire/functions.inc"

}  // namespace table

#define CALL(number, name, ...) inline constexpr table::Function##number name{};
#define TAKES CALL
#define SENDS CALL
#define GIVES CALL
#define FUNCTION CALL
#define SYNC CALL
#define PART(...)
#define GET(...)
#define SET(...)
#include "api_wire/functions.inc"

// ---- The app's connection to the daemon ----

struct IpcSession {
  AsyncIpcClient client;
  // The two streams end with the client and the library. The last update is update::IpcError, when
  // the daemon is lost.
  async::Receiver<daemon_status::DaemonStatus> statuses;
  async::Receiver<vayl_ipc::TransientUpdate> updates;
};

// Fails with the system's words when the daemon does not run or refuses.
async::Task<std::expected<IpcSession, std::string>> open_ipc_session(
    std::optional<std::string> log_file);

}  // namespace bridge_client
