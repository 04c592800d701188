// The requests of the app to the daemon, as functions:
//
//   co_await calls.set_always_on(true);          // IpcResult<>
//   co_await calls.get_registration_info();      // IpcResult<registration::RegistrationInfo>
//
// A test makes a DaemonCalls with functions of its own.

#pragma once

#include <functional>

#include "async/task.h"
#include "bridge_client/functions.h"

namespace ipc_manager {

namespace detail {
template <class>
struct CallOf;
template <std::int32_t number, class Result, class... Parameters>
struct CallOf<
    const bridge_client::Function<number, Result, bridge_client::AsyncIpcClient, Parameters...>> {
  using Type = std::function<async::Task<Result>(Parameters...)>;
};
template <class>
struct ResultOfCall;
template <class Result, class... Parameters>
struct ResultOfCall<std::function<async::Task<Result>(Parameters...)>> {
  using Type = Result;
};
}  // namespace detail

struct DaemonCalls {
#define READS(name) detail::CallOf<decltype(bridge_client::name)>::Type name;
#define CHANGES READS
#include "ipc_manager/calls.inc"
};

template <class Call>
using ResultOf = detail::ResultOfCall<Call>::Type;

}  // namespace ipc_manager
