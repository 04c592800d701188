// For tests: the configuration actor and the IPC actor, on a bus and in a root of their own.

#pragma once

#include <gtest/gtest.h>

#include "actor_ipc/ipc_actor.h"
#include "bus/testing.h"
#include "fs/async.h"
#include "paths/paths.h"
#include "platform/temporary_root.h"
#include "settings_manager/messages.h"
#include "stats/recorder.h"
#include "vayl_ipc/client.h"

namespace actor_ipc {

struct TestDaemon {
  // `policy` is the keys and values of a managed policy. Stand-ins come before this. Returns when
  // the daemon has told its first settings: a client that connected earlier would hear of them.
  Task<> start(std::string policy = "") {
    EXPECT_TRUE(paths::create_data_dir());
    if (!policy.empty())
      EXPECT_TRUE(
          co_await fs::async_::write(paths::mdm_path_override(), "<dict>" + policy + "</dict>"));
    auto configuration =
        co_await actor_configuration::init(&bus.bus(), std::move(sessions.receiver));
    reach.emplace(configuration.value(), std::make_shared<stats::StatisticsRecorder>(), dump_tasks);
    bus.add<IpcActor>(*reach);
    bus.start();
    EXPECT_TRUE(co_await bus::ask(settings_manager::GetSettings{}));
    co_await async::sleep(std::chrono::milliseconds(1));
  }

  // Returns when the daemon knows the client.
  Task<vayl_ipc::AsyncIpcClient> connect() {
    auto client = (co_await vayl_ipc::AsyncIpcClient::connect()).value();
    EXPECT_TRUE(co_await client.send(request::GetPauseEnd{}));
    co_return client;
  }

  platform::TemporaryRoot root;
  std::function<std::string()> dump_tasks;
  async::UnboundedChannel<users::UserSessionEvent> sessions =
      async::unbounded_channel<users::UserSessionEvent>();
  std::optional<Daemon> reach;  // once it has started
  bus::TestBus bus;
};

// Success when it was none.
template <class T>
IpcStatus refusal(const vayl_ipc::IpcResult<T>& result) {
  if (result) return IpcStatus::Success;
  return result.error().status() ? *result.error().status() : IpcStatus::CriticalError;
}

}  // namespace actor_ipc
