/*
 * Runs an IpcManager over an EngineLink and the loaded library, up to a daemon served in the same
 * process. serve() answers each request as it comes and notes its JSON in asked, until the stream
 * ends or its task is dropped. The test then checks both what the manager reports and what the
 * daemon was asked.
 */
#include "ipc_manager/engine_link.h"

#include <gmock/gmock.h>

#include <cstdlib>

#include "async/testing.h"
#include "bridge_client/engine_lib.h"
#include "ipc_manager/ipc_manager.h"
#include "ipc_socket/framing.h"
#include "ipc_socket/ipc_socket.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"
#include "settings/global_configuration.h"

namespace ipc_manager {
namespace {

using async::Task;
using vayl_ipc::IpcResponse;
using vayl_ipc::RequestKind;

const daemon_status::DaemonStatus connected = daemon_status::Connected();

// The kinds named here need an answer of their own type, and the others get Success. A request
// whose answer is no plain status needs a case of its own.
IpcResponse response_to(const vayl_ipc::IpcRequest& request) {
  switch (request.kind()) {
    case RequestKind::GetAppSettings:
      return settings::SharedConfiguration(std::make_shared<settings::GlobalConfiguration>());
    case RequestKind::GetDaemonStatus:
      return connected;
    case RequestKind::GetPackageUpdateInProgress:
      return false;
    default:
      return vayl_ipc::IpcStatus::Success;
  }
}

// The daemon's end of the socket.
Task<> serve(async::UnixListener listener, std::vector<std::string>* asked) {
  auto stream = ipc_socket::split_framed_duplex((co_await listener.accept()).value());
  while (true) {
    std::string frame(vayl_ipc::longest_message, 0);
    auto size = co_await stream.reader.read_framed(frame);
    // The client has gone, which is how the loop ends by itself.
    if (!size) co_return;
    frame.resize(*size);
    auto request = vayl_ipc::IpcRequestWrapper::decode(frame).value();
    asked->push_back(record::to_json(request.request));
    const vayl_ipc::IpcResponseWrapper reply{request.id, response_to(request.request)};
    (co_await stream.writer.write_framed(reply.encode().value())).value();
  }
}

ASYNC_TEST_ON_THREADS(EngineLink, ReachesTheDaemonThroughTheLibrary) {
  const platform::TemporaryRoot root;
  ::setenv("PLATFORM_ROOT", platform::root().c_str(), 1);  // for the library
  // Declared before the link and the manager and so destroyed after them, as their calls and
  // streams need the library.
  const auto engine = bridge_client::EngineLib::init_from(LIBRARY).value();
  // Stands before the daemon's task, which writes through a pointer to it, and so outlives that
  // task.
  std::vector<std::string> asked;
  auto daemon = async::spawn_local("daemon", serve((ipc_socket::ipc_listener()).value(), &asked));

  EngineLink link({});
  IpcManager manager(link);
  co_await manager.initialize();
  EXPECT_EQ(*manager.problem(), std::nullopt);
  EXPECT_EQ(*manager.status(), connected);
  EXPECT_TRUE(co_await manager.calls().set_always_on(true));
  EXPECT_EQ(asked.back(), R"({"set_always_on":true})");
  co_await manager.set_suppress_broadcast(true);

  // Dropping the handle ends serve() and closes its stream. The next call must come back with an
  // error, and the manager must then show a problem.
  daemon = {};
  EXPECT_FALSE(co_await manager.calls().set_always_on(false));
  EXPECT_NE(*manager.problem(), std::nullopt);
}

}  // namespace
}  // namespace ipc_manager
