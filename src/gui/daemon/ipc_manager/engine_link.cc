/*
 * Makes a DaemonLink out of the functions of bridge_client. connect() opens a session and binds
 * its client into each call, so that callers pass only what the request carries. An EngineError
 * becomes an error in the result, both on opening and in the bound calls; suppress_broadcast has
 * no result to hold one and is passed on as it is.
 */
#include "ipc_manager/engine_link.h"

#include "events/log.h"

namespace ipc_manager {

namespace {

// A failure of the library itself is one of this request only.
template <class Result>
async::Task<Result> guarded(async::Task<Result> call) {
  try {
    // Awaited inside the try, because the error is thrown to whoever awaits; handing the task on
    // would let it pass this handler.
    co_return co_await std::move(call);
  } catch (const bridge_client::EngineError& error) {
    LOG_ERROR("The bridge failed").with("err", error.what());
    co_return std::unexpected(vayl_ipc::ParsingError{error.what()});
  }
}

template <std::int32_t number, class Result, class... Parameters>
std::function<async::Task<Result>(Parameters...)> bind(
    const bridge_client::Function<number, Result, bridge_client::AsyncIpcClient, Parameters...>&
        function,
    const bridge_client::AsyncIpcClient& client) {
  // The function is held by reference, which is sound for the constant objects of functions.h, as
  // they last as long as the process. The client is copied, so each bound call has its own hold on
  // it.
  return [&function, client](Parameters... parameters) {
    return guarded(function(client, std::move(parameters)...));
  };
}

DaemonCalls calls_of(const bridge_client::AsyncIpcClient& client) {
  // Designated initialisers must follow the order of the members, which holds because DaemonCalls
  // is declared from the same calls.inc.
  return {
#define READS(name) .name = bind(bridge_client::name, client),
#define CHANGES READS
#include "ipc_manager/calls.inc"
  };
}

async::Task<std::expected<bridge_client::IpcSession, std::string>> open(
    std::optional<std::string> log_file) {
  try {
    co_return co_await bridge_client::open_ipc_session(std::move(log_file));
  } catch (const bridge_client::EngineError& error) {
    co_return std::unexpected(error.what());
  }
}

}  // namespace

async::Task<std::expected<Session, std::string>> EngineLink::connect() {
  auto opened = co_await open(log_file_);
  if (!opened) co_return std::unexpected(std::move(opened.error()));
  co_return Session{.calls = calls_of(opened->client),
                    .suppress_broadcast =
                        [client = opened->client](vayl_ipc::SuppressBroadcastMode mode) {
                          return bridge_client::suppress_broadcast(client, std::move(mode));
                        },
                    .statuses = std::move(opened->statuses),
                    .updates = std::move(opened->updates)};
}

async::Task<bool> EngineLink::is_daemon_running() {
  return bridge_client::is_daemon_process_running();
}

}  // namespace ipc_manager
