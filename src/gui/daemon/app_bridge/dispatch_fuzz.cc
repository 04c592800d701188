// Calls any function with any arguments. The records that it may name are there; the client has
// lost its daemon, so that every request fails at once.

#include "app_bridge/app.h"
#include "app_bridge/dispatch.h"
#include "app_bridge/ipc_client.h"
#include "async/runtime.h"
#include "settings/global_configuration.h"

namespace {

using namespace app_bridge;
using namespace api_wire;

Client lost_client() {
  async::Runtime runtime({.threads = 1});
  auto make = []() static -> async::Task<Client> {
    vayl_ipc::AsyncIpcClient connection(async::UnixStream::pair().value().first);
    connection.shutdown();
    co_return Client::of(std::make_shared<AsyncIpcClient>(std::move(connection)));
  };
  return runtime.block_on(make());
}

bool refuse(void*, std::int64_t, const std::uint8_t*, std::int32_t) { return false; }

// Record 1 of every type is there, and never used up.
template <class T>
void keep_record() {
  if constexpr (is_record<T>) {
    static const auto first = HandlePool<T>::get().add(std::make_shared<T>());
    HandlePool<T>::get().add_reference(first);
  }
}
void keep_records() {
#define HANDLE(name, T) keep_record<T>();
#include "api_wire/handles.inc"
#undef HANDLE
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  static const Client client = lost_client();
  connect(refuse, nullptr);
  keep_records();
  if (size < 1) return 0;

  std::int32_t function = data[0];
  // The functions with these numbers write files where their arguments say.
  if (function == 166 || function == 209 || function == 218) return 0;
  std::vector<std::uint8_t> arguments(data + 1, data + size);
  dispatch_sync(function, Arguments(arguments));
  dispatch_primary(function, 1, Arguments(arguments));

  // Requests take the client first, which mutations would rarely find.
  HandlePool<AsyncIpcClient>::get().add_reference(1);
  arguments.insert(arguments.begin(), {1, 0, 0, 0, 0, 0, 0, 0});
  dispatch_primary(function, 1, Arguments(arguments));
  return 0;
}
